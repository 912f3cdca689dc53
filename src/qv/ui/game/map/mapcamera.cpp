#include "qv/ui/game/map/mapcamera.h"
#include "engine/map/map.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chclimap.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/uitip.h"
#include <algorithm>

static bool Overlap(const ConstRect & a, const ConstRect & b) {
    return a.x0 < b.x1 && b.x0 < a.x1 && a.y0 < b.y1 && b.y0 < a.y1;
}

CGmMapCamera::CGmMapCamera(FrameId frame, bool isEmbedded)
    : m_frame(frame), m_isEmbedded(isEmbedded), m_world(MissionCliGetMapWorld()),
      m_missionRect(GmMapGetMissionRect(MissionCliGetMapId())) {
    const ConstRect & world = ConstWorldGet(m_world).bounds;
    m_bounds = Overlap(world, m_missionRect) ? world : m_missionRect;
    if (GmMapUsesMissionImage()) {
        const Rect2f map = MapIsCreated() ? MapGetRect() : Rect2f{};
        const auto pixels = [](f32 units) { return MathFloorToInt(units / GM_MAP_UNITS); };
        m_bounds = m_missionRect = {0, 0, pixels(map.x1 - map.x0), pixels(map.y1 - map.y0)};
    }
}

void CGmMapCamera::Advance(f32 seconds) { MathSmoothDamp2(&m_smooth, seconds); }

f32 CGmMapCamera::Zoom() const {
    const GmContext * context = GmContextGet();
    return m_isEmbedded || !context ? 1 : context->mapZoom;
}
void CGmMapCamera::SetZoom(f32 zoom) {
    if (m_isEmbedded) return;  // the number belongs to the map's own window
    if (GmContext * context = GmContextGet())
        context->mapZoom = std::clamp(zoom, GM_MAP_ZOOM_MIN, GM_MAP_ZOOM_MAX);
    SetCentre(m_smooth.target, true);
}
void CGmMapCamera::SetSize(const Coord2f & size) {
    m_size = size;
    SetCentre(m_smooth.target, true);
}

Coord2f CGmMapCamera::Clamp(const Coord2f & point) const {
    const auto clamp = [this](f32 at, f32 size, i32 from, i32 to) {
        const f32 half = size / Zoom() / 2, low = static_cast<f32>(from), high = static_cast<f32>(to);
        return 2 * half < high - low ? std::clamp(at, low + half, high - half) : (low + high) / 2;
    };
    return {clamp(point.x, m_size.x, m_bounds.x0, m_bounds.x1),
            clamp(point.y, m_size.y, m_bounds.y0, m_bounds.y1)};
}

void CGmMapCamera::SetCentre(const Coord2f & point, bool isAtOnce) {
    if (!GmMapIsValidPoint(point)) return;
    m_smooth.target = m_isEmbedded ? GmMapRectMiddle(m_missionRect) : Clamp(point);
    if (isAtOnce || m_isEmbedded) m_smooth.value = m_smooth.target, m_smooth.velocity = {0, 0};
}

Rect2f CGmMapCamera::View() const {
    const f32 x = m_size.x / Zoom() / 2, y = m_size.y / Zoom() / 2;
    const Coord2f & centre = m_smooth.value;
    return {centre.x - x, centre.y - y, centre.x + x, centre.y + y};
}

Coord2f CGmMapCamera::PointerToMap(const Coord2f & pointer) const {
    return {pointer.x * m_size.x / Zoom() / 2 + m_smooth.value.x,
            -pointer.y * m_size.y / Zoom() / 2 + m_smooth.value.y};
}

Coord2f CGmMapCamera::GetFocusPoint() {
    MapMarker marker;
    Coord2f place = GM_MAP_NOWHERE;
    if (const u32 agent = AvGetFocusAgent(); agent && AvValidate(agent)) {
        const Coord3f at = AvGetPosition(agent);
        place = {at.x, at.y};
    } else if (CharCliMarkerGet(AvGetFocusMarker(), &marker)) {
        place = {marker.point.x, marker.point.y};
    }
    if (GmMapIsValidPoint(place)) m_focus = WorldToMap(place);
    return m_focus;
}

// --- Layers -----------------------------------------------------------------------------------------

void CGmMapLayer::ShowTip(const FrameMouse & mouse, const CodedChar * text) const {
    constexpr f32 ASIDE = 32;
    const FrameId frame = m_camera->Frame();
    const Coord2f & size = m_camera->Size();
    if (!text) return FrameClearTip(frame);
    UiTipSet(frame, text);
    FrameSetTipPlacement(
        frame, FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_LEFT | FRAME_TIP_TOP,
        {(mouse.point.x + 1) / 2 * size.x + ASIDE, (mouse.point.y - 1) / 2 * size.y - ASIDE});
}
