/*
 * Holds the visible part of the map as a centre, a frame size and a zoom, and converts between
 * pointer, map and world coordinates. SetCentre fits a requested centre to the bounds and stores
 * it as the target of a spring. AnimateCentre moves the spring's value towards that target, and
 * ViewRect and PointerToMap read the value, so both follow the motion. SetSize and SetZoom end in
 * SetCentre because the allowed range depends on both.
 */
#include "qv/ui/game/map/mapcamera.h"
#include "engine/map/map.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chclimap.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/uitip.h"
#include <algorithm>

static bool DoOverlap(const ConstRect & a, const ConstRect & b) {
    return a.x0 < b.x1 && b.x0 < a.x1 && a.y0 < b.y1 && b.y0 < a.y1;
}

CGmMapCamera::CGmMapCamera(FrameId frame, bool isEmbedded)
    : m_frame(frame), m_isEmbedded(isEmbedded), m_world(MissionCliGetMapWorld()),
      m_missionRect(GmMapGetMissionRect(MissionCliGetMapId())) {
    const ConstRect & worldBounds = ConstWorldGet(m_world).bounds;
    // A mission area apart from the world's bounds becomes the bounds itself, or clamping would
    // keep the view away from it. Rectangles that only share an edge do not overlap.
    m_bounds = DoOverlap(worldBounds, m_missionRect) ? worldBounds : m_missionRect;
    if (GmMapUsesMissionImage()) {
        const Rect2f mapBounds = MapIsCreated() ? MapGetRect() : Rect2f{};
        const auto toMapPixels = [](f32 units) { return MathFloorToInt(units / GM_MAP_PIXEL_SIZE); };
        m_bounds = m_missionRect = {0, 0, toMapPixels(mapBounds.x1 - mapBounds.x0),
                                    toMapPixels(mapBounds.y1 - mapBounds.y0)};
    }
}

void CGmMapCamera::AnimateCentre(f32 seconds) { MathSmoothDamp2(&m_centre, seconds); }

f32 CGmMapCamera::Zoom() const {
    const GmContext * context = GmContextGet();
    return m_isEmbedded || !context ? 1 : context->mapZoom;
}
void CGmMapCamera::SetZoom(f32 zoom) {
    if (GmContext * context = GmContextGet())
        context->mapZoom = std::clamp(zoom, GM_MAP_ZOOM_MIN, GM_MAP_ZOOM_MAX);
    // The old target was clamped for the old zoom. Zooming out widens the view, which could then
    // reach past the bounds.
    SetCentre(m_centre.target, IMMEDIATE);
}
void CGmMapCamera::SetSize(const Coord2f & size) {
    m_size = size;
    SetCentre(m_centre.target, IMMEDIATE);
}

Coord2f CGmMapCamera::ClampCentre(const Coord2f & point) const {
    const auto clampAxis = [this](f32 centre, f32 size, i32 min, i32 max) {
        const f32 halfView = size / Zoom() / 2, minEdge = static_cast<f32>(min),
                  maxEdge = static_cast<f32>(max);
        // Bounds of 0 to 1000 and a size of 600 at zoom 2 give a half view of 150, so the centre
        // stays within 150 to 850. A view as large as the bounds is centred on them, as std::clamp
        // needs a lower limit that is not above the upper one.
        return 2 * halfView < maxEdge - minEdge ? std::clamp(centre, minEdge + halfView, maxEdge - halfView)
                                                : (minEdge + maxEdge) / 2;
    };
    return {clampAxis(point.x, m_size.x, m_bounds.x0, m_bounds.x1),
            clampAxis(point.y, m_size.y, m_bounds.y0, m_bounds.y1)};
}

void CGmMapCamera::SetCentre(const Coord2f & point, Motion motion) {
    if (!GmMapIsValidPoint(point)) return;
    m_centre.target = m_isEmbedded ? GmMapRectCentre(m_missionRect) : ClampCentre(point);
    if (motion == IMMEDIATE || m_isEmbedded) m_centre.value = m_centre.target, m_centre.velocity = {0, 0};
}

Rect2f CGmMapCamera::ViewRect() const {
    const f32 halfWidth = m_size.x / Zoom() / 2, halfHeight = m_size.y / Zoom() / 2;
    const Coord2f & centre = m_centre.value;
    return {centre.x - halfWidth, centre.y - halfHeight, centre.x + halfWidth, centre.y + halfHeight};
}

Coord2f CGmMapCamera::PointerToMap(const Coord2f & pointer) const {
    // At a width of 800 and zoom 2, a pointer x of 0.5 is 0.5 * 800 / 2 / 2 = 100 map pixels right
    // of the centre. Pointer y grows upwards and map y downwards, hence the minus below.
    return {pointer.x * m_size.x / Zoom() / 2 + m_centre.value.x,
            -pointer.y * m_size.y / Zoom() / 2 + m_centre.value.y};
}

Coord2f CGmMapCamera::GetFocusPoint() {
    MapMarker marker;
    Coord2f position = GM_MAP_NOWHERE;
    if (const u32 agent = AvGetFocusAgent(); agent && AvValidate(agent)) {
        const Coord3f agentPosition = AvGetPosition(agent);
        position = {agentPosition.x, agentPosition.y};
    } else if (CharCliMarkerGet(AvGetFocusMarker(), &marker)) {
        position = {marker.point.x, marker.point.y};
    }
    if (GmMapIsValidPoint(position)) m_focusPoint = WorldToMap(position);
    return m_focusPoint;
}

// --- Layers -----------------------------------------------------------------------------------------

void CGmMapLayer::ShowTip(const FrameMouse & mouse, const CodedChar * text) const {
    constexpr f32 TIP_OFFSET = 32;
    const FrameId frame = m_camera->Frame();
    const Coord2f & size = m_camera->Size();
    if (!text) return FrameClearTip(frame);
    UiTipSet(frame, text);
    // The frame reaches from -1 to 1 in mouse coordinates.
    FrameSetTipPlacement(
        frame, FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_LEFT | FRAME_TIP_TOP,
        {(mouse.point.x + 1) / 2 * size.x + TIP_OFFSET, (mouse.point.y - 1) / 2 * size.y - TIP_OFFSET});
}
