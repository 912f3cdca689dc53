// Walking: from point to point of a path. Everything else happens in the agents' world, here and at the clients alike.
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/gameworld.h"
#include <cmath>

Coord2f GameWhere(GameInstance & instance, const GameAgent & agent) {
    const PropContextScope scope(GameGetWorld(instance).context);
    const MapPos           point = AgentGetServerPoint(agent.id);
    return {point.x, point.y};
}

bool GameIsWalking(GameInstance & instance, const GameAgent & agent) {
    const PropContextScope scope(GameGetWorld(instance).context);
    return AgentIsServerMoving(agent.id);
}

static void BeginLeg(GameInstance & instance, GameAgent & agent) {
    GameDrive(instance, AgentMove{.agent = agent.id,
                                  .position = agent.legs.front(),
                                  .plane = agent.plane,
                                  .currentPlane = agent.plane});
}

void GameWalkTo(GameInstance & instance, GameAgent & agent, const Coord2f & point, f32 moveSpeed,
                u32 facing) {
    if (agent.IsDead()) return;
    agent.legs = GameFindPath(instance.place.map, GameWhere(instance, agent), point);
    if (agent.moveSpeed != moveSpeed || agent.facing != facing)
        GameDrive(instance, AgentMoveSpeed{.agent = agent.id, .moveSpeed = moveSpeed, .facing = facing});
    agent.moveSpeed = moveSpeed;
    agent.facing = facing;
    BeginLeg(instance, agent);
}

void GameHalt(GameInstance & instance, GameAgent & agent) {
    agent.legs.clear();
    if (GameIsWalking(instance, agent)) GameDrive(instance, AgentHalt{.agent = agent.id});
}

void GameFace(GameInstance & instance, GameAgent & agent, const Coord2f & point) {
    constexpr f32 WELL_ENOUGH = 0.99f;
    AgentAdd      now;
    {
        const PropContextScope scope(GameGetWorld(instance).context);
        if (!AgentDescribe(agent.id, &now)) return;
    }
    const Coord2f at = GameWhere(instance, agent);
    const f32     dx = point.x - at.x, dy = point.y - at.y, way = std::hypot(dx, dy);
    if (way < 1 || (dx * now.direction.x + dy * now.direction.y) / way > WELL_ENOUGH) return;
    GameDrive(instance, AgentFacing{.agent = agent.id, .direction = {dx / way, dy / way}, .facing = 1});
}

void GameJump(GameInstance & instance, GameAgent & agent, const Coord2f & point) {
    agent.legs.clear();
    GameDrive(instance, AgentPlace{.agent = agent.id, .position = point, .plane = agent.plane});
}

static void Stroll(GameInstance & instance, GameAgent & agent) {
    constexpr u32 STROLL = 400, PATIENCE = 200;  // units; ticks
    constexpr f32 WALK = 80.0f / 235;
    if (!agent.legs.empty() || agent.IsDead() || agent.order.kind || GameRandom(instance, PATIENCE)) return;
    const auto offset = [&] { return static_cast<f32>(GameRandom(instance, 2 * STROLL)) - STROLL; };
    GameWalkTo(instance, agent, {agent.home.x + offset(), agent.home.y + offset()}, WALK);
}

// Who has stopped short of his point, stood before somebody or something: he gives up.
static void GoOn(GameInstance & instance, GameAgent & agent) {
    constexpr f32 THERE = 2;
    if (agent.legs.empty() || GameIsWalking(instance, agent)) return;
    const Coord2f at = GameWhere(instance, agent), to = agent.legs.front();
    agent.legs.pop_front();
    if (std::hypot(to.x - at.x, to.y - at.y) > THERE) agent.legs.clear();
    if (!agent.legs.empty()) BeginLeg(instance, agent);
}

void GameWalkTick(GameInstance & instance) {
    for (auto & [id, agent] : GameGetWorld(instance).agents) {
        GoOn(instance, agent);
        if (agent.isStroller) Stroll(instance, agent);
    }
}
