#include "sandbox/peer/server/peer.h"
#include "net/gamelib/gmterritory.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/mscli.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/party/gameparty.h"
#include <algorithm>
#include <cstdio>
#include <fstream>
#include <sstream>

static std::string JoinPath(const std::string & folder, const char * name) {
    return folder.empty() ? std::string() : folder + "/" + name;
}

// Without a folder, the key is only in memory.
static std::string GetKeyPath(const PeerOptions & options, const char * name) {
    return JoinPath(options.keyFolder.empty() ? options.dataFolder : options.keyFolder, name);
}

static constexpr const std::span<const LoginHandler> * LOGIN_SERVICES[] = {&LOGIN_ACCOUNT, &LOGIN_CHARACTERS,
                                                                           &LOGIN_SHOP};

template <class Visitor>
static void ForEachLoginHandler(Visitor visit) {
    for (const auto * service : LOGIN_SERVICES)
        for (const LoginHandler & handler : *service) visit(handler);
    for (const PeerTopic * topic : PEER_TOPICS)
        for (const LoginHandler & handler : topic->loginHandlers) visit(handler);
}

static PeerMessageTable MakeLoginTable() {
    PeerMessageTable table;
    ForEachLoginHandler([&](const LoginHandler & handler) {
        table.AddDefinition({handler.definition, handler.definition + handler.definitionSize});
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
    : m_serverKey(GetKeyPath(options, "server.pem")), m_releaseKeyText(LoadReleaseKey(options)),
      m_accounts(JoinPath(options.dataFolder, "accounts")),
      m_files(m_releaseKey ? &*m_releaseKey : nullptr, options.contentFolder, options.contentList,
              options.signedIndex, options.programPath),
      m_loginTable(MakeLoginTable()), m_gameTable(MakeGameTable()),
      m_listener(this, m_serverKey, m_loginTable, options.port) {
    GameSetMapFolder(options.mapFolder);
    GameLoadGuilds(m_game, m_accounts);
    LoadTickets();
    m_game.isPlayerExpected = [this](const GameInstanceKey & instanceKey) {
        return std::ranges::count(m_tickets, instanceKey, &PeerTicket::instanceKey) != 0;
    };
    m_game.findOfflineCharacter = [this](const std::u16string & name) {
        PeerAccount * const owner = m_accounts.FindOwner(name);
        return owner ? owner->FindCharacter(name) : nullptr;
    };
    // The last step: a service that started earlier could save incomplete accounts.
    m_listener.Start();
}

std::string Peer::LoadReleaseKey(const PeerOptions & options) {
    if (!options.signedIndex.empty()) return options.releaseKey;
    const std::u16string text = m_releaseKey.emplace(GetKeyPath(options, "release.pem")).GetPublicKeyText();
    return {text.begin(), text.end()};
}

NetAddr Peer::GetAddress() const {
    NetAddr addr = {};
    AddrFromString(&addr, u"127.0.0.1", GetPort());
    return addr;
}

static constexpr char CONFIG_HEADER[] = "; The sandbox's servers.\n";

std::string Peer::GetConfig() const {
    const std::u16string server = m_serverKey.GetPublicKeyText();
    return CONFIG_HEADER + std::string("[Auth]\nServerKey = ") + std::string(server.begin(), server.end()) +
           "\n[File]\nReleaseKey = " + m_releaseKeyText + "\n";
}

void Peer::WriteConfig(const std::string & path) const {
    std::stringstream currentConfig;
    currentConfig << std::ifstream(path).rdbuf();
    if (currentConfig.str() == GetConfig()) return;
    if (!currentConfig.str().empty() && !currentConfig.str().starts_with(CONFIG_HEADER))
        rename(path.c_str(), (path + ".others").c_str());
    std::ofstream(path) << GetConfig();
}

// --- sessions and tickets

static NetKey CreateRandomToken() {
    NetKey token;
    std::copy_n(PeerRandomBytes(sizeof(token.bytes)).data(), sizeof(token.bytes), token.bytes);
    return token;
}

// Save data of an account: hashes of its newest session tokens. The tokens themselves would let readers of the file
// log in.
static constexpr char SAVE_KEY_SESSIONS[] = "sessions";

static std::string HashToken(const NetKey & token) {
    const std::vector<u8> hash = PeerSha256({std::begin(token.bytes), std::end(token.bytes)});
    return {hash.begin(), hash.end()};
}

NetKey Peer::AddSession(PeerAccount & account) {
    constexpr usize MAX_SESSIONS = 8;
    const NetKey token = CreateRandomToken();
    const std::string hash = HashToken(token);
    std::string & sessions = account.saveData[SAVE_KEY_SESSIONS];
    sessions = (hash + sessions).substr(0, MAX_SESSIONS * hash.size());
    m_accounts.MarkChanged();
    return token;
}

PeerAccount * Peer::FindSession(const NetKey & token) {
    const std::string hash = HashToken(token);
    for (PeerAccount & account : m_accounts.All())
        if (account.saveData[SAVE_KEY_SESSIONS].find(hash) != std::string::npos) return &account;
    return nullptr;
}

void Peer::EndSession(const NetKey & token) {
    PeerAccount * const account = FindSession(token);
    if (!account) return;
    const std::string hash = HashToken(token);
    std::string & sessions = account->saveData[SAVE_KEY_SESSIONS];
    sessions.erase(sessions.find(hash), hash.size());
    m_accounts.MarkChanged();
}

// Also false for maps without a row: no map, and the one for character creation.
static bool IsMapOfType(u32 map, u32 type) { return map < MAP_COUNT && ConstMissionGet(map).type == type; }

u32 Peer::FindFreeDistrict(u32 map) {
    const auto isTaken = [&](u32 district) {
        const auto isSame = [=](const GameInstanceKey & key) {
            return key.map == map && key.district == district;
        };
        return std::ranges::any_of(m_game.Instances(), isSame, &GameInstance::key) ||
               std::ranges::any_of(m_tickets, isSame, &PeerTicket::instanceKey) ||
               GameIsMemberExpected(m_game, map, district);
    };
    u32 district = 1;
    while (isTaken(district)) ++district;
    return district;
}

static bool HasMapFile(u32 map) { return GameGetMap(map).file != 0; }  // ships and landmarks have none

// Capitals and guild halls have only international districts, where all players meet. Players who leave them, or stop
// observing a match, return to their own district.
static bool IsSharedByTerritories(u32 map) {
    return IsMapOfType(map, MISSION_TYPE_CAPITAL) || IsMapOfType(map, MISSION_TYPE_GUILD_HALL);
}
static constexpr char SAVE_KEY_DISTRICT[] = "district";  // save data of a character: territory, language

static void ChooseTerritoryAndLanguage(const PeerAccount & account, const GameCharacter & character,
                                       GameInstanceKey * instanceKey) {
    const auto ownDistrict = character.saveData.find(SAVE_KEY_DISTRICT);
    if (IsSharedByTerritories(instanceKey->map)) {
        instanceKey->territory = TERRITORY_INTERNATIONAL;
        instanceKey->language = 0;
    } else if (IsSharedByTerritories(character.lastInstanceKey.map) ||
               character.saveData.contains(SAVE_KEY_IS_OBSERVER)) {
        instanceKey->territory = static_cast<i32>(account.territory);
        if (ownDistrict != character.saveData.end())
            sscanf(ownDistrict->second.c_str(), "%d %u", &instanceKey->territory, &instanceKey->language);
    }
}

u32 Peer::FindDestination(const PeerAccount & account, const GameCharacter & character,
                          const TravelRequest & target, GameInstanceKey * instanceKey) {
    constexpr u32 START_MAP = 5, ANY_LANGUAGE = ~0u;
    const bool isNew = !character.lastInstanceKey.map;
    const i32 targetTerritory = static_cast<i32>(target.territory);
    const GamePartyGroup * const departedGroup = GameFindDepartedGroup(m_game, character);
    if (departedGroup && !target.map && target.key == NetKey{}) {
        *instanceKey = departedGroup->instanceKey;
        return NET_SUCCESS;
    }
    // Older versions also saved missions.
    const u32 savedHome = GameGetSavedNumber(character.saveData, SAVE_KEY_HOME_MAP),
              homeMap = savedHome && !GameIsPartyInstance(savedHome) ? savedHome : START_MAP;
    *instanceKey = isNew ? GameInstanceKey{homeMap, static_cast<i32>(account.territory), 1, 0}
                         : character.lastInstanceKey;
    // Guild halls are reached by the guild's key, or when a match or mission ends that began there.
    const bool hasKey = !(target.key == NetKey{}),
               isReturn = !hasKey && (!target.map || target.map == GAME_GUILD_HALL_MAP);
    const u32 lastHallId = isReturn ? GameGetSavedNumber(character.saveData, SAVE_KEY_GUILD_HALL) : 0,
              hallGuildId = hasKey ? GameGuildFindByHallKey(m_game, target.key)
                            : m_game.states.Get<GameGuildRegistry>().Find(lastHallId) ? lastHallId
                                                                                      : 0,
              map = hallGuildId ? GAME_GUILD_HALL_MAP : target.map;
    if (!hallGuildId && (hasKey || map == GAME_GUILD_HALL_MAP)) return NET_NO_GUILD_HALL;
    if (map >= MAP_COUNT) return NET_DESTINATION_UNAVAILABLE;
    if (map) instanceKey->map = map;
    // Return to where the character came from.
    else if (!HasMapFile(instanceKey->map) || IsMapOfType(instanceKey->map, MISSION_TYPE_GUILD_HALL) ||
             GameIsPartyInstance(instanceKey->map))
        instanceKey->map = homeMap;
    if (!HasMapFile(instanceKey->map)) return NET_DESTINATION_UNAVAILABLE;
    if (targetTerritory != TERRITORY_UNCHANGED &&
        !GmTerritoryMatch(static_cast<i32>(account.territory), targetTerritory))
        return NET_WRONG_TERRITORY;
    if (targetTerritory == TERRITORY_UNCHANGED || hallGuildId)
        ChooseTerritoryAndLanguage(account, character, instanceKey);
    else
        instanceKey->territory = targetTerritory;
    if (target.language != ANY_LANGUAGE) instanceKey->language = target.language;
    if (instanceKey->territory != TERRITORY_INTERNATIONAL)
        instanceKey->language = GmDistrictLanguage(instanceKey->territory,
                                                   std::min(instanceKey->language, DISTRICT_LANGUAGES - 1));
    instanceKey->district = hallGuildId                             ? hallGuildId
                            : target.district                       ? target.district
                            : GameIsPartyInstance(instanceKey->map) ? FindFreeDistrict(instanceKey->map)
                                                                    : 1;
    return NET_SUCCESS;
}

static GamePlayer * FindPlayer(const PeerClient & client) {  // null if the client is not in the game
    return client.wire.IsEncrypted() && client.wire.Protocol() == MSG_PROTOCOL_GAME
               ? static_cast<GamePlayer *>(client.session.get())
               : nullptr;
}

void Peer::ForEachLoginSession(const PeerAccount & account,
                               const std::function<void(LoginSession &)> & visit) {
    for (PeerClient & client : m_listener.Clients()) {
        if (FindPlayer(client) || !client.session || client.wire.Protocol() == MSG_PROTOCOL_GAME) continue;
        LoginSession & session = *static_cast<LoginSession *>(client.session.get());
        if (session.account == &account) visit(session);
    }
}

void Peer::SendNewCharacter(const PeerAccount & account, const PeerCharacter & character) {
    ForEachLoginSession(account, [&](LoginSession & session) {
        PeerSendCharacter(session, character);
        CharacterCreatedMsg msg = {};
        GameCopyText(msg.name, character.name.c_str());
        session.Send(msg);
    });
}

static constexpr u64 TICKET_MS = 600000;

const PeerTicket & Peer::AddTicket(PeerAccount & account, GameCharacter & character,
                                   const GameInstanceKey & instanceKey, u32 arrivalPortalMap) {
    constexpr i64 MAX_TICKETS = 8;  // per account: FindFreeDistrict searches all tickets
    const auto isOfAccount = [&](const PeerTicket & ticket) { return ticket.account == &account; };
    if (std::ranges::count_if(m_tickets, isOfAccount) >= MAX_TICKETS)
        m_tickets.erase(std::ranges::find_if(m_tickets, isOfAccount));
    if (const GamePartyGroup * const departedGroup = GameFindDepartedGroup(m_game, character);
        departedGroup && departedGroup->instanceKey == instanceKey)
        arrivalPortalMap = departedGroup->arrivalPortalMap;
    const std::vector<u8> tokens = PeerRandomBytes(2 * sizeof(u32));
    m_tickets.push_back({.tokenA = 0,
                         .tokenB = 0,
                         .account = &account,
                         .character = &character,
                         .instanceKey = instanceKey,
                         .expiryMs = m_listener.GetTimeMs() + TICKET_MS,
                         .arrivalPortalMap = arrivalPortalMap,
                         .lastTravelId = GameGetLastTravelId(m_game)});
    std::memcpy(&m_tickets.back().tokenA, tokens.data(), sizeof(u32));
    std::memcpy(&m_tickets.back().tokenB, tokens.data() + sizeof(u32), sizeof(u32));
    return m_tickets.back();
}

// Save data of a character: its ticket, so that players can return after a restart of the servers.
static constexpr char SAVE_KEY_TICKET[] = "ticket";

void Peer::LoadTickets() {
    for (PeerAccount & account : m_accounts.All())
        for (PeerCharacter & character : account.characters) {
            const auto savedTicket = character.saveData.find(SAVE_KEY_TICKET);
            PeerTicket ticket = {.tokenA = 0,
                                 .tokenB = 0,
                                 .account = &account,
                                 .character = &character,
                                 .instanceKey = character.lastInstanceKey,
                                 .expiryMs = m_listener.GetTimeMs() + TICKET_MS};
            if (savedTicket != character.saveData.end() &&
                sscanf(savedTicket->second.c_str(), "%u %u", &ticket.tokenA, &ticket.tokenB) == 2)
                m_tickets.push_back(ticket);
        }
}

void Peer::RemoveTickets(GameCharacter & character) {
    character.saveData.erase(SAVE_KEY_TICKET);
    m_accounts.MarkChanged();
    m_tickets.remove_if([&](const PeerTicket & ticket) { return ticket.character == &character; });
}

const GamePlayer * Peer::FindActivePlayer(const GameCharacter & character) {
    for (const PeerClient & client : m_listener.Clients())
        if (const GamePlayer * player = FindPlayer(client); player && player->character == &character)
            return player;
    return nullptr;
}

// --- connections

void Peer::OnHandshakeDone(PeerClient & client) {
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

bool Peer::OnRawBytes(PeerClient & client, const u8 * data, usize bytes) {
    return m_files.OnRawBytes(client, data, bytes);
}

void Peer::OnDisconnected(PeerClient & client) {
    GamePlayer * player = FindPlayer(client);
    if (!player) return;
    m_game.Leave(player);
    GameSaveGuilds(m_game, m_accounts);
    m_accounts.MarkChanged();
}

void Peer::SetGameDelay(u32 ms, u32 jitterMs) {
    m_delayMs = ms;
    m_jitterMs = jitterMs;
    for (PeerClient & client : m_listener.Clients())
        if (FindPlayer(client)) {
            client.delayMs = ms;
            client.jitterMs = jitterMs;
        }
}

void Peer::SetLoginDelay(u32 ms) {
    m_loginDelayMs = ms;
    for (PeerClient & client : m_listener.Clients())
        if (client.session && !FindPlayer(client)) client.delayMs = ms;
}

void Peer::BlockGameTraffic(u32 ms) {
    for (PeerClient & client : m_listener.Clients())
        if (FindPlayer(client)) client.blockedUntilMs = m_listener.GetTimeMs() + ms;
}

// Notifies clients on the login screen when the news file has changed.
void Peer::CheckForNews(u32 elapsedMs) {
    constexpr u32 NEWS_FILE_ID = 10, CHECK_INTERVAL_MS = 1000;
    if ((m_sinceNewsCheckMs += elapsedMs) < CHECK_INTERVAL_MS) return;
    m_sinceNewsCheckMs = 0;
    const std::vector<u8> newsHash = m_files.GetHash(NEWS_FILE_ID),
                          previousHash = std::exchange(m_newsHash, newsHash);
    if (previousHash.empty() || previousHash == newsHash) return;
    for (PeerClient & client : m_listener.Clients())
        if (client.session && client.wire.Protocol() == MSG_PROTOCOL_LOGIN) client.Send(NewsMsg{});
}

// If the servers are killed, at most half a minute is lost. All accounts are saved together, so that an item that was
// traded belongs to exactly one of them.
void Peer::SaveIfNeeded(u32 elapsedMs) {
    constexpr u32 SAVE_INTERVAL_MS = 30000;
    if ((m_sinceSaveMs += elapsedMs) >= SAVE_INTERVAL_MS) m_accounts.MarkChanged();
    if (!m_accounts.NeedsSave()) return;
    m_sinceSaveMs = 0;
    m_game.SavePlayers();
    GameSaveGuilds(m_game, m_accounts);
    if (m_accounts.Save()) return;
    m_game.Run([this] {
        for (GameInstance & instance : m_game.Instances())
            for (GamePlayer * player : instance.players)
                if (!player->isBot)
                    GameSendSystemText(*player, "Your progress cannot be saved. The disk may be full.");
    });
}

// Otherwise other players would see the character until the system gives up the connection, after 15 minutes. Clients
// ping every few seconds, except while they load a map.
void Peer::DisconnectSilentPlayers(u32 elapsedMs) {
    constexpr u32 TIMEOUT_MS = 60000;
    for (PeerClient & client : m_listener.Clients()) {
        const GamePlayer * const player = FindPlayer(client);
        client.idleMs = player && player->hasLoadedMap ? client.idleMs + elapsedMs : 0;
        if (client.idleMs >= TIMEOUT_MS) client.Reset();
    }
}

void Peer::OnTimeElapsed(u32 elapsedMs) {
    CheckForNews(elapsedMs);
    DisconnectSilentPlayers(elapsedMs);
    constexpr u32 TICK_MS = 50;
    for (m_sinceTickMs += elapsedMs; m_sinceTickMs >= TICK_MS; m_sinceTickMs -= TICK_MS) m_game.Tick(TICK_MS);
    const u64 nowMs = m_listener.GetTimeMs();
    m_tickets.remove_if([&](PeerTicket & ticket) {
        const GamePlayer * const player = FindActivePlayer(*ticket.character);
        if (player) ticket.expiryMs = nowMs + TICKET_MS;
        const bool hasLeft =
            ticket.wasUsed && player && player->hasLoadedMap && player->instance->key != ticket.instanceKey;
        return hasLeft || ticket.expiryMs < nowMs;
    });
    SaveIfNeeded(elapsedMs);
}

// --- messages

bool Peer::TakeSimulatedFault(const PeerMessage & message, PeerFault * result) {
    const auto found = std::find_if(m_faults.begin(), m_faults.end(), [&](const PeerFault & fault) {
        return !fault.messageId || fault.messageId == message.id;
    });
    if (found == m_faults.end()) return false;
    *result = *found;
    m_faults.erase(found);
    return true;
}

void Peer::OnMessage(PeerClient & client, const PeerMessage & message) {
    PeerFault fault;
    if (!TakeSimulatedFault(message, &fault)) return HandleMessage(client, message, 0);
    if (fault.kind == PeerFault::DELAY) client.sendNotBeforeMs = m_listener.GetTimeMs() + fault.value;
    if (fault.kind != PeerFault::IGNORE && fault.kind != PeerFault::DISCONNECT)
        HandleMessage(client, message, fault.kind == PeerFault::REFUSE ? fault.value : 0);
    if (fault.kind == PeerFault::DISCONNECT_AFTER) client.wire.TakeOutput();  // without the answer
    if (fault.kind == PeerFault::DISCONNECT || fault.kind == PeerFault::DISCONNECT_AFTER) client.Reset();
}

void Peer::HandleMessage(PeerClient & client, const PeerMessage & message, u32 simulatedError) {
    if (FindPlayer(client)) return OnGameMessage(client, message, simulatedError);
    LoginSession & session = *static_cast<LoginSession *>(client.session.get());
    session.simulatedError = simulatedError;
    OnLoginMessage(session, message);
    session.simulatedError = 0;
}

void Peer::OnLoginMessage(LoginSession & session, const PeerMessage & message) {
    ForEachLoginHandler([&](const LoginHandler & handler) {
        if (handler.messageId == message.id) handler.call(session, message.record.data());
    });
}

void Peer::OnGameMessage(PeerClient & client, const PeerMessage & message, u32 simulatedError) {
    constexpr f32 SERVER_LOAD = 0.05f;
    GamePlayer & player = *FindPlayer(client);
    client.idleMs = 0;
    if (const auto * ping = message.As<GamePing>())
        return client.Send(GamePong{.time = ping->time, .load = SERVER_LOAD});
    if (const auto * enter = message.As<GameEnterRequest>()) return OnEnterRequest(client, *enter);
    player.simulatedError = simulatedError;
    m_game.Receive(&player, message);
    player.simulatedError = 0;
}

void Peer::RemoveFromGame(const GameCharacter & character) {
    for (PeerClient & client : m_listener.Clients()) {
        GamePlayer * player = FindPlayer(client);
        if (!player || player->character != &character) continue;
        m_game.Leave(player);
        player->character = nullptr;
        client.Send(MissionTravelMsg{.result = NET_LOGGED_IN_ELSEWHERE});
        client.Close();
    }
}

// Observers watch matches only (gameobserver.cpp): anywhere else they play again.
static bool UpdateIsObserver(const PeerTicket & ticket) {
    auto & saveData = ticket.character->saveData;
    if (!IsMapOfType(ticket.instanceKey.map, MISSION_TYPE_MATCH)) saveData.erase(SAVE_KEY_IS_OBSERVER);
    return saveData.contains(SAVE_KEY_IS_OBSERVER);
}

// The ticket stays valid, so that the player can return after losing the connection.
void Peer::OnEnterRequest(PeerClient & client, const GameEnterRequest & request) {
    GamePlayer & player = *FindPlayer(client);
    const auto ticket = std::find_if(m_tickets.begin(), m_tickets.end(), [&](const PeerTicket & candidate) {
        return candidate.tokenA == request.tokenA && candidate.tokenB == request.tokenB;
    });
    if (ticket == m_tickets.end() || player.character) {
        client.Send(MissionTravelMsg{.result = NET_RECONNECT_EXPIRED});
        return client.Close();
    }
    // The client has missed this journey, or its arrival there.
    const GamePartyGroup * const laterGroup =
        GameFindLaterGroup(m_game, *ticket->character, ticket->lastTravelId);
    if (laterGroup && laterGroup->instanceKey != ticket->instanceKey) {
        const PeerTicket & newTicket =
            AddTicket(*ticket->account, *ticket->character, laterGroup->instanceKey);
        return client.Send(MissionTravelMsg{.map = laterGroup->instanceKey.map,
                                            .server = GetAddress(),
                                            .tokenA = newTicket.tokenA,
                                            .tokenB = newTicket.tokenB});
    }
    RemoveFromGame(*ticket->character);
    player.peer = this;
    player.account = ticket->account;
    player.character = ticket->character;
    player.isObserver = ticket->account->role == PEER_ROLE_OBSERVER || UpdateIsObserver(*ticket);
    player.sendBytes = [&client](std::vector<u8> data) { client.wire.SendEncoded(std::move(data)); };
    player.previousMap = ticket->character->lastInstanceKey.map;
    player.arrivalPortalMap = ticket->arrivalPortalMap;
    ticket->wasUsed = true;
    GameSaveData & saveData = player.character->saveData;
    if (ticket->instanceKey.map < MAP_COUNT && GameIsPublicOutpost(ticket->instanceKey.map))
        saveData[SAVE_KEY_LAST_TOWN] = std::to_string(ticket->instanceKey.map);
    else  // older versions only saved the home map
        saveData.try_emplace(SAVE_KEY_LAST_TOWN, saveData[SAVE_KEY_HOME_MAP]);
    if (player.previousMap && player.previousMap < MAP_COUNT &&
        !IsMapOfType(player.previousMap, MISSION_TYPE_GUILD_HALL) && !GameIsPartyInstance(player.previousMap))
        saveData[SAVE_KEY_HOME_MAP] = std::to_string(player.previousMap);
    if (!GameIsPartyInstance(ticket->instanceKey.map))
        saveData.erase(SAVE_KEY_GUILD_HALL);
    else if (IsMapOfType(player.previousMap, MISSION_TYPE_GUILD_HALL))
        saveData[SAVE_KEY_GUILD_HALL] = std::to_string(player.character->lastInstanceKey.district);
    ticket->character->lastInstanceKey = ticket->instanceKey;
    if (!IsSharedByTerritories(ticket->instanceKey.map) && !player.isObserver)
        saveData[SAVE_KEY_DISTRICT] = std::to_string(ticket->instanceKey.territory) + " " +
                                      std::to_string(ticket->instanceKey.language);
    if (ticket->instanceKey.map != GAME_CREATION_MAP)
        ticket->account->saveData[SAVE_KEY_LAST_PLAYED].assign(std::begin(player.character->key.bytes),
                                                               std::end(player.character->key.bytes));
    saveData[SAVE_KEY_TICKET] = std::to_string(ticket->tokenA) + " " + std::to_string(ticket->tokenB);
    m_accounts.MarkChanged();
    m_game.Enter(&player, ticket->instanceKey);
}
