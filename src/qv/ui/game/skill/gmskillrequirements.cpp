#include "qv/ui/game/skill/gmskillrequirements.h"
#include "qv/agentview/avchar.h"
#include "qv/const/constitem.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/skill/skillart.h"

constexpr u32 NO_ICON = ~0u;

// --- provided combo

static u32 GetProvidedComboIcon(const ConstSkill & skillData) {
    switch (skillData.comboStep) {
    case 1: return SKILL_COMBO_FIRST;
    case 2: return SKILL_COMBO_SECOND;
    case 3: return SKILL_COMBO_THIRD;
    }
    switch (skillData.type) {
    case SKILL_TYPE_BANE: return SKILL_COMBO_BANE;
    case SKILL_TYPE_VOW: return SKILL_COMBO_VOW;
    case SKILL_TYPE_BRAND: return SKILL_COMBO_BRAND;
    default: return NO_ICON;
    }
}

// --- conditions of the target

struct TargetCondition {
    u32 requirement;  // a bit of ConstSkill::combo
    u32 comboStage;   // expected from AvGetCombo, if statusFlag is 0
    u32 statusFlag;   // expected in AvGetCharFlags
    u32 icon;         // SkillCombo
};
static constexpr TargetCondition CONDITIONS[] = {
    // By priority: only the first that applies is shown.
    {SKILL_NEEDS_COMBO_1, 1, 0, SKILL_COMBO_FIRST},
    {SKILL_NEEDS_COMBO_2, 2, 0, SKILL_COMBO_SECOND},
    {SKILL_NEEDS_COMBO_3, 3, 0, SKILL_COMBO_THIRD},
    {SKILL_NEEDS_TARGET_VOW, 0, CHAR_STATUS_VOW, SKILL_COMBO_VOW},
    {SKILL_NEEDS_TARGET_BANE, 0, CHAR_STATUS_BANE, SKILL_COMBO_BANE},
};

static bool TargetMeetsCondition(u32 target, const TargetCondition & condition) {
    return condition.statusFlag ? AvGetCharFlags(target) & condition.statusFlag
                                : AvGetCombo(target) == condition.comboStage;
}

static u32 GetRequiredComboIcon(const ConstSkill & skillData, u32 agent, bool * hasFailed) {
    if (!agent || agent != CharCliAgentGetControlled()) return NO_ICON;
    const u32 target = AvSelectGetTarget();
    const CharAllegiance allegiance = AvValidate(target) ? AvGetAllegiance(target) : CHAR_SELF;
    const bool isFoe = allegiance == CHAR_ANIMAL || allegiance == CHAR_ENEMY;
    u32 icon = NO_ICON;
    for (const TargetCondition & condition : CONDITIONS) {
        if (!(skillData.requiredConditions & condition.requirement)) continue;
        if (icon == NO_ICON) icon = condition.icon;
        *hasFailed |= !isFoe || !TargetMeetsCondition(target, condition);
    }
    return icon;
}

// --- weapon

static constexpr struct {
    u32 typeMask;
    u32 icon;  // SKILL_ART_WEAPONS
} WEAPONS[] = {
    {SKILL_WEAPONS_MELEE, 5}, {SKILL_WEAPONS_RANGED, 7}, {SKILL_WEAPON_AXE, 3},
    {SKILL_WEAPON_BOW, 0},    {SKILL_WEAPON_DAGGERS, 4}, {SKILL_WEAPON_HAMMER, 2},
    {SKILL_WEAPON_SCYTHE, 8}, {SKILL_WEAPON_SPEAR, 6},   {SKILL_WEAPON_SWORD, 1},
};

static u32 GetEquippedWeaponFlag(u32 agent) {
    bool isActive = false;
    const u32 item = ItemCliInventoryGetEquipped(GmItemAgentGetInventory(agent), EQUIP_MAIN_HAND, &isActive);
    return item && isActive ? ConstSkillWeaponFromItemType(ItemCliGetData(item).type) : 0;
}

static u32 GetRequiredWeaponIcon(const ConstSkill & skillData, u32 agent, bool * hasFailed) {
    if (!agent || !skillData.weapons) return NO_ICON;
    for (const auto & weapon : WEAPONS) {
        if ((skillData.weapons & weapon.typeMask) != weapon.typeMask) continue;
        if (!MissionCliIsObserver()) *hasFailed |= !(skillData.weapons & GetEquippedWeaponFlag(agent));
        return weapon.icon;
    }
    return NO_ICON;
}

GmSkillRequirements GmSkillGetRequirements(u32 skill, u32 agent, bool onlyFailed) {
    if (!skill) return {};
    const ConstSkill & skillData = ConstSkillGet(skill);
    bool hasTargetFailed = false, hasWeaponFailed = false;
    GmSkillRequirements requirements = {
        .providedCombo = GetProvidedComboIcon(skillData),
        .requiredCombo = GetRequiredComboIcon(skillData, agent, &hasTargetFailed),
        .requiredWeapon = GetRequiredWeaponIcon(skillData, agent, &hasWeaponFailed)};
    if (!onlyFailed) {  // A weapon is only shown if it is missing.
        requirements.requiredWeapon = NO_ICON;
        return requirements;
    }
    if (!hasTargetFailed) requirements.requiredCombo = NO_ICON;
    if (!hasWeaponFailed) requirements.requiredWeapon = NO_ICON;
    requirements.hasFailed = hasTargetFailed || hasWeaponFailed;
    return requirements;
}

u32 GmSkillGetVersionForMap(u32 skill) {
    const bool isPvp =
        MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP || MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL;
    return isPvp ? ConstSkillGetPvpVersion(skill) : skill;
}
