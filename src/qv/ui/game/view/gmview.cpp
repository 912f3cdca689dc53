// The game view's life, and each of its frames.
#include "qv/ui/game/view/gmview.h"
#include "base/archive/filepath.h"
#include "base/rtl/log.h"
#include "base/rtl/random.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "engine/model/model.h"
#include "engine/model/post/postproc.h"
#include "engine/sound/sound.h"
#include "qv/agentview/avchar.h"
#include "qv/chat/chat.h"
#include "qv/cinematic/cicli.h"
#include "qv/const/constmission.h"
#include "qv/const/constskin.h"
#include "qv/guild/gldcli.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/mission/mscliobserve.h"
#include "qv/param/param.h"
#include "qv/ui/controls/menu/uictldistrict.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlplace.h"
#include "qv/ui/game/agent/gmagentstatus.h"
#include "qv/ui/game/agent/gmagentwindows.h"
#include "qv/ui/game/agent/gmeffects.h"
#include "qv/ui/game/agenttext/agenttext.h"
#include "qv/ui/game/camera/gmwalk.h"
#include "qv/ui/game/compass/compass.h"
#include "qv/ui/game/hud/hudparts.h"
#include "qv/ui/game/item/itemwindows.h"
#include "qv/ui/game/observe/observe.h"
#include "qv/ui/game/panels/gmpanels.h"
#include "qv/ui/game/party/ptwindows.h"
#include "qv/ui/game/skill/gmskillbar.h"
#include "qv/ui/game/skilllist/gmskillgroups.h"
#include "qv/ui/game/social/person.h"
#include "qv/ui/game/social/socialwindows.h"
#include "qv/ui/game/view/gmviewint.h"
#include "qv/ui/game/worldmap/worldmap.h"
#include "qv/ui/shared/uiframequeue.h"
#include "qv/ui/shared/uiicon.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uiclock.h"
#include "qv/ui/uidnstat.h"
#include "qv/ui/uiroot.h"

static constexpr u32 CONNECT_NO_LOADING = 1;  // a scene is the first that one sees
static constexpr u32 FLAG_MIRRORS_AGENTS = 0x20000;

static CGmView * s_view;  // there is one at most
static Coord2f s_size = {0, 0};

void GmViewProc(const FrameMsg & msg) { UiCtlInstanceProc<CGmView>(msg); }

Coord2f GmViewGetSize() { return s_size; }

static CGmView * Get(FrameId view) { return VERIFY(s_view && s_view->Id() == view) ? s_view : nullptr; }
FrameId GmViewOpenWindow(FrameId view, GmWindow window, FrameParam param) {
    CGmView * self = Get(view);
    return self ? self->OpenWindow(window, param) : FRAME_NONE;
}
void GmViewCloseWindow(FrameId view, GmWindow window) {
    if (CGmView * self = Get(view)) self->CloseWindow(window);
}
void GmViewToggleWindow(FrameId view, GmWindow window, FrameParam param) {
    if (CGmView * self = Get(view)) self->ToggleWindow(window, param);
}
FrameId GmViewGetWindow(FrameId view, GmWindow window) {
    CGmView * self = Get(view);
    return self && VERIFY(window < GM_WINDOWS) ? self->Window(window) : FRAME_NONE;
}
void GmViewRegisterKeys(FrameId view) {
    if (CGmView * self = Get(view)) self->RegisterKeys();
}
Coord2f GmViewGetCursor(FrameId view) {
    CGmView * self = Get(view);
    return self ? self->AimAtCursor() : Coord2f{0, 0};
}

// --- parts of the display -----------------------------------------------------------------------------

namespace {

enum HudWhen : u8 {
    WHILE_OBSERVING,
    WHILE_PLAYING,
    ALWAYS,
};
struct HudRow {
    u32 code;
    const char16_t * name;
    HudWhen when;
    TextId title;
    FrameProc proc;
    i32 depth = 0;
    u32 styles = 0;
    u32 priority = 0;  // of a queue
};

constexpr u32 STYLE_STATUS = GM_AGENT_STATUS_NUMBERS | GM_AGENT_STATUS_SLIM;

constexpr HudRow HUD[] = {
    {GM_CHILD_OBSERVE_AUTO, u"ObserveAuto", WHILE_OBSERVING, TextId{743}, ObOptionsProc},
    {GM_CHILD_OBSERVED_PARTIES, u"ObservedPartiesHud", WHILE_OBSERVING, TextId{744}, PtObservedPartiesProc,
     -3},
    {GM_CHILD_SPEECH, u"NpcDialogue1", WHILE_PLAYING, TextId{731}, UiFrameQueueProc, 0, 0, 3},
    {GM_CHILD_REMARKS, u"NpcDialogue2", WHILE_PLAYING, TextId{732}, UiFrameQueueProc, 0, 0, 3},
    {GM_CHILD_BUNDLE, u"Bundle", WHILE_PLAYING, TextId{734}, BundleProc, 2},
    {GM_CHILD_COMPASS, u"Compass", WHILE_PLAYING, TextId{735}, CompassProc, -1},
    {GM_CHILD_EFFECTS, u"Effects", WHILE_PLAYING, TextId{737}, GmEffectsProc, -2, GM_EFFECTS_FILL},
    {GM_CHILD_HINTS, u"Hint", WHILE_PLAYING, TextId{741}, UiFrameQueueProc, 0, 0, 2},
    {GM_CHILD_LEVEL_PROGRESS, u"LevelProgress", WHILE_PLAYING, TextId{739}, HudLevelProgressProc},
    {GM_CHILD_MISSION_PROGRESS, u"MissionProgress", WHILE_PLAYING, TextId{742}, HudMissionProgressProc},
    {GM_CHILD_SKILL_BAR, u"SkillBar", WHILE_PLAYING, TextId{745}, GmSkillBarProc, 0,
     GM_SKILL_BAR_BACKGROUND | GM_SKILL_BAR_USES_SKILLS},
    {GM_CHILD_SKILL_WARMUP, u"SkillWarmup", WHILE_PLAYING, TextId{747}, GmSkillWarmupProc, 1},
    {GM_CHILD_SKILL_UPKEEP, u"SkillUpkeep", WHILE_PLAYING, TextId{748}, GmEffectsProc, 0,
     GM_EFFECTS_FILL | GM_EFFECTS_UPKEEP},
    {GM_CHILD_ENERGY, u"StatEnergy", WHILE_PLAYING, TextId{738}, GmAgentStatusProc, 1,
     STYLE_STATUS | GM_AGENT_STATUS_ENERGY},
    {GM_CHILD_HEALTH, u"StatHealth", WHILE_PLAYING, TextId{740}, GmAgentStatusProc, 1,
     STYLE_STATUS | GM_AGENT_STATUS_HEALTH},
    {GM_CHILD_TRADE_BUTTON, u"BtnTrade", WHILE_PLAYING, TextId{39368}, UiCtlBtnProc, 0, CTLBTN_STYLE_PLAIN},
    {GM_CHILD_WEAPON_BAR, u"WeaponBar", WHILE_PLAYING, TextId{752}, WeaponBarProc},
    {GM_CHILD_BLURB, u"Blurb", ALWAYS, TextId{733}, UiFrameQueueProc},
    {GM_CHILD_CHAT, u"Chat", ALWAYS, TextId{845}, GmChatProc},
    {GM_CHILD_DAMAGE_MONITOR, u"DamageMonitor", ALWAYS, TextId{51742}, GmDamageMonitorProc, 1},
    {GM_CHILD_DISTRICT, u"District", ALWAYS, TextId{736}, UiCtlDistrictProc, 0, UI_DISTRICT_TRAVELS},
    {GM_CHILD_DOWNLOADS, u"DnStat", ALWAYS, TextId{57883}, DnStatProc},
    {GM_CHILD_CLOCK, u"StClock", ALWAYS, TextId{78872}, StClockProc, 9, UI_PLACEMENT_NEVER_CENTRED},
    {GM_CHILD_MISSION_STATUS, u"MissionStatus", ALWAYS, TextId{59866}, UiPlacementContainerProc, 4},
    {GM_CHILD_NOTICES, u"NotifyText", ALWAYS, TextId{51771}, UiFrameQueueProc},
    {GM_CHILD_PERFORMANCE, u"Perf", ALWAYS, TEXT_NONE, HudPerformanceProc, 8},
    {GM_CHILD_SKILL_MONITOR, u"SkillMonitor", ALWAYS, TextId{746}, GmSkillMonitorProc, 1},
    {GM_CHILD_START_MENU, u"StartMenuBar", ALWAYS, TextId{749}, StartMenuBarProc, 7, FRAME_STYLE_POPUP},
    {GM_CHILD_TARGET, u"Target", ALWAYS, TextId{750}, GmTargetProc},
};

}  // namespace

// What the tables cannot say: where a part makes no sense, and what it is told at first.
static bool IsWanted(u32 code, bool isGameMap) {
    switch (code) {
    case GM_CHILD_WEAPON_BAR: return !(isGameMap && MissionCliIsChapter5Map());
    case GM_CHILD_DISTRICT:
        return !isGameMap && MissionCliGetDistrict() >= 0 &&
               MissionCliGetMapType() != MISSION_TYPE_GUILD_HALL;
    case GM_CHILD_PERFORMANCE: return ParamGetFlag(PARAM_FLAG_PERF);
    default: return true;
    }
}

void CGmView::SetUpHud(u32 code, FrameId frame) {
    constexpr TextId TEXT_TRADE{1094};
    const u32 own = CharCliAgentGetControlled();
    switch (code) {
    case GM_CHILD_EFFECTS:
    case GM_CHILD_SKILL_UPKEEP: return FrameSend(frame, GmSetAgent{own});
    case GM_CHILD_ENERGY:
    case GM_CHILD_HEALTH: return GmAgentStatusSetAgent(frame, own);
    case GM_CHILD_SKILL_BAR: return GmSkillBarSetAgent(frame, own);
    case GM_CHILD_TRADE_BUTTON:
        CtlBtnSetCodedText(frame, TextEncode(TEXT_TRADE));
        return ShowChild(code, false, GM_HIDE_OWN);
    case GM_CHILD_DISTRICT: return OnDistrict();
    case GM_CHILD_BLURB: UiFrameQueueAdd(frame, {0, 0, NoticesProc}); return;
    case GM_CHILD_MISSION_STATUS: UiPlacementContainerAddItem(frame, {0, 0, HudMissionStatusProc}); return;
    }
}

void CGmView::CreateHud() {
    for (const HudRow & row : HUD) {
        if (row.when != ALWAYS && (row.when == WHILE_OBSERVING) != m_isObserver) continue;
        if (!IsWanted(row.code, m_isGameMap)) continue;
        u32 styles = row.styles;
        if (row.code == GM_CHILD_SKILL_BAR && !m_isGameMap) styles |= GM_SKILL_BAR_OPENS_DECK;
        const FrameId frame = Make(row.proc, row.code, styles,
                                   row.proc == UiFrameQueueProc ? &row.priority : nullptr, row.name);
        if (!frame) continue;
        if (row.title != TEXT_NONE) FrameSetTitle(frame, TextEncode(row.title));
        FrameSetDepth(frame, row.depth);
        SetUpHud(row.code, frame);
    }
    constexpr u32 EXTRA_BAG = 6;
    if (!m_isGameMap && ItemCliBagSlotHolds(EXTRA_BAG)) OpenWindow(GM_WINDOW_EXTRA_BAG, nullptr);
    CreateStartIcons();
}

void CGmView::ReopenWindows() {
    for (u32 i = 0; i < GM_WINDOWS; ++i) {
        const GmWindow window = static_cast<GmWindow>(i);
        const GmWindowRow & row = GmWindowGetRow(window);
        const bool isOffered = row.item < START_MENU_ITEMS  // his party comes after the view
                                   ? StartMenuItemExists(row.item) && StartMenuItemIsEnabled(row.item)
                                   : window == GM_WINDOW_MINIONS && !m_isObserver;
        if (row.isRemembered && isOffered && PrefGetWindowVisible(row.pref)) OpenWindow(window, nullptr);
    }
}

// --- life ---------------------------------------------------------------------------------------------

void CGmView::ReadMapInfo() {
    m_isObserver = MissionCliIsObserver();
    m_isGameMap = MissionCliGetMap() == MISSION_MAP_GAME;
    m_mirrorsAgents = m_isGameMap && MissionCliGetMapFlags() & FLAG_MIRRORS_AGENTS;
    m_waitsForGuild = MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL && !GuildCliHasData();
}

void CGmView::OnCreate(FrameParam connectFlags) {
    VERIFY(!s_view);
    s_view = this;
    ReadMapInfo();
    ChatLogSetReady(true);
    FrameSetHideWithUi(Id(), false);
    AvSetSkillTextFlag(PrefGetFlag(PREF_FLAG_FLOATER_SKILL_NAMES));
    UiIconCreateOverlays();

    CamReset();
    CamSetMode(CAM_MODE_OBSERVE, m_isObserver);
    CamSetMode(CAM_MODE_DIRECTOR, m_isObserver && PrefGetFlag(PREF_FLAG_OBSERVE_DIRECTOR));
    CamSetMode(CAM_MODE_OUTPOST, !m_isGameMap);
    CamSetInvertY(PrefGetFlag(PREF_FLAG_MOUSE_INVERT_VERTICAL));
    if (const u32 agent = AvGetFocusAgent())
        CamFollowAgent(agent);
    else if (const u32 marker = AvGetFocusMarker())
        CamFollowMarker(marker);
    if (m_isObserver && !PrefGetFlag(PREF_FLAG_OBSERVE_DIRECTOR)) CharCliSetObserveFollow(false);
    GmWalkShutdown();
    GmWalkSetDoubleTap(PrefGetFlag(PREF_FLAG_WALK_DOUBLE_TAP));
    if (!m_isObserver) GmWalkSetPlayer(MissionCliGetPlayerId());

    FrameCreate(Id(), 0, GM_CHILD_CAMERA, CamEventsProc);
    FrameCreate(Id(), 0, GM_CHILD_PEOPLE, PersonEventsProc);
    FrameCreate(Id(), 0, GM_CHILD_SKILL_GROUPS, GmSkillGroupsProc);
    FrameCreate(Id(), 0, GM_CHILD_TARGETS, GmTargetsProc);
    constexpr i32 BELOW_WINDOWS = -7;
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, GM_CHILD_AGENT_TEXTS, AgentTextsProc),
                  BELOW_WINDOWS);
    ListenToAll();
    CreateHud();
    if (IsDestroyed()) return;
    ReopenWindows();
    FrameSetForm(Id(), u"GmView");
    const InterfaceLayout & layout = GmLayoutGet(m_isObserver);
    for (u32 i = 0; i < layout.count; ++i) ApplyLayout(layout.windows[i]);
    RegisterKeys();
    FrameSetMouseFlags(Id(), FRAME_MOUSE_ALL, FRAME_MOUSE_NONE);

    m_isUnseen = m_holdsLabel = connectFlags.Or(0u) & CONNECT_NO_LOADING;
    if (m_isUnseen) ShowAll(false, GM_HIDE_CINEMATIC);
    constexpr u32 SCENE_STARTS_BLACK = FRAME_STYLE_EX;
    const u32 sceneStyles = FRAME_STYLE_FILL_PARENT | (m_isUnseen ? SCENE_STARTS_BLACK : 0);
    constexpr i32 OVER_ALL = 5;
    if (const FrameId scene = Make(HudCinematicProc, GM_CHILD_CINEMATIC, sceneStyles))
        FrameSetDepth(scene, OVER_ALL);
    if (!m_isUnseen) {
        MatchDisplayStart(Id(), GM_CHILD_MATCH);
        m_hasMatchStarted = true;
    }
    ShowMapName();

    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, GM_CHILD_THINGS, GmThingsProc);
    FrameCreate(Id(), 0, GM_CHILD_NEWS, GmNewsProc);
    if (MissionCliGetMapType() != MISSION_TYPE_HIDDEN)
        HelpGuideNoteMission(MissionCliGetMapId(), MissionCliGetMap());
    if (!m_isObserver && PartyCliGetPartyId()) OnPartySet();  // he heard of it before he had a view
}

void CGmView::ListenToAll() {
    FrameSubscribe<FrameMsgTick>(Id());
    FrameSubscribe<FrameMsgTime>(Id());
    FrameSubscribe<FrameMsgKeyRemap>(Id());
    FrameSubscribe<FrameMsgBeforeRender>(Id());
    Handle<FrameMsgKeyUp>(&CGmView::OnKeyUp);
    Handle<FrameMsgMouseDrag>(&CGmView::OnMouseDrag);
    Handle<FrameMsgMouseWheel>(&CGmView::OnMouseWheel);
    Handle<FrameMsgDragOver>(&CGmView::OnDragOver);
    Handle<FrameMsgDrop>(&CGmView::OnDrop);
    Handle<GmViewSteer>(&CGmView::OnSteer);
    ListenToScenes();
    ListenToWindows();
    ListenToNotices();
    ListenToParty();
}

void CGmView::OnDestroy() {
    constexpr u32 SOUND_LEAVE = 265626;
    if (!m_isObserver) SndPlay(FilePath(SOUND_LEAVE), SND_TYPE_UI | SND_FLAG_NO_HANDLE);
    ChatLogSetReady(false);
    GmWalkShutdown();
    CamReset();
    UiIconClearAll();
    PostProcEffectsEnd(0);
    if (m_isInScene) AvShow();
    s_view = nullptr;
    s_size = {0, 0};
    FrameBroadcast(PlayEnded{});
}

// --- a frame ------------------------------------------------------------------------------------------

// The eye stays set until somebody else draws; whoever asks for a ray sets it anew.
void CGmView::ApplyView() {
    constexpr f32 HORIZON = 48000;
    if (!m_hasView) return;
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, m_camera.eye, m_camera.target, {0, 0, -1});
    const bool isDiagonal = CinematicCliIsRunning() || ParamGetFlag(PARAM_FLAG_OLD_FOV);
    FrameSetPerspective(Id(), m_camera.fov, HORIZON,
                        isDiagonal ? GR_PERSPECTIVE_DIAGONAL : GR_PERSPECTIVE_VERTICAL);
}

void CGmView::CheckFrustum() const {
    constexpr f32 WORLD = 1000000;
    const auto IsOut = [](const Coord3f & p) {
        return !(std::abs(p.x) <= WORLD && std::abs(p.y) <= WORLD && p.z >= -WORLD);
    };
    Coord3f corners[8];
    bool isOut = false;
    for (u32 i = 0; i < ArrayLength(corners); ++i) {
        corners[i] = GrTransformViewToWorldPoint(i & 1 ? 1 : -1, i & 2 ? 1 : -1, i & 4);
        isOut |= IsOut(corners[i]);
    }
    if (!isOut) return;
    const Coord3f &eye = m_camera.eye, &target = m_camera.target;
    LogMsg(LOG_ERROR, "Invalid frustum: fov %f, position %f, %f, %f, target %f, %f, %f", m_camera.fov, eye.x,
           eye.y, eye.z, target.x, target.y, target.z);
    for (const Coord3f & corner : corners) LogMsg(LOG_ERROR, "  %f, %f, %f", corner.x, corner.y, corner.z);
}

void CGmView::OnTick(const FrameMsgTick & tick) {
    UiRootUpdate(tick.rawSeconds);
    if (IsDestroyed()) return;
    m_hasView |= CamUpdate(tick.seconds, &m_camera);
    if (m_hasView) {
        ApplyView();
        CheckFrustum();
        AvSetCamera(m_camera.eye, m_camera.target);
        AgentTextUpdate();
    }
    if (tick.result) *tick.result = {RandomUnsigned(), 0, tick.result->waitMs};
}

void CGmView::OnTime(const FrameMsgTime & time) {
    ApplyView();
    if (!m_isObserver) GmWalkUpdate(time.seconds);
    AvSimulate(time.seconds);
    MissionCliTick(time.rawSeconds);
}

// Who is under the pointer. Not looked for in every frame: nobody is as quick as that.
void CGmView::Pick(f32 seconds) {
    constexpr f32 EVERY = 0.06f;
    constexpr AvMask MASK = 0x26DB | AV_MASK_DEAD_LAST;
    if (CinematicCliIsRunning()) {
        m_cursorPicture = 0;
        return FrameClearCursor(Id());
    }
    m_sincePick += seconds;
    if (m_sincePick < EVERY) return;
    m_sincePick = 0;
    const AvMask mask = (m_isDragOver ? u32{AV_TYPE_GADGET} : MASK) | (m_isObserver ? 0 : AV_MASK_NO_FOCUS);
    // A window hides whoever stands behind it; a name that is pointed at does not.
    const bool isOver = m_isCursorOver && (m_isHoverPinned || m_isDragOver || FrameHasMouseFocus(Id()));
    const u32 agent = AvPick(isOver ? mask : 0, m_cursor);  // nobody: their names go, too
    const bool isPressed = EventIsButtonDown(0) || EventIsButtonDown(1) || EventIsButtonDown(2);
    if (m_hasCursorMoved && !m_isHoverPinned && !isPressed) AvSelectSetHover(agent);
    const bool isFoe = AvGetType(agent) == AV_TYPE_CHAR && AvGetAllegiance(agent) == CHAR_ENEMY;
    const u32 picture = !agent ? 0 : (isFoe ? SKIN_CURSOR_ATTACK : SKIN_CURSOR_DROP).file;
    if (std::exchange(m_cursorPicture, picture) == picture) return;
    if (!picture) return FrameClearCursor(Id());
    FrameSetCursorFile(Id(), FilePath(picture), {0, 0});
}

void CGmView::OnBeforeRender(const FrameMsgBeforeRender & render) {
    if (!m_hasView) return;
    ApplyView();
    const Coord3f up = {0, 0, -1};
    Coord3f direction;
    ModelTick(render.seconds);
    MapUpdate(render.seconds, m_camera.eye, m_camera.target, up, &direction);
    ModelViewSet(m_camera.eye, direction);
    m_models.Clear();
    m_extraModels.Clear();

    u32 first = 0, count = 0;
    MapSelectEnvLightZone(1);  // the sun would leave them dark on one side
    AvAnimate(render.seconds, &m_models, &first, &count);
    if (VERIFY(first + count <= m_models.Count()))
        GrModelsSetCurrentLightZone(count, m_models.Data() + first);
    MapSelectEnvLightZone(0);
    Pick(render.seconds);

    if (IsWorldSeen()) {
        ModelViewPush();
        MapRenderReflection(render.seconds, m_mirrorsAgents ? m_models.Count() : 0, m_models.Data());
        ModelViewPop();
    }
    MapRender(render.seconds, &m_models, &m_extraModels, &m_isCleared, &m_clearColor);
    GrDeviceEndSubFrame(nullptr);
}

void CGmView::OnRender(const FrameMsgRender &) {
    if (!m_hasView || !IsWorldSeen()) return;
    ApplyView();
    PostProcRender(m_models.Count(), m_models.Data(), m_extraModels.Count(), m_extraModels.Data(),
                   m_isCleared, m_clearColor);
}

void CGmView::OnSize(const FrameMsgSize & size) {
    constexpr f32 MARGIN = 95, SCENE_MARGIN = 100, SHARE = 0.4f;
    s_size = size.size;
    if (const FrameId summary = LiveChild(GM_CHILD_SCORE_SUMMARY)) {
        const f32 top = size.size.y - MARGIN - (m_isUnseen ? SCENE_MARGIN : 0);
        const Coord2f wanted = FrameCalcSize(summary, {SHARE * size.size.x, size.size.y});
        FrameSetRect(summary, {(size.size.x - wanted.x) / 2, top - wanted.y}, wanted);
    }
    const bool isWindowed = GrDeviceGetMode(nullptr) == GR_MODE_WINDOWED;
    FrameSetForm(Id(), isWindowed ? u"GmView-Windowed" : u"GmView-FullScreen");
}

// --- what is shown ------------------------------------------------------------------------------------

void CGmView::ShowChild(u32 code, bool isShown, GmHide why) {
    if (!VERIFY(code < GM_CHILD_MAPPED_TERM && why < GM_HIDES)) return;
    const u8 bit = static_cast<u8>(1u << why);
    m_hidden[code] = static_cast<u8>(isShown ? m_hidden[code] & ~bit : m_hidden[code] | bit);
    if (const FrameId child = LiveChild(code)) FrameShow(child, !m_hidden[code]);
}

void CGmView::ShowAll(bool isShown, GmHide why) {
    const bool isMap = why == GM_HIDE_WORLD_MAP;
    for (u32 code = isMap ? GM_CHILD_BUNDLE : GM_CHILD_BOOK; code < GM_CHILD_WORLD_MAP + (isMap ? 0 : 1);
         ++code)
        ShowChild(code, isShown, why);
    if (!m_isObserver) return;
    for (const FrameId child : FrameGetChildren(Id()))
        if (FrameGetChildId(child) == GM_CHILD_PARTY_SPAWNED) FrameShow(child, !m_hidden[GM_CHILD_PARTY]);
}

// --- the world's map ----------------------------------------------------------------------------------

static constexpr f32 WORLD_MAP_SECONDS = 0.3f;

bool CGmView::IsWorldMapShown() const {
    const FrameId map = LiveChild(GM_CHILD_WORLD_MAP);
    return map && FrameGetUserData(map) == WORLD_MAP_SHOWN;
}

void CGmView::OpenWorldMap() {
    FrameId map = LiveChild(GM_CHILD_WORLD_MAP);
    if (map && FrameGetUserData(map) != WORLD_MAP_CLOSING) return;
    if (!map) {
        const u32 world = ConstMissionGet(MissionCliGetOwnMapId()).world;
        map = Make(WorldMapProc, GM_CHILD_WORLD_MAP, FRAME_STYLE_FILL_PARENT | FRAME_STYLE_POPUP, &world);
        if (!map) return;
    }
    FrameSetUserData(map, WORLD_MAP_OPENING);
    FrameFadeOpacity(map, 0, 1, WORLD_MAP_SECONDS, FRAME_FADE_FROM_SOURCE);
    FrameSetTimer(Id(), TIMER_WORLD_MAP, WORLD_MAP_SECONDS);
    GmWorldMapShow(map, true);
}

void CGmView::CloseWorldMap() {
    const FrameId map = LiveChild(GM_CHILD_WORLD_MAP);
    if (!map || FrameGetUserData(map) == WORLD_MAP_CLOSING) return;
    FrameKillTimer(Id(), TIMER_WORLD_MAP);
    if (m_isCovered) ShowAll(true, GM_HIDE_WORLD_MAP);
    m_isCovered = false;
    FrameSetUserData(map, WORLD_MAP_CLOSING);
    GmWorldMapShow(map, false);
    FrameFadeOpacity(map, 1, 0, WORLD_MAP_SECONDS, FRAME_FADE_DESTROY);
}

void CGmView::ToggleWorldMap() {
    const FrameId map = LiveChild(GM_CHILD_WORLD_MAP);
    if (!map || FrameGetUserData(map) == WORLD_MAP_CLOSING)
        OpenWorldMap();
    else
        CloseWorldMap();
}

void CGmView::OnTimer(const FrameMsgTimer & timer) {
    constexpr f32 ERROR_FADES = 1.5f;
    if (timer.code == TIMER_ERROR) {
        if (const FrameId error = LiveChild(GM_CHILD_ERROR))
            FrameFadeOpacity(error, 1, 0, ERROR_FADES, FRAME_FADE_DESTROY);
    } else if (const FrameId map = LiveChild(GM_CHILD_WORLD_MAP)) {
        FrameSetUserData(map, WORLD_MAP_SHOWN);
        m_isCovered = true;
        ShowAll(false, GM_HIDE_WORLD_MAP);
    }
}
