#include "sandbox/peer/game/gameworld.h"
#include "engine/agent/agent.h"
#include "engine/map/mapint.h"
#include "qv/char/chcli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/gdcli.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/growth/gamegrowth.h"

void GameWorld::Load(u32 mapId) {
    context = PropContextCreate(PROP_CONTEXT_EMPTY);  // holds the map and the agents
    const PropContextScope scope(context);
    map = GameLoadMap(mapId);
    AgentSetWorldBounds(map->params.rect);
    // The server needs no objects of its own for the agents.
    for (const u32 agentType : {GAME_AGENT_CHARACTER, GAME_AGENT_GADGET, GAME_AGENT_ITEM})
        AgentSetClassFactory(agentType, [](u32, u32, AgentClient *) {});
    AgentApply(AgentClockSetMsg{.time = nowMs});
}
GameWorld::~GameWorld() {
    if (!context) return;
    {
        const PropContextScope scope(context);
        GameFreeMap(map);
    }
    PropContextDestroy(context);
}

GameWorld & GameGetWorld(GameInstance & instance) {
    GameWorld & world = instance.states.Get<GameWorld>();
    if (!world.context) world.Load(instance.key.map);
    return world;
}

u32 GameRandomBelow(GameInstance & instance, u32 limit) {
    return static_cast<u32>(GameGetWorld(instance).random() >> 4) % limit;
}

void GameRunAfter(GameInstance & instance, u32 delayMs, std::function<void()> proc) {
    GameWorld & world = GameGetWorld(instance);
    world.timers.emplace(world.nowMs + delayMs, std::move(proc));
}

// --- agents

GameAgent * GameFindAgent(GameInstance & instance, u32 id) {
    auto & agents = GameGetWorld(instance).agents;
    const auto found = agents.find(id);
    return found == agents.end() ? nullptr : &found->second;
}

GameAgent * GameFindPlayerAgent(GamePlayer & player) {
    return player.instance && player.agentId ? GameFindAgent(*player.instance, player.agentId) : nullptr;
}

bool GameRefuseIfCrowded(GamePlayer & player) {
    constexpr usize MAX_AGENTS = 1000;  // each agent costs time on the server and all clients
    const bool isCrowded = GameGetWorld(*player.instance).agents.size() >= MAX_AGENTS;
    if (isCrowded) GameSendRefusal(player, REFUSED_AREA_FULL);
    return isCrowded;
}

// Players never collide with other agents, because clients would predict other positions than the server. Neither do
// dead agents, which would protect those behind them, and agents that leave a fight.
u32 GameGetAgentFlags(const GameAgent & agent) {
    constexpr u32 COLLIDES = 1;
    const bool canPass = agent.player || agent.IsDead() || agent.canPassThrough;
    return agent.type == GAME_AGENT_CHARACTER && !canPass ? COLLIDES : 0;
}

GameAgent & GameAddAgent(GameInstance & instance, GameAgent agent) {
    constexpr u32 MAX_ID = 65534;
    GameWorld & world = GameGetWorld(instance);
    do world.lastAgentId = world.lastAgentId % MAX_ID + 1;
    while (world.agents.contains(world.lastAgentId));
    agent.id = world.lastAgentId;
    GameAgent & newAgent = world.agents[agent.id] = std::move(agent);
    {
        const PropContextScope scope(world.context);  // which AgentApply changes
        AgentApply(AgentAddMsg{.agent = newAgent.id,
                               .ownerData = newAgent.ownerData,
                               .def = newAgent.type,
                               .flags = GameGetAgentFlags(newAgent),
                               .position = newAgent.initialPosition,
                               .direction = {1, 0},
                               .facing = newAgent.facingCode,
                               .maxSpeed = newAgent.maxSpeed,
                               .moveSpeed = newAgent.moveSpeed,
                               .boundingRadius = newAgent.radius,
                               .teamToken = newAgent.team,
                               .teamRadius = newAgent.radius});
    }
    for (GamePlayer * player : instance.players)
        if (player->hasLoadedMap) GameSendAgent(*player, newAgent);
    return newAgent;
}

void GameRemoveAgent(GameInstance & instance, u32 id) {
    if (!GameGetWorld(instance).agents.erase(id)) return;
    GameApplyAndBroadcast(instance, AgentRemoveMsg{.agent = id});
}

void GameBroadcastProperty(GameInstance & instance, const GameAgent & agent, GamePropertyProc sendProperty) {
    for (GamePlayer * viewer : instance.players)
        if (viewer->hasLoadedMap) sendProperty(*viewer, agent);
}
void GameBroadcastProperty(GamePlayer & player, GamePropertyProc sendProperty) {
    if (const GameAgent * const agent = GameFindPlayerAgent(player))
        GameBroadcastProperty(*player.instance, *agent, sendProperty);
}

void GameSendAgent(GamePlayer & player, const GameAgent & agent) {
    AgentAddMsg msg;
    {
        const PropContextScope scope(GameGetWorld(*player.instance).context);
        if (!AgentGetState(agent.id, &msg)) return;
    }
    if (agent.onBeforeSend) agent.onBeforeSend(player, const_cast<GameAgent &>(agent));
    player.Send(msg);
    if (agent.type == GAME_AGENT_GADGET && !agent.name.empty()) {
        GadgetNameMsg nameMsg = {.agent = agent.id};
        GameCopyText(nameMsg.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, agent.name.c_str()}}));
        player.Send(nameMsg);
    }
    for (const PeerTopic * topic : PEER_TOPICS)
        if (topic->onAgentSent) topic->onAgentSent(player, agent);
    if (agent.type != GAME_AGENT_CHARACTER) return;
    if (!agent.name.empty()) {
        CharNameMsg nameMsg = {.agent = agent.id};
        const std::u16string jobTitle = agent.jobTitle.empty() ? u"" : u" [" + agent.jobTitle + u"]";
        GameCopyText(nameMsg.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, (agent.name + jobTitle).c_str()}}));
        player.Send(nameMsg);
    }
    player.Send(CharStatusMsg{.agent = agent.id, .status = agent.status});
    const u32 level = agent.level == GAME_LEVEL_OF_VIEWER ? GameGetLevel(player) : agent.level;
    player.Send(CharUpdateMsg{.kind = CHAR_UPDATE_LEVEL, .agent = agent.id, .value = level});
    player.Send(CharUpdateMsg{.kind = CHAR_UPDATE_MAX_ENERGY, .agent = agent.id, .value = agent.maxEnergy});
    player.Send(CharUpdateMsg{.kind = CHAR_UPDATE_MAX_HEALTH, .agent = agent.id, .value = agent.maxHealth});
    player.Send(
        CharUpdateFloatMsg{.kind = CHAR_UPDATE_CURRENT_ENERGY, .agent = agent.id, .value = agent.energy});
    player.Send(CharUpdateFloatMsg{.kind = CHAR_UPDATE_ENERGY_RATE,
                                   .agent = agent.id,
                                   .value = GameGetEnergyRate(*player.instance, agent)});
    player.Send(
        CharUpdateFloatMsg{.kind = CHAR_UPDATE_CURRENT_HEALTH, .agent = agent.id, .value = agent.health});
    player.Send(
        CharUpdateFloatMsg{.kind = CHAR_UPDATE_HEALTH_RATE, .agent = agent.id, .value = agent.healthRate});
    if (agent.IsKnockedDown(GameGetWorld(*player.instance).nowMs) && !agent.IsDead())
        player.Send(CharUpdateFloatMsg{
            .kind = CHAR_UPDATE_KNOCK_DOWN,
            .agent = agent.id,
            .value = 0.001f * static_cast<f32>(agent.downUntilMs - GameGetWorld(*player.instance).nowMs)});
    player.Send(CharAttackIntervalMsg{.agent = agent.id,
                                      .intervalSeconds = 0.001f * static_cast<f32>(agent.weapon.intervalMs)});
}

void GameSendFocus(GamePlayer & player, u32 agentId) {
    constexpr u32 IS_CONTROLLED = 1;
    player.Send(AgentServerEventMsg{.agent = agentId, .param = IS_CONTROLLED});
}

void GameSendUpdate(GameInstance & instance, u32 kind, u32 agentId, u32 otherId, u32 value) {
    instance.Broadcast(CharUpdateMsg{.kind = kind, .agent = agentId, .otherAgent = otherId, .value = value});
}
void GameSendUpdateFloat(GameInstance & instance, u32 kind, u32 agentId, u32 otherId, f32 value) {
    instance.Broadcast(
        CharUpdateFloatMsg{.kind = kind, .agent = agentId, .otherAgent = otherId, .value = value});
}
void GameSetStatus(GameInstance & instance, GameAgent & agent, u32 status) {
    agent.status = status;
    instance.Broadcast(CharStatusMsg{.agent = agent.id, .status = status});
}

bool GameAgent::IsDead() const { return status & CHAR_STATUS_DEAD; }

bool GameIsFoe(const GameAgent & agent, const GameAgent & other) {
    return other.type == GAME_AGENT_CHARACTER && !other.IsDead() && !other.isReturningToSpawn &&
           other.team != agent.team && agent.team != GAME_TEAM_NEUTRAL && other.team != GAME_TEAM_NEUTRAL;
}
bool GameIsRealPlayer(const GameAgent & agent) { return agent.player && !agent.player->isBot; }
bool GameIsMonster(const GameAgent & agent) {
    return agent.team == GAME_TEAM_MONSTERS && !agent.player && !agent.isFollower;
}
f32 GameGetDistance(GameInstance & instance, const GameAgent & agent, const GameAgent & other) {
    const Coord2f from = GameGetPosition(instance, agent), to = GameGetPosition(instance, other);
    return std::hypot(to.x - from.x, to.y - from.y);
}
