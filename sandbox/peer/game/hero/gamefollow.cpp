#include "sandbox/peer/game/hero/gamefollow.h"
#include "qv/state/msg/chclihero.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/party/gameparty.h"
#include <cmath>
#include <utility>

namespace {

struct Followers {
    static constexpr Topic TOPIC = TOPIC_CHCLIHERO;

    std::map<u32, GameFollower> followers;  // by agent
};
constexpr f32 MAX_TOWN_DISTANCE = 900;

}  // namespace

GameAgent & GameAddFollower(GamePlayer & player, GameAgent agent, u32 leaderId) {
    GameInstance & instance = *player.instance;
    auto & followers = instance.states.Get<Followers>().followers;
    agent.team = GameFindPlayerAgent(player)->team;
    agent.isFollower = true;
    agent.canWander = false;
    const MapPos freePosition =
        GameFindFreePosition(instance, GameGetMapPos(instance, *GameFindPlayerAgent(player)));
    agent.initialPosition = agent.spawnPoint = {freePosition.x, freePosition.y};
    GameAgent & follower = GameAddAgent(instance, std::move(agent));
    followers[follower.id] = {.leaderId = leaderId ? leaderId : player.agentId};
    AgentAddMsg playerState;  // to face the same direction
    {
        const PropContextScope scope(GameGetWorld(instance).context);
        AgentGetState(player.agentId, &playerState);
    }
    GameTurnToward(instance, follower,
                   {follower.initialPosition.x + 100 * playerState.direction.x,
                    follower.initialPosition.y + 100 * playerState.direction.y});
    return follower;
}

GameFollower * GameFindFollower(GameInstance & instance, u32 agentId) {
    auto & followers = instance.states.Get<Followers>().followers;
    const auto found = followers.find(agentId);
    return found == followers.end() ? nullptr : &found->second;
}

void GameRemoveFollower(GameInstance & instance, u32 agentId) {
    if (instance.states.Get<Followers>().followers.erase(agentId)) GameRemoveAgent(instance, agentId);
}

GamePlayer * GameFindOwner(GameInstance & instance, const GameAgent & agent) {
    const GameFollower * const follower = GameFindFollower(instance, agent.id);
    const GameAgent * const leader = follower ? GameFindAgent(instance, follower->leaderId) : nullptr;
    return agent.player || !leader ? agent.player : GameFindOwner(instance, *leader);
}

bool GameIsInSameGroup(GameInstance & instance, const GameAgent & agent, const GameAgent & other) {
    const GamePlayer * const agentOwner = GameFindOwner(instance, agent);
    const GamePlayer * const otherOwner = GameFindOwner(instance, other);
    return agent.team == other.team &&
           (!agentOwner || !otherOwner || GameGetParty(*agentOwner) == GameGetParty(*otherOwner));
}

// Pets without a flag use that of their leader.
std::optional<Coord2f> GameFindFlagPosition(GameInstance & instance, u32 agentId) {
    const GameFollower * const follower = GameFindFollower(instance, agentId);
    if (!follower) return std::nullopt;
    return follower->flagPosition        ? follower->flagPosition
           : follower->partyFlagPosition ? follower->partyFlagPosition
                                         : GameFindFlagPosition(instance, follower->leaderId);
}

static bool IsHeadingTo(const GameFollower & follower, const Coord2f & flag) {
    return follower.lastDestination && follower.lastDestination->x == flag.x &&
           follower.lastDestination->y == flag.y;
}

// Returns the foe to attack, or 0. Companions with a flag go there first, then defend it. Those who are far from
// their leader return first.
static u32 FindFoe(GameInstance & instance, const GameFollower & follower, const GameAgent & agent,
                   const GameAgent & leader) {
    constexpr f32 ASSIST_RANGE = 1200, SIGHT_RANGE = 600, GUARD_RANGE = 300;
    const std::optional<Coord2f> flag = GameFindFlagPosition(instance, agent.id);
    const bool isAtFlag = flag && IsHeadingTo(follower, *flag) && follower.restPosition;
    const auto isAttackableFoe = [&](const GameAgent & other) {
        if (!GameIsFoe(agent, other) || !flag) return GameIsFoe(agent, other);
        const Coord2f position = GameGetPosition(instance, other);
        return isAtFlag && (std::hypot(position.x - flag->x, position.y - flag->y) <= GUARD_RANGE ||
                            GameGetDistance(instance, agent, other) <= agent.weapon.range);
    };
    const GameAgent * const lockedTarget = GameFindAgent(instance, follower.lockedTargetId);
    if (lockedTarget && GameIsFoe(agent, *lockedTarget)) return lockedTarget->id;
    const f32 maxLeaderDistance = agent.order.kind == GameOrder::FOLLOW ? SIGHT_RANGE : ASSIST_RANGE;
    if (follower.mode == GAME_FOLLOW_AVOID ||
        (!flag && GameGetDistance(instance, agent, leader) > maxLeaderDistance))
        return 0;
    std::vector<GameOrder> orders = GameGetOrders(leader);
    std::ranges::reverse(orders);  // the foe that the leader attacks, before the targets of single skills
    orders.push_back(agent.order);
    for (const GameOrder & order : orders)
        if (const GameAgent * const other = GameFindAgent(instance, order.targetId);
            other && isAttackableFoe(*other))
            return other->id;
    const auto isAttacking = [&](const GameAgent & other) {
        const GameAgent * const victim = GameFindAgent(instance, other.order.targetId);
        return isAttackableFoe(other) && victim && GameIsInSameGroup(instance, agent, *victim);
    };
    if (const GameAgent * foe = GameFindNearestAgent(instance, agent, ASSIST_RANGE, isAttacking))
        return foe->id;
    if (follower.mode != GAME_FOLLOW_FIGHT || GameHasSpawnProtection(instance, leader)) return 0;
    const GameAgent * const nearestFoe = GameFindNearestAgent(instance, agent, SIGHT_RANGE, isAttackableFoe);
    return nearestFoe ? nearestFoe->id : 0;
}

// Only real players stay dead long enough.
static const GameAgent * FindResurrectionTarget(GameInstance & instance, const GameAgent & agent) {
    return GameFindNearestAgent(instance, agent, INFINITY, [&](const GameAgent & other) {
        return other.IsDead() && GameIsRealPlayer(other) && GameGetResurrectRange(instance, agent, other) > 0;
    });
}

// Releases a locked target that is dead or no longer exists.
static void ReleaseInvalidTarget(GameInstance & instance, GameFollower & follower, const GameAgent & agent) {
    const GameAgent * const target = GameFindAgent(instance, follower.lockedTargetId);
    if (!follower.lockedTargetId || (target && GameIsFoe(agent, *target))) return;
    follower.lockedTargetId = 0;
    if (agent.controller) agent.controller->Send(HeroTargetMsg{.agent = agent.id});
}

// Companions who could not reach their position try again in intervals.
static bool IsRetryDue(GameInstance & instance, const GameAgent & agent) {
    constexpr u32 RETRY_MS = 1000, TICK_MS = 50;
    return (GameGetWorld(instance).nowMs / TICK_MS + agent.id) % (RETRY_MS / TICK_MS) == 0;
}

// Players can stop where companions stand: these step aside, so that both are visible. Companions may also have come
// too close to a wall.
static bool IsTooCloseToOthers(GameInstance & instance, const GameAgent & agent) {
    return IsRetryDue(instance, agent) &&
           !GameIsPositionFree(instance, GameGetMapPos(instance, agent), agent);
}

// Companions may stand anywhere after a fight.
static bool IsMisplaced(GameInstance & instance, const GameAgent & agent, const GameAgent & leader) {
    return IsRetryDue(instance, agent) && !GameIsWalking(instance, leader) &&
           !GameCanCompanionStandAt(instance, leader, GameGetMapPos(instance, agent));
}

static void GoToFlag(GameInstance & instance, GameFollower & follower, GameAgent & agent,
                     const Coord2f & flag) {
    constexpr f32 MAX_DRIFT = 60, NEAR_DISTANCE = 200;
    const Coord2f position = GameGetPosition(instance, agent);
    const auto isFartherFrom = [&](const Coord2f & point, f32 distance) {
        return std::hypot(position.x - point.x, position.y - point.y) > distance;
    };
    const bool isNewFlag = !IsHeadingTo(follower, flag);
    if (!isNewFlag && !agent.waypoints.empty()) return;
    if (!isNewFlag && !follower.restPosition && !isFartherFrom(flag, NEAR_DISTANCE))
        follower.restPosition = position;
    const bool isCrowded = IsTooCloseToOthers(instance, agent);
    const bool isResting = follower.restPosition && !isFartherFrom(*follower.restPosition, MAX_DRIFT);
    if (!isNewFlag && !isCrowded && (isResting || !IsRetryDue(instance, agent))) return;
    follower.lastDestination = flag;
    follower.restPosition.reset();
    const MapPos destination =
        isCrowded ? GameFindFreePosition(instance, {flag.x, flag.y}, agent) : MapPos{flag.x, flag.y};
    if (isFartherFrom({destination.x, destination.y}, agent.radius)) GameWalkTo(instance, agent, destination);
}

// Companions pass through foes while they go to a flag, an ally or their leader, and through any agent that blocks
// their path: the path finder knows no way around agents. When their leader has stopped, each heads for its own free
// position, and also passes through the others.
static void UpdateCanPassThrough(GameInstance & instance, GameAgent & agent) {
    constexpr f32 CHECK_DISTANCE = 150;
    const auto isOfOtherTeam = [&](const GameAgent & candidate) {
        return candidate.type == GAME_AGENT_CHARACTER && candidate.team != agent.team && !candidate.IsDead();
    };
    const GameAgent * const nearestOther =
        agent.order.kind == GameOrder::ATTACK
            ? nullptr
            : GameFindNearestAgent(instance, agent, CHECK_DISTANCE, isOfOtherTeam);
    const bool hasPath = !agent.waypoints.empty(), isStuck = hasPath && !GameIsWalking(instance, agent);
    const GameAgent * const leader =
        agent.order.kind == GameOrder::FOLLOW ? GameFindAgent(instance, agent.order.targetId) : nullptr;
    const bool passesCompanions =
        leader && hasPath && (leader->waypoints.empty() || !GameTrackProgress(instance, agent));
    const bool canPass =
        passesCompanions ||
        (nearestOther && (GameIsFoe(agent, *nearestOther) || isStuck || agent.canPassThrough));
    if (std::exchange(agent.canPassThrough, canPass) != canPass)
        GameApplyAndBroadcast(instance, AgentFlagsMsg{.agent = agent.id, .flags = GameGetAgentFlags(agent)});
}

static void ChooseOrder(GameInstance & instance, GameFollower & follower, GameAgent & agent) {
    constexpr f32 FOLLOW_DISTANCE = 220, MAX_DISTANCE = 2500;
    const GameAgent * const leader = GameFindAgent(instance, follower.leaderId);
    const bool isBusy = agent.cast.skill || agent.order.kind == GameOrder::SKILL;
    if (!leader || agent.IsDead() || isBusy) return;
    const f32 leaderDistance = GameGetDistance(instance, agent, *leader);
    const std::optional<Coord2f> flag = GameFindFlagPosition(instance, agent.id);
    const GameAgent * const deadAlly = FindResurrectionTarget(instance, agent);
    // The leader has respawned or travelled.
    if (leaderDistance > (GameIsOutpost(instance.key.map) ? MAX_TOWN_DISTANCE : MAX_DISTANCE) && !flag) {
        agent.order = {};
        // The locked target was too far away.
        if (std::exchange(follower.lockedTargetId, 0u) && agent.controller)
            agent.controller->Send(HeroTargetMsg{.agent = agent.id});
        // Behind a wall, the companion would look for a way around it, and return here when it is too far away.
        GameTeleport(
            instance, agent,
            GameFindFreePosition(instance, GameGetMapPos(instance, *leader), agent, GAME_NOT_BEHIND_WALLS));
    } else if (deadAlly && GameGetDistance(instance, agent, *deadAlly) >=
                               GameGetResurrectRange(instance, agent, *deadAlly)) {
        agent.order = {GameOrder::FOLLOW, deadAlly->id};
    } else if (const u32 foeId = FindFoe(instance, follower, agent, *leader)) {
        agent.order = {GameOrder::ATTACK, foeId};
    } else if (flag || deadAlly) {
        if (std::exchange(agent.order, {}).kind) GameHalt(instance, agent);
        UpdateCanPassThrough(instance, agent);
        if (!deadAlly) GoToFlag(instance, follower, agent, *flag);
    } else if (leaderDistance > FOLLOW_DISTANCE || IsTooCloseToOthers(instance, agent) ||
               IsMisplaced(instance, agent, *leader)) {
        agent.order = {GameOrder::FOLLOW, follower.leaderId};  // chooses a free position near the leader
    } else if (!GameIsWalking(instance, agent) && !GameIsWalking(instance, *leader)) {
        agent.order = {};
    }
}

void GameFollowTick(GameInstance & instance) {
    auto & followers = instance.states.Get<Followers>().followers;
    for (auto idAndFollower = followers.begin(); idAndFollower != followers.end();) {
        GameAgent * const agent = GameFindAgent(instance, idAndFollower->first);
        if (agent) {
            ReleaseInvalidTarget(instance, idAndFollower->second, *agent);
            ChooseOrder(instance, idAndFollower->second, *agent);
            GameTrackProgress(instance, *agent);  // also while it stands
            if (!agent->waypoints.empty() || agent->canPassThrough) UpdateCanPassThrough(instance, *agent);
        }
        idAndFollower = agent ? std::next(idAndFollower) : followers.erase(idAndFollower);
    }
}
