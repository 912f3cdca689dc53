// Orders: whoever has one walks into reach, and does it there. Beasts give themselves theirs.
#include "qv/char/chcli.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/gamemission.h"
#include "sandbox/peer/game/gameskills.h"
#include "sandbox/peer/game/gameworld.h"
#include <cmath>

static f32 WayBetween(const Coord2f & a, const Coord2f & b) { return std::hypot(b.x - a.x, b.y - a.y); }
static bool IsBeast(const GameAgent & agent) { return agent.team == GAME_TEAM_MONSTERS && !agent.player; }

static f32 GetReach(const GameAgent & agent) {
    constexpr f32 FOLLOW = 160, HANDS = 110;
    switch (agent.order.kind) {
    case GameOrder::ATTACK: return agent.weapon.range;
    case GameOrder::SKILL: return GameGetSkillRange(agent, agent.order.slot);
    case GameOrder::FOLLOW: return FOLLOW;
    default: return HANDS;
    }
}

// --- in reach

static bool IsStriking(GameInstance & instance, const GameAgent & agent) {  // still
    return static_cast<i32>(GameGetWorld(instance).nowMs - agent.nextAttackMs) < 0;
}

static void Strike(GameInstance & instance, GameAgent & agent, GameAgent & target) {
    constexpr u32 DULL = 2;  // times as long
    if (IsStriking(instance, agent)) return;
    const GameWeapon arms = agent.weapon;
    const u32 now = GameGetWorld(instance).nowMs, drawsMs = arms.intervalMs / 2;  // as clients show it
    const auto lands = [=, here = &instance](GameAgent & by, GameAgent & one) {
        GameResolveAttack(*here, by, one, arms);
    };
    agent.nextAttackMs = now + arms.intervalMs * (agent.buffs[BUFF_SLOW_ACTIONS] ? DULL : 1);
    GameSendUpdate(instance, CHAR_UPDATE_ATTACK, agent.id,
                   target.id);  // it is told at once: clients play it in time
    if (arms.projectile) {
        agent.shotReleaseMs = now + drawsMs;
        return GameLaunchProjectile(instance, agent, target, arms.projectile, drawsMs, lands);
    }
    GameSendUpdate(instance, CHAR_UPDATE_IMPACT, agent.id);
    lands(agent, target);
}

// A double click is one talk, and one pull at a lever: the second one would pass over what he has just said, or undo it.
static bool MayBegin(GameInstance & instance, GameAgent & agent, const GameAgent & target) {
    constexpr u32 PAUSE_MS = 500;
    const u32 now = GameGetWorld(instance).nowMs;
    if (agent.lastTalk.first == target.id && now - agent.lastTalk.second < PAUSE_MS) return false;
    agent.lastTalk = {target.id, now};
    return true;
}

static void Act(GameInstance & instance, GameAgent & agent, GameAgent & target) {
    const GameOrder::Kind kind = agent.order.kind;
    if (kind == GameOrder::FOLLOW && std::exchange(agent.order.hasFacedTarget, true)) return;
    GameTurnToward(instance, agent, GameGetPosition(instance, target));
    if (kind == GameOrder::FOLLOW) return;
    if (kind == GameOrder::ATTACK) return Strike(instance, agent, target);
    if (kind == GameOrder::SKILL) return GameBeginCast(instance, agent);
    if (kind == GameOrder::PICK_UP && IsStriking(instance, agent)) return;  // then he bends down
    agent.order = {};
    if (kind != GameOrder::PICK_UP && !MayBegin(instance, agent, target)) return;
    const GameAgent::Proc proc = kind == GameOrder::TALK      ? target.onTalk
                                 : kind == GameOrder::PICK_UP ? target.onPickUp
                                                              : target.onUse;
    if (kind == GameOrder::PICK_UP) GameSendUpdate(instance, CHAR_UPDATE_PICK_UP, agent.id);
    if (!agent.player || !proc) return;
    if (kind == GameOrder::TALK && !(target.status & CHAR_STATUS_SITTING)) {  // he looks at who speaks to him
        if (target.canWander) GameHalt(instance, target);
        GameTurnToward(instance, target, GameGetPosition(instance, agent));
    }
    proc(*agent.player, target);  // it may remove the target
}

// --- on the way

static bool FightsClosely(const GameAgent & agent) {  // and chooses by himself where he stands
    return agent.order.kind == GameOrder::ATTACK && !agent.weapon.projectile && !GameIsRealPlayer(agent);
}

// Whoever came along and rested behind him there would stand before the eye that looks at him.
static bool HidesPlayer(GameInstance & instance, const GameAgent & agent, const GameAgent & target,
                        const Coord2f & point) {
    constexpr f32 NARROW = 0.85f;  // the cosine of half the angle
    if (agent.order.kind != GameOrder::FOLLOW || GameIsRealPlayer(agent) || !GameIsRealPlayer(target))
        return false;
    AgentAddMsg his;
    {
        const PropContextScope scope(GameGetWorld(instance).context);
        AgentGetState(target.id, &his);
    }
    const Coord2f at = GameGetPosition(instance, target), way = {at.x - point.x, at.y - point.y};
    return way.x * his.direction.x + way.y * his.direction.y > NARROW * std::hypot(way.x, way.y);
}

// Beside the others, on his own side of the target. False: there is no room. Players go no farther than to the next place:
// behind a counter nobody is served.
static bool FindSpot(GameInstance & instance, const GameAgent & agent, const GameAgent & target,
                     MapPos * spot) {
    constexpr i32 SPOTS = 8, NEXT = 3;
    constexpr f32 NEARER = 8, BESIDE = 72;
    const i32 spots = GameIsRealPlayer(agent) ? NEXT : SPOTS;
    const Coord2f from = GameGetPosition(instance, agent);
    const MapPos at = GameGetMapPos(instance, target);
    const f32 own = std::atan2(from.y - at.y, from.x - at.x), away = GetReach(agent) - NEARER;
    for (i32 i = 0; i < spots; ++i) {
        const f32 turn = own + BESIDE / away * static_cast<f32>(i % 2 ? -(i + 1) / 2 : i / 2);
        *spot = {at.x + away * std::cos(turn), at.y + away * std::sin(turn), at.plane};
        if (GameIsPositionFree(instance, *spot, agent) &&
            !HidesPlayer(instance, agent, target, {spot->x, spot->y}))
            return true;
    }
    return false;
}

static void Approach(GameInstance & instance, GameAgent & agent, const GameAgent & target) {
    constexpr f32 MOVED = 50;
    const bool comesToRest =
        agent.order.kind == GameOrder::FOLLOW && !GameIsRealPlayer(agent) && target.waypoints.empty();
    // Beside somebody who stands; whoever runs after a place beside a runner never gets to strike.
    const bool hasOwnSpot = (FightsClosely(agent) && target.waypoints.empty()) || comesToRest;
    MapPos to = GameGetMapPos(instance, target);
    const f32 enough = hasOwnSpot ? GetReach(agent) : MOVED;
    const f32 left = agent.waypoints.empty()
                         ? INFINITY
                         : WayBetween({agent.waypoints.back().x, agent.waypoints.back().y}, {to.x, to.y});
    // The way to a runner leads to himself: when he stands, nobody goes on to there.
    const bool endsInHim = hasOwnSpot && !comesToRest && left < GetReach(agent) / 2;
    if (left <= enough && !endsInHim) return;  // he is coming
    if (hasOwnSpot && !FindSpot(instance, agent, target, &to) && endsInHim) return;
    // Who comes along falls back a little before he is there: else he would stop and set out again, as long as one runs.
    constexpr f32 NEAR = 200, SLOWER = 0.9f;
    const bool keepsPace = agent.order.kind == GameOrder::FOLLOW && !GameIsRealPlayer(agent) &&
                           GameGetDistance(instance, agent, target) < NEAR;
    GameWalkTo(instance, agent, to, keepsPace ? SLOWER : 1);
}

// Nobody fights or rests in somebody else's body, and no player does anything else out of it, unless he stands there
// already. True: he steps aside first.
static bool StepsAside(GameInstance & instance, GameAgent & agent, const GameAgent & target) {
    MapPos spot;
    const bool comesAlong = agent.order.kind == GameOrder::FOLLOW, hasChosen = FightsClosely(agent);
    // Two friends may leave no room between them: he strikes all the same, and steps aside behind it.
    constexpr i32 PATIENCE_MS = 1000;
    const i32 idleMs = static_cast<i32>(GameGetWorld(instance).nowMs - agent.nextAttackMs);
    if (hasChosen && !agent.waypoints.empty() && idleMs > PATIENCE_MS) return false;
    const bool isInTheWay =
        target.waypoints.empty() && HidesPlayer(instance, agent, target, GameGetPosition(instance, agent));
    if ((GameIsRealPlayer(agent) ? agent.waypoints.empty() : !comesAlong && !hasChosen) ||
        (!isInTheWay && GameIsPositionFree(instance, GameGetMapPos(instance, agent), agent)))
        return false;
    const auto runsAt = [&](const Coord2f & at) {
        return WayBetween({agent.waypoints.back().x, agent.waypoints.back().y}, at) < GetReach(agent) / 2;
    };
    const bool isAfterRunner = hasChosen && !target.waypoints.empty();
    if (!agent.waypoints.empty() && (isAfterRunner || !runsAt(GameGetPosition(instance, target))))
        return true;
    if (!FindSpot(instance, agent, target, &spot)) return false;
    GameWalkTo(instance, agent, spot);
    return true;
}

// Whoever cannot get through strikes at who is in his way.
static void TurnOnNearest(GameInstance & instance, GameAgent & agent) {
    const auto isFoe = [&](const GameAgent & other) { return GameIsFoe(agent, other); };
    if (!FightsClosely(agent)) return;
    if (const GameAgent * other = GameFindNearestAgent(instance, agent, agent.weapon.range, isFoe))
        agent.order.targetId = other->id;
}

// There it is whole again, and until then nobody hurts it.
static void GoHome(GameInstance & instance, GameAgent & beast) {
    beast.order = {};
    beast.isReturningToSpawn = true;
    GameEndEnemyBuffs(instance, beast);
    beast.health = 1;
    GameSendUpdateFloat(instance, CHAR_UPDATE_CURRENT_HEALTH, beast.id, 0, 1);
    GameWalkTo(instance, beast, {beast.spawnPoint.x, beast.spawnPoint.y});
}

static const GameAgent * FindPrey(GameInstance & instance, const GameAgent & beast) {
    constexpr f32 SEES = 420;
    return GameFindNearestAgent(instance, beast, SEES, [&](const GameAgent & other) {
        return GameIsFoe(beast, other) && !GameHasSpawnProtection(instance, other);
    });
}

constexpr f32 FARTHEST = 1500;  // from home

// Who has felled one of them goes on with the others, also with those who fight him from afar.
static void TurnOnNext(GameInstance & instance, GameAgent & beast) {
    constexpr u32 BETWEEN_SPELLS_MS = 10000;  // and no longer than the fallen lie
    const u32 now = GameGetWorld(instance).nowMs;
    const GameAgent * next = FindPrey(instance, beast);
    if (!next)
        next = GameFindNearestAgent(instance, beast, FARTHEST, [&](const GameAgent & other) {
            // Who only casts has no order between two spells.
            const bool hasJustCast =
                other.id == beast.provokedBy && now - other.lastCombatMs < BETWEEN_SPELLS_MS;
            const bool isAtIt =
                hasJustCast || other.order.targetId == beast.id || other.order.next.targetId == beast.id;
            return isAtIt && GameIsFoe(beast, other);
        });
    if (next)
        beast.order = {GameOrder::ATTACK, next->id};
    else
        GoHome(instance, beast);
}

// Who was to be struck by a skill has fallen, or given up; who was to be healed has fallen, or who was to be raised stands:
// he hears so at once, not when he has got there.
static bool IsInVain(const GameAgent & agent, const GameAgent & target) {
    if (agent.order.kind != GameOrder::SKILL) return false;
    switch (ConstSkillGet(agent.skillBar->slots[agent.order.slot].skill).target) {
    case SKILL_TARGET_FOE: return !GameIsFoe(agent, target);
    case SKILL_TARGET_ALLY:
    case SKILL_TARGET_OTHER_ALLY: return target.IsDead();
    case SKILL_TARGET_DEAD_ALLY: return !target.IsDead();
    default: return false;
    }
}

static void Follow(GameInstance & instance, GameAgent & agent) {
    const bool wasHeldUp = std::exchange(agent.isBlocked, false);
    if (wasHeldUp) TurnOnNearest(instance, agent);
    GameAgent * const target = GameFindAgent(instance, agent.order.targetId);
    if (!target || (agent.order.kind == GameOrder::ATTACK && !GameIsFoe(agent, *target))) {
        agent.order = {};
        GameHalt(instance, agent);
        if (IsBeast(agent)) TurnOnNext(instance, agent);
        return;
    }
    if (IsBeast(agent) && WayBetween(GameGetPosition(instance, agent), agent.spawnPoint) > FARTHEST)
        return GoHome(instance, agent);
    if (GameGetDistance(instance, agent, *target) > GetReach(agent) && !IsInVain(agent, *target)) {
        agent.order.hasFacedTarget = false;
        return Approach(instance, agent, *target);
    }
    if (!wasHeldUp && StepsAside(instance, agent, *target)) return;
    GameHalt(instance, agent);
    Act(instance, agent, *target);
}

// --- beasts

// They begin with whoever comes near.
static void LookAround(GameInstance & instance, GameAgent & beast) {
    constexpr u32 EACH_MS = 250, TICK_MS = 50;
    if (beast.isReturningToSpawn) beast.isReturningToSpawn = !beast.waypoints.empty();
    if (beast.isReturningToSpawn || beast.IsDead() || GetPeerGame()->areMonstersPassive) return;
    if ((GameGetWorld(instance).nowMs / TICK_MS + beast.id) % (EACH_MS / TICK_MS)) return;
    if (const GameAgent * foe = FindPrey(instance, beast)) beast.order = {GameOrder::ATTACK, foe->id};
}

void GameOrderTick(GameInstance & instance) {
    // It holds the players, too. In a town nobody bites them, and who comes in the middle does not see it.
    if (GameIsInCinematic(instance) && !GameIsOutpost(instance.place.map)) return;
    std::vector<u32> busy;  // whoever acts may add and remove others
    const u32 now = GameGetWorld(instance).nowMs;
    for (auto & [id, agent] : GameGetWorld(instance).agents) {
        if (IsBeast(agent) && !agent.order.kind) LookAround(instance, agent);
        if (agent.order.kind) busy.push_back(id);
    }
    for (const u32 id : busy) {
        GameAgent * const agent = GameFindAgent(instance, id);
        const bool isFree =
            agent && agent->order.kind && !agent->IsDead() && !agent->cast.skill && !agent->IsDown(now);
        if (isFree) Follow(instance, *agent);
    }
}
