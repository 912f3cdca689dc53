#include "qv/ui/uigame.h"
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/os/dialog/crashsend.h"
#include "base/os/install/install.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "engine/event/event.h"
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
#include "qv/char/chclistat.h"
#include "qv/char/chsummary.h"
#include "qv/chat/chat.h"
#include "qv/cinematic/cicli.h"
#include "qv/composite/cps.h"
#include "qv/const/constmission.h"
#include "qv/download/dn.h"
#include "qv/friend/friend.h"
#include "qv/guild/gldcli.h"
#include "qv/lang/lang.h"
#include "qv/mission/mscli.h"
#include "qv/mission/msclicreate.h"
#include "qv/param/param.h"
#include "qv/party/pycli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/account/account.h"
#include "qv/ui/char/uichkind.h"
#include "qv/ui/char/uichslots.h"
#include "qv/ui/char/uipregame.h"
#include "qv/ui/controls/menu/uidistrict.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/charcreate/charcreate.h"
#include "qv/ui/game/observe/observe.h"
#include "qv/ui/game/skill/gmskillicons.h"
#include "qv/ui/game/view/gmview.h"
#include "qv/ui/loading/ldframe.h"
#include "qv/ui/shared/dlgnetcancel.h"
#include "qv/ui/store/store.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uicontext.h"
#include "qv/ui/uidistrictcounts.h"
#include "qv/ui/uidnstat.h"
#include "qv/ui/uierror.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uimessage.h"
#include "qv/ui/uireconnect.h"
#include <algorithm>
#include <cstring>
#include <utility>

UiState UiGetState() { return static_cast<UiState>(FrameQueryAll<UiStateQuery>().state); }

namespace {

struct UiTravelTarget {
    enum Kind : u32 {
        BY_KEY,  // a guild hall or a district
        TO_MAP,
        BACK,  // to the previous map
        CHAR_CREATE,
        NONE,
    };
    NetKey key = {};
    u32 districtOrIsPvp = 0;  // TO_MAP: the district; CHAR_CREATE: 1 for a PvP character
    u32 language = ~0u;       // of the district; ~0: any
    u32 map = NO_MAP;
    i32 territory = -3;  // -3: the current one
    Kind kind = NONE;
    bool isFromSummary = false;  // from the stored summary of the character: it may no longer exist

    static UiTravelTarget ToMap(u32 map) { return {.map = map, .kind = TO_MAP}; }
    u32 District() const { return districtOrIsPvp; }
    bool IsPvpCharacter() const { return districtOrIsPvp != 0; }
};

class CGame : public UiCtlInstance {
public:
    void OnCreate(FrameParam) override;
    void OnDestroy() override;
    void OnTime(const FrameMsgTime &) override;

private:
    enum ChildCode : u32 {
        CHILD_LOADING,
        CHILD_ACCOUNT_CREATE,
        CHILD_ACCOUNT_EDIT,
        CHILD_CHAR_CREATE,
        CHILD_STORE,
        CHILD_PREGAME,
        CHILD_VIEW,
        CHILD_SKILL_OFFER,
        CHILD_RECONNECT = 9,    // offers to reconnect after the connection was lost
        CHILD_LOGIN_RECONNECT,  // offers it after the next login
        CHILD_SERVER_TEXT,
        CHILD_PARTY_TEXT,
        CHILD_TRAVEL_WAIT,
        CHILD_NO_ACCESS,
        CHILD_TRAVEL_ERROR = 16,
        CHILD_GAME_ERROR,
        CHILD_LANGUAGE,
        CHILD_REGION,  // background image of CHILD_RECONNECT
    };
    static constexpr u32 MAIN_SCREENS[] = {CHILD_CHAR_CREATE, CHILD_PREGAME, CHILD_VIEW};

    enum class Transition : u32 {
        NONE,
        TO_CHAR_CREATE,
        TO_WORLD,
        TO_CHAR_SELECT,
        TO_LOGIN,
    };
    void BeginTransition(Transition transition) { m_transition = transition; }
    Transition EndTransition();  // closes the wait dialog, and returns the transition that was pending
    bool IsLeaving() const {
        return m_transition == Transition::TO_CHAR_SELECT || m_transition == Transition::TO_LOGIN;
    }

    void EnableScreens(bool isEnabled) {
        for (const u32 screen : MAIN_SCREENS)
            if (Child(screen)) FrameEnable(Child(screen), isEnabled);
    }

    void OnStateQuery(UiStateQuery & query) { query.state = GetState(); }
    void LoadSkillIcons(const SkillIconsRequested & icons) { GmSkillIconsPrefetch(icons.count, icons.files); }
    UiState GetState() const;
    void ScheduleDownloadMode(DnMode mode);

    // --- pre-game
    void EnterPregame();
    void ReturnToPregame();
    void LogOutToPregame();
    void OnAppEvent(const FrameMsgAppEvent & msg) override;
    void OnLoggedIn(const LoggedIn & loggedIn);
    void ResetForbiddenLanguage();
    void OpenAccountCreate(const AccountCreateRequested & request);
    void OpenAccountEdit(u32 styles);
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
        Travel({.districtOrIsPvp = kind.isPvp, .kind = UiTravelTarget::CHAR_CREATE}, NO_TRAVEL_FLAGS);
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

    // --- travel
    void Travel(const UiTravelTarget & target, u32 flags);
    void OnTravelBegan(const TravelBegan & travel);
    void OnTravelFailed(const TravelFailed & failed);
    void CancelTravel();
    void OnTravelWaitClosed() { EnableScreens(true); }
    void OnTravelErrorClosed() {
        if (!LiveChild(CHILD_VIEW)) ReturnToPregame();
        FrameBroadcast(TravelAborted{});
    }
    void RetryTravel() { Travel(UiTravelTarget(m_travelTarget), NO_TRAVEL_FLAGS); }
    void OnTravelToPvpCreation() { Travel(UiTravelTarget::ToMap(PVP_CREATION_MAP), PARTY_TRAVEL_REQUESTED); }
    void OnTravelToGuildHall(const TravelToGuildHall & travel);
    void OnTravelToOwnMap();
    void OnTravelFromGuildHall() { Travel({.kind = UiTravelTarget::BACK}, PARTY_TRAVEL_REQUESTED); }
    void OnTravelToDistrict(const TravelToDistrict & travel);

    // --- the world
    void OnPlay(const UiPlayerCharacter & player) { EnterWorld(player, LAST_LOCATION); }
    void ForgetActiveCharacter();
    void SetActiveCharacter(const UiPlayerCharacter & player);
    void EnterWorld(const UiPlayerCharacter & player, u32 map);
    void EnterWorldByStartRecord();
    UiTravelTarget GetEntryTarget(u32 map) const;
    void OnMapLoad(MapLoad & load);
    void PreloadFirstView(const MapLoad & load);
    void OpenGameView();
    void RememberDistrict();
    void OnCinematicBegan();
    void OnGameLeft(const GameLeft & left);
    void LeaveWorld();
    void OnSummaryRequested(const SummaryRequested & request) { SendSummary(request.map, request.location); }
    void SendSummary(u32 map, u32 location);
    void OnLeaveRequested(const LeaveRequested & leave);

    // --- dialogs
    enum Countdown : bool {
        WITHOUT_COUNTDOWN,
        WITH_COUNTDOWN
    };
    void OfferReconnect(u32 childCode, u32 textId, Countdown countdown = WITHOUT_COUNTDOWN);
    void Reconnect();
    void ReconnectAfterLogin();
    void DeclineReconnect() {
        DestroyChild(CHILD_RECONNECT);
        MissionCliForgetReconnect();
        ReturnToPregame();
    }
    void DeclineReconnectAfterLogin() {
        DestroyChild(CHILD_LOGIN_RECONNECT);
        MissionCliForgetReconnect();
    }
    void ShowServerText(const InstanceMessage & message);
    void ShowPartyText(const PartyMessage & message);
    void StayWithParty() { FrameBroadcast(TravelAborted{}); }

    static constexpr u32 PVP_CREATION_MAP = 549;
    static constexpr u32 LAST_LOCATION = NO_MAP;  // for EnterWorld: where the character was last
    static constexpr u32 CURRENT_MAP = NO_MAP;    // for SendSummary

    static constexpr u32 SERVER_CHOSEN_MAP = 0;  // where the character was last, or their home
    static constexpr u32 NO_TRAVEL_FLAGS = 0;
    static constexpr u32 PARTY_TRAVEL_REQUESTED = 1;  // flag: requested by the local player
    static constexpr u32 CONNECT_CINEMATIC = 1;       // flag of MapLoad: a cinematic plays first

    UiTravelTarget m_travelTarget;
    LoginReply m_loginReply = {};
    CharSummary m_summary;
    u32 m_connectFlags = 0;
    u32 m_framesUntilDownloadMode = 0;
    DnMode m_nextDownloadMode = DN_MODE_PREGAME;
    Transition m_transition = Transition::NONE;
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

CGame::Transition CGame::EndTransition() {
    DestroyChild(CHILD_TRAVEL_WAIT);
    return std::exchange(m_transition, Transition::NONE);
}

// The address identifies the account, and receives the support's answers to crash reports.
static void SetEmail(const char16_t * email) {
    MissionCliSetEmail(email);
    CrashMailSetReplyAddress(email);
}

void CGame::OnCreate(FrameParam) {
    VERIFY(!MapIsCreated());
    MissionCliStart();
    FriendListStart();
    GmSkillIconsOpen();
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
    HandleChild<DlgYes>(CHILD_RECONNECT, &CGame::Reconnect);
    HandleChild<DlgNo>(CHILD_RECONNECT, &CGame::DeclineReconnect);
    HandleChild<DlgYes>(CHILD_LOGIN_RECONNECT, &CGame::ReconnectAfterLogin);
    HandleChild<DlgNo>(CHILD_LOGIN_RECONNECT, &CGame::DeclineReconnectAfterLogin);
    HandleChild<DlgYes>(CHILD_PARTY_TEXT, &CGame::RetryTravel);
    HandleChild<DlgNo>(CHILD_PARTY_TEXT, &CGame::StayWithParty);
    HandleChild<DlgCancel>(CHILD_TRAVEL_WAIT, &CGame::CancelTravel);
    HandleChild<ChildDestroying>(CHILD_TRAVEL_WAIT, &CGame::OnTravelWaitClosed);
    HandleChild<ErrorDismissed>(CHILD_TRAVEL_ERROR, &CGame::OnTravelErrorClosed);
    HandleChild<ErrorRetry>(CHILD_TRAVEL_ERROR, &CGame::RetryTravel);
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
    Listen<TravelFailed>(&CGame::OnTravelFailed);
    Listen<PartyMessage>(&CGame::ShowPartyText);
    Listen<TravelToPvpCreation>(&CGame::OnTravelToPvpCreation);
    Listen<TravelToGuildHall>(&CGame::OnTravelToGuildHall);
    Listen<TravelToOwnMap>(&CGame::OnTravelToOwnMap);
    Listen<TravelFromGuildHall>(&CGame::OnTravelFromGuildHall);
    Listen<TravelToDistrict>(&CGame::OnTravelToDistrict);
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
    if (reply.territory == TERRITORY_NONE && reply.account == NetKey{})
        OpenAccountEdit(ACT_EDIT_STYLE_CONTENT);
    if (reply.territory >= 0 && reply.territory < TERRITORIES) {
        InSetTerritory(reply.territory);
        PrefSetValue(PREF_VALUE_TERRITORY, static_cast<u32>(reply.territory));
    }
    ResetForbiddenLanguage();
    constexpr u32 TEXT_LEFT_UNEXPECTEDLY = 47344;
    if (MissionCliHasReconnect(reply.account)) OfferReconnect(CHILD_LOGIN_RECONNECT, TEXT_LEFT_UNEXPECTEDLY);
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
    if (m_transition != Transition::TO_CHAR_CREATE || GetState() != UI_STATE_CHAR_CREATE_PREPARE) return;
    EndTransition();
    ForgetActiveCharacter();
    DnCancelAll();
    ScheduleDownloadMode(DN_MODE_CREATION);
    UiPregameBeginCreation(Child(CHILD_PREGAME));
    const CharCreateParam param = {m_travelTarget.IsPvpCharacter(), Child(CHILD_PREGAME)};
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_CHAR_CREATE, CharCreateProc, &param),
                  FRAME_DEPTH_ABOVE);
}

void CGame::CloseCharCreate() {
    EndTransition();
    DestroyChild(CHILD_CHAR_CREATE);
    UiPregameEndCreation(Child(CHILD_PREGAME));
    ScheduleDownloadMode(DN_MODE_PREGAME);
}

// --- travel -------------------------------------------------------------------------------------------

// The screens are disabled until the travel has ended. After some seconds the wait dialog lets the player cancel it.
void CGame::Travel(const UiTravelTarget & target, u32 flags) {
    if (target.kind == UiTravelTarget::NONE) return;
    if (Child(CHILD_PREGAME)) FrameDragCancel();
    m_travelTarget = target;
    if (MissionCliIsPartyTravel()) {
        switch (target.kind) {
        case UiTravelTarget::BY_KEY: PartyTravelByKey(target.key, flags); return;
        case UiTravelTarget::TO_MAP:
            PartyTravelToMap(target.map, target.territory, target.District(), target.language, flags);
            return;
        case UiTravelTarget::BACK: PartyTravelBack(flags); return;
        case UiTravelTarget::CHAR_CREATE:
        case UiTravelTarget::NONE: return;
        }
    }
    BeginTransition(target.kind == UiTravelTarget::CHAR_CREATE ? Transition::TO_CHAR_CREATE
                                                               : Transition::TO_WORLD);
    if (!Child(CHILD_TRAVEL_WAIT)) FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_TRAVEL_WAIT, DlgNetCancelProc);
    EnableScreens(false);
    constexpr u32 GAME_TYPE_UNKNOWN = 0, GAME_TYPE_BACK = 1, ANY_LANGUAGE = ~0u;
    switch (target.kind) {
    case UiTravelTarget::BY_KEY: MissionCliTravelByKey(GAME_TYPE_UNKNOWN, target.key); return;
    case UiTravelTarget::TO_MAP:
        MissionCliTravel({MissionCliGetGameType(target.map), target.map, target.territory, target.District(),
                          target.language});
        return;
    case UiTravelTarget::BACK:
        MissionCliTravel({.gameType = GAME_TYPE_BACK,
                          .map = 0,
                          .territory = target.territory,
                          .data = 0,
                          .language = ANY_LANGUAGE});
        return;
    case UiTravelTarget::CHAR_CREATE: MissionCliRequestCharCreate(target.IsPvpCharacter()); return;
    case UiTravelTarget::NONE: return;
    }
}

void CGame::OnTravelToGuildHall(const TravelToGuildHall & travel) {
    UiTravelTarget target = {.kind = UiTravelTarget::BY_KEY};
    std::memcpy(&target.key, travel.key, sizeof target.key);
    Travel(target, PARTY_TRAVEL_REQUESTED);
}

void CGame::OnTravelToOwnMap() {
    if (const u32 map = MissionCliGetOwnMapId(); map < MAP_COUNT)
        Travel(UiTravelTarget::ToMap(map), NO_TRAVEL_FLAGS);
}

void CGame::OnTravelToDistrict(const TravelToDistrict & travel) {
    if (!VERIFY(travel.map < MAP_COUNT)) return;
    UiTravelTarget target = UiTravelTarget::ToMap(travel.map);
    target.territory = static_cast<i32>(travel.territory);
    target.language = travel.language;
    target.districtOrIsPvp = travel.district;
    Travel(target, PARTY_TRAVEL_REQUESTED);
}

void CGame::OnTravelBegan(const TravelBegan & travel) {
    if (m_transition == Transition::TO_CHAR_CREATE)
        return;  // character creation opens over the current screen
    BeginTransition(Transition::TO_WORLD);
    PrefFlushNow();  // before the next server sends the character's preferences again
    DnStatSetAllowed(false);
    FrameDestroyChildren(Id());
    const LdFrameParam param = {travel.map, travel.showsMapImage};
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_LOADING, LdFrameProc, &param);
    ScheduleDownloadMode(DN_MODE_LOADING);
}

void CGame::OnTravelFailed(const TravelFailed & failed) {
    constexpr u32 TEXT_NO_ANSWER = 47343;
    constexpr TextId TEXT_NO_ACCESS{1260};
    if (IsLeaving()) return;  // OnGameLeft continues
    EndTransition();
    if (failed.code == NET_SUCCESS) return;
    const bool isInWorld = LiveChild(CHILD_VIEW);
    if (!isInWorld && (failed.code == NET_NO_CONNECTION || failed.code == NET_GAME_SERVER_TIMEOUT) &&
        MissionCliHasReconnect(MissionCliGetAccountKey()))
        return OfferReconnect(CHILD_RECONNECT, TEXT_NO_ANSWER, WITH_COUNTDOWN);
    if (!isInWorld) MissionCliForgetReconnect();
    if (failed.code == NET_CANCELLED) {
        if (!isInWorld) ReturnToPregame();
        return;
    }
    if (failed.code == NET_NO_ACCESS || failed.code == NET_NO_CAMPAIGN) {
        if (!isInWorld) ReturnToPregame();
        OpenAccountEdit(ACT_EDIT_STYLE_CONTENT);
        UiErrorCreateDialog(Id(), CHILD_NO_ACCESS, TextEncode(TEXT_NO_ACCESS));
        return;
    }
    if (!isInWorld && m_travelTarget.isFromSummary &&
        (failed.code == NET_DESTINATION_UNAVAILABLE || failed.code == NET_TRAVEL_NOT_ALLOWED ||
         failed.code == NET_NO_GUILD_HALL))
        return Travel(UiTravelTarget::ToMap(SERVER_CHOSEN_MAP), NO_TRAVEL_FLAGS);
    UiErrorShowTravel(Id(), CHILD_TRAVEL_ERROR, failed);
}

void CGame::CancelTravel() {
    MissionCliCancelTravel();
    EndTransition();
    FrameBroadcast(TravelAborted{});
}

// --- the world ----------------------------------------------------------------------------------------

static UiPlayerCharacter GetPlayerCharacter(const char16_t * name) {
    CharacterSummary stored;
    GcGetCharacterByName(name, &stored);
    UiPlayerCharacter player = {
        .key = stored.key, .summaryBytes = stored.summaryBytes, .friendStatus = FRIEND_STATUS_UNSET};
    StrCopy(player.name, name, ArrayLength(player.name));
    MemCopy(player.summary, stored.summary, sizeof player.summary);
    return player;
}

// From now on, changed preferences no longer belong to the previous character.
void CGame::ForgetActiveCharacter() {
    MissionCliSetCharacterName(u"");
    PrefForgetCharacter();
    CamLeaveFirstPerson();
}

void CGame::SetActiveCharacter(const UiPlayerCharacter & player) {
    MissionCliSetAccountKey(m_loginReply.account);
    if (StrCmpI(player.name, MissionCliGetCharacterName())) ForgetActiveCharacter();
    MissionCliSetCharacterName(player.name);
    FrameBroadcast(PlayStateChanged{.isPlaying = true});
    FriendSetStatus(player.friendStatus == FRIEND_STATUS_UNSET
                        ? FRIEND_ONLINE
                        : static_cast<FriendStatus>(player.friendStatus));
    m_summary = {};
    CharSummaryRead(player.summaryBytes, player.summary, &m_summary);
}

void CGame::EnterWorld(const UiPlayerCharacter & player, u32 map) {
    constexpr u32 MAP_TYPE_NO_ENTRY = 21;  // maps that cannot be entered directly
    SetActiveCharacter(player);
    UiTravelTarget target = GetEntryTarget(map);
    if (target.kind == UiTravelTarget::TO_MAP &&
        (target.map >= MAP_COUNT || ConstMissionGet(target.map).type == MAP_TYPE_NO_ENTRY))
        target = UiTravelTarget::ToMap(SERVER_CHOSEN_MAP);
    target.isFromSummary = map >= MAP_COUNT;
    Travel(target, NO_TRAVEL_FLAGS);
}

// With the account and the character of the command line.
void CGame::EnterWorldByStartRecord() {
    const StartRecord & start = UiGetStartRecord();
    SetEmail(start.email);
    EnterWorld(GetPlayerCharacter(start.character), LAST_LOCATION);
}

// The character's last location, unless `map` or a command-line switch requests another one.
UiTravelTarget CGame::GetEntryTarget(u32 map) const {
    if (map < MAP_COUNT) return UiTravelTarget::ToMap(map);
    if (ParamGetFlag(PARAM_FLAG_RESET_MAP)) return UiTravelTarget::ToMap(SERVER_CHOSEN_MAP);
    if (m_summary.IsInGuildHall()) return {.key = m_summary.hallKey, .kind = UiTravelTarget::BY_KEY};
    if (!m_summary.lastMap || m_summary.lastMap >= MAP_COUNT) return UiTravelTarget::ToMap(SERVER_CHOSEN_MAP);
    UiTravelTarget target = UiTravelTarget::ToMap(m_summary.lastMap);
    const UiDistrict district = UiGetPreferredDistrict(m_summary.lastMap);
    if (GmTerritoryMatch(GcGetAccountTerritory(), district.territory)) {
        target.territory = district.territory;
        target.language = district.language;
    }
    return target;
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
    Coord3f eye, target, direction;
    TArray<HGrModel> models;
    bool isCleared = false;
    u32 clearColor = 0;
    CamPreviewView(load.spawn, load.facing, &eye, &target);
    ModelSuppressAsyncLoad(true);  // so that this frame, which is never shown, loads all that it needs
    MapUpdate(NO_TIME, eye, target, up, &direction);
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
    constexpr u32 TEXT_LOST = 47342;
    const bool isCreating = LiveChild(CHILD_CHAR_CREATE),
               isCreated = isCreating && m_transition == Transition::TO_WORLD;
    // With a game view, the loading screen is only fading out.
    const bool isLoading = LiveChild(CHILD_LOADING) && !LiveChild(CHILD_VIEW);
    DestroyChild(CHILD_VIEW);
    DistrictCountsExpire();
    LeaveWorld();
    if (isCreated || MissionCliIsConnecting()) return;  // the player is changing to another game server
    if (left.code == NET_CONNECTION_LOST && MissionCliHasReconnect(MissionCliGetAccountKey())) {
        EndTransition();
        if (!isLoading) LdShowRegion(Id(), CHILD_REGION, MissionCliGetMapId());
        return OfferReconnect(CHILD_RECONNECT, TEXT_LOST);
    }
    isCreating && m_transition != Transition::TO_LOGIN ? CloseCharCreate() : ReturnToPregame();
    if (left.code == NET_SUCCESS || left.code == NET_CANCELLED) return;
    const GcGameConnection reply = {left.code, left.code == NET_CONNECTION_LOST ? left.server : NetAddr{}};
    UiErrorShowEvent(Id(), CHILD_GAME_ERROR, GC_EVENT_GAME_ENDED, &reply);
}

void CGame::LeaveWorld() {
    constexpr u32 UNUSED_LOCATION = 0;  // only for another map
    if (MapIsCreated()) SendSummary(CURRENT_MAP, UNUSED_LOCATION);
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
    else if (m_transition != Transition::NONE)
        CancelTravel();
    if (!IsLeaving() || MissionCliIsConnecting()) return;
    // A character that was just created is not on a game server yet, so no GameLeft will follow.
    MissionCliCancelTravel();
    ReturnToPregame();
}

// Stores the character's appearance and location for the character selection.
void CGame::SendSummary(u32 map, u32 location) {
    const u32 agent = CharCliAgentGetControlled();
    if (!agent) return;
    CpsSummary model;
    CharSummary now = m_summary;
    CpsGetSummary(nullptr, &model);
    if (!model.appearance) return;
    now.appearance = model.appearance;
    if (model.itemCount) {  // 0 until the equipment has loaded
        now.itemCount = std::min(model.itemCount, CpsSummary::ITEMS);
        std::copy_n(model.items, now.itemCount, now.items);
    }
    now.isCostumeShown = true;  // hidden parts are not among the items
    now.secondaryProfession = CharCliAgentGetProfessionSecondary(agent);
    if (const u32 level = CharCliStatGet(CHAR_STAT_LEVEL)) now.level = level;
    const bool isCurrentMap = map >= MAP_COUNT;
    now.lastMap = isCurrentMap ? MissionCliGetMapId() : map;
    now.location = isCurrentMap ? CharSummary::LOCATION_NONE : location;
    now.hallKey = {};
    // Only members have the key of a guild hall. A guest returns to their previous location instead.
    const bool isInHall = isCurrentMap && MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL;
    const bool isGuest =
        isInHall && (static_cast<u32>(MissionCliGetDistrict()) != GuildCliGetPlayerGuildId() ||
                     !GuildCliGetHallKey(&now.hallKey.bytes));
    if (!CharSummaryUpdate(&m_summary, now, now.lastMap < MAP_COUNT && !isGuest)) return;
    CharacterSummary stored;
    u8 bytes[CHARACTER_SUMMARY_BYTES];
    if (GcGetCurrentCharacter(&stored))
        GcSendCharacterSummary(stored.name, stored.key, CharSummaryWrite(m_summary, bytes), bytes);
}

// --- dialogs ------------------------------------------------------------------------------------------

void CGame::OfferReconnect(u32 childCode, u32 textId, Countdown countdown) {
    const UiReconnectParam param = {countdown == WITH_COUNTDOWN, TextEncode(TextId{textId})};
    DestroyChild(childCode);
    FrameCreate(Id(), FRAME_STYLE_POPUP, childCode, UiReconnectProc, &param);
}

constexpr TextId TEXT_RECONNECT_EXPIRED{47358};

void CGame::Reconnect() {
    DestroyChild(CHILD_RECONNECT);
    if (MissionCliReconnect()) return;
    ReturnToPregame();
    UiErrorCreateDialog(Id(), CHILD_GAME_ERROR, TextEncode(TEXT_RECONNECT_EXPIRED));
}

void CGame::ReconnectAfterLogin() {
    DestroyChild(CHILD_LOGIN_RECONNECT);
    SetActiveCharacter(GetPlayerCharacter(m_loginReply.character));
    if (!MissionCliReconnect())
        UiErrorCreateDialog(Id(), CHILD_GAME_ERROR, TextEncode(TEXT_RECONNECT_EXPIRED));
}

void CGame::ShowServerText(const InstanceMessage & message) {
    UiMessageCreate(Id(), CHILD_SERVER_TEXT, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE, message.text);
}

void CGame::ShowPartyText(const PartyMessage & message) {
    UiMessageCreate(Id(), CHILD_PARTY_TEXT, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                    message.text);
}

}  // namespace

void UiGameProc(const FrameMsg & msg) { UiCtlInstanceProc<CGame>(msg); }
