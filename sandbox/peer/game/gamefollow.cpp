#include "sandbox/peer/game/gamefollow.h"
#include "qv/state/msg/chclihero.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gameskills.h"
#include <cmath>
#include <utility>

namespace {

struct Followers {
    static constexpr Topic TOPIC = TOPIC_CHCLIHERO;

    std::map<u32, GameFollower> all;  // by their agents
};
constexpr f32 LOST_IN_TOWN = 900;

}  // namespace

GameAgent & GameAddFollower(GamePlayer & player, GameAgent agent, u32 leader) {
    GameInstance & here = *player.instance;
    auto & all = here.states.Get<Followers>().all;
    agent.team = GameFindPlayerAgent(player)->team;
    agent.canWander = false;
    const MapPos room = GameFindFreePosition(here, GameGetMapPos(here, *GameFindPlayerAgent(player)));
    agent.initialPosition = agent.spawnPoint = {room.x, room.y};
    GameAgent & added = GameAddAgent(here, std::move(agent));
    all[added.id] = {.leader = leader ? leader : player.agent};
    AgentAddMsg his;  // he looks where his player looks
    {
        const PropContextScope scope(GameGetWorld(here).context);
        AgentGetState(player.agent, &his);
    }
    GameTurnToward(
        here, added,
        {added.initialPosition.x + 100 * his.direction.x, added.initialPosition.y + 100 * his.direction.y});
    return added;
}

GameFollower * GameFindFollower(GameInstance & instance, u32 agent) {
    auto & all = instance.states.Get<Followers>().all;
    const auto found = all.find(agent);
    return found == all.end() ? nullptr : &found->second;
}

void GameRemoveFollower(GameInstance & instance, u32 agent) {
    if (instance.states.Get<Followers>().all.erase(agent)) GameRemoveAgent(instance, agent);
}

GamePlayer * GameFindOwner(GameInstance & instance, const GameAgent & agent) {
    const GameFollower * const follower = GameFindFollower(instance, agent.id);
    const GameAgent * const leader = follower ? GameFindAgent(instance, follower->leader) : nullptr;
    return agent.player || !leader ? agent.player : GameFindOwner(instance, *leader);
}

bool GameIsInSameGroup(GameInstance & instance, const GameAgent & agent, const GameAgent & other) {
    const GamePlayer *const his = GameFindOwner(instance, agent), *const owner =
                                                                      GameFindOwner(instance, other);
    return agent.team == other.team && (!his || !owner || GameGetParty(*his) == GameGetParty(*owner));
}

// A pet stands where it has to whom it follows.
std::optional<Coord2f> GameFindFlagPosition(GameInstance & instance, u32 agent) {
    const GameFollower * const follower = GameFindFollower(instance, agent);
    if (!follower) return std::nullopt;
    return follower->flagPosition        ? follower->flagPosition
           : follower->partyFlagPosition ? follower->partyFlagPosition
                                         : GameFindFlagPosition(instance, follower->leader);
}

static bool IsSentTo(const GameFollower & follower, const Coord2f & post) {
    return follower.sentTo && follower.sentTo->x == post.x && follower.sentTo->y == post.y;
}

// Whom he has to fight now; 0: nobody. Whoever has a post goes there first, and defends it; whoever is far from his leader
// comes back first, until he is near him again.
static u32 FindFoe(GameInstance & instance, const GameFollower & follower, const GameAgent & agent,
                   const GameAgent & leader) {
    constexpr f32 HELPS = 1200, SEES = 600, GUARDS = 300;
    const std::optional<Coord2f> post = GameFindFlagPosition(instance, agent.id);
    const bool isThere = post && IsSentTo(follower, *post) && follower.rests;
    const auto isFoe = [&](const GameAgent & other) {
        if (!GameIsFoe(agent, other) || !post) return GameIsFoe(agent, other);
        const Coord2f at = GameGetPosition(instance, other);
        return isThere && (std::hypot(at.x - post->x, at.y - post->y) <= GUARDS ||
                           GameGetDistance(instance, agent, other) <= agent.weapon.range);
    };
    const GameAgent * const locked = GameFindAgent(instance, follower.target);
    if (locked && GameIsFoe(agent, *locked)) return locked->id;
    const f32 farthest = agent.order.kind == GameOrder::FOLLOW ? SEES : HELPS;
    if (follower.mode == GAME_FOLLOW_AVOID || (!post && GameGetDistance(instance, agent, leader) > farthest))
        return 0;
    for (const u32 target : {leader.order.next.targetId, leader.order.targetId, agent.order.targetId})
        if (const GameAgent * const other = GameFindAgent(instance, target); other && isFoe(*other))
            return target;
    const auto isAttacking = [&](const GameAgent & other) {
        const GameAgent * const whom = GameFindAgent(instance, other.order.targetId);
        return isFoe(other) && whom && GameIsInSameGroup(instance, agent, *whom);
    };
    if (const GameAgent * foe = GameFindNearestAgent(instance, agent, HELPS, isAttacking)) return foe->id;
    if (follower.mode != GAME_FOLLOW_FIGHT || GameHasSpawnProtection(instance, leader)) return 0;
    const GameAgent * const near = GameFindNearestAgent(instance, agent, SEES, isFoe);
    return near ? near->id : 0;
}

// Whom he can raise. Only players lie there long enough for everybody to come.
static const GameAgent * FindFallen(GameInstance & instance, const GameAgent & agent) {
    return GameFindNearestAgent(instance, agent, INFINITY, [&](const GameAgent & other) {
        return other.IsDead() && GameIsRealPlayer(other) && GameGetResurrectRange(instance, agent, other) > 0;
    });
}

// Who has fallen, or gone, is nobody to be locked on.
static void LetGo(GameInstance & instance, GameFollower & follower, const GameAgent & agent) {
    const GameAgent * const target = GameFindAgent(instance, follower.target);
    if (!follower.target || (target && GameIsFoe(agent, *target))) return;
    follower.target = 0;
    if (agent.controller) agent.controller->Send(HeroTargetMsg{.agent = agent.id});
}

// Whoever was kept from where he wants to stand tries again now and then.
static bool IsHisTurn(GameInstance & instance, const GameAgent & agent) {
    constexpr u32 EACH_MS = 1000, TICK_MS = 50;
    return (GameGetWorld(instance).nowMs / TICK_MS + agent.id) % (EACH_MS / TICK_MS) == 0;
}

// Players stop where others stand, who then make room for them: else both would look like one. And who has gone round
// somebody may have come too near to a wall.
static bool IsCrowded(GameInstance & instance, const GameAgent & agent) {
    return IsHisTurn(instance, agent) && !GameIsPositionFree(instance, GameGetMapPos(instance, agent), agent);
}

static void GoToPost(GameInstance & instance, GameFollower & follower, GameAgent & agent,
                     const Coord2f & post) {
    constexpr f32 STRAYED = 60, BESIDE = 200;
    const Coord2f at = GameGetPosition(instance, agent);
    const auto isFrom = [&](const Coord2f & point, f32 way) {
        return std::hypot(at.x - point.x, at.y - point.y) > way;
    };
    const bool isNew = !IsSentTo(follower, post);
    if (!isNew && !agent.waypoints.empty()) return;
    if (!isNew && !follower.rests && !isFrom(post, BESIDE)) follower.rests = at;
    const bool isCrowded = IsCrowded(instance, agent);
    const bool isThere = follower.rests && !isFrom(*follower.rests, STRAYED);
    if (!isNew && !isCrowded && (isThere || !IsHisTurn(instance, agent))) return;
    follower.sentTo = post;
    follower.rests.reset();
    const MapPos to =
        isCrowded ? GameFindFreePosition(instance, {post.x, post.y}, agent) : MapPos{post.x, post.y};
    if (isFrom({to.x, to.y}, agent.radius)) GameWalkTo(instance, agent, to);
}

// Who does not fight gets through between the foes that stand around him: to his post, to whom he heals, or away. Whom
// somebody else keeps from his way gets through, too, since no way leads round who stands at its corner.
static void LetThrough(GameInstance & instance, GameAgent & agent) {
    constexpr f32 BESIDE = 150;
    const auto isOther = [&](const GameAgent & one) {
        return one.type == GAME_AGENT_CHARACTER && one.team != agent.team && !one.IsDead();
    };
    const GameAgent * const other = agent.order.kind == GameOrder::ATTACK
                                        ? nullptr
                                        : GameFindNearestAgent(instance, agent, BESIDE, isOther);
    const bool isHeldUp = !agent.waypoints.empty() && !GameIsWalking(instance, agent);
    const bool passes = other && (GameIsFoe(agent, *other) || isHeldUp || agent.canPassThrough);
    if (std::exchange(agent.canPassThrough, passes) != passes)
        GameApplyAndBroadcast(instance, AgentFlagsMsg{.agent = agent.id, .flags = GameGetAgentFlags(agent)});
}

static void Decide(GameInstance & instance, GameFollower & follower, GameAgent & agent) {
    constexpr f32 NEAR = 220, LOST = 2500;
    const GameAgent * const leader = GameFindAgent(instance, follower.leader);
    const bool isBusy = agent.cast.skill || agent.order.kind == GameOrder::SKILL;
    if (!leader || agent.IsDead() || isBusy) return;
    const f32 way = GameGetDistance(instance, agent, *leader);
    const std::optional<Coord2f> post = GameFindFlagPosition(instance, agent.id);
    const GameAgent * const fallen = FindFallen(instance, agent);
    if (way > (GameIsOutpost(instance.place.map) ? LOST_IN_TOWN : LOST) && !post) {  // he has risen elsewhere
        agent.order = {};
        if (std::exchange(follower.target, 0u) && agent.controller)  // he was sent too far
            agent.controller->Send(HeroTargetMsg{.agent = agent.id});
        GameTeleport(instance, agent,
                     GameFindFreePosition(instance, GameGetMapPos(instance, *leader), agent));
    } else if (fallen &&
               GameGetDistance(instance, agent, *fallen) >= GameGetResurrectRange(instance, agent, *fallen)) {
        agent.order = {GameOrder::FOLLOW, fallen->id};
    } else if (const u32 foe = FindFoe(instance, follower, agent, *leader)) {
        agent.order = {GameOrder::ATTACK, foe};
    } else if (post || fallen) {
        if (std::exchange(agent.order, {}).kind) GameHalt(instance, agent);
        LetThrough(instance, agent);
        if (!fallen) GoToPost(instance, follower, agent, *post);
    } else if (way > NEAR || IsCrowded(instance, agent)) {
        agent.order = {GameOrder::FOLLOW, follower.leader};  // he finds a place of his own
    } else if (!GameIsWalking(instance, agent) && !GameIsWalking(instance, *leader)) {
        agent.order = {};
    }
}

void GameFollowTick(GameInstance & instance) {
    auto & all = instance.states.Get<Followers>().all;
    for (auto each = all.begin(); each != all.end();) {
        GameAgent * const agent = GameFindAgent(instance, each->first);
        if (agent) {
            LetGo(instance, each->second, *agent);
            Decide(instance, each->second, *agent);
            if (!agent->waypoints.empty() || agent->canPassThrough) LetThrough(instance, *agent);
        }
        each = agent ? std::next(each) : all.erase(each);
    }
}
