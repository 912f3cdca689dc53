// constskill.h - what each skill is and does, as far as the player's side needs it.
//
// The server alone decides what a skill does to whom; these rows draw it, describe it and say where it may lie.
#pragma once
#include "qv/const/const.h"

constexpr u32 SKILLS = 3422;  // as an id: none
constexpr u32 SKILL_HOTKEYS = 8;

enum SkillType : u8 {  // decides on the line above a description, on frames and on what excludes what
    SKILL_TYPE_NONE,
    SKILL_TYPE_BANE = 4,    // lies on a foe for a time
    SKILL_TYPE_OATH = 5,    // this and the next exclude each other on a bar
    SKILL_TYPE_VOW = 6,     //
    SKILL_TYPE_SPELL = 10,  // works at once
    SKILL_TYPE_ATTACK = 14,
    SKILL_TYPE_GLOBAL = 22,
    SKILL_TYPE_RITUAL = 27,
};

enum SkillFlag : u32 {
    SKILL_TOUCH = 0x2,
    SKILL_ELITE = 0x4,  // one on a bar
    SKILL_HALF_RANGE = 0x8,
    SKILL_REPEATS = 0x10,           // several copies may lie on a bar
    SKILL_SHORT_CAST = 0x100,       // animations
    SKILL_THREE_AT_MOST = 0x80000,  // on a bar, and none on a hero's
    SKILL_IS_VERSION = 0x400000,    // for fights between players; `linked` is the other one
    SKILL_VOW_VARIANT = 0x800000,
    SKILL_NOT_FOR_HEROES = 0x2000000,
};

struct SkillRange {  // of a number in the description: at rank 0, and at rank 15
    u32 low = 0;
    u32 high = 0;
};

struct ConstSkill {
    TextId    nameText = TEXT_NONE;
    TextId    conciseText = TEXT_EMPTY;
    TextId    fullText = TEXT_EMPTY;
    u32       iconFile = 0;
    u32       iconFileVariant = 0;  // where the server's region has its own; 0: the same
    SkillType type = SKILL_TYPE_NONE;
    u32       flags = 0;  // SkillFlag
    u8        chapter = 0;
    u8        profession = 0;
    u8        attribute = 51;        // ATTRIBUTES: none
    u8        title = 48;            // CONST_TITLES: none
    bool      isUnlockable = false;  // in the store
    u32       linked = SKILLS;

    u8         target = 0;      // kind
    u32        combo = 0;       // bits of what the target must suffer from
    u8         givesCombo = 0;  // 1 to 3
    u32        weapons = 0;     // bits of those that serve; 0: any
    u8         energy = 0;      // index into the costs, see ConstSkillGetEnergy
    u8         sacrifice = 0;   // percent of health
    u16        adrenaline = 0;  // 25 a strike
    u8         overcast = 0;
    f32        activation = 0;  // seconds
    u32        recharge = 0;    // seconds; SKILL_RECHARGE_NONE: never again
    SkillRange numbers[3] = {};

    // What the world shows; effects by id.
    u8  streak = 0;
    u32 animations[2] = {};
    u32 castEffect = 0;
    u32 effects[4] = {};
    u32 projectile = 2077;  // CONST_EFFECTS: none
};
constexpr u32 SKILL_RECHARGE_NONE = 0x7FFFFFFF;

const ConstSkill & ConstSkillGet(u32 skill);
u32                ConstSkillGetEnergy(u32 cost);  // points, of a row's `energy`

// A number of a description at a rank from 0 to 15.
u32 SkillScaleValue(u32 rank, u32 low, u32 high);

// Which slots of the bar must be emptied before the skill goes into `hotKey`: a bit each.
u32 ConstSkillGetHotKeyConflicts(u32 skill, u32 hotKey, const u32 (&bar)[SKILL_HOTKEYS]);

bool ConstIsFreeSkillMap(u32 map);  // any skill may be used there
