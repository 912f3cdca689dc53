// Movement along paths. The agents themselves are moved by engine/agent, the same way here and in the clients.
#include "base/rtl/time.h"
#include "sandbox/content/maps/townprops.h"
#include "sandbox/content/people/sequences.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/gameworld.h"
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
    const bool usesSkill = agent.order.kind == GameOrder::SKILL;
    const GameAgent * const target = usesSkill || agent.order.kind == GameOrder::ATTACK
                                         ? GameFindAgent(instance, agent.order.targetId)
                                         : nullptr;
    if (target && target->waypoints.empty()) {  // the agent will stop in range of its target
        const f32 range = usesSkill ? GameGetSkillRange(agent, agent.order.slot) : agent.weapon.range;
        distance = std::min(distance, std::max(GameGetDistance(instance, agent, *target) - range, 0.0f));
    }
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
    // Companions who cannot come nearer to their leader wait. Otherwise they would run on the spot.
    constexpr f32 MIN_DISTANCE = 1;
    const MapPos & end = agent.waypoints.back();
    if (agent.isFollower && agent.order.kind == GameOrder::FOLLOW &&
        std::hypot(end.x - start.x, end.y - start.y) < MIN_DISTANCE)
        return GameHalt(instance, agent);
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
    constexpr f32 ATTACK_MARGIN = 16;  // attackers reach forwards with muzzles and arms
    constexpr f32 ARRIVAL_SECONDS = 1000;
    const auto isTooClose = [&](const auto & idAndAgent) {
        const GameAgent & other = idAndAgent.second;
        const bool isTargetingAgent = agent.id && other.order.targetId == agent.id;
        const bool stepsAside = GameIsRealPlayer(agent) && (!GameIsRealPlayer(other) || isTargetingAgent);
        const bool isTarget = agent.order.kind != GameOrder::FOLLOW && agent.order.targetId == other.id;
        // Attackers stand beside their target, but do not retreat from one that runs towards them.
        const bool ignoresTarget = isTarget && (GameIsRealPlayer(agent) || !other.waypoints.empty());
        if (other.id == agent.id || other.type != agent.type || other.IsDead() || stepsAside || ignoresTarget)
            return false;
        // Players run towards a foe itself, but stop in range of it. Other players only react when they have stopped:
        // of two who arrive together, both would step aside.
        const bool isStopPredictable = !GameIsRealPlayer(agent) && GameIsRealPlayer(other);
        const Coord2f otherPosition =
            other.waypoints.empty() || (isStopPredictable && other.waypoints.size() == 1)
                ? GamePredictPosition(instance, other, ARRIVAL_SECONDS)
                : Coord2f{other.waypoints.back().x, other.waypoints.back().y};
        return std::hypot(otherPosition.x - position.x, otherPosition.y - position.y) <
               agent.bodyRadius + other.bodyRadius + (isTarget ? ATTACK_MARGIN : 0);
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

MapPos GameFindFreePosition(GameInstance & instance, const MapPos & center, const GameAgent & agent,
                            GameFreePositions candidates) {
    constexpr f32 RING_SPACING = 60;
    constexpr u32 POSITIONS_PER_RING = 6, RINGS = 5;  // 1, 6, 12, 18 ... positions
    for (u32 ring = 0; ring <= RINGS; ++ring)
        for (u32 count = std::max(POSITIONS_PER_RING * ring, 1u), i = 0; i < count; ++i) {
            const f32 radius = RING_SPACING * static_cast<f32>(ring),
                      angle = static_cast<f32>(i) * 2 * std::numbers::pi_v<f32> / static_cast<f32>(count);
            const MapPos candidate = {center.x + radius * std::cos(angle),
                                      center.y + radius * std::sin(angle), center.plane};
            if (GameIsPositionFree(instance, candidate, agent) &&
                (candidates == GAME_ALL_FREE_POSITIONS || !GameIsBehindWall(instance, center, candidate)))
                return candidate;
        }
    return center;
}

bool GameCanWandererStandAt(GameInstance & instance, const Coord2f & point) {
    constexpr f32 MIN_DISTANCE = 45, MIN_PLAYER_DISTANCE = 180;
    const u32 mapFile = GameGetMap(instance.key.map).file;
    const auto isNear = [&](const Coord2f & other, f32 maxDistance) {
        return std::hypot(other.x - point.x, other.y - point.y) < maxDistance;
    };
    const auto isNearTownPlace = [&](u32 townPlace) {
        return isNear(TownGetPlace(mapFile, townPlace).point, MIN_DISTANCE);
    };
    const auto isNearPlayer = [&](const auto & idAndAgent) {
        return idAndAgent.second.player &&
               isNear(GameGetPosition(instance, idAndAgent.second), MIN_PLAYER_DISTANCE);
    };
    const bool isDry = GameGetGroundZ(instance, point) <= 0,
               isArrivalPoint = isNear(GameGetMap(instance.key.map).spawn, MIN_PLAYER_DISTANCE);
    return isDry && !isArrivalPoint &&
           std::ranges::none_of(std::views::iota(0u, u32{TOWN_PLACE_COUNT}), isNearTownPlace) &&
           std::ranges::none_of(GameGetWorld(instance).agents, isNearPlayer) &&
           GameIsPositionFree(instance, {point.x, point.y});
}

// --- ticks

static bool IsWanderingTownsperson(const GameAgent & agent) {
    return agent.canWander && agent.team == GAME_TEAM_NEUTRAL;
}

static bool IsTownsperson(const GameAgent & agent) {
    return agent.team == GAME_TEAM_NEUTRAL && agent.type == GAME_AGENT_CHARACTER && !agent.player;
}

// Returns somebody else who stands near this position, or null.
static GameAgent * FindCompany(GameInstance & instance, const GameAgent & agent, const Coord2f & position,
                               f32 maxDistance,
                               bool (*isSuitable)(const GameAgent &) = IsWanderingTownsperson) {
    for (auto & [id, other] : GameGetWorld(instance).agents) {
        if (id == agent.id || !isSuitable(other) || !other.waypoints.empty()) continue;
        const Coord2f otherPosition = GameGetPosition(instance, other);
        if (std::hypot(otherPosition.x - position.x, otherPosition.y - position.y) < maxDistance)
            return &other;
    }
    return nullptr;
}
constexpr f32 TALKING_DISTANCE = 75;

static Coord2f ChooseDestination(GameInstance & instance, const GameAgent & agent, bool wantsCompany) {
    const u32 maxDistance = agent.team == GAME_TEAM_NEUTRAL ? 400 : 130;  // groups of monsters stay together
    constexpr f32 MEETING_DISTANCE = 60;
    const GameAgent * const other =
        wantsCompany ? FindCompany(instance, agent, agent.spawnPoint, static_cast<f32>(maxDistance))
                     : nullptr;
    if (other) {
        const Coord2f from = GameGetPosition(instance, agent), to = GameGetPosition(instance, *other);
        const f32 dx = from.x - to.x, dy = from.y - to.y,
                  fraction = MEETING_DISTANCE / std::max(std::hypot(dx, dy), 1.0f);
        const bool isAlone = !FindCompany(instance, *other, to, TALKING_DISTANCE);
        if (isAlone) return {to.x + fraction * dx, to.y + fraction * dy};
    }
    const auto randomOffset = [&] {
        return static_cast<f32>(GameRandomBelow(instance, 2 * maxDistance)) - static_cast<f32>(maxDistance);
    };
    return {agent.spawnPoint.x + randomOffset(), agent.spawnPoint.y + randomOffset()};
}

static f32 DistanceToSegment(const Coord2f & point, const MapPos & from, const MapPos & to) {
    const f32 dx = to.x - from.x, dy = to.y - from.y, lengthSq = std::max(dx * dx + dy * dy, 1.0f),
              fraction =
                  std::clamp(((point.x - from.x) * dx + (point.y - from.y) * dy) / lengthSq, 0.0f, 1.0f);
    return std::hypot(from.x + fraction * dx - point.x, from.y + fraction * dy - point.y);
}

// Whether nobody stands beside the path: townspeople would squeeze through groups, and walk through players, who do
// not collide. Those who already stand together can part.
static bool IsPathFree(GameInstance & instance, const GameAgent & agent,
                       const std::deque<MapPos> & waypoints) {
    constexpr f32 MIN_DISTANCE = 50;
    const MapPos position = GameGetMapPos(instance, agent);
    return std::ranges::none_of(GameGetWorld(instance).agents, [&](const auto & idAndAgent) {
        const GameAgent & other = idAndAgent.second;
        if (other.id == agent.id || other.type != agent.type || !other.waypoints.empty()) return false;
        const Coord2f otherPosition = GameGetPosition(instance, other);
        const f32 distance = std::hypot(otherPosition.x - position.x, otherPosition.y - position.y),
                  minDistance = std::min(MIN_DISTANCE, distance - 1);
        MapPos from = position;
        return std::ranges::any_of(waypoints, [&](const MapPos & waypoint) {
            return DistanceToSegment(otherPosition, std::exchange(from, waypoint), waypoint) < minDistance;
        });
    });
}
static std::deque<MapPos> FindPath(GameInstance & instance, const GameAgent & agent,
                                   const Coord2f & destination) {
    const MapPos position = GameGetMapPos(instance, agent);
    const PropContextScope scope(GameGetWorld(instance).context);
    return GameFindPath(GameSnapToPlane(position), {destination.x, destination.y});
}

static bool HasJustTalked(GameInstance & instance, const GameAgent & agent) {
    constexpr u32 PAUSE_AFTER_TALK_MS = 10000;
    const auto & [listenerId, talkMs] = agent.lastInteraction;
    return listenerId && GameGetWorld(instance).nowMs - talkMs < PAUSE_AFTER_TALK_MS;
}

// Townspeople must not stop right in front of a player, where they would fill the screen. They only choose
// destinations that are out of the way, and choose another one immediately when they are blocked.
static void Wander(GameInstance & instance, GameAgent & agent) {
    constexpr u32 AVERAGE_PAUSE_TICKS = 200, AVERAGE_TOWN_PAUSE_TICKS = 80, COMPANY_ODDS = 2;
    constexpr f32 MONSTER_SPEED_FRACTION = 80.0f / 235, TOWN_SPEED_FRACTION = SPEED_WALK / SPEED_RUN;
    if (!agent.waypoints.empty() || agent.IsDead() || agent.order.kind || HasJustTalked(instance, agent))
        return;
    const bool isTownsperson = agent.team == GAME_TEAM_NEUTRAL;
    const bool isAlone =
        isTownsperson && !FindCompany(instance, agent, GameGetPosition(instance, agent), TALKING_DISTANCE);
    if (!(isTownsperson && agent.isBlocked) &&
        GameRandomBelow(instance, isAlone ? AVERAGE_TOWN_PAUSE_TICKS : AVERAGE_PAUSE_TICKS))
        return;
    const bool wantsCompany = isAlone && !GameRandomBelow(instance, COMPANY_ODDS);
    const Coord2f destination = ChooseDestination(instance, agent, wantsCompany);
    const bool isFree = isTownsperson
                            ? GameCanWandererStandAt(instance, destination) &&
                                  IsPathFree(instance, agent, FindPath(instance, agent, destination))
                            : GameIsPositionFree(instance, {destination.x, destination.y}, agent);
    agent.isBlocked = isTownsperson && !isFree;
    if (isFree)
        GameWalkTo(instance, agent, {destination.x, destination.y},
                   isTownsperson ? TOWN_SPEED_FRACTION : MONSTER_SPEED_FRACTION);
}

// Two townspeople who meet turn to each other. Those with a fixed place keep their direction, and those who talk to a
// player.
static void GreetCompany(GameInstance & instance, GameAgent & agent) {
    const Coord2f position = GameGetPosition(instance, agent);
    GameAgent * const other = FindCompany(instance, agent, position, TALKING_DISTANCE, IsTownsperson);
    if (!other) return;
    GameTurnToward(instance, agent, GameGetPosition(instance, *other));
    if (other->canWander && !HasJustTalked(instance, *other)) GameTurnToward(instance, *other, position);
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
    if (!agent.waypoints.empty())
        return WalkToWaypoint(instance, agent, GameGetMapPos(instance, agent).plane);
    if (IsWanderingTownsperson(agent)) GreetCompany(instance, agent);
}

void GameWalkTick(GameInstance & instance) {
    for (auto & [id, agent] : GameGetWorld(instance).agents) {
        ContinuePath(instance, agent);
        if (IsWanderingTownsperson(agent) && !agent.waypoints.empty() &&
            !IsPathFree(instance, agent, agent.waypoints)) {  // somebody has stopped there
            GameHalt(instance, agent);
            agent.isBlocked = true;
        }
        if (agent.canWander) Wander(instance, agent);
    }
}
