#include "sandbox/peer/server/peer.h"
#include "net/gamelib/gmterritory.h"
#include <algorithm>
#include <fstream>
#include <sstream>

static constexpr u32 START_MAP = 5;

static std::string PathIn(const std::string & folder, const char * name) {
    return folder.empty() ? std::string() : folder + "/" + name;
}

// A key without a file is made anew each time.
static std::string KeyPath(const PeerOptions & options, const char * name) {
    return PathIn(options.keys.empty() ? options.folder : options.keys, name);
}

static constexpr const std::span<const LoginHandler> * LOGIN_SERVICES[] = {&LOGIN_ACCOUNT, &LOGIN_CHARACTERS};

template <class Proc>
static void ForEachLoginHandler(Proc proc) {
    for (const auto * service : LOGIN_SERVICES)
        for (const LoginHandler & handler : *service) proc(handler);
    for (const PeerTopic * topic : PEER_TOPICS)
        for (const LoginHandler & handler : topic->login) proc(handler);
}

static PeerTable MakeLoginTable() {
    PeerTable table;
    ForEachLoginHandler([&](const LoginHandler & handler) {
        table.AddWords({handler.words, handler.words + handler.count});
    });
    return table;
}

static PeerTable MakeGameTable() {
    PeerTable table;
    PeerGame::AddMessages(&table);
    table.Add<GamePing>();
    table.Add<GameEnter>();
    return table;
}

Peer::Peer(const PeerOptions & options)
    : m_serverKey(KeyPath(options, "server.pem")), m_releaseKey(KeyPath(options, "release.pem")),
      m_accounts(PathIn(options.folder, "accounts")), m_files(m_releaseKey, options.content, options.list),
      m_loginTable(MakeLoginTable()), m_gameTable(MakeGameTable()),
      m_listener(this, m_serverKey, m_loginTable, options.port) {}

NetAddr Peer::GetAddress() const {
    NetAddr addr = {};
    AddrFromString(&addr, u"127.0.0.1", GetPort());
    return addr;
}

std::string Peer::GetConfig() const {
    const std::u16string server = m_serverKey.PublicText(), release = m_releaseKey.PublicText();
    return "[Auth]\nServerKey = " + std::string(server.begin(), server.end()) +
           "\n[File]\nReleaseKey = " + std::string(release.begin(), release.end()) + "\n";
}

void Peer::WriteConfig(const std::string & path) const {
    std::stringstream present;
    present << std::ifstream(path).rdbuf();
    if (present.str().find(GetConfig()) == std::string::npos) std::ofstream(path) << GetConfig();
}

// --- sessions and tickets

static NetKey NewToken() {
    NetKey token;
    std::copy_n(PeerRandom(sizeof(token.bytes)).data(), sizeof(token.bytes), token.bytes);
    return token;
}

NetKey Peer::AddSession(PeerAccount & account) {
    m_sessions.emplace_back(NewToken(), &account);
    return m_sessions.back().first;
}

PeerAccount * Peer::FindSession(const NetKey & token) {
    for (const auto & [known, account] : m_sessions)
        if (known == token) return account;
    return nullptr;
}

void Peer::EndSession(const NetKey & token) {
    std::erase_if(m_sessions, [&](const auto & session) { return session.first == token; });
}

const PeerTicket & Peer::AddTicket(PeerAccount & account, PeerCharacter & character,
                                   const AskTravel & target) {
    constexpr u64 VALID_MS = 600000;
    GamePlace     place = {target.map, target.district, target.language};
    if (!place.map) place = character.place;  // where he was
    if (!place.map) place.map = START_MAP;
    const std::vector<u8> tokens = PeerRandom(8);
    m_tickets.push_back({0, 0, &account, &character, place, m_listener.GetTimeMs() + VALID_MS});
    std::memcpy(&m_tickets.back().tokenA, tokens.data(), sizeof(u32));
    std::memcpy(&m_tickets.back().tokenB, tokens.data() + 4, sizeof(u32));
    return m_tickets.back();
}

static GameSession * GetGame(const PeerClient & client) {  // null: it plays nothing
    return client.wire.IsEnciphered() && client.wire.Protocol() == MSG_PROTOCOL_GAME
               ? static_cast<GameSession *>(client.session.get())
               : nullptr;
}

bool Peer::IsPlaying(const PeerCharacter & character) {
    const auto & clients = m_listener.Clients();
    return std::any_of(clients.begin(), clients.end(), [&](const PeerClient & client) {
        const GameSession * session = GetGame(client);
        return session && session->character == &character;
    });
}

// --- connections

void Peer::OnReady(PeerClient & client) {
    if (client.wire.Protocol() == MSG_PROTOCOL_GAME) {
        client.wire.SetTable(m_gameTable);
        client.session = std::make_shared<GameSession>();
        client.delayMs = m_delayMs;
        client.jitterMs = m_jitterMs;
    } else {
        client.session = std::make_shared<LoginSession>(LoginSession{*this, client});
        client.Send(TellTerritory{.territory = TERRITORY_EUROPE});
    }
}

bool Peer::OnBytes(PeerClient & client, const u8 * data, usize bytes) {
    return m_files.OnBytes(client, data, bytes);
}

void Peer::OnEnd(PeerClient & client) {
    if (GameSession * session = GetGame(client)) m_game.Leave(&session->player);
}

void Peer::SetGameDelay(u32 ms, u32 jitterMs) {
    m_delayMs = ms;
    m_jitterMs = jitterMs;
    for (PeerClient & client : m_listener.Clients())
        if (GetGame(client)) client.delayMs = ms, client.jitterMs = jitterMs;
}

void Peer::OnTime(u32 ms) {
    constexpr u32 TICK_MS = 50;
    for (m_tickMs += ms; m_tickMs >= TICK_MS; m_tickMs -= TICK_MS) m_game.Tick(TICK_MS);
    const u64 now = m_listener.GetTimeMs();
    m_tickets.remove_if([=](const PeerTicket & ticket) { return ticket.untilMs < now; });
    m_accounts.Save();
}

// --- messages

bool Peer::TakeFault(const PeerMessage & message, PeerFault * fault) {
    const auto found = std::find_if(m_faults.begin(), m_faults.end(), [&](const PeerFault & one) {
        return !one.message || one.message == message.number;
    });
    if (found == m_faults.end()) return false;
    *fault = *found;
    m_faults.erase(found);
    return true;
}

void Peer::OnMessage(PeerClient & client, const PeerMessage & message) {
    PeerFault fault;
    if (!TakeFault(message, &fault)) return Handle(client, message, 0);
    if (fault.kind == PeerFault::LATE) client.heldUntilMs = m_listener.GetTimeMs() + fault.value;
    if (fault.kind != PeerFault::SILENT && fault.kind != PeerFault::CUT)
        Handle(client, message, fault.kind == PeerFault::REFUSE ? fault.value : 0);
    if (fault.kind == PeerFault::CUT_AFTER) client.wire.TakeOutput();
    if (fault.kind == PeerFault::CUT || fault.kind == PeerFault::CUT_AFTER) client.Reset();
}

void Peer::Handle(PeerClient & client, const PeerMessage & message, u32 refusal) {
    if (GetGame(client)) return OnGameMessage(client, message, refusal);
    LoginSession & session = *static_cast<LoginSession *>(client.session.get());
    session.refusal = refusal;
    OnLoginMessage(session, message);
    session.refusal = 0;
}

void Peer::OnLoginMessage(LoginSession & session, const PeerMessage & message) {
    ForEachLoginHandler([&](const LoginHandler & handler) {
        if (handler.number == message.number) handler.call(session, message.record.data());
    });
}

void Peer::OnGameMessage(PeerClient & client, const PeerMessage & message, u32 refusal) {
    constexpr f32 LOAD = 0.05f;
    GamePlayer &  player = GetGame(client)->player;
    if (const auto * ping = message.As<GamePing>())
        return client.Send(GamePong{.time = ping->time, .load = LOAD});
    if (const auto * enter = message.As<GameEnter>()) return OnEnter(client, *enter);
    player.refusal = refusal;
    m_game.Receive(&player, message);
    player.refusal = 0;
}

void Peer::Leave(const PeerCharacter & character) {
    for (PeerClient & client : m_listener.Clients()) {
        GameSession * session = GetGame(client);
        if (!session || session->character != &character) continue;
        m_game.Leave(&session->player);
        session->character = nullptr;
        client.Close();
    }
}

// The ticket stays: who loses the connection comes back with it.
void Peer::OnEnter(PeerClient & client, const GameEnter & enter) {
    GameSession & session = *GetGame(client);
    const auto    ticket = std::find_if(m_tickets.begin(), m_tickets.end(), [&](const PeerTicket & one) {
        return one.tokenA == enter.tokenA && one.tokenB == enter.tokenB;
    });
    if (ticket == m_tickets.end() || session.character) return client.Close();
    Leave(*ticket->character);
    session.account = ticket->account;
    session.character = ticket->character;
    session.player.character = ticket->character;
    session.player.isObserver = ticket->account->role == PEER_ROLE_OBSERVER;
    session.player.output = [&client](std::vector<u8> data) { client.wire.SendPlain(std::move(data)); };
    ticket->character->place = ticket->place;
    m_accounts.Changed();
    m_game.Enter(&session.player, ticket->place);
}
