// The game view: creation, frame loop, visibility of its children, and the world map over it.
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

// MapLoad::connectFlags: the map begins with a cinematic instead of a loading screen.
static constexpr u32 CONNECT_WITH_CINEMATIC = 1;
static constexpr u32 MAP_FLAG_REFLECTS_AGENTS = 0x20000;

static CGmView * s_view;  // at most one exists
static Coord2f s_viewSize = {0, 0};

void GmViewProc(const FrameMsg & msg) { UiCtlInstanceProc<CGmView>(msg); }

Coord2f GmViewGetSize() { return s_viewSize; }

static CGmView * GetView(FrameId view) { return VERIFY(s_view && s_view->Id() == view) ? s_view : nullptr; }
FrameId GmViewOpenWindow(FrameId view, GmWindow window, FrameParam param) {
    CGmView * gameView = GetView(view);
    return gameView ? gameView->OpenWindow(window, param) : FRAME_NONE;
}
void GmViewCloseWindow(FrameId view, GmWindow window) {
    if (CGmView * gameView = GetView(view)) gameView->CloseWindow(window);
}
void GmViewToggleWindow(FrameId view, GmWindow window, FrameParam param) {
    if (CGmView * gameView = GetView(view)) gameView->ToggleWindow(window, param);
}
FrameId GmViewGetWindow(FrameId view, GmWindow window) {
    CGmView * gameView = GetView(view);
    return gameView && VERIFY(window < GM_WINDOW_COUNT) ? gameView->GetWindow(window) : FRAME_NONE;
}
void GmViewRegisterKeys(FrameId view) {
    if (CGmView * gameView = GetView(view)) gameView->RegisterKeys();
}
Coord2f GmViewPrepareCursorRay(FrameId view) {
    CGmView * gameView = GetView(view);
    return gameView ? gameView->PrepareCursorRay() : Coord2f{0, 0};
}

// --- head-up display ----------------------------------------------------------------------------------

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
    u32 priority = 0;  // of a UiFrameQueueProc
};

constexpr u32 STYLE_STATUS = GM_AGENT_STATUS_NUMBERS | GM_AGENT_STATUS_SLIM;

constexpr HudRow HUD_ELEMENTS[] = {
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

static bool IsHudElementAvailable(u32 childCode, bool isInMission) {
    switch (childCode) {
    case GM_CHILD_WEAPON_BAR: return !(isInMission && MissionCliIsChapter5Map());
    case GM_CHILD_DISTRICT:
        return !isInMission && MissionCliGetDistrict() >= 0 &&
               MissionCliGetMapType() != MISSION_TYPE_GUILD_HALL;
    case GM_CHILD_PERFORMANCE: return ParamGetFlag(PARAM_FLAG_PERF);
    default: return true;
    }
}

void CGmView::InitHudElement(u32 childCode, FrameId element) {
    constexpr TextId TEXT_TRADE{1094};
    const u32 ownAgent = CharCliAgentGetControlled();
    switch (childCode) {
    case GM_CHILD_EFFECTS:
    case GM_CHILD_SKILL_UPKEEP: return FrameSend(element, GmSetAgent{ownAgent});
    case GM_CHILD_ENERGY:
    case GM_CHILD_HEALTH: return GmAgentStatusSetAgent(element, ownAgent);
    case GM_CHILD_SKILL_BAR: return GmSkillBarSetAgent(element, ownAgent);
    case GM_CHILD_TRADE_BUTTON:
        CtlBtnSetCodedText(element, TextEncode(TEXT_TRADE));
        return SetChildVisible(childCode, false, GM_HIDE_NOT_NEEDED);
    case GM_CHILD_DISTRICT: return UpdateDistrictSelector();
    case GM_CHILD_BLURB:
        UiFrameQueueAdd(element, {.styles = FRAME_STYLE_NONE, .childCode = 0, .proc = NoticesProc});
        return;
    case GM_CHILD_MISSION_STATUS:
        UiPlacementContainerAddItem(
            element, {.styles = FRAME_STYLE_NONE, .childCode = 0, .proc = HudMissionStatusProc});
        return;
    }
}

void CGmView::CreateHud() {
    for (const HudRow & row : HUD_ELEMENTS) {
        if (row.when != ALWAYS && (row.when == WHILE_OBSERVING) != m_isObserver) continue;
        if (!IsHudElementAvailable(row.code, m_isInMission)) continue;
        u32 styles = row.styles;
        if (row.code == GM_CHILD_SKILL_BAR && !m_isInMission) styles |= GM_SKILL_BAR_OPENS_DECK;
        const FrameId element = CreateChild(row.proc, row.code, styles,
                                            row.proc == UiFrameQueueProc ? &row.priority : nullptr, row.name);
        if (!element) continue;
        if (row.title != TEXT_NONE) FrameSetTitle(element, TextEncode(row.title));
        FrameSetDepth(element, row.depth);
        InitHudElement(row.code, element);
    }
    constexpr u32 EXTRA_BAG_SLOT = 6;
    if (!m_isInMission && ItemCliBagSlotHolds(EXTRA_BAG_SLOT)) OpenWindow(GM_WINDOW_EXTRA_BAG, nullptr);
    CreateStartMenuIcons();
}

void CGmView::ReopenWindows() {
    for (u32 i = 0; i < GM_WINDOW_COUNT; ++i) {
        const GmWindow window = static_cast<GmWindow>(i);
        const GmWindowRow & row = GmWindowGetRow(window);
        // Commander windows are not opened here: the party arrives after the view's creation.
        const bool canReopen = row.item < START_MENU_ITEMS
                                   ? StartMenuItemExists(row.item) && StartMenuItemIsEnabled(row.item)
                                   : window == GM_WINDOW_MINIONS && !m_isObserver;
        if (row.isReopened && canReopen && PrefGetWindowVisible(row.pref)) OpenWindow(window, nullptr);
    }
}

// --- creation -----------------------------------------------------------------------------------------

void CGmView::ReadMapInfo() {
    m_isObserver = MissionCliIsObserver();
    m_isInMission = MissionCliGetMap() == MISSION_MAP_GAME;
    m_reflectsAgents = m_isInMission && MissionCliGetMapFlags() & MAP_FLAG_REFLECTS_AGENTS;
    m_isGuildNameAwaited = MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL && !GuildCliHasData();
}

void CGmView::InitCamera() {
    CamReset();
    CamSetMode(CAM_MODE_OBSERVE, m_isObserver);
    CamSetMode(CAM_MODE_DIRECTOR, m_isObserver && PrefGetFlag(PREF_FLAG_OBSERVE_DIRECTOR));
    CamSetMode(CAM_MODE_OUTPOST, !m_isInMission);
    CamSetInvertY(PrefGetFlag(PREF_FLAG_MOUSE_INVERT_VERTICAL));
    if (const u32 agent = AvGetFocusAgent())
        CamFollowAgent(agent);
    else if (const u32 marker = AvGetFocusMarker())
        CamFollowMarker(marker);
    if (m_isObserver && !PrefGetFlag(PREF_FLAG_OBSERVE_DIRECTOR)) CharCliSetObserveFollow(false);
}

void CGmView::CreateCinematic() {
    constexpr u32 STYLE_STARTS_BLACK = FRAME_STYLE_EX;
    constexpr i32 DEPTH = 5;
    const u32 styles = FRAME_STYLE_FILL_PARENT | (m_isWorldHidden ? STYLE_STARTS_BLACK : 0);
    if (const FrameId cinematic = CreateChild(HudCinematicProc, GM_CHILD_CINEMATIC, styles))
        FrameSetDepth(cinematic, DEPTH);
}

void CGmView::OnCreate(FrameParam connectFlags) {
    VERIFY(!s_view);
    s_view = this;
    ReadMapInfo();
    ChatLogSetReady(true);
    FrameSetHideWithUi(Id(), false);
    AvSetSkillTextFlag(PrefGetFlag(PREF_FLAG_FLOATER_SKILL_NAMES));
    UiIconCreateOverlays();

    InitCamera();
    GmWalkShutdown();
    GmWalkSetDoubleTap(PrefGetFlag(PREF_FLAG_WALK_DOUBLE_TAP));
    if (!m_isObserver) GmWalkSetPlayer(MissionCliGetPlayerId());

    FrameCreate(Id(), FRAME_STYLE_NONE, GM_CHILD_CAMERA, CamEventsProc);
    FrameCreate(Id(), FRAME_STYLE_NONE, GM_CHILD_PERSON_EVENTS, PersonEventsProc);
    FrameCreate(Id(), FRAME_STYLE_NONE, GM_CHILD_SKILL_GROUPS, GmSkillGroupsProc);
    constexpr i32 BELOW_WINDOWS = -7;
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, GM_CHILD_AGENT_TEXTS, AgentTextsProc),
                  BELOW_WINDOWS);
    // This frame decides which names are visible. Each is announced once, so the agent texts must exist before.
    FrameCreate(Id(), FRAME_STYLE_NONE, GM_CHILD_TARGETS, GmTargetsProc);
    RegisterHandlers();
    CreateHud();
    if (IsDestroyed()) return;
    ReopenWindows();
    FrameSetForm(Id(), u"GmView");
    const InterfaceLayout & layout = GmGetInterfaceLayout(m_isObserver);
    for (u32 i = 0; i < layout.windowCount; ++i) ApplyWindowPrefs(layout.windows[i]);
    RegisterKeys();
    FrameSetMouseFlags(Id(), FRAME_MOUSE_ALL);

    m_isWorldHidden = m_isMapNameDelayed = connectFlags.ValueOr(0u) & CONNECT_WITH_CINEMATIC;
    if (m_isWorldHidden) SetAllChildrenVisible(false, GM_HIDE_CINEMATIC);
    CreateCinematic();
    if (!m_isWorldHidden) {
        MatchDisplayStart(Id(), GM_CHILD_MATCH);
        m_hasMatchDisplayStarted = true;
    }
    ShowMapName();

    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, GM_CHILD_ITEM_ACTIONS, GmItemActionsProc);
    FrameCreate(Id(), FRAME_STYLE_NONE, GM_CHILD_CHAT_NOTICES, GmChatNoticesProc);
    if (MissionCliGetMapType() != MISSION_TYPE_HIDDEN)
        HelpGuideNoteMission(MissionCliGetMapId(), MissionCliGetMap());
    // The party may have arrived before this view could receive OwnPartyChanged.
    if (!m_isObserver && PartyCliGetPartyId()) OnOwnPartyChanged();
}

void CGmView::RegisterHandlers() {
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
    ListenToWorldEvents();
    ListenToWindowEvents();
    ListenToNoticeEvents();
    ListenToPartyEvents();
}

void CGmView::OnDestroy() {
    constexpr u32 LEAVE_SOUND = 265626;
    constexpr f32 TRANSITION_SECONDS = 0;
    if (!m_isObserver) SndPlay(FilePath(LEAVE_SOUND), SND_TYPE_UI | SND_FLAG_NO_HANDLE);
    ChatLogSetReady(false);
    GmWalkShutdown();
    CamReset();
    UiIconClearAll();
    PostProcEffectsEnd(TRANSITION_SECONDS);
    if (m_isInCinematic) AvShow();
    s_view = nullptr;
    s_viewSize = {0, 0};
    FrameBroadcast(PlayEnded{});
}

// --- frame loop ---------------------------------------------------------------------------------------

void GmViewSetTransforms(FrameId frame, const CamView & view) {
    constexpr f32 FAR_PLANE = 48000;
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, view.eye, view.target, {0, 0, -1});
    const bool isFovDiagonal = CinematicCliIsRunning() || ParamGetFlag(PARAM_FLAG_OLD_FOV);
    FrameSetPerspective(frame, view.fov, FAR_PLANE,
                        isFovDiagonal ? GR_PERSPECTIVE_DIAGONAL : GR_PERSPECTIVE_VERTICAL);
}

// Other views and windows overwrite these transforms when they draw. So set them again before each ray or drawing.
void CGmView::SetCameraTransforms() {
    if (m_hasCamera) GmViewSetTransforms(Id(), m_camera);
}

void CGmView::LogInvalidFrustum() const {
    constexpr f32 MAX_COORDINATE = 1000000;
    const auto isInvalid = [](const Coord3f & point) {
        return !(std::abs(point.x) <= MAX_COORDINATE && std::abs(point.y) <= MAX_COORDINATE &&
                 point.z >= -MAX_COORDINATE);
    };
    Coord3f corners[8];
    bool hasInvalidCorner = false;
    for (u32 i = 0; i < ArrayLength(corners); ++i) {
        corners[i] =
            GrTransformViewToWorldPoint(i & 1 ? 1 : -1, i & 2 ? 1 : -1, i & 4 ? GR_FAR_PLANE : GR_NEAR_PLANE);
        hasInvalidCorner |= isInvalid(corners[i]);
    }
    if (!hasInvalidCorner) return;
    const Coord3f &eye = m_camera.eye, &target = m_camera.target;
    LogMsg(LOG_ERROR, "Invalid frustum: fov %f, position %f, %f, %f, target %f, %f, %f", m_camera.fov, eye.x,
           eye.y, eye.z, target.x, target.y, target.z);
    for (const Coord3f & corner : corners) LogMsg(LOG_ERROR, "  %f, %f, %f", corner.x, corner.y, corner.z);
}

void CGmView::OnTick(const FrameMsgTick & tick) {
    UiRootUpdate(tick.rawSeconds);
    if (IsDestroyed()) return;
    m_hasCamera |= CamUpdate(tick.seconds, &m_camera);
    if (m_hasCamera) {
        SetCameraTransforms();
        LogInvalidFrustum();
        AvSetCamera(m_camera.eye, m_camera.target);
        AgentTextUpdate();
    }
    // The random number is recorded, and shows whether a playback still matches.
    if (tick.result) *tick.result = {.check0 = RandomUnsigned(), .check1 = 0, .waitMs = tick.result->waitMs};
}

void CGmView::OnTime(const FrameMsgTime & time) {
    SetCameraTransforms();
    if (!m_isObserver) GmWalkUpdate(time.seconds);
    AvSimulate(time.seconds);
    MissionCliTick(time.rawSeconds);
}

// Highlights the agent under the cursor, and sets the cursor for it.
void CGmView::UpdateHoveredAgent(f32 seconds) {
    constexpr f32 INTERVAL_SECONDS = 0.06f;
    constexpr AvMask PICKABLE_AGENTS =
        AV_TYPE_CHAR | AV_TYPE_GADGET | AV_TYPE_ITEM | AvMaskExcludeDead(CHAR_ENEMY) | AV_MASK_DEAD_LAST;
    if (CinematicCliIsRunning()) {
        m_cursorFile = 0;
        return FrameClearCursor(Id());
    }
    m_secondsSincePick += seconds;
    if (m_secondsSincePick < INTERVAL_SECONDS) return;
    m_secondsSincePick = 0;
    const AvMask pickMask =
        (m_isDragOver ? u32{AV_TYPE_GADGET} : PICKABLE_AGENTS) | (m_isObserver ? 0 : AV_MASK_NO_FOCUS);
    // Agents behind a window are not hovered. Name plates are windows, too, but pin their agent.
    const bool isOverWorld =
        m_isCursorOverWorld && (m_isHoverPinned || m_isDragOver || FrameHasMouseFocus(Id()));
    // mask 0 also hides names under the cursor
    // While a button is pressed on a name, the view has the mouse, but the cursor is still on the name.
    const u32 agent = AvPick(isOverWorld ? pickMask : 0, m_cursor, isOverWorld ? m_hoveredNameAgent : 0);
    const bool isButtonHeld = EventIsButtonDown(FRAME_BUTTON_LEFT) ||
                              EventIsButtonDown(FRAME_BUTTON_MIDDLE) || EventIsButtonDown(FRAME_BUTTON_RIGHT);
    if (m_hasCursorMoved && !isButtonHeld) AvSelectSetHover(agent);
    const bool isEnemy = AvGetType(agent) == AV_TYPE_CHAR && AvGetAllegiance(agent) == CHAR_ENEMY;
    const u32 cursorFile = !agent ? 0 : (isEnemy ? SKIN_CURSOR_ATTACK : SKIN_CURSOR_DROP).file;
    if (std::exchange(m_cursorFile, cursorFile) == cursorFile) return;
    if (!cursorFile) return FrameClearCursor(Id());
    FrameSetCursorFile(Id(), FilePath(cursorFile), {0, 0});
}

void CGmView::OnBeforeRender(const FrameMsgBeforeRender & render) {
    if (!m_hasCamera) return;
    SetCameraTransforms();
    const Coord3f up = {0, 0, -1};
    Coord3f direction;
    ModelTick(render.seconds);
    MapUpdate(render.seconds, m_camera.eye, m_camera.target, up, &direction);
    ModelViewSet(m_camera.eye, direction);
    m_models.Clear();
    m_extraModels.Clear();

    u32 firstAgentModel = 0, agentModelCount = 0;
    MapSelectEnvLightZone(1);  // zone 0, the sun, would leave characters dark on one side
    AvAnimate(render.seconds, &m_models, &firstAgentModel, &agentModelCount);
    if (VERIFY(firstAgentModel + agentModelCount <= m_models.Count()))
        GrModelsSetCurrentLightZone(agentModelCount, m_models.Data() + firstAgentModel);
    MapSelectEnvLightZone(0);
    UpdateHoveredAgent(render.seconds);

    if (IsWorldVisible()) {
        ModelViewPush();
        MapRenderReflection(render.seconds, m_reflectsAgents ? m_models.Count() : 0, m_models.Data());
        ModelViewPop();
    }
    MapRender(render.seconds, &m_models, &m_extraModels, &m_isCleared, &m_clearColor);
    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
}

void CGmView::OnRender(const FrameMsgRender &) {
    if (!m_hasCamera || !IsWorldVisible()) return;
    SetCameraTransforms();
    PostProcRender(m_models.Count(), m_models.Data(), m_extraModels.Count(), m_extraModels.Data(),
                   m_isCleared ? POST_CLEAR : POST_KEEP, m_clearColor);
}

void CGmView::OnSize(const FrameMsgSize & msg) {
    constexpr f32 SUMMARY_TOP_MARGIN = 95, CINEMATIC_MARGIN = 100, SUMMARY_WIDTH_FRACTION = 0.4f,
                  MIN_WIDE_WIDTH = 1024;
    s_viewSize = msg.size;
    if (const FrameId summary = LiveChild(GM_CHILD_SCORE_SUMMARY)) {
        const f32 top = msg.size.y - SUMMARY_TOP_MARGIN - (m_isWorldHidden ? CINEMATIC_MARGIN : 0);
        const Coord2f summarySize = FrameCalcSize(summary, {SUMMARY_WIDTH_FRACTION * msg.size.x, msg.size.y});
        FrameSetRect(summary, {(msg.size.x - summarySize.x) / 2, top - summarySize.y}, summarySize);
    }
    FrameSetForm(Id(), msg.size.x < MIN_WIDE_WIDTH ? u"GmView-Narrow" : u"GmView-Wide");
    const bool isWindowed = GrDeviceGetMode(GR_DEFAULT_DEVICE) == GR_MODE_WINDOWED;
    FrameSetForm(Id(), isWindowed ? u"GmView-Windowed" : u"GmView-FullScreen");
}

// --- visibility of the children -----------------------------------------------------------------------

void CGmView::SetChildVisible(u32 childCode, bool isVisible, GmHideReason reason) {
    if (!VERIFY(childCode < GM_CHILD_HIDEABLE_TERM && reason < GM_HIDE_REASONS)) return;
    const u8 reasonBit = static_cast<u8>(1u << reason);
    m_hideReasons[childCode] = static_cast<u8>(isVisible ? m_hideReasons[childCode] & ~reasonBit
                                                         : m_hideReasons[childCode] | reasonBit);
    if (const FrameId child = LiveChild(childCode)) FrameShow(child, !m_hideReasons[childCode]);
}

void CGmView::SetAllChildrenVisible(bool isVisible, GmHideReason reason) {
    // The world map hides neither itself nor an open book.
    for (u32 childCode = reason == GM_HIDE_WORLD_MAP ? GM_CHILD_BUNDLE : GM_CHILD_BOOK;
         childCode < GM_CHILD_WORLD_MAP + (reason == GM_HIDE_WORLD_MAP ? 0 : 1); ++childCode)
        SetChildVisible(childCode, isVisible, reason);
    if (!m_isObserver) return;
    for (const FrameId child : FrameGetChildren(Id()))
        if (FrameGetChildId(child) == GM_CHILD_EXTRA_PARTY) FrameShow(child, !m_hideReasons[GM_CHILD_PARTY]);
}

// --- world map ----------------------------------------------------------------------------------------

static constexpr f32 WORLD_MAP_FADE_SECONDS = 0.3f;

bool CGmView::IsWorldMapShown() const {
    const FrameId map = LiveChild(GM_CHILD_WORLD_MAP);
    return map && FrameGetUserData(map) == WORLD_MAP_SHOWN;
}

void CGmView::OpenWorldMap() {
    FrameId map = LiveChild(GM_CHILD_WORLD_MAP);
    if (map && FrameGetUserData(map) != WORLD_MAP_CLOSING) return;
    if (!map) {
        const u32 world = ConstMissionGet(MissionCliGetOwnMapId()).world;
        map = CreateChild(WorldMapProc, GM_CHILD_WORLD_MAP, FRAME_STYLE_FILL_PARENT | FRAME_STYLE_POPUP,
                          &world);
        if (!map) return;
    }
    FrameSetUserData(map, WORLD_MAP_OPENING);
    FrameFadeOpacity(map, 0, 1, WORLD_MAP_FADE_SECONDS, FRAME_FADE_FROM_SOURCE);
    FrameSetTimer(Id(), TIMER_WORLD_MAP, WORLD_MAP_FADE_SECONDS);
    GmWorldMapEnableMouse(map, true);
}

void CGmView::CloseWorldMap() {
    const FrameId map = LiveChild(GM_CHILD_WORLD_MAP);
    if (!map || FrameGetUserData(map) == WORLD_MAP_CLOSING) return;
    FrameKillTimer(Id(), TIMER_WORLD_MAP);
    if (m_isCoveredByWorldMap) SetAllChildrenVisible(true, GM_HIDE_WORLD_MAP);
    m_isCoveredByWorldMap = false;
    FrameSetUserData(map, WORLD_MAP_CLOSING);
    GmWorldMapEnableMouse(map, false);
    FrameFadeOpacity(map, 1, 0, WORLD_MAP_FADE_SECONDS, FRAME_FADE_DESTROY);
}

void CGmView::ToggleWorldMap() {
    const FrameId map = LiveChild(GM_CHILD_WORLD_MAP);
    if (!map || FrameGetUserData(map) == WORLD_MAP_CLOSING)
        OpenWorldMap();
    else
        CloseWorldMap();
}

void CGmView::OnTimer(const FrameMsgTimer & timer) {
    constexpr f32 ERROR_FADE_SECONDS = 1.5f;
    if (timer.code == TIMER_ERROR) {
        if (const FrameId error = LiveChild(GM_CHILD_ERROR))
            FrameFadeOpacity(error, 1, 0, ERROR_FADE_SECONDS, FRAME_FADE_DESTROY);
    } else if (const FrameId map = LiveChild(GM_CHILD_WORLD_MAP)) {
        FrameSetUserData(map, WORLD_MAP_SHOWN);
        m_isCoveredByWorldMap = true;
        SetAllChildrenVisible(false, GM_HIDE_WORLD_MAP);
    }
}
