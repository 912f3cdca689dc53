// The map of the player's world, over the whole screen. He moves it with the mouse, goes nearer and farther with a click,
// and travels to what he knows.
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
    TEXT_WORLD_OF{688}, TEXT_LINE{2}, TEXT_HELP{698};

namespace {

enum Child : u32 {
    CHILD_CLOSE,
    CHILD_LEAVE_HALL,
    CHILD_LOCAL_BUTTON,
    CHILD_ARROW = 4,
    CHILD_INFO,
    CHILD_LOCAL,  // the map of the place where the player is, when that lies outside of the world's picture
    CHILD_TITLE,
};
enum Timer : u32 {
    TIMER_CLOSE,
    TIMER_CLICK
};

enum class Mode : u8 {
    PANNED,  // the player moves it
    NEAR,
    FAR,
    COMES_NEAR,
    GOES_FAR,
};

constexpr u32 KEY_JUMP = 'T';       // of game masters: to where the pointer is
constexpr f32 LARGEST_NEAR = 2048;  // a world no larger than this is always seen from near

class CWorldMap final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_VIEWPORT; }
    void Open(bool isOpen) {
        constexpr FrameMouseBits BUTTONS =
            FRAME_MOUSE_LEFT | FRAME_MOUSE_RIGHT | FRAME_MOUSE_HOVER | FRAME_MOUSE_DROP;
        FrameSetMouseFlags(Id(), isOpen ? BUTTONS : FRAME_MOUSE_NONE, isOpen ? FRAME_MOUSE_NONE : BUTTONS);
    }

private:
    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & size) override;
    void OnMeasure(FrameMsgMeasure & measure) override { measure.size = measure.limit; }
    void OnRender(const FrameMsgRender &) override { m_view->Draw(), m_view->DrawMarker(); }
    void OnTime(const FrameMsgTime & time) override;
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnKeyDown(const FrameMsgKeyDown & msg) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnMouseMove(const FrameMsgMouseMove & mouse) override;
    void OnMouseUp(const FrameMsgMouseUp & mouse) override;
    void OnNotify(const FrameNotifyMsg & notify) override;

    // --- what it begins with
    void ReadMapInfo();
    void CreateParts();
    Coord2f PlayerPoint();

    // --- what is seen
    Coord2f ToFrame(const Coord2f & pointer) const {
        const Coord2f & size = m_camera->Size();
        return {size.x * (pointer.x + 1) / 2, size.y * (pointer.y + 1) / 2};
    }
    bool IsAtRest() const { return m_mode == Mode::NEAR || m_mode == Mode::FAR; }
    void ShowView();
    void ShowPlayer();
    void SetMode(Mode mode);
    void SetZoom(f32 nearness);
    void Step(f32 seconds);  // on the way nearer or farther
    void BeginPan();
    void GoNear(const Coord2f & point);
    void GoFar();

    // --- the local map
    bool HasLocal() const { return m_isOutside && IsMarked(); }
    bool IsMarked() const {
        const ConstPoint & mark = ConstMissionGet(m_map).location;
        return mark.x || mark.y;
    }
    Rect2f LocalRect() const;
    void ToggleLocal();
    void OpenLocal();
    void PlaceLocal();
    void OnLocalClosed();

    // --- travel and quests
    void OpenInfo(u32 map);
    void Travel(const UiDistrict & target);
    void ShowQuest(const QuestMarker & marker);
    template <class Event>
    void OnQuest(const Event & event) {
        ShowQuest(event.marker);
    }
    void OnQuestCleared() {
        m_view->ClearMarkers();
        m_tags->Update(false);  // a place that only the quest has named
    }
    void OnQuestRemoved(const QuestRemoved & quest) {
        if (quest.quest == m_view->MarkerQuest()) m_view->ClearMarkers();
    }
    void OnExplored() { m_view->UpdateExplored(PlayerPoint()); }
    void OnTowns() { m_view->RebuildFrontier(); }
    void OnGuild() { m_tags->Update(false); }

    u32 m_world = 0;
    u32 m_map = 0;  // where the player is
    ConstRect m_mapRect = {};
    std::unique_ptr<CGmMapView> m_view;
    std::unique_ptr<WorldCamera> m_camera;
    std::unique_ptr<WorldTags> m_tags;
    Mode m_mode = Mode::NEAR;
    f32 m_progress = 1;  // of the way nearer or farther
    bool m_canZoom = false;
    bool m_isOutside = false;
    bool m_isHidden = false;  // the tags, on that way
    Coord2f m_press = GM_MAP_NOWHERE, m_pointer = GM_MAP_NOWHERE;
};

// The player, as an arrow that turns with the camera.
class CWorldArrow final : public UiCtlInstance {
public:
    static constexpr f32 SIDE = 32;
    void Turn(f32 angle) {
        m_arrow->Add({SIDE / 2, SIDE / 2}, SIDE / 2, 0xFFFFFFFF, {0, 0, 1, 1}, angle);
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

Coord2f s_lastPlayer = {0, 0};  // where he was seen last: he has no view while he changes his place

}  // namespace

// --- What it begins with ----------------------------------------------------------------------------

void CWorldMap::ReadMapInfo() {
    m_map = MissionCliGetMapId() < MISSIONS ? MissionCliGetMapId() : 0;
    const ConstRect & bounds = ConstWorldGet(m_world).bounds;
    m_canZoom = static_cast<f32>(bounds.x1 - bounds.x0) > LARGEST_NEAR ||
                static_cast<f32>(bounds.y1 - bounds.y0) > LARGEST_NEAR;
    if (MissionCliIsObserver()) return;
    m_mapRect = GmMapGetMissionRect(m_map);
    m_isOutside = GmMapIsValidRect(m_mapRect) && bounds.y1 < m_mapRect.y0;
}

Coord2f CWorldMap::PlayerPoint() {
    if (MissionCliIsObserver()) return {0, 0};
    if (m_isOutside) return GmMapGetMissionPoint(m_map);
    if (const u32 agent = CharCliAgentGetControlled(); agent && AvValidate(agent)) {
        const Coord3f at = AvGetPosition(agent);
        s_lastPlayer = GmMapWorldToMapPoint(m_mapRect, {at.x, at.y});
    }
    return s_lastPlayer;
}

void CWorldMap::CreateParts() {
    constexpr u32 BUTTON = CTLBTN_STYLE_PLAIN;
    const TextId name = ConstMissionGet(m_map).nameText;
    const bool isNamed = !MissionCliIsObserver() && name != TEXT_NONE;
    const UiChild CHILDREN[] = {
        {CHILD_ARROW, nullptr, UiCtlInstanceProc<CWorldArrow>},
        {CHILD_TITLE, nullptr, CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_CENTRE},
        {CHILD_CLOSE, nullptr, UiCtlBtnProc, TEXT_CLOSE, BUTTON | CTLBTN_STYLE_CANCEL}};
    const UiChild LEAVE[] = {{CHILD_LEAVE_HALL, nullptr, UiCtlBtnProc, TEXT_LEAVE_HALL, BUTTON}};
    const UiChild LOCAL[] = {{CHILD_LOCAL_BUTTON, nullptr, UiCtlBtnProc, TEXT_LOCAL_MAP, BUTTON}};
    const CodedChar * title =
        isNamed ? TextEncode(TEXT_WORLD_OF, {{TEXT_CODED1, TextEncode(name)}}) : TextEncode(TEXT_WORLD);
    CreateChildren(CHILDREN);
    if (MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL) CreateChildren(LEAVE);
    if (HasLocal()) CreateChildren(LOCAL);
    FrameSubclass(Child(CHILD_TITLE), UiCtlTipProc);
    FrameSetTextStyle(Child(CHILD_TITLE), CONST_STYLE_HEADER_2);
    CtlTextSetCodedText(Child(CHILD_TITLE), TextAppend(TextAppend(title, TEXT_LINE), TEXT_HELP));
    FrameSetDepth(Child(CHILD_ARROW), 1);
    for (const u32 child : {CHILD_CLOSE, CHILD_LEAVE_HALL, CHILD_LOCAL_BUTTON, CHILD_TITLE})
        if (const FrameId frame = Child(child)) FrameSetDepth(frame, 2);
}

void CWorldMap::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<u32>())) return;
    m_world = param ? *param.As<u32>() : 0;
    if (!VERIFY(m_world < WORLDS)) m_world = 0;
    ReadMapInfo();
    const ConstRect & bounds = ConstWorldGet(m_world).bounds;
    m_view = std::make_unique<CGmMapView>(m_world, CGmMapView::WITH_CLOUDS);
    m_camera = std::make_unique<WorldCamera>(bounds);
    m_tags = std::make_unique<WorldTags>(Id(), m_world, *m_camera);
    FrameSetHideWithUi(Id(), false);
    m_view->SetMapRect(m_mapRect);
    m_view->SetTrailVisible(!MissionCliIsObserver() && GmMapShowsTrail());

    const Coord2f player = PlayerPoint();
    const bool isKnown = std::fabs(player.x) > 1e-4f || std::fabs(player.y) > 1e-4f;
    m_camera->SetCentre(isKnown ? player : GmMapRectMiddle(bounds), true);
    SetMode(isKnown || !m_canZoom ? Mode::NEAR : Mode::FAR);
    SetZoom(m_mode == Mode::NEAR ? 1 : 0);
    m_tags->SetFar(m_mode == Mode::FAR);
    CreateParts();

    HandleChild<ChildClosing>(CHILD_LOCAL, &CWorldMap::OnLocalClosed);
    HandleChild(CHILD_LOCAL_BUTTON, &CWorldMap::ToggleLocal);
    FrameSubscribe<FrameMsgTime>(Id());
    Listen<ExploredChanged>(&CWorldMap::OnExplored);
    Listen<TownControlChanged>(&CWorldMap::OnTowns);
    Listen<GuildLoaded>(&CWorldMap::OnGuild);
    Listen<GuildCleared>(&CWorldMap::OnGuild);
    Listen<GuildHallChanged>(&CWorldMap::OnGuild);
    Listen<QuestAdded>(&CWorldMap::OnQuest<QuestAdded>);
    Listen<QuestMarkerChanged>(&CWorldMap::OnQuest<QuestMarkerChanged>);
    Listen<QuestActivated>(&CWorldMap::OnQuest<QuestActivated>);
    Listen<QuestDone>(&CWorldMap::OnQuest<QuestDone>);
    Listen<ActiveQuestCleared>(&CWorldMap::OnQuestCleared);
    Listen<QuestRemoved>(&CWorldMap::OnQuestRemoved);
    QuestMarker quest;
    if (CharCliQuestGetActive(&quest)) ShowQuest(quest);
    if (MissionCliIsGameMaster() && !MissionCliIsObserver())
        FrameRegisterKey(Id(), KEY_JUMP, FRAME_KEY_PRIORITY | FRAME_KEY_CTRL | FRAME_KEY_SHIFT);
    if (HasLocal()) {
        FrameRegisterKey(Id(), CONST_KEY_OPEN_MAP, FRAME_KEY_ANY_MODIFIERS);
        if (PrefGetFlag(PREF_FLAG_WORLD_MAP_LOCAL)) OpenLocal();
    }
}

// --- What is seen -----------------------------------------------------------------------------------

void CWorldMap::SetMode(Mode mode) {
    m_mode = mode;
    if (mode == Mode::PANNED)
        FrameSetCursorFile(Id(), FilePath(MAP_CURSOR_DRAG.file), MAP_CURSOR_DRAG_HOTSPOT);
    else if (mode == Mode::FAR || (mode == Mode::NEAR && m_canZoom))
        FrameSetCursorFile(Id(),
                           FilePath((mode == Mode::FAR ? MAP_CURSOR_ZOOM_IN : MAP_CURSOR_ZOOM_OUT).file),
                           MAP_CURSOR_ZOOM_HOTSPOT);
    else if (mode == Mode::NEAR)
        FrameClearCursor(Id());
    m_tags->Enable(IsAtRest());
}

void CWorldMap::SetZoom(f32 nearness) {
    m_camera->SetZoom(nearness);
    m_view->SetDetailAmount(nearness);
}

void CWorldMap::ShowView() {
    const Rect2f view = m_camera->View();
    m_view->SetViewRect(view);
    const bool seesDetails = m_mode == Mode::NEAR || m_mode == Mode::PANNED;
    if (seesDetails) m_view->SetChunkWindow(view);
    m_view->SetMarkerScale(std::min(1.0f, m_camera->Scale()));
    m_tags->Place();
    ShowPlayer();
    PlaceLocal();
}

void CWorldMap::ShowPlayer() {
    constexpr f32 HALF = CWorldArrow::SIDE / 2;
    const FrameId arrow = Child(CHILD_ARROW);
    const Coord2f player = PlayerPoint(), at = m_camera->MapToFrame(player);
    const Coord3f look = CamGetLookDir();
    m_view->SetPlayerPos(player);
    const bool isFar = m_mode == Mode::FAR || m_mode == Mode::GOES_FAR;
    FrameShow(arrow, GmMapIsValidRect(m_mapRect) && !Child(CHILD_LOCAL) && !m_isHidden && !isFar);
    FrameSetRect(arrow, {at.x - HALF, at.y - HALF}, {2 * HALF, 2 * HALF});
    CtlCall(arrow, &CWorldArrow::Turn, std::atan2(-look.x, look.y));
}

void CWorldMap::OnSize(const FrameMsgSize & size) {
    constexpr f32 EDGE = 4, BUTTON = 120;
    if (size.size.x <= 0 || size.size.y <= 0) return;
    if (m_camera->SetSize(size.size)) DestroyChild(CHILD_INFO);  // its place is elsewhere now
    m_tags->Update(m_mode == Mode::NEAR || m_mode == Mode::PANNED);
    ShowView();

    const auto widthOf = [=](const Coord2f & own) { return std::max(own.x, BUTTON); };
    f32 right = size.size.x - EDGE;
    for (const u32 child : {CHILD_CLOSE, CHILD_LEAVE_HALL})
        if (const FrameId button = Child(child)) {
            const Coord2f own = FrameCalcSize(button, {0, 0});
            FrameSetRect(button, {right - widthOf(own), EDGE}, {widthOf(own), own.y});
            right -= widthOf(own) + EDGE;
        }
    if (const FrameId button = Child(CHILD_LOCAL_BUTTON)) {
        const Coord2f own = FrameCalcSize(button, {0, 0});
        FrameSetRect(button, {EDGE, EDGE}, {widthOf(own), own.y});
    }
    const FrameId title = Child(CHILD_TITLE);
    const Coord2f own = FrameCalcSize(title, {0, 0});
    const f32 left = (size.size.x - own.x) / 2;
    const f32 above = left + own.x > right ? FrameCalcSize(Child(CHILD_CLOSE), {0, 0}).y + 2 * EDGE : EDGE;
    FrameSetRect(title, {left, above}, own);
}

void CWorldMap::OnTime(const FrameMsgTime & time) {
    const bool hasMoved = m_camera->Advance(time.seconds);
    if (!IsAtRest() && m_mode != Mode::PANNED) {
        Step(time.seconds);
    } else if (hasMoved) {
        m_tags->Update(m_mode != Mode::FAR);
        ShowView();
    } else {
        ShowPlayer();
        PlaceLocal();
    }
    m_view->Update(time.seconds);
    m_view->SetTransparency(FrameGetOpacity(Id()));
}

// --- Nearer and farther -----------------------------------------------------------------------------

void CWorldMap::GoNear(const Coord2f & point) {
    constexpr f32 FADE = 0.16f;
    DestroyChild(CHILD_INFO);  // it pointed at something else
    m_progress = 0;
    SetMode(Mode::COMES_NEAR);
    m_camera->SetCentre(point, true);
    m_tags->Fade(1, 0, FADE);
    m_isHidden = true;
    const Coord2f &at = m_camera->Centre(), &size = m_camera->Size();  // what will be seen is read on the way
    m_view->SetChunkWindow({at.x - size.x / 2, at.y - size.y / 2, at.x + size.x / 2, at.y + size.y / 2});
}

void CWorldMap::GoFar() {
    constexpr f32 FADE = 0.08f;
    m_progress = 0;
    SetMode(Mode::GOES_FAR);
    for (const u32 child : {CHILD_LOCAL, CHILD_LOCAL_BUTTON})
        if (const FrameId frame = Child(child)) FrameShow(frame, false);
    m_tags->Update(false);
    m_tags->Fade(1, 0, FADE);
    m_isHidden = true;
    if (const FrameId info = Child(CHILD_INFO)) {
        FrameEnable(info, false);
        FrameFadeOpacity(info, 1, 0, FADE, FRAME_FADE_DESTROY);
    }
}

// The tags are gone before the world moves, change their looks, and come back before it rests.
void CWorldMap::Step(f32 seconds) {
    constexpr f32 LASTS = 0.4f, FADE = 0.08f, FADE_FAR = 0.16f;
    constexpr f32 CHANGED[] = {0.4f, 0.2f}, BACK[] = {0.8f, 0.6f};  // parts of the way: nearer, farther
    const bool isFarther = m_mode == Mode::GOES_FAR;
    m_progress = std::min(m_progress + seconds / LASTS, 1.0f);
    if (m_progress >= CHANGED[isFarther]) m_tags->SetFar(isFarther);
    if (m_isHidden && m_progress >= BACK[isFarther]) {
        m_isHidden = false;
        m_tags->Fade(0, 1, isFarther ? FADE_FAR : FADE);
    }
    const f32 way = isFarther ? 1 - m_progress : m_progress;
    SetZoom(way * way * (3 - 2 * way));
    if (m_progress >= 1) {
        SetMode(isFarther ? Mode::FAR : Mode::NEAR);
        if (!isFarther) m_tags->Update(true);
        for (const u32 child : {CHILD_LOCAL, CHILD_LOCAL_BUTTON})
            if (const FrameId frame = Child(child)) FrameShow(frame, !isFarther);
    }
    ShowView();
}

// --- The mouse --------------------------------------------------------------------------------------

void CWorldMap::BeginPan() {
    DestroyChild(CHILD_INFO);
    SetMode(Mode::PANNED);
}

void CWorldMap::OnMouseDown(const FrameMsgMouseDown & mouse) {
    constexpr f32 CLICK = 0.2f;  // a longer press moves the map
    if (!GmMapIsValidPoint(mouse.point)) return;
    m_press = m_pointer = ToFrame(mouse.point);
    if (m_mode == Mode::NEAR && mouse.button == FRAME_BUTTON_RIGHT) return BeginPan();
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    if (m_mode == Mode::FAR) return GoNear(m_camera->FrameToMap(m_press));
    if (m_mode != Mode::NEAR || !m_canZoom) return;
    FrameSetTimer(Id(), TIMER_CLICK, CLICK);
}

void CWorldMap::OnMouseMove(const FrameMsgMouseMove & mouse) {
    constexpr f32 SLIP = 3;
    if (!GmMapIsValidPoint(mouse.point)) return;
    const Coord2f point = ToFrame(mouse.point), before = std::exchange(m_pointer, point);
    if (!GmMapIsValidPoint(before)) return;
    if (m_mode == Mode::NEAR && mouse.buttons & 1u << FRAME_BUTTON_LEFT &&
        std::hypot(point.x - m_press.x, point.y - m_press.y) >= SLIP) {
        FrameKillTimer(Id(), TIMER_CLICK);
        BeginPan();
    }
    if (m_mode != Mode::PANNED) return;
    const Coord2f from = m_camera->FrameToMap(before), to = m_camera->FrameToMap(point);
    const Coord2f centre = m_camera->Centre();
    m_camera->SetCentre({centre.x + from.x - to.x, centre.y + from.y - to.y}, true);
    m_tags->Update(true);
    ShowView();
}

void CWorldMap::OnMouseUp(const FrameMsgMouseUp & mouse) {
    constexpr u32 DRAGGING = 1u << FRAME_BUTTON_LEFT | 1u << FRAME_BUTTON_RIGHT;
    if (m_mode == Mode::PANNED && !(mouse.buttons & DRAGGING)) SetMode(Mode::NEAR);
}

void CWorldMap::OnTimer(const FrameMsgTimer & timer) {
    if (timer.code == TIMER_CLOSE) return CtlBtnClick(Child(CHILD_CLOSE));
    if (timer.code == TIMER_CLICK && m_mode == Mode::NEAR) GoFar();
}

void CWorldMap::OnKeyDown(const FrameMsgKeyDown & msg) {
    if (msg.key.key == CONST_KEY_OPEN_MAP && m_mode == Mode::NEAR) ToggleLocal();
    if (msg.key.key != KEY_JUMP || !GmMapIsValidPoint(m_pointer)) return;
    const Coord2f place = GmMapPointToWorld(m_mapRect, m_camera->FrameToMap(m_pointer));
    CharCliMoveToPoint({place.x, place.y, 0});
}

// --- The local map ----------------------------------------------------------------------------------

// Beside the place where it belongs, towards the middle of the world.
Rect2f CWorldMap::LocalRect() const {
    constexpr f32 ASIDE = 28;
    const ConstRect & bounds = ConstWorldGet(m_world).bounds;
    const Coord2f point = GmMapGetMissionPoint(m_map);
    const f32 width = static_cast<f32>(m_mapRect.x1 - m_mapRect.x0),
              height = static_cast<f32>(m_mapRect.y1 - m_mapRect.y0);
    const auto beside = [](f32 at, f32 size, i32 from, i32 to) {
        return at < static_cast<f32>(from + to) / 2 ? at + ASIDE : at - size - ASIDE;
    };
    const f32 x = beside(point.x, width, bounds.x0, bounds.x1),
              y = beside(point.y, height, bounds.y0, bounds.y1);
    return {x, y, x + width, y + height};
}

void CWorldMap::PlaceLocal() {
    const FrameId local = Child(CHILD_LOCAL);
    if (!local) return;
    const Rect2f rect = LocalRect();
    const Coord2f low = m_camera->MapToFrame({rect.x0, rect.y1}),
                  high = m_camera->MapToFrame({rect.x1, rect.y0});
    const Coord2f position = FrameGetGeometry(local).position;
    if (std::fabs(position.x - low.x) < 0.01f && std::fabs(position.y - low.y) < 0.01f) return;
    FrameSetRect(local, low, {high.x - low.x, high.y - low.y});
    GmMapSetAnchor(local, m_camera->MapToFrame(GmMapGetMissionPoint(m_map)));
}

void CWorldMap::OpenLocal() {
    constexpr u32 STYLES = GM_MAP_EMBEDDED | FRAME_STYLE_SIZED;
    constexpr u32 DIALOG = UI_DLG_CLOSE | UI_DLG_NO_ESCAPE | UI_DLG_NO_PLACEMENT_EVENT;
    const FrameId local = FrameCreate(Id(), STYLES, CHILD_LOCAL, GmMapWindowProc);
    FrameSubclass(local, UiCtlDlgProc, DIALOG);
    FrameSetDepth(local, 1);
    PlaceLocal();
    PrefSetFlag(PREF_FLAG_WORLD_MAP_LOCAL, true);
    const Rect2f rect = LocalRect(), view = m_camera->View();
    const Coord2f middle = {(rect.x0 + rect.x1) / 2, (rect.y0 + rect.y1) / 2};
    if (middle.x < view.x0 || middle.x > view.x1 || middle.y < view.y0 || middle.y > view.y1)
        m_camera->SetCentre(middle, false);
}

void CWorldMap::OnLocalClosed() { PrefSetFlag(PREF_FLAG_WORLD_MAP_LOCAL, false); }

void CWorldMap::ToggleLocal() {
    const FrameId local = Child(CHILD_LOCAL);
    if (!local) return OpenLocal();
    FrameDestroy(local);
    OnLocalClosed();
}

// --- Travel -----------------------------------------------------------------------------------------

void CWorldMap::OnNotify(const FrameNotifyMsg & notify) {
    if (const auto * wanted = notify.As<TravelWanted>()) {
        Travel(wanted->target);
        if (!IsDestroyed() && FrameIsValid(notify.frame)) FrameDestroy(notify.frame);
    }
    const u32 code = notify.childCode;
    const auto * clicked = notify.As<BtnClicked>();
    if (!clicked) return;
    if (code == CHILD_CLOSE) return Notify(*clicked);
    if (code == CHILD_LEAVE_HALL) return FrameBroadcast(TravelFromGuildHall{});
    if (code < WORLD_CHILD_TAGS || code >= WORLD_CHILD_TAGS + MISSIONS) return;
    const u32 map = code - WORLD_CHILD_TAGS;
    if (!(GmMapGetTravelFlags(map) & GM_MAP_TRAVEL_FLAG_TRAVEL)) return;
    if (!clicked->isDouble) return OpenInfo(map);
    UiDistrict target = UiGetPreferredDistrict(map);
    target.number = 0;
    Travel(target);
}

void CWorldMap::OpenInfo(u32 map) {
    constexpr f32 ASIDE = 28;
    const Coord2f at = m_camera->MapToFrame(GmMapGetMissionPoint(map)), frame = m_camera->Size();
    const MapInfoParam param = {map, at};
    DestroyChild(CHILD_INFO);
    const FrameId info = FrameCreate(Id(), 0, CHILD_INFO, MapInfoProc, &param);
    if (!info) return;
    FrameSetDepth(info, 3);
    const Coord2f size = FrameCalcSize(info, {0, 0});
    const auto beside = [](f32 point, f32 own, f32 all) {
        const f32 wanted = point < all / 2 ? point + ASIDE : point - own - ASIDE;
        return std::max(std::min(wanted, all - own), 0.0f);
    };
    FrameSetRect(info, {beside(at.x, size.x, frame.x), beside(at.y, size.y, frame.y)}, size);
}

// Whoever hears of it may close the map: what is still to do here comes first.
void CWorldMap::Travel(const UiDistrict & target) {
    constexpr f32 CLOSES = 0.5f;
    if (target.map >= MISSIONS) return;
    const u32 map = GmMapGetTravelTarget(target.map);
    const ConstMission & row = ConstMissionGet(map);
    if (row.flags & MISSION_USES_PORTS) return;
    FrameSetTimer(Id(), TIMER_CLOSE, CLOSES);
    TravelToGuildHall hall;
    if (row.type != MISSION_TYPE_GUILD_HALL)
        FrameBroadcast(TravelToDistrict{map, static_cast<u32>(target.territory), target.language,
                                        static_cast<u32>(std::max(target.number, 0))});
    else if (GuildCliGetHallKey(&hall.key))
        FrameBroadcast(hall);
}

void CWorldMap::ShowQuest(const QuestMarker & marker) {
    QuestMarker active;
    if (CharCliQuestGetActive(&active) && active.quest != marker.quest) return;
    const Coord2f place = {marker.point.x, marker.point.y};
    const Coord2f point = GmMapIsValidPoint(place) ? GmMapWorldToMapPoint(m_mapRect, place) : GM_MAP_NOWHERE;
    if (marker.map >= MISSIONS || marker.map == MissionCliGetMapId())
        m_view->SetMarkers(marker.quest, GM_MAP_NOWHERE, point);
    else
        m_view->SetMarkers(marker.quest, point, GmMapGetMissionIconPos(m_mapRect, marker.map));
    m_tags->Update(false);  // its place has a name now, even far away
}

void WorldMapProc(const FrameMsg & msg) { UiCtlInstanceProc<CWorldMap>(msg); }
void GmWorldMapShow(FrameId map, bool isOpen) { CtlCall(map, &CWorldMap::Open, isOpen); }
