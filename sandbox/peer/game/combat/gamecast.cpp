// Using skills, by players and by the AI.
#include "base/rtl/time.h"
#include "qv/char/chcli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chcliskill.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/match/gamematch.h"
#include <algorithm>
#include <cmath>
#include <cstring>

u32 GameSkillBar::FindSlot(u32 skill, u32 copyIndex) const {
    u32 slot = 0;
    while (slot < SKILL_SLOTS && (slots[slot].skill != skill || slots[slot].copyIndex != copyIndex)) ++slot;
    return slot;
}
void GameSkillBar::SetSlot(u32 slot, u32 skill, u32 copyIndex) {
    if (slots[slot].skill != skill) disabledSlots &= ~(1u << slot);  // only the old skill was disabled
    slots[slot] = {.skill = skill, .copyIndex = copyIndex};
}

std::string GameSkillBar::ToSavedData() const {
    std::string savedData;
    for (const Slot & slot : slots)
        for (const u32 word : {slot.skill, slot.copyIndex})
            savedData.append(reinterpret_cast<const char *>(&word), sizeof(word));
    return savedData;
}
bool GameSkillBar::Load(const std::string & savedData) {
    u32 words[SKILL_SLOTS][2];
    if (savedData.size() != sizeof(words)) return false;
    std::memcpy(words, savedData.data(), sizeof(words));
    for (u32 i = 0; i < SKILL_SLOTS; ++i) SetSlot(i, words[i][0], words[i][1]);
    return true;
}

f32 GameGetEnergyRate(GameInstance & instance, const GameAgent & agent) {
    constexpr f32 ENERGY_PER_SECOND = 1;  // each upkeep costs the same
    const f32 upkeepCount = static_cast<f32>(GameCountUpkeepBuffs(instance, agent));
    return agent.IsDead() ? 0 : (ENERGY_PER_SECOND - upkeepCount) / static_cast<f32>(agent.maxEnergy);
}
void GameSendEnergyRate(GameInstance & instance, const GameAgent & agent) {
    GameSendUpdateFloat(instance, CHAR_UPDATE_CURRENT_ENERGY, agent.id, GAME_NO_OTHER, agent.energy);
    GameSendUpdateFloat(instance, CHAR_UPDATE_ENERGY_RATE, agent.id, GAME_NO_OTHER,
                        GameGetEnergyRate(instance, agent));
}

// --- messages to the player who controls the skill bar

constexpr u32 NO_SLOT = SKILL_SLOTS;

// Skills are pending from the request until the agent begins to use them.
static void SendPendingSlots(GameAgent & agent) {
    u32 pendingSlots = 0;
    for (const GameOrder & order : GameGetOrders(agent))
        if (order.kind == GameOrder::SKILL) pendingSlots |= 1u << order.slot;
    const u32 changedSlots = std::exchange(agent.skillBar->pendingSlots, pendingSlots) ^ pendingSlots;
    for (u32 i = 0; i < SKILL_SLOTS; ++i)
        if (changedSlots >> i & 1 && agent.controller)
            agent.controller->Send(SkillPendingMsg{.agent = agent.id,
                                                   .skill = agent.skillBar->slots[i].skill,
                                                   .copyIndex = agent.skillBar->slots[i].copyIndex,
                                                   .isPending = (pendingSlots >> i & 1) != 0});
}
// Answers each request, also a repeated one.
static void SendAcceptedSlot(GameAgent & agent, u32 slot) {
    agent.skillBar->pendingSlots &= ~(1u << slot);
    SendPendingSlots(agent);
}
static void SendCastingSlot(const GameAgent & agent, u32 slot) {
    if (agent.controller) agent.controller->Send(SkillCastingMsg{.agent = agent.id, .slot = slot});
}
enum AdrenalineChange {
    ADRENALINE_LOST,
    ADRENALINE_GAINED
};
static void SendAdrenaline(const GameAgent & agent, AdrenalineChange change) {
    SkillAdrenalineMsg msg = {
        .agent = agent.id, .hasGained = change == ADRENALINE_GAINED, .adrenaline = {SKILL_SLOTS, {}}};
    for (u32 i = 0; i < SKILL_SLOTS; ++i) msg.adrenaline.items[i] = agent.skillBar->slots[i].adrenaline;
    if (agent.controller) agent.controller->Send(msg);
}

// --- conditions

// Returns a fraction of maxEnergy. At most 1: a low maximum, as after some deaths, must not make a skill unusable.
static f32 GetEnergyCostFraction(const GameAgent & agent, const ConstSkill & skillData) {
    return std::min(static_cast<f32>(ConstSkillGetEnergyCost(skillData.energy)) /
                        static_cast<f32>(agent.maxEnergy),
                    1.0f);
}
// SkillCondition flags for attacks that hit, by comboStep.
constexpr u32 COMBO_CONDITIONS[] = {0, SKILL_NEEDS_COMBO_1, SKILL_NEEDS_COMBO_2, SKILL_NEEDS_COMBO_3},
              ALL_COMBO_CONDITIONS = SKILL_NEEDS_COMBO_1 | SKILL_NEEDS_COMBO_2 | SKILL_NEEDS_COMBO_3;

// Returns the SkillCondition flags that the target meets.
static u32 GetConditions(const GameAgent * target) {
    if (!target) return 0;
    return COMBO_CONDITIONS[target->comboStep] |
           (target->status & CHAR_STATUS_VOW ? SKILL_NEEDS_TARGET_VOW : 0) |
           (target->status & CHAR_STATUS_BANE ? SKILL_NEEDS_TARGET_BANE : 0);
}
// As GetConditions, for the time after the skills that the agent has already been ordered to use, if they all hit.
static u32 PredictConditions(const GameAgent & agent, const GameAgent * target) {
    u32 conditions = GetConditions(target);
    const auto addSkill = [&](u32 skill, u32 targetId) {
        const ConstSkill & skillData = ConstSkillGet(skill);
        if (!target || target->id != targetId) return;
        if (skillData.comboStep)
            conditions = (conditions & ~ALL_COMBO_CONDITIONS) | COMBO_CONDITIONS[skillData.comboStep];
        if (skillData.type == SKILL_TYPE_BANE) conditions |= SKILL_NEEDS_TARGET_BANE;
    };
    addSkill(agent.cast.skill, agent.cast.targetId);
    for (const GameOrder & order : GameGetOrders(agent))
        if (order.kind == GameOrder::SKILL) addSkill(agent.skillBar->slots[order.slot].skill, order.targetId);
    return conditions;
}
static GameRefusal CheckConditions(u32 requiredConditions, u32 conditions) {
    constexpr struct {
        SkillCondition condition;
        GameRefusal refusal;
    } REFUSALS[] = {{SKILL_NEEDS_COMBO_1, REFUSED_NEEDS_OPENING_ATTACK},
                    {SKILL_NEEDS_COMBO_2, REFUSED_NEEDS_FOLLOW_UP_ATTACK},
                    {SKILL_NEEDS_COMBO_3, REFUSED_NEEDS_FINISHING_ATTACK},
                    {SKILL_NEEDS_TARGET_VOW, REFUSED_NEEDS_VOW},
                    {SKILL_NEEDS_TARGET_BANE, REFUSED_NEEDS_BANE}};
    for (const auto & [condition, refusal] : REFUSALS)
        if (requiredConditions & ~conditions & condition) return refusal;
    return NOT_REFUSED;
}

// targetConditions: SkillCondition flags.
static GameRefusal CheckTarget(const ConstSkill & skillData, const GameAgent & agent,
                               const GameAgent * target, u32 targetConditions) {
    const bool isAlly =
        target && target->type == GAME_AGENT_CHARACTER && (target == &agent || target->team == agent.team);
    switch (skillData.target) {
    case SKILL_TARGET_FOE:
        if (target && GameIsFoe(agent, *target))
            return CheckConditions(skillData.requiredConditions, targetConditions);
        return target && target->isReturningToSpawn ? REFUSED_TARGET_RETURNING : REFUSED_NEEDS_FOE;
    case SKILL_TARGET_ALLY:
        if (!isAlly) return REFUSED_NEEDS_ALLY;
        return target->IsDead() ? REFUSED_TARGET_DEAD : NOT_REFUSED;
    case SKILL_TARGET_OTHER_ALLY:
        if (!isAlly || target == &agent) return REFUSED_NEEDS_OTHER_ALLY;
        return target->IsDead() ? REFUSED_TARGET_DEAD : NOT_REFUSED;
    case SKILL_TARGET_DEAD_ALLY: return isAlly && target->IsDead() ? NOT_REFUSED : REFUSED_NEEDS_DEAD_ALLY;
    default: return NOT_REFUSED;
    }
}
static bool IsValidTarget(const ConstSkill & skillData, const GameAgent & agent, const GameAgent & target) {
    return CheckTarget(skillData, agent, &target, GetConditions(&target)) == NOT_REFUSED;
}

// Skills without a target that resurrect all dead allies nearby.
static bool IsAnyAllyToResurrect(GameInstance & instance, const GameAgent & agent, u32 skill) {
    return std::ranges::any_of(GameGetSkillTargets(instance, agent, skill, agent.id),
                               [&](u32 id) { return GameFindAgent(instance, id)->IsDead(); });
}

static GameRefusal CheckSkillCost(GameInstance & instance, const GameAgent & agent,
                                  const GameSkillBar::Slot & slot) {
    constexpr f32 ENERGY_TOLERANCE_POINTS = 0.001f;
    const ConstSkill & skillData = ConstSkillGet(slot.skill);
    if (static_cast<i32>(slot.readyMs - GameGetWorld(instance).nowMs) > 0) return REFUSED_RECHARGING;
    const bool isArmed = agent.weapon.type || !GameFindAttributes(agent);  // monsters need no weapon
    if (skillData.weapons && !isArmed) return REFUSED_NO_WEAPON;
    if (skillData.weapons && agent.weapon.type && !(skillData.weapons & agent.weapon.type))
        return REFUSED_WRONG_WEAPON;
    if (slot.adrenaline < skillData.adrenaline) return REFUSED_NO_ADRENALINE;
    if (agent.energy + ENERGY_TOLERANCE_POINTS / static_cast<f32>(agent.maxEnergy) <
        GetEnergyCostFraction(agent, skillData))
        return REFUSED_NO_ENERGY;
    return NOT_REFUSED;
}

static GameRefusal CheckSkillUse(GameInstance & instance, const GameAgent & agent, u32 slotIndex,
                                 const GameAgent * target, u32 targetConditions) {
    if (!agent.skillBar || slotIndex >= SKILL_SLOTS || !agent.skillBar->slots[slotIndex].skill ||
        agent.IsDead() || GameHasMatchEnded(instance))
        return REFUSED_SILENTLY;
    const u32 skill = agent.skillBar->slots[slotIndex].skill;
    const ConstSkill & skillData = ConstSkillGet(skill);
    if (const GameRefusal refusal = CheckSkillCost(instance, agent, agent.skillBar->slots[slotIndex]))
        return refusal;
    if (skillData.target == SKILL_TARGET_NONE && GameGetSkillPurpose(skill) == SKILL_PURPOSE_RESURRECT &&
        !IsAnyAllyToResurrect(instance, agent, skill))
        return REFUSED_NO_DEAD_ALLY_NEARBY;
    return CheckTarget(skillData, agent, target, targetConditions);
}

f32 GameGetSkillRange(const GameAgent & agent, u32 slot) {
    constexpr f32 TOUCH_RANGE = 110, FULL_RANGE = 1000;
    const ConstSkill & skillData = ConstSkillGet(agent.skillBar->slots[slot].skill);
    if (skillData.type == SKILL_TYPE_ATTACK) return agent.weapon.range;
    return skillData.flags & SKILL_TOUCH        ? TOUCH_RANGE
           : skillData.flags & SKILL_HALF_RANGE ? FULL_RANGE / 2
                                                : FULL_RANGE;
}

static bool IsInstant(const ConstSkill & skillData) {
    return skillData.type != SKILL_TYPE_ATTACK && skillData.activation <= 0;
}
static f32 GetActivationSeconds(const GameAgent & agent, const ConstSkill & skillData) {
    constexpr f32 SLOW_ACTIONS_FACTOR = 2;
    constexpr u32 ATTRIBUTE_QUICK_THOUGHT = 17;  // attribute that shortens casting
    constexpr f32 REDUCTION_PER_RANK = 0.02f;
    const f32 durationFactor = agent.buffs[BUFF_SLOW_ACTIONS] ? SLOW_ACTIONS_FACTOR : 1;
    if (skillData.type == SKILL_TYPE_ATTACK)
        return durationFactor * (skillData.activation > 0
                                     ? skillData.activation
                                     : 0.001f * static_cast<f32>(agent.weapon.intervalMs));
    const f32 rank = GameFindAttributes(agent)
                         ? static_cast<f32>(GameGetAttributeRank(agent, ATTRIBUTE_QUICK_THOUGHT))
                         : 0;
    return durationFactor * skillData.activation * (1 - REDUCTION_PER_RANK * rank);
}
static f32 GetSecondsUntilImpact(const GameAgent & agent, const ConstSkill & skillData) {
    constexpr f32 ATTACK_IMPACT_FRACTION = 0.5f;  // as in the clients' animation
    return GetActivationSeconds(agent, skillData) *
           (skillData.type == SKILL_TYPE_ATTACK ? ATTACK_IMPACT_FRACTION : 1);
}

static bool IsUnderAttack(GameInstance & instance, const GameAgent & agent) {
    return std::ranges::any_of(GameGetWorld(instance).agents, [&](const auto & idAndAgent) {
        return idAndAgent.second.order.targetId == agent.id && GameIsFoe(agent, idAndAgent.second);
    });
}

// Returns the ally who needs the skill most: the nearest to resurrect, the one with the least health or energy, or
// one who is under attack. Null if there is no candidate.
template <class Condition>
static const GameAgent * FindNeediestAlly(GameInstance & instance, const GameAgent & agent, u32 skill,
                                          Condition isCandidate) {
    constexpr f32 MAX_DISTANCE = 1000;
    const auto getScore = [&](const GameAgent & ally) {
        switch (GameGetSkillPurpose(skill)) {
        case SKILL_PURPOSE_RESURRECT: return GameGetDistance(instance, agent, ally);
        case SKILL_PURPOSE_HEAL: return ally.health;
        case SKILL_PURPOSE_GIVE_ENERGY: return ally.energy;
        default: return IsUnderAttack(instance, ally) ? 0.0f : 1.0f;
        }
    };
    const GameAgent * neediest = isCandidate(agent) ? &agent : nullptr;
    f32 minScore = neediest ? getScore(agent) : INFINITY;
    for (const auto & [id, ally] : GameGetWorld(instance).agents) {
        if (id == agent.id || !isCandidate(ally) || GameGetDistance(instance, agent, ally) >= MAX_DISTANCE)
            continue;
        if (const f32 score = getScore(ally); score < minScore) {
            neediest = &ally;
            minScore = score;
        }
    }
    return neediest;
}

// Returns the AI's target for a skill; 0 if it would be wasted now. Out of combat the AI only heals and resurrects.
static u32 ChooseAiSkillTarget(GameInstance & instance, const GameAgent & agent, u32 skill) {
    const ConstSkill & skillData = ConstSkillGet(skill);
    const u32 foeId = agent.order.kind == GameOrder::ATTACK ? agent.order.targetId : 0;
    if (!foeId && GameGetSkillPurpose(skill) > SKILL_PURPOSE_HEAL) return 0;
    const auto isUseful = [&](const GameAgent & target) {
        return IsValidTarget(skillData, agent, target) && GameIsSkillUseful(instance, target, skill) &&
               (target.team != agent.team || GameIsInSameGroup(instance, agent, target));
    };
    if (skillData.target == SKILL_TARGET_FOE) {
        const GameAgent * const foe = GameFindAgent(instance, foeId);
        if (!foe || !isUseful(*foe)) return 0;
        // Attack skills only in range: an agent that is on its way to use a skill ignores its leader.
        return skillData.type == SKILL_TYPE_ATTACK &&
                       GameGetDistance(instance, agent, *foe) > agent.weapon.range
                   ? 0
                   : foeId;
    }
    if (skillData.target == SKILL_TARGET_NONE) {
        const std::vector<u32> targetIds = GameGetSkillTargets(instance, agent, skill, agent.id);
        const bool isUsefulForAny =
            std::ranges::any_of(targetIds, [&](u32 id) { return isUseful(*GameFindAgent(instance, id)); });
        return isUsefulForAny ? agent.id : 0;
    }
    const GameAgent * const ally = FindNeediestAlly(instance, agent, skill, isUseful);
    return ally ? ally->id : 0;
}

// --- casting

static void PaySkillCost(GameInstance & instance, GameAgent & agent, const ConstSkill & skillData) {
    constexpr u32 PENALTY_MS = 30000;
    if (const f32 energyCost = GetEnergyCostFraction(agent, skillData); energyCost > 0) {
        agent.energy = std::max(agent.energy - energyCost, 0.0f);
        GameSendUpdateFloat(instance, CHAR_UPDATE_ENERGY_SPENT, agent.id, GAME_NO_OTHER, -energyCost);
    }
    if (skillData.sacrifice) {  // one point of health remains
        const f32 healthCost = std::min(0.01f * static_cast<f32>(skillData.sacrifice),
                                        agent.health - 1 / static_cast<f32>(agent.maxHealth));
        agent.health -= std::max(healthCost, 0.0f);
        GameSendUpdateFloat(instance, CHAR_UPDATE_CURRENT_HEALTH, agent.id, GAME_NO_OTHER, agent.health);
    }
    const auto changeMaxEnergyPenalty = [](GameInstance & instance, GameAgent & caster, i32 penaltyPoints) {
        caster.maxEnergyPenalty += static_cast<u32>(penaltyPoints);
        GameSetMaxHealthAndEnergy(instance, caster, caster.maxHealth,
                                  caster.maxEnergy - static_cast<u32>(penaltyPoints));
    };
    const i32 penaltyPoints = std::min<i32>(skillData.strain, static_cast<i32>(agent.maxEnergy) - 1);
    if (!penaltyPoints) return;
    changeMaxEnergyPenalty(instance, agent, penaltyPoints);
    GameRunAfter(instance, PENALTY_MS, [=, &instance, id = agent.id] {
        if (GameAgent * const caster = GameFindAgent(instance, id); caster && caster->maxEnergyPenalty)
            changeMaxEnergyPenalty(instance, *caster, -penaltyPoints);
    });
}

// Players can replace a skill while they cast it.
static bool IsStillInSlot(const GameAgent & agent, const GameCast & cast) {
    return agent.skillBar->slots[cast.slot].skill == cast.skill;
}

static void StartRecharge(GameInstance & instance, GameAgent & agent, const GameCast & cast) {
    const u32 rechargeSeconds = ConstSkillGet(cast.skill).recharge;
    if (!IsStillInSlot(agent, cast) || !rechargeSeconds || rechargeSeconds == SKILL_RECHARGE_NEVER) return;
    const u32 rechargeMs = 1000 * rechargeSeconds;
    GameSkillBar::Slot & slot = agent.skillBar->slots[cast.slot];
    slot.readyMs = GameGetWorld(instance).nowMs + rechargeMs;
    if (agent.controller)
        agent.controller->Send(SkillRechargeMsg{
            .agent = agent.id, .skill = slot.skill, .copyIndex = slot.copyIndex, .remainingMs = rechargeMs});
}

static void ApplyUsedSkill(GameInstance & instance, GameAgent & agent, const GameCast & cast) {
    StartRecharge(instance, agent, cast);
    if (IsStillInSlot(agent, cast) && ConstSkillGet(cast.skill).adrenaline) {
        agent.skillBar->slots[cast.slot].adrenaline = 0;
        SendAdrenaline(agent, ADRENALINE_LOST);
    }
    GameApplySkill(instance, agent, cast.skill, cast.targetId);
}

// Also while the agent casts another skill, and without stopping it.
static void UseInstantSkill(GameInstance & instance, GameAgent & agent, u32 slot, u32 targetId) {
    const u32 skill = agent.skillBar->slots[slot].skill;
    GameSendUpdate(instance, CHAR_UPDATE_INSTANT_SKILL, agent.id, GAME_NO_OTHER, skill);
    PaySkillCost(instance, agent, ConstSkillGet(skill));
    SendCastingSlot(agent, slot);
    SendCastingSlot(agent, agent.cast.skill ? agent.cast.slot : NO_SLOT);
    ApplyUsedSkill(instance, agent, {.skill = skill, .slot = slot, .targetId = targetId});
}

constexpr u32 AI_SKILL_INTERVAL_MS = 2500;

// Skills can become impossible while they wait, for instance because the previous attack of a combo has missed.
static GameRefusal CheckSkillOrder(GameInstance & instance, const GameAgent & agent,
                                   const GameOrder & order) {
    const GameAgent * const target = GameFindAgent(instance, order.targetId);
    return CheckSkillUse(instance, agent, order.slot, target, GetConditions(target));
}

// Attack skills wait until the current shot has left the bow.
void GameBeginCast(GameInstance & instance, GameAgent & agent) {
    const GameOrder order = agent.order;
    const u32 skill = agent.skillBar->slots[order.slot].skill, targetId = order.targetId;
    const ConstSkill & skillData = ConstSkillGet(skill);
    const bool isAttack = skillData.type == SKILL_TYPE_ATTACK;
    if (isAttack && TimeIsBefore(GameGetWorld(instance).nowMs, agent.shotReleaseMs)) return;
    GameSetOrders(agent, order.next);
    const GameAgent * const target = GameFindAgent(instance, targetId);
    if (target) GameAttackByDefault(agent, *target);
    if (const GameRefusal refusal = CheckSkillOrder(instance, agent, order)) {
        if (GameIsRealPlayer(agent)) GameSendSkillRefusal(*agent.player, refusal, targetId);
        // One message is enough, usually for the rest of a combo.
        while (agent.order.kind == GameOrder::SKILL && CheckSkillOrder(instance, agent, agent.order))
            GameSetOrders(agent, agent.order.next);
        return SendPendingSlots(agent);
    }
    if (IsInstant(skillData)) {
        UseInstantSkill(instance, agent, order.slot, targetId);
        return SendPendingSlots(agent);
    }
    const f32 castSeconds = GetActivationSeconds(agent, skillData);
    agent.nextAiSkillMs = GameGetWorld(instance).nowMs + AI_SKILL_INTERVAL_MS;
    GameHalt(instance, agent);
    if (target && target != &agent) GameTurnToward(instance, agent, GameGetPosition(instance, *target));
    GameSendUpdateFloat(instance, CHAR_UPDATE_SKILL_DURATION, agent.id, GAME_NO_OTHER, castSeconds);
    GameSendUpdate(instance, isAttack ? CHAR_UPDATE_ATTACK_SKILL_BEGIN : CHAR_UPDATE_SKILL_BEGIN, agent.id,
                   targetId, skill);
    // After the skill's own update, or clients would attribute the cost to a projectile that is still in the air.
    PaySkillCost(instance, agent, skillData);
    agent.cast = {skill, order.slot, targetId,
                  GameGetWorld(instance).nowMs +
                      static_cast<u32>(1000 * GetSecondsUntilImpact(agent, skillData))};
    SendCastingSlot(agent, order.slot);
    SendPendingSlots(agent);
}

void GameStopCast(GameInstance & instance, GameAgent & agent) {
    const u32 skill = std::exchange(agent.cast, {}).skill;
    if (!skill) return;
    const bool isAttack = ConstSkillGet(skill).type == SKILL_TYPE_ATTACK;
    GameSendUpdate(instance, isAttack ? CHAR_UPDATE_ATTACK_SKILL_STOP : CHAR_UPDATE_SKILL_STOP, agent.id);
    if (isAttack)
        GameSendUpdate(instance, CHAR_UPDATE_ACTION_STOP, agent.id);  // stops the attack animation, too
    SendCastingSlot(agent, NO_SLOT);
}

void GameInterruptCast(GameInstance & instance, GameAgent & agent) {
    if (agent.cast.skill) StartRecharge(instance, agent, agent.cast);
    GameStopCast(instance, agent);
}

static void FinishCast(GameInstance & instance, GameAgent & agent) {
    const GameCast cast = std::exchange(agent.cast, {});
    const bool isAttack = ConstSkillGet(cast.skill).type == SKILL_TYPE_ATTACK;
    SendCastingSlot(agent, NO_SLOT);
    GameSendUpdate(instance, isAttack ? CHAR_UPDATE_ATTACK_SKILL_IMPACT : CHAR_UPDATE_SKILL_IMPACT, agent.id);
    ApplyUsedSkill(instance, agent, cast);
}

// --- requests
//
// An agent uses one skill after another. Those that have to wait are orders (GameOrder::next), sorted by priority:
// attacks in the order of the requests, so that quickly pressed keys perform a combo, and other skills before them,
// since healing is urgent. Only instant skills neither wait nor change any order.

enum OrderPriority {
    PRIORITY_SKILL_IN_RANGE,
    PRIORITY_DISTANT_SKILL,
    PRIORITY_ATTACK_SKILL,
    PRIORITY_OTHER_ORDER,
};
static OrderPriority GetPriority(GameInstance & instance, const GameAgent & agent, const GameOrder & order) {
    if (order.kind != GameOrder::SKILL) return PRIORITY_OTHER_ORDER;
    if (ConstSkillGet(agent.skillBar->slots[order.slot].skill).type == SKILL_TYPE_ATTACK)
        return PRIORITY_ATTACK_SKILL;
    const GameAgent * const target = GameFindAgent(instance, order.targetId);
    return target && GameGetDistance(instance, agent, *target) <= GameGetSkillRange(agent, order.slot)
               ? PRIORITY_SKILL_IN_RANGE
               : PRIORITY_DISTANT_SKILL;
}

static void InsertSkillOrder(GameInstance & instance, GameAgent & agent, const GameOrder & skillOrder) {
    const OrderPriority priority = GetPriority(instance, agent, skillOrder);
    const bool isForFoe = GameIsFoe(agent, *GameFindAgent(instance, skillOrder.targetId));
    std::vector<GameOrder> orders = GameGetOrders(agent);
    // A skill on another foe, or on somebody out of range, replaces those for which the agent would have to run.
    if (isForFoe || priority == PRIORITY_DISTANT_SKILL)
        std::erase_if(orders, [&](const GameOrder & order) {
            return order.targetId != skillOrder.targetId &&
                   GetPriority(instance, agent, order) == PRIORITY_DISTANT_SKILL;
        });
    const auto position = std::ranges::find_if(
        orders, [&](const GameOrder & order) { return GetPriority(instance, agent, order) > priority; });
    orders.insert(position, skillOrder);
    GameSetOrders(agent, orders);
}

void GameGiveOrder(GameInstance & instance, GameAgent & agent, GameOrder::Kind kind, u32 targetId) {
    std::vector<GameOrder> orders = GameGetOrders(agent);
    std::erase_if(orders, [&](const GameOrder & order) {
        const OrderPriority priority = GetPriority(instance, agent, order);
        return priority == PRIORITY_OTHER_ORDER ||
               (priority != PRIORITY_SKILL_IN_RANGE && order.targetId != targetId);
    });
    orders.push_back({kind, targetId});
    GameSetOrders(agent, orders);
}

void GameAttackByDefault(GameAgent & agent, const GameAgent & target) {
    std::vector<GameOrder> orders = GameGetOrders(agent);
    const bool hasOtherOrder = !orders.empty() && orders.back().kind != GameOrder::SKILL;
    if (hasOtherOrder || !GameIsRealPlayer(agent) || !agent.weapon.type || !GameIsFoe(agent, target)) return;
    orders.push_back({GameOrder::ATTACK, target.id});
    GameSetOrders(agent, orders);
}

GameRefusal GameUseSkill(GameInstance & instance, GameAgent & agent, u32 slot, u32 targetId) {
    const auto isForSlot = [=](const GameOrder & order) {
        return order.kind == GameOrder::SKILL && order.slot == slot;
    };
    const std::vector<GameOrder> oldOrders = GameGetOrders(agent);
    const auto oldOrder = std::ranges::find_if(oldOrders, isForSlot);
    if (oldOrder != oldOrders.end() &&
        (oldOrder->targetId == targetId ||
         ConstSkillGet(agent.skillBar->slots[slot].skill).target == SKILL_TARGET_NONE))
        return SendAcceptedSlot(agent, slot), NOT_REFUSED;
    if (agent.cast.skill && agent.cast.slot == slot) return REFUSED_SILENTLY;
    const GameAgent * target = GameFindAgent(instance, targetId);
    if (const GameRefusal refusal =
            CheckSkillUse(instance, agent, slot, target, PredictConditions(agent, target)))
        return refusal;
    const ConstSkill & skillData = ConstSkillGet(agent.skillBar->slots[slot].skill);
    if (skillData.target == SKILL_TARGET_NONE) target = &agent;
    const bool canUseNow = !agent.IsKnockedDown(GameGetWorld(instance).nowMs) &&
                           GameGetDistance(instance, agent, *target) <= GameGetSkillRange(agent, slot);
    if (canUseNow && IsInstant(skillData)) {
        UseInstantSkill(instance, agent, slot, target->id);
        return NOT_REFUSED;
    }
    GameRemoveOrders(agent, isForSlot);       // for another target
    if (skillData.type == SKILL_TYPE_ATTACK)  // the agent keeps attacking this foe
        GameGiveOrder(instance, agent, GameOrder::ATTACK, target->id);
    InsertSkillOrder(instance, agent, {GameOrder::SKILL, target->id, slot});
    SendAcceptedSlot(agent, slot);
    if (canUseNow && !agent.cast.skill && isForSlot(agent.order)) GameBeginCast(instance, agent);
    return NOT_REFUSED;
}

// Returns the target when a player commands a skill, but has selected nobody whom it can be used on.
static u32 ChooseCommandTarget(GameInstance & instance, const GameAgent & agent, u32 skill) {
    if (ConstSkillGet(skill).target == SKILL_TARGET_FOE) return agent.order.targetId;
    const GameAgent * const leader = agent.controller ? GameFindPlayerAgent(*agent.controller) : nullptr;
    const bool isLeaderAlive = leader && !leader->IsDead();
    if (isLeaderAlive && GameGetSkillPurpose(skill) == SKILL_PURPOSE_HEAL && leader->health < 1)
        return leader->id;
    const u32 aiTargetId = ChooseAiSkillTarget(instance, agent, skill);
    return aiTargetId ? aiTargetId : isLeaderAlive ? leader->id : agent.id;
}
GameRefusal GameUseSkillOnCommand(GameInstance & instance, GameAgent & agent, u32 slot, u32 targetId) {
    constexpr u32 AI_PAUSE_MS = 5000;  // for so long the AI uses no other skill instead
    GameRefusal refusal = GameUseSkill(instance, agent, slot, targetId);
    const GameAgent * const target = GameFindAgent(instance, targetId);
    if (refusal > REFUSED_SILENTLY && CheckTarget(ConstSkillGet(agent.skillBar->slots[slot].skill), agent,
                                                  target, GetConditions(target)) == refusal)
        refusal = GameUseSkill(instance, agent, slot,
                               ChooseCommandTarget(instance, agent, agent.skillBar->slots[slot].skill));
    if (!refusal && agent.order.kind == GameOrder::SKILL)
        agent.nextAiSkillMs = GameGetWorld(instance).nowMs + AI_PAUSE_MS;
    return refusal;
}

void GameSendSkillRefusal(GamePlayer & player, GameRefusal refusal, u32 targetId) {
    const GameAgent * const target = GameFindAgent(*player.instance, targetId);
    const bool isTargetDead = refusal == REFUSED_NEEDS_FOE && target && target->IsDead();
    if (!isTargetDead) GameSendRefusal(player, refusal);
}

// --- AI: resurrects first, then heals, and saves energy for both

// The AI uses skills that cost health or energy upkeep only on command.
static bool IsUsedOnlyOnCommand(const ConstSkill & skillData) {
    return skillData.sacrifice || skillData.valueRanges[2].low == SKILL_IS_UPKEEP;
}

// Uses the best skill, those with a target in range first. An agent still walking to a target when the interval has
// passed chooses again: it may never get there, or too late. Agents at a flag never leave it for a skill.
static void UseBestAiSkill(GameInstance & instance, GameAgent & agent) {
    struct Candidate {
        bool isOutOfRange;
        u32 slot, targetId;
    };
    const u32 nowMs = GameGetWorld(instance).nowMs;
    const bool isBusy =
        agent.cast.skill || agent.IsKnockedDown(nowMs) || TimeIsBefore(nowMs, agent.nextAiSkillMs);
    if (isBusy || agent.IsDead()) return;
    GameRemoveOrders(agent, [](const GameOrder & order) { return order.kind == GameOrder::SKILL; });
    const bool mustHoldPosition = GameFindFlagPosition(instance, agent.id).has_value();
    f32 healingReserve = 0;  // energy that attacks must leave for the cheapest healing skill
    for (u32 purpose = 0; purpose < SKILL_PURPOSES; ++purpose) {
        std::vector<Candidate> candidates;
        for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
            const u32 skill = agent.skillBar->slots[slot].skill;
            if (!skill || GameGetSkillPurpose(skill) != purpose ||
                agent.skillBar->disabledSlots >> slot & 1 || IsUsedOnlyOnCommand(ConstSkillGet(skill)))
                continue;
            const f32 energyCost = GetEnergyCostFraction(agent, ConstSkillGet(skill));
            if (purpose == SKILL_PURPOSE_HEAL && energyCost > 0)
                healingReserve = healingReserve > 0 ? std::min(healingReserve, energyCost) : energyCost;
            const GameAgent * const target =
                GameFindAgent(instance, ChooseAiSkillTarget(instance, agent, skill));
            if (purpose == SKILL_PURPOSE_FIGHT && energyCost > 0 &&
                agent.energy - energyCost < healingReserve) {
                // Waits for the energy to continue a combo, which other skills would use up.
                const bool canContinueCombo = target && ConstSkillGet(skill).requiredConditions &&
                                              !TimeIsBefore(nowMs, agent.skillBar->slots[slot].readyMs) &&
                                              energyCost + healingReserve <= 1;
                if (canContinueCombo) return;
                continue;
            }
            const bool isOutOfRange =
                target && GameGetDistance(instance, agent, *target) > GameGetSkillRange(agent, slot);
            if (target && !(isOutOfRange && mustHoldPosition))
                candidates.push_back({isOutOfRange, slot, target->id});
        }
        // Combo skills before others.
        std::ranges::stable_sort(candidates, {}, [&](const Candidate & candidate) {
            return std::pair{candidate.isOutOfRange,
                             !ConstSkillGet(agent.skillBar->slots[candidate.slot].skill).requiredConditions};
        });
        bool lacksEnergy = false;
        for (const Candidate & candidate : candidates) {
            const GameRefusal refusal = GameUseSkill(instance, agent, candidate.slot, candidate.targetId);
            if (!refusal) return (void)(agent.nextAiSkillMs = nowMs + AI_SKILL_INTERVAL_MS);
            lacksEnergy |= refusal == REFUSED_NO_ENERGY;
        }
        if (lacksEnergy && purpose <= SKILL_PURPOSE_HEAL) return;  // saves its energy
    }
}

// --- ticks

// Without further attacks, skills lose their adrenaline, except those that have enough to be used.
static void DecayAdrenaline(GameAgent & agent, u32 nowMs) {
    constexpr u32 ADRENALINE_DURATION_MS = 25000;
    GameSkillBar & skillBar = *agent.skillBar;
    if (!skillBar.lastAdrenalineMs || nowMs - skillBar.lastAdrenalineMs < ADRENALINE_DURATION_MS) return;
    skillBar.lastAdrenalineMs = 0;
    for (GameSkillBar::Slot & slot : skillBar.slots)
        if (slot.adrenaline < ConstSkillGet(slot.skill).adrenaline) slot.adrenaline = 0;
    SendAdrenaline(agent, ADRENALINE_LOST);
}

void GameGainAdrenaline(GameInstance & instance, GameAgent & agent) {
    constexpr u32 ADRENALINE_PER_ATTACK = 25;
    bool hasGained = false;
    for (GameSkillBar::Slot & slot : agent.skillBar->slots) {
        const u32 maxAdrenaline = ConstSkillGet(slot.skill).adrenaline;
        hasGained |= slot.adrenaline < maxAdrenaline;
        slot.adrenaline = std::min(maxAdrenaline, slot.adrenaline + ADRENALINE_PER_ATTACK);
    }
    if (!hasGained) return;
    agent.skillBar->lastAdrenalineMs = GameGetWorld(instance).nowMs;
    SendAdrenaline(agent, ADRENALINE_GAINED);
}

static bool IsTargetAlreadyResurrected(GameInstance & instance, const GameAgent & agent) {
    const GameAgent * const target = GameFindAgent(instance, agent.cast.targetId);
    return ConstSkillGet(agent.cast.skill).target == SKILL_TARGET_DEAD_ALLY && target && !target->IsDead();
}

void GameSkillTick(GameInstance & instance, u32 elapsedMs) {
    const u32 nowMs = GameGetWorld(instance).nowMs;
    std::vector<u32> agentIds;  // skills may add or remove agents
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.skillBar) agentIds.push_back(id);
    for (const u32 id : agentIds) {
        GameAgent * const agent = GameFindAgent(instance, id);
        if (!agent) continue;
        const f32 energyRate = GameGetEnergyRate(instance, *agent);
        agent->energy =
            std::clamp(agent->energy + 0.001f * static_cast<f32>(elapsedMs) * energyRate, 0.0f, 1.0f);
        SendPendingSlots(*agent);
        if (agent->cast.skill && !TimeIsBefore(nowMs, agent->cast.endMs))
            FinishCast(instance, *agent);
        else if (agent->cast.skill &&
                 (GameIsWalking(instance, *agent) || IsTargetAlreadyResurrected(instance, *agent)))
            GameStopCast(instance, *agent);
        const bool hasAttacked =  // each attack changes nextAttackMs
            std::exchange(agent->skillBar->previousNextAttackMs, agent->nextAttackMs) != agent->nextAttackMs;
        if (hasAttacked) GameGainAdrenaline(instance, *agent);
        DecayAdrenaline(*agent, nowMs);
        if (!GameIsRealPlayer(*agent)) UseBestAiSkill(instance, *agent);
    }
}
