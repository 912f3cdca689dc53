// Sessions and accounts.
#include "sandbox/peer/server/peerlogin.h"
#include "base/rtl/str.h"
#include "net/gamelib/gmmail.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/server/peer.h"
#include <openssl/crypto.h>

static constexpr u32 MATRIX_CELLS[3] = {12, 40, 7};

static std::u16string Widen(const std::string & text) {
    std::u16string wide(text.size() + 1, 0);
    wide.resize(StrFromUtf8(wide.data(), text.c_str(), static_cast<u32>(wide.size())));
    return wide;
}

static std::string Narrow(const char16_t * text) {
    std::string narrow(StrUtf8Bytes(text), 0);
    narrow.resize(StrToUtf8(narrow.data(), text, static_cast<u32>(narrow.size())));
    return narrow;
}

struct Credentials {
    std::string name, password;
    bool hasColon = false;

    Credentials(const LoginSession & session, const MsgArray<u8, SEALED_BYTES> & sealed) {
        std::vector<u8> data;
        if (!session.peer.ServerKey().Open(session.client.wire.Session(), sealed.items, sealed.count, &data))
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

static LoginMsg Describe(LoginSession & session, u32 result) {
    const PeerAccount & account = *session.account;
    LoginMsg tell = {.transactionId = session.pendingRequest.transactionId,
                     .result = result,
                     .token = session.token,
                     .account = account.key,
                     .accountType = account.type,
                     .territory = account.territory,
                     .accessMask = account.AccessMask(),
                     .accessMask2 = account.access2,
                     .eulaVersion = account.eulaVersion,
                     .hasMatrixCard = account.hasMatrixCard,
                     .matrixCell0 = MATRIX_CELLS[0],
                     .matrixCell1 = MATRIX_CELLS[1],
                     .matrixCell2 = MATRIX_CELLS[2]};
    GameCopyText(tell.accountName, Widen(account.name).c_str());
    if (session.character) GameCopyText(tell.character, session.character->name.c_str());
    GameCopyText(tell.securityCharacter, session.pendingRequest.securityCharacter);
    for (const auto & [feature, count] : account.Features())
        tell.features.items[tell.features.count++] = {feature, count};
    return tell;
}

static void Refuse(LoginSession & session, u32 result, u32 suspendedMinutes = 0) {
    session.Send(LoginMsg{.transactionId = session.pendingRequest.transactionId,
                          .result = result,
                          .suspendedMinutes = suspendedMinutes});
}

// The client takes him to be in the game that it can come back to.
static PeerCharacter * WhoPlayedLast(PeerAccount & account) {
    const std::string & played = account.saveData[SAVE_KEY_LAST_PLAYED];
    const auto found = std::ranges::find_if(account.characters, [&](const PeerCharacter & one) {
        return played == std::string(std::begin(one.key.bytes), std::end(one.key.bytes));
    });
    if (found != account.characters.end()) return &*found;
    return account.characters.empty() ? nullptr : &account.characters.front();
}

// Everything that the account holds comes before the reply.
static void Accept(LoginSession & session, PeerAccount & account) {
    session.account = &account;
    account.machine = session.pendingRequest.machine;
    session.character = account.Find(session.pendingRequest.character);
    if (!session.character) session.character = WhoPlayedLast(account);
    for (const PeerCharacter & character : account.characters) PeerSendCharacter(session, character);
    AccountPrefsMsg prefs = {};
    prefs.record.count = static_cast<u32>(account.prefs.size());
    std::copy(account.prefs.begin(), account.prefs.end(), prefs.record.items);
    session.Send(prefs);
    if (account.mailStatus) session.Send(EmailStatusMsg{.status = account.mailStatus});
    session.Send(Describe(session, NET_SUCCESS));
}

void PeerRemoveDeletedCharacters(Peer & peer, PeerAccount & account) {
    const auto isGone = [&](const PeerCharacter & one) { return one.deletion && !peer.IsPlaying(one); };
    for (PeerCharacter & character : account.characters)
        if (isGone(character)) peer.EndTickets(character);
    peer.ForEachLogin(account, [&](LoginSession & login) {  // there he may be chosen still
        if (login.character && isGone(*login.character)) login.character = nullptr;
    });
    account.characters.remove_if(isGone);
}

static void Begin(LoginSession & session, PeerAccount & account) {
    if (const u32 refused = std::exchange(session.refusal, 0)) return Refuse(session, refused);
    PeerRemoveDeletedCharacters(session.peer, account);
    GameDeductUsedFeatures(account);
    session.token = session.peer.AddSession(account);
    Accept(session, account);
}

// What stands between the right password and the account.
static void Check(LoginSession & session, PeerAccount & account) {
    const char16_t * character = session.pendingRequest.securityCharacter;
    session.pending = &account;
    if (account.suspendedMinutes) return Refuse(session, NET_SUSPENDED, account.suspendedMinutes);
    if (character[0] && !account.characters.empty() && !account.Find(character))
        return Refuse(session, NET_WRONG_SECURITY_CHARACTER);
    if (!account.securityCode.empty()) return session.Send(SecurityCodeNeededMsg{.kind = 1});
    if (account.games.empty()) return Begin(session, account);
    GameAccountsMsg tell = {};
    for (const std::string & game : account.games)
        GameCopyText(tell.names.items[tell.names.count++].text, Widen(game).c_str());
    session.Send(tell);
}

static void OnLogin(LoginSession & session, const LoginRequest & ask) {
    session.account = session.pending = nullptr;
    session.pendingRequest = ask;
    session.language = ask.language;
    if (const u32 refused = std::exchange(session.refusal, 0)) return Refuse(session, refused);
    if (!ask.credentials.count) {
        PeerAccount * account = session.peer.FindSession(ask.token);
        session.token = ask.token;
        return account ? Accept(session, *account) : Refuse(session, NET_SESSION_EXPIRED);
    }
    const Credentials given(session, ask.credentials);
    PeerAccount * account = session.peer.Accounts().Find(given.name);
    account && account->HasPassword(given.password) ? Check(session, *account)
                                                    : Refuse(session, NET_WRONG_PASSWORD);
}

static void OnSecurityCode(LoginSession & session, const VerifySecurityCodeRequest & answer) {
    PeerAccount * account = std::exchange(session.pending, nullptr);
    if (!account || account->securityCode.empty()) return;
    account->securityCode == answer.code ? Begin(session, *account) : Refuse(session, NET_WRONG_CODE);
}

static void OnGameAccount(LoginSession & session, const SelectGameAccountRequest & answer) {
    const PeerAccount * account = std::exchange(session.pending, nullptr);
    if (!account) return;
    for (const std::string & game : account->games)
        if (game == Narrow(answer.name)) return Begin(session, *session.peer.Accounts().Find(game));
    Refuse(session, NET_WRONG_PASSWORD);
}

// The sandbox's card has in each cell its row and column: 11 to 99.
static void OnMatrixAnswer(LoginSession & session, const VerifyMatrixAnswerRequest & ask) {
    session.Done(ask, [&] {
        std::u16string right;
        for (const u32 cell : MATRIX_CELLS)
            right += {static_cast<char16_t>('1' + cell / 9), static_cast<char16_t>('1' + cell % 9)};
        return right == ask.answer ? NET_SUCCESS : NET_WRONG_CODE;
    });
}

static void OnLogout(LoginSession & session, const LogoutRequest &) {
    session.peer.EndSession(session.token);
    session.account = session.pending = nullptr;
    session.character = nullptr;
}

static void OnLanguage(LoginSession & session, const SetLanguageRequest & message) {
    session.language = message.language;
}

static void OnAcceptEula(LoginSession & session, const AcceptEulaRequest & message) {
    if (!session.account) return;
    session.account->eulaVersion = message.version;
    session.peer.Accounts().Changed();
}

// --- the account

static u32 CheckAddress(LoginSession & session, const std::string & address, std::string * name) {
    char16_t checked[ACCOUNT_NAME_CHARS];
    const u32 fault = GmValidateEmail(checked, Widen(address).c_str(), ArrayLength(checked), 0);
    if (fault) return fault;
    *name = Narrow(checked);
    return session.peer.Accounts().Find(*name) ? u32{NET_EMAIL_TAKEN} : u32{NET_SUCCESS};
}

static void OnCreateAccount(LoginSession & session, const CreateAccountRequest & ask) {
    constexpr usize PASSWORD_CHARS = 7;  // at least
    const Credentials given(session, ask.credentials);
    std::string name;
    CreateAccountMsg tell = {.transactionId = ask.transactionId, .result = std::exchange(session.refusal, 0)};
    if (!tell.result) tell.result = CheckAddress(session, given.name, &name);
    if (!tell.result && given.password.size() < PASSWORD_CHARS) tell.result = NET_WRONG_PASSWORD;
    if (!tell.result) {
        session.account = &session.peer.Accounts().Add(name, given.password);
        session.character = nullptr;  // he was another account's
        session.token = tell.token = session.peer.AddSession(*session.account);
    }
    session.Send(tell);
}

// Nothing here sends letters: the address is not even kept.
static void OnAddress(LoginSession & session, const SetAccountAddressRequest & ask) {
    session.Done(ask, [] { return NET_SUCCESS; });
}

static void OnChangeEmail(LoginSession & session, const ChangeEmailRequest & ask) {
    const Credentials given(session, ask.password);  // no name: all of it is the password, colons too
    session.Done(ask, [&]() -> u32 {
        std::string name;
        const std::string password = given.name + (given.hasColon ? ":" : "") + given.password;
        if (!session.account->HasPassword(password)) return NET_WRONG_PASSWORD;
        if (const u32 fault = CheckAddress(session, Narrow(ask.address), &name)) return fault;
        for (GameGuild & guild : session.peer.Game().states.Get<GameGuilds>().all)
            if (GameGuildMember * const member = guild.Find(session.account->name)) member->account = name;
        session.account->name = name;
        session.account->mailStatus = 0;
        session.peer.Accounts().Changed();
        return NET_SUCCESS;
    });
}

static void OnValidationMail(LoginSession & session, const ValidationMailRequest & ask) {
    session.Done(ask, [] { return NET_SUCCESS; });
}

// Whether there is such an account is nobody's business.
static void OnPasswordReset(LoginSession & session, const PasswordResetRequest & ask) {
    session.Send(ResultMsg<PasswordResetRequest::ID>{.transactionId = ask.transactionId,
                                                     .result = std::exchange(session.refusal, 0)});
}

static void OnPrefs(LoginSession & session, const SavePrefsRequest & ask) {
    session.Done(ask, [&] {
        std::vector<u8> & prefs = session.account->prefs;
        prefs.clear();
        for (const auto * part : {&ask.part0, &ask.part1, &ask.part2, &ask.part3})
            prefs.insert(prefs.end(), part->begin(), part->end());
        session.peer.Accounts().Changed();
        return NET_SUCCESS;
    });
}

static const LoginHandler HANDLERS[] = {
    PeerHandles<OnLogin>(),        PeerHandles<OnLogout>(),         PeerHandles<OnLanguage>(),
    PeerHandles<OnAcceptEula>(),   PeerHandles<OnSecurityCode>(),   PeerHandles<OnGameAccount>(),
    PeerHandles<OnMatrixAnswer>(), PeerHandles<OnCreateAccount>(),  PeerHandles<OnAddress>(),
    PeerHandles<OnChangeEmail>(),  PeerHandles<OnValidationMail>(), PeerHandles<OnPasswordReset>(),
    PeerHandles<OnPrefs>(),
};
const std::span<const LoginHandler> LOGIN_ACCOUNT = HANDLERS;
