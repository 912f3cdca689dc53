#include "sandbox/peer/game/peergame.h"
#include "base/rtl/str.h"
#include "qv/comm/comm.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/comm.h"
#include "qv/state/msg/mscli.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/server/peer.h"
#include <algorithm>

const PeerTopic * const PEER_TOPICS[] = {
#define TOPIC(NAME) &PEER_##NAME,
    GAME_TOPICS(TOPIC) TOPIC(PARTYTRAVEL) TOPIC(PARTYINVITES) TOPIC(HENCHMEN) TOPIC(GUILDREQUESTS)
#undef TOPIC
};
// Chat lines and templates are stored by the client, so these topics have no server side.
const PeerTopic PEER_CHAT = {};
const PeerTopic PEER_ACCTCLITEMPLATE = {};

static thread_local PeerGame * t_game;
PeerGame * GetPeerGame() { return t_game; }

class GameScope {  // makes the game and its property context current
public:
    GameScope(PeerGame * game, PropContext * context)
        : m_scope(context), m_previous(std::exchange(t_game, game)) {}
    ~GameScope() {
        TextBufferRecycle();
        t_game = m_previous;
    }

private:
    PropContextScope m_scope;
    PeerGame * m_previous;
};

PeerGame::PeerGame() : m_context(PropContextCreate(PROP_CONTEXT_EMPTY)) {}
PeerGame::~PeerGame() { PropContextDestroy(m_context); }

void PeerGame::AddMessages(PeerMessageTable * table) {
    for (const PeerTopic * topic : PEER_TOPICS)
        for (const GameHandler & handler : topic->handlers)
            table->AddDefinition({handler.definition, handler.definition + handler.definitionSize});
}

static bool IsCreationInstance(const GameInstance & instance) {
    return instance.key.map == GAME_CREATION_MAP;
}
static bool IsCreationInstance(const GamePlayer & player) { return IsCreationInstance(*player.instance); }

template <class Target>
static bool HandlesInstance(const PeerTopic * topic, const Target & target) {
    return IsCreationInstance(target) == (topic == &PEER_MSCLICREATE);
}
template <class Hook, class Target, class... Args>
static void CallTopics(Hook PeerTopic::* hook, Target & target, Args &&... args) {
    for (const PeerTopic * topic : PEER_TOPICS)
        if (topic->*hook && HandlesInstance(topic, target)) (topic->*hook)(target, args...);
}

void PeerGame::Enter(GamePlayer * player, const GameInstanceKey & instanceKey) {
    const GameScope scope(this, m_context);
    auto instance = std::find_if(m_instances.begin(), m_instances.end(), [&](const GameInstance & candidate) {
        return candidate.key == instanceKey;
    });
    if (instance == m_instances.end()) {
        instance = m_instances.emplace(instance);
        instance->key = instanceKey;
        CallTopics(&PeerTopic::onInstanceCreated, *instance);
    }
    player->instance = &*instance;
    u32 playerId = 1;  // the first free one
    const auto isTaken = [&](const GamePlayer * other) { return other->id == playerId; };
    while (std::any_of(instance->players.begin(), instance->players.end(), isTaken)) ++playerId;
    player->id = PlayerId{playerId};
    instance->players.push_back(player);
    CallTopics(&PeerTopic::onEnter, *player);
}

void PeerGame::SendWorld(GamePlayer * player) {
    const GameScope scope(this, m_context);
    CallTopics(&PeerTopic::onMapLoaded, *player);
    CallTopics(&PeerTopic::onSendAgents, *player);
    CallTopics(&PeerTopic::onWorldSent, *player);
}

void PeerGame::Leave(GamePlayer * player) {
    if (!player->instance) return;
    const GameScope scope(this, m_context);
    CallTopics(&PeerTopic::onSave, *player);
    CallTopics(&PeerTopic::onLeave, *player);
    GameInstance * instance = std::exchange(player->instance, nullptr);
    instance->players.remove(player);
    player->states = {};
    player->agentId = 0;
    RemoveDesertedInstances();
}

static bool IsDeserted(const GameInstance & instance) {
    return std::ranges::all_of(instance.players, [](const GamePlayer * player) { return player->isBot; });
}
void PeerGame::RemoveDesertedInstances() {
    m_instances.remove_if([this](const GameInstance & instance) {
        return IsDeserted(instance) && !(isPlayerExpected && isPlayerExpected(instance.key));
    });
}

void PeerGame::SavePlayers() {
    const GameScope scope(this, m_context);
    for (GameInstance & instance : m_instances)
        for (GamePlayer * player : instance.players) CallTopics(&PeerTopic::onSave, *player);
}

void PeerGame::Receive(GamePlayer * player, const PeerMessage & message) {
    const GameScope scope(this, m_context);
    // PEER_MSCLI handles arrival and departure in all instances.
    const auto canHandle = [=](const PeerTopic * topic) {
        return player->instance && (topic == &PEER_MSCLI || HandlesInstance(topic, *player));
    };
    for (const PeerTopic * topic : PEER_TOPICS)
        for (const GameHandler & handler : topic->handlers)
            if (handler.messageId == message.id && canHandle(topic))
                handler.call(*player, message.record.data());
}

void PeerGame::Tick(u32 elapsedMs) {
    const GameScope scope(this, m_context);
    RemoveDesertedInstances();
    for (GameInstance & instance : m_instances)
        if (!IsDeserted(instance)) CallTopics(&PeerTopic::onTick, instance, elapsedMs);
}

void PeerGame::Run(const std::function<void()> & call) {
    const GameScope scope(this, m_context);
    call();
}

bool GameIsOutpost(u32 map) {
    constexpr u32 NON_OUTPOST_TYPES = 1u << MISSION_TYPE_EXPLORABLE | 1u << MISSION_TYPE_MATCH |
                                      1u << MISSION_TYPE_MATCH_OF_PARTIES | 1u << MISSION_TYPE_HIDDEN |
                                      1u << MISSION_TYPE_TOURNAMENT;
    return !(NON_OUTPOST_TYPES >> ConstMissionGet(map).type & 1);
}

bool GameIsPublicOutpost(u32 map) {
    return GameIsOutpost(map) && ConstMissionGet(map).type != MISSION_TYPE_GUILD_HALL;
}

bool GameIsTown(u32 map) {
    const u32 type = ConstMissionGet(map).type;
    return type == MISSION_TYPE_TOWN || type == MISSION_TYPE_CAPITAL;
}

bool GameIsExplorable(u32 map) {
    return map < MAP_COUNT && ConstMissionGet(map).type == MISSION_TYPE_EXPLORABLE && map != MAP_BREAKWATER;
}

bool GameIsPartyInstance(u32 map) {
    return map == MAP_BREAKWATER || (map < MAP_COUNT && ConstMissionGet(map).type == MISSION_TYPE_MATCH);
}

TravelRequest GameMakeTravelRequest(u32 map, u32 district) {
    constexpr u32 ANY_LANGUAGE = ~0u;
    return {.map = map,
            .territory = static_cast<u32>(TERRITORY_UNCHANGED),
            .district = district,
            .language = ANY_LANGUAGE};
}

GamePlayer * PeerGame::FindPlayer(const std::u16string & name) {
    for (GameInstance & instance : m_instances)
        for (GamePlayer * player : instance.players) {
            const std::u16string & playerName = player->character->name;
            if (GameIsSameName(name, playerName)) return player;
        }
    return nullptr;
}

// --- travel

void GameTravelToInstance(GamePlayer & player, const GameInstanceKey & instanceKey, u32 arrivalPortalMap) {
    const PeerTicket & ticket =
        player.peer->AddTicket(*player.account, *player.character, instanceKey, arrivalPortalMap);
    player.Send(MissionTravelMsg{.map = instanceKey.map,
                                 .server = player.peer->GetAddress(),
                                 .tokenA = ticket.tokenA,
                                 .tokenB = ticket.tokenB});
}
void GameTravel(GamePlayer & player, const TravelRequest & target, u32 arrivalPortalMap) {
    GameInstanceKey instanceKey;
    const u32 refusal =
        player.simulatedError
            ? player.simulatedError
            : player.peer->FindDestination(*player.account, *player.character, target, &instanceKey);
    if (!refusal) return GameTravelToInstance(player, instanceKey, arrivalPortalMap);
    player.isTravelling = false;
    player.wasTravelRefused = true;
    player.Send(MissionTravelMsg{.result = refusal, .map = target.map});
}

// --- texts

bool GameIsSameName(const std::u16string & a, const std::u16string & b) {
    const auto lower = [](char16_t c) { return c >= 'A' && c <= 'Z' ? c | 32 : c; };
    return std::ranges::equal(a, b, {}, lower, lower);
}

std::string GameToUtf8(const char16_t * text) {
    std::string utf8(StrUtf8Bytes(text), 0);
    utf8.resize(StrToUtf8(utf8.data(), text, static_cast<u32>(utf8.size())));
    return utf8;
}

void GameSendNotice(GamePlayer & player, ChatChannel channel, const CodedChar * text) {
    ChatNoticeMsg msg = {.channel = channel};
    GameCopyText(msg.text, text);
    player.Send(msg);
}

constexpr u32 MAX_TEXT_CHARS = CHAT_NOTICE_CHARS / 2;  // some characters take two words in coded texts
void GameSendSystemText(GamePlayer & player, const std::u16string & text) {
    GameSendNotice(player, CHAT_NOTICE,
                   TextEncode(TEXT_PLAIN, {{TEXT_STR1, text.substr(0, MAX_TEXT_CHARS - 1).c_str()}}));
}
void GameSendSystemText(GamePlayer & player, const std::string & text) {
    char16_t wide[MAX_TEXT_CHARS];
    StrFromUtf8(wide, text.c_str(), ArrayLength(wide));
    GameSendSystemText(player, std::u16string(wide));
}
