// Movement along paths. The agents themselves are moved by engine/agent, the same way here and in the clients.
#include "base/rtl/time.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include <algorithm>
#include <cmath>
#include <numbers>
#include <ranges>

MapPos GameGetMapPos(GameInstance & instance, const GameAgent & agent) {
    const PropContextScope scope(GameGetWorld(instance).context);
    return AgentGetServerPosition(agent.id);
}
Coord2f GameGetPosition(GameInstance & instance, const GameAgent & agent) {
    const MapPos mapPos = GameGetMapPos(instance, agent);
    return {mapPos.x, mapPos.y};
}

Coord2f GamePredictPosition(GameInstance & instance, const GameAgent & agent, f32 secondsAhead) {
    const Coord2f position = GameGetPosition(instance, agent);
    if (agent.waypoints.empty()) return position;
    const f32 dx = agent.waypoints.front().x - position.x, dy = agent.waypoints.front().y - position.y;
    const f32 waypointDistance = std::hypot(dx, dy);
    f32 distance = agent.maxSpeed * agent.moveSpeed * secondsAhead;
    const GameAgent * const attackTarget =
        agent.order.kind == GameOrder::ATTACK ? GameFindAgent(instance, agent.order.targetId) : nullptr;
    if (attackTarget && attackTarget->waypoints.empty())  // the agent will stop in range of its target
        distance = std::min(
            distance, std::max(GameGetDistance(instance, agent, *attackTarget) - agent.weapon.range, 0.0f));
    const f32 fraction = distance < waypointDistance ? distance / waypointDistance : 1;
    return {position.x + fraction * dx, position.y + fraction * dy};
}

f32 GameGetGroundZ(GameInstance & instance, const Coord2f & point) {
    const PropContextScope scope(GameGetWorld(instance).context);
    return GameGetMapGroundZ(point);
}

bool GameIsWalking(GameInstance & instance, const GameAgent & agent) {
    const PropContextScope scope(GameGetWorld(instance).context);
    return AgentIsServerMoving(agent.id);
}

static void WalkToWaypoint(GameInstance & instance, GameAgent & agent, u32 currentPlane) {
    const MapPos & waypoint = agent.waypoints.front();
    GameApplyAndBroadcast(instance, AgentMoveToPointMsg{.agent = agent.id,
                                                        .position = {waypoint.x, waypoint.y},
                                                        .plane = waypoint.plane,
                                                        .currentPlane = currentPlane});
}

template <class PathFinder>
static void StartPath(GameInstance & instance, GameAgent & agent, MapPos start, f32 moveSpeed, u32 facingCode,
                      const PathFinder & findPath) {
    if (agent.IsDead()) return;
    {
        const PropContextScope scope(GameGetWorld(instance).context);
        // The agent's plane only changes at waypoints, and may be out of date.
        start = GameSnapToPlane(start);
        agent.waypoints = findPath(start);
    }
    if (agent.moveSpeed != moveSpeed || agent.facingCode != facingCode)
        GameApplyAndBroadcast(
            instance, AgentMoveSpeedMsg{.agent = agent.id, .moveSpeed = moveSpeed, .facing = facingCode});
    agent.moveSpeed = moveSpeed;
    agent.facingCode = facingCode;
    WalkToWaypoint(instance, agent, start.plane);
}

void GameWalkTo(GameInstance & instance, GameAgent & agent, const MapPos & destination, f32 moveSpeed,
                u32 facingCode) {
    StartPath(instance, agent, GameGetMapPos(instance, agent), moveSpeed, facingCode,
              [&](const MapPos & start) { return GameFindPath(start, destination); });
}

void GameWalkBy(GameInstance & instance, GameAgent & agent, const MapPos & start, const Coord2f & delta,
                f32 moveSpeed, u32 facingCode) {
    StartPath(instance, agent, start, moveSpeed, facingCode,
              [&](const MapPos & from) { return GameFindSlidingPath(from, delta); });
}

void GameHalt(GameInstance & instance, GameAgent & agent) {
    agent.waypoints.clear();
    if (GameIsWalking(instance, agent)) GameApplyAndBroadcast(instance, AgentStopMsg{.agent = agent.id});
}

void GameTurnToward(GameInstance & instance, GameAgent & agent, const Coord2f & point) {
    constexpr f32 ALIGNED_COSINE = 0.99f;  // smaller turns are skipped
    constexpr u32 FORWARD_CODE = 1;
    AgentAddMsg agentState;
    {
        const PropContextScope scope(GameGetWorld(instance).context);
        if (!AgentGetState(agent.id, &agentState)) return;
    }
    const Coord2f position = GameGetPosition(instance, agent);
    const f32 dx = point.x - position.x, dy = point.y - position.y, distance = std::hypot(dx, dy);
    if (distance < 1 ||
        (dx * agentState.direction.x + dy * agentState.direction.y) / distance > ALIGNED_COSINE)
        return;
    GameApplyAndBroadcast(instance, AgentFacingMsg{.agent = agent.id,
                                                   .direction = {dx / distance, dy / distance},
                                                   .facing = FORWARD_CODE});
}

void GameTeleport(GameInstance & instance, GameAgent & agent, const MapPos & point) {
    agent.waypoints.clear();
    GameApplyAndBroadcast(
        instance, AgentTeleportMsg{.agent = agent.id, .position = {point.x, point.y}, .plane = point.plane});
}

// --- free positions

bool GameIsPositionFree(GameInstance & instance, const MapPos & position, const GameAgent & agent) {
    constexpr f32 MIN_DISTANCE = 45;
    const auto isTooClose = [&](const auto & idAndAgent) {
        const GameAgent & other = idAndAgent.second;
        const bool isTargetingAgent = agent.id && other.order.targetId == agent.id;
        const bool stepsAside = GameIsRealPlayer(agent) && (!GameIsRealPlayer(other) || isTargetingAgent);
        const bool isTarget = agent.order.kind != GameOrder::FOLLOW && agent.order.targetId == other.id;
        if (other.id == agent.id || other.type != agent.type || other.IsDead() || stepsAside || isTarget)
            return false;
        const MapPos otherPosition =
            other.waypoints.empty() ? GameGetMapPos(instance, other) : other.waypoints.back();
        return std::hypot(otherPosition.x - position.x, otherPosition.y - position.y) < MIN_DISTANCE;
    };
    if (std::ranges::any_of(GameGetWorld(instance).agents, isTooClose)) return false;
    const PropContextScope scope(GameGetWorld(instance).context);
    // Paths leave room for a person beside walls and crates, but not for a wolf.
    constexpr f32 BODY_RADIUS = 30;
    constexpr u32 DIRECTIONS = 8;
    const auto isFreeInDirection = [&](u32 i) {
        const f32 angle = static_cast<f32>(i) * 2 * std::numbers::pi_v<f32> / DIRECTIONS;
        return GameIsWalkable({position.x + BODY_RADIUS * std::cos(angle),
                               position.y + BODY_RADIUS * std::sin(angle), position.plane});
    };
    return GameIsWalkable(position) &&
           (GameIsRealPlayer(agent) ||
            std::ranges::all_of(std::views::iota(0u, DIRECTIONS), isFreeInDirection));
}

MapPos GameFindFreePosition(GameInstance & instance, const MapPos & center, const GameAgent & agent) {
    constexpr f32 RING_SPACING = 60;
    constexpr u32 POSITIONS_PER_RING = 6, RINGS = 5;  // 1, 6, 12, 18 ... positions
    for (u32 ring = 0; ring <= RINGS; ++ring)
        for (u32 count = std::max(POSITIONS_PER_RING * ring, 1u), i = 0; i < count; ++i) {
            const f32 radius = RING_SPACING * static_cast<f32>(ring),
                      angle = static_cast<f32>(i) * 2 * std::numbers::pi_v<f32> / static_cast<f32>(count);
            const MapPos candidate = {center.x + radius * std::cos(angle),
                                      center.y + radius * std::sin(angle), center.plane};
            if (GameIsPositionFree(instance, candidate, agent)) return candidate;
        }
    return center;
}

// --- ticks

// Townspeople must not stop right in front of a player, where they would fill the screen. They only choose
// destinations that are out of the way, and choose another one immediately when they are blocked.
static void Wander(GameInstance & instance, GameAgent & agent) {
    constexpr u32 MAX_WANDER_DISTANCE = 400, AVERAGE_PAUSE_TICKS = 200;
    constexpr f32 WALK_SPEED_FRACTION = 80.0f / 235;
    if (!agent.waypoints.empty() || agent.IsDead() || agent.order.kind) return;
    const bool isTownsperson = agent.team == GAME_TEAM_NEUTRAL;
    if (!(isTownsperson && agent.isBlocked) && GameRandomBelow(instance, AVERAGE_PAUSE_TICKS)) return;
    const auto randomOffset = [&] {
        return static_cast<f32>(GameRandomBelow(instance, 2 * MAX_WANDER_DISTANCE)) - MAX_WANDER_DISTANCE;
    };
    const Coord2f destination = {agent.spawnPoint.x + randomOffset(), agent.spawnPoint.y + randomOffset()};
    if (!isTownsperson || GameCanWandererStandAt(instance, destination))
        GameWalkTo(instance, agent, {destination.x, destination.y}, WALK_SPEED_FRACTION);
}

// Gives up the path if the agent has stopped before the waypoint, blocked by another agent or an obstacle.
static void ContinuePath(GameInstance & instance, GameAgent & agent) {
    constexpr f32 ARRIVAL_TOLERANCE = 2;
    if (agent.waypoints.empty() || GameIsWalking(instance, agent)) return;
    const Coord2f position = GameGetPosition(instance, agent);
    const MapPos waypoint = agent.waypoints.front();
    agent.waypoints.pop_front();
    agent.isBlocked = std::hypot(waypoint.x - position.x, waypoint.y - position.y) > ARRIVAL_TOLERANCE;
    if (agent.isBlocked) agent.waypoints.clear();
    if (!agent.waypoints.empty()) WalkToWaypoint(instance, agent, GameGetMapPos(instance, agent).plane);
}

// Halts a townsperson whom detours around others lead back and forth forever.
static void StopIfStuck(GameInstance & instance, GameAgent & agent) {
    constexpr u32 INTERVAL_MS = 2000;
    constexpr f32 MIN_PROGRESS = 40;  // half a second's walk
    const u32 nowMs = GameGetWorld(instance).nowMs;
    const bool hasPath = !agent.waypoints.empty();
    if (hasPath && TimeIsBefore(nowMs, agent.nextProgressCheckMs)) return;
    const Coord2f position = GameGetPosition(instance, agent), lastPosition = agent.lastProgressPosition;
    if (hasPath && std::hypot(position.x - lastPosition.x, position.y - lastPosition.y) < MIN_PROGRESS) {
        GameHalt(instance, agent);
        agent.isBlocked = true;
    }
    agent.nextProgressCheckMs = nowMs + INTERVAL_MS;
    agent.lastProgressPosition = position;
}

void GameWalkTick(GameInstance & instance) {
    for (auto & [id, agent] : GameGetWorld(instance).agents) {
        ContinuePath(instance, agent);
        if (agent.canWander && agent.team == GAME_TEAM_NEUTRAL) StopIfStuck(instance, agent);
        if (agent.canWander) Wander(instance, agent);
    }
}
