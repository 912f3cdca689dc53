/*
 * Works out which combo and weapon icons a skill's picture shows and whether something is lacking,
 * from the skill's constant row and the present state of agent and target. The helpers each return
 * an icon cell or NONE; those for target and weapon also report a lack through a flag that they
 * only ever set, so GmSkillGetNeeds clears it first. Nothing is kept between calls, so a new
 * target or weapon needs a new call.
 */
#include "qv/ui/game/skill/gmskillneeds.h"
#include "qv/agentview/avchar.h"
#include "qv/const/constitem.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/skill/skillart.h"

constexpr u32 NONE = ~0u;

// --- what it leaves behind

static u32 Gives(const ConstSkill & row) {
    // An explicit combo goes before the skill's type, which counts only if givesCombo is not 1 to
    // 3.
    switch (row.givesCombo) {
    case 1: return SKILL_COMBO_FIRST;
    case 2: return SKILL_COMBO_SECOND;
    case 3: return SKILL_COMBO_THIRD;
    }
    switch (row.type) {
    case SKILL_TYPE_BANE: return SKILL_COMBO_BANE;
    case SKILL_TYPE_VOW: return SKILL_COMBO_VOW;
    case SKILL_TYPE_BRAND: return SKILL_COMBO_BRAND;
    default: return NONE;
    }
}

// --- what its target must suffer from

struct Condition {
    u32 bit;     // of ConstSkill::combo
    u32 state;   // AvGetCombo
    u32 status;  // or a bit of AvGetCharFlags
    u32 cell;
};
static constexpr Condition CONDITIONS[] = {
    // the first one that a skill needs is shown
    {SKILL_NEEDS_COMBO_1, 1, 0, SKILL_COMBO_FIRST},
    {SKILL_NEEDS_COMBO_2, 2, 0, SKILL_COMBO_SECOND},
    {SKILL_NEEDS_COMBO_3, 3, 0, SKILL_COMBO_THIRD},
    {SKILL_NEEDS_TARGET_VOW, 0, CHAR_STATUS_VOW, SKILL_COMBO_VOW},
    {SKILL_NEEDS_TARGET_BANE, 0, CHAR_STATUS_BANE, SKILL_COMBO_BANE},
};

static bool Suffers(u32 target, const Condition & condition) {
    return condition.status ? AvGetCharFlags(target) & condition.status
                            : AvGetCombo(target) == condition.state;
}

static u32 NeedsOfTarget(const ConstSkill & row, u32 agent, bool * isMissing) {
    // The target is this client's own selection, so it says nothing about other agents.
    if (!agent || agent != CharCliAgentGetControlled()) return NONE;
    const u32 target = AvSelectGetTarget();
    // Without a valid target the side is CHAR_SELF, which is no foe, so each needed condition
    // counts as missing and Suffers is not asked.
    const CharAllegiance side = AvValidate(target) ? AvGetAllegiance(target) : CHAR_SELF;
    const bool isFoe = side == CHAR_ANIMAL || side == CHAR_ENEMY;
    u32 cell = NONE;
    for (const Condition & condition : CONDITIONS) {
        if (!(row.requiredConditions & condition.bit)) continue;
        // No break after the first cell: a skill with two conditions shows the first but lacks
        // something if either fails.
        if (cell == NONE) cell = condition.cell;
        *isMissing |= !isFoe || !Suffers(target, condition);
    }
    return cell;
}

// --- the weapon

static constexpr struct {
    u32 bits;
    u32 cell;  // of SKILL_ART_WEAPONS, which are in the order of the last column
} WEAPONS[] = {
    {SKILL_WEAPONS_MELEE, 5}, {SKILL_WEAPONS_RANGED, 7}, {SKILL_WEAPON_AXE, 3},
    {SKILL_WEAPON_BOW, 0},    {SKILL_WEAPON_DAGGERS, 4}, {SKILL_WEAPON_HAMMER, 2},
    {SKILL_WEAPON_SCYTHE, 8}, {SKILL_WEAPON_SPEAR, 6},   {SKILL_WEAPON_SWORD, 1},
};

static u32 WeaponInHand(u32 agent) {  // SkillWeapon
    bool isWorn = false;
    const u32 item = ItemCliInventoryGetEquipped(GmItemAgentGetInventory(agent), EQUIP_MAIN_HAND, &isWorn);
    return item && isWorn ? ConstSkillWeaponFromItemType(ItemCliGetData(item).type) : 0;
}

static u32 NeedsOfWeapon(const ConstSkill & row, u32 agent, bool * isMissing) {
    if (!agent || !row.weapons) return NONE;
    for (const auto & weapon : WEAPONS) {
        // An entry fits only if the skill allows all its bits, and the first fit is shown. A skill
        // for axe and sword that fits no group shows the axe, cell 3, yet either weapon satisfies
        // it.
        if ((row.weapons & weapon.bits) != weapon.bits) continue;
        // An empty hand gives 0, which matches no weapon; observers get the icon without a lack.
        if (!MissionCliIsObserver()) *isMissing |= !(row.weapons & WeaponInHand(agent));
        return weapon.cell;
    }
    return NONE;
}

GmSkillNeeds GmSkillGetNeeds(u32 skill, u32 agent, bool onlyMissing) {
    if (!skill) return {};
    const ConstSkill & row = ConstSkillGet(skill);
    bool lacksTarget = false, lacksWeapon = false;
    GmSkillNeeds needs = {.gives = Gives(row),
                          .needs = NeedsOfTarget(row, agent, &lacksTarget),
                          .weapon = NeedsOfWeapon(row, agent, &lacksWeapon)};
    if (!onlyMissing) {
        // Without onlyMissing the target's icon stays, met or not, while the weapon and isMissing
        // are left out.
        needs.weapon = NONE;
        return needs;
    }
    if (!lacksTarget) needs.needs = NONE;
    if (!lacksWeapon) needs.weapon = NONE;
    needs.isMissing = lacksTarget || lacksWeapon;
    return needs;
}

u32 GmSkillToMapVersion(u32 skill) {
    const bool isPvp =
        MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP || MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL;
    return isPvp ? ConstSkillGetPvpVersion(skill) : skill;
}
