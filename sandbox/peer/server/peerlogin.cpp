// Logins, sessions and accounts.
#include "sandbox/peer/server/peerlogin.h"
#include "base/rtl/str.h"
#include "net/gamelib/gmmail.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/server/peer.h"
#include <openssl/crypto.h>

static constexpr u32 MATRIX_CELLS[3] = {12, 40, 7};

static std::u16string Utf8ToUtf16(const std::string & text) {
    std::u16string wide(text.size() + 1, 0);
    wide.resize(StrFromUtf8(wide.data(), text.c_str(), static_cast<u32>(wide.size())));
    return wide;
}

static std::string Utf16ToUtf8(const char16_t * text) {
    std::string narrow(StrUtf8Bytes(text), 0);
    narrow.resize(StrToUtf8(narrow.data(), text, static_cast<u32>(narrow.size())));
    return narrow;
}

struct Credentials {
    std::string name, password;
    bool hasColon = false;

    Credentials(const LoginSession & session, const MsgArray<u8, SEALED_BYTES> & sealed) {
        std::vector<u8> data;
        if (!session.peer.ServerKey().Decrypt(session.client.wire.SessionId(), sealed.items, sealed.count,
                                              &data))
            return;
        const auto colon = std::find(data.begin(), data.end(), ':');
        name.assign(data.begin(), colon);
        hasColon = colon != data.end();
        if (hasColon) password.assign(colon + 1, data.end());
        OPENSSL_cleanse(data.data(), data.size());
    }
    ~Credentials() { OPENSSL_cleanse(password.data(), password.size()); }
};

// --- login

static LoginMsg MakeLoginMsg(LoginSession & session, u32 result) {
    const PeerAccount & account = *session.account;
    LoginMsg msg = {.transactionId = session.pendingRequest.transactionId,
                    .result = result,
                    .token = session.token,
                    .account = account.key,
                    .accountType = account.type,
                    .territory = account.territory,
                    .accessMask = account.GetAccessMask(),
                    .accessMask2 = account.ownedExtras,
                    .eulaVersion = account.eulaVersion,
                    .hasMatrixCard = account.hasMatrixCard,
                    .matrixCell0 = MATRIX_CELLS[0],
                    .matrixCell1 = MATRIX_CELLS[1],
                    .matrixCell2 = MATRIX_CELLS[2]};
    GameCopyText(msg.accountName, Utf8ToUtf16(account.email).c_str());
    if (session.character) GameCopyText(msg.character, session.character->name.c_str());
    GameCopyText(msg.securityCharacter, session.pendingRequest.securityCharacter);
    for (const auto & [feature, count] : account.GetFeatures())
        msg.features.items[msg.features.count++] = {feature, count};
    return msg;
}

static void RefuseLogin(LoginSession & session, u32 result, u32 suspendedMinutes = 0) {
    session.Send(LoginMsg{.transactionId = session.pendingRequest.transactionId,
                          .result = result,
                          .suspendedMinutes = suspendedMinutes});
}

// The client may offer to return to this character's game.
static PeerCharacter * FindLastPlayedCharacter(PeerAccount & account) {
    const std::string & lastPlayedKey = account.saveData[SAVE_KEY_LAST_PLAYED];
    const auto found = std::ranges::find_if(account.characters, [&](const PeerCharacter & character) {
        return lastPlayedKey == std::string(std::begin(character.key.bytes), std::end(character.key.bytes));
    });
    if (found != account.characters.end()) return &*found;
    return account.characters.empty() ? nullptr : &account.characters.front();
}

// The client expects the account's data before the reply.
static void AcceptLogin(LoginSession & session, PeerAccount & account) {
    session.account = &account;
    account.systemInfo = session.pendingRequest.machine;
    session.character = account.FindCharacter(session.pendingRequest.character);
    if (!session.character) session.character = FindLastPlayedCharacter(account);
    for (const PeerCharacter & character : account.characters) PeerSendCharacter(session, character);
    AccountPrefsMsg prefs = {};
    prefs.record.count = static_cast<u32>(account.prefs.size());
    std::copy(account.prefs.begin(), account.prefs.end(), prefs.record.items);
    session.Send(prefs);
    if (account.mailStatus) session.Send(EmailStatusMsg{.status = account.mailStatus});
    session.Send(MakeLoginMsg(session, NET_SUCCESS));
}

void PeerRemoveDeletedCharacters(Peer & peer, PeerAccount & account) {
    const auto canRemove = [&](const PeerCharacter & candidate) {
        return candidate.deletionSeconds && !peer.IsPlaying(candidate);
    };
    for (PeerCharacter & character : account.characters)
        if (canRemove(character)) peer.RemoveTickets(character);
    // The character may still be selected in another client.
    peer.ForEachLoginSession(account, [&](LoginSession & session) {
        if (session.character && canRemove(*session.character)) session.character = nullptr;
    });
    account.characters.remove_if(canRemove);
}

static void BeginSession(LoginSession & session, PeerAccount & account) {
    if (const u32 simulatedError = std::exchange(session.simulatedError, 0))
        return RefuseLogin(session, simulatedError);
    PeerRemoveDeletedCharacters(session.peer, account);
    GameDeductUsedFeatures(account);
    session.token = session.peer.AddSession(account);
    AcceptLogin(session, account);
}

// The password was correct. Refuses the login for other reasons, asks for further input, or begins the session.
static void ContinueLogin(LoginSession & session, PeerAccount & account) {
    const char16_t * securityCharacter = session.pendingRequest.securityCharacter;
    session.pendingAccount = &account;
    if (account.suspendedMinutes) return RefuseLogin(session, NET_SUSPENDED, account.suspendedMinutes);
    if (securityCharacter[0] && !account.characters.empty() && !account.FindCharacter(securityCharacter))
        return RefuseLogin(session, NET_WRONG_SECURITY_CHARACTER);
    if (!account.securityCode.empty()) return session.Send(SecurityCodeNeededMsg{.kind = 1});
    if (account.gameAccounts.empty()) return BeginSession(session, account);
    GameAccountsMsg msg = {};
    for (const std::string & gameAccount : account.gameAccounts)
        GameCopyText(msg.names.items[msg.names.count++].text, Utf8ToUtf16(gameAccount).c_str());
    session.Send(msg);
}

static void OnLogin(LoginSession & session, const LoginRequest & request) {
    session.account = session.pendingAccount = nullptr;
    session.pendingRequest = request;
    session.language = request.language;
    if (const u32 simulatedError = std::exchange(session.simulatedError, 0))
        return RefuseLogin(session, simulatedError);
    if (!request.credentials.count) {
        PeerAccount * account = session.peer.FindSession(request.token);
        session.token = request.token;
        return account ? AcceptLogin(session, *account) : RefuseLogin(session, NET_SESSION_EXPIRED);
    }
    const Credentials credentials(session, request.credentials);
    PeerAccount * account = session.peer.Accounts().Find(credentials.name);
    account && account->HasPassword(credentials.password) ? ContinueLogin(session, *account)
                                                          : RefuseLogin(session, NET_WRONG_PASSWORD);
}

static void OnSecurityCode(LoginSession & session, const VerifySecurityCodeRequest & request) {
    PeerAccount * account = std::exchange(session.pendingAccount, nullptr);
    if (!account || account->securityCode.empty()) return;
    account->securityCode == request.code ? BeginSession(session, *account)
                                          : RefuseLogin(session, NET_WRONG_CODE);
}

static void OnSelectGameAccount(LoginSession & session, const SelectGameAccountRequest & request) {
    const PeerAccount * account = std::exchange(session.pendingAccount, nullptr);
    if (!account) return;
    for (const std::string & gameAccount : account->gameAccounts)
        if (gameAccount == Utf16ToUtf8(request.name))
            return BeginSession(session, *session.peer.Accounts().Find(gameAccount));
    RefuseLogin(session, NET_WRONG_PASSWORD);
}

static void OnMatrixAnswer(LoginSession & session, const VerifyMatrixAnswerRequest & request) {
    session.Reply(request, [&] {
        // Each cell of the sandbox's matrix card contains its row and column, 11 to 99.
        std::u16string expectedAnswer;
        for (const u32 cell : MATRIX_CELLS)
            expectedAnswer += {static_cast<char16_t>('1' + cell / 9), static_cast<char16_t>('1' + cell % 9)};
        return expectedAnswer == request.answer ? NET_SUCCESS : NET_WRONG_CODE;
    });
}

static void OnLogout(LoginSession & session, const LogoutRequest &) {
    session.peer.EndSession(session.token);
    session.account = session.pendingAccount = nullptr;
    session.character = nullptr;
}

static void OnSetLanguage(LoginSession & session, const SetLanguageRequest & request) {
    session.language = request.language;
}

static void OnAcceptEula(LoginSession & session, const AcceptEulaRequest & request) {
    if (!session.account) return;
    session.account->eulaVersion = request.version;
    session.peer.Accounts().MarkChanged();
}

// --- accounts

static u32 CheckEmail(LoginSession & session, const std::string & address, std::string * accountName) {
    constexpr u32 NO_FLAGS = 0;
    char16_t normalized[ACCOUNT_NAME_CHARS];
    const u32 error =
        GmValidateEmail(normalized, Utf8ToUtf16(address).c_str(), ArrayLength(normalized), NO_FLAGS);
    if (error) return error;
    *accountName = Utf16ToUtf8(normalized);
    return session.peer.Accounts().Find(*accountName) ? u32{NET_EMAIL_TAKEN} : u32{NET_SUCCESS};
}

static void OnCreateAccount(LoginSession & session, const CreateAccountRequest & request) {
    constexpr usize MIN_PASSWORD_CHARS = 7;
    const Credentials credentials(session, request.credentials);
    std::string name;
    CreateAccountMsg msg = {.transactionId = request.transactionId,
                            .result = std::exchange(session.simulatedError, 0)};
    if (!msg.result) msg.result = CheckEmail(session, credentials.name, &name);
    if (!msg.result && credentials.password.size() < MIN_PASSWORD_CHARS) msg.result = NET_WRONG_PASSWORD;
    if (!msg.result) {
        session.account = &session.peer.Accounts().Add(name, credentials.password);
        session.character = nullptr;  // belonged to another account
        session.token = msg.token = session.peer.AddSession(*session.account);
    }
    session.Send(msg);
}

// Sends no mail, and does not save the address.
static void OnSetAddress(LoginSession & session, const SetAccountAddressRequest & request) {
    session.Reply(request, [] { return NET_SUCCESS; });
}

static void OnChangeEmail(LoginSession & session, const ChangeEmailRequest & request) {
    // Without a name: a colon is part of the password.
    const Credentials credentials(session, request.password);
    session.Reply(request, [&]() -> u32 {
        std::string name;
        const std::string password =
            credentials.name + (credentials.hasColon ? ":" : "") + credentials.password;
        if (!session.account->HasPassword(password)) return NET_WRONG_PASSWORD;
        if (const u32 error = CheckEmail(session, Utf16ToUtf8(request.address), &name)) return error;
        for (GameGuild & guild : session.peer.Game().states.Get<GameGuildRegistry>().guilds)
            if (GameGuildMember * const member = guild.FindMember(session.account->email))
                member->account = name;
        session.account->email = name;
        session.account->mailStatus = 0;
        session.peer.Accounts().MarkChanged();
        return NET_SUCCESS;
    });
}

static void OnValidationMail(LoginSession & session, const ValidationMailRequest & request) {
    session.Reply(request, [] { return NET_SUCCESS; });
}

// Never reveals whether the account exists.
static void OnPasswordReset(LoginSession & session, const PasswordResetRequest & request) {
    session.Send(ResultMsg<PasswordResetRequest::ID>{.transactionId = request.transactionId,
                                                     .result = std::exchange(session.simulatedError, 0)});
}

static void OnSavePrefs(LoginSession & session, const SavePrefsRequest & request) {
    session.Reply(request, [&] {
        std::vector<u8> & prefs = session.account->prefs;
        prefs.clear();
        for (const auto * part : {&request.part0, &request.part1, &request.part2, &request.part3})
            prefs.insert(prefs.end(), part->begin(), part->end());
        session.peer.Accounts().MarkChanged();
        return NET_SUCCESS;
    });
}

static const LoginHandler HANDLERS[] = {
    PeerHandles<OnLogin>(),        PeerHandles<OnLogout>(),         PeerHandles<OnSetLanguage>(),
    PeerHandles<OnAcceptEula>(),   PeerHandles<OnSecurityCode>(),   PeerHandles<OnSelectGameAccount>(),
    PeerHandles<OnMatrixAnswer>(), PeerHandles<OnCreateAccount>(),  PeerHandles<OnSetAddress>(),
    PeerHandles<OnChangeEmail>(),  PeerHandles<OnValidationMail>(), PeerHandles<OnPasswordReset>(),
    PeerHandles<OnSavePrefs>(),
};
const std::span<const LoginHandler> LOGIN_ACCOUNT = HANDLERS;
