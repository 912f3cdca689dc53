#include "qv/ui/uigame.h"
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/os/dialog/crashsend.h"
#include "base/os/install/install.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/map/map.h"
#include "engine/model/model.h"
#include "engine/sound/sound.h"
#include "host/system/thread.h"
#include "net/gamelib/gmterritory.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliskill.h"
#include "qv/chat/chat.h"
#include "qv/cinematic/cicli.h"
#include "qv/composite/cps.h"
#include "qv/const/constmission.h"
#include "qv/download/dn.h"
#include "qv/friend/friend.h"
#include "qv/lang/lang.h"
#include "qv/mission/mscli.h"
#include "qv/mission/msclicreate.h"
#include "qv/pref/prapi.h"
#include "qv/ui/account/account.h"
#include "qv/ui/char/uichkind.h"
#include "qv/ui/char/uichslots.h"
#include "qv/ui/char/uipregame.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/charcreate/charcreate.h"
#include "qv/ui/game/observe/observe.h"
#include "qv/ui/game/skill/gmskillicons.h"
#include "qv/ui/game/view/gmview.h"
#include "qv/ui/loading/ldframe.h"
#include "qv/ui/store/store.h"
#include "qv/ui/uiactivecharacter.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uicontext.h"
#include "qv/ui/uidistrictcounts.h"
#include "qv/ui/uidnstat.h"
#include "qv/ui/uierror.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uimessage.h"

UiState UiGetState() { return static_cast<UiState>(FrameQueryAll<UiStateQuery>().state); }

namespace {

class CGame : public UiTravelFrame {
public:
    void OnCreate(FrameParam) override;
    void OnDestroy() override;
    void OnTime(const FrameMsgTime &) override;

private:
    void OnStateQuery(UiStateQuery & query) { query.state = GetState(); }
    void LoadSkillIcons(const SkillIconsRequested & icons) { GmSkillIconsPrefetch(icons.count, icons.files); }
    UiState GetState() const;
    void ScheduleDownloadMode(DnMode mode);

    // --- pre-game
    void EnterPregame();
    void ReturnToPregame() override;
    void LogOutToPregame();
    void OnAppEvent(const FrameMsgAppEvent & msg) override;
    void OnLoggedIn(const LoggedIn & loggedIn);
    void ResetForbiddenLanguage();
    void OpenAccountCreate(const AccountCreateRequested & request);
    void OpenAccountEdit(u32 styles);
    void OpenAccountContent() override { OpenAccountEdit(ACT_EDIT_STYLE_CONTENT); }
    void EditAccount() { OpenAccountEdit(0); }
    void ResetPassword() { OpenAccountEdit(ACT_EDIT_STYLE_PASSWORD); }
    void OnAccountDone() { UiPregameShowScreen(Child(CHILD_PREGAME), true); }
    void OpenStorePage() {
        constexpr u32 STORE_URL_ID = 48;
        UiOpenUrlId(STORE_URL_ID);
    }
    void OpenStore(const StoreRequest & request);
    void OnStoreClosed();

    // --- character creation
    void BeginCharCreate(const CharKindChosen & kind) {
        Travel({.districtOrIsPvp = kind.isPvp, .kind = UiTravelTarget::CHAR_CREATE});
    }
    void OnCharCreateReady();
    void CancelCharCreate() {
        BeginTransition(Transition::TO_CHAR_SELECT);
        FrameBroadcast(PlayEnded{});
    }
    void CloseCharCreate();
    void OnCharCreated() { BeginTransition(Transition::TO_WORLD); }
    void OnCharCreateFinished(const CharCreateFinished & finished) {
        // Set first: else EnterWorld would reset the preferences that were changed during the creation.
        MissionCliSetCharacterName(finished.player.name);
        EnterWorld(finished.player, finished.map);
    }

    // --- the world
    void OnPlay(const UiPlayerCharacter & player) { EnterWorld(player); }
    void SelectLastCharacter() override {
        m_character.Select(UiGetPlayerCharacter(m_loginReply.character), m_loginReply.account);
    }
    void EnterWorld(const UiPlayerCharacter & player, u32 map = NO_MAP);  // NO_MAP: to the last location
    void EnterWorldByStartRecord();
    void OnTravelBegan(const TravelBegan & travel);
    void OnMapLoad(MapLoad & load);
    void PreloadFirstView(const MapLoad & load);
    void OpenGameView();
    void RememberDistrict();
    void OnCinematicBegan();
    void OnGameLeft(const GameLeft & left);
    void LeaveWorld();
    void OnSummaryRequested(const SummaryRequested & request) {
        m_character.SaveSummary(request.map, request.location);
    }
    void OnLeaveRequested(const LeaveRequested & leave);
    void ShowServerText(const InstanceMessage & message);

    static constexpr u32 CONNECT_CINEMATIC = 1;  // flag of MapLoad: a cinematic plays first

    LoginReply m_loginReply = {};
    UiActiveCharacter m_character;
    u32 m_connectFlags = 0;
    u32 m_framesUntilDownloadMode = 0;
    DnMode m_nextDownloadMode = DN_MODE_PREGAME;
};

// --- state --------------------------------------------------------------------------------------------

UiState CGame::GetState() const {
    if (LiveChild(CHILD_CHAR_CREATE)) return UI_STATE_CHAR_CREATE;
    if (LiveChild(CHILD_STORE)) return UI_STATE_STORE;
    if (LiveChild(CHILD_VIEW)) return IsLeaving() ? UI_STATE_GAME_LEAVING : UI_STATE_GAME;
    if (LiveChild(CHILD_LOADING)) return UI_STATE_LOADING;
    if (LiveChild(CHILD_ACCOUNT_EDIT)) return UI_STATE_ACCOUNT_EDIT;
    if (!LiveChild(CHILD_PREGAME)) return UI_STATE_NONE;
    return UiPregameGetState(Child(CHILD_PREGAME));
}

// The address identifies the account, and receives the support's answers to crash reports.
static void SetEmail(const char16_t * email) {
    MissionCliSetEmail(email);
    CrashMailSetReplyAddress(email);
}

void CGame::OnCreate(FrameParam createParam) {
    VERIFY(!MapIsCreated());
    MissionCliStart();
    FriendListStart();
    GmSkillIconsOpen();
    UiTravelFrame::OnCreate(createParam);
    HandleChild(CHILD_PREGAME, &CGame::OnLoggedIn);
    HandleChild(CHILD_PREGAME, &CGame::OpenAccountCreate);
    HandleChild<AccountEditRequested>(CHILD_PREGAME, &CGame::EditAccount);
    HandleChild<PasswordForgotten>(CHILD_PREGAME, &CGame::ResetPassword);
    HandleChild(CHILD_PREGAME, &CGame::OpenStore);
    HandleChild(CHILD_PREGAME, &CGame::BeginCharCreate);
    HandleChild(CHILD_PREGAME, &CGame::OnPlay);
    for (const u32 screen : {CHILD_ACCOUNT_CREATE, CHILD_ACCOUNT_EDIT})
        HandleChild<AccountScreenDone>(screen, &CGame::OnAccountDone);
    HandleChild<StoreOpenRequested>(CHILD_ACCOUNT_EDIT, &CGame::OpenStorePage);
    HandleChild<StoreClosed>(CHILD_STORE, &CGame::OnStoreClosed);
    HandleChild<CharSelectRequested>(CHILD_CHAR_CREATE, &CGame::ReturnToPregame);
    HandleChild<DlgCancel>(CHILD_CHAR_CREATE, &CGame::CancelCharCreate);
    HandleChild(CHILD_CHAR_CREATE, &CGame::OnCharCreateFinished);
    Listen<SkillIconsRequested>(&CGame::LoadSkillIcons);
    Listen<UiStateQuery>(&CGame::OnStateQuery);
    Listen<PlayerControlGained>(&CGame::OpenGameView);
    Listen<MarkerFocused>(&CGame::OpenGameView);
    Listen<CinematicBegan>(&CGame::OnCinematicBegan);
    Listen<CreationReady>(&CGame::OnCharCreateReady);
    Listen<CharCreated>(&CGame::OnCharCreated);
    Listen<MapLoad>(&CGame::OnMapLoad);
    Listen<SummaryRequested>(&CGame::OnSummaryRequested);
    Listen<LeaveRequested>(&CGame::OnLeaveRequested);
    Listen<InstanceMessage>(&CGame::ShowServerText);
    Listen<GameLeft>(&CGame::OnGameLeft);
    Listen<TravelBegan>(&CGame::OnTravelBegan);
    Listen<EnterWithLogin>(&CGame::EnterWorldByStartRecord);
    FrameSubscribe<FrameMsgAppEvent>(Id());
    SetEmail(UiGetStartRecord().email);
    EnterPregame();
}

// Keeps the order of the other characters, whichever screen is open: screens receive this event later.
void CGame::OnAppEvent(const FrameMsgAppEvent & msg) {
    if (msg.code != GC_EVENT_CHARACTER_CHANGED) return;
    const auto & changed = *static_cast<const GcCharacterChanged *>(msg.data);
    // Without a new name, the character was deleted.
    changed.newName[0] ? UiCharSlotsRename(changed.oldName, changed.newName)
                       : UiCharSlotsRemove(changed.oldName);
    if (!StrCmpI(PrefGetString(PREF_STRING_SECURITY_CHARACTER_NAME), changed.oldName))
        // The next login asks for this name.
        PrefSetString(PREF_STRING_SECURITY_CHARACTER_NAME, changed.newName);
}

void CGame::OnDestroy() {
    LeaveWorld();
    GmSkillIconsClose();
    FriendListStop();
    MissionCliStop();
}

// Applies the mode after two frames, because the new screen's frames must request their files first.
void CGame::ScheduleDownloadMode(DnMode mode) {
    constexpr u32 DELAY_FRAMES = 2;
    m_nextDownloadMode = mode;
    m_framesUntilDownloadMode = DELAY_FRAMES;
    FrameSubscribe<FrameMsgTime>(Id());
}

void CGame::OnTime(const FrameMsgTime &) {
    if (--m_framesUntilDownloadMode) return;
    FrameUnsubscribe<FrameMsgTime>(Id());
    DnSetMode(m_nextDownloadMode);
}

// --- pre-game -----------------------------------------------------------------------------------------

void CGame::EnterPregame() {
    EndTransition();
    ScheduleDownloadMode(DN_MODE_PREGAME);
    FrameDestroyChildren(Id());
    const StartRecord & start = UiGetStartRecord();
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_PREGAME, UiPregameProc, MissionCliGetEmail());
    if (start.email[0] && start.password[0] && start.character[0])
        UiPregameSubmitLogin(Child(CHILD_PREGAME), start.password);
    UiForgetPassword();
    FrameBroadcast(LoginScreenEntered{});
}

// Shows the character selection, unless a pre-game screen is already open.
void CGame::ReturnToPregame() {
    ObForgetWatchedMatches();
    if (EndTransition() == Transition::TO_LOGIN) return LogOutToPregame();
    FriendSetStatus(FRIEND_OFFLINE);
    FrameBroadcast(PlayStateChanged{.isPlaying = false});
    if (LiveChild(CHILD_PREGAME) && !LiveChild(CHILD_CHAR_CREATE)) return;
    ScheduleDownloadMode(DN_MODE_PREGAME);
    FrameDestroyChildren(Id());
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_PREGAME, UiPregameProc);
}

void CGame::LogOutToPregame() {
    ChatLogClose();
    FriendSetStatus(FRIEND_OFFLINE);
    PrefFlushNow();
    GcDisconnect();
    GcLogout();
    FrameBroadcast(PlayStateChanged{.isPlaying = false});
    EnterPregame();
    ChatLogClearAll();  // last, because the closing chat window has stored its unsent text
}

void CGame::OnLoggedIn(const LoggedIn & loggedIn) {
    const LoginReply & reply = m_loginReply = loggedIn.reply;
    UiContextSetSession(reply.account);
    PrefResetServerPrefs();
    MissionCliSetAccountKey(reply.account);
    char16_t loginName[ACCOUNT_NAME_CHARS];
    GcGetLoginName(loginName, ArrayLength(loginName));
    SetEmail(loginName);
    TArray<u8> prefs;
    GcGetAccountPrefBlob(&prefs);
    PrefLoadAccountRecord(prefs.Count(), prefs.Data());
    FrameBroadcast(loggedIn);  // for the options dialog
    UiPregameOpenCharSelect(Child(CHILD_PREGAME));
    if (reply.territory == TERRITORY_NONE && reply.account == NetKey{}) OpenAccountContent();
    if (reply.territory >= 0 && reply.territory < TERRITORIES) {
        InSetTerritory(reply.territory);
        PrefSetValue(PREF_VALUE_TERRITORY, static_cast<u32>(reply.territory));
    }
    ResetForbiddenLanguage();
    if (MissionCliHasReconnect(reply.account)) OfferReconnectAfterLogin();
    if (PrefGetFlag(PREF_FLAG_OFFER_CONCISE_SKILLS))
        FrameCreate(Id(), FRAME_STYLE_MODAL | FRAME_STYLE_POPUP, CHILD_SKILL_OFFER, ActSkillTextOfferProc);
}

// Not every account may use the language that was shown until the login.
void CGame::ResetForbiddenLanguage() {
    constexpr TextId TEXT_LANGUAGE_NOT_ALLOWED{1382};
    const u32 language = static_cast<u32>(UiLanguageGet(UI_LANGUAGE_TEXT));
    UiLanguageReason reason;
    if (UiLanguageIsAllowed(language, UI_LANGUAGE_TEXT, &reason)) return;
    UiLanguageResetToDefault();
    if (reason != UI_LANGUAGE_REASON_TERRITORY) return;
    UiMessageCreate(
        Id(), CHILD_LANGUAGE, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE,
        TextEncode(TEXT_LANGUAGE_NOT_ALLOWED, {{TEXT_CODED1, TextEncode(LangGetNameTextId(language))}}));
}

void CGame::OpenAccountCreate(const AccountCreateRequested & request) {
    constexpr u32 CHINA_URL_ID = 26;
    const i32 territory = InGetTerritory();
    if (UiLanguageIsSimplifiedChinese(static_cast<u32>(UiLanguageGetEffective(UI_LANGUAGE_TEXT))) &&
        (territory == TERRITORY_CHINA || territory == TERRITORY_CHINA_2))
        return UiOpenUrlId(CHINA_URL_ID);
    UiPregameShowScreen(Child(CHILD_PREGAME), false);
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_ACCOUNT_CREATE, ActFrCreateProc, &request.region);
}

void CGame::OpenAccountEdit(u32 styles) {
    if (Child(CHILD_ACCOUNT_EDIT)) return;
    UiPregameShowScreen(Child(CHILD_PREGAME), false);
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | styles, CHILD_ACCOUNT_EDIT, ActFrEditProc);
}

void CGame::OpenStore(const StoreRequest & request) {
    DnCancelAll();
    ScheduleDownloadMode(DN_MODE_CREATION);  // the store has no mode of its own
    FrameEnable(Child(CHILD_PREGAME), false);
    UiPregameShowScreen(Child(CHILD_PREGAME), false);
    FrameCreate(Id(), FRAME_STYLE_VIEWPORT | FRAME_STYLE_FILL_PARENT, CHILD_STORE, StoreProc, &request);
}

void CGame::OnStoreClosed() {
    ScheduleDownloadMode(DN_MODE_PREGAME);
    FrameEnable(Child(CHILD_PREGAME), true);
    UiPregameShowScreen(Child(CHILD_PREGAME), true);
}

void CGame::OnCharCreateReady() {
    if (GetTransition() != Transition::TO_CHAR_CREATE || GetState() != UI_STATE_CHAR_CREATE_PREPARE) return;
    EndTransition();
    m_character.Forget();
    DnCancelAll();
    ScheduleDownloadMode(DN_MODE_CREATION);
    UiPregameBeginCreation(Child(CHILD_PREGAME));
    const CharCreateParam param = {GetTravelTarget().IsPvpCharacter(), Child(CHILD_PREGAME)};
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_CHAR_CREATE, CharCreateProc, &param),
                  FRAME_DEPTH_ABOVE);
}

void CGame::CloseCharCreate() {
    EndTransition();
    DestroyChild(CHILD_CHAR_CREATE);
    UiPregameEndCreation(Child(CHILD_PREGAME));
    ScheduleDownloadMode(DN_MODE_PREGAME);
}

// --- the world ----------------------------------------------------------------------------------------

void CGame::EnterWorld(const UiPlayerCharacter & player, u32 map) {
    m_character.Select(player, m_loginReply.account);
    Travel(m_character.GetEntryTarget(map));
}

// With the account and the character of the command line.
void CGame::EnterWorldByStartRecord() {
    const StartRecord & start = UiGetStartRecord();
    SetEmail(start.email);
    EnterWorld(UiGetPlayerCharacter(start.character));
}

void CGame::OnTravelBegan(const TravelBegan & travel) {
    if (GetTransition() == Transition::TO_CHAR_CREATE)
        return;  // character creation opens over the current screen
    BeginTransition(Transition::TO_WORLD);
    PrefFlushNow();  // before the next server sends the character's preferences again
    DnStatSetAllowed(false);
    FrameDestroyChildren(Id());
    const LdFrameParam param = {travel.map, travel.showsMapImage};
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_LOADING, LdFrameProc, &param);
    ScheduleDownloadMode(DN_MODE_LOADING);
}

void CGame::OnMapLoad(MapLoad & load) {
    constexpr u32 FADE_MS = 500, MUSIC_MODE_OUTPOST = 1, MUSIC_MODE_GAME = 0;
    FrameUnsubscribe<FrameMsgTime>(Id());
    DnSetMode(DN_MODE_MAP_LOAD);
    SndStopAll(FADE_MS);
    HostRunDeferred();  // shows the loading screen now, because loading the map blocks
    // The file is missing while a newer version of it is being downloaded.
    load.isLoaded = FileExists(nullptr, load.file) && MapCreate(FilePath(load.file));
    if (!load.isLoaded) return;
    m_connectFlags = load.connectFlags;
    MapSetId(load.map);
    SndSetGlobalVar(SND_VAR_MAP, static_cast<i32>(load.map));
    SndSetMusic(load.kind == MISSION_MAP_OUTPOST ? MUSIC_MODE_OUTPOST : MUSIC_MODE_GAME);
    AvInit();
    PreloadFirstView(load);
}

// Renders the first view behind the loading screen, which loads everything that is visible in it.
void CGame::PreloadFirstView(const MapLoad & load) {
    constexpr f32 NO_TIME = 0;
    const Coord3f up = {0, 0, -1};
    const CamView view = CamPreviewView(load.spawn, load.facing);
    Coord3f direction;
    TArray<HGrModel> models;
    bool isCleared = false;
    u32 clearColor = 0;
    GmViewSetTransforms(Id(), view);
    ModelSuppressAsyncLoad(true);  // so that this frame, which is never shown, loads all that it needs
    MapUpdate(NO_TIME, view.eye, view.target, up, &direction);
    ModelViewSet(view.eye, direction);
    MapRenderReflection(NO_TIME);
    MapRender(NO_TIME, &models, nullptr, &isCleared, &clearColor);
    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
    ModelSuppressAsyncLoad(false);
}

void CGame::OpenGameView() {
    if (LiveChild(CHILD_VIEW)) return;
    EndTransition();
    // All except the loading screen, which fades out.
    for (u32 child = CHILD_ACCOUNT_CREATE; child <= CHILD_REGION; ++child) DestroyChild(child);
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_VIEW, GmViewProc, &m_connectFlags),
                  FRAME_DEPTH_BELOW);
    if (!(m_connectFlags & CONNECT_CINEMATIC)) {
        if (LiveChild(CHILD_LOADING))
            LdFrameFadeOut(Child(CHILD_LOADING));
        else
            LogMsg(LOG_ERROR, "The player entered the map without a loading screen (%u)", m_connectFlags);
    }
    DnStatSetAllowed(true);
    RememberDistrict();
}

void CGame::RememberDistrict() {
    const u32 type = MissionCliGetMapType(), language = MissionCliGetDistrictLanguage();
    const i32 territory = GcGetTerritory();
    if (MissionCliGetMap() != MISSION_MAP_OUTPOST || type == MISSION_TYPE_GUILD_HALL ||
        type == MISSION_TYPE_CAPITAL || language >= DISTRICT_LANGUAGES || territory >= TERRITORIES)
        return;
    PrefSetValue(PREF_VALUE_DISTRICT_LANGUAGE, language);
    PrefSetValue(PREF_VALUE_DISTRICT_TERRITORY, static_cast<u32>(territory));
    if (territory == TERRITORY_INTERNATIONAL) return;
    PrefSetValue(PREF_VALUE_DISTRICT_OWN_LANGUAGE, language);
    PrefSetValue(PREF_VALUE_DISTRICT_OWN_TERRITORY, static_cast<u32>(territory));
}

void CGame::OnCinematicBegan() {
    if (m_connectFlags & CONNECT_CINEMATIC && Child(CHILD_LOADING)) LdFrameFadeOut(Child(CHILD_LOADING));
}

void CGame::OnGameLeft(const GameLeft & left) {
    const bool isCreating = LiveChild(CHILD_CHAR_CREATE),
               isCreated = isCreating && GetTransition() == Transition::TO_WORLD;
    // With a game view, the loading screen is only fading out.
    const bool isLoading = LiveChild(CHILD_LOADING) && !LiveChild(CHILD_VIEW);
    DestroyChild(CHILD_VIEW);
    DistrictCountsExpire();
    LeaveWorld();
    if (isCreated || MissionCliIsConnecting()) return;  // the player is changing to another game server
    // Also after a failed attempt to reconnect.
    if ((left.code == NET_CONNECTION_LOST || left.code == NET_NO_CONNECTION) &&
        MissionCliHasReconnect(MissionCliGetAccountKey())) {
        EndTransition();
        if (!isLoading) LdShowRegion(Id(), CHILD_REGION, MissionCliGetMapId());
        return OfferReconnect(left.code);
    }
    isCreating && GetTransition() != Transition::TO_LOGIN ? CloseCharCreate() : ReturnToPregame();
    if (left.code == NET_SUCCESS || left.code == NET_CANCELLED) return;
    const GcGameConnection reply = {left.code, left.code == NET_CONNECTION_LOST ? left.server : NetAddr{}};
    UiErrorShowEvent(Id(), CHILD_GAME_ERROR, GC_EVENT_GAME_ENDED, &reply);
}

void CGame::LeaveWorld() {
    if (MapIsCreated()) m_character.SaveSummary();
    CpsSetDefaultPlayer(nullptr);
    GmSkillIconsTrim();
    if (MapIsCreated()) {
        AvShutdown();
        MapDestroy();
    }
    GrFontPurgeRanges();
}

void CGame::OnLeaveRequested(const LeaveRequested & leave) {
    if (LiveChild(CHILD_VIEW) || LiveChild(CHILD_CHAR_CREATE))
        BeginTransition(leave.toCharSelect ? Transition::TO_CHAR_SELECT : Transition::TO_LOGIN);
    else if (GetTransition() != Transition::NONE)
        CancelTravel();
    if (!IsLeaving() || MissionCliIsConnecting()) return;
    // A character that was just created is not on a game server yet, so no GameLeft will follow.
    MissionCliCancelTravel();
    ReturnToPregame();
}

void CGame::ShowServerText(const InstanceMessage & message) {
    UiMessageCreate(Id(), CHILD_SERVER_TEXT, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE, message.text);
}

}  // namespace

void UiGameProc(const FrameMsg & msg) { UiCtlInstanceProc<CGame>(msg); }
