// constskill.h - what each skill is and does, as far as the player's side needs it.
//
// The server alone decides what a skill does to whom; these rows draw it, describe it and say where it may lie.
#pragma once
#include "qv/const/const.h"

constexpr u32 SKILLS = 3422;  // as an id: none
constexpr u32 SKILL_HOTKEYS = 8;

enum SkillType : u8 {  // decides on the line above a description, on frames and on what excludes what
    SKILL_TYPE_NONE,
    SKILL_TYPE_KEEPSAKE,  // of a title
    SKILL_TYPE_AILMENT,   // lies on whom it has befallen
    SKILL_TYPE_FOOTING,   // how one stands
    SKILL_TYPE_BANE,      // lies on a foe for a time
    SKILL_TYPE_OATH,      // this and the next exclude each other on a bar
    SKILL_TYPE_VOW,
    SKILL_TYPE_CHARM,
    SKILL_TYPE_KNACK,  // works without attributes
    SKILL_TYPE_CHORUS,
    SKILL_TYPE_SPELL,  // works at once
    SKILL_TYPE_GUISE,
    SKILL_TYPE_PITFALL,
    SKILL_TYPE_PROVISION,
    SKILL_TYPE_ATTACK,
    SKILL_TYPE_CRY,
    SKILL_TYPE_SEAL,  // costs nothing
    SKILL_TYPE_PLAIN = 19,
    SKILL_TYPE_CIRCLE,  // on the ground
    SKILL_TYPE_TINCTURE,
    SKILL_TYPE_GLOBAL,
    SKILL_TYPE_ERRAND,
    SKILL_TYPE_RELIC,
    SKILL_TYPE_BRAND,  // on whom others can strike better
    SKILL_TYPE_REFRAIN,
    SKILL_TYPE_RITUAL,
    SKILL_TYPE_EDGE,  // on a weapon
    SKILL_TYPE_BURDEN,
};

enum SkillWeapon : u32 {  // bits
    SKILL_WEAPON_AXE = 0x01,
    SKILL_WEAPON_BOW = 0x02,
    SKILL_WEAPON_WAND = 0x04,  // or staff
    SKILL_WEAPON_DAGGERS = 0x08,
    SKILL_WEAPON_HAMMER = 0x10,
    SKILL_WEAPON_SCYTHE = 0x20,
    SKILL_WEAPON_SPEAR = 0x40,
    SKILL_WEAPON_SWORD = 0x80,
    SKILL_WEAPONS_MELEE = 0xB9,
    SKILL_WEAPONS_RANGED = 0x46,
    SKILL_WEAPONS_ANY = 0xFF,
};
u32 ConstSkillWeaponFromItemType(u32 itemType);  // 0: it is none

enum SkillFlag : u32 {
    SKILL_TOUCH = 0x2,
    SKILL_ELITE = 0x4,  // one on a bar
    SKILL_HALF_RANGE = 0x8,
    SKILL_MULTIPLE_COPIES = 0x10,       // several copies may lie on a bar
    SKILL_SHORT_CAST = 0x100,           // animations
    SKILL_MAX_THREE_PER_BAR = 0x80000,  // on a bar, and none on a hero's
    SKILL_IS_PVP_VERSION = 0x400000,    // for fights between players; `linked` is the other one
    SKILL_VOW_VARIANT = 0x800000,
    SKILL_NOT_FOR_HEROES = 0x2000000,
};

enum SkillTarget : u8 {  // on whom it can be used
    SKILL_TARGET_NONE,   // it needs nobody
    SKILL_TARGET_FOE,
    SKILL_TARGET_ALLY,  // or himself
    SKILL_TARGET_OTHER_ALLY,
    SKILL_TARGET_DEAD_ALLY,
};

enum SkillCondition : u32 {     // bits
    SKILL_NEEDS_COMBO_3 = 0x1,  // of a series of blows
    SKILL_NEEDS_COMBO_1 = 0x2,
    SKILL_NEEDS_COMBO_2 = 0x4,
    SKILL_NEEDS_TARGET_VOW = 0x8,
    SKILL_NEEDS_TARGET_BANE = 0x10,
};
// As the lowest value of the third number: it costs energy while it lasts.
constexpr u32 SKILL_IS_UPKEEP = 0x20000;

struct SkillValueRange {  // of a number in the description: at rank 0, and at rank 15
    u32 low = 0;
    u32 high = 0;
};

struct ConstSkill {
    TextId nameText = TEXT_NONE;
    TextId conciseText = TEXT_EMPTY;
    TextId fullText = TEXT_EMPTY;
    u32 iconFile = 0;
    u32 iconFileVariant = 0;  // where the server's region has its own; 0: the same
    SkillType type = SKILL_TYPE_NONE;
    u32 flags = 0;  // SkillFlag
    u8 chapter = 0;
    u8 profession = 0;
    u8 attribute = 51;          // ATTRIBUTES: none
    u8 title = 48;              // CONST_TITLES: none
    bool isUnlockable = false;  // in the store
    u32 linked = SKILLS;

    u8 target = SKILL_TARGET_NONE;
    u32 combo = 0;       // SkillCondition: what the target must suffer from
    u8 givesCombo = 0;   // 1 to 3
    u32 weapons = 0;     // SkillWeapon: those that serve; 0: any
    u8 energy = 0;       // index into the costs, see ConstSkillGetEnergyCost
    u8 sacrifice = 0;    // percent of health
    u16 adrenaline = 0;  // 25 a strike
    u8 strain = 0;
    f32 activation = 0;  // seconds
    u32 recharge = 0;    // seconds; SKILL_RECHARGE_NEVER: never again
    SkillValueRange numbers[3] = {};

    // What the world shows; effects by id.
    u8 streak = 0;
    u32 animations[2] = {};
    u32 castEffect = 0;
    u32 effects[4] = {};
    u32 projectile = 2077;  // CONST_EFFECTS: none
};
constexpr u32 SKILL_RECHARGE_NEVER = 0x7FFFFFFF;

const ConstSkill & ConstSkillGet(u32 skill);
u32 ConstSkillGetPvpVersion(u32 skill);   // for fights between players; most are the same there
u32 ConstSkillGetBaseVersion(u32 skill);  // and back: as it is learned
u32 ConstSkillGetEnergyCost(u32 cost);    // points, of a row's `energy`
bool ConstSkillIsForHeroes(u32 skill);

// A number of a description at a rank from 0 to 15.
u32 SkillScaleValue(u32 rank, u32 low, u32 high);

// Which slots of the bar must be emptied before the skill goes into `hotKey`: a bit each.
u32 ConstSkillGetHotKeyConflicts(u32 skill, u32 hotKey, const u32 (&bar)[SKILL_HOTKEYS]);

bool ConstIsFreeSkillMap(u32 map);  // any skill may be used there
