// Orders of agents: they approach the target, then act. The AI of monsters is here, too.
#include "base/rtl/time.h"
#include "qv/char/chcli.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/gameworld.h"
#include "sandbox/peer/game/match/gamematch.h"
#include "sandbox/peer/game/mission/gamemission.h"
#include "sandbox/peer/game/people/gametalk.h"
#include <algorithm>
#include <cmath>

std::vector<GameOrder> GameGetOrders(const GameAgent & agent) {
    if (!agent.order.kind) return {};
    std::vector<GameOrder> orders = agent.order.next;
    orders.insert(orders.begin(), agent.order);
    orders[0].next.clear();
    return orders;
}
void GameSetOrders(GameAgent & agent, const std::vector<GameOrder> & orders) {
    GameOrder firstOrder = orders.empty() ? GameOrder{} : orders[0];
    if (orders.size() > 1) firstOrder.next.assign(orders.begin() + 1, orders.end());
    agent.order = firstOrder;
}

static f32 GetDistance(const Coord2f & a, const Coord2f & b) { return std::hypot(b.x - a.x, b.y - a.y); }

static f32 GetOrderRange(const GameAgent & agent) {
    constexpr f32 FOLLOW_RANGE = 160, TOUCH_RANGE = 110;
    switch (agent.order.kind) {
    case GameOrder::ATTACK: return agent.weapon.range;
    case GameOrder::SKILL: return GameGetSkillRange(agent, agent.order.slot);
    case GameOrder::FOLLOW: return FOLLOW_RANGE;
    default: return TOUCH_RANGE;
    }
}

// --- in range

// The last attack has not ended yet.
static bool IsAttackPending(GameInstance & instance, const GameAgent & agent) {
    return TimeIsBefore(GameGetWorld(instance).nowMs, agent.nextAttackMs);
}

static void PerformAttack(GameInstance & instance, GameAgent & agent, GameAgent & target) {
    constexpr u32 SLOW_ACTIONS_FACTOR = 2;
    if (IsAttackPending(instance, agent)) return;
    const GameWeapon weapon = agent.weapon;
    // Projectiles leave halfway through the client's animation.
    const u32 nowMs = GameGetWorld(instance).nowMs, releaseDelayMs = weapon.intervalMs / 2;
    const auto onImpact = [=, instancePointer = &instance](GameAgent & attacker, GameAgent & victim) {
        GameResolveAttack(*instancePointer, attacker, victim, weapon);
    };
    agent.nextAttackMs =
        nowMs + weapon.intervalMs * (agent.buffs[BUFF_SLOW_ACTIONS] ? SLOW_ACTIONS_FACTOR : 1);
    // Sent immediately, so that clients can start the animation in time.
    GameSendUpdate(instance, CHAR_UPDATE_ATTACK, agent.id, target.id);
    if (weapon.projectile) {
        agent.shotReleaseMs = nowMs + releaseDelayMs;
        // Aimed when it leaves the weapon: by then, a target that was hit before runs towards the attacker.
        return GameRunAfter(
            instance, releaseDelayMs, [=, &instance, agentId = agent.id, targetId = target.id] {
                const GameAgent * const attacker = GameFindAgent(instance, agentId);
                const GameAgent * const victim = GameFindAgent(instance, targetId);
                if (attacker && !attacker->IsDead() && victim)
                    GameLaunchProjectile(instance, *attacker, *victim, weapon.projectile, onImpact);
            });
    }
    GameSendUpdate(instance, CHAR_UPDATE_IMPACT, agent.id);
    onImpact(agent, target);
}

// Ignores the second of two clicks: it would skip the first dialogue text, or move a lever back.
static bool TryBeginInteraction(GameInstance & instance, GameAgent & agent, const GameAgent & target) {
    constexpr u32 MIN_INTERVAL_MS = 500;
    const u32 nowMs = GameGetWorld(instance).nowMs;
    const auto & [lastTargetId, lastMs] = agent.lastInteraction;
    if (lastTargetId == target.id && nowMs - lastMs < MIN_INTERVAL_MS) return false;
    agent.lastInteraction = {target.id, nowMs};
    return true;
}

static void PerformActionOnTarget(GameInstance & instance, GameAgent & agent, GameAgent & target) {
    const GameOrder::Kind kind = agent.order.kind;
    if (kind == GameOrder::FOLLOW && std::exchange(agent.order.hasFacedTarget, true)) return;
    GameTurnToward(instance, agent, GameGetPosition(instance, target));
    if (kind == GameOrder::FOLLOW) return;
    if (kind == GameOrder::ATTACK) return PerformAttack(instance, agent, target);
    if (kind == GameOrder::SKILL) return GameBeginCast(instance, agent);
    if (kind == GameOrder::PICK_UP && IsAttackPending(instance, agent)) return;  // after the attack
    agent.order = {};
    if (kind != GameOrder::PICK_UP && !TryBeginInteraction(instance, agent, target)) return;
    const GameAgent::Proc callback = kind == GameOrder::TALK      ? target.onTalk
                                     : kind == GameOrder::PICK_UP ? target.onPickUp
                                                                  : target.onUse;
    if (kind == GameOrder::PICK_UP) GameSendUpdate(instance, CHAR_UPDATE_PICK_UP, agent.id);
    if (!agent.player || !callback) return;
    if (kind == GameOrder::TALK && !(target.status & CHAR_STATUS_SITTING)) {  // the NPC faces the player
        if (target.canWander) GameHalt(instance, target);
        GameTurnToward(instance, target, GameGetPosition(instance, agent));
    }
    if (kind == GameOrder::TALK) return GameBeginConversation(*agent.player, target);
    callback(*agent.player, target);  // may remove the target
}

// --- approaching the target

static bool IsMeleeAi(const GameAgent & agent) {  // players choose their position themselves
    return agent.order.kind == GameOrder::ATTACK && !agent.weapon.projectile && !GameIsRealPlayer(agent);
}

static bool IsFollowingCompanion(const GameAgent & agent) {
    return agent.order.kind == GameOrder::FOLLOW && !GameIsRealPlayer(agent);
}

// A companion that shoots or casts. When it steps aside, it keeps its distance from the target.
static bool IsRangedCompanion(const GameAgent & agent) {
    return agent.isFollower && agent.order.kind != GameOrder::FOLLOW && !IsMeleeAi(agent);
}

// A companion that stands there would hide the player from the camera.
static bool IsBehindPlayer(GameInstance & instance, const GameAgent & player, const MapPos & point) {
    constexpr f32 MIN_COSINE = 0.85f;  // of half the angle that counts as behind
    AgentAddMsg state;
    {
        const PropContextScope scope(GameGetWorld(instance).context);
        AgentGetState(player.id, &state);
    }
    const Coord2f position = GameGetPosition(instance, player),
                  direction = {position.x - point.x, position.y - point.y};
    return direction.x * state.direction.x + direction.y * state.direction.y >
           MIN_COSINE * std::hypot(direction.x, direction.y);
}

bool GameIsBehindWall(GameInstance & instance, const MapPos & from, const MapPos & to) {
    constexpr f32 MAX_DETOUR_FACTOR = 1.5f, TOLERANCE = 2;
    const PropContextScope scope(GameGetWorld(instance).context);
    MapPos position = GameSnapToPlane(from);
    f32 length = 0;
    for (const MapPos & waypoint : GameFindPath(position, GameSnapToPlane(to))) {
        length += std::hypot(waypoint.x - position.x, waypoint.y - position.y);
        position = waypoint;
    }
    return length > MAX_DETOUR_FACTOR * std::hypot(to.x - from.x, to.y - from.y) + TOLERANCE ||
           std::hypot(to.x - position.x, to.y - position.y) > TOLERANCE;
}

bool GameCanCompanionStandAt(GameInstance & instance, const GameAgent & leader, const MapPos & position) {
    return !(GameIsRealPlayer(leader) && IsBehindPlayer(instance, leader, position)) &&
           !GameIsBehindWall(instance, GameGetMapPos(instance, leader), position);
}

// Finds a free position on a circle around the target, on the agent's side. Players only use the nearest ones, since
// NPCs behind a counter could not serve them elsewhere. Melee attackers try smaller steps, as they differ in size.
static bool FindPositionOnCircle(GameInstance & instance, const GameAgent & agent, const GameAgent & target,
                                 f32 radius, MapPos * result) {
    constexpr i32 MAX_POSITIONS = 12, MAX_PLAYER_POSITIONS = 3;
    constexpr f32 SPACING = 72, MELEE_SPACING = 48;
    const i32 positionCount = GameIsRealPlayer(agent) ? MAX_PLAYER_POSITIONS : MAX_POSITIONS;
    const Coord2f ownPosition = GameGetPosition(instance, agent);
    const MapPos center = GameGetMapPos(instance, target);
    const f32 ownAngle = std::atan2(ownPosition.y - center.y, ownPosition.x - center.x),
              spacing = IsMeleeAi(agent) ? MELEE_SPACING : SPACING;
    for (i32 i = 0; i < positionCount; ++i) {
        const f32 angle = ownAngle + spacing / radius * static_cast<f32>(i % 2 ? -(i + 1) / 2 : i / 2);
        *result = {center.x + radius * std::cos(angle), center.y + radius * std::sin(angle), center.plane};
        if (GameIsPositionFree(instance, *result, agent) &&
            (!IsFollowingCompanion(agent) || GameCanCompanionStandAt(instance, target, *result)))
            return true;
    }
    return false;
}

static bool FindActionPosition(GameInstance & instance, const GameAgent & agent, const GameAgent & target,
                               MapPos * result) {
    constexpr f32 RANGE_MARGIN = 8;
    constexpr f32 MIN_RADIUS = 1;     // some skills target the agent itself
    constexpr f32 INNER_RADIUS = 90;  // for companions: beside walls, one circle is not enough
    const f32 maxRadius = GetOrderRange(agent) - RANGE_MARGIN,
              radius = IsRangedCompanion(agent)
                           ? std::clamp(GameGetDistance(instance, agent, target), MIN_RADIUS, maxRadius)
                           : maxRadius;
    return FindPositionOnCircle(instance, agent, target, radius, result) ||
           (IsFollowingCompanion(agent) &&
            FindPositionOnCircle(instance, agent, target, INNER_RADIUS, result));
}

bool GameTrackProgress(GameInstance & instance, GameAgent & agent) {
    constexpr f32 MIN_DISTANCE = 60;
    constexpr u32 TIMEOUT_MS = 1500;
    const u32 nowMs = GameGetWorld(instance).nowMs;
    const Coord2f position = GameGetPosition(instance, agent);
    if (agent.waypoints.empty() || GetDistance(agent.lastProgress.first, position) > MIN_DISTANCE)
        agent.lastProgress = {position, nowMs};
    return nowMs - agent.lastProgress.second <= TIMEOUT_MS;
}

static void ApproachTarget(GameInstance & instance, GameAgent & agent, const GameAgent & target) {
    if (IsMeleeAi(agent) && !GameTrackProgress(instance, agent)) {
        agent.isBlocked = true;
        return GameHalt(instance, agent);
    }
    constexpr f32 MAX_TARGET_MOVE = 50;
    const bool isCompanionArriving = IsFollowingCompanion(agent) && target.waypoints.empty();
    // Only if the target stands: a position beside a moving target is never reached.
    const bool needsOwnPosition = (IsMeleeAi(agent) && target.waypoints.empty()) || isCompanionArriving;
    MapPos destination = GameGetMapPos(instance, target);
    const f32 maxError = needsOwnPosition ? GetOrderRange(agent) : MAX_TARGET_MOVE;
    const f32 destinationError = agent.waypoints.empty()
                                     ? INFINITY
                                     : GetDistance({agent.waypoints.back().x, agent.waypoints.back().y},
                                                   {destination.x, destination.y});
    // A path to a moving target ends inside it. When the target stops, the agent needs another position.
    const bool endsInTarget =
        needsOwnPosition && !isCompanionArriving && destinationError < GetOrderRange(agent) / 2;
    if (destinationError <= maxError && !endsInTarget) return;  // the current path is good enough
    MapPos ownPosition;
    if (needsOwnPosition && FindActionPosition(instance, agent, target, &ownPosition))
        destination = ownPosition;
    else if (endsInTarget)
        return;
    // Companions slow down near a moving leader. Otherwise they would repeatedly stop and start again.
    constexpr f32 NEAR_DISTANCE = 200, NEAR_SPEED = 0.9f, NORMAL_SPEED = 1;
    const bool isNearLeader =
        IsFollowingCompanion(agent) && GameGetDistance(instance, agent, target) < NEAR_DISTANCE;
    GameWalkTo(instance, agent, destination, isNearLeader ? NEAR_SPEED : NORMAL_SPEED);
}

// No agent should act while it overlaps another, unless it was already standing there. Returns true if the agent
// steps aside first.
static bool TryStepAside(GameInstance & instance, GameAgent & agent, const GameAgent & target) {
    MapPos newPosition;
    const bool isFollower = agent.order.kind == GameOrder::FOLLOW, isMeleeAi = IsMeleeAi(agent);
    // If there is no free position between allies, the agent attacks anyway, and tries again afterwards.
    constexpr i32 MAX_IDLE_MS = 1000;
    const i32 idleMs = static_cast<i32>(GameGetWorld(instance).nowMs - agent.nextAttackMs);
    if (isMeleeAi && !agent.waypoints.empty() && idleMs > MAX_IDLE_MS) return false;
    const bool isBadPosition = IsFollowingCompanion(agent) && target.waypoints.empty() &&
                               !GameCanCompanionStandAt(instance, target, GameGetMapPos(instance, agent));
    const bool isRanged = IsRangedCompanion(agent);
    if (isRanged && (idleMs > MAX_IDLE_MS || TimeIsBefore(GameGetWorld(instance).nowMs, agent.shotReleaseMs)))
        return false;
    if ((GameIsRealPlayer(agent) ? agent.waypoints.empty() : !isFollower && !isMeleeAi && !isRanged) ||
        (!isBadPosition && GameIsPositionFree(instance, GameGetMapPos(instance, agent), agent)))
        return false;
    const auto isHeadingFor = [&](const Coord2f & position) {
        constexpr f32 MAX_DISTANCE = 80;
        return GetDistance({agent.waypoints.back().x, agent.waypoints.back().y}, position) <
               std::min(GetOrderRange(agent) / 2, MAX_DISTANCE);
    };
    const bool isChasing = isMeleeAi && !target.waypoints.empty();
    if (!agent.waypoints.empty() && (isChasing || !isHeadingFor(GameGetPosition(instance, target))))
        return true;
    if (!FindActionPosition(instance, agent, target, &newPosition)) return false;
    GameWalkTo(instance, agent, newPosition);
    return true;
}

// An agent whose path is blocked attacks the foe in its way.
static void AttackNearestFoe(GameInstance & instance, GameAgent & agent) {
    const auto isFoe = [&](const GameAgent & other) { return GameIsFoe(agent, other); };
    if (!IsMeleeAi(agent)) return;
    if (const GameAgent * other = GameFindNearestAgent(instance, agent, agent.weapon.range, isFoe))
        agent.order.targetId = other->id;
}

// Monsters are healed immediately when they turn back, and cannot be damaged on their way.
static void ReturnToSpawn(GameInstance & instance, GameAgent & monster) {
    monster.order = {};
    monster.isReturningToSpawn = true;
    GameEndEnemyBuffs(instance, monster);
    monster.health = 1;
    GameSendUpdateFloat(instance, CHAR_UPDATE_CURRENT_HEALTH, monster.id, GAME_NO_OTHER, 1);
    GameWalkTo(instance, monster, {monster.spawnPoint.x, monster.spawnPoint.y});
}

static const GameAgent * FindVisibleFoe(GameInstance & instance, const GameAgent & monster) {
    constexpr f32 SIGHT_RANGE = 420;
    return GameFindNearestAgent(instance, monster, SIGHT_RANGE, [&](const GameAgent & other) {
        return GameIsFoe(monster, other) && !GameHasSpawnProtection(instance, other);
    });
}

constexpr f32 MAX_CHASE_DISTANCE = 1500;  // from the spawn point

// After a kill, monsters attack the next foe, also those who attack from a distance.
static void AttackNextFoe(GameInstance & instance, GameAgent & monster) {
    constexpr u32 MAX_SPELL_PAUSE_MS = 10000;  // shorter than the time that dead players wait
    const u32 nowMs = GameGetWorld(instance).nowMs;
    const GameAgent * nextFoe = FindVisibleFoe(instance, monster);
    if (!nextFoe)
        nextFoe = GameFindNearestAgent(instance, monster, MAX_CHASE_DISTANCE, [&](const GameAgent & other) {
            // Agents that only use skills have no order between two skills.
            const bool hasJustCast =
                other.id == monster.lastProvokerId && nowMs - other.lastCombatMs < MAX_SPELL_PAUSE_MS;
            const bool isAttacking =
                hasJustCast || std::ranges::count(GameGetOrders(other), monster.id, &GameOrder::targetId);
            return isAttacking && GameIsFoe(monster, other);
        });
    if (nextFoe)
        monster.order = {GameOrder::ATTACK, nextFoe->id};
    else
        ReturnToSpawn(instance, monster);
}

// The target of a skill has died, was resurrected, or cannot be attacked any more. Then the agent does not need to
// get into range.
static bool IsSkillPointless(const GameAgent & agent, const GameAgent & target) {
    if (agent.order.kind != GameOrder::SKILL) return false;
    switch (ConstSkillGet(agent.skillBar->slots[agent.order.slot].skill).target) {
    case SKILL_TARGET_FOE: return !GameIsFoe(agent, target);
    case SKILL_TARGET_ALLY:
    case SKILL_TARGET_OTHER_ALLY: return target.IsDead();
    case SKILL_TARGET_DEAD_ALLY: return !target.IsDead();
    default: return false;
    }
}

static void CarryOutOrder(GameInstance & instance, GameAgent & agent) {
    const bool wasBlocked = std::exchange(agent.isBlocked, false);
    if (wasBlocked) AttackNearestFoe(instance, agent);
    GameAgent * const target = GameFindAgent(instance, agent.order.targetId);
    if (!target || (agent.order.kind == GameOrder::ATTACK && !GameIsFoe(agent, *target))) {
        GameSetOrders(agent, agent.order.next);
        if (agent.order.kind) return;
        GameHalt(instance, agent);
        if (GameIsMonster(agent)) AttackNextFoe(instance, agent);
        return;
    }
    if (GameIsMonster(agent) &&
        GetDistance(GameGetPosition(instance, agent), agent.spawnPoint) > MAX_CHASE_DISTANCE)
        return ReturnToSpawn(instance, agent);
    if (GameGetDistance(instance, agent, *target) > GetOrderRange(agent) &&
        !IsSkillPointless(agent, *target)) {
        agent.order.hasFacedTarget = false;
        return ApproachTarget(instance, agent, *target);
    }
    if (!wasBlocked && TryStepAside(instance, agent, *target)) return;
    GameHalt(instance, agent);
    PerformActionOnTarget(instance, agent, *target);
}

// --- monsters

// Monsters attack all foes who come close.
static void AttackVisibleFoe(GameInstance & instance, GameAgent & monster) {
    constexpr u32 INTERVAL_MS = 250, TICK_MS = 50;
    if (monster.isReturningToSpawn) monster.isReturningToSpawn = !monster.waypoints.empty();
    if (monster.isReturningToSpawn || monster.IsDead() || GetPeerGame()->areMonstersPassive) return;
    // Each monster looks around in another tick, to spread the work.
    if ((GameGetWorld(instance).nowMs / TICK_MS + monster.id) % (INTERVAL_MS / TICK_MS)) return;
    if (const GameAgent * foe = FindVisibleFoe(instance, monster))
        monster.order = {GameOrder::ATTACK, foe->id};
}

void GameOrderTick(GameInstance & instance) {
    // Cinematics also stop players. Except in towns: they have no monsters, and players who arrive later don't see
    // the cinematic.
    if ((GameIsInCinematic(instance) && !GameIsOutpost(instance.key.map)) || GameHasMatchEnded(instance))
        return;
    std::vector<u32> busyIds;  // actions can add and remove agents
    const u32 nowMs = GameGetWorld(instance).nowMs;
    for (auto & [id, agent] : GameGetWorld(instance).agents) {
        if (GameIsMonster(agent) && !agent.order.kind) AttackVisibleFoe(instance, agent);
        if (agent.order.kind) busyIds.push_back(id);
    }
    for (const u32 id : busyIds) {
        GameAgent * const agent = GameFindAgent(instance, id);
        const bool canAct = agent && agent->order.kind && !agent->IsDead() && !agent->cast.skill &&
                            !agent->IsKnockedDown(nowMs);
        if (canAct) CarryOutOrder(instance, *agent);
    }
}
