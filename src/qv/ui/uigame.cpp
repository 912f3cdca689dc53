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

constexpr u32 PLAYS_AS_USUAL = 4;  // a friend status: none that he has chosen

struct Target {  // of a travel
    enum Kind : u32 {
        BY_KEY,  // to a guild hall or a district
        TO_MAP,
        BACK,
        MAKING,  // of a character; data: for fights between players alone
        NONE,
    };
    NetKey key = {};
    u32 data = 0;
    u32 value = ~0u;
    u32 map = MISSIONS;
    i32 territory = -3;  // where he is
    Kind kind = NONE;
    bool isRemembered = false;  // by the list of characters: it may be there no more

    static Target ToMap(u32 map) { return {.map = map, .kind = TO_MAP}; }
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
        CHILD_CUT_OFF = 9,  // offers to go back into the game
        CHILD_WAS_CUT_OFF,  // the same, after a login
        CHILD_SERVER_TEXT,
        CHILD_PARTY_TEXT,
        CHILD_TRAVEL,  // waits
        CHILD_NO_ACCESS,
        CHILD_TRAVEL_ERROR = 16,
        CHILD_GAME_ERROR,
        CHILD_LANGUAGE,
        CHILD_REGION,  // behind the offer
    };
    static constexpr u32 SCREENS[] = {CHILD_CHAR_CREATE, CHILD_PREGAME, CHILD_VIEW};

    enum class Way : u32 {  // where he is on his way to
        NOWHERE,
        TO_MAKING,  // of a character
        INTO_WORLD,
        TO_CHARACTERS,
        TO_LOGIN,
    };
    void SetOut(Way way) { m_way = way; }
    Way EndWay();  // wherever he is now; gives where he was going
    bool IsLeaving() const { return m_way == Way::TO_CHARACTERS || m_way == Way::TO_LOGIN; }

    void EnableScreens(bool isEnabled) {
        for (const u32 screen : SCREENS)
            if (Child(screen)) FrameEnable(Child(screen), isEnabled);
    }

    void TellState(UiStateQuery & ask) { ask.state = State(); }
    void LoadSkillIcons(const SkillIconsRequested & icons) { GmSkillIconsPrefetch(icons.count, icons.files); }
    UiState State() const;
    void SetDownloadMode(DnMode mode);

    // --- before the game
    void EnterPregame();
    void ReturnToPregame();
    void LeaveToPregame();
    void OnAppEvent(const FrameMsgAppEvent & msg) override;
    void OnLoggedIn(const LoggedIn & in);
    void CheckLanguage();
    void OpenAccountCreate(const AccountCreateRequested & wanted);
    void OpenAccountEdit(u32 styles);
    void EditAccount() { OpenAccountEdit(0); }
    void ResetPassword() { OpenAccountEdit(ACT_EDIT_STYLE_PASSWORD); }
    void OnAccountDone() { UiPregameShowScreen(Child(CHILD_PREGAME), true); }
    void OpenStorePage() {
        constexpr u32 PAGE_STORE = 48;
        UiOpenUrlId(PAGE_STORE);
    }
    void OpenStore(const StoreRequest & request);
    void OnStoreClosed();

    // --- a new character
    void BeginCreation(const CharKindChosen & kind) {
        Travel({.data = kind.isPvp, .kind = Target::MAKING}, 0);
    }
    void OnCreationReady();
    void CancelCreation() {
        SetOut(Way::TO_CHARACTERS);
        FrameBroadcast(PlayEnded{});
    }
    void EndCreation();
    void OnCreated() { SetOut(Way::INTO_WORLD); }
    void OnMade(const CharCreateFinished & made) {
        MissionCliSetCharacterName(made.player.name);  // what was chosen since the making began is his
        Enter(made.player, made.map);
    }

    // --- travel
    void Travel(const Target & target, u32 flags);
    void OnTravelBegan(const TravelBegan & travel);
    void OnTravelFailed(const TravelFailed & failed);
    void CancelTravel();
    void OnTravelWaitEnds() { EnableScreens(true); }
    void OnTravelErrorRead() {
        if (!LiveChild(CHILD_VIEW)) ReturnToPregame();
        FrameBroadcast(TravelAborted{});
    }
    void TravelAgain() { Travel(Target(m_target), 0); }
    void ToPvpCreation() { Travel(Target::ToMap(PVP_CREATION_MAP), ASKED); }
    void ToGuildHall(const TravelToGuildHall & travel);
    void ToOwnMap();
    void FromGuildHall() { Travel({.kind = Target::BACK}, ASKED); }
    void ToDistrict(const TravelToDistrict & travel);

    // --- the world
    void OnPlay(const UiPlayerCharacter & player) { Enter(player, MISSIONS); }
    void ForgetCharacter();
    void Become(const UiPlayerCharacter & player);
    void Enter(const UiPlayerCharacter & player, u32 map);
    void EnterAsStarted();
    Target FirstTarget(u32 map) const;
    void OnMapLoad(MapLoad & load);
    void ShowFirst(const MapLoad & load);
    void OnPlayerThere();
    void RememberDistrict();
    void OnCinematicBegan();
    void OnGameLeft(const GameLeft & left);
    void LeaveWorld();
    void OnSummaryWanted(const SummaryRequested & wanted) { SendSummary(wanted.map, wanted.value); }
    void SendSummary(u32 map, u32 location);
    void OnLeaveAsked(const LeaveRequested & leave);

    // --- messages
    void OfferReconnect(u32 childCode, u32 text, bool isTimed);
    void Reconnect();
    void ReconnectAfterLogin();
    void StayOut() {
        Drop(CHILD_CUT_OFF);
        MissionCliForgetReconnect();
        ReturnToPregame();
    }
    void StayOutAfterLogin() {
        Drop(CHILD_WAS_CUT_OFF);
        MissionCliForgetReconnect();
    }
    void ShowServerText(const InstanceMessage & message);
    void ShowPartyText(const PartyMessage & message);
    void StayWithParty() { FrameBroadcast(TravelAborted{}); }

    static constexpr u32 PVP_CREATION_MAP = 549;
    static constexpr u32 ASKED = 1;               // by the player, of his party
    static constexpr u32 CONNECT_NO_LOADING = 1;  // flag of MapLoad: a scene plays first

    Target m_target;
    LoginReply m_login = {};
    CharSummary m_summary;
    u32 m_connectFlags = 0;
    u32 m_modeFrames = 0;  // until the download mode changes
    DnMode m_mode = DN_MODE_PREGAME;
    Way m_way = Way::NOWHERE;
};

// --- where the player is ------------------------------------------------------------------------------

UiState CGame::State() const {
    if (LiveChild(CHILD_CHAR_CREATE)) return UI_STATE_CHAR_CREATE;
    if (LiveChild(CHILD_STORE)) return UI_STATE_STORE;
    if (LiveChild(CHILD_VIEW)) return IsLeaving() ? UI_STATE_GAME_LEAVING : UI_STATE_GAME;
    if (LiveChild(CHILD_LOADING)) return UI_STATE_LOADING;
    if (LiveChild(CHILD_ACCOUNT_EDIT)) return UI_STATE_ACCOUNT_EDIT;
    if (!LiveChild(CHILD_PREGAME)) return UI_STATE_NONE;
    return UiPregameGetState(Child(CHILD_PREGAME));
}

CGame::Way CGame::EndWay() {
    Drop(CHILD_TRAVEL);
    return std::exchange(m_way, Way::NOWHERE);
}

// The address by which the servers know him, and to which the maker answers a crash report.
static void SetEmail(const char16_t * email) {
    MissionCliSetEmail(email);
    CrashMailSetReplyAddress(email);
}

void CGame::OnCreate(FrameParam) {
    VERIFY(!MapIsCreated());
    MissionCliStart();
    FriendListStart();
    GmSkillIconsOpen();
    When(CHILD_PREGAME, &CGame::OnLoggedIn);
    When(CHILD_PREGAME, &CGame::OpenAccountCreate);
    When<AccountEditRequested>(CHILD_PREGAME, &CGame::EditAccount);
    When<PasswordForgotten>(CHILD_PREGAME, &CGame::ResetPassword);
    When(CHILD_PREGAME, &CGame::OpenStore);
    When(CHILD_PREGAME, &CGame::BeginCreation);
    When(CHILD_PREGAME, &CGame::OnPlay);
    for (const u32 screen : {CHILD_ACCOUNT_CREATE, CHILD_ACCOUNT_EDIT})
        When<AccountScreenDone>(screen, &CGame::OnAccountDone);
    When<StoreOpenRequested>(CHILD_ACCOUNT_EDIT, &CGame::OpenStorePage);
    When<StoreClosed>(CHILD_STORE, &CGame::OnStoreClosed);
    When<CharSelectRequested>(CHILD_CHAR_CREATE, &CGame::ReturnToPregame);
    When<DlgCancel>(CHILD_CHAR_CREATE, &CGame::CancelCreation);
    When(CHILD_CHAR_CREATE, &CGame::OnMade);
    When<DlgYes>(CHILD_CUT_OFF, &CGame::Reconnect);
    When<DlgNo>(CHILD_CUT_OFF, &CGame::StayOut);
    When<DlgYes>(CHILD_WAS_CUT_OFF, &CGame::ReconnectAfterLogin);
    When<DlgNo>(CHILD_WAS_CUT_OFF, &CGame::StayOutAfterLogin);
    When<DlgYes>(CHILD_PARTY_TEXT, &CGame::TravelAgain);
    When<DlgNo>(CHILD_PARTY_TEXT, &CGame::StayWithParty);
    When<DlgCancel>(CHILD_TRAVEL, &CGame::CancelTravel);
    When<ChildDestroying>(CHILD_TRAVEL, &CGame::OnTravelWaitEnds);
    When<ErrorDone>(CHILD_TRAVEL_ERROR, &CGame::OnTravelErrorRead);
    When<ErrorRetry>(CHILD_TRAVEL_ERROR, &CGame::TravelAgain);
    Listen<SkillIconsRequested>(&CGame::LoadSkillIcons);
    Listen<UiStateQuery>(&CGame::TellState);
    Listen<PlayerControlGained>(&CGame::OnPlayerThere);
    Listen<MarkerFocused>(&CGame::OnPlayerThere);
    Listen<CinematicBegan>(&CGame::OnCinematicBegan);
    Listen<CreationReady>(&CGame::OnCreationReady);
    Listen<CharCreated>(&CGame::OnCreated);
    Listen<MapLoad>(&CGame::OnMapLoad);
    Listen<SummaryRequested>(&CGame::OnSummaryWanted);
    Listen<LeaveRequested>(&CGame::OnLeaveAsked);
    Listen<InstanceMessage>(&CGame::ShowServerText);
    Listen<GameLeft>(&CGame::OnGameLeft);
    Listen<TravelBegan>(&CGame::OnTravelBegan);
    Listen<TravelFailed>(&CGame::OnTravelFailed);
    Listen<PartyMessage>(&CGame::ShowPartyText);
    Listen<TravelToPvpCreation>(&CGame::ToPvpCreation);
    Listen<TravelToGuildHall>(&CGame::ToGuildHall);
    Listen<TravelToOwnMap>(&CGame::ToOwnMap);
    Listen<TravelFromGuildHall>(&CGame::FromGuildHall);
    Listen<TravelToDistrict>(&CGame::ToDistrict);
    Listen<EnterWithLogin>(&CGame::EnterAsStarted);
    FrameSubscribe<FrameMsgAppEvent>(Id());
    SetEmail(UiGetStartRecord().email);
    EnterPregame();
}

// The places of the others stay, whatever screen there is: it hears of the change after this.
void CGame::OnAppEvent(const FrameMsgAppEvent & msg) {
    if (msg.code != GC_EVENT_CHARACTER_CHANGED) return;
    const auto & changed = *static_cast<const GcCharacterChanged *>(msg.data);
    changed.newName[0] ? UiCharSlotsRename(changed.oldName, changed.newName)
                       : UiCharSlotsRemove(changed.oldName);
    if (!StrCmpI(PrefGetString(PREF_STRING_SECURITY_CHARACTER_NAME), changed.oldName))
        PrefSetString(PREF_STRING_SECURITY_CHARACTER_NAME, changed.newName);  // the next login asks for it
}

void CGame::OnDestroy() {
    LeaveWorld();
    GmSkillIconsClose();
    FriendListStop();
    MissionCliStop();
}

// The screen's own frames come first: what they ask for belongs to the new mode.
void CGame::SetDownloadMode(DnMode mode) {
    constexpr u32 FRAMES = 2;
    m_mode = mode;
    m_modeFrames = FRAMES;
    FrameSubscribe<FrameMsgTime>(Id());
}

void CGame::OnTime(const FrameMsgTime &) {
    if (--m_modeFrames) return;
    FrameUnsubscribe<FrameMsgTime>(Id());
    DnSetMode(m_mode);
}

// --- before the game ----------------------------------------------------------------------------------

void CGame::EnterPregame() {
    EndWay();
    SetDownloadMode(DN_MODE_PREGAME);
    FrameDestroyChildren(Id());
    const StartRecord & start = UiGetStartRecord();
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_PREGAME, UiPregameProc, MissionCliGetEmail());
    if (start.email[0] && start.password[0] && start.character[0])
        UiPregameLogin(Child(CHILD_PREGAME), start.password);
    UiForgetPassword();
    FrameBroadcast(LoginScreenEntered{});
}

// To his characters, unless he is before the game already: then he stays where he is.
void CGame::ReturnToPregame() {
    ObClearWatched();
    if (EndWay() == Way::TO_LOGIN) return LeaveToPregame();
    FriendSetStatus(FRIEND_OFFLINE);
    FrameBroadcast(PlayStateChanged{false, 0});
    if (LiveChild(CHILD_PREGAME) && !LiveChild(CHILD_CHAR_CREATE)) return;
    SetDownloadMode(DN_MODE_PREGAME);
    FrameDestroyChildren(Id());
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_PREGAME, UiPregameProc);
}

void CGame::LeaveToPregame() {
    ChatLogClose();
    FriendSetStatus(FRIEND_OFFLINE);
    PrefFlushNow();
    GcDisconnect();
    GcLogout();
    FrameBroadcast(PlayStateChanged{false, 0});
    EnterPregame();
    ChatLogClearAll();  // the chat window has kept what was not sent
}

void CGame::OnLoggedIn(const LoggedIn & in) {
    const LoginReply & reply = m_login = in.reply;
    UiContextSetSession(reply.account);
    PrefResetServerPrefs();
    MissionCliSetAccountKey(reply.account);
    char16_t login[ACCOUNT_NAME_CHARS];
    GcGetLoginName(login, ArrayLength(login));
    SetEmail(login);
    TArray<u8> prefs;
    GcGetAccountPrefBlob(&prefs);
    PrefLoadAccountRecord(prefs.Count(), prefs.Data());
    FrameBroadcast(in);  // the options may be open
    UiPregameLoginDone(Child(CHILD_PREGAME));
    if (reply.territory == TERRITORY_NONE && reply.account == NetKey{})
        OpenAccountEdit(ACT_EDIT_STYLE_CONTENT);
    if (reply.territory >= 0 && reply.territory < TERRITORIES) {
        InSetTerritory(reply.territory);
        PrefSetValue(PREF_VALUE_TERRITORY, static_cast<u32>(reply.territory));
    }
    CheckLanguage();
    constexpr u32 TEXT_LEFT_UNEXPECTEDLY = 47344;
    if (MissionCliHasReconnect(reply.account))
        OfferReconnect(CHILD_WAS_CUT_OFF, TEXT_LEFT_UNEXPECTEDLY, false);
    if (PrefGetFlag(PREF_FLAG_OFFER_CONCISE_SKILLS))
        FrameCreate(Id(), FRAME_STYLE_MODAL | FRAME_STYLE_POPUP, CHILD_SKILL_OFFER, ActSkillTextOfferProc);
}

// Some accounts have no texts in the language that was shown until now.
void CGame::CheckLanguage() {
    constexpr TextId TEXT_NOT_YOURS{1382};
    const u32 language = static_cast<u32>(UiLanguageGet(UI_LANGUAGE_TEXT));
    UiLanguageReason reason;
    if (UiLanguageIsAllowed(language, UI_LANGUAGE_TEXT, &reason)) return;
    UiLanguageResetToDefault();
    if (reason != UI_LANGUAGE_REASON_TERRITORY) return;
    UiMessageCreate(Id(), CHILD_LANGUAGE, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE,
                    TextEncode(TEXT_NOT_YOURS, {{TEXT_CODED1, TextEncode(LangGetNameTextId(language))}}));
}

void CGame::OpenAccountCreate(const AccountCreateRequested & wanted) {
    constexpr u32 PAGE_CHINA = 26;
    const i32 territory = InGetTerritory();
    if (UiLanguageIsSimplifiedChinese(static_cast<u32>(UiLanguageGetEffective(UI_LANGUAGE_TEXT))) &&
        (territory == TERRITORY_CHINA || territory == TERRITORY_CHINA_2))
        return UiOpenUrlId(PAGE_CHINA);
    UiPregameShowScreen(Child(CHILD_PREGAME), false);
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_ACCOUNT_CREATE, ActFrCreateProc, &wanted.region);
}

void CGame::OpenAccountEdit(u32 styles) {
    if (Child(CHILD_ACCOUNT_EDIT)) return;
    UiPregameShowScreen(Child(CHILD_PREGAME), false);
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | styles, CHILD_ACCOUNT_EDIT, ActFrEditProc);
}

void CGame::OpenStore(const StoreRequest & request) {
    DnCancelAll();
    SetDownloadMode(DN_MODE_CREATION);
    FrameEnable(Child(CHILD_PREGAME), false);
    UiPregameShowScreen(Child(CHILD_PREGAME), false);
    FrameCreate(Id(), FRAME_STYLE_VIEWPORT | FRAME_STYLE_FILL_PARENT, CHILD_STORE, StoreProc, &request);
}

void CGame::OnStoreClosed() {
    SetDownloadMode(DN_MODE_PREGAME);
    FrameEnable(Child(CHILD_PREGAME), true);
    UiPregameShowScreen(Child(CHILD_PREGAME), true);
}

void CGame::OnCreationReady() {
    if (m_way != Way::TO_MAKING || State() != UI_STATE_CHAR_CREATE_PREPARE) return;
    EndWay();
    ForgetCharacter();
    DnCancelAll();
    SetDownloadMode(DN_MODE_CREATION);
    UiPregameBeginCreation(Child(CHILD_PREGAME));
    const CharCreateParam param = {m_target.data != 0, Child(CHILD_PREGAME)};
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_CHAR_CREATE, CharCreateProc, &param), 1);
}

void CGame::EndCreation() {
    EndWay();
    Drop(CHILD_CHAR_CREATE);
    UiPregameEndCreation(Child(CHILD_PREGAME));
    SetDownloadMode(DN_MODE_PREGAME);
}

// --- travel -------------------------------------------------------------------------------------------

// Until the way ends, nothing else can be begun; after some seconds he can call it off.
void CGame::Travel(const Target & target, u32 flags) {
    if (target.kind == Target::NONE) return;
    if (Child(CHILD_PREGAME)) FrameDragCancel();
    m_target = target;
    if (MissionCliIsPartyTravel()) {
        switch (target.kind) {
        case Target::BY_KEY: PartyTravelByKey(target.key, flags); return;
        case Target::TO_MAP:
            PartyTravelToMap(target.map, target.territory, target.data, target.value, flags);
            return;
        case Target::BACK: PartyTravelBack(flags); return;
        case Target::MAKING:
        case Target::NONE: return;
        }
    }
    SetOut(target.kind == Target::MAKING ? Way::TO_MAKING : Way::INTO_WORLD);
    if (!Child(CHILD_TRAVEL)) FrameCreate(Id(), 0, CHILD_TRAVEL, DlgNetCancelProc);
    EnableScreens(false);
    constexpr u32 GAME_TYPE_BACK = 1;
    switch (target.kind) {
    case Target::BY_KEY: MissionCliTravelByKey(0, target.key); return;
    case Target::TO_MAP:
        MissionCliTravel(
            {MissionCliGetGameType(target.map), target.map, target.territory, target.data, target.value});
        return;
    case Target::BACK: MissionCliTravel({GAME_TYPE_BACK, 0, target.territory, 0, ~0u}); return;
    case Target::MAKING: MissionCliRequestCharCreate(target.data != 0); return;
    case Target::NONE: return;
    }
}

void CGame::ToGuildHall(const TravelToGuildHall & travel) {
    Target target = {.kind = Target::BY_KEY};
    std::memcpy(&target.key, travel.key, sizeof target.key);
    Travel(target, ASKED);
}

void CGame::ToOwnMap() {
    if (const u32 map = MissionCliGetOwnMapId(); map < MISSIONS) Travel(Target::ToMap(map), 0);
}

void CGame::ToDistrict(const TravelToDistrict & travel) {
    if (!VERIFY(travel.map < MISSIONS)) return;
    Target target = Target::ToMap(travel.map);
    target.territory = static_cast<i32>(travel.territory);
    target.value = travel.language;
    target.data = travel.district;
    Travel(target, ASKED);
}

void CGame::OnTravelBegan(const TravelBegan & travel) {
    if (m_way == Way::TO_MAKING) return;  // it opens over this screen
    SetOut(Way::INTO_WORLD);
    PrefFlushNow();  // the next server tells of the character anew
    DnStatSetAllowed(false);
    FrameDestroyChildren(Id());
    const LdFrameParam param = {travel.map, travel.showsMapStill};
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_LOADING, LdFrameProc, &param);
    SetDownloadMode(DN_MODE_LOADING);
}

void CGame::OnTravelFailed(const TravelFailed & failed) {
    constexpr u32 TEXT_NOT_ANSWERED = 47343;
    constexpr TextId TEXT_NO_ACCESS{1260};
    if (IsLeaving()) return;  // the end of his game leads him on
    EndWay();
    if (failed.code == NET_SUCCESS) return;
    const bool isInWorld = LiveChild(CHILD_VIEW);  // then he stays where he is
    if (!isInWorld && (failed.code == NET_NO_CONNECTION || failed.code == NET_GAME_SERVER_TIMEOUT) &&
        MissionCliHasReconnect(MissionCliGetAccountKey()))
        return OfferReconnect(CHILD_CUT_OFF, TEXT_NOT_ANSWERED, true);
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
    if (!isInWorld && m_target.isRemembered &&
        (failed.code == NET_DESTINATION_UNAVAILABLE || failed.code == NET_TRAVEL_NOT_ALLOWED ||
         failed.code == NET_NO_GUILD_HALL))
        return Travel(Target::ToMap(0), 0);
    UiErrorShowTravel(Id(), CHILD_TRAVEL_ERROR, failed);
}

void CGame::CancelTravel() {
    MissionCliCancelTravel();
    EndWay();
    FrameBroadcast(TravelAborted{});
}

// --- the world ----------------------------------------------------------------------------------------

static UiPlayerCharacter RecordOf(const char16_t * name) {
    CharacterSummary known;
    GcGetCharacterByName(name, &known);
    UiPlayerCharacter player = {
        .key = known.key, .summaryBytes = known.summaryBytes, .friendStatus = PLAYS_AS_USUAL};
    StrCopy(player.name, name, ArrayLength(player.name));
    MemCopy(player.summary, known.summary, sizeof player.summary);
    return player;
}

// What is chosen from here on is not for him who played before.
void CGame::ForgetCharacter() {
    MissionCliSetCharacterName(u"");
    PrefForgetCharacter();
    CamLeaveFirstPerson();
}

// From here on he plays this character, whatever way leads him into the world.
void CGame::Become(const UiPlayerCharacter & player) {
    MissionCliSetAccountKey(m_login.account);
    if (StrCmpI(player.name, MissionCliGetCharacterName())) ForgetCharacter();
    MissionCliSetCharacterName(player.name);
    FrameBroadcast(PlayStateChanged{true, 0});
    FriendSetStatus(player.friendStatus == PLAYS_AS_USUAL ? FRIEND_ONLINE
                                                          : static_cast<FriendStatus>(player.friendStatus));
    m_summary = {};
    CharSummaryRead(player.summaryBytes, player.summary, &m_summary);
}

void CGame::Enter(const UiPlayerCharacter & player, u32 map) {
    constexpr u32 CLOSED_TYPE = 21;  // of maps that nobody enters this way
    Become(player);
    Target target = FirstTarget(map);
    if (target.kind == Target::TO_MAP &&
        (target.map >= MISSIONS || ConstMissionGet(target.map).type == CLOSED_TYPE))
        target = Target::ToMap(0);
    target.isRemembered = map >= MISSIONS;
    Travel(target, 0);
}

// With the account and the character that the program was started with.
void CGame::EnterAsStarted() {
    const StartRecord & start = UiGetStartRecord();
    SetEmail(start.email);
    Enter(RecordOf(start.character), MISSIONS);
}

// Where he was last, unless somebody says otherwise.
Target CGame::FirstTarget(u32 map) const {
    if (map < MISSIONS) return Target::ToMap(map);
    if (ParamGetFlag(PARAM_FLAG_RESET_MAP)) return Target::ToMap(0);
    if (m_summary.HasHall()) return {.key = m_summary.hall, .kind = Target::BY_KEY};
    if (!m_summary.map || m_summary.map >= MISSIONS) return Target::ToMap(0);
    Target target = Target::ToMap(m_summary.map);
    const UiDistrict district = UiGetPreferredDistrict(m_summary.map);
    if (GmTerritoryMatch(GcGetAccountTerritory(), district.territory)) {
        target.territory = district.territory;
        target.value = district.language;
    }
    return target;
}

void CGame::OnMapLoad(MapLoad & load) {
    constexpr u32 FADE_MS = 500, MUSIC_TOWN = 1;
    FrameUnsubscribe<FrameMsgTime>(Id());
    DnSetMode(DN_MODE_MAP_LOAD);
    SndStopAll(FADE_MS);
    HostRunDeferred();  // this lasts: he shall see the loading screen meanwhile
    // A newer one may be on its way just now, and the old one gone.
    load.isLoaded = FileExists(nullptr, load.file) && MapCreate(FilePath(load.file), nullptr, 0);
    if (!load.isLoaded) return;
    m_connectFlags = load.connectFlags;
    MapSetId(load.map);
    SndSetGlobalVar(SND_VAR_MAP, static_cast<i32>(load.map));
    SndSetMusic(load.kind == MISSION_MAP_OUTPOST ? MUSIC_TOWN : 0, 0);
    AvInit();
    ShowFirst(load);
}

// Loads all that is seen at first, while the loading screen is still there.
void CGame::ShowFirst(const MapLoad & load) {
    const Coord3f up = {0, 0, -1};
    Coord3f eye, target, direction;
    TArray<HGrModel> models;
    bool isCleared = false;
    u32 clearColor = 0;
    CamPreviewView(load.spawn, load.facing, &eye, &target);
    ModelSuppressAsyncLoad(true);
    MapUpdate(0, eye, target, up, &direction);
    MapRenderReflection(0, 0, nullptr);
    MapRender(0, &models, nullptr, &isCleared, &clearColor);
    GrDeviceEndSubFrame(nullptr);
    ModelSuppressAsyncLoad(false);
}

void CGame::OnPlayerThere() {
    if (LiveChild(CHILD_VIEW)) return;
    EndWay();
    for (u32 child = CHILD_ACCOUNT_CREATE; child <= CHILD_REGION; ++child) Drop(child);
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_VIEW, GmViewProc, &m_connectFlags), -1);
    if (!(m_connectFlags & CONNECT_NO_LOADING)) {
        if (LiveChild(CHILD_LOADING))
            LdFrameFadeOut(Child(CHILD_LOADING));
        else
            LogMsg(LOG_ERROR, "The player came without a loading screen (%u)", m_connectFlags);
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
    PrefSetValue(PREF_VALUE_DISTRICT_LANGUAGE_2, static_cast<u32>(territory));
    if (territory == TERRITORY_INTERNATIONAL) return;
    PrefSetValue(PREF_VALUE_DISTRICT_OWN_LANGUAGE, language);
    PrefSetValue(PREF_VALUE_DISTRICT_OWN_LANGUAGE_2, static_cast<u32>(territory));
}

void CGame::OnCinematicBegan() {
    if (m_connectFlags & CONNECT_NO_LOADING && Child(CHILD_LOADING)) LdFrameFadeOut(Child(CHILD_LOADING));
}

void CGame::OnGameLeft(const GameLeft & left) {
    constexpr u32 TEXT_LOST = 47342;
    const bool isMaking = LiveChild(CHILD_CHAR_CREATE), isMade = isMaking && m_way == Way::INTO_WORLD;
    const bool isLoading = LiveChild(CHILD_LOADING) && !LiveChild(CHILD_VIEW);  // else it is just fading away
    Drop(CHILD_VIEW);
    DistrictCountsExpire();
    LeaveWorld();
    if (isMade || MissionCliIsConnecting()) return;  // he goes on to another game
    if (left.code == NET_CONNECTION_LOST && MissionCliHasReconnect(MissionCliGetAccountKey())) {
        EndWay();
        if (!isLoading) LdShowRegion(Id(), CHILD_REGION, MissionCliGetMapId());
        return OfferReconnect(CHILD_CUT_OFF, TEXT_LOST, false);
    }
    isMaking && m_way != Way::TO_LOGIN ? EndCreation() : ReturnToPregame();
    if (left.code == NET_SUCCESS || left.code == NET_CANCELLED) return;
    const GcGameConnection reply = {left.code, left.code == NET_CONNECTION_LOST ? left.server : NetAddr{}};
    UiErrorShowEvent(Id(), CHILD_GAME_ERROR, GC_EVENT_GAME_ENDED, &reply);
}

void CGame::LeaveWorld() {
    if (MapIsCreated()) SendSummary(MISSIONS, 0);
    CpsSetDefaultPlayer(nullptr);
    GmSkillIconsTrim();
    if (MapIsCreated()) {
        AvShutdown();
        MapDestroy();
    }
    GrFontPurgeRanges();
}

void CGame::OnLeaveAsked(const LeaveRequested & leave) {
    if (LiveChild(CHILD_VIEW) || LiveChild(CHILD_CHAR_CREATE))
        SetOut(leave.toCharSelect ? Way::TO_CHARACTERS : Way::TO_LOGIN);
    else if (m_way != Way::NOWHERE)
        CancelTravel();
    if (!IsLeaving() || MissionCliIsConnecting()) return;
    MissionCliCancelTravel();  // who was just made is in no game whose end would lead him on
    ReturnToPregame();
}

// The list of characters shows him as he was last.
void CGame::SendSummary(u32 map, u32 location) {
    const u32 agent = CharCliAgentGetControlled();
    if (!agent) return;
    CpsSummary look;
    CharSummary now = m_summary;
    CpsGetSummary(nullptr, &look);
    if (!look.appearance) return;
    now.appearance = look.appearance;
    if (look.itemCount) {  // his clothes come a moment after him
        now.itemCount = std::min(look.itemCount, CpsSummary::ITEMS);
        std::copy_n(look.items, now.itemCount, now.items);
    }
    now.isCostumeShown = true;  // what he hides is not among them
    now.secondary = CharCliAgentGetProfessionSecondary(agent);
    if (const u32 level = CharCliStatGet(CHAR_STAT_LEVEL)) now.level = level;
    const bool isHere = map >= MISSIONS;
    now.map = isHere ? MissionCliGetMapId() : map;
    now.location = isHere ? CharSummary::LOCATION_NONE : location;
    now.hall = {};
    // A hall is entered by its guild's key: in that of others he is only a guest, and comes back to where he was.
    const bool isInHall = isHere && MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL;
    const bool isGuest =
        isInHall && (static_cast<u32>(MissionCliGetDistrict()) != GuildCliGetPlayerGuildId() ||
                     !GuildCliGetHallKey(&now.hall.bytes));
    if (!CharSummaryUpdate(&m_summary, now, now.map < MISSIONS && !isGuest)) return;
    CharacterSummary stored;
    u8 bytes[CHARACTER_SUMMARY_BYTES];
    if (GcGetCharacterByName(nullptr, &stored))
        GcSendCharacterSummary(stored.name, stored.key, CharSummaryWrite(m_summary, bytes), bytes);
}

// --- messages -----------------------------------------------------------------------------------------

void CGame::OfferReconnect(u32 childCode, u32 text, bool isTimed) {
    const UiReconnectParam param = {isTimed, TextEncode(TextId{text})};
    Drop(childCode);
    FrameCreate(Id(), FRAME_STYLE_POPUP, childCode, UiReconnectProc, &param);
}

constexpr TextId TEXT_TOO_LATE{47358};

void CGame::Reconnect() {
    Drop(CHILD_CUT_OFF);
    if (MissionCliReconnect()) return;
    ReturnToPregame();
    UiErrorCreateDialog(Id(), CHILD_GAME_ERROR, TextEncode(TEXT_TOO_LATE));
}

void CGame::ReconnectAfterLogin() {
    Drop(CHILD_WAS_CUT_OFF);
    Become(RecordOf(m_login.character));
    if (!MissionCliReconnect()) UiErrorCreateDialog(Id(), CHILD_GAME_ERROR, TextEncode(TEXT_TOO_LATE));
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
