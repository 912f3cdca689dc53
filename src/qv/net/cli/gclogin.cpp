// The session with the login server, and the account that it brings.
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "net/gamelib/gmchat.h"
#include "net/gamelib/gmterritory.h"
#include "qv/const/conststore.h"
#include "qv/download/dn.h"
#include "qv/net/cli/gcconn.h"
#include <algorithm>
#include <array>
#include <vector>

static struct {
    GcSession session;
    NetKey token;    // resumes the session on another connection
    bool isLeaving;  // he has logged out, but the server has not got all yet that it must keep
    bool isServerKnown;
    i32 serverTerritory;
    i32 language = -1;  // of the server's texts; -1: nobody has said
    u32 passwordChars;
} s_state;

static struct {
    char16_t name[ACCOUNT_NAME_CHARS];
    char16_t loginName[ACCOUNT_NAME_CHARS];  // another one, where the login has led to one of several games
    u32 type;
    i32 territory = TERRITORY_NONE;
    i32 currentTerritory;
    u64 accessMask;
    u64 accessMask2;
    std::vector<AccountFeature> features;
    std::vector<u8> prefs;
    std::vector<u8> wantedPrefs;           // what the server shall have,
    std::vector<u8> sentPrefs;             // and what it has, or is on its way
    std::vector<GameAccountName> choices;  // the login goes on with one of them
} s_account;

GcSession GcSessionGet() { return s_state.session; }
bool GcSessionCanResume() { return !(s_state.token == NetKey{}); }

static void EndSession() {
    const bool isExpired = s_account.name[0] && !GcSessionCanResume();
    s_state.session = isExpired ? GC_SESSION_EXPIRED : GC_SESSION_NONE;
    if (isExpired) GcFriendsChanged();
}

void GcSessionOnAsked() {
    s_state.session = GC_SESSION_ASKED;
    GcCharactersExpect();
}

void GcSessionOnConnLost() {
    EndSession();
    s_state.isServerKnown = false;
}

static void ClearAccount() {
    s_account = {};
    s_state.token = {};
    s_state.isLeaving = false;
    s_state.session = GC_SESSION_NONE;
    GcCharactersClear();
    GcFriendsChanged();
}

// --- what the account keeps of the player's choices ---

void GcSessionOnUnsaved(u32 message) {
    if (message == SavePrefsRequest::ID) s_account.sentPrefs.clear();
}

// Only what is new: the player may have chosen otherwise on another machine since.
static void SendPrefs() {
    static constexpr GcRequestKind PREFS = {GC_REQUEST_NONE, 0, nullptr, GC_SAVES};
    constexpr u32 PART = ACCOUNT_PREFS_BYTES / 4;
    if (s_account.wantedPrefs == s_account.sentPrefs) return;
    s_account.sentPrefs = s_account.wantedPrefs;
    SavePrefsRequest ask = {};
    const u8 * data = s_account.wantedPrefs.data();
    u32 bytes = static_cast<u32>(s_account.wantedPrefs.size());
    for (MsgArray<u8, PART> * part : {&ask.part0, &ask.part1, &ask.part2, &ask.part3}) {
        part->count = std::min(bytes, PART);
        MemCopy(part->items, data, part->count);
        data += part->count;
        bytes -= part->count;
    }
    GcTransact(PREFS, ask, GcResult{});
}

bool GcSendAccountPrefs(u32 bytes, const void * record) {
    if (!VERIFY(bytes <= ACCOUNT_PREFS_BYTES) || !s_account.name[0] || s_state.isLeaving) return false;
    const auto * data = static_cast<const u8 *>(record);
    s_account.wantedPrefs.assign(data, data + bytes);
    if (s_state.session != GC_SESSION_EXPIRED) SendPrefs();  // else with the next login
    return true;
}

// --- login ---

static void SetFeatures(const MsgArray<AccountFeature, 256> & features) {
    s_account.features.assign(features.begin(), features.end());
    GcForgetRenamesUsed();
}

static void TakeAccount(const LoginMsg & reply, const char16_t * typed) {
    const bool isSame = s_account.name[0] && !StrCmp(s_account.name, reply.accountName);  // maybe in the game
    StrCopy(s_account.name, reply.accountName, ArrayLength(s_account.name));
    if (!isSame)
        StrCopy(s_account.loginName, s_account.choices.empty() ? reply.accountName : typed,
                ArrayLength(s_account.loginName));
    s_account.type = reply.accountType;
    s_account.territory = std::max(static_cast<i32>(reply.territory), -1);
    if (!isSame) s_account.currentTerritory = std::max(s_account.territory, 0);
    s_account.accessMask = reply.accessMask;
    s_account.accessMask2 = reply.accessMask2;
    SetFeatures(reply.features);
    s_state.token = reply.token;
    s_state.session = GC_SESSION_STANDS;
    GcCharactersAccept(reply.character, isSame);
    GcFriendsChanged();
    GcPost(GC_EVENT_SESSION_ACTIVE, GcResult{});
    SendPrefs();
}

static std::array<u32, 3> CellsOf(const LoginMsg & reply) {  // of his card
    return {reply.matrixCell0, reply.matrixCell1, reply.matrixCell2};
}

static void FillReply(const LoginMsg & reply, LoginReply * event) {
    StrCopy(event->accountName, reply.accountName, ArrayLength(event->accountName));
    StrCopy(event->character, reply.character, ArrayLength(event->character));
    StrCopy(event->securityCharacter, reply.securityCharacter, ArrayLength(event->securityCharacter));
    event->account = reply.account;
    event->territory = s_account.territory;
    event->suspendedMinutes = reply.suspendedMinutes;
    event->suspensionKind = reply.suspensionKind;
    event->report = reply.report;
    event->eulaVersion = reply.eulaVersion;
    event->hasMatrixCard = reply.hasMatrixCard;
    std::ranges::copy(CellsOf(reply), event->matrixCells);
}

// A territory that there is not, or places that no card has.
static bool IsNonsense(const LoginMsg & reply) {
    return static_cast<i32>(reply.territory) >= TERRITORIES ||
           (reply.hasMatrixCard && std::ranges::max(CellsOf(reply)) >= MATRIX_CELLS);
}

static void ApplyLogin(const void * reply, void * event) {
    LoginMsg message = *static_cast<const LoginMsg *>(reply);
    LoginReply * login = static_cast<LoginReply *>(event);
    GcTransactionsAwaitPerson(false);
    for (char16_t * text : {message.accountName, message.character, message.securityCharacter})
        GcCleanName(text);
    if (const MsgConn * conn = GcLoginGetConn()) login->server = MsgConnGetAddr(conn);
    if (!login->result && IsNonsense(message)) {
        LogMsg(LOG_ERROR, "A login is refused: there is no such territory, or no such place on a card.");
        login->result = NET_NO_CONNECTION;
    }
    if (login->result) {
        if (login->result == NET_SESSION_EXPIRED) s_state.token = {};
        EndSession();
    } else if (s_state.isLeaving) {
        s_state.session = GC_SESSION_STANDS;
    } else {
        TakeAccount(message, login->accountName);
    }
    FillReply(message, login);
}

static void ApplyResume(const void * reply, void * event) {
    ApplyLogin(reply, event);
    if (const u32 result = static_cast<LoginReply *>(event)->result) GcTransactionsEndSession(result);
}

static LoginRequest MakeAskLogin() {
    LoginRequest ask = {};
    ask.language = static_cast<u32>(std::max(s_state.language, 0));
    ask.passwordChars = s_state.passwordChars;
    OsGetSystemInfo(&ask.machine);
    if (const CharacterSummary * current = GcCharacterFind(nullptr))  // he may be in the game
        StrCopy(ask.character, current->name, ArrayLength(ask.character));
    return ask;
}

bool GcSessionResume() {
    static constexpr GcRequestKind RESUME = {GC_REQUEST_LOGIN, 0, ApplyResume,
                                             GC_WITHOUT_SESSION | GC_LOGS_IN};
    if (!GcSessionCanResume()) return false;
    LoginRequest ask = MakeAskLogin();
    ask.token = s_state.token;
    GcTransact(RESUME, ask, LoginReply{});
    return true;
}

// What the account before must still save goes first: until then the next login waits.
static void EndFormerLogin() {
    GcTransactionsRun();
    s_account.choices.clear();
    if (s_state.isLeaving && GcTransactionsAreSaving()) return GcTransactionsKeepSaving(NET_CANCELLED);
    GcTransactionsEnd(NET_CANCELLED);
    if (s_state.session == GC_SESSION_ASKED)
        GcLoginDrop(NET_CANCELLED);  // what that login brings is not ours
    if (s_state.isLeaving) ClearAccount();
}

void GcLoginPortal(const char16_t * account, const char16_t * password, const char16_t * character,
                   const char16_t * securityCharacter) {
    static constexpr GcRequestKind LOGIN = {GC_REQUEST_LOGIN, GC_EVENT_LOGIN, ApplyLogin,
                                            GC_WITHOUT_SESSION | GC_LOGS_IN};
    const bool hasAccount = account && account[0];
    EndFormerLogin();
    LoginRequest ask = MakeAskLogin();
    LoginReply event = {};
    if (character) StrCopy(ask.character, character, ArrayLength(ask.character));
    if (securityCharacter)
        StrCopy(ask.securityCharacter, securityCharacter, ArrayLength(ask.securityCharacter));
    if (!hasAccount) {
        if (!s_state.isLeaving) ask.token = s_state.token;
        GcTransact(LOGIN, ask, event);
        return;
    }
    GcSecret credentials(account, password ? password : u"");
    StrCopy(event.accountName, account, ArrayLength(event.accountName));
    GcTransact(LOGIN, ask, event, &credentials, &LoginRequest::credentials);
}

void GcSetPasswordLength(u32 chars) { s_state.passwordChars = chars; }

// What must be saved may still be on its way, or wait for another connection: until then the session goes on, unseen.
void GcLogout() {
    GcTransactionsRun();
    if (s_state.isLeaving) return;
    GcTransactionsKeepSaving(NET_CANCELLED);
    const NetKey token = s_state.token;
    const GcSession session = s_state.session;
    ClearAccount();
    s_state.token = token;
    s_state.session = session;
    s_state.isLeaving = true;
    if (!GcTransactionsAreSaving()) GcSessionOnSaved();
}

bool GcSessionIsLeaving() { return s_state.isLeaving; }
bool GcIsSwitchingAccounts() { return s_state.isLeaving || s_state.session == GC_SESSION_ASKED; }

void GcSessionOnSaved() {
    if (!s_state.isLeaving) return;
    GcLoginSend(LogoutRequest{});
    ClearAccount();
    GcTransactionsRun();  // the next login may wait for it
}

// --- what a login may ask the player: outside of one, nobody would answer, and all requests would wait for him ---

static void OnGameAccounts(const GameAccountsMsg & message) {
    if (s_state.session != GC_SESSION_ASKED) return;
    s_account.choices.assign(message.names.begin(), message.names.end());
    for (GameAccountName & name : s_account.choices) {
        name.text[ACCOUNT_NAME_CHARS - 1] = 0;
        GcCleanName(name.text);
        if (!StrCmp(name.text, s_account.name)) return GcChooseGameAccount(name.text);  // he is playing it
    }
    std::ranges::sort(s_account.choices, [](const GameAccountName & a, const GameAccountName & b) {
        return StrCmpI(a.text, b.text) < 0;
    });
    GcTransactionsAwaitPerson(true);
    GcPost(GC_EVENT_GAME_ACCOUNTS, GcGameAccounts{message.names.count});
}

static void OnSecurityCode(const SecurityCodeNeededMsg & message) {
    if (s_state.session != GC_SESSION_ASKED) return;
    GcTransactionsAwaitPerson(true);
    GcPost(GC_EVENT_SECURITY_CODE, GcSecurityCode{message.kind});
}

bool GcGetGameAccounts(u32 index, char16_t (&name)[ACCOUNT_NAME_CHARS]) {
    const bool isThere = index < s_account.choices.size();
    StrCopy(name, isThere ? s_account.choices[index].text : u"", ArrayLength(name));
    return isThere;
}

void GcChooseGameAccount(const char16_t * name) {
    SelectGameAccountRequest ask = {};
    StrCopy(ask.name, name, ArrayLength(ask.name));
    GcTransactionsAwaitPerson(false);
    GcLoginSend(ask);
}

void GcSendSecurityCode(const char16_t * code, bool remember) {
    VerifySecurityCodeRequest ask = {.remember = remember};
    StrCopy(ask.code, code, ArrayLength(ask.code));
    GcTransactionsAwaitPerson(false);
    GcLoginSend(ask);
}

void GcSendMatrixAnswer(const char16_t * answer) {
    static constexpr GcRequestKind MATRIX = {GC_REQUEST_LOGIN, GC_EVENT_MATRIX_CARD, nullptr};
    VerifyMatrixAnswerRequest ask = {};
    StrCopy(ask.answer, answer, ArrayLength(ask.answer));
    GcTransact(MATRIX, ask, GcResult{});
}

void GcAcceptEula(u32 version) { GcLoginSend(AcceptEulaRequest{.version = version}); }

void GcSetLanguage(u32 language) {
    s_state.language = static_cast<i32>(language);
    GcLoginSend(SetLanguageRequest{.language = language});
}

// --- the server ---

static void OnTerritory(const TerritoryMsg & message) {
    s_state.isServerKnown = true;
    s_state.serverTerritory = message.territory < TERRITORIES ? static_cast<i32>(message.territory) : 0;
    if (s_state.language >= 0) GcSetLanguage(static_cast<u32>(s_state.language));
    GcPost(GC_EVENT_TERRITORY, GcTerritory{s_state.serverTerritory});
}

static void OnNews(const NewsMsg &) {
    DnRefreshContent([] {
        ChatFilterReload();
        GcPost(GC_EVENT_NEWS, GcNews{});
    });
}

i32 GcGetAuthTerritory(i32 * territory) {
    constexpr i32 CONNECTING = -1, CONNECTED = 0, FAILED = 1;
    const bool isKnown = GcLoginGetConn() && s_state.isServerKnown;
    *territory = isKnown ? s_state.serverTerritory : -1;
    return isKnown ? CONNECTED : GcLoginIsOpen() ? CONNECTING : FAILED;
}

bool GcIsLoginConnected() { return s_account.name[0] && s_state.session == GC_SESSION_STANDS; }

// --- the account's data ---

static void OnPrefs(const AccountPrefsMsg & message) {
    s_account.prefs.assign(message.record.begin(), message.record.end());
    const bool isNewer = s_account.wantedPrefs != s_account.sentPrefs || GcTransactionsAreSaving();
    if (!isNewer) s_account.wantedPrefs = s_account.sentPrefs = s_account.prefs;
}

static void OnEmailStatus(const EmailStatusMsg & message) {
    GcPost(GC_EVENT_EMAIL_STATUS, GcEmailStatus{message.status});
}

static AccountFeature * FindFeature(u32 feature) {
    const auto found = std::find_if(s_account.features.begin(), s_account.features.end(),
                                    [=](const AccountFeature & one) { return one.feature == feature; });
    return found == s_account.features.end() ? nullptr : &*found;
}

static void OnFeature(const AccountFeatureMsg & message) {
    constexpr usize MOST = 1024;
    constexpr u32 RENAMES = 89;
    if (message.feature == RENAMES) GcForgetRenamesUsed();
    if (AccountFeature * known = FindFeature(message.feature))
        known->count = message.count;
    else if (s_account.features.size() < MOST)
        s_account.features.push_back({message.feature, message.count});
    GcPost(GC_EVENT_FEATURE, GcFeature{NET_SUCCESS, message.feature, message.count});
}

static void OnAccess(const AccountAccessMsg & message) {
    s_account.accessMask = message.accessMask;
    s_account.accessMask2 = message.accessMask2;
    SetFeatures(message.features);
    GcPost(GC_EVENT_ACCESS, GcResult{NET_SUCCESS});
}

void GcGetAccountName(char16_t * name, u32 chars) { StrCopy(name, s_account.name, chars); }
void GcGetLoginName(char16_t * name, u32 chars) { StrCopy(name, s_account.loginName, chars); }
u32 GcGetAccountType() { return s_account.type; }
i32 GcGetAccountTerritory() { return s_account.territory; }
i32 GcGetTerritory() { return s_account.currentTerritory; }
void GcSetTerritory(i32 territory) {
    if (VERIFY(territory == TERRITORY_INTERNATIONAL || static_cast<u32>(territory) < TERRITORIES))
        s_account.currentTerritory = territory;
}
u64 GcGetAccessMask() { return s_account.accessMask; }
u64 GcGetAccessMask2() { return s_account.accessMask2; }

u32 GcGetCampaigns() {
    constexpr u32 FIRST_THREE = 0x7;
    const u32 first = static_cast<u32>(s_account.accessMask) & FIRST_THREE;
    const bool hasFourth = s_account.accessMask2 & STORE_EXPANSION,
               hasFifth = s_account.accessMask2 & STORE_TALES;
    return first << 1 | u32{hasFourth} << 4 | u32{hasFifth} << 5;
}

u32 GcGetMatchCampaigns() {
    constexpr u32 GOODS_SHIFT = 7,
                  ALL = 0x3E;  // of STORE_TRAVELLER_GOODS the first bit is the first campaign's
    return GcGetCampaigns() | (static_cast<u32>(s_account.accessMask2 >> GOODS_SHIFT) << 1 & ALL);
}
u32 GcGetAccountFeatureCount(u32 feature) {
    const AccountFeature * found = FindFeature(feature);
    return found ? found->count : 0;
}

void GcGetAccountPrefBlob(TArray<u8> * record) {
    record->Clear();
    record->AddArray(s_account.prefs.data(), static_cast<u32>(s_account.prefs.size()));
}

// --- account services ---

static void ApplyCreateAccount(const void * reply, void * event) {
    auto * created = static_cast<GcAccountCreated *>(event);
    if (const MsgConn * conn = GcLoginGetConn()) created->server = MsgConnGetAddr(conn);
    if (created->result) return;
    ClearAccount();
    for (char16_t * name : {s_account.name, s_account.loginName})
        StrCopy(name, created->accountName, ACCOUNT_NAME_CHARS);
    s_state.token = static_cast<const CreateAccountMsg *>(reply)->token;
    s_state.session = GC_SESSION_STANDS;
}

void GcCreateAccount(const char16_t * address, const char16_t * password) {
    static constexpr GcRequestKind CREATE = {GC_REQUEST_CREATE_ACCOUNT, GC_EVENT_ACCOUNT_CREATED,
                                             ApplyCreateAccount, GC_WITHOUT_SESSION};
    GcSecret credentials(address, password);
    GcAccountCreated event = {};
    StrCopy(event.accountName, address, ArrayLength(event.accountName));
    GcTransact(CREATE, CreateAccountRequest{.language = static_cast<u32>(std::max(s_state.language, 0))},
               event, &credentials, &CreateAccountRequest::credentials);
}

void GcSetAccountAddress(const GcAddress & address) {
    static constexpr GcRequestKind ADDRESS = {GC_REQUEST_NONE, GC_EVENT_ADDRESS_SET, nullptr, GC_SAVES};
    SetAccountAddressRequest ask = {};
    StrCopy(ask.firstName, address.firstName, ArrayLength(ask.firstName));
    StrCopy(ask.lastName, address.lastName, ArrayLength(ask.lastName));
    StrCopy(ask.line1, address.line1, ArrayLength(ask.line1));
    StrCopy(ask.line2, address.line2, ArrayLength(ask.line2));
    StrCopy(ask.postalCode, address.postalCode, ArrayLength(ask.postalCode));
    StrCopy(ask.city, address.city, ArrayLength(ask.city));
    StrCopy(ask.country, address.country, ArrayLength(ask.country));
    GcTransact(ADDRESS, ask, GcResult{});
}

static void ApplyChangeEmail(const void *, void * event) {
    const auto * changed = static_cast<const GcEmailChanged *>(event);
    if (changed->result) return;
    for (char16_t * name : {s_account.name, s_account.loginName})
        StrCopy(name, changed->newAddress, ACCOUNT_NAME_CHARS);
}

void GcChangeEmail(const char16_t * address, const char16_t * password) {
    static constexpr GcRequestKind CHANGE = {GC_REQUEST_CHANGE_EMAIL, GC_EVENT_EMAIL_CHANGED,
                                             ApplyChangeEmail};
    GcSecret secret(password);
    ChangeEmailRequest ask = {};
    GcEmailChanged event = {};
    StrCopy(ask.address, address, ArrayLength(ask.address));
    StrCopy(event.newAddress, address, ArrayLength(event.newAddress));
    StrCopy(event.oldAddress, s_account.name, ArrayLength(event.oldAddress));
    GcTransact(CHANGE, ask, event, &secret, &ChangeEmailRequest::password);
}

void GcResendValidationMail() {
    static constexpr GcRequestKind MAIL = {GC_REQUEST_MAIL, GC_EVENT_MAIL_SENT, nullptr};
    GcTransact(MAIL, ValidationMailRequest{}, GcResult{});
}

void GcRequestPasswordReset(const char16_t * address) {
    static constexpr GcRequestKind RESET = {GC_REQUEST_MAIL, GC_EVENT_PASSWORD_RESET, nullptr,
                                            GC_WITHOUT_SESSION};
    PasswordResetRequest ask = {};
    GcPasswordReset event = {};
    StrCopy(ask.address, address, ArrayLength(ask.address));
    StrCopy(event.address, address, ArrayLength(event.address));
    GcTransact(RESET, ask, event);
}

// --- messages ---

void GcSessionRegister() {
    static constexpr MsgDef SENT[] = {
        MsgSent<LoginRequest>(),
        MsgSent<LogoutRequest>(),
        MsgSent<SetLanguageRequest>(),
        MsgSent<AcceptEulaRequest>(),
        MsgSent<VerifySecurityCodeRequest>(),
        MsgSent<SelectGameAccountRequest>(),
        MsgSent<VerifyMatrixAnswerRequest>(),
        MsgSent<CreateAccountRequest>(),
        MsgSent<SetAccountAddressRequest>(),
        MsgSent<ChangeEmailRequest>(),
        MsgSent<ValidationMailRequest>(),
        MsgSent<PasswordResetRequest>(),
        MsgSent<SavePrefsRequest>(),
    };
    static constexpr MsgDef RECEIVED[] = {
        MsgReceived<GcOnReply<LoginMsg>>(),
        MsgReceived<GcOnReply<CreateAccountMsg>>(),
        MsgReceived<GcOnReply<ResultMsg<VerifyMatrixAnswerRequest::ID>>>(),
        MsgReceived<GcOnReply<ResultMsg<SetAccountAddressRequest::ID>>>(),
        MsgReceived<GcOnReply<ResultMsg<ChangeEmailRequest::ID>>>(),
        MsgReceived<GcOnReply<ResultMsg<ValidationMailRequest::ID>>>(),
        MsgReceived<GcOnReply<ResultMsg<PasswordResetRequest::ID>>>(),
        MsgReceived<GcOnReply<ResultMsg<SavePrefsRequest::ID>>>(),
        MsgReceived<OnGameAccounts>(),
        MsgReceived<OnSecurityCode>(),
        MsgReceived<OnTerritory>(),
        MsgReceived<OnNews>(),
        MsgReceived<OnPrefs>(),
        MsgReceived<OnEmailStatus>(),
        MsgReceived<OnFeature>(),
        MsgReceived<OnAccess>(),
    };
    MsgChannelRegister(MSG_PROTOCOL_LOGIN, 0, SENT, ArrayLength(SENT), RECEIVED, ArrayLength(RECEIVED));
}
