// The world map: panning and zooming with the mouse, travel to unlocked locations, and an embedded local map for
// areas outside the image of the world.
#include "qv/ui/game/worldmap/worldmap.h"
#include "base/archive/filepath.h"
#include "engine/controls/ctltext.h"
#include "engine/map/map.h"
#include "engine/text/text.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chclimap.h"
#include "qv/char/chclimove.h"
#include "qv/char/chcliquest.h"
#include "qv/const/constkey.h"
#include "qv/const/consttext.h"
#include "qv/guild/gldcli.h"
#include "qv/guild/gldclitown.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/compass/compassart.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmsprites.h"
#include "qv/ui/game/map/mapart.h"
#include "qv/ui/game/map/mapview.h"
#include "qv/ui/game/map/mapwindow.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/game/worldmap/locationtag.h"
#include "qv/ui/game/worldmap/mapinfo.h"
#include "qv/ui/game/worldmap/worldtags.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include <algorithm>
#include <memory>

constexpr TextId TEXT_CLOSE{40}, TEXT_LEAVE_HALL{512}, TEXT_LOCAL_MAP{699}, TEXT_WORLD{689},
    TEXT_WORLD_OF{688}, TEXT_HELP_PAN{698}, TEXT_HELP_ZOOM{700};

namespace {

// OnNotify tells children apart by their code alone. The location tags use WORLD_CHILD_TAGS plus
// the map's ID, so a code added here must lie outside that range.
enum Child : u32 {
    CHILD_CLOSE,
    CHILD_LEAVE_HALL,
    CHILD_LOCAL_BUTTON,
    CHILD_ARROW = 4,
    CHILD_MAP_INFO,
    CHILD_LOCAL_MAP,  // map window with the player's surroundings, if they are outside the image of the world
    CHILD_TITLE,
};
enum Timer : u32 {
    TIMER_CLOSE,
    TIMER_ZOOM_OUT
};

// A left click leads from ZOOMED_OUT to ZOOMING_IN, and UpdateZoom ends that in ZOOMED_IN. From
// there a drag or the right button leads to PANNING until the buttons are released, and
// TIMER_ZOOM_OUT leads to ZOOMING_OUT, which ends in ZOOMED_OUT. Mode changes go through SetMode,
// which keeps the cursor and the tags' input in step.
enum class Mode : u8 {
    PANNING,
    ZOOMED_IN,
    ZOOMED_OUT,
    ZOOMING_IN,
    ZOOMING_OUT,
};

constexpr u32 KEY_TELEPORT = 'T';        // game masters only: moves the character to the cursor
constexpr f32 MIN_ZOOMABLE_SIZE = 2048;  // smaller worlds are always zoomed in

// The camera decides what is visible, m_view draws the map and its markers, and m_tags manages the
// tags of the locations. UpdateView carries the camera's state to them, to the arrow and to the
// local map. OnTime calls it while the camera glides or zooms. It does not notice an immediate
// SetCentre, which leaves no distance to cover, so code that uses one, such as OnMouseMove, must
// call UpdateView itself.
class CWorldMap final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_VIEWPORT; }
    void EnableMouse(bool isEnabled) {
        constexpr FrameMouseBits MOUSE_INPUT =
            FRAME_MOUSE_LEFT | FRAME_MOUSE_RIGHT | FRAME_MOUSE_HOVER | FRAME_MOUSE_DROP;
        FrameSetMouseFlags(Id(), isEnabled ? MOUSE_INPUT : FRAME_MOUSE_NONE,
                           isEnabled ? FRAME_MOUSE_NONE : MOUSE_INPUT);
    }

private:
    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & measure) override { measure.size = measure.limit; }
    // The marker is drawn second, so that it lies over the map.
    void OnRender(const FrameMsgRender &) override { m_view->Draw(), m_view->DrawMarker(); }
    void OnTime(const FrameMsgTime & time) override;
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnKeyDown(const FrameMsgKeyDown & msg) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnMouseMove(const FrameMsgMouseMove & mouse) override;
    void OnMouseUp(const FrameMsgMouseUp & mouse) override;
    void OnNotify(const FrameNotifyMsg & notify) override;

    // --- creation
    void ReadMapInfo();
    void CreateControls();
    Coord2f GetPlayerPoint();

    // --- view
    Coord2f PointerToFrame(const Coord2f & pointer) const {
        // Mouse messages give positions from -1 to 1. In a frame 800 wide, -1 becomes 0, 0 becomes
        // 400 and 1 becomes 800.
        const Coord2f & size = m_camera->Size();
        return {size.x * (pointer.x + 1) / 2, size.y * (pointer.y + 1) / 2};
    }
    // PANNING does not count as idle, which disables the tags during a drag. OnTime therefore has
    // to exclude it separately before it advances a zoom.
    bool IsZoomIdle() const { return m_mode == Mode::ZOOMED_IN || m_mode == Mode::ZOOMED_OUT; }
    void UpdateView();
    void UpdatePlayerArrow();
    void SetMode(Mode mode);
    void SetZoom(f32 zoom);  // 0: complete world, 1: zoomed in
    void UpdateZoom(f32 seconds);
    void StartPanning();
    void ZoomIn(const Coord2f & point);
    void ZoomOut();

    // --- the local map
    bool CanShowLocalMap() const { return m_isOutsideWorldImage && HasLocation(); }
    bool HasLocation() const {
        const ConstPoint & location = ConstMissionGet(m_map).location;
        // Two zeros stand for a mission without a location. A single zero is valid: {0, 350} is a
        // location.
        return location.x || location.y;
    }
    Rect2f GetLocalMapRect() const;
    void ToggleLocalMap();
    void OpenLocalMap();
    void UpdateLocalMapPosition();
    void OnLocalMapClosed();

    // --- travel and quests
    void OpenMapInfo(u32 map);
    void TravelTo(const UiDistrict & target);
    void ShowQuestMarker(const QuestMarker & marker);
    template <class Event>
    void OnQuestMarkerEvent(const Event & event) {
        ShowQuestMarker(event.marker);
    }
    void OnActiveQuestCleared() {
        m_view->ClearMarkers();
        // some locations are only shown while they are the quest's destination
        m_tags->UpdateTags(WorldTags::WHOLE_WORLD);
    }
    void OnQuestRemoved(const QuestRemoved & quest) {
        if (quest.quest == m_view->MarkerQuest()) m_view->ClearMarkers();
    }
    void OnExploredChanged() { m_view->UpdateExplored(GetPlayerPoint()); }
    void OnTownControlChanged() { m_view->RebuildFrontier(); }
    void OnGuildChanged() { m_tags->UpdateTags(WorldTags::WHOLE_WORLD); }

    u32 m_world = 0;
    u32 m_map = 0;  // the player's map
    ConstRect m_mapRect = {};
    std::unique_ptr<CGmMapView> m_view;
    std::unique_ptr<WorldCamera> m_camera;
    // Built from *m_camera and declared after it, so that it is destroyed first: members are
    // destroyed in reverse order.
    std::unique_ptr<WorldTags> m_tags;
    Mode m_mode = Mode::ZOOMED_IN;
    f32 m_zoomProgress = 1;  // 0 to 1, while zooming in or out
    bool m_canZoom = false;
    bool m_isOutsideWorldImage = false;  // the player is outside the image of the world
    // Set from the start of a zoom until the tags begin to fade in again. UpdatePlayerArrow hides
    // the arrow for the same time.
    bool m_areTagsHidden = false;        // while zooming
    // In units of the frame, not of the mouse messages. The cursor point stays GM_MAP_NOWHERE
    // until the first valid mouse message, and both OnMouseMove and OnKeyDown test for that.
    Coord2f m_pressPoint = GM_MAP_NOWHERE, m_cursorPoint = GM_MAP_NOWHERE;
};

// The arrow at the player's position, which rotates with the camera.
class CWorldArrow final : public UiCtlInstance {
public:
    static constexpr f32 SIDE = 32;
    void SetAngle(f32 angle) {
        constexpr Rect2f WHOLE_TEXTURE = {0, 0, 1, 1};
        m_arrow->Add({SIDE / 2, SIDE / 2}, SIDE / 2, UI_WHITE, WHOLE_TEXTURE, angle);
        m_arrow->UpdateModel();
    }

private:
    void OnCreate(FrameParam) override {
        m_arrow = std::make_unique<GmSprites>(COMPASS_ART_ARROW);
        FrameIgnoreMouse(Id());
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        const HGrModel model = m_arrow->Model();
        if (draw.Has(FRAME_LAYER_IMAGE)) FrameContentAddModels(Id(), 1, &model, FRAME_LAYER_IMAGE);
    }

    std::unique_ptr<GmSprites> m_arrow;
};

// Outlives the window, so a map opened while there is no agent can still start at the last
// position. Until a position has been stored it is {0, 0}, which OnCreate takes as unknown.
Coord2f s_lastPlayerPoint = {0, 0};  // used while the character has no agent, for example during travel

}  // namespace

// --- Creation ---------------------------------------------------------------------------------------

void CWorldMap::ReadMapInfo() {
    // An ID out of range becomes 0, so that later table lookups with m_map stay in range.
    m_map = MissionCliGetMapId() < MAP_COUNT ? MissionCliGetMapId() : 0;
    const ConstRect & worldBounds = ConstWorldGet(m_world).bounds;
    // One side over the limit is enough: a world of 2048 by 2048 cannot be zoomed, one of 2049 by
    // 1000 can.
    m_canZoom = static_cast<f32>(worldBounds.x1 - worldBounds.x0) > MIN_ZOOMABLE_SIZE ||
                static_cast<f32>(worldBounds.y1 - worldBounds.y0) > MIN_ZOOMABLE_SIZE;
    // Observers have no position of their own: m_mapRect keeps its zeros and m_isOutsideWorldImage
    // stays false, which also rules out the local map.
    if (MissionCliIsObserver()) return;
    m_mapRect = GmMapGetMissionRect(m_map);
    // Map y grows downwards, so this asks whether the player's map lies wholly below the image.
    // With a lower edge of 4096, a map that starts at 4200 is outside, while one that starts at
    // 4000 is not, even if it extends beyond the edge.
    m_isOutsideWorldImage = GmMapIsValidRect(m_mapRect) && worldBounds.y1 < m_mapRect.y0;
}

Coord2f CWorldMap::GetPlayerPoint() {
    if (MissionCliIsObserver()) return {0, 0};
    // The player's surroundings are not part of the image here, so the location's point stands in
    // for the exact position.
    if (m_isOutsideWorldImage) return GmMapGetMissionPoint(m_map);
    if (const u32 agent = CharCliAgentGetControlled(); agent && AvValidate(agent)) {
        const Coord3f worldPosition = AvGetPosition(agent);
        s_lastPlayerPoint = GmMapWorldToMapPoint(m_mapRect, {worldPosition.x, worldPosition.y});
    }
    return s_lastPlayerPoint;
}

void CWorldMap::CreateControls() {
    constexpr u32 BUTTON_STYLE = CTLBTN_STYLE_PLAIN;
    const TextId mapName = ConstMissionGet(m_map).nameText;
    const bool hasMapName = !MissionCliIsObserver() && mapName != TEXT_NONE;
    const UiChild COMMON_CONTROLS[] = {
        // child, name in the form, proc, text, styles
        {CHILD_ARROW, nullptr, UiCtlInstanceProc<CWorldArrow>},
        {CHILD_TITLE, nullptr, CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_CENTRE},
        {CHILD_CLOSE, nullptr, UiCtlBtnProc, TEXT_CLOSE, BUTTON_STYLE | CTLBTN_STYLE_CANCEL}};
    const UiChild LEAVE_BUTTON[] = {{CHILD_LEAVE_HALL, nullptr, UiCtlBtnProc, TEXT_LEAVE_HALL, BUTTON_STYLE}};
    const UiChild LOCAL_MAP_BUTTON[] = {
        // child, name in the form, proc, text, styles
        {CHILD_LOCAL_BUTTON, nullptr, UiCtlBtnProc, TEXT_LOCAL_MAP, BUTTON_STYLE}};
    const CodedChar * title =
        hasMapName ? TextEncode(TEXT_WORLD_OF, {{TEXT_CODED1, TextEncode(mapName)}}) : TextEncode(TEXT_WORLD);
    CreateChildren(COMMON_CONTROLS);
    // This button and the next exist in some cases only, so code that uses them later tests
    // Child() first.
    if (MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL) CreateChildren(LEAVE_BUTTON);
    if (CanShowLocalMap()) CreateChildren(LOCAL_MAP_BUTTON);
    FrameSubclass(Child(CHILD_TITLE), UiCtlTipProc);
    FrameSetTextStyle(Child(CHILD_TITLE), CONST_STYLE_HEADER_2);
    const TextId helpText = m_canZoom ? TEXT_HELP_ZOOM : TEXT_HELP_PAN;
    CtlTextSetCodedText(Child(CHILD_TITLE), TextAppend(TextAppend(title, TEXT_LINE_BREAK), helpText));
    constexpr i32 CONTROLS_DEPTH = 2;  // above the arrow
    FrameSetDepth(Child(CHILD_ARROW), FRAME_DEPTH_ABOVE);
    for (const u32 child : {CHILD_CLOSE, CHILD_LEAVE_HALL, CHILD_LOCAL_BUTTON, CHILD_TITLE})
        if (const FrameId control = Child(child)) FrameSetDepth(control, CONTROLS_DEPTH);
}

void CWorldMap::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<u32>())) return;
    m_world = param ? *param.As<u32>() : 0;
    if (!VERIFY(m_world < WORLDS)) m_world = 0;
    ReadMapInfo();
    const ConstRect & bounds = ConstWorldGet(m_world).bounds;
    // These three must exist before the calls below: SetMode uses the tags, SetZoom the camera and
    // the view, and ShowQuestMarker the view and the tags. ReadMapInfo has to come earlier still,
    // since it sets m_mapRect, m_canZoom and the flag that GetPlayerPoint tests.
    m_view = std::make_unique<CGmMapView>(m_world, CGmMapView::WITH_CLOUDS);
    m_camera = std::make_unique<WorldCamera>(bounds);
    m_tags = std::make_unique<WorldTags>(Id(), m_world, *m_camera);
    FrameSetHideWithUi(Id(), false);
    m_view->SetMapRect(m_mapRect);
    m_view->SetTrailVisible(!MissionCliIsObserver() && GmMapShowsTrail());

    const Coord2f player = GetPlayerPoint();
    // GetPlayerPoint returns {0, 0} for observers and before a position is known. The map then
    // starts at the middle of the world, zoomed out if the world can be zoomed.
    const bool isKnown = std::fabs(player.x) > 1e-4f || std::fabs(player.y) > 1e-4f;
    m_camera->SetCentre(isKnown ? player : GmMapRectCentre(bounds), WorldCamera::IMMEDIATE);
    SetMode(isKnown || !m_canZoom ? Mode::ZOOMED_IN : Mode::ZOOMED_OUT);
    // SetMode changes neither the zoom nor the tags' icons, so the start state has to set all
    // three to match.
    SetZoom(m_mode == Mode::ZOOMED_IN ? 1 : 0);
    m_tags->SetZoomedOut(m_mode == Mode::ZOOMED_OUT);
    CreateControls();

    HandleChild<ChildClosing>(CHILD_LOCAL_MAP, &CWorldMap::OnLocalMapClosed);
    HandleChild(CHILD_LOCAL_BUTTON, &CWorldMap::ToggleLocalMap);
    FrameSubscribe<FrameMsgTime>(Id());
    Listen<ExploredChanged>(&CWorldMap::OnExploredChanged);
    Listen<TownControlChanged>(&CWorldMap::OnTownControlChanged);
    Listen<GuildLoaded>(&CWorldMap::OnGuildChanged);
    Listen<GuildCleared>(&CWorldMap::OnGuildChanged);
    Listen<GuildHallChanged>(&CWorldMap::OnGuildChanged);
    Listen<QuestAdded>(&CWorldMap::OnQuestMarkerEvent<QuestAdded>);
    Listen<QuestMarkerChanged>(&CWorldMap::OnQuestMarkerEvent<QuestMarkerChanged>);
    Listen<QuestActivated>(&CWorldMap::OnQuestMarkerEvent<QuestActivated>);
    Listen<QuestDone>(&CWorldMap::OnQuestMarkerEvent<QuestDone>);
    Listen<ActiveQuestCleared>(&CWorldMap::OnActiveQuestCleared);
    Listen<QuestRemoved>(&CWorldMap::OnQuestRemoved);
    QuestMarker quest;
    // A quest that was already active sends no event now, so its marker is fetched once. This has
    // to follow the creation of the view and tags.
    if (CharCliQuestGetActive(&quest)) ShowQuestMarker(quest);
    if (MissionCliIsGameMaster() && !MissionCliIsObserver())
        FrameRegisterKey(Id(), KEY_TELEPORT, FRAME_KEY_PRIORITY | FRAME_KEY_CTRL | FRAME_KEY_SHIFT);
    // The key is registered under the same condition as the button is created, so ToggleLocalMap
    // does not test it again.
    if (CanShowLocalMap()) {
        FrameRegisterKey(Id(), CONST_KEY_OPEN_MAP, FRAME_KEY_ANY_MODIFIERS);
        if (PrefGetFlag(PREF_FLAG_WORLD_MAP_LOCAL)) OpenLocalMap();
    }
}

// --- View -------------------------------------------------------------------------------------------

void CWorldMap::SetMode(Mode mode) {
    m_mode = mode;
    // ZOOMING_IN and ZOOMING_OUT match none of the branches: the previous cursor stays until the
    // zoom ends and SetMode is called with a resting mode.
    if (mode == Mode::PANNING)
        FrameSetCursorFile(Id(), FilePath(MAP_CURSOR_DRAG.file), MAP_CURSOR_DRAG_HOTSPOT);
    else if (mode == Mode::ZOOMED_OUT || (mode == Mode::ZOOMED_IN && m_canZoom))
        FrameSetCursorFile(
            Id(), FilePath((mode == Mode::ZOOMED_OUT ? MAP_CURSOR_ZOOM_IN : MAP_CURSOR_ZOOM_OUT).file),
            MAP_CURSOR_ZOOM_HOTSPOT);
    else if (mode == Mode::ZOOMED_IN)
        FrameClearCursor(Id());
    m_tags->SetEnabled(IsZoomIdle());
}

void CWorldMap::SetZoom(f32 zoom) {
    m_camera->SetZoom(zoom);
    m_view->SetDetailAmount(zoom);
}

void CWorldMap::UpdateView() {
    const Rect2f view = m_camera->ViewRect();
    m_view->SetViewRect(view);
    // While zooming in, the chunk window must stay as ZoomIn set it, for the final view. Setting
    // it here from the larger view in between would undo that.
    const bool seesDetails = m_mode == Mode::ZOOMED_IN || m_mode == Mode::PANNING;
    if (seesDetails) m_view->SetChunkWindow(view);
    // The scale is cut off at 1: at 4.5 map pixels per unit the markers still get 1. A smaller
    // value passes through when the frame is larger than the world, for example 0.8.
    m_view->SetMarkerScale(std::min(1.0f, m_camera->Scale()));
    m_tags->UpdatePositions();
    UpdatePlayerArrow();
    UpdateLocalMapPosition();
}

void CWorldMap::UpdatePlayerArrow() {
    constexpr f32 HALF_SIDE = CWorldArrow::SIDE / 2;
    const FrameId arrow = Child(CHILD_ARROW);
    const Coord2f playerPoint = GetPlayerPoint(), arrowPosition = m_camera->MapToFrame(playerPoint);
    const Coord3f lookDir = CamGetLookDir();
    m_view->SetPlayerPoint(playerPoint);
    const bool isZoomedOut = m_mode == Mode::ZOOMED_OUT || m_mode == Mode::ZOOMING_OUT;
    // The arrow gives way to the local map while that is open. When zooming in it returns together
    // with the tags; when zooming out it stays hidden to the end.
    FrameShow(arrow,
              GmMapIsValidRect(m_mapRect) && !Child(CHILD_LOCAL_MAP) && !m_areTagsHidden && !isZoomedOut);
    FrameSetRect(arrow, {arrowPosition.x - HALF_SIDE, arrowPosition.y - HALF_SIDE},
                 {2 * HALF_SIDE, 2 * HALF_SIDE});
    // A look direction of (0, 1) gives the angle 0, and (1, 0) gives minus a quarter turn. It is
    // calculated on each call, because the camera can turn while the player stands still.
    CtlCall(arrow, &CWorldArrow::SetAngle, std::atan2(-lookDir.x, lookDir.y));
}

void CWorldMap::OnSize(const FrameMsgSize & msg) {
    constexpr f32 MARGIN = 4, MIN_BUTTON_WIDTH = 120;
    // The camera divides by the size when it calculates its scale, so an empty size must not reach
    // it.
    if (msg.size.x <= 0 || msg.size.y <= 0) return;
    if (m_camera->SetSize(msg.size)) DestroyChild(CHILD_MAP_INFO);  // its location has moved on the screen
    const bool isZoomedIn = m_mode == Mode::ZOOMED_IN || m_mode == Mode::PANNING;
    m_tags->UpdateTags(isZoomedIn ? WorldTags::VISIBLE_AREA : WorldTags::WHOLE_WORLD);
    UpdateView();

    const auto getButtonWidth = [=](const Coord2f & buttonSize) {
        return std::max(buttonSize.x, MIN_BUTTON_WIDTH);
    };
    // The buttons are placed from right to left, and right ends as the limit for the title. In a
    // frame 800 wide, a button 90 wide is widened to 120 and starts at 676, and right becomes 672;
    // a second one like it starts at 552 and leaves 548. A centred title 500 wide ends at 650: it
    // fits beside one button, but with two it moves above them.
    f32 right = msg.size.x - MARGIN;
    for (const u32 child : {CHILD_CLOSE, CHILD_LEAVE_HALL})
        if (const FrameId button = Child(child)) {
            const Coord2f buttonSize = FrameCalcSize(button);
            FrameSetRect(button, {right - getButtonWidth(buttonSize), MARGIN},
                         {getButtonWidth(buttonSize), buttonSize.y});
            right -= getButtonWidth(buttonSize) + MARGIN;
        }
    if (const FrameId button = Child(CHILD_LOCAL_BUTTON)) {
        const Coord2f buttonSize = FrameCalcSize(button);
        FrameSetRect(button, {MARGIN, MARGIN}, {getButtonWidth(buttonSize), buttonSize.y});
    }
    const FrameId title = Child(CHILD_TITLE);
    const Coord2f titleSize = FrameCalcSize(title);
    const f32 left = (msg.size.x - titleSize.x) / 2;
    const bool overlapsButtons = left + titleSize.x > right;
    const f32 bottom = overlapsButtons ? FrameCalcSize(Child(CHILD_CLOSE)).y + 2 * MARGIN : MARGIN;
    FrameSetRect(title, {left, bottom}, titleSize);
}

void CWorldMap::OnTime(const FrameMsgTime & time) {
    // Called in every mode, before the branches, so that a glide continues during a zoom. The
    // result is not needed there, since UpdateZoom ends with UpdateView anyway.
    const bool hasViewMoved = m_camera->Advance(time.seconds);
    if (!IsZoomIdle() && m_mode != Mode::PANNING) {
        UpdateZoom(time.seconds);
    } else if (hasViewMoved) {
        m_tags->UpdateTags(m_mode == Mode::ZOOMED_OUT ? WorldTags::WHOLE_WORLD : WorldTags::VISIBLE_AREA);
        UpdateView();
    } else {
        // Even with a resting camera the player can walk or look around, so the arrow is updated
        // on each tick. The tags keep their positions and are left alone.
        UpdatePlayerArrow();
        UpdateLocalMapPosition();
    }
    m_view->Update(time.seconds);
    m_view->SetOpacity(FrameGetOpacity(Id()));
}

// --- Zoom -------------------------------------------------------------------------------------------

void CWorldMap::ZoomIn(const Coord2f & point) {
    constexpr f32 FADE_SECONDS = 0.16f;
    DestroyChild(CHILD_MAP_INFO);  // its location moves on the screen
    m_zoomProgress = 0;
    SetMode(Mode::ZOOMING_IN);
    // Immediate, so that the zoom leads straight to the clicked point. ViewRect blends from the
    // middle of the world to this centre as the zoom grows, which keeps the start free of a jump.
    m_camera->SetCentre(point, WorldCamera::IMMEDIATE);
    m_tags->Fade(1, 0, FADE_SECONDS);
    m_areTagsHidden = true;
    // Loads the images of the final view while zooming.
    const Coord2f &centre = m_camera->Centre(), &size = m_camera->Size();
    // At zoom 1 one unit is one map pixel, so half the frame size on each side is the final view.
    // A centre of (2000, 1500) in a frame of 800 by 600 gives 1600 to 2400 and 1200 to 1800. The
    // clamped centre is read back from the camera, as it may differ from the point passed in.
    m_view->SetChunkWindow(
        {centre.x - size.x / 2, centre.y - size.y / 2, centre.x + size.x / 2, centre.y + size.y / 2});
}

void CWorldMap::ZoomOut() {
    constexpr f32 FADE_SECONDS = 0.08f;
    m_zoomProgress = 0;
    SetMode(Mode::ZOOMING_OUT);
    // Hidden instead of destroyed, so that the local map is still open after zooming in again and
    // the preference stays set. UpdateZoom shows both at the end of that zoom.
    for (const u32 child : {CHILD_LOCAL_MAP, CHILD_LOCAL_BUTTON})
        if (const FrameId control = Child(child)) FrameShow(control, false);
    m_tags->UpdateTags(WorldTags::WHOLE_WORLD);
    m_tags->Fade(1, 0, FADE_SECONDS);
    m_areTagsHidden = true;
    if (const FrameId infoDialog = Child(CHILD_MAP_INFO)) {
        // Disabled first, so that its buttons cannot be used while it fades; the fade then
        // destroys it.
        FrameEnable(infoDialog, false);
        FrameFadeOpacity(infoDialog, 1, 0, FADE_SECONDS, FRAME_FADE_DESTROY);
    }
}

// The tags fade out at the start, switch between icons and seals while they are invisible, and fade in before the
// end.
void CWorldMap::UpdateZoom(f32 seconds) {
    // These times belong together with the progress values below and the fades in ZoomIn and
    // ZoomOut. Zooming in, the fade out takes 0.16 of 0.4 seconds and ends at progress 0.4, where
    // the icons switch; the fade in starts at 0.8 and takes 0.08 seconds, or 0.2, so it ends with
    // the zoom. Zooming out, the same sums give 0.2 and 0.6 + 0.4. Changing one value alone would
    // make the switch visible or let a fade outlast the zoom.
    constexpr f32 ZOOM_SECONDS = 0.4f, FADE_SECONDS = 0.08f, FADE_SECONDS_ZOOMING_OUT = 0.16f;
    // Progress at which the tags change, for zooming in and out.
    constexpr f32 SWITCH_TAGS_PROGRESS[] = {0.4f, 0.2f}, SHOW_TAGS_PROGRESS[] = {0.8f, 0.6f};
    const bool isZoomingOut = m_mode == Mode::ZOOMING_OUT;
    m_zoomProgress = std::min(m_zoomProgress + seconds / ZOOM_SECONDS, 1.0f);
    if (m_zoomProgress >= SWITCH_TAGS_PROGRESS[isZoomingOut]) m_tags->SetZoomedOut(isZoomingOut);
    if (m_areTagsHidden && m_zoomProgress >= SHOW_TAGS_PROGRESS[isZoomingOut]) {
        m_areTagsHidden = false;
        m_tags->Fade(0, 1, isZoomingOut ? FADE_SECONDS_ZOOMING_OUT : FADE_SECONDS);
    }
    // Progress runs from 0 to 1 in both directions, so it is reversed for zooming out. A progress
    // of 0.25 gives a zoom of about 0.16 when zooming in, and about 0.84 when zooming out.
    const f32 t = isZoomingOut ? 1 - m_zoomProgress : m_zoomProgress;
    SetZoom(t * t * (3 - 2 * t));  // starts and ends slowly
    if (m_zoomProgress >= 1) {
        // Before UpdateView below, which sets the chunk window and shows the arrow according to
        // the new mode.
        SetMode(isZoomingOut ? Mode::ZOOMED_OUT : Mode::ZOOMED_IN);
        if (!isZoomingOut) m_tags->UpdateTags(WorldTags::VISIBLE_AREA);
        for (const u32 child : {CHILD_LOCAL_MAP, CHILD_LOCAL_BUTTON})
            if (const FrameId frame = Child(child)) FrameShow(frame, !isZoomingOut);
    }
    UpdateView();
}

// --- Mouse and keys ---------------------------------------------------------------------------------

void CWorldMap::StartPanning() {
    DestroyChild(CHILD_MAP_INFO);
    SetMode(Mode::PANNING);
}

void CWorldMap::OnMouseDown(const FrameMsgMouseDown & mouse) {
    constexpr f32 ZOOM_OUT_DELAY_SECONDS = 0.2f;  // zooms out after this time, unless the player pans the map
    if (!GmMapIsValidPoint(mouse.point)) return;
    m_pressPoint = m_cursorPoint = PointerToFrame(mouse.point);
    if (m_mode == Mode::ZOOMED_IN && mouse.button == FRAME_BUTTON_RIGHT) return StartPanning();
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    // The press point is converted with the zoomed-out view, so this must happen before ZoomIn
    // changes the camera.
    if (m_mode == Mode::ZOOMED_OUT) return ZoomIn(m_camera->FrameToMap(m_pressPoint));
    if (m_mode != Mode::ZOOMED_IN || !m_canZoom) return;
    // A left press can begin a click or a drag. The timer decides: OnMouseMove stops it once the
    // cursor has moved far enough, and otherwise the map zooms out. Releasing the button does not
    // stop it, so a short click zooms out too.
    FrameSetTimer(Id(), TIMER_ZOOM_OUT, ZOOM_OUT_DELAY_SECONDS);
}

void CWorldMap::OnMouseMove(const FrameMsgMouseMove & mouse) {
    constexpr f32 MIN_DRAG_DISTANCE = 3;
    if (!GmMapIsValidPoint(mouse.point)) return;
    // The new point is stored before the early returns below, so that each drag step is measured
    // from the message before it. The first move has no previous point and just records one.
    const Coord2f point = PointerToFrame(mouse.point), previousPoint = std::exchange(m_cursorPoint, point);
    if (!GmMapIsValidPoint(previousPoint)) return;
    // The distance counts from the press, not from the last message, so slow drags are recognised
    // too. An offset of (2, 2) is about 2.8 and still a click; (3, 0) starts panning.
    if (m_mode == Mode::ZOOMED_IN && mouse.buttons & 1u << FRAME_BUTTON_LEFT &&
        std::hypot(point.x - m_pressPoint.x, point.y - m_pressPoint.y) >= MIN_DRAG_DISTANCE) {
        FrameKillTimer(Id(), TIMER_ZOOM_OUT);
        StartPanning();
    }
    if (m_mode != Mode::PANNING) return;
    // Both points are converted with the same view, so their difference is the drag in map pixels.
    // The centre moves the opposite way: a drag of 10 units to the right moves it 10 pixels to the
    // left, and the map follows the cursor until the centre reaches its limit.
    const Coord2f dragStart = m_camera->FrameToMap(previousPoint), dragEnd = m_camera->FrameToMap(point);
    const Coord2f centre = m_camera->Centre();
    m_camera->SetCentre({centre.x + dragStart.x - dragEnd.x, centre.y + dragStart.y - dragEnd.y},
                        WorldCamera::IMMEDIATE);
    m_tags->UpdateTags(WorldTags::VISIBLE_AREA);
    UpdateView();
}

void CWorldMap::OnMouseUp(const FrameMsgMouseUp & mouse) {
    constexpr u32 PANNING_BUTTONS = 1u << FRAME_BUTTON_LEFT | 1u << FRAME_BUTTON_RIGHT;
    // If panning involves both buttons, it goes on until the second one is released.
    if (m_mode == Mode::PANNING && !(mouse.buttons & PANNING_BUTTONS)) SetMode(Mode::ZOOMED_IN);
}

void CWorldMap::OnTimer(const FrameMsgTimer & timer) {
    // Uses the close button, so that a delayed close takes the same way through OnNotify to the
    // parent as a click by the player.
    if (timer.code == TIMER_CLOSE) return CtlBtnClick(Child(CHILD_CLOSE));
    // The mode is tested again, because panning with the right button can begin without stopping
    // the timer.
    if (timer.code == TIMER_ZOOM_OUT && m_mode == Mode::ZOOMED_IN) ZoomOut();
}

void CWorldMap::OnKeyDown(const FrameMsgKeyDown & msg) {
    if (msg.key.key == CONST_KEY_OPEN_MAP && m_mode == Mode::ZOOMED_IN) ToggleLocalMap();
    if (msg.key.key != KEY_TELEPORT || !GmMapIsValidPoint(m_cursorPoint)) return;
    // The way back from GetPlayerPoint: from the frame to map pixels, and from there through
    // m_mapRect to the world.
    const Coord2f position = GmMapPointToWorld(m_mapRect, m_camera->FrameToMap(m_cursorPoint));
    CharCliMoveToPoint({position.x, position.y, 0});
}

// --- Local map --------------------------------------------------------------------------------------

// Next to the player's location, on the side towards the middle of the world.
Rect2f CWorldMap::GetLocalMapRect() const {
    constexpr f32 DISTANCE = 28;
    const ConstRect & worldBounds = ConstWorldGet(m_world).bounds;
    const Coord2f location = GmMapGetMissionPoint(m_map);
    const f32 width = static_cast<f32>(m_mapRect.x1 - m_mapRect.x0),
              height = static_cast<f32>(m_mapRect.y1 - m_mapRect.y0);
    // In a world from 0 to 4096, a location at 1000 is left of the middle, so a map 300 wide
    // covers 1028 to 1328. For a location at 3000 it covers 2672 to 2972.
    const auto placeBeside = [](f32 coordinate, f32 size, i32 min, i32 max) {
        return coordinate < static_cast<f32>(min + max) / 2 ? coordinate + DISTANCE
                                                            : coordinate - size - DISTANCE;
    };
    const f32 left = placeBeside(location.x, width, worldBounds.x0, worldBounds.x1),
              top = placeBeside(location.y, height, worldBounds.y0, worldBounds.y1);
    return {left, top, left + width, top + height};
}

void CWorldMap::UpdateLocalMapPosition() {
    constexpr f32 TOLERANCE = 0.01f;
    const FrameId localMap = Child(CHILD_LOCAL_MAP);
    if (!localMap) return;
    const Rect2f rect = GetLocalMapRect();
    // The lower edge on the map is y1, because map y grows downwards while frame y grows upwards.
    const Coord2f lowerLeft = m_camera->MapToFrame({rect.x0, rect.y1}),
                  upperRight = m_camera->MapToFrame({rect.x1, rect.y0});
    const Coord2f currentPosition = FrameGetGeometry(localMap).position;
    // OnTime comes here on each tick, so a position that has barely changed ends the call before
    // the frame is laid out again.
    if (std::fabs(currentPosition.x - lowerLeft.x) < TOLERANCE &&
        std::fabs(currentPosition.y - lowerLeft.y) < TOLERANCE)
        return;
    FrameSetRect(localMap, lowerLeft, {upperRight.x - lowerLeft.x, upperRight.y - lowerLeft.y});
    GmMapSetAnchor(localMap, m_camera->MapToFrame(GmMapGetMissionPoint(m_map)));
}

void CWorldMap::OpenLocalMap() {
    constexpr u32 STYLES = GM_MAP_EMBEDDED | FRAME_STYLE_SIZED;
    constexpr u32 DIALOG_FLAGS = UI_DLG_CLOSE | UI_DLG_NO_ESCAPE | UI_DLG_NO_PLACEMENT_EVENT;
    const FrameId localMap = FrameCreate(Id(), STYLES, CHILD_LOCAL_MAP, GmMapWindowProc);
    FrameSubclass(localMap, UiCtlDlgProc, DIALOG_FLAGS);
    FrameSetDepth(localMap, FRAME_DEPTH_ABOVE);
    UpdateLocalMapPosition();
    PrefSetFlag(PREF_FLAG_WORLD_MAP_LOCAL, true);
    const Rect2f rect = GetLocalMapRect(), view = m_camera->ViewRect();
    const Coord2f centre = {(rect.x0 + rect.x1) / 2, (rect.y0 + rect.y1) / 2};
    // The view moves only if the middle of the local map is outside it. The camera just gets a new
    // target here; OnTime then moves it and the local map along with it.
    if (centre.x < view.x0 || centre.x > view.x1 || centre.y < view.y0 || centre.y > view.y1)
        m_camera->SetCentre(centre, WorldCamera::SMOOTH);
}

void CWorldMap::OnLocalMapClosed() { PrefSetFlag(PREF_FLAG_WORLD_MAP_LOCAL, false); }

void CWorldMap::ToggleLocalMap() {
    const FrameId localMap = Child(CHILD_LOCAL_MAP);
    if (!localMap) return OpenLocalMap();
    // The handler is called directly as well, so the preference is cleared here without relying on
    // a ChildClosing event. Clearing it twice would change nothing.
    FrameDestroy(localMap);
    OnLocalMapClosed();
}

// --- Travel -----------------------------------------------------------------------------------------

void CWorldMap::OnNotify(const FrameNotifyMsg & notify) {
    if (const auto * request = notify.As<TravelRequested>()) {
        TravelTo(request->target);
        // The broadcasts in TravelTo may have closed this map or the dialog, so both are tested
        // before the dialog is destroyed. No member may be used before the test of IsDestroyed.
        if (!IsDestroyed() && FrameIsValid(notify.frame)) FrameDestroy(notify.frame);
    }
    const u32 childCode = notify.childCode;
    const auto * clicked = notify.As<BtnClicked>();
    if (!clicked) return;
    // The map does not close itself: the click is passed on, and the parent decides.
    if (childCode == CHILD_CLOSE) return Notify(*clicked);
    if (childCode == CHILD_LEAVE_HALL) return FrameBroadcast(TravelFromGuildHall{});
    // The range is tested before the subtraction, which would wrap around for smaller codes. Code
    // WORLD_CHILD_TAGS + 12 is the tag of map 12.
    if (childCode < WORLD_CHILD_TAGS || childCode >= WORLD_CHILD_TAGS + MAP_COUNT) return;
    const u32 map = childCode - WORLD_CHILD_TAGS;
    if (!(GmMapGetTravelFlags(map) & GM_MAP_TRAVEL_FLAG_TRAVEL)) return;
    // A single click opens the dialog; a double click skips it and travels with the preferred
    // territory and language, in any district.
    if (!clicked->isDoubleClick) return OpenMapInfo(map);
    UiDistrict target = UiGetPreferredDistrict(map);
    target.number = UI_DISTRICT_ANY;
    TravelTo(target);
}

void CWorldMap::OpenMapInfo(u32 map) {
    constexpr f32 DISTANCE = 28;
    constexpr i32 DIALOG_DEPTH = 3;  // above the buttons
    const Coord2f anchor = m_camera->MapToFrame(GmMapGetMissionPoint(map)), mapSize = m_camera->Size();
    // A local variable is enough, as CMapInfo::OnCreate copies both values while FrameCreate runs.
    const MapInfoParam param = {map, anchor};
    DestroyChild(CHILD_MAP_INFO);
    const FrameId infoDialog = FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_MAP_INFO, MapInfoProc, &param);
    if (!infoDialog) return;
    FrameSetDepth(infoDialog, DIALOG_DEPTH);
    // The size depends on the controls the dialog has created for this map, so it can be measured
    // only now.
    const Coord2f dialogSize = FrameCalcSize(infoDialog);
    const auto placeBeside = [](f32 coordinate, f32 dialogExtent, f32 frameExtent) {
        // In a frame 800 wide, a dialog 300 wide goes to 228 for a location at 200, and to 272 for
        // one at 600. A dialog 500 wide would go to 418 for a location at 390 and is moved back to
        // 300. One larger than the frame starts at 0.
        const f32 position =
            coordinate < frameExtent / 2 ? coordinate + DISTANCE : coordinate - dialogExtent - DISTANCE;
        return std::max(std::min(position, frameExtent - dialogExtent), 0.0f);
    };
    FrameSetRect(
        infoDialog,
        {placeBeside(anchor.x, dialogSize.x, mapSize.x), placeBeside(anchor.y, dialogSize.y, mapSize.y)},
        dialogSize);
}

// The broadcasts come last, because their receivers may close the map.
void CWorldMap::TravelTo(const UiDistrict & target) {
    constexpr f32 CLOSE_DELAY_SECONDS = 0.5f;
    if (target.map >= MAP_COUNT) return;
    const u32 map = GmMapGetTravelTarget(target.map);
    const ConstMission & mission = ConstMissionGet(map);
    // Tested on the resolved map, not on target.map. A map that uses ports needs a destination, so
    // travel ends here without closing the map.
    if (mission.flags & MISSION_USES_PORTS) return;
    // Set before the broadcasts, since this frame may no longer exist after them.
    FrameSetTimer(Id(), TIMER_CLOSE, CLOSE_DELAY_SECONDS);
    TravelToGuildHall hallTravel;
    if (mission.type != MISSION_TYPE_GUILD_HALL)
        FrameBroadcast(TravelToDistrict{.map = map,
                                        .territory = static_cast<u32>(target.territory),
                                        .language = target.language,
                                        .district = static_cast<u32>(std::max(target.number, 0))});
    else if (GuildCliGetHallKey(&hallTravel.key))
        FrameBroadcast(hallTravel);
}

void CWorldMap::ShowQuestMarker(const QuestMarker & marker) {
    QuestMarker activeQuest;
    // While a quest is active, markers of other quests are ignored. Without an active quest, the
    // marker passed in is shown.
    if (CharCliQuestGetActive(&activeQuest) && activeQuest.quest != marker.quest) return;
    const Coord2f worldPosition = {marker.point.x, marker.point.y};
    // A quest without a valid point gets GM_MAP_NOWHERE for this marker, but can still be shown by
    // its star on another map.
    const Coord2f mapPoint =
        GmMapIsValidPoint(worldPosition) ? GmMapWorldToMapPoint(m_mapRect, worldPosition) : GM_MAP_NOWHERE;
    // On this map, a star marks the position. Otherwise an arrow marks the way out, and the star the other map.
    if (marker.map >= MAP_COUNT || marker.map == MissionCliGetMapId())
        m_view->SetMarkers(marker.quest, GM_MAP_NOWHERE, mapPoint);
    else
        m_view->SetMarkers(marker.quest, mapPoint, GmMapGetMissionIconPoint(m_mapRect, marker.map));
    // the quest's destination gets a name, even if it is not visible
    m_tags->UpdateTags(WorldTags::WHOLE_WORLD);
}

void WorldMapProc(const FrameMsg & msg) { UiCtlInstanceProc<CWorldMap>(msg); }
void GmWorldMapEnableMouse(FrameId map, bool isEnabled) { CtlCall(map, &CWorldMap::EnableMouse, isEnabled); }
