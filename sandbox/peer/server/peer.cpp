#include "sandbox/peer/server/peer.h"
#include "net/gamelib/gmterritory.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/mscli.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/gameparty.h"
#include <algorithm>
#include <cstdio>
#include <fstream>
#include <sstream>

static std::string PathIn(const std::string & folder, const char * name) {
    return folder.empty() ? std::string() : folder + "/" + name;
}

// A key without a file is made anew each time.
static std::string KeyPath(const PeerOptions & options, const char * name) {
    return PathIn(options.keys.empty() ? options.folder : options.keys, name);
}

static constexpr const std::span<const LoginHandler> * LOGIN_SERVICES[] = {&LOGIN_ACCOUNT, &LOGIN_CHARACTERS,
                                                                           &LOGIN_SHOP};

template <class Proc>
static void ForEachLoginHandler(Proc proc) {
    for (const auto * service : LOGIN_SERVICES)
        for (const LoginHandler & handler : *service) proc(handler);
    for (const PeerTopic * topic : PEER_TOPICS)
        for (const LoginHandler & handler : topic->login) proc(handler);
}

static PeerMessageTable MakeLoginTable() {
    PeerMessageTable table;
    ForEachLoginHandler([&](const LoginHandler & handler) {
        table.AddWords({handler.words, handler.words + handler.count});
    });
    return table;
}

static PeerMessageTable MakeGameTable() {
    PeerMessageTable table;
    PeerGame::AddMessages(&table);
    table.Add<GamePing>();
    table.Add<GameEnterRequest>();
    return table;
}

Peer::Peer(const PeerOptions & options)
    : m_serverKey(KeyPath(options, "server.pem")), m_releaseText(FindReleaseKey(options)),
      m_accounts(PathIn(options.folder, "accounts")),
      m_files(m_releaseKey ? &*m_releaseKey : nullptr, options.content, options.list, options.index,
              options.program),
      m_loginTable(MakeLoginTable()), m_gameTable(MakeGameTable()),
      m_listener(this, m_serverKey, m_loginTable, options.port) {
    GameSetMapFolder(options.maps);
    GameLoadGuilds(m_game, m_accounts);
    KeepTickets();
    m_game.isAwaited = [this](const GameInstanceKey & place) {
        return std::ranges::count(m_tickets, place, &PeerTicket::place) != 0;
    };
    m_game.findOfflineCharacter = [this](const std::u16string & name) {
        PeerAccount * const owner = m_accounts.FindOwner(name);
        return owner ? owner->Find(name) : nullptr;
    };
    m_listener.Serve();  // not before all that was kept is read: it would be written over
}

std::string Peer::FindReleaseKey(const PeerOptions & options) {
    if (!options.index.empty()) return options.releaseKey;
    const std::u16string text = m_releaseKey.emplace(KeyPath(options, "release.pem")).PublicKeyText();
    return {text.begin(), text.end()};
}

NetAddr Peer::GetAddress() const {
    NetAddr addr = {};
    AddrFromString(&addr, u"127.0.0.1", GetPort());
    return addr;
}

static constexpr char OURS[] = "; The sandbox's servers.\n";

std::string Peer::GetConfig() const {
    const std::u16string server = m_serverKey.PublicKeyText();
    return OURS + std::string("[Auth]\nServerKey = ") + std::string(server.begin(), server.end()) +
           "\n[File]\nReleaseKey = " + m_releaseText + "\n";
}

void Peer::WriteConfig(const std::string & path) const {
    std::stringstream present;
    present << std::ifstream(path).rdbuf();
    if (present.str() == GetConfig()) return;
    if (!present.str().empty() && !present.str().starts_with(OURS))
        rename(path.c_str(), (path + ".others").c_str());
    std::ofstream(path) << GetConfig();
}

// --- sessions and tickets

static NetKey NewToken() {
    NetKey token;
    std::copy_n(PeerRandom(sizeof(token.bytes)).data(), sizeof(token.bytes), token.bytes);
    return token;
}

// A block of the account: the hashes of its newest ones. Whoever reads the file cannot use them.
static constexpr char SESSIONS[] = "sessions";

static std::string HashOf(const NetKey & token) {
    const std::vector<u8> hash = PeerHash({std::begin(token.bytes), std::end(token.bytes)});
    return {hash.begin(), hash.end()};
}

NetKey Peer::AddSession(PeerAccount & account) {
    constexpr usize MOST = 8;
    const NetKey token = NewToken();
    const std::string hash = HashOf(token);
    std::string & sessions = account.saveData[SESSIONS];
    sessions = (hash + sessions).substr(0, MOST * hash.size());
    m_accounts.Changed();
    return token;
}

PeerAccount * Peer::FindSession(const NetKey & token) {
    const std::string hash = HashOf(token);
    for (PeerAccount & account : m_accounts.All())
        if (account.saveData[SESSIONS].find(hash) != std::string::npos) return &account;
    return nullptr;
}

void Peer::EndSession(const NetKey & token) {
    PeerAccount * const account = FindSession(token);
    if (!account) return;
    const std::string hash = HashOf(token);
    std::string & sessions = account->saveData[SESSIONS];
    sessions.erase(sessions.find(hash), hash.size());
    m_accounts.Changed();
}

// Who is made just now comes from no map, and goes to the one of his making, which has no row.
static bool IsOfType(u32 map, u32 type) { return map < MISSIONS && ConstMissionGet(map).type == type; }

u32 Peer::FreeDistrict(u32 map) {
    const auto isTaken = [&](u32 district) {
        const auto isIt = [=](const auto & one) {
            return one.place.map == map && one.place.district == district;
        };
        return std::ranges::any_of(m_game.Instances(), isIt) || std::ranges::any_of(m_tickets, isIt);
    };
    u32 district = 1;
    while (isTaken(district)) ++district;
    return district;
}

static bool HasGround(u32 map) { return GameGetMap(map).file != 0; }  // ships and landmarks have none

// In capitals and in guilds' halls all meet, whatever district they play in otherwise; so do those who watch a match. Behind
// them each finds his own again.
static bool IsForAll(u32 map) {
    return IsOfType(map, MISSION_TYPE_CAPITAL) || IsOfType(map, MISSION_TYPE_GUILD_HALL);
}
static constexpr char DISTRICT[] = "district";  // a character's own: territory, language

static void FindDistrict(const PeerAccount & account, const GameCharacter & character,
                         GameInstanceKey * place) {
    const auto own = character.saveData.find(DISTRICT);
    if (IsForAll(place->map)) {
        place->territory = TERRITORY_INTERNATIONAL, place->language = 0;
    } else if (IsForAll(character.place.map) || character.saveData.contains("watches")) {
        place->territory = static_cast<i32>(account.territory);
        if (own != character.saveData.end())
            sscanf(own->second.c_str(), "%d %u", &place->territory, &place->language);
    }
}

u32 Peer::FindPlace(const PeerAccount & account, const GameCharacter & character,
                    const TravelRequest & target, GameInstanceKey * place) {
    constexpr u32 START_MAP = 5, ANY_LANGUAGE = ~0u;
    const bool isNew = !character.place.map;
    const i32 wanted = static_cast<i32>(target.territory);
    const GamePartyGroup * const call = GameFindDepartedGroup(m_game, character);
    if (call && !target.map && target.key == NetKey{}) return *place = call->place, NET_SUCCESS;
    *place = isNew ? GameInstanceKey{START_MAP, static_cast<i32>(account.territory), 1, 0} : character.place;
    // Into a hall leads its guild's key, and the way back from what was begun there.
    const bool hasKey = !(target.key == NetKey{}),
               isBack = !hasKey && (!target.map || target.map == GAME_HALL_MAP);
    const u32 last = isBack ? GameGetSavedNumber(character.saveData, SAVE_KEY_GUILD_HALL) : 0,
              hall = hasKey                                       ? GameGuildFindHall(m_game, target.key)
                     : m_game.states.Get<GameGuilds>().Find(last) ? last
                                                                  : 0,
              map = hall ? GAME_HALL_MAP : target.map;
    if (!hall && (hasKey || map == GAME_HALL_MAP)) return NET_NO_GUILD_HALL;
    if (map >= MISSIONS) return NET_DESTINATION_UNAVAILABLE;
    if (map)
        place->map = map;
    else if (!HasGround(place->map) || IsOfType(place->map, MISSION_TYPE_GUILD_HALL) ||
             GameIsPartyInstance(place->map)) {  // back to where he came from
        const u32 home = GameGetSavedNumber(character.saveData, SAVE_KEY_HOME_MAP);
        place->map =
            home && !GameIsPartyInstance(home) ? home : START_MAP;  // previous servers kept missions, too
    }
    if (!HasGround(place->map)) return NET_DESTINATION_UNAVAILABLE;
    if (wanted != TERRITORY_UNCHANGED && !GmTerritoryMatch(static_cast<i32>(account.territory), wanted))
        return NET_WRONG_TERRITORY;
    if (wanted == TERRITORY_UNCHANGED || hall)
        FindDistrict(account, character, place);
    else
        place->territory = wanted;
    if (target.language != ANY_LANGUAGE) place->language = target.language;
    if (place->territory != TERRITORY_INTERNATIONAL)
        place->language =
            GmDistrictLanguage(place->territory, std::min(place->language, DISTRICT_LANGUAGES - 1));
    place->district = hall                              ? hall
                      : target.district                 ? target.district
                      : GameIsPartyInstance(place->map) ? FreeDistrict(place->map)
                                                        : 1;
    return NET_SUCCESS;
}

static GamePlayer * GetPlayer(const PeerClient & client) {  // null: it plays nothing
    return client.wire.IsEnciphered() && client.wire.Protocol() == MSG_PROTOCOL_GAME
               ? static_cast<GamePlayer *>(client.session.get())
               : nullptr;
}

void Peer::ForEachLogin(const PeerAccount & account, const std::function<void(LoginSession &)> & visit) {
    for (PeerClient & client : m_listener.Clients()) {
        if (GetPlayer(client) || !client.session || client.wire.Protocol() == MSG_PROTOCOL_GAME) continue;
        LoginSession & session = *static_cast<LoginSession *>(client.session.get());
        if (session.account == &account) visit(session);
    }
}

void Peer::SendNewCharacter(const PeerAccount & account, const PeerCharacter & character) {
    ForEachLogin(account, [&](LoginSession & session) {
        PeerSendCharacter(session, character);
        CharacterCreatedMsg created = {};
        GameCopyText(created.name, character.name.c_str());
        session.Send(created);
    });
}

static constexpr u64 TICKET_MS = 600000;

const PeerTicket & Peer::AddTicket(PeerAccount & account, GameCharacter & character,
                                   const GameInstanceKey & place, u32 gate) {
    constexpr i64 MOST = 8;  // of an account: whoever looks for a free place goes through all of them
    const auto isHis = [&](const PeerTicket & one) { return one.account == &account; };
    if (std::ranges::count_if(m_tickets, isHis) >= MOST)
        m_tickets.erase(std::ranges::find_if(m_tickets, isHis));
    if (const GamePartyGroup * const call = GameFindDepartedGroup(m_game, character);
        call && call->place == place)
        gate = call->gate;
    const std::vector<u8> tokens = PeerRandom(8);
    m_tickets.push_back({0, 0, &account, &character, place, m_listener.GetTimeMs() + TICKET_MS, gate,
                         GameGetLastTravelId(m_game)});
    std::memcpy(&m_tickets.back().tokenA, tokens.data(), sizeof(u32));
    std::memcpy(&m_tickets.back().tokenB, tokens.data() + 4, sizeof(u32));
    return m_tickets.back();
}

// Who was playing when these servers ended may come back too.
static constexpr char KEPT[] = "ticket";

void Peer::KeepTickets() {
    for (PeerAccount & account : m_accounts.All())
        for (PeerCharacter & character : account.characters) {
            const auto kept = character.saveData.find(KEPT);
            PeerTicket ticket = {
                0, 0, &account, &character, character.place, m_listener.GetTimeMs() + TICKET_MS};
            if (kept != character.saveData.end() &&
                sscanf(kept->second.c_str(), "%u %u", &ticket.tokenA, &ticket.tokenB) == 2)
                m_tickets.push_back(ticket);
        }
}

void Peer::EndTickets(GameCharacter & character) {
    character.saveData.erase(KEPT);
    m_accounts.Changed();
    m_tickets.remove_if([&](const PeerTicket & ticket) { return ticket.character == &character; });
}

const GamePlayer * Peer::FindActivePlayer(const GameCharacter & character) {
    for (const PeerClient & client : m_listener.Clients())
        if (const GamePlayer * player = GetPlayer(client); player && player->character == &character)
            return player;
    return nullptr;
}

// --- connections

void Peer::OnReady(PeerClient & client) {
    if (client.wire.Protocol() == MSG_PROTOCOL_GAME) {
        client.wire.SetTable(m_gameTable);
        client.session = std::make_shared<GamePlayer>();
        client.delayMs = m_delayMs;
        client.jitterMs = m_jitterMs;
    } else {
        client.session = std::make_shared<LoginSession>(LoginSession{*this, client});
        client.delayMs = m_loginDelayMs;
        client.Send(TerritoryMsg{.territory = TERRITORY_EUROPE});
    }
}

bool Peer::OnBytes(PeerClient & client, const u8 * data, usize bytes) {
    return m_files.OnBytes(client, data, bytes);
}

void Peer::OnEnd(PeerClient & client) {
    GamePlayer * player = GetPlayer(client);
    if (!player) return;
    m_game.Leave(player);
    GameSaveGuilds(m_game, m_accounts);
    m_accounts.Changed();
}

void Peer::SetGameDelay(u32 ms, u32 jitterMs) {
    m_delayMs = ms;
    m_jitterMs = jitterMs;
    for (PeerClient & client : m_listener.Clients())
        if (GetPlayer(client)) client.delayMs = ms, client.jitterMs = jitterMs;
}

void Peer::SetLoginDelay(u32 ms) {
    m_loginDelayMs = ms;
    for (PeerClient & client : m_listener.Clients())
        if (client.session && !GetPlayer(client)) client.delayMs = ms;
}

void Peer::BlockGameTraffic(u32 ms) {
    for (PeerClient & client : m_listener.Clients())
        if (GetPlayer(client)) client.silentUntilMs = m_listener.GetTimeMs() + ms;
}

// Whoever is connected hears of it when the login screen has something else to announce.
void Peer::WatchNews(u32 ms) {
    constexpr u32 NEWS_FILE = 10, EACH_MS = 1000;
    if ((m_newsMs += ms) < EACH_MS) return;
    m_newsMs = 0;
    const std::vector<u8> now = m_files.GetHash(NEWS_FILE), before = std::exchange(m_news, now);
    if (before.empty() || before == now) return;
    for (PeerClient & client : m_listener.Clients())
        if (client.session && client.wire.Protocol() == MSG_PROTOCOL_LOGIN) client.Send(NewsMsg{});
}

// Whoever ends these servers, nobody loses more than his last half minute. All are written at once: what one has given
// another is with one of them.
void Peer::Save(u32 ms) {
    constexpr u32 EACH_MS = 30000;
    if ((m_savedMs += ms) >= EACH_MS) m_accounts.Changed();
    if (!m_accounts.NeedsSave()) return;
    m_savedMs = 0;
    m_game.Keep();
    GameSaveGuilds(m_game, m_accounts);
    if (m_accounts.Save()) return;
    m_game.Run([this] {
        for (GameInstance & instance : m_game.Instances())
            for (GamePlayer * player : instance.players)
                if (!player->isBot)
                    GameSendSystemText(*player, "Your progress cannot be saved. The disk may be full.");
    });
}

// Those with whom he plays would see him stand there until the system gives his line up, a quarter of an hour later. Clients
// ping every few seconds and give up long before; but none does so while it loads a map.
void Peer::EndSilentLines(u32 ms) {
    constexpr u32 PATIENCE_MS = 60000;
    for (PeerClient & client : m_listener.Clients()) {
        const GamePlayer * const player = GetPlayer(client);
        client.idleMs = player && player->hasLoadedMap ? client.idleMs + ms : 0;
        if (client.idleMs >= PATIENCE_MS) client.Reset();
    }
}

void Peer::OnTime(u32 ms) {
    WatchNews(ms);
    EndSilentLines(ms);
    constexpr u32 TICK_MS = 50;
    for (m_tickMs += ms; m_tickMs >= TICK_MS; m_tickMs -= TICK_MS) m_game.Tick(TICK_MS);
    const u64 now = m_listener.GetTimeMs();
    m_tickets.remove_if([&](PeerTicket & ticket) {
        const GamePlayer * const player = FindActivePlayer(*ticket.character);
        if (player) ticket.untilMs = now + TICKET_MS;
        const bool hasLeft =
            ticket.wasUsed && player && player->hasLoadedMap && player->instance->place != ticket.place;
        return hasLeft || ticket.untilMs < now;
    });
    Save(ms);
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
    if (GetPlayer(client)) return OnGameMessage(client, message, refusal);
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
    GamePlayer & player = *GetPlayer(client);
    client.idleMs = 0;
    if (const auto * ping = message.As<GamePing>())
        return client.Send(GamePong{.time = ping->time, .load = LOAD});
    if (const auto * enter = message.As<GameEnterRequest>()) return OnEnter(client, *enter);
    player.refusal = refusal;
    m_game.Receive(&player, message);
    player.refusal = 0;
}

void Peer::Leave(const GameCharacter & character) {
    for (PeerClient & client : m_listener.Clients()) {
        GamePlayer * player = GetPlayer(client);
        if (!player || player->character != &character) continue;
        m_game.Leave(player);
        player->character = nullptr;
        client.Send(MissionTravelMsg{.result = NET_LOGGED_IN_ELSEWHERE});
        client.Close();
    }
}

// A match, as mscliobserve.cpp says; elsewhere he plays again.
static bool IsWatching(const PeerTicket & ticket) {
    auto & blocks = ticket.character->saveData;
    if (!IsOfType(ticket.place.map, MISSION_TYPE_MATCH)) blocks.erase("watches");
    return blocks.contains("watches");
}

// The ticket stays: who loses the connection comes back with it.
void Peer::OnEnter(PeerClient & client, const GameEnterRequest & enter) {
    GamePlayer & player = *GetPlayer(client);
    const auto ticket = std::find_if(m_tickets.begin(), m_tickets.end(), [&](const PeerTicket & one) {
        return one.tokenA == enter.tokenA && one.tokenB == enter.tokenB;
    });
    if (ticket == m_tickets.end() || player.character) {
        client.Send(MissionTravelMsg{.result = NET_RECONNECT_EXPIRED});
        return client.Close();
    }
    const GamePartyGroup * const call = GameFindDepartedGroup(m_game, *ticket->character);
    if (call && call->call > ticket->lastTravelId && call->place != ticket->place) {  // he has not heard it
        const PeerTicket & next = AddTicket(*ticket->account, *ticket->character, call->place);
        return client.Send(MissionTravelMsg{
            .map = call->place.map, .server = GetAddress(), .tokenA = next.tokenA, .tokenB = next.tokenB});
    }
    Leave(*ticket->character);
    player.peer = this;
    player.account = ticket->account;
    player.character = ticket->character;
    player.isObserver = ticket->account->role == PEER_ROLE_OBSERVER || IsWatching(*ticket);
    player.output = [&client](std::vector<u8> data) { client.wire.SendPlain(std::move(data)); };
    player.previousMap = ticket->character->place.map;
    player.gate = ticket->gate;
    ticket->wasUsed = true;
    if (player.previousMap && player.previousMap < MISSIONS &&
        !IsOfType(player.previousMap, MISSION_TYPE_GUILD_HALL) && !GameIsPartyInstance(player.previousMap))
        player.character->saveData[SAVE_KEY_HOME_MAP] = std::to_string(player.previousMap);
    if (!GameIsPartyInstance(ticket->place.map))
        player.character->saveData.erase(SAVE_KEY_GUILD_HALL);
    else if (IsOfType(player.previousMap, MISSION_TYPE_GUILD_HALL))
        player.character->saveData[SAVE_KEY_GUILD_HALL] = std::to_string(player.character->place.district);
    ticket->character->place = ticket->place;
    if (!IsForAll(ticket->place.map) && !player.isObserver)
        player.character->saveData[DISTRICT] =
            std::to_string(ticket->place.territory) + " " + std::to_string(ticket->place.language);
    if (ticket->place.map != GAME_CREATION_MAP)
        ticket->account->saveData[SAVE_KEY_LAST_PLAYED].assign(std::begin(player.character->key.bytes),
                                                               std::end(player.character->key.bytes));
    ticket->character->saveData[KEPT] = std::to_string(ticket->tokenA) + " " + std::to_string(ticket->tokenB);
    m_accounts.Changed();
    m_game.Enter(&player, ticket->place);
}
