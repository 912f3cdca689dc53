#include "sandbox/peer/game/combat/gamefight.h"
#include "qv/char/chcli.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chclimap.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/match/gamematch.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include <algorithm>
#include <cmath>
#include <set>
#include <utility>

namespace {

struct AttackLog {  // both maps: by the agent that was attacked
    static constexpr Topic TOPIC = TOPIC_CHCLIREWARD;

    std::map<u32, std::set<u32>> partiesByVictim;
    std::map<u32, u32> lastAttackerByVictim;
};

}  // namespace

// --- health

u32 GameMaxHealthAtLevel(u32 level) {
    constexpr u32 HEALTH_AT_LEVEL_1 = 120, HEALTH_PER_LEVEL = 18;
    return HEALTH_AT_LEVEL_1 + HEALTH_PER_LEVEL * (std::max(level, 1u) - 1);
}

// Changes a maximum as clients do: the number of missing points stays the same. At least one point always remains.
// The loss of the points below it is deferred until the next increase: else players could heal themselves by
// switching equipment.
static void ChangeMaxStat(f32 * currentFraction, u32 * maxPoints, u32 newMaxPoints, f32 * deferredLoss) {
    const f32 oldMax = static_cast<f32>(*maxPoints), newMax = static_cast<f32>(newMaxPoints);
    *maxPoints = newMaxPoints;
    if (*currentFraction <= 0) return;  // dead
    if (*currentFraction >= 1) *deferredLoss = 0;
    const f32 currentPoints = oldMax * *currentFraction + newMax - oldMax -
                              (newMax > oldMax ? std::exchange(*deferredLoss, 0.0f) : 0);
    *currentFraction = std::clamp(currentPoints, 1.0f, newMax) / newMax;
    *deferredLoss += std::max(1 - currentPoints, 0.0f);
}
void GameSetMaxHealthAndEnergy(GameInstance & instance, GameAgent & agent, u32 maxHealth, u32 maxEnergy) {
    if (agent.maxHealth != maxHealth) {
        const f32 oldDeferredLoss = agent.deferredHealthLoss;
        ChangeMaxStat(&agent.health, &agent.maxHealth, maxHealth, &agent.deferredHealthLoss);
        GameSendUpdate(instance, CHAR_UPDATE_MAX_HEALTH, agent.id, GAME_NO_OTHER, maxHealth);
        if (agent.deferredHealthLoss != oldDeferredLoss)  // clients don't know the deferred loss
            GameSendUpdateFloat(instance, CHAR_UPDATE_CURRENT_HEALTH, agent.id, GAME_NO_OTHER, agent.health);
    }
    if (agent.maxEnergy == maxEnergy) return;
    ChangeMaxStat(&agent.energy, &agent.maxEnergy, maxEnergy, &agent.deferredEnergyLoss);
    GameSendUpdate(instance, CHAR_UPDATE_MAX_ENERGY, agent.id, GAME_NO_OTHER, maxEnergy);
    GameSendEnergyRate(instance, agent);
}

void GameSendMiss(GameInstance & instance, const GameAgent & attacker, const GameAgent & target) {
    const CharDefenceResult result = target.isReturningToSpawn    ? CHAR_DEFENCE_NO_EFFECT
                                     : attacker.buffs[BUFF_BLIND] ? CHAR_DEFENCE_MISSED
                                                                  : CHAR_DEFENCE_BLOCKED;
    GameSendUpdate(instance, CHAR_UPDATE_DEFENCE_RESULT, target.id, attacker.id, result);
}

static void RecordAttacker(GameInstance & instance, const GameAgent & victim, const GameAgent & attacker) {
    if (!GameIsFoe(attacker, victim)) return;
    AttackLog & attackLog = instance.states.Get<AttackLog>();
    attackLog.lastAttackerByVictim[victim.id] = attacker.id;
    const GamePlayer * const attackingPlayer = GameFindOwner(instance, attacker);
    if (const GameParty * const party = attackingPlayer ? GameGetParty(*attackingPlayer) : nullptr)
        attackLog.partiesByVictim[victim.id].insert(party->id);
}

// Heroes, henchmen and pets choose their targets elsewhere (gamefollow.cpp).
void GameProvoke(GameInstance & instance, GameAgent & victim, GameAgent & attacker) {
    RecordAttacker(instance, victim, attacker);  // also one that died while its arrow was in the air
    if (victim.IsDead() || victim.isReturningToSpawn || !GameIsFoe(victim, attacker)) return;
    victim.lastCombatMs = attacker.lastCombatMs = GameGetWorld(instance).nowMs;
    if (victim.order.targetId != attacker.id) victim.lastProvokerId = attacker.id;
    if (!GameIsRealPlayer(victim) && !victim.order.kind && !GameFindFollower(instance, victim.id))
        victim.order = {GameOrder::ATTACK, attacker.id};
}

static void ApplyDamage(GameInstance & instance, GameAgent & target, f32 damageFraction, u32 sourceId,
                        u32 skill, CharUpdateKind updateKind) {
    constexpr f32 MIN_HEALTH = 0.001f;  // allows for rounding errors
    GameAgent * const source = GameFindAgent(instance, sourceId);
    if (target.IsDead() || GameHasMatchEnded(instance)) return;
    if (damageFraction > 0 && target.isReturningToSpawn)
        return source ? GameSendMiss(instance, *source, target) : void();
    if (skill) GameSendUpdate(instance, CHAR_UPDATE_DAMAGE_SOURCE_SKILL, target.id, sourceId, skill);
    target.health = std::min(target.health - damageFraction, 1.0f);
    GameSendUpdateFloat(instance, updateKind, target.id, sourceId, -damageFraction);
    if (damageFraction > 0) target.lastCombatMs = GameGetWorld(instance).nowMs;
    if (source) GameProvoke(instance, target, *source);
    if (target.health <= MIN_HEALTH) GameKill(instance, target);
}
void GameDamageOrHeal(GameInstance & instance, GameAgent & target, f32 damageFraction, u32 sourceId,
                      u32 skill) {
    ApplyDamage(instance, target, damageFraction, sourceId, skill,
                damageFraction > 0 ? CHAR_UPDATE_DAMAGE : CHAR_UPDATE_HEALING);
}

constexpr u32 COMBAT_TIMEOUT_MS = 6000;
// A healer behind the front line is in combat, too: any ally nearby counts.
bool GameIsInCombat(GamePlayer & player) {
    constexpr f32 NEAR_DISTANCE = 1500;
    const GameAgent * const playerAgent = player.instance ? GameFindPlayerAgent(player) : nullptr;
    if (!playerAgent) return false;
    const GameWorld & world = GameGetWorld(*player.instance);
    return std::ranges::any_of(world.agents, [&](const auto & idAndAgent) {
        const GameAgent & agent = idAndAgent.second;
        return agent.lastCombatMs && world.nowMs - agent.lastCombatMs < COMBAT_TIMEOUT_MS &&
               GameIsInSameGroup(*player.instance, *playerAgent, agent) &&
               GameGetDistance(*player.instance, *playerAgent, agent) < NEAR_DISTANCE;
    });
}

bool GameHasSpawnProtection(GameInstance & instance, const GameAgent & agent) {
    constexpr u32 MAX_PROTECTION_MS = 10000;
    const GamePlayer * const owner = GameFindOwner(instance, agent);
    const GameAgent * const playerAgent = owner ? GameFindAgent(instance, owner->agentId) : nullptr;
    // There is no time limit before the first order.
    const bool hasGivenOrder = playerAgent && playerAgent->lastOrderMs != playerAgent->arrivedMs;
    if (!playerAgent ||
        (hasGivenOrder && GameGetWorld(instance).nowMs - playerAgent->arrivedMs >= MAX_PROTECTION_MS))
        return false;
    const Coord2f position = GameGetPosition(instance, *playerAgent);
    return std::hypot(position.x - playerAgent->initialPosition.x,
                      position.y - playerAgent->initialPosition.y) < 1;
}

static void UpdateHealth(GameInstance & instance, GameAgent & agent, f32 elapsedSeconds) {
    constexpr f32 NATURAL_REGENERATION = 0.04f;  // fraction per second, out of combat
    const u32 damagePerSecond = GameHasMatchEnded(instance) ? 0 : agent.buffs[BUFF_DAMAGE_OVER_TIME];
    const bool regenerates =
        GameGetWorld(instance).nowMs - agent.lastCombatMs >= COMBAT_TIMEOUT_MS && !damagePerSecond;
    const f32 pointsPerSecond =
        static_cast<f32>(agent.buffs[BUFF_HEAL_OVER_TIME]) - static_cast<f32>(damagePerSecond);
    f32 healthRate =
        pointsPerSecond / static_cast<f32>(agent.maxHealth) + (regenerates ? NATURAL_REGENERATION : 0);
    if (healthRate > 0 && agent.health >= 1) healthRate = 0;
    if (healthRate != agent.healthRate) {
        if (agent.health >= 1)
            GameSendUpdateFloat(instance, CHAR_UPDATE_CURRENT_HEALTH, agent.id, GAME_NO_OTHER, 1);
        GameSendUpdateFloat(instance, CHAR_UPDATE_HEALTH_RATE, agent.id, GAME_NO_OTHER, healthRate);
        agent.healthRate = healthRate;
    }
    agent.health = std::min(agent.health + healthRate * elapsedSeconds, 1.0f);
    if (agent.health <= 0) GameKill(instance, agent);
}
void GameHealthTick(GameInstance & instance, u32 elapsedMs) {
    const auto isCombatOver = [&](const auto & victimEntry) {
        const GameAgent * const agent = GameFindAgent(instance, victimEntry.first);
        // A monster that returns to its spawn point is free for all again.
        return !agent || agent->IsDead() || agent->isReturningToSpawn;
    };
    std::erase_if(instance.states.Get<AttackLog>().partiesByVictim, isCombatOver);
    std::erase_if(instance.states.Get<AttackLog>().lastAttackerByVictim, isCombatOver);
    std::vector<u32> idsToUpdate;  // ids, because a death may add or remove agents
    for (auto & [id, agent] : GameGetWorld(instance).agents) {
        if (agent.health >= 1) agent.deferredHealthLoss = 0;
        if (agent.energy >= 1) agent.deferredEnergyLoss = 0;
        if (agent.type == GAME_AGENT_CHARACTER && !agent.IsDead() &&
            (agent.health < 1 || agent.healthRate != 0 || agent.buffs[BUFF_DAMAGE_OVER_TIME]))
            idsToUpdate.push_back(id);
    }
    for (const u32 id : idsToUpdate)
        if (GameAgent * agent = GameFindAgent(instance, id); agent && !agent->IsDead())
            UpdateHealth(instance, *agent, 0.001f * static_cast<f32>(elapsedMs));
}

// --- hits

// Clients attribute all that follows CharProjectileHitMsg to this projectile: call `onImpact` after it.
void GameLaunchProjectile(GameInstance & instance, const GameAgent & attacker, const GameAgent & target,
                          u32 projectileEffect, GameImpactProc onImpact) {
    // Slower projectiles fly in such a high arc that they seem to come down behind distant targets.
    constexpr f32 PROJECTILE_SPEED = 1800, MIN_FLIGHT_SECONDS = 0.1f;
    constexpr u32 DAMAGE_TYPE_FIRE = 11;  // selects the impact sound
    const u32 projectileId = ++GameGetWorld(instance).lastProjectileId;
    const f32 flightSeconds =
        std::max(GameGetDistance(instance, attacker, target) / PROJECTILE_SPEED, MIN_FLIGHT_SECONDS);
    instance.Broadcast(CharProjectileMsg{.agent = attacker.id,
                                         .projectileId = projectileId,
                                         .flightSeconds = flightSeconds,
                                         .effect = projectileEffect,
                                         .target = GamePredictPosition(instance, target, flightSeconds),
                                         .plane = GameGetMapPos(instance, target).plane});
    const u32 damageType = projectileEffect == GAME_EFFECT_FIREBALL ? DAMAGE_TYPE_FIRE : 0;
    GameRunAfter(instance, static_cast<u32>(1000 * flightSeconds),
                 [=, &instance, attackerId = attacker.id, targetId = target.id] {
                     GameAgent * const foundAttacker = GameFindAgent(instance, attackerId);
                     GameAgent * const foundTarget = GameFindAgent(instance, targetId);
                     if (!foundAttacker || !foundTarget) return;
                     instance.Broadcast(CharProjectileHitMsg{
                         .agent = attackerId, .projectileId = projectileId, .value = damageType});
                     if (!GameHasMatchEnded(instance)) onImpact(*foundAttacker, *foundTarget);
                 });
}

static bool RollForMiss(GameInstance & instance, const GameAgent & attacker, const GameAgent & target) {
    constexpr u32 PERCENT = 100;
    const u32 blockPercent = target.buffs[BUFF_BLOCK];
    if (target.isReturningToSpawn || attacker.buffs[BUFF_BLIND] ||
        (blockPercent && GameRandomBelow(instance, PERCENT) < blockPercent))
        return true;
    if (!target.buffs[BUFF_DODGE_NEXT]) return false;
    GameEndBuffsOfKind(instance, target, BUFF_DODGE_NEXT);
    return true;
}

bool GameResolveAttack(GameInstance & instance, GameAgent & attacker, GameAgent & target,
                       const GameWeapon & weapon, u32 bonusDamage, u32 skill) {
    constexpr f32 DAMAGE_GAIN_PER_LEVEL = 0.05f;
    constexpr f32 HALVING_ARMOUR = 100;           // armour that halves the damage
    constexpr u32 ATTACKS_PER_CRITICAL_HIT = 12;  // one hit in 12
    constexpr f32 CRITICAL_DAMAGE_FACTOR = 1.5f;
    if (target.IsDead()) return false;
    if (RollForMiss(instance, attacker, target)) {
        GameSendMiss(instance, attacker, target);
        GameProvoke(instance, target, attacker);
        return false;
    }
    const bool isCritical = !GameRandomBelow(instance, ATTACKS_PER_CRITICAL_HIT);
    const u32 weaponDamage =
        weapon.minDamage + GameRandomBelow(instance, weapon.maxDamage - weapon.minDamage + 1);
    const f32 armour = static_cast<f32>(target.armour + target.buffs[BUFF_ARMOUR]);
    const f32 totalDamage =
        static_cast<f32>(weaponDamage) * weapon.damageFactor *
            (1 + DAMAGE_GAIN_PER_LEVEL * static_cast<f32>(attacker.level - 1)) *
            (isCritical ? CRITICAL_DAMAGE_FACTOR : 1) * HALVING_ARMOUR / (HALVING_ARMOUR + armour) +
        static_cast<f32>(bonusDamage + attacker.buffs[BUFF_FIRE_DAMAGE] + attacker.buffs[BUFF_BONUS_DAMAGE] +
                         target.buffs[BUFF_VULNERABLE]);
    if (attacker.buffs[BUFF_FIRE_DAMAGE])
        GameSendUpdate(instance, CHAR_UPDATE_EFFECT, target.id, target.id, GAME_EFFECT_FLAME);
    ApplyDamage(instance, target, attacker.damageFactor * totalDamage / static_cast<f32>(target.maxHealth),
                attacker.id, skill, isCritical ? CHAR_UPDATE_CRITICAL_DAMAGE : CHAR_UPDATE_DAMAGE);
    return true;
}

void GameKnockDown(GameInstance & instance, GameAgent & agent) {
    constexpr u32 KNOCK_DOWN_MS = 2000;
    if (agent.IsDead() || agent.buffs[BUFF_NO_KNOCK_DOWN]) return;
    GameHalt(instance, agent);
    GameInterruptCast(instance, agent);
    agent.downUntilMs = GameGetWorld(instance).nowMs + KNOCK_DOWN_MS;
    GameSendUpdateFloat(instance, CHAR_UPDATE_KNOCK_DOWN, agent.id, GAME_NO_OTHER, 0.001f * KNOCK_DOWN_MS);
    if (!GameIsRealPlayer(agent)) return;
    agent.player->Send(CharControlMsg{.isLocked = 1});
    GameRunAfter(instance, KNOCK_DOWN_MS, [&instance, id = agent.id] {
        const GameAgent * agent = GameFindAgent(instance, id);
        const bool isKnockedDownAgain =
            agent && !agent->IsDead() && agent->IsKnockedDown(GameGetWorld(instance).nowMs);
        if (agent && agent->player && !isKnockedDownAgain) agent->player->Send(CharControlMsg{.isLocked = 0});
    });
}

// --- death and resurrection

// Monsters respawn when no player is near. After BOSS_RESPAWN_DELAY_MS, bosses (they have names) also respawn near
// players who are healed, out of combat, and not choosing a skill that the boss taught them.
static void TryRespawnMonster(GameInstance & instance, const GameAgent & monster) {
    constexpr f32 NEAR_DISTANCE = 1500;  // monsters come this far to attack an archer
    constexpr u32 RETRY_MS = 20000, BOSS_RESPAWN_DELAY_MS = 90000;
    const bool isBossReady =
        !monster.name.empty() && GameGetWorld(instance).nowMs - monster.downUntilMs >= BOSS_RESPAWN_DELAY_MS;
    const bool isBlockedByPlayer =
        std::ranges::any_of(GameGetWorld(instance).agents, [&](const auto & idAndAgent) {
            const Coord2f position = GameGetPosition(instance, idAndAgent.second);
            return GameIsRealPlayer(idAndAgent.second) &&
                   (!isBossReady || idAndAgent.second.health < 1 ||
                    GameIsInCombat(*idAndAgent.second.player) ||
                    GameIsChoosingSkill(*idAndAgent.second.player)) &&
                   std::hypot(position.x - monster.spawnPoint.x, position.y - monster.spawnPoint.y) <
                       NEAR_DISTANCE;
        });
    if (!isBlockedByPlayer) return (void)GameAddAgent(instance, monster);
    GameRunAfter(instance, RETRY_MS, [&instance, monster] { TryRespawnMonster(instance, monster); });
}

static void RemoveCorpseWhenDue(GameInstance & instance, u32 agentId) {  // at downUntilMs
    const GameAgent * const corpse = GameFindAgent(instance, agentId);
    const u32 nowMs = GameGetWorld(instance).nowMs;
    if (!corpse || !corpse->downUntilMs || !TimeIsBefore(nowMs, corpse->downUntilMs))
        return GameRemoveAgent(instance, agentId);
    GameRunAfter(instance, corpse->downUntilMs - nowMs,
                 [=, &instance] { RemoveCorpseWhenDue(instance, agentId); });
}
static void ScheduleMonsterRespawn(GameInstance & instance, const GameAgent & deadMonster) {
    constexpr u32 RESPAWN_DELAY_MS = 20000;
    GameInstance * instancePointer = &instance;
    RemoveCorpseWhenDue(instance, deadMonster.id);
    if (!deadMonster.canRespawn) return;
    GameAgent newMonster = deadMonster;
    newMonster.id = 0;
    newMonster.health = newMonster.energy = 1;
    newMonster.status = newMonster.comboStep = 0;
    newMonster.maxEnergy += std::exchange(newMonster.maxEnergyPenalty, 0);
    newMonster.order = {};
    newMonster.lastProvokerId = 0;
    newMonster.cast = {};
    newMonster.initialPosition = newMonster.spawnPoint;
    newMonster.waypoints.clear();
    GameRunAfter(instance, GAME_CORPSE_DURATION_MS + RESPAWN_DELAY_MS,
                 [instancePointer, newMonster] { TryRespawnMonster(*instancePointer, newMonster); });
}

// True while an ally casts a resurrection on the agent. Players also wait, up to MAX_WAIT_MS, for an ally who could.
static bool IsResurrectionExpected(GameInstance & instance, const GameAgent & deadAgent) {
    constexpr i32 MAX_WAIT_MS = 20000;
    const bool canWaitForAlly =
        deadAgent.canBeResurrected &&
        static_cast<i32>(GameGetWorld(instance).nowMs - deadAgent.downUntilMs) < MAX_WAIT_MS;
    return std::ranges::any_of(GameGetWorld(instance).agents, [&](const auto & idAndAgent) {
        const GameCast & cast = idAndAgent.second.cast;
        const bool isResurrecting =
            cast.targetId == deadAgent.id && GameGetSkillPurpose(cast.skill) == SKILL_PURPOSE_RESURRECT;
        return isResurrecting ||
               (canWaitForAlly && GameGetResurrectRange(instance, idAndAgent.second, deadAgent) > 0);
    });
}

static bool IsExplorableArea(const GameInstance & instance) {
    return ConstMissionGet(instance.key.map).type == MISSION_TYPE_EXPLORABLE;
}

// Ends FOLLOW orders of players, who would otherwise run across the whole map after the respawned agent.
static void CancelFollowOrders(GameInstance & instance, u32 targetId) {
    const auto isFollowOfTarget = [=](const GameOrder & order) {
        return order.kind == GameOrder::FOLLOW && order.targetId == targetId;
    };
    for (auto & [otherId, other] : GameGetWorld(instance).agents) {
        if (!GameIsRealPlayer(other)) continue;  // the AI chooses whom to follow
        if (isFollowOfTarget(other.order)) GameHalt(instance, other);
        GameRemoveOrders(other, isFollowOfTarget);
    }
}

static bool IsMatch(const GameInstance & instance) {
    return ConstMissionGet(instance.key.map).type == MISSION_TYPE_MATCH;
}
static bool IsMatchTeamWiped(GameInstance & instance, const GameAgent & deadAgent) {
    const auto isAliveTeammate = [&](const auto & idAndAgent) {
        return idAndAgent.first != deadAgent.id && idAndAgent.second.team == deadAgent.team &&
               !idAndAgent.second.IsDead();
    };
    return IsMatch(instance) && std::ranges::none_of(GameGetWorld(instance).agents, isAliveTeammate);
}

// Clients show healing after earlier actions, such as a resurrection, but other changes of the health immediately.
static void RestoreHealthAndEnergy(GameInstance & instance, GameAgent & agent) {
    if (agent.health < 1)
        GameSendUpdateFloat(instance, CHAR_UPDATE_HEALING, agent.id, agent.id, 1 - agent.health);
    agent.health = agent.energy = 1;
    GameSendUpdateFloat(instance, CHAR_UPDATE_CURRENT_ENERGY, agent.id, GAME_NO_OTHER, 1);
    GameSendUpdateFloat(instance, CHAR_UPDATE_ENERGY_RATE, agent.id, GAME_NO_OTHER,
                        GameGetEnergyRate(instance, agent));
}

// Otherwise a respawned companion would run back to its flag, alone among the monsters that killed the party.
static void ClearCompanionFlags(GamePlayer & owner, u32 agentId) {
    constexpr Coord2f NO_FLAG = {INFINITY, INFINITY};
    GameFollower & follower = *GameFindFollower(*owner.instance, agentId);
    if (std::exchange(follower.flagPosition, std::nullopt))
        owner.Send(MapFlagMsg{.agent = agentId, .point = NO_FLAG});
    if (follower.partyFlagPosition && GameGetParty(owner)->players[0] == &owner)
        GameSetPartyFlag(owner, NO_FLAG, 0);
}

// Resurrects an agent when no ally can. In explorable areas, players respawn at the start of the map. Their
// companions wait for that and respawn beside them, or they would resurrect the player among the monsters that killed
// the party. expectedDownUntilMs: identifies this death, since the agent may have been resurrected and killed again.
static void TryRespawnPartyMember(GameInstance & instance, u32 agentId, u32 expectedDownUntilMs,
                                  bool hasWaitedForLeader = false) {
    constexpr u32 RETRY_MS = 1000;
    GameAgent * const agent = GameFindAgent(instance, agentId);
    if (!agent || !agent->IsDead() || agent->downUntilMs != expectedDownUntilMs) return;
    GamePlayer * const owner = GameFindOwner(instance, *agent);
    const GameAgent * const leader = owner && !agent->player ? GameFindPlayerAgent(*owner) : nullptr;
    const bool waitsForLeader = leader && leader->IsDead() && !IsResurrectionExpected(instance, *leader);
    // The bots' match begins again after a pause. Then the dead are resurrected.
    if (waitsForLeader || GameHasMatchEnded(instance) || IsResurrectionExpected(instance, *agent))
        return GameRunAfter(instance, RETRY_MS, [=, &instance] {
            TryRespawnPartyMember(instance, agentId, expectedDownUntilMs, waitsForLeader);
        });
    // Heal the winners of a round, or they would start the next one wounded.
    if (IsMatchTeamWiped(instance, *agent))
        for (auto & [otherId, other] : GameGetWorld(instance).agents)
            if (other.type == GAME_AGENT_CHARACTER && !other.IsDead())
                RestoreHealthAndEnergy(instance, other);
    const bool respawnsAtStart =
        IsExplorableArea(instance) && (agent->player || (leader && hasWaitedForLeader));
    // Not at the portal that the party came through: one wrong step would take everybody back.
    const Coord2f startPoint = GameGetSpawn(instance.key.map, GAME_NO_PORTAL).point;
    if (respawnsAtStart)  // before the resurrection: a player who observed an ally then sees the new position only
        GameTeleport(instance, *agent,
                     leader ? GameGetMapPos(instance, *leader) : MapPos{startPoint.x, startPoint.y});
    if (IsMatch(instance))  // not beside the foes who killed the agent
        GameTeleport(instance, *agent, {agent->spawnPoint.x, agent->spawnPoint.y});
    GameResurrect(instance, *agent);
    if (respawnsAtStart)
        agent->player ? CancelFollowOrders(instance, agentId) : ClearCompanionFlags(*owner, agentId);
}

std::vector<GamePlayer *> GameGetRewardedPlayers(GameInstance & instance, const GameAgent & victim) {
    constexpr f32 MAX_REWARD_DISTANCE = 2500;
    constexpr u32 MAX_IDLE_MS = 180000;
    const auto & partiesByVictim = instance.states.Get<AttackLog>().partiesByVictim;
    const auto attackingParties = partiesByVictim.find(victim.id);
    const auto isEligible = [&](const GamePlayer & player) {
        const GameParty * const party = GameGetParty(player);
        return attackingParties == partiesByVictim.end() ||
               (party && attackingParties->second.contains(party->id));
    };
    std::vector<GamePlayer *> players;
    for (GamePlayer * player : instance.players) {
        const GameAgent * const playerAgent =
            player->hasLoadedMap && !player->isBot ? GameFindPlayerAgent(*player) : nullptr;
        if (playerAgent && isEligible(*player) &&
            GameGetWorld(instance).nowMs - playerAgent->lastOrderMs < MAX_IDLE_MS &&
            GameGetDistance(instance, *playerAgent, victim) < MAX_REWARD_DISTANCE)
            players.push_back(player);
    }
    return players;
}

static u32 GetCorpseDurationMs(GameInstance & instance, const GameAgent & deadAgent) {
    constexpr u32 NEXT_ROUND_DELAY_MS = 4000;  // the whole team of a match is dead
    return IsMatchTeamWiped(instance, deadAgent) ? NEXT_ROUND_DELAY_MS : GAME_CORPSE_DURATION_MS;
}

// "A Wolf", but "Dorrin Vail". The names of heroes are known only to clients.
static std::u16string DescribeKiller(GameInstance & instance, const GameAgent & killer) {
    if (killer.player || !killer.name.empty()) return GameGetAgentName(killer);
    const GamePlayer * const owner = GameFindOwner(instance, killer);
    return owner ? u"A companion of " + owner->character->name : u"A " + GameGetAgentName(killer);
}

// Names the killer, which may not be the player's target. Tells new players who died alone about companions.
static void SendDeathMessage(GameInstance & instance, const GameAgent & deadAgent) {
    constexpr u32 MAX_HINTS = 3;
    constexpr char SAVE_KEY_HINT_COUNT[] = "fallen alone";
    GamePlayer & player = *deadAgent.player;
    const GameAgent * const killer =
        GameFindAgent(instance, instance.states.Get<AttackLog>().lastAttackerByVictim[deadAgent.id]);
    const std::string killerLevel = killer ? std::to_string(killer->level) : "";
    const std::u16string deathText = killer ? DescribeKiller(instance, *killer) + u" (level " +
                                                  std::u16string(killerLevel.begin(), killerLevel.end()) +
                                                  u") killed you."
                                            : u"You died.";
    GameSendSystemText(
        player,
        deathText + (deadAgent.canBeResurrected
                         ? u" An ally can resurrect you. Otherwise you will be resurrected within 30 seconds."
                     : IsExplorableArea(instance)
                         ? u" In a moment, you will be resurrected where you entered this area."
                         : u" In a moment, you will be resurrected."));
    const GameParty * const party = GameGetParty(player);
    const u32 hintsShown = GameGetSavedNumber(player.character->saveData, SAVE_KEY_HINT_COUNT);
    if (!IsExplorableArea(instance) || !party || party->Size() > 1 || hintsShown >= MAX_HINTS) return;
    player.character->saveData[SAVE_KEY_HINT_COUNT] = std::to_string(hintsShown + 1);
    GameSendSystemText(
        player, "Henchmen join you for free: in any town, select \"Party search\" in the party window.");
}

void GameKill(GameInstance & instance, GameAgent & agent) {
    if (agent.IsDead()) return;
    GameHalt(instance, agent);
    GameStopCast(instance, agent);
    agent.order = {};
    agent.health = agent.energy = agent.healthRate = 0;
    agent.comboStep = 0;
    const u32 corpseDurationMs = GetCorpseDurationMs(instance, agent);
    agent.downUntilMs = GameGetWorld(instance).nowMs + corpseDurationMs;
    agent.isReturningToSpawn = false;
    GameSetStatus(instance, agent, agent.status | CHAR_STATUS_DEAD);
    GameApplyAndBroadcast(instance, AgentFlagsMsg{.agent = agent.id, .flags = GameGetAgentFlags(agent)});
    for (const PeerTopic * topic : PEER_TOPICS)
        if (topic->onDeath) topic->onDeath(instance, agent);
    if (GameIsMonster(agent)) return ScheduleMonsterRespawn(instance, agent);
    agent.canBeResurrected = GameIsRealPlayer(agent);  // makes IsResurrectionExpected look for healers
    agent.canBeResurrected = IsResurrectionExpected(instance, agent);
    if (GameIsRealPlayer(agent)) SendDeathMessage(instance, agent);
    GameRunAfter(instance, corpseDurationMs, [&instance, id = agent.id, downUntilMs = agent.downUntilMs] {
        TryRespawnPartyMember(instance, id, downUntilMs);
    });
}

void GameResurrect(GameInstance & instance, GameAgent & agent) {
    if (!agent.IsDead()) return;
    const MapPos position = GameGetMapPos(instance, agent),
                 freePosition = GameFindFreePosition(instance, position, agent);
    if (freePosition.x != position.x || freePosition.y != position.y)
        GameTeleport(instance, agent, freePosition);  // the healer may stand here
    agent.downUntilMs = GameGetWorld(instance).nowMs;
    GameSetStatus(instance, agent, agent.status & ~u32{CHAR_STATUS_DEAD});
    GameApplyAndBroadcast(instance, AgentFlagsMsg{.agent = agent.id, .flags = GameGetAgentFlags(agent)});
    RestoreHealthAndEnergy(instance, agent);
}
