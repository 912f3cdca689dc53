// constskill.h - built-in data on skills, as far as the client needs it.
//
// These rows contain the appearance, the description and the slot rules of skills. Their effects are decided by the
// server.
#pragma once
#include "qv/const/const.h"

constexpr u32 SKILLS = 3422;  // as an id: none
constexpr u32 SKILL_HOTKEYS = 8;

// Determines the line above the description, the frame of the icon, and which skills exclude each other.
enum SkillType : u8 {
    SKILL_TYPE_NONE,
    SKILL_TYPE_KEEPSAKE,  // belongs to a title
    SKILL_TYPE_AILMENT,   // a condition of the affected character
    SKILL_TYPE_FOOTING,   // a posture
    SKILL_TYPE_BANE,      // a temporary effect on a foe
    // Oaths and vows exclude each other on a skill bar.
    SKILL_TYPE_OATH,
    SKILL_TYPE_VOW,
    SKILL_TYPE_CHARM,
    SKILL_TYPE_KNACK,  // works without attributes
    SKILL_TYPE_CHORUS,
    SKILL_TYPE_SPELL,  // has an immediate effect
    SKILL_TYPE_GUISE,
    SKILL_TYPE_PITFALL,
    SKILL_TYPE_PROVISION,
    SKILL_TYPE_ATTACK,
    SKILL_TYPE_CRY,
    SKILL_TYPE_SEAL,  // free of cost
    SKILL_TYPE_PLAIN = 19,
    SKILL_TYPE_CIRCLE,  // affects an area
    SKILL_TYPE_TINCTURE,
    SKILL_TYPE_GLOBAL,
    SKILL_TYPE_ERRAND,
    SKILL_TYPE_RELIC,
    SKILL_TYPE_BRAND,  // increases the damage that the target takes
    SKILL_TYPE_REFRAIN,
    SKILL_TYPE_RITUAL,
    SKILL_TYPE_EDGE,  // an effect on a weapon
    SKILL_TYPE_BURDEN,
};

enum SkillWeapon : u32 {  // one bit each
    SKILL_WEAPON_AXE = 0x01,
    SKILL_WEAPON_BOW = 0x02,
    SKILL_WEAPON_WAND = 0x04,  // wand or staff
    SKILL_WEAPON_DAGGERS = 0x08,
    SKILL_WEAPON_HAMMER = 0x10,
    SKILL_WEAPON_SCYTHE = 0x20,
    SKILL_WEAPON_SPEAR = 0x40,
    SKILL_WEAPON_SWORD = 0x80,
    SKILL_WEAPONS_MELEE = 0xB9,
    SKILL_WEAPONS_RANGED = 0x46,
    SKILL_WEAPONS_ANY = 0xFF,
};
u32 ConstSkillWeaponFromItemType(u32 itemType);  // 0: not a weapon

enum SkillFlag : u32 {
    SKILL_TOUCH = 0x2,
    SKILL_ELITE = 0x4,  // at most one per skill bar
    SKILL_HALF_RANGE = 0x8,
    SKILL_MULTIPLE_COPIES = 0x10,       // a skill bar can contain several copies
    SKILL_SHORT_CAST = 0x100,           // uses the short animations
    SKILL_MAX_THREE_PER_BAR = 0x80000,  // at most three per skill bar, and not available to heroes
    SKILL_IS_PVP_VERSION = 0x400000,    // `otherVersion` is the PvE version
    SKILL_VOW_VARIANT = 0x800000,
    SKILL_NOT_FOR_HEROES = 0x2000000,
};

enum SkillTarget : u8 {  // valid targets
    SKILL_TARGET_NONE,   // needs no target
    SKILL_TARGET_FOE,
    SKILL_TARGET_ALLY,  // including the caster
    SKILL_TARGET_OTHER_ALLY,
    SKILL_TARGET_DEAD_ALLY,
};

enum SkillCondition : u32 {     // one bit each
    SKILL_NEEDS_COMBO_3 = 0x1,  // combo: the previous step of a series of attacks
    SKILL_NEEDS_COMBO_1 = 0x2,
    SKILL_NEEDS_COMBO_2 = 0x4,
    SKILL_NEEDS_TARGET_VOW = 0x8,
    SKILL_NEEDS_TARGET_BANE = 0x10,
};
// As `low` of the third value range: the effect costs energy as long as it lasts.
constexpr u32 SKILL_IS_UPKEEP = 0x20000;

struct SkillValueRange {  // a value in the description: at rank 0 and at rank 15
    u32 low = 0;
    u32 high = 0;
};

struct ConstSkill {
    TextId nameText = TEXT_NONE;
    TextId conciseText = TEXT_EMPTY;
    TextId fullText = TEXT_EMPTY;
    u32 iconFile = 0;
    u32 iconFileVariant = 0;  // the variant for the server's region; 0: the same file
    SkillType type = SKILL_TYPE_NONE;
    u32 flags = 0;  // SkillFlag
    u8 chapter = 0;
    u8 profession = 0;
    u8 attribute = 51;          // ATTRIBUTES: none
    u8 title = 48;              // CONST_TITLES: none
    bool isUnlockable = false;  // in the store
    u32 otherVersion = SKILLS;  // SKILLS: none

    u8 target = SKILL_TARGET_NONE;
    u32 requiredConditions = 0;  // SkillCondition flags that the target must meet
    u8 comboStep = 0;            // 1 to 3
    u32 weapons = 0;             // SkillWeapon flags of the suitable weapons; 0: any
    u8 energy = 0;               // an index; see ConstSkillGetEnergyCost
    u8 sacrifice = 0;            // percent of health
    u16 adrenaline = 0;          // 25 per strike
    u8 strain = 0;
    f32 activation = 0;  // seconds
    u32 recharge = 0;    // seconds; SKILL_RECHARGE_NEVER: only one use
    SkillValueRange valueRanges[3] = {};

    // --- visual effects, by id ---
    u8 streak = 0;
    u32 animations[2] = {};
    u32 castEffect = 0;
    u32 effects[4] = {};
    u32 projectile = 2077;  // CONST_EFFECTS: none
};
constexpr u32 SKILL_RECHARGE_NEVER = 0x7FFFFFFF;

const ConstSkill & ConstSkillGet(u32 skill);
u32 ConstSkillGetPvpVersion(u32 skill);   // most skills have the same version in PvE and PvP
u32 ConstSkillGetBaseVersion(u32 skill);  // the version that is learned
u32 ConstSkillGetEnergyCost(u32 cost);    // converts ConstSkill::energy to points
bool ConstSkillIsForHeroes(u32 skill);

// Interpolates a value of the description for a rank from 0 to 15.
u32 SkillScaleValue(u32 rank, u32 low, u32 high);

// The slots that must be cleared before the skill can be put into `newSlot`, one bit each.
u32 ConstSkillGetHotKeyConflicts(u32 skill, u32 newSlot, const u32 (&bar)[SKILL_HOTKEYS]);

bool ConstIsFreeSkillMap(u32 map);  // all skills are available there
