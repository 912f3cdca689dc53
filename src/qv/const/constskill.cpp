#include "qv/const/constskill.h"
#include "base/rtl/rtlmath.h"
#include "qv/const/constchar.h"
#include "qv/const/constitem.h"
#include <algorithm>

static constexpr ConstSkill SKILL_ROWS[SKILLS] = {
#include <table/skill.inc>
};

const ConstSkill & ConstSkillGet(u32 skill) { return ConstGetRow(SKILL_ROWS, skill); }

enum SkillVersion : bool {
    BASE_VERSION,
    PVP_VERSION,
};
// Returns the counterpart of a skill that has this version, else the skill itself.
static u32 ReplaceVersion(u32 skill, SkillVersion replacedVersion) {
    // A skill can have a separate version for PvP. The two refer to each other.
    const ConstSkill & row = ConstSkillGet(skill);
    const bool needsReplacement = replacedVersion == ((row.flags & SKILL_IS_PVP_VERSION) != 0);
    return skill && row.otherVersion < SKILLS && needsReplacement ? row.otherVersion : skill;
}
u32 ConstSkillGetPvpVersion(u32 skill) { return ReplaceVersion(skill, BASE_VERSION); }
u32 ConstSkillGetBaseVersion(u32 skill) { return ReplaceVersion(skill, PVP_VERSION); }

u32 ConstSkillGetEnergyCost(u32 cost) {
    static constexpr u8 POINTS[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 15, 25, 11, 12, 13, 14, 20, 30};
    return VERIFY(cost < ArrayLength(POINTS)) ? POINTS[cost] : 0;
}

bool ConstSkillIsForHeroes(u32 skill) {
    const ConstSkill & row = ConstSkillGet(skill);
    return row.title >= CONST_TITLES && !(row.flags & (SKILL_NOT_FOR_HEROES | SKILL_MAX_THREE_PER_BAR));
}

u32 ConstSkillWeaponFromItemType(u32 itemType) {
    static constexpr struct {
        u32 itemType, weapon;
    } WEAPONS[] = {
        {ITEM_TYPE_AXE, SKILL_WEAPON_AXE},         {ITEM_TYPE_BOW, SKILL_WEAPON_BOW},
        {ITEM_TYPE_HAMMER, SKILL_WEAPON_HAMMER},   {ITEM_TYPE_WAND, SKILL_WEAPON_WAND},
        {ITEM_TYPE_STAFF, SKILL_WEAPON_WAND},      {ITEM_TYPE_SWORD, SKILL_WEAPON_SWORD},
        {ITEM_TYPE_DAGGERS, SKILL_WEAPON_DAGGERS}, {ITEM_TYPE_SCYTHE, SKILL_WEAPON_SCYTHE},
        {ITEM_TYPE_SPEAR, SKILL_WEAPON_SPEAR},
    };
    for (const auto & entry : WEAPONS)
        if (entry.itemType == itemType) return entry.weapon;
    return 0;
}

u32 SkillScaleValue(u32 rank, u32 low, u32 high) {
    constexpr u32 MAX_RANK = 15;  // "low" is the value at rank 0, "high" at this rank; both are signed
    const f32 lowValue = static_cast<f32>(static_cast<i32>(low)),
              highValue = static_cast<f32>(static_cast<i32>(high));
    const f32 increase = (highValue - lowValue) * static_cast<f32>(rank) / MAX_RANK;
    return MathRoundToUnsigned(std::max(lowValue + static_cast<f32>(MathRoundToInt(increase)), 0.0f));
}

u32 ConstSkillGetHotKeyConflicts(u32 skill, u32 newSlot, const u32 (&bar)[SKILL_HOTKEYS]) {
    const ConstSkill & newSkill = ConstSkillGet(skill);
    u32 conflictMask = 0, limitedCount = 0;
    for (u32 slot = SKILL_HOTKEYS; slot--;) {
        if (!bar[slot]) continue;
        const ConstSkill & slotSkill = ConstSkillGet(bar[slot]);
        const u32 commonFlags = newSkill.flags & slotSkill.flags;
        const bool isSame = bar[slot] == skill && !(newSkill.flags & SKILL_MULTIPLE_COPIES);
        const bool isSecondElite = commonFlags & SKILL_ELITE && slot != newSlot;
        const bool isFourthLimited =
            commonFlags & SKILL_MAX_THREE_PER_BAR && slot != newSlot && ++limitedCount >= 3;
        const bool isExcluded = (newSkill.type == SKILL_TYPE_OATH && slotSkill.type == SKILL_TYPE_VOW) ||
                                (newSkill.type == SKILL_TYPE_VOW && slotSkill.type == SKILL_TYPE_OATH);
        if (isSame || isSecondElite || isFourthLimited || isExcluded) conflictMask |= 1u << slot;
    }
    return conflictMask;
}

bool ConstIsFreeSkillMap(u32 map) {
    constexpr u32 FIRST_MAP = 721, LAST_MAP = 725;  // all skills are available there
    return map >= FIRST_MAP && map <= LAST_MAP;
}
