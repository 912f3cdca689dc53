// Who walks goes straight from point to point at one speed, so that client and server know where he is at any time.
#include "engine/agent/agrecord.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/gameworld.h"
#include <cmath>

static Coord2f Along(const Coord2f & from, const Coord2f & direction, f32 way) {
    return {from.x + direction.x * way, from.y + direction.y * way};
}

Coord2f GameWhere(GameInstance & instance, const GameAgent & agent) {
    const u32 now = GameGetWorld(instance).time;
    if (!agent.stopTime) return agent.point;
    if (now >= agent.stopTime) return agent.legs.front();
    return Along(agent.point, agent.velocity, 0.001f * static_cast<f32>(now - agent.pointTime));
}

static void Stand(GameInstance & instance, GameAgent & agent, const Coord2f & point) {
    agent.point = point;
    agent.pointTime = GameGetWorld(instance).time;
    agent.velocity = {};
    agent.stopTime = 0;
}

// Codes 1 to 8 turn the body against the way that it goes.
static Coord2f Turned(const Coord2f & way, u32 facing) {
    static constexpr f32 ANGLES[] = {0,           0,          -0.7853982f, 0.7853982f, 3.1415927f,
                                     -2.3561945f, 2.3561945f, -1.5707964f, 1.5707964f};
    const f32            angle = facing < ArrayLength(ANGLES) ? ANGLES[facing] : 0, c = std::cos(angle),
              s = std::sin(angle);
    return {way.x * c - way.y * s, way.x * s + way.y * c};
}

static void BeginLeg(GameInstance & instance, GameAgent & agent) {
    const Coord2f target = agent.legs.front();
    const f32     dx = target.x - agent.point.x, dy = target.y - agent.point.y, way = std::hypot(dx, dy);
    const f32     speed = agent.maxSpeed * agent.moveSpeed;
    if (way >= 1) {
        const Coord2f ahead = {dx / way, dy / way};
        agent.velocity = {ahead.x * speed, ahead.y * speed};
        agent.direction = Turned(ahead, agent.facing);
    }
    agent.stopTime = agent.pointTime + std::max(1u, static_cast<u32>(std::floor(way * 1000 / speed)));
    instance.SendInside(AgentMove{agent.id, agent.id, target, agent.plane, agent.plane});
}

void GameWalkTo(GameInstance & instance, GameAgent & agent, const Coord2f & point, f32 moveSpeed,
                u32 facing) {
    if (agent.IsDead()) return;
    Stand(instance, agent, GameWhere(instance, agent));
    agent.legs = GameFindPath(instance.place.map, agent.point, point);
    if (agent.moveSpeed != moveSpeed || agent.facing != facing)
        instance.SendInside(AgentMoveSpeed{.agent = agent.id, .moveSpeed = moveSpeed, .facing = facing});
    agent.moveSpeed = moveSpeed;
    agent.facing = facing;
    BeginLeg(instance, agent);
}

void GameHalt(GameInstance & instance, GameAgent & agent) {
    if (!agent.stopTime) return;
    Stand(instance, agent, GameWhere(instance, agent));
    agent.legs.clear();
    instance.SendInside(AgentHalt{.agent = agent.id});
}

void GameFace(GameInstance & instance, GameAgent & agent, const Coord2f & point) {
    const Coord2f at = GameWhere(instance, agent);
    const f32     dx = point.x - at.x, dy = point.y - at.y, way = std::hypot(dx, dy);
    if (way < 1) return;
    const Coord2f direction = {dx / way, dy / way};
    if (direction.x * agent.direction.x + direction.y * agent.direction.y > 0.99f) return;
    agent.direction = direction;
    instance.SendInside(AgentFacing{.agent = agent.id, .direction = direction, .facing = 1});
}

void GameJump(GameInstance & instance, GameAgent & agent, const Coord2f & point) {
    Stand(instance, agent, point);
    agent.legs.clear();
    instance.SendInside(AgentPlace{.agent = agent.id, .position = point, .plane = agent.plane});
}

static void Stroll(GameInstance & instance, GameAgent & agent) {
    constexpr u32 STROLL = 400, PATIENCE = 200;  // units; ticks
    constexpr f32 WALK = 80.0f / 235;
    if (agent.stopTime || agent.IsDead() || agent.order.kind || GameRandom(instance, PATIENCE)) return;
    const auto offset = [&] { return static_cast<f32>(GameRandom(instance, 2 * STROLL)) - STROLL; };
    GameWalkTo(instance, agent, {agent.home.x + offset(), agent.home.y + offset()}, WALK);
}

void GameWalkTick(GameInstance & instance) {
    const u32 now = GameGetWorld(instance).time;
    for (auto & [id, agent] : GameGetWorld(instance).agents) {
        if (agent.stopTime && now >= agent.stopTime) {
            Stand(instance, agent, agent.legs.front());
            agent.legs.pop_front();
            if (!agent.legs.empty()) BeginLeg(instance, agent);
        }
        if (agent.isStroller) Stroll(instance, agent);
    }
}
