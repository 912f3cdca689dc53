#include "sandbox/peer/game/gameworld.h"
#include "engine/agent/agrecord.h"
#include "qv/state/msg/chcli.h"

GameWorld & GameGetWorld(GameInstance & instance) { return instance.states.Get<GameWorld>(); }

u32 GameRandom(GameInstance & instance, u32 below) {
    return static_cast<u32>(GameGetWorld(instance).random() >> 4) % below;
}

void GameAfter(GameInstance & instance, u32 ms, std::function<void()> proc) {
    GameWorld & world = GameGetWorld(instance);
    world.timers.emplace(world.time + ms, std::move(proc));
}

// --- agents

GameAgent * GameFindAgent(GameInstance & instance, u32 id) {
    auto &     agents = GameGetWorld(instance).agents;
    const auto found = agents.find(id);
    return found == agents.end() ? nullptr : &found->second;
}

GameAgent * GameAgentOf(GamePlayer & player) {
    return player.instance && player.agent ? GameFindAgent(*player.instance, player.agent) : nullptr;
}

GameAgent & GameAdd(GameInstance & instance, GameAgent agent) {
    constexpr u32 LAST_ID = 65534;
    GameWorld &   world = GameGetWorld(instance);
    do world.lastId = world.lastId % LAST_ID + 1;
    while (world.agents.contains(world.lastId));
    agent.id = world.lastId;
    agent.pointTime = world.time;
    GameAgent & added = world.agents[agent.id] = std::move(agent);
    for (GamePlayer * player : instance.players)
        if (player->isInside) GameTellAgent(*player, added);
    return added;
}

void GameRemove(GameInstance & instance, u32 id) {
    if (!GameGetWorld(instance).agents.erase(id)) return;
    instance.SendInside(AgentRemove{.agent = id});
}

void GameTellAgent(GamePlayer & player, const GameAgent & agent) {
    const bool isWalking = agent.stopTime != 0;
    const auto target = isWalking ? agent.legs.front() : Coord2f{};
    player.Send(AgentAdd{.agent = agent.id,
                         .ownerData = agent.ownerData,
                         .def = agent.def,
                         .position = agent.point,
                         .plane = agent.plane,
                         .direction = agent.direction,
                         .facing = agent.facing,
                         .maxSpeed = agent.maxSpeed,
                         .moveSpeed = agent.moveSpeed,
                         .boundingRadius = agent.radius,
                         .teamToken = agent.team,
                         .teamRadius = agent.radius,
                         .timeStopMovement = agent.stopTime,
                         .pointTime = agent.pointTime,
                         .velocity = agent.velocity,
                         .targetPosition = target,
                         .targetPlane = agent.plane,
                         .segmentPosition = target,
                         .segmentPlane = agent.plane});
    if (agent.def != GAME_CHAR) return;
    if (!agent.name.empty()) {
        CharTellName name = {.agent = agent.id};
        GamePut(name.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, agent.name.c_str()}}));
        player.Send(name);
    }
    for (const PeerTopic * topic : PEER_TOPICS)
        if (topic->onAgent) topic->onAgent(player, agent);
    player.Send(CharTellStatus{.agent = agent.id, .status = agent.status});
    player.Send(CharUpdate{.kind = CHAR_UPDATE_LEVEL, .agent = agent.id, .value = agent.level});
    player.Send(CharUpdate{.kind = CHAR_UPDATE_MAX_ENERGY, .agent = agent.id, .value = agent.maxEnergy});
    player.Send(CharUpdate{.kind = CHAR_UPDATE_MAX_HEALTH, .agent = agent.id, .value = agent.maxHealth});
    player.Send(CharUpdateFloat{.kind = CHAR_UPDATE_ENERGY_NOW, .agent = agent.id, .value = agent.energy});
    player.Send(CharUpdateFloat{.kind = CHAR_UPDATE_HEALTH_NOW, .agent = agent.id, .value = agent.health});
    player.Send(
        CharTellAttackInterval{.agent = agent.id, .seconds = 0.001f * static_cast<f32>(agent.intervalMs)});
}
