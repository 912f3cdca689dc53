/*
 * Implements the map window as a control that owns a camera and a stack of layers. Mouse input and
 * the followed player move the camera, and the layers read their position and zoom from it. Before
 * each frame the camera moves first and the layers are updated after it; rendering then draws the
 * layers from bottom to top, their overlays, and the arrow last. Clicks take the opposite way,
 * from the top layer down, and drag the map if no layer wants them. Game events are passed on to
 * the layers by the window procedure.
 */
#include "qv/ui/game/map/mapwindow.h"
#include "base/archive/filepath.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/text/text.h"
#include "qv/char/chclimove.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/compass/compass.h"
#include "qv/ui/game/compass/compassart.h"
#include "qv/ui/game/compass/compassflags.h"
#include "qv/ui/game/map/mapart.h"
#include "qv/ui/game/map/mapcallout.h"
#include "qv/ui/game/map/mapdraw.h"
#include "qv/ui/game/map/maplayers.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <cmath>
#include <vector>

constexpr TextId TEXT_MAP{699}, TEXT_MAP_OF{55784};

namespace {

class CMapWindow final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_VIEWPORT; }
    void SendEventToLayers(const FrameMsg & msg) {
        for (const GmMapLayerOwner & layer : m_layers) layer->OnEvent(msg);
    }
    // The callout is part of the frame's content, so a new tip clears the content to have it drawn
    // again.
    void SetAnchor(const Coord2f & point) {
        m_calloutTip = point;
        FrameContentClear(Id());
    }

private:
    void OnCreate(FrameParam) override;
    void OnDraw(const FrameMsgDraw & draw) override {
        if (m_isEmbedded) GmMapDrawCallout(Id(), draw, m_calloutTip);
    }
    void OnSize(const FrameMsgSize & msg) override { m_camera->SetSize(msg.size); }
    void OnBeforeRender(const FrameMsgBeforeRender & render) override;
    void OnRender(const FrameMsgRender & render) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnMouseMove(const FrameMsgMouseMove & mouse) override;
    void OnMouseUp(const FrameMsgMouseUp &) override { EndDrag(); }
    void OnWheel(const FrameMsgMouseWheel & mouse);
    void OnDragOver(FrameMsgDragOver & drag);
    void OnDrop(FrameMsgDrop & drop);

    void ShowTitle();
    void AddLayers();
    void FollowPlayer(f32 seconds);
    void EndDrag();
    Rect2f GetVisibleMapRect(const FrameMsgRender & render) const;
    void DrawArrow(const Rect2f & visibleRect);

    bool m_isEmbedded = false;
    // Declared before the layers, which keep a pointer to it: members are destroyed in reverse
    // order, so the camera outlives them.
    std::unique_ptr<CGmMapCamera> m_camera;
    // From bottom to top; drawing and clicks depend on this order.
    std::vector<GmMapLayerOwner> m_layers;
    std::unique_ptr<MapModel> m_arrow;
    Coord2f m_calloutTip = GM_MAP_NOWHERE;
    Coord2f m_lastFocusPoint = GM_MAP_NOWHERE;
    Coord2f m_lastDragPointer = {0, 0};  // previous cursor position, while the player drags the map
    bool m_isDragged = false;
    f32 m_followDelaySeconds = 0;  // after a drag, until the map follows the player again
};

}  // namespace

// --- Creation ---------------------------------------------------------------------------------------

void CMapWindow::ShowTitle() {
    const u32 map = MissionCliGetMapId();
    // Maps with an invalid id or without a name get the plain title.
    const TextId name = map < MAP_COUNT ? ConstMissionGet(map).nameText : TEXT_NONE;
    FrameSetTitle(Id(), name == TEXT_NONE ? TextEncode(TEXT_MAP)
                                          : TextEncode(TEXT_MAP_OF, {{TEXT_CODED1, TextEncode(TEXT_MAP)},
                                                                     {TEXT_CODED2, TextEncode(name)}}));
}

void CMapWindow::AddLayers() {
    constexpr f32 IMAGE_ZOOM = 2.5f;
    CGmMapCamera * camera = m_camera.get();
    // The bottom layer is either the map's own image or the world, not both. GmMapUsesMissionImage
    // also decides in the marker layer whether unexplored markers are hidden.
    if (GmMapUsesMissionImage()) {
        camera->SetZoom(IMAGE_ZOOM);
        m_layers.push_back(GmMapCreateImageLayer(camera));
    } else {
        m_layers.push_back(GmMapCreateViewLayer(camera));
    }
    // Later layers lie above earlier ones and get clicks first, so markers take precedence over
    // flags.
    const bool canPlaceFlags = MissionCliGetMap() == MISSION_MAP_GAME;
    if (canPlaceFlags) m_layers.push_back(GmMapCreateFlagLayer(camera));
    m_layers.push_back(GmMapCreateMarkerLayer(camera));
    if (MissionCliIsObserver()) m_layers.push_back(GmMapCreateAgentLayer(camera));
}

// The arrow for the player's position. It points up, and rotates around a point slightly below its middle.
static HGrModel CreateArrow() {
    constexpr Rect2f ARROW = {-16, -11.5f, 16, 20.5f};
    constexpr f32 TEXTURE_BORDER = 1.0f / 64;
    // For observers the arrow marks the camera instead of a character, see DrawArrow, and looks
    // different.
    const SkinArt & art = MissionCliIsObserver() ? COMPASS_ART_ARROW_OTHER : COMPASS_ART_ARROW;
    const MapTexture texture = GrTextureCreateFromFile(FilePath(art.file), GR_TEXTURE_NO_DETAIL_REDUCTION);
    const MapMaterial material = FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, MAP_TEXFLAGS);
    MapQuads quad;
    quad.Add(ARROW, {TEXTURE_BORDER, TEXTURE_BORDER, 1 - TEXTURE_BORDER, 1 - TEXTURE_BORDER});
    const HandleOwner<HGrGeoset> geoset = quad.CreateGeoset();
    return MapCreateModel(geoset, material);
}

void CMapWindow::OnCreate(FrameParam) {
    m_isEmbedded = FrameTestStyles(Id(), GM_MAP_EMBEDDED);
    // Must come before AddLayers, which hands the camera to the layers and may set its zoom.
    m_camera = std::make_unique<CGmMapCamera>(Id(), m_isEmbedded);
    m_arrow = std::make_unique<MapModel>(CreateArrow());
    AddLayers();
    ShowTitle();
    FrameSetMouseFlags(Id(), FRAME_MOUSE_MIDDLE | FRAME_MOUSE_WHEEL | FRAME_MOUSE_DROP);
    FrameSubscribe<FrameMsgBeforeRender>(Id());
    // These three handlers aren't overrides of the base class, so they have to be registered.
    Handle<FrameMsgMouseWheel>(&CMapWindow::OnWheel);
    Handle<FrameMsgDragOver>(&CMapWindow::OnDragOver);
    Handle<FrameMsgDrop>(&CMapWindow::OnDrop);
    // Starting from the current focus keeps the first FollowPlayer from seeing a jump from
    // GM_MAP_NOWHERE as movement. The map opens centred, without gliding there.
    m_lastFocusPoint = m_camera->GetFocusPoint();
    m_camera->SetCentre(m_lastFocusPoint, CGmMapCamera::IMMEDIATE);
}

// --- Following the player ---------------------------------------------------------------------------

void CMapWindow::FollowPlayer(f32 seconds) {
    // The threshold is compared with the squared distance: 0.0004 corresponds to a move of 0.02
    // map pixels between two frames.
    constexpr f32 MIN_MOVE_SQ = 0.0004f, FOLLOW_DELAY_SECONDS = 1, OBSERVER_FOLLOW_DELAY_SECONDS = 6,
                  EDGE_FRACTION = 0.125f;
    const Coord2f focus = m_camera->GetFocusPoint(), previous = std::exchange(m_lastFocusPoint, focus);
    const f32 deltaX = focus.x - previous.x, deltaY = focus.y - previous.y;
    const bool hasMoved = deltaX * deltaX + deltaY * deltaY > MIN_MOVE_SQ;
    // Counted down before the drag is handled, so that the full delay is left when the drag ends.
    m_followDelaySeconds = std::max(m_followDelaySeconds - seconds, 0.0f);
    if (m_isDragged) {
        // Observers get 6 seconds after any drag. A player gets 1 second only if the character
        // moves during the drag; if it stands still, the dragged map stays in place until the next
        // step, because following also requires movement.
        m_followDelaySeconds = MissionCliIsObserver() ? OBSERVER_FOLLOW_DELAY_SECONDS
                               : hasMoved             ? FOLLOW_DELAY_SECONDS
                                                      : m_followDelaySeconds;
    } else if (!MissionCliIsObserver()) {
        if (hasMoved && m_followDelaySeconds <= 0) m_camera->SetCentre(focus, CGmMapCamera::SMOOTH);
    } else {  // for observers, the map only moves when the watched agent gets close to its edge
        const Rect2f view = m_camera->ViewRect();
        // In a view of 400 x 240 map pixels the border is 0.125 * 240 = 30 wide on all sides.
        const f32 edgeWidth = EDGE_FRACTION * std::min(view.x1 - view.x0, view.y1 - view.y0);
        const bool isInside = focus.x > view.x0 + edgeWidth && focus.x < view.x1 - edgeWidth &&
                              focus.y > view.y0 + edgeWidth && focus.y < view.y1 - edgeWidth;
        // Doesn't ask for movement, so after the delay the map also returns to an agent that
        // stands still.
        if (!isInside && m_followDelaySeconds <= 0) m_camera->SetCentre(focus, CGmMapCamera::SMOOTH);
    }
}

void CMapWindow::OnBeforeRender(const FrameMsgBeforeRender & render) {
    m_camera->AnimateCentre(render.seconds);
    FollowPlayer(render.seconds);
    // Comes last, so that the layers work with the camera position of this frame.
    for (const GmMapLayerOwner & layer : m_layers) layer->Update(render.seconds);
}

// --- Drawing ----------------------------------------------------------------------------------------

// Returns the part of the map in the viewport, which covers only the part of the window that is on the screen.
Rect2f CMapWindow::GetVisibleMapRect(const FrameMsgRender & render) const {
    // The viewport is given in fractions of the screen. It is converted to screen units, made
    // relative to the window's corner, and then scaled to the view. Callers must make sure that
    // the window's size isn't zero.
    const Rect2f view = m_camera->ViewRect();
    const Coord2f size = m_camera->Size(), screenSize = FrameGetGeometry(FRAME_ROOT).size;
    const Coord2f corner = FrameMapPoint(Id(), {0, 0}, FRAME_ROOT);
    const auto toMapX = [&](f32 fraction) {
        // With a screen width of 1000, the window at 200 and 400 wide, and a view from 0 to 100,
        // the fraction 0.5 gives (500 - 200) / 400 * 100 = 75.
        return view.x0 + (fraction * screenSize.x - corner.x) / size.x * (view.x1 - view.x0);
    };
    const auto toMapY = [&](f32 fraction) {
        return view.y1 - (fraction * screenSize.y - corner.y) / size.y * (view.y1 - view.y0);
    };
    // The y axes run in opposite directions, so the viewport's y1 gives the lower edge on the map.
    return {toMapX(render.viewport.x0), toMapY(render.viewport.y1), toMapX(render.viewport.x1),
            toMapY(render.viewport.y0)};
}

void CMapWindow::DrawArrow(const Rect2f & visibleRect) {
    const Coord3f lookDir = CamGetLookDir();
    const Coord3f eye = CamGetView().eye;
    // Observers have no character of their own, so the arrow shows where their camera is.
    const Coord2f point =
        MissionCliIsObserver() ? m_camera->WorldToMap({eye.x, eye.y}) : m_camera->GetFocusPoint();
    if (!GmMapIsValidRect(m_camera->MissionRect()) || !GmMapIsValidPoint(point)) return;
    // Dividing by the zoom cancels the map's scale: at zoom 2 the arrow is 16 map pixels wide,
    // which is 32 on the screen as at zoom 1.
    MapSetModelTransform(*m_arrow, point, 1 / m_camera->Zoom(), std::atan2(-lookDir.x, lookDir.y));
    GrModelSetColor(*m_arrow, MapWhiteWithAlpha(MapOpacityToByte(FrameGetOpacity(Id()))));
    MapScene(visibleRect).Draw(m_arrow->Get());
}

void CMapWindow::OnRender(const FrameMsgRender & render) {
    const Coord2f size = m_camera->Size();
    // Before the first layout the size is zero, and GetVisibleMapRect divides by it.
    if (size.x <= 0 || size.y <= 0) return;
    const Rect2f visibleRect = GetVisibleMapRect(render);
    for (const GmMapLayerOwner & layer : m_layers) layer->Draw(visibleRect);
    // A second pass, because an overlay has to lie above the Draw of the layers that follow its
    // own.
    for (const GmMapLayerOwner & layer : m_layers) layer->DrawOverlay(visibleRect);
    DrawArrow(visibleRect);
}

// --- Mouse ------------------------------------------------------------------------------------------

void CMapWindow::EndDrag() {
    // Runs on every release of a button, also after clicks that a layer has consumed, so the
    // cursor is reset only if a drag was in progress.
    if (std::exchange(m_isDragged, false)) FrameClearCursor(Id());
}

void CMapWindow::OnMouseDown(const FrameMsgMouseDown & mouse) {
    constexpr u32 TELEPORT_MODIFIERS = FRAME_MODIFIER_CTRL | FRAME_MODIFIER_SHIFT;
    if (!GmMapIsValidPoint(mouse.point)) return;
    // Both modifiers must be held; with just one of them the click is handled like any other.
    if ((mouse.modifiers & TELEPORT_MODIFIERS) == TELEPORT_MODIFIERS && MissionCliIsDeveloper()) {
        const Coord2f position = m_camera->MapToWorld(m_camera->PointerToMap(mouse.point));
        return CharCliMoveToPoint({position.x, position.y, 0});
    }
    // Goes from the top layer down and stops at the first that consumes the click. The index is
    // tested before it is decremented, so the loop ends correctly at 0 although it is unsigned.
    for (usize i = m_layers.size(); i-- > 0;)
        if (m_layers[i]->OnMouseDown(mouse)) return;
    m_isDragged = true;
    // OnMouseMove measures from here; an old position would make the map jump.
    m_lastDragPointer = mouse.point;
    FrameSetCursorFile(Id(), FilePath(MAP_CURSOR_DRAG.file), MAP_CURSOR_DRAG_HOTSPOT);
}

void CMapWindow::OnMouseMove(const FrameMsgMouseMove & mouse) {
    constexpr u32 LEFT_BUTTON = 1u << FRAME_BUTTON_LEFT, MIDDLE_BUTTON = 1u << FRAME_BUTTON_MIDDLE;
    constexpr f32 ZOOM_PER_HALF_HEIGHT = 0.25f;
    if (!GmMapIsValidPoint(mouse.point)) return;
    // While the map is dragged the layers get no movement, so their tips don't change.
    if (!m_isDragged) {
        for (const GmMapLayerOwner & layer : m_layers) layer->OnMouseMove(mouse);
        return;
    }
    const Coord2f previous = std::exchange(m_lastDragPointer, mouse.point);
    if (mouse.buttons & LEFT_BUTTON) {
        // Both points are converted before the centre changes, since the conversion depends on it.
        // If the map point under the pointer goes from x = 50 to 53, the centre moves by -3, which
        // brings point 50 back under the pointer.
        const Coord2f previousPoint = m_camera->PointerToMap(previous),
                      point = m_camera->PointerToMap(mouse.point);
        const Coord2f centre = m_camera->Centre();
        m_camera->SetCentre({centre.x + previousPoint.x - point.x, centre.y + previousPoint.y - point.y},
                            CGmMapCamera::IMMEDIATE);
    }
    // Tested separately from the left button, so that both can act in one move.
    if (mouse.buttons & MIDDLE_BUTTON)
        m_camera->SetZoom(m_camera->Zoom() + (mouse.point.y - previous.y) * ZOOM_PER_HALF_HEIGHT);
}

void CMapWindow::OnWheel(const FrameMsgMouseWheel & mouse) {
    constexpr f32 WHEEL_PER_ZOOM = 240;
    // A usual wheel step of 120 changes the zoom by 0.5.
    m_camera->SetZoom(m_camera->Zoom() + static_cast<f32>(mouse.wheel) / WHEEL_PER_ZOOM);
}

// --- Dropping flags ---------------------------------------------------------------------------------

void CMapWindow::OnDragOver(FrameMsgDragOver & drag) {
    // Other kinds of drag keep the result they came with.
    if (drag.type == COMPASS_DRAG)
        drag.result = GmMapIsOnCurrentMap(m_camera->MapToWorld(m_camera->PointerToMap(drag.point)));
}
void CMapWindow::OnDrop(FrameMsgDrop & drop) {
    const Coord2f position = m_camera->MapToWorld(m_camera->PointerToMap(drop.point));
    // The place is checked again, since the drop carries its own position.
    if (drop.type != COMPASS_DRAG || !GmMapIsOnCurrentMap(position)) return;
    constexpr u32 DROP_ACCEPTED = 1;
    drop.result = DROP_ACCEPTED;
    // The window doesn't set the flag itself; it reports the world position to its owner.
    Notify(GmMapFlagDropped{position});
}

void GmMapWindowProc(const FrameMsg & msg) {
    // Events can arrive before the window has been created, and after its destruction.
    if (msg.id == FRAME_MSG_EVENT && msg.param && *msg.param)
        UiCtlInstanceGet<CMapWindow>(msg)->SendEventToLayers(msg);
    UiCtlInstanceProc<CMapWindow>(msg);
}
void GmMapSetAnchor(FrameId map, const Coord2f & point) { CtlCall(map, &CMapWindow::SetAnchor, point); }
