// What skills do: their effects on targets.
#include "qv/const/consteffect.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/party/gameparty.h"
#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

enum SkillArea : u8 {
    AREA_TARGET_ONLY,
    AREA_NEARBY_ALLIES,  // and the target
    AREA_NEARBY_FOES,    // and the target, unless it is the caster
    AREA_NEAREST_FOE,    // and the target
};
enum SkillAction : u8 {
    ACTION_NONE,
    ACTION_KNOCK_DOWN,
    ACTION_INTERRUPT,
    ACTION_RESURRECT,
    ACTION_TAUNT,  // the target attacks the caster
    ACTION_GIVE_ADRENALINE,
    ACTION_EXTRA_ATTACK,
    // The strength of the following actions is the skill's first value.
    ACTION_GIVE_ENERGY,
    ACTION_DAMAGE,
    ACTION_HEAL,
    ACTION_DRAIN_HEALTH,      // damages the target, heals the caster
    ACTION_CLEANSE_AND_HEAL,  // heals, and removes buffs of foes
};
constexpr u8 INDEX_OF_CONSTANT_1 = 3, INDEX_OF_CONSTANT_6 = 4;
struct SkillBehaviour {
    u32 skill;
    SkillArea area = AREA_TARGET_ONLY;
    SkillAction action = ACTION_NONE;
    GameBuffKind buff = BUFF_NONE;
    // Strength and duration of the buff: indices into ConstSkill::valueRanges, or INDEX_OF_CONSTANT_...
    u8 amountIndex = INDEX_OF_CONSTANT_1;
    u8 secondsIndex = 0;
};
constexpr SkillBehaviour SKILL_BEHAVIOURS[] = {
    {.skill = 2, .action = ACTION_KNOCK_DOWN},
    {.skill = 3, .action = ACTION_HEAL},
    {.skill = 4, .action = ACTION_HEAL},
    {.skill = 5, .buff = BUFF_DODGE_NEXT},
    {.skill = 6, .buff = BUFF_FIRE_DAMAGE, .amountIndex = INDEX_OF_CONSTANT_6},
    {.skill = 7, .action = ACTION_DAMAGE},
    {.skill = 8, .buff = BUFF_SLOW_ACTIONS},
    {.skill = 9, .area = AREA_NEARBY_ALLIES, .buff = BUFF_HEAL_OVER_TIME, .amountIndex = 1},
    {.skill = 10, .area = AREA_NEARBY_FOES, .buff = BUFF_SLOW},
    {.skill = 12, .action = ACTION_GIVE_ENERGY},
    {.skill = 14, .buff = BUFF_SLOW, .secondsIndex = 1},
    {.skill = 15, .action = ACTION_KNOCK_DOWN},
    {.skill = 17, .buff = BUFF_NO_KNOCK_DOWN},
    {.skill = 18, .buff = BUFF_BLOCK, .amountIndex = 1},
    {.skill = 19, .area = AREA_NEARBY_ALLIES, .buff = BUFF_ARMOUR, .amountIndex = 0, .secondsIndex = 1},
    {.skill = 20, .area = AREA_NEARBY_FOES, .action = ACTION_TAUNT},
    {.skill = 21, .action = ACTION_HEAL},
    {.skill = 22, .action = ACTION_HEAL},
    {.skill = 23, .buff = BUFF_BONUS_DAMAGE, .amountIndex = 1},
    {.skill = 24, .buff = BUFF_VULNERABLE, .amountIndex = 1},
    {.skill = 25, .area = AREA_NEARBY_ALLIES, .buff = BUFF_FAST},
    {.skill = 26, .action = ACTION_GIVE_ADRENALINE},
    {.skill = 27, .action = ACTION_HEAL},
    {.skill = 28, .area = AREA_NEARBY_ALLIES, .action = ACTION_HEAL},
    {.skill = 29, .action = ACTION_RESURRECT},
    {.skill = 30, .buff = BUFF_BLOCK, .amountIndex = 1},
    {.skill = 31, .buff = BUFF_HEAL_OVER_TIME, .amountIndex = 0},
    {.skill = 32, .area = AREA_NEARBY_ALLIES, .buff = BUFF_ARMOUR, .amountIndex = 0, .secondsIndex = 1},
    {.skill = 33, .buff = BUFF_DAMAGE_OVER_TIME, .amountIndex = 1},
    {.skill = 34, .action = ACTION_DAMAGE},
    {.skill = 35, .action = ACTION_DAMAGE, .buff = BUFF_BLIND, .secondsIndex = 1},
    {.skill = 36, .action = ACTION_GIVE_ENERGY},
    {.skill = 37, .area = AREA_NEARBY_ALLIES, .action = ACTION_GIVE_ENERGY},
    {.skill = 38, .buff = BUFF_HEAL_OVER_TIME, .amountIndex = 1},
    {.skill = 39, .area = AREA_NEARBY_ALLIES, .action = ACTION_HEAL},
    {.skill = 40, .action = ACTION_INTERRUPT},
    {.skill = 41, .action = ACTION_DAMAGE},
    {.skill = 42, .area = AREA_NEARBY_FOES, .action = ACTION_DAMAGE},
    {.skill = 43,
     .action = ACTION_DAMAGE,
     .buff = BUFF_DAMAGE_OVER_TIME,
     .amountIndex = INDEX_OF_CONSTANT_6,
     .secondsIndex = 1},
    {.skill = 44, .area = AREA_NEAREST_FOE, .action = ACTION_DAMAGE},
    {.skill = 45, .action = ACTION_DAMAGE},
    {.skill = 46, .buff = BUFF_SLOW},
    {.skill = 47, .area = AREA_NEARBY_FOES, .action = ACTION_KNOCK_DOWN},
    {.skill = 48, .buff = BUFF_ARMOUR, .amountIndex = 1},
    {.skill = 49, .buff = BUFF_SPELLS_HEAL, .amountIndex = 1},
    {.skill = 50,
     .area = AREA_NEARBY_FOES,
     .buff = BUFF_DAMAGE_OVER_TIME,
     .amountIndex = 0,
     .secondsIndex = 1},
    {.skill = 51, .action = ACTION_CLEANSE_AND_HEAL},
    {.skill = 52, .buff = BUFF_FIRE_DAMAGE, .amountIndex = 1},
    {.skill = 53, .area = AREA_NEARBY_ALLIES, .buff = BUFF_FIRE_DAMAGE, .amountIndex = 1},
    {.skill = 54, .area = AREA_NEARBY_FOES, .action = ACTION_INTERRUPT, .buff = BUFF_SLOW_ACTIONS},
    {.skill = 58, .action = ACTION_DAMAGE},
    {.skill = 59, .action = ACTION_HEAL},
    {.skill = 60, .action = ACTION_DAMAGE},
    {.skill = 61, .action = ACTION_HEAL},
    {.skill = 62, .action = ACTION_GIVE_ENERGY},
    {.skill = 63, .area = AREA_NEARBY_ALLIES, .action = ACTION_RESURRECT},
    {.skill = 64, .buff = BUFF_DAMAGE_OVER_TIME, .amountIndex = 1},
    {.skill = 65, .action = ACTION_EXTRA_ATTACK},
    {.skill = 66, .buff = BUFF_BLOCK, .amountIndex = 1},
    {.skill = 67, .area = AREA_NEARBY_ALLIES, .action = ACTION_CLEANSE_AND_HEAL},
    {.skill = 68, .action = ACTION_DRAIN_HEALTH},
    {.skill = 69, .area = AREA_NEARBY_ALLIES, .buff = BUFF_ARMOUR, .amountIndex = 0, .secondsIndex = 1},
    {.skill = 70, .buff = BUFF_SLOW, .secondsIndex = 1},
    {.skill = 71, .buff = BUFF_DAMAGE_OVER_TIME, .amountIndex = 1, .secondsIndex = 2},
    {.skill = 72, .action = ACTION_HEAL, .buff = BUFF_HEAL_OVER_TIME, .amountIndex = 1, .secondsIndex = 2},
    {.skill = 73, .action = ACTION_INTERRUPT},
    {.skill = 74, .action = ACTION_HEAL},
    {.skill = 75, .area = AREA_NEARBY_FOES, .buff = BUFF_BLIND},
    {.skill = 76, .buff = BUFF_DAMAGE_OVER_TIME, .amountIndex = 1, .secondsIndex = 2},
    {.skill = 77, .buff = BUFF_VULNERABLE, .amountIndex = 1},
    {.skill = 78,
     .area = AREA_NEARBY_FOES,
     .action = ACTION_KNOCK_DOWN,
     .buff = BUFF_DAMAGE_OVER_TIME,
     .amountIndex = 0,
     .secondsIndex = 1},
    {.skill = 79, .action = ACTION_EXTRA_ATTACK},
    {.skill = 80, .action = ACTION_DAMAGE},
    {.skill = 81, .action = ACTION_DRAIN_HEALTH},
    {.skill = 82, .action = ACTION_INTERRUPT, .buff = BUFF_SLOW_ACTIONS},
    {.skill = 83, .buff = BUFF_BLIND},
    {.skill = 84, .buff = BUFF_VULNERABLE, .amountIndex = 1},
    {.skill = 85, .buff = BUFF_BLOCK, .amountIndex = 1},
    {.skill = 86, .action = ACTION_GIVE_ENERGY},
    {.skill = 87, .action = ACTION_HEAL},
    {.skill = 88, .action = ACTION_CLEANSE_AND_HEAL},
    {.skill = 89,
     .area = AREA_NEARBY_FOES,
     .action = ACTION_INTERRUPT,
     .buff = BUFF_VULNERABLE,
     .amountIndex = 1},
    {.skill = 90, .area = AREA_NEARBY_FOES, .action = ACTION_DRAIN_HEALTH},
    {.skill = 91,
     .area = AREA_NEARBY_FOES,
     .action = ACTION_DAMAGE,
     .buff = BUFF_SLOW_ACTIONS,
     .secondsIndex = 1},
    {.skill = 92, .action = ACTION_DRAIN_HEALTH},
    {.skill = 93, .area = AREA_NEARBY_FOES, .buff = BUFF_DAMAGE_OVER_TIME, .amountIndex = 1},
    {.skill = 94, .action = ACTION_KNOCK_DOWN, .buff = BUFF_SLOW},
    {.skill = 95, .buff = BUFF_HEAL_OVER_TIME, .amountIndex = 1},
    {.skill = 96, .buff = BUFF_ARMOUR, .amountIndex = 1},
    {.skill = 97, .area = AREA_NEARBY_FOES, .action = ACTION_DAMAGE},
    {.skill = 98, .action = ACTION_RESURRECT},
    {.skill = 99, .buff = BUFF_VULNERABLE, .amountIndex = 1},
    {.skill = 100,
     .action = ACTION_DAMAGE,
     .buff = BUFF_DAMAGE_OVER_TIME,
     .amountIndex = 2,
     .secondsIndex = 1},
    {.skill = 101, .area = AREA_NEARBY_FOES, .action = ACTION_DRAIN_HEALTH},
    {.skill = 102, .area = AREA_NEAREST_FOE, .action = ACTION_DAMAGE},
    {.skill = 103, .action = ACTION_DAMAGE, .buff = BUFF_SLOW, .secondsIndex = 1},
    {.skill = 104, .area = AREA_NEARBY_ALLIES, .buff = BUFF_ARMOUR, .amountIndex = 0, .secondsIndex = 1},
    {.skill = 105,
     .area = AREA_NEARBY_FOES,
     .buff = BUFF_DAMAGE_OVER_TIME,
     .amountIndex = 0,
     .secondsIndex = 1},
    {.skill = 106, .action = ACTION_HEAL},
    {.skill = 107, .area = AREA_NEARBY_ALLIES, .action = ACTION_GIVE_ENERGY},
    {.skill = 108, .buff = BUFF_SPELLS_HEAL, .amountIndex = 1},
    {.skill = 109, .area = AREA_NEARBY_FOES, .action = ACTION_DAMAGE},
    {.skill = 110,
     .area = AREA_NEARBY_FOES,
     .action = ACTION_DRAIN_HEALTH,
     .buff = BUFF_BLIND,
     .secondsIndex = 1},
    {.skill = 111,
     .area = AREA_NEARBY_ALLIES,
     .action = ACTION_HEAL,
     .buff = BUFF_HEAL_OVER_TIME,
     .amountIndex = 1,
     .secondsIndex = 2},
    {.skill = 112, .buff = BUFF_DAMAGE_OVER_TIME, .amountIndex = 1, .secondsIndex = 2},
    {.skill = 113, .area = AREA_NEARBY_FOES, .buff = BUFF_BLIND},
    {.skill = 114, .buff = BUFF_DODGE_NEXT},
    {.skill = 115, .action = ACTION_HEAL},
    {.skill = 116, .action = ACTION_KNOCK_DOWN},
    {.skill = 117, .area = AREA_NEARBY_FOES, .buff = BUFF_DAMAGE_OVER_TIME, .amountIndex = 1},
    {.skill = 118, .action = ACTION_EXTRA_ATTACK},
    {.skill = 119, .buff = BUFF_DAMAGE_OVER_TIME, .amountIndex = 1},
    {.skill = 121, .buff = BUFF_VULNERABLE, .amountIndex = 1, .secondsIndex = 2},
    {.skill = 122, .area = AREA_NEARBY_FOES},
    {.skill = 123, .action = ACTION_KNOCK_DOWN},
    {.skill = 124, .area = AREA_NEARBY_ALLIES, .buff = BUFF_FAST},
    {.skill = 125, .area = AREA_NEARBY_ALLIES, .action = ACTION_GIVE_ENERGY},
    {.skill = 126, .area = AREA_NEARBY_ALLIES, .buff = BUFF_BONUS_DAMAGE, .amountIndex = 1},
    {.skill = 127, .area = AREA_NEARBY_ALLIES, .action = ACTION_HEAL},
    {.skill = 128, .buff = BUFF_HEAL_OVER_TIME, .amountIndex = 1},
    {.skill = 129, .area = AREA_NEARBY_ALLIES, .action = ACTION_CLEANSE_AND_HEAL},
    {.skill = 130, .area = AREA_NEARBY_FOES},
    {.skill = 131, .action = ACTION_EXTRA_ATTACK},
    {.skill = 132, .buff = BUFF_BONUS_DAMAGE, .amountIndex = 1},
    {.skill = 133, .area = AREA_NEARBY_FOES, .action = ACTION_DAMAGE},
    {.skill = 134, .buff = BUFF_BLOCK, .amountIndex = 1},
    {.skill = 135, .area = AREA_NEARBY_ALLIES, .buff = BUFF_HEAL_OVER_TIME, .amountIndex = 1},
    {.skill = 136, .action = ACTION_GIVE_ENERGY},
    {.skill = 137, .area = AREA_NEARBY_FOES, .action = ACTION_DRAIN_HEALTH},
    {.skill = 138, .action = ACTION_CLEANSE_AND_HEAL},
    {.skill = 140, .buff = BUFF_SLOW, .secondsIndex = 1},
    {.skill = 141, .area = AREA_NEARBY_FOES},
    {.skill = 142, .area = AREA_NEARBY_FOES, .action = ACTION_DAMAGE, .buff = BUFF_SLOW, .secondsIndex = 1},
    {.skill = 143, .buff = BUFF_HEAL_OVER_TIME, .amountIndex = 1},
    {.skill = 144, .buff = BUFF_FAST},
    {.skill = 145, .area = AREA_NEARBY_ALLIES, .buff = BUFF_BONUS_DAMAGE, .amountIndex = 1},
};
constexpr SkillBehaviour DEFAULT_BEHAVIOUR = {};
constexpr f32 AREA_RADIUS = 350;

const SkillBehaviour & GetSkillBehaviour(u32 skill) {
    const auto found = std::ranges::find(SKILL_BEHAVIOURS, skill, &SkillBehaviour::skill);
    return found == std::end(SKILL_BEHAVIOURS) ? DEFAULT_BEHAVIOUR : *found;
}

u32 GetSkillValue(const ConstSkill & skillData, u32 valueIndex, u32 rank) {
    constexpr u32 CONSTANT_VALUES[] = {1, 6};  // for the indices after those of the skill's own values
    return valueIndex < INDEX_OF_CONSTANT_1 ? SkillScaleValue(rank, skillData.valueRanges[valueIndex].low,
                                                              skillData.valueRanges[valueIndex].high)
                                            : CONSTANT_VALUES[valueIndex - INDEX_OF_CONSTANT_1];
}

}  // namespace

GameSkillBuff GameGetSkillBuff(u32 skill, u32 rank) {
    const ConstSkill & skillData = ConstSkillGet(skill);
    const SkillBehaviour & behaviour = GetSkillBehaviour(skill);
    return {behaviour.buff, GetSkillValue(skillData, behaviour.amountIndex, rank),
            GetSkillValue(skillData, behaviour.secondsIndex, rank)};
}

u32 GameGetAttributeRank(const GameAgent & agent, u32 attribute) {
    const GameAttributes * const attributes = GameFindAttributes(agent);
    return attributes ? attributes->GetRank(attribute) : GameGetDefaultRank(agent.level);
}

// --- choosing skills and targets

GameSkillPurpose GameGetSkillPurpose(u32 skill) {
    switch (GetSkillBehaviour(skill).action) {
    case ACTION_RESURRECT: return SKILL_PURPOSE_RESURRECT;
    case ACTION_HEAL:
    case ACTION_CLEANSE_AND_HEAL: return SKILL_PURPOSE_HEAL;
    case ACTION_GIVE_ENERGY: return SKILL_PURPOSE_GIVE_ENERGY;
    default: return SKILL_PURPOSE_FIGHT;
    }
}

// The skill only interrupts or knocks down, and that is impossible now.
static bool WouldHaveNoEffect(const GameAgent & target, u32 skill) {
    const SkillBehaviour & behaviour = GetSkillBehaviour(skill);
    const bool isActionUseless = (behaviour.action == ACTION_INTERRUPT && !target.cast.skill) ||
                                 (behaviour.action == ACTION_KNOCK_DOWN && target.buffs[BUFF_NO_KNOCK_DOWN]);
    return isActionUseless && behaviour.buff == BUFF_NONE && ConstSkillGet(skill).type != SKILL_TYPE_ATTACK;
}

bool GameIsSkillUseful(GameInstance & instance, const GameAgent & target, u32 skill) {
    constexpr f32 LOW_HEALTH = 0.6f, LOW_ENERGY = 0.5f;
    constexpr u32 AI_REACTION_MS = 2000;
    const u32 msSinceDeath = GameGetWorld(instance).nowMs + GAME_CORPSE_DURATION_MS - target.downUntilMs;
    const SkillBehaviour & behaviour = GetSkillBehaviour(skill);
    const bool isBuffOnly = behaviour.action == ACTION_NONE && ConstSkillGet(skill).type != SKILL_TYPE_ATTACK;
    switch (GameGetSkillPurpose(skill)) {
    // Only players stay dead long enough for a resurrection with a casting time.
    case SKILL_PURPOSE_RESURRECT:
        return target.IsDead() && msSinceDeath >= AI_REACTION_MS &&
               (GameIsRealPlayer(target) || ConstSkillGet(skill).activation <= 0);
    case SKILL_PURPOSE_HEAL: return !target.IsDead() && target.health < LOW_HEALTH;
    case SKILL_PURPOSE_GIVE_ENERGY: return !target.IsDead() && target.energy < LOW_ENERGY;
    default:
        return !target.IsDead() && !(isBuffOnly && GameHasBuff(instance, target, skill)) &&
               !WouldHaveNoEffect(target, skill);
    }
}

f32 GameGetResurrectRange(GameInstance & instance, const GameAgent & agent, const GameAgent & deadAgent) {
    constexpr f32 MAX_DISTANCE = 2500;
    if (!agent.skillBar || agent.IsDead() || !GameFindOwner(instance, agent) ||
        !GameFindOwner(instance, deadAgent) || !GameIsInSameGroup(instance, agent, deadAgent) ||
        GameGetDistance(instance, agent, deadAgent) >= MAX_DISTANCE)
        return 0;
    f32 maxRange = 0;
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        const u32 skill = agent.skillBar->slots[slot].skill;
        const bool canUseSlot = GameIsRealPlayer(agent) || !(agent.skillBar->disabledSlots >> slot & 1);
        if (canUseSlot && GameGetSkillPurpose(skill) == SKILL_PURPOSE_RESURRECT)
            maxRange = std::max(maxRange, GetSkillBehaviour(skill).area == AREA_NEARBY_ALLIES
                                              ? AREA_RADIUS
                                              : GameGetSkillRange(agent, slot));
    }
    return maxRange;
}

std::vector<u32> GameGetSkillTargets(GameInstance & instance, const GameAgent & caster, u32 skill,
                                     u32 mainTargetId) {
    const SkillArea area = GetSkillBehaviour(skill).area;
    const bool affectsFoes = area == AREA_NEARBY_FOES || area == AREA_NEAREST_FOE;
    const GameAgent * const mainTarget = GameFindAgent(instance, mainTargetId);
    std::vector<u32> targetIds;
    if (!mainTarget) return targetIds;
    if (mainTargetId != caster.id || !affectsFoes) targetIds.push_back(mainTargetId);
    const auto isAffected = [&](const GameAgent & other) {
        return affectsFoes ? GameIsFoe(caster, other)
                           : other.type == GAME_AGENT_CHARACTER && other.team == caster.team;
    };
    if (area == AREA_NEAREST_FOE) {
        if (const GameAgent * const nearestFoe =
                GameFindNearestAgent(instance, *mainTarget, AREA_RADIUS, isAffected))
            targetIds.push_back(nearestFoe->id);
    } else if (area != AREA_TARGET_ONLY) {
        for (const auto & [id, other] : GameGetWorld(instance).agents)
            if (id != mainTargetId && isAffected(other) &&
                GameGetDistance(instance, *mainTarget, other) < AREA_RADIUS)
                targetIds.push_back(id);
    }
    return targetIds;
}

// --- effects on one target

static void SendVisualEffects(GameInstance & instance, const GameAgent & caster, const GameAgent & target,
                              const ConstSkill & skillData) {
    const u32 defaultEffect = target.team == caster.team ? GAME_EFFECT_BLESSING : GAME_EFFECT_SHADE;
    const u32 effect = skillData.effects[0] ? skillData.effects[0] : defaultEffect;
    const bool isBeam = effect == GAME_EFFECT_LIGHTNING;
    GameSendUpdate(instance, isBeam ? CHAR_UPDATE_BEAM_EFFECT : CHAR_UPDATE_EFFECT, target.id, caster.id,
                   effect);
    for (u32 i = 1; i < ArrayLength(skillData.effects) && skillData.effects[i]; ++i)
        GameSendUpdate(instance, CHAR_UPDATE_EFFECT, target.id, caster.id, skillData.effects[i]);
}

static bool HasGroundEffects(u32 skill) {
    const ConstSkill & skillData = ConstSkillGet(skill);
    return skillData.target == SKILL_TARGET_NONE && skillData.effects[0] &&
           GetSkillBehaviour(skill).area == AREA_NEARBY_FOES;
}
// Spikes on the ground would hide that a foe lies between them.
static bool HidesFallenFoes(u32 skill) {
    return HasGroundEffects(skill) && GetSkillBehaviour(skill).action == ACTION_KNOCK_DOWN;
}

// Shows the area of a skill around its caster, even when it hits nobody.
static void SendGroundEffects(GameInstance & instance, const GameAgent & caster, u32 skill) {
    constexpr u32 COUNT = 6;
    constexpr f32 RADIUS = 140, FALLEN_FOE_RADIUS = 100;
    std::vector<u32> fallenFoeIds;
    if (HidesFallenFoes(skill)) fallenFoeIds = GameGetSkillTargets(instance, caster, skill, caster.id);
    const MapPos center = GameGetMapPos(instance, caster);
    for (u32 i = 0; i < COUNT; ++i) {
        const f32 angle = static_cast<f32>(i) * 2 * std::numbers::pi_v<f32> / COUNT;
        const Coord2f position = {center.x + RADIUS * std::cos(angle), center.y + RADIUS * std::sin(angle)};
        const bool isBesideFallenFoe = std::ranges::any_of(fallenFoeIds, [&](u32 id) {
            const Coord2f foePosition = GameGetPosition(instance, *GameFindAgent(instance, id));
            return std::hypot(foePosition.x - position.x, foePosition.y - position.y) < FALLEN_FOE_RADIUS;
        });
        if (!isBesideFallenFoe)
            instance.Broadcast(CharMapEffectMsg{.effect = ConstSkillGet(skill).effects[0],
                                                .position = position,
                                                .plane = static_cast<u16>(center.plane)});
    }
}

// damagePoints: negative values heal.
static void DamageOrHealByPoints(GameInstance & instance, GameAgent & caster, GameAgent & target, u32 skill,
                                 i32 damagePoints) {
    const f32 damageFraction = static_cast<f32>(damagePoints) / static_cast<f32>(target.maxHealth);
    if (!target.IsDead() && damagePoints)
        GameDamageOrHeal(instance, target,
                         damageFraction > 0 ? damageFraction * caster.damageFactor : damageFraction,
                         caster.id, skill);
}

struct SkillSnapshot {  // a copy: the caster may change its weapon before a projectile lands
    u32 skill, rank;
    GameWeapon weapon;
};

static void ApplySkillAction(GameInstance & instance, GameAgent & caster, GameAgent & target,
                             const SkillSnapshot & snapshot, u32 amount) {
    const u32 skill = snapshot.skill;
    constexpr u32 NO_BONUS_DAMAGE = 0;
    const i32 points = static_cast<i32>(amount);
    switch (GetSkillBehaviour(skill).action) {
    case ACTION_NONE: return;
    case ACTION_KNOCK_DOWN: return GameKnockDown(instance, target);
    case ACTION_INTERRUPT: return GameInterruptCast(instance, target);
    case ACTION_RESURRECT: return GameResurrect(instance, target);
    case ACTION_TAUNT:
        if (!GameIsRealPlayer(target)) target.order = {GameOrder::ATTACK, caster.id};
        return;
    case ACTION_GIVE_ENERGY: {
        const f32 energyFraction = static_cast<f32>(amount) / static_cast<f32>(target.maxEnergy);
        if (target.IsDead()) return;
        target.energy = std::min(target.energy + energyFraction, 1.0f);
        return GameSendUpdateFloat(instance, CHAR_UPDATE_ENERGY_GAIN, target.id, caster.id, energyFraction);
    }
    case ACTION_GIVE_ADRENALINE: return GameGainAdrenaline(instance, target);
    case ACTION_EXTRA_ATTACK:
        GameResolveAttack(instance, caster, target, snapshot.weapon, NO_BONUS_DAMAGE, skill);
        return;
    case ACTION_DRAIN_HEALTH: DamageOrHealByPoints(instance, caster, caster, skill, -points); [[fallthrough]];
    case ACTION_DAMAGE: return DamageOrHealByPoints(instance, caster, target, skill, points);
    case ACTION_CLEANSE_AND_HEAL: GameEndEnemyBuffs(instance, target); [[fallthrough]];
    case ACTION_HEAL: return DamageOrHealByPoints(instance, caster, target, skill, -points);
    }
}

static void ApplySkillToTarget(GameInstance & instance, GameAgent & caster, GameAgent & target,
                               const SkillSnapshot & snapshot) {
    const u32 skill = snapshot.skill, rank = snapshot.rank;
    const bool requiresDeadTarget = GetSkillBehaviour(skill).action == ACTION_RESURRECT;
    if (target.team == caster.team && target.IsDead() != requiresDeadTarget) return;
    const ConstSkill & skillData = ConstSkillGet(skill);
    constexpr u32 MAIN_VALUE_INDEX = 0;
    const u32 amount = GetSkillValue(skillData, MAIN_VALUE_INDEX, rank);
    if (skillData.type == SKILL_TYPE_ATTACK) {
        if (!GameResolveAttack(instance, caster, target, snapshot.weapon, amount, skill)) return;
    } else if (target.team != caster.team) {
        if (target.isReturningToSpawn) return GameSendMiss(instance, caster, target);
        GameProvoke(instance, target, caster);
        if (WouldHaveNoEffect(target, skill))
            return GameSendUpdate(instance, CHAR_UPDATE_DEFENCE_RESULT, target.id, caster.id,
                                  CHAR_DEFENCE_NO_EFFECT);
    }
    ApplySkillAction(instance, caster, target, snapshot, amount);
    if (GetSkillBehaviour(skill).buff != BUFF_NONE && !target.IsDead())
        GameAddBuff(instance, target, skill, rank, caster);
    if (skillData.comboStep)
        GameSendUpdate(instance, CHAR_UPDATE_COMBO, target.id, caster.id,
                       target.comboStep = skillData.comboStep);
    if (!HidesFallenFoes(skill)) SendVisualEffects(instance, caster, target, skillData);
}

void GameApplySkill(GameInstance & instance, GameAgent & caster, u32 skill, u32 targetId) {
    const ConstSkill & skillData = ConstSkillGet(skill);
    const u32 rank = skillData.title < CONST_TITLES && caster.player
                         ? GameGetTitleRank(*caster.player, skillData.title)
                         : GameGetAttributeRank(caster, skillData.attribute);
    const SkillSnapshot snapshot = {skill, rank, caster.weapon};
    const auto applyToTargets = [=, &instance](GameAgent & source, const GameAgent & mainTarget) {
        const u32 sourceId = source.id;
        for (const u32 id : GameGetSkillTargets(instance, source, skill, mainTarget.id)) {
            GameAgent * const target = GameFindAgent(instance, id);
            if (target && GameFindAgent(instance, sourceId))
                ApplySkillToTarget(instance, source, *target, snapshot);
        }
    };
    if (skillData.type == SKILL_TYPE_SPELL && caster.buffs[BUFF_SPELLS_HEAL])
        GameDamageOrHeal(instance, caster,
                         -static_cast<f32>(caster.buffs[BUFF_SPELLS_HEAL]) /
                             static_cast<f32>(caster.maxHealth),
                         caster.id);
    const GameAgent * const mainTarget = GameFindAgent(instance, targetId);
    if (!mainTarget) return;
    if (HasGroundEffects(skill)) SendGroundEffects(instance, caster, skill);
    const u32 skillProjectile = skillData.projectile < CONST_EFFECTS ? skillData.projectile : 0,
              projectile = skillData.type == SKILL_TYPE_ATTACK ? caster.weapon.projectile : skillProjectile;
    projectile ? GameLaunchProjectile(instance, caster, *mainTarget, projectile, applyToTargets)
               : applyToTargets(caster, *mainTarget);
}
