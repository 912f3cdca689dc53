// Walking: from point to point of a path. Everything else happens in the agents' world, here and at the clients alike.
#include "sandbox/peer/game/gamepeople.h"
#include <cmath>
#include <numbers>

MapPos GamePointOf(GameInstance & instance, const GameAgent & agent) {
    const PropContextScope scope(GameGetWorld(instance).context);
    return AgentGetServerPoint(agent.id);
}
Coord2f GameWhere(GameInstance & instance, const GameAgent & agent) {
    const MapPos point = GamePointOf(instance, agent);
    return {point.x, point.y};
}

Coord2f GameWhereSoon(GameInstance & instance, const GameAgent & agent, f32 seconds) {
    const Coord2f at = GameWhere(instance, agent);
    if (agent.legs.empty()) return at;
    const f32 x = agent.legs.front().x - at.x, y = agent.legs.front().y - at.y, way = std::hypot(x, y);
    f32 goes = agent.maxSpeed * agent.moveSpeed * seconds;
    const GameAgent * const prey =
        agent.order.kind == GameOrder::ATTACK ? GameFindAgent(instance, agent.order.target) : nullptr;
    if (prey && prey->legs.empty())  // he stops where he can strike
        goes = std::min(goes, std::max(GameWayTo(instance, agent, *prey) - agent.arms.range, 0.0f));
    const f32 part = goes < way ? goes / way : 1;
    return {at.x + part * x, at.y + part * y};
}

f32 GameGround(GameInstance & instance, const Coord2f & point) {
    const PropContextScope scope(GameGetWorld(instance).context);
    return GameGroundAt(point);
}

bool GameIsWalking(GameInstance & instance, const GameAgent & agent) {
    const PropContextScope scope(GameGetWorld(instance).context);
    return AgentIsServerMoving(agent.id);
}

static void BeginLeg(GameInstance & instance, GameAgent & agent, u32 floor) {
    const MapPos & to = agent.legs.front();
    GameDrive(
        instance,
        AgentMove{.agent = agent.id, .position = {to.x, to.y}, .plane = to.plane, .currentPlane = floor});
}

// Until the end of a leg he is on the floor on which the leg begins: `from` is where the way does.
template <class F>
static void Begin(GameInstance & instance, GameAgent & agent, MapPos from, f32 moveSpeed, u32 facing,
                  const F & findWay) {
    if (agent.IsDead()) return;
    {
        const PropContextScope scope(GameGetWorld(instance).context);
        from = GameOnFloor(from);
        agent.legs = findWay(from);
    }
    if (agent.moveSpeed != moveSpeed || agent.facing != facing)
        GameDrive(instance, AgentMoveSpeed{.agent = agent.id, .moveSpeed = moveSpeed, .facing = facing});
    agent.moveSpeed = moveSpeed;
    agent.facing = facing;
    BeginLeg(instance, agent, from.plane);
}

void GameWalkTo(GameInstance & instance, GameAgent & agent, const MapPos & point, f32 moveSpeed, u32 facing) {
    Begin(instance, agent, GamePointOf(instance, agent), moveSpeed, facing,
          [&](const MapPos & from) { return GameFindPath(from, point); });
}

void GameWalkAlong(GameInstance & instance, GameAgent & agent, const MapPos & start, const Coord2f & way,
                   f32 moveSpeed, u32 facing) {
    Begin(instance, agent, start, moveSpeed, facing,
          [&](const MapPos & from) { return GameFindWay(from, way); });
}

void GameHalt(GameInstance & instance, GameAgent & agent) {
    agent.legs.clear();
    if (GameIsWalking(instance, agent)) GameDrive(instance, AgentHalt{.agent = agent.id});
}

void GameFace(GameInstance & instance, GameAgent & agent, const Coord2f & point) {
    constexpr f32 WELL_ENOUGH = 0.99f;
    AgentAdd now;
    {
        const PropContextScope scope(GameGetWorld(instance).context);
        if (!AgentDescribe(agent.id, &now)) return;
    }
    const Coord2f at = GameWhere(instance, agent);
    const f32 dx = point.x - at.x, dy = point.y - at.y, way = std::hypot(dx, dy);
    if (way < 1 || (dx * now.direction.x + dy * now.direction.y) / way > WELL_ENOUGH) return;
    GameDrive(instance, AgentFacing{.agent = agent.id, .direction = {dx / way, dy / way}, .facing = 1});
}

void GameJump(GameInstance & instance, GameAgent & agent, const MapPos & point) {
    agent.legs.clear();
    GameDrive(instance, AgentPlace{.agent = agent.id, .position = {point.x, point.y}, .plane = point.plane});
}

// --- room

bool GameIsFree(GameInstance & instance, const MapPos & point, const GameAgent & who) {
    constexpr f32 APART = 45, BODY = 20;  // walls keep a person from themselves, but a wolf is longer
    const auto isNear = [&](const auto & each) {
        const GameAgent & other = each.second;
        const bool isAfterWho = who.id && other.order.target == who.id;
        const bool makesRoom = GameIsPlayed(who) && (!GameIsPlayed(other) || isAfterWho);
        const bool isAtHim = who.order.kind != GameOrder::FOLLOW && who.order.target == other.id;
        if (other.id == who.id || other.def != who.def || other.IsDead() || makesRoom || isAtHim)
            return false;
        const MapPos at = other.legs.empty() ? GamePointOf(instance, other) : other.legs.back();
        return std::hypot(at.x - point.x, at.y - point.y) < APART;
    };
    if (std::ranges::any_of(GameGetWorld(instance).agents, isNear)) return false;
    const PropContextScope scope(GameGetWorld(instance).context);
    const f32 body = GameIsPlayed(who) ? 0 : BODY;
    return GameIsOpen(point) && GameIsOpen({point.x - body, point.y, point.plane}) &&
           GameIsOpen({point.x + body, point.y, point.plane}) &&
           GameIsOpen({point.x, point.y - body, point.plane}) &&
           GameIsOpen({point.x, point.y + body, point.plane});
}

MapPos GameFindRoom(GameInstance & instance, const MapPos & point, const GameAgent & who) {
    constexpr f32 APART = 60;
    constexpr u32 AROUND = 6, RINGS = 5;
    for (u32 ring = 0; ring <= RINGS; ++ring)
        for (u32 places = std::max(AROUND * ring, 1u), i = 0; i < places; ++i) {
            const f32 away = APART * static_cast<f32>(ring),
                      turn = static_cast<f32>(i) * 2 * std::numbers::pi_v<f32> / static_cast<f32>(places);
            const MapPos at = {point.x + away * std::cos(turn), point.y + away * std::sin(turn), point.plane};
            if (GameIsFree(instance, at, who)) return at;
        }
    return point;
}

// --- strollers

// Whoever stops right before a player hides the world from him. Townsfolk know that: they choose places that are free, and
// whom somebody holds up goes another way at once.
static void Stroll(GameInstance & instance, GameAgent & agent) {
    constexpr u32 STROLL = 400, PATIENCE = 200;  // units; ticks
    constexpr f32 WALK = 80.0f / 235;
    if (!agent.legs.empty() || agent.IsDead() || agent.order.kind) return;
    const bool isPolite = agent.team == GAME_TEAM_TOWN;
    if (!(isPolite && agent.isHeldUp) && GameRandom(instance, PATIENCE)) return;
    const auto offset = [&] { return static_cast<f32>(GameRandom(instance, 2 * STROLL)) - STROLL; };
    const Coord2f to = {agent.home.x + offset(), agent.home.y + offset()};
    if (!isPolite || GameIsOutOfTheWay(instance, to)) GameWalkTo(instance, agent, {to.x, to.y}, WALK);
}

// Who has stopped short of his point, stood before somebody or something: he gives up.
static void GoOn(GameInstance & instance, GameAgent & agent) {
    constexpr f32 THERE = 2;
    if (agent.legs.empty() || GameIsWalking(instance, agent)) return;
    const Coord2f at = GameWhere(instance, agent);
    const MapPos to = agent.legs.front();
    agent.legs.pop_front();
    agent.isHeldUp = std::hypot(to.x - at.x, to.y - at.y) > THERE;
    if (agent.isHeldUp) agent.legs.clear();
    if (!agent.legs.empty()) BeginLeg(instance, agent, GamePointOf(instance, agent).plane);
}

void GameWalkTick(GameInstance & instance) {
    for (auto & [id, agent] : GameGetWorld(instance).agents) {
        GoOn(instance, agent);
        if (agent.isStroller) Stroll(instance, agent);
    }
}
