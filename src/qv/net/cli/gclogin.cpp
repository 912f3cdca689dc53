// The session with the login server, and the data of the account.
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

// Connection side of the login. ClearAccount resets session, token and isLoggingOut but leaves the
// other fields, so the language and what is known of the server outlast a log-out.
static struct {
    GcSession session;
    NetKey token;       // resumes the session on a new connection
    bool isLoggingOut;  // logged out, but data is still being saved
    bool isServerKnown;
    i32 serverTerritory;
    i32 language = -1;  // language of the server's texts; -1: not set
    u32 passwordChars;
} s_state;

// Data of the account that is logged in. A non-empty name is the test for having an account at
// all, here and in EndSession, GcSendAccountPrefs and GcIsLoginConnected.
static struct {
    char16_t name[ACCOUNT_NAME_CHARS];
    // Differs from `name` if the player selected one of several game accounts.
    char16_t loginName[ACCOUNT_NAME_CHARS];
    u32 type;
    i32 territory = TERRITORY_NONE;
    // Starts as the account's own territory and can then be changed with GcSetTerritory. A new
    // login to the same account keeps the changed value.
    i32 currentTerritory;
    u64 accessMask;
    u64 accessMask2;
    std::vector<AccountFeature> features;
    // The record as the server sent it last. GcSendAccountPrefs does not touch it, so
    // GcGetAccountPrefBlob does not return changes made since.
    std::vector<u8> prefs;
    std::vector<u8> prefsToSave;                // the record to save
    std::vector<u8> savedPrefs;                 // the record that was saved or sent last
    std::vector<GameAccountName> gameAccounts;  // game accounts to select from during the login
} s_account;

GcSession GcSessionGet() { return s_state.session; }
bool GcSessionCanResume() { return !(s_state.token == NetKey{}); }

// The token decides between the two outcomes. An account whose token is gone has expired and needs
// a new login; with a token left the session is merely gone, and GcSessionResume can bring it
// back. Callers that want to report an expiry must therefore clear the token first.
static void EndSession() {
    const bool isExpired = s_account.name[0] && !GcSessionCanResume();
    s_state.session = isExpired ? GC_SESSION_EXPIRED : GC_SESSION_NONE;
    if (isExpired) GcPostFriendsAvailable();
}

void GcSessionOnLoginSent() {
    s_state.session = GC_SESSION_PENDING;
    GcCharactersOnLoginSent();
}

void GcSessionOnConnLost() {
    EndSession();
    // The next connection may lead to another server, so its territory counts as unknown until
    // OnTerritory runs again.
    s_state.isServerKnown = false;
}

// Drops the preferences too, including a record that was not sent yet, and the token. GcLogout
// puts token and session back afterwards because saving still needs them.
static void ClearAccount() {
    s_account = {};
    s_state.token = {};
    s_state.isLoggingOut = false;
    s_state.session = GC_SESSION_NONE;
    GcCharactersClear();
    GcPostFriendsAvailable();
}

// --- preferences ---

void GcSessionOnUnsaved(u32 message) {
    // SendPrefs notes the record as saved before the server has answered. If that request is lost,
    // clearing the note makes the next SendPrefs see a difference and send the record again.
    if (message == SavePrefsRequest::ID) s_account.savedPrefs.clear();
}

static void SendPrefs() {
    static constexpr GcRequestKind SAVE_PREFS_REQUEST = {
        .request = GC_REQUEST_NONE, .event = 0, .apply = nullptr, .flags = GC_SAVES_DATA};
    // The four parts hold a full record only if ACCOUNT_PREFS_BYTES is a multiple of 4.
    // GcSendAccountPrefs rejects longer records, so nothing is left over after the last part.
    constexpr u32 PART_BYTES = ACCOUNT_PREFS_BYTES / 4;
    // Sends only changes: the player may have changed the preferences on another machine meanwhile.
    if (s_account.prefsToSave == s_account.savedPrefs) return;
    // Set before the answer arrives, so that a second call with the same record does not send it
    // twice.
    s_account.savedPrefs = s_account.prefsToSave;
    SavePrefsRequest request = {};
    const u8 * data = s_account.prefsToSave.data();
    u32 bytes = static_cast<u32>(s_account.prefsToSave.size());
    // Fills the parts in order; the rest are empty. If a part held 1000 bytes, a record of 2500
    // bytes would be split into 1000, 1000, 500 and 0.
    for (MsgArray<u8, PART_BYTES> * part : {&request.part0, &request.part1, &request.part2, &request.part3}) {
        part->count = std::min(bytes, PART_BYTES);
        MemCopy(part->items, data, part->count);
        data += part->count;
        bytes -= part->count;
    }
    GcQueueRequest(SAVE_PREFS_REQUEST, request, GcResult{});
}

// Returns whether the record was accepted, not whether it reached the server. A record is refused
// if it is too long, if there is no account, or during a log-out, when the account it belongs to
// is already cleared.
bool GcSendAccountPrefs(u32 bytes, const void * record) {
    if (!VERIFY(bytes <= ACCOUNT_PREFS_BYTES) || !s_account.name[0] || s_state.isLoggingOut) return false;
    const auto * data = static_cast<const u8 *>(record);
    s_account.prefsToSave.assign(data, data + bytes);
    if (s_state.session != GC_SESSION_EXPIRED) SendPrefs();  // otherwise sent after the next login
    return true;
}

// --- login ---

static void SetFeatures(const MsgArray<AccountFeature, 256> & features) {
    // The list replaces the old one as a whole, so a feature that is missing from it has a count
    // of 0 from now on.
    s_account.features.assign(features.begin(), features.end());
    GcResetRenamesUsed();
}

// Takes over a successful login, which can be a new account or the same one on a new connection.
// For the same account, what the player chose locally stays: the login name and the current
// territory. typedName is the name given to GcLoginPortal; a resume has none.
static void ApplyAccount(const LoginMsg & reply, const char16_t * typedName) {
    // The player may be in the game.
    const bool isSameAccount = s_account.name[0] && !StrCmp(s_account.name, reply.accountName);
    // Must come after the comparison above, which needs the old name.
    StrCopy(s_account.name, reply.accountName, ArrayLength(s_account.name));
    // A list of game accounts means that the server offered a choice, so the reply names the
    // chosen game account and only typedName still holds what the player entered. Without a list
    // both names are the same.
    if (!isSameAccount)
        StrCopy(s_account.loginName, s_account.gameAccounts.empty() ? reply.accountName : typedName,
                ArrayLength(s_account.loginName));
    s_account.type = reply.accountType;
    // All negative values become -1, which stands for no territory: -5 gives -1, while 3 stays 3.
    // Values that are too high were already rejected by IsInvalidReply.
    s_account.territory = std::max(static_cast<i32>(reply.territory), -1);
    // The current territory has to be a usable one, so an account without a territory starts with
    // 0 instead of -1.
    if (!isSameAccount) s_account.currentTerritory = std::max(s_account.territory, 0);
    s_account.accessMask = reply.accessMask;
    s_account.accessMask2 = reply.accessMask2;
    SetFeatures(reply.features);
    s_state.token = reply.token;
    // Set before the events below are posted, so that their receivers already find an active
    // session.
    s_state.session = GC_SESSION_ACTIVE;
    GcCharactersOnLoggedIn(reply.character, isSameAccount);
    GcPostFriendsAvailable();
    GcPost(GC_EVENT_SESSION_ACTIVE, GcResult{});
    // Sends a record that GcSendAccountPrefs held back while the session was expired. Without a
    // change this does nothing.
    SendPrefs();
}

static std::array<u32, 3> GetMatrixCells(const LoginMsg & reply) {
    return {reply.matrixCell0, reply.matrixCell1, reply.matrixCell2};
}

// Runs last in ApplyLoginReply, for failures too. It overwrites event->accountName, which until
// then holds the typed name that ApplyAccount needs, and it takes the territory from s_account,
// where ApplyAccount has already limited it.
static void FillLoginReply(const LoginMsg & reply, LoginReply * event) {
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
    std::ranges::copy(GetMatrixCells(reply), event->matrixCells);
}

// Unknown territory, or cells outside of the card.
static bool IsInvalidReply(const LoginMsg & reply) {
    // Compared as a signed number: negative values pass here, and ApplyAccount turns them into -1.
    // The cells count only if there is a matrix card; the highest of the three is enough to check
    // them all.
    return static_cast<i32>(reply.territory) >= TERRITORIES ||
           (reply.hasMatrixCard && std::ranges::max(GetMatrixCells(reply)) >= MATRIX_CELLS);
}

// Handles the reply to a login by the player and, through ApplyResumeReply, to a resume.
// loginReply->result is read before anything here sets it, so it must be filled in by the caller.
static void ApplyLoginReply(const void * reply, void * event) {
    // A copy, because the names are cleaned in place and the reply itself is const.
    LoginMsg message = *static_cast<const LoginMsg *>(reply);
    LoginReply * loginReply = static_cast<LoginReply *>(event);
    // The server has decided, so a question to the player that is still open no longer matters.
    GcTransactionsSetAwaitingPlayer(false);
    for (char16_t * text : {message.accountName, message.character, message.securityCharacter})
        GcCleanName(text);
    if (const MsgConn * conn = GcLoginGetConn()) loginReply->server = MsgConnGetAddr(conn);
    if (!loginReply->result && IsInvalidReply(message)) {
        LogMsg(LOG_ERROR, "Invalid reply to a login: unknown territory or matrix card cell");
        // Turns the reply into an ordinary failure, so that the branch below ends the session and
        // none of its values reach s_account.
        loginReply->result = NET_NO_CONNECTION;
    }
    if (loginReply->result) {
        // Must precede EndSession, which reports an expired session only if the token is gone.
        // Other failures keep the token, so that the session can be resumed later.
        if (loginReply->result == NET_SESSION_EXPIRED) s_state.token = {};
        EndSession();
    } else if (s_state.isLoggingOut) {
        // GcLogout has already cleared the account, and ApplyAccount would bring it back. The
        // session is needed only to save the remaining data, so its state is all that changes.
        s_state.session = GC_SESSION_ACTIVE;
    } else {
        ApplyAccount(message, loginReply->accountName);
    }
    FillLoginReply(message, loginReply);
}

static void ApplyResumeReply(const void * reply, void * event) {
    ApplyLoginReply(reply, event);
    // Read after ApplyLoginReply, which can itself turn a success into a failure. Requests that
    // wait for the session would otherwise wait for one that does not come back, so they end with
    // the same result.
    if (const u32 result = static_cast<LoginReply *>(event)->result)
        GcTransactionsFinishSessionRequests(result);
}

// The part that a resume and a login by the player have in common. The caller adds the token or
// the credentials.
static LoginRequest MakeLoginRequest() {
    LoginRequest request = {};
    // A language that is not set (-1) is sent as 0.
    request.language = static_cast<u32>(std::max(s_state.language, 0));
    request.passwordChars = s_state.passwordChars;
    OsGetSystemInfo(&request.machine);
    if (const CharacterSummary * current = GcCharacterFind(nullptr))  // the player may be in the game
        StrCopy(request.character, current->name, ArrayLength(request.character));
    return request;
}

// Returns false if there is no token. True means only that the request is queued; the outcome
// arrives in ApplyResumeReply. The kind has event 0 and the reply starts without a typed name, as
// the player did not ask for this login.
bool GcSessionResume() {
    static constexpr GcRequestKind RESUME_REQUEST = {.request = GC_REQUEST_LOGIN,
                                                     .event = 0,
                                                     .apply = ApplyResumeReply,
                                                     .flags = GC_WITHOUT_SESSION | GC_LOGS_IN};
    if (!GcSessionCanResume()) return false;
    LoginRequest request = MakeLoginRequest();
    request.token = s_state.token;
    GcQueueRequest(RESUME_REQUEST, request, LoginReply{});
    return true;
}

// Makes room for a new login. If a log-out is still saving data, only the other requests are
// cancelled and the log-out goes on. Otherwise everything is cancelled, and a log-out that has
// nothing left to save ends here.
static void EndPreviousLogin() {
    GcTransactionsRun();
    // A list left from an earlier login would make ApplyAccount believe that the player selected a
    // game account this time too.
    s_account.gameAccounts.clear();
    // Data of the previous account is saved first: the next login waits for that.
    if (s_state.isLoggingOut && GcTransactionsAreSaving())
        return GcTransactionsFinishAllButSaving(NET_CANCELLED);
    GcTransactionsFinishAll(NET_CANCELLED);
    if (s_state.session == GC_SESSION_PENDING)
        GcLoginDropConnection(NET_CANCELLED);  // otherwise its reply would log in the previous account
    if (s_state.isLoggingOut) ClearAccount();
}

// Logs in with an account name and password or, without an account name, with the token of the
// current session. Both ways queue the same request and end in ApplyLoginReply with
// GC_EVENT_LOGIN.
void GcLoginPortal(const char16_t * account, const char16_t * password, const char16_t * character,
                   const char16_t * securityCharacter) {
    static constexpr GcRequestKind LOGIN_REQUEST = {GC_REQUEST_LOGIN, GC_EVENT_LOGIN, ApplyLoginReply,
                                                    GC_WITHOUT_SESSION | GC_LOGS_IN};
    const bool hasAccount = account && account[0];
    // Comes before the request is built, because it can clear the account, the token and
    // isLoggingOut, which are all read below.
    EndPreviousLogin();
    LoginRequest request = MakeLoginRequest();
    LoginReply event = {};
    // Replaces the current character that MakeLoginRequest filled in.
    if (character) StrCopy(request.character, character, ArrayLength(request.character));
    if (securityCharacter)
        StrCopy(request.securityCharacter, securityCharacter, ArrayLength(request.securityCharacter));
    if (!hasAccount) {
        // During a log-out the token still belongs to the account that is being left, so the new
        // login must not use it.
        if (!s_state.isLoggingOut) request.token = s_state.token;
        GcQueueRequest(LOGIN_REQUEST, request, event);
        return;
    }
    GcSecret credentials(account, password ? password : u"");
    // The event carries the typed name to ApplyAccount, which may need it as the login name.
    StrCopy(event.accountName, account, ArrayLength(event.accountName));
    // The credentials stay out of the request built here and are passed separately, together with
    // the member they are meant for.
    GcQueueRequest(LOGIN_REQUEST, request, event, &credentials, &LoginRequest::credentials);
}

void GcSetPasswordLength(u32 chars) { s_state.passwordChars = chars; }

// Data may still be unsaved, or wait for a new connection: until then the session continues in the background.
void GcLogout() {
    GcTransactionsRun();
    if (s_state.isLoggingOut) return;
    // Requests that save data are left alone; they are the reason why the log-out may take longer
    // than this call.
    GcTransactionsFinishAllButSaving(NET_CANCELLED);
    // ClearAccount resets both values, but the requests that are still saving need the session,
    // and need the token if they must wait for a new connection. So they are kept here and put
    // back afterwards.
    const NetKey token = s_state.token;
    const GcSession session = s_state.session;
    ClearAccount();
    s_state.token = token;
    s_state.session = session;
    // Set after ClearAccount, which would reset it. From here on the account looks logged out to
    // the player while the session goes on.
    s_state.isLoggingOut = true;
    if (!GcTransactionsAreSaving()) GcSessionOnSaved();
}

bool GcSessionIsLoggingOut() { return s_state.isLoggingOut; }
bool GcIsSwitchingAccounts() { return s_state.isLoggingOut || s_state.session == GC_SESSION_PENDING; }

// Second half of GcLogout, called from there if nothing has to be saved. Does nothing unless a
// log-out is in progress.
void GcSessionOnSaved() {
    if (!s_state.isLoggingOut) return;
    GcLoginSend(LogoutRequest{});
    // Also resets isLoggingOut, so that GcTransactionsRun below finds the log-out finished.
    ClearAccount();
    GcTransactionsRun();  // the next login may have waited for the log-out
}

// --- questions to the player during a login. Ignored at other times: no window would answer them, and all requests
// would wait. ---

static void OnGameAccounts(const GameAccountsMsg & message) {
    if (s_state.session != GC_SESSION_PENDING) return;
    s_account.gameAccounts.assign(message.names.begin(), message.names.end());
    for (GameAccountName & name : s_account.gameAccounts) {
        // The name comes from the server and may fill the whole array. It needs an end before the
        // calls below read it as a string.
        name.text[ACCOUNT_NAME_CHARS - 1] = 0;
        GcCleanName(name.text);
        // Already in use: reconnecting.
        if (!StrCmp(name.text, s_account.name)) return GcChooseGameAccount(name.text);
    }
    // Sorted without regard to case, and before the event is posted, because the indexes of
    // GcGetGameAccounts refer to this order.
    std::ranges::sort(s_account.gameAccounts, [](const GameAccountName & a, const GameAccountName & b) {
        return StrCmpI(a.text, b.text) < 0;
    });
    // Stays set until GcChooseGameAccount answers or a reply to the login arrives.
    GcTransactionsSetAwaitingPlayer(true);
    GcPost(GC_EVENT_GAME_ACCOUNTS, GcGameAccounts{message.names.count});
}

static void OnSecurityCode(const SecurityCodeNeededMsg & message) {
    if (s_state.session != GC_SESSION_PENDING) return;
    GcTransactionsSetAwaitingPlayer(true);
    GcPost(GC_EVENT_SECURITY_CODE, GcSecurityCode{message.kind});
}

// Callers can count index up from 0 until this returns false; name is written in either case.
bool GcGetGameAccounts(u32 index, char16_t (&name)[ACCOUNT_NAME_CHARS]) {
    const bool exists = index < s_account.gameAccounts.size();
    StrCopy(name, exists ? s_account.gameAccounts[index].text : u"", ArrayLength(name));
    return exists;
}

// Answers GC_EVENT_GAME_ACCOUNTS, or is called by OnGameAccounts itself on a reconnect. It is sent
// directly instead of being queued, because it belongs to a login that is still waiting for its
// own reply.
void GcChooseGameAccount(const char16_t * name) {
    SelectGameAccountRequest request = {};
    StrCopy(request.name, name, ArrayLength(request.name));
    GcTransactionsSetAwaitingPlayer(false);
    GcLoginSend(request);
}

void GcSendSecurityCode(const char16_t * code, bool remember) {
    VerifySecurityCodeRequest request = {.remember = remember};
    StrCopy(request.code, code, ArrayLength(request.code));
    GcTransactionsSetAwaitingPlayer(false);
    GcLoginSend(request);
}

// Unlike the two answers above this is a queued request with its own result, posted as
// GC_EVENT_MATRIX_CARD. The cells to ask for arrive with the reply to the login, so by then that
// request is over.
void GcSendMatrixAnswer(const char16_t * answer) {
    static constexpr GcRequestKind MATRIX_REQUEST = {GC_REQUEST_LOGIN, GC_EVENT_MATRIX_CARD, nullptr};
    VerifyMatrixAnswerRequest request = {};
    StrCopy(request.answer, answer, ArrayLength(request.answer));
    GcQueueRequest(MATRIX_REQUEST, request, GcResult{});
}

void GcAcceptEula(u32 version) { GcLoginSend(AcceptEulaRequest{.version = version}); }

void GcSetLanguage(u32 language) {
    // Remembered so that OnTerritory can repeat it on a new connection and login requests can
    // include it.
    s_state.language = static_cast<i32>(language);
    GcLoginSend(SetLanguageRequest{.language = language});
}

// --- the server ---

static void OnTerritory(const TerritoryMsg & message) {
    s_state.isServerKnown = true;
    // A territory that this client does not know becomes 0, so that the stored value remains a
    // valid index.
    s_state.serverTerritory = message.territory < TERRITORIES ? static_cast<i32>(message.territory) : 0;
    // A new connection has not been told the language yet.
    if (s_state.language >= 0) GcSetLanguage(static_cast<u32>(s_state.language));
    GcPost(GC_EVENT_TERRITORY, GcTerritory{s_state.serverTerritory});
}

static void OnNews(const NewsMsg &) {
    DnRefreshContent([] {
        // The chat filter is reloaded first, so that receivers of the event already find the new
        // one.
        ChatFilterReload();
        GcPost(GC_EVENT_NEWS, GcNews{});
    });
}

i32 GcGetAuthTerritory(i32 * territory) {
    constexpr i32 CONNECTING = -1, CONNECTED = 0, FAILED = 1;
    // Both are needed: a connection alone does not tell the territory, and the flag alone does not
    // prove that the connection still exists.
    const bool isKnown = GcLoginGetConn() && s_state.isServerKnown;
    *territory = isKnown ? s_state.serverTerritory : -1;
    return isKnown ? CONNECTED : GcLoginIsOpen() ? CONNECTING : FAILED;
}

// The name matters during a log-out: the session may still be active in the background, but the
// account is already cleared.
bool GcIsLoginConnected() { return s_account.name[0] && s_state.session == GC_SESSION_ACTIVE; }

// --- the account's data ---

static void OnPrefs(const AccountPrefsMsg & message) {
    s_account.prefs.assign(message.record.begin(), message.record.end());
    // Local changes win over the server's record. A request in progress has to be checked
    // separately, because SendPrefs makes both records equal as soon as it sends.
    const bool hasUnsavedPrefs = s_account.prefsToSave != s_account.savedPrefs || GcTransactionsAreSaving();
    // With all three records equal, SendPrefs has nothing to send until the player changes
    // something.
    if (!hasUnsavedPrefs) s_account.prefsToSave = s_account.savedPrefs = s_account.prefs;
}

static void OnEmailStatus(const EmailStatusMsg & message) {
    GcPost(GC_EVENT_EMAIL_STATUS, GcEmailStatus{message.status});
}

// The pointer leads into the vector, so it is valid only until the list changes.
static AccountFeature * FindFeature(u32 feature) {
    const auto found = std::find_if(s_account.features.begin(), s_account.features.end(),
                                    [=](const AccountFeature & entry) { return entry.feature == feature; });
    return found == s_account.features.end() ? nullptr : &*found;
}

static void OnFeature(const AccountFeatureMsg & message) {
    // Limits how far single messages can make the list grow. Features that are already in it are
    // still updated.
    constexpr usize MAX_FEATURES = 1024;
    constexpr u32 FEATURE_RENAMES = 89;
    if (message.feature == FEATURE_RENAMES) GcResetRenamesUsed();
    if (AccountFeature * existing = FindFeature(message.feature))
        existing->count = message.count;
    else if (s_account.features.size() < MAX_FEATURES)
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
    // The cast makes negative numbers large, so one comparison checks both ends: -5 becomes
    // 4294967291 and fails. TERRITORY_INTERNATIONAL is allowed by its own test.
    if (VERIFY(territory == TERRITORY_INTERNATIONAL || static_cast<u32>(territory) < TERRITORIES))
        s_account.currentTerritory = territory;
}
u64 GcGetAccessMask() { return s_account.accessMask; }
u64 GcGetAccessMask2() { return s_account.accessMask2; }

// Bit n stands for campaign n, and bit 0 is unused. With the lowest bits of accessMask at 101 and
// STORE_EXPANSION set, the result is 5 << 1 | 1 << 4 = 0x1A: campaigns 1, 3 and 4.
u32 GcGetCampaignMask() {
    constexpr u32 FIRST_THREE_MASK = 0x7, FIRST_BIT = 1, FOURTH_BIT = 4, FIFTH_BIT = 5;
    const u32 firstThree = static_cast<u32>(s_account.accessMask) & FIRST_THREE_MASK;
    // As bool each is 0 or 1, wherever its bit lies in accessMask2.
    const bool hasFourth = s_account.accessMask2 & STORE_EXPANSION,
               hasFifth = s_account.accessMask2 & STORE_TALES;
    return firstThree << FIRST_BIT | u32{hasFourth} << FOURTH_BIT | u32{hasFifth} << FIFTH_BIT;
}

u32 GcGetMatchCampaignMask() {
    // Bits 7 to 11 of accessMask2 become campaigns 1 to 5. For 0x180, shifting down by 7 gives 3
    // and shifting up by 1 gives 6: campaigns 1 and 2. The mask drops the higher bits, which mean
    // something else.
    constexpr u32 GOODS_SHIFT = 7,
                  ALL_CAMPAIGNS = 0x3E;  // first bit of STORE_TRAVELLER_GOODS: first campaign
    return GcGetCampaignMask() |
           (static_cast<u32>(s_account.accessMask2 >> GOODS_SHIFT) << 1 & ALL_CAMPAIGNS);
}
u32 GcGetAccountFeatureCount(u32 feature) {
    const AccountFeature * entry = FindFeature(feature);
    return entry ? entry->count : 0;
}

void GcGetAccountPrefBlob(TArray<u8> * record) {
    record->Clear();
    record->AddArray(s_account.prefs.data(), static_cast<u32>(s_account.prefs.size()));
}

// --- account services ---

static void ApplyCreateAccountReply(const void * reply, void * event) {
    auto * accountCreated = static_cast<GcAccountCreated *>(event);
    if (const MsgConn * conn = GcLoginGetConn()) accountCreated->server = MsgConnGetAddr(conn);
    if (accountCreated->result) return;
    // Only after a success: a failed attempt leaves the current account as it was. It must come
    // before the new names and token are stored, as it would erase them.
    ClearAccount();
    for (char16_t * name : {s_account.name, s_account.loginName})
        StrCopy(name, accountCreated->accountName, ACCOUNT_NAME_CHARS);
    s_state.token = static_cast<const CreateAccountMsg *>(reply)->token;
    s_state.session = GC_SESSION_ACTIVE;
}

void GcCreateAccount(const char16_t * address, const char16_t * password) {
    static constexpr GcRequestKind CREATE_REQUEST = {GC_REQUEST_CREATE_ACCOUNT, GC_EVENT_ACCOUNT_CREATED,
                                                     ApplyCreateAccountReply, GC_WITHOUT_SESSION};
    GcSecret credentials(address, password);
    GcAccountCreated event = {};
    // The event brings the address to ApplyCreateAccountReply, which uses it as the name of the
    // new account.
    StrCopy(event.accountName, address, ArrayLength(event.accountName));
    GcQueueRequest(CREATE_REQUEST,
                   CreateAccountRequest{.language = static_cast<u32>(std::max(s_state.language, 0))}, event,
                   &credentials, &CreateAccountRequest::credentials);
}

void GcSetAccountAddress(const GcAddress & address) {
    static constexpr GcRequestKind SET_ADDRESS_REQUEST = {GC_REQUEST_NONE, GC_EVENT_ADDRESS_SET, nullptr,
                                                          GC_SAVES_DATA};
    SetAccountAddressRequest request = {};
    StrCopy(request.firstName, address.firstName, ArrayLength(request.firstName));
    StrCopy(request.lastName, address.lastName, ArrayLength(request.lastName));
    StrCopy(request.line1, address.line1, ArrayLength(request.line1));
    StrCopy(request.line2, address.line2, ArrayLength(request.line2));
    StrCopy(request.postalCode, address.postalCode, ArrayLength(request.postalCode));
    StrCopy(request.city, address.city, ArrayLength(request.city));
    StrCopy(request.country, address.country, ArrayLength(request.country));
    GcQueueRequest(SET_ADDRESS_REQUEST, request, GcResult{});
}

// The address is also the account name, so after a success both names change. After a failure they
// stay.
static void ApplyChangeEmailReply(const void *, void * event) {
    const auto * emailChanged = static_cast<const GcEmailChanged *>(event);
    if (emailChanged->result) return;
    for (char16_t * name : {s_account.name, s_account.loginName})
        StrCopy(name, emailChanged->newAddress, ACCOUNT_NAME_CHARS);
}

void GcChangeEmail(const char16_t * address, const char16_t * password) {
    static constexpr GcRequestKind CHANGE_EMAIL_REQUEST = {GC_REQUEST_CHANGE_EMAIL, GC_EVENT_EMAIL_CHANGED,
                                                           ApplyChangeEmailReply};
    GcSecret secret(password);
    ChangeEmailRequest request = {};
    GcEmailChanged event = {};
    StrCopy(request.address, address, ArrayLength(request.address));
    StrCopy(event.newAddress, address, ArrayLength(event.newAddress));
    // Taken now, because ApplyChangeEmailReply overwrites the account name before the event is
    // complete.
    StrCopy(event.oldAddress, s_account.name, ArrayLength(event.oldAddress));
    GcQueueRequest(CHANGE_EMAIL_REQUEST, request, event, &secret, &ChangeEmailRequest::password);
}

void GcResendValidationMail() {
    static constexpr GcRequestKind MAIL_REQUEST = {GC_REQUEST_MAIL, GC_EVENT_MAIL_SENT, nullptr};
    GcQueueRequest(MAIL_REQUEST, ValidationMailRequest{}, GcResult{});
}

void GcRequestPasswordReset(const char16_t * address) {
    static constexpr GcRequestKind RESET_REQUEST = {GC_REQUEST_MAIL, GC_EVENT_PASSWORD_RESET, nullptr,
                                                    GC_WITHOUT_SESSION};
    PasswordResetRequest request = {};
    GcPasswordReset event = {};
    StrCopy(request.address, address, ArrayLength(request.address));
    StrCopy(event.address, address, ArrayLength(event.address));
    GcQueueRequest(RESET_REQUEST, request, event);
}

// --- messages ---

void GcSessionRegisterMessages() {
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
    // Each request that is queued needs its reply here, wrapped in GcOnReply; ResultMsg serves
    // those that get only a result. What GcLoginSend sends has no such entry. The plain handlers
    // at the end take messages that the server sends by itself.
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
    MsgChannelRegister(MSG_PROTOCOL_LOGIN, MSG_DEFAULT_OWNER, SENT, ArrayLength(SENT), RECEIVED,
                       ArrayLength(RECEIVED));
}
