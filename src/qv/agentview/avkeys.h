// avkeys.h - the keys of sequences, events, attachment points and sounds in model files.
//
// A model file identifies its sequences, their events, its attachment points and its sounds by 32-bit keys. Agent
// views use the names below, and so does the code that builds models. None of these numbers may change: they are
// stored in files.
//
// A character moves differently with each kind of weapon. The key of its sequences therefore combines a base id
// with the letter of an animation class (AvSeqKey). Gadgets, items, effects and emotes use plain ids.
#pragma once
#include "host/types.h"

// --- Sequences of characters: base ids --------------------------------------------------------------

enum AvSeqBase : u32 {
    AV_SEQ_IDLE = 0x33E46F23,
    AV_SEQ_IDLE_FIDGET = 0x33E46E31,
    AV_SEQ_COMBAT_IDLE = 0x3712868A,
    AV_SEQ_COMBAT_FIDGET = 0x37128598,

    AV_SEQ_SIT = 0x33E48D3C,  // posture 0x2000
    AV_SEQ_SIT_FIDGET = 0x370D234D,
    AV_SEQ_SIT_DOWN = 0x300025FB,
    AV_SEQ_STAND_UP = 0x370D243F,
    AV_SEQ_KNEEL = 0x33E48DF5,  // posture 0x4000
    AV_SEQ_KNEEL_FIDGET = 0x372F7BDC,
    AV_SEQ_KNEEL_DOWN = 0x31B7057B,
    AV_SEQ_KNEEL_UP = 0x372F7CCE,
    AV_SEQ_BURROW = 0x3001CE8E,  // posture 0x1000
    AV_SEQ_EMERGE = 0x33BBD495,
    AV_SEQ_TRANSFORM = 0x30022D0D,

    AV_SEQ_WALK = 0x365BE353,
    AV_SEQ_BACK = 0x337428C9,
    AV_SEQ_BACK_LEFT = 0x3712C1C2,
    AV_SEQ_BACK_RIGHT = 0x372C6088,
    AV_SEQ_RUN = 0x365BEA51,
    AV_SEQ_RUN_LEFT = 0x371386DC,  // forward and to the side
    AV_SEQ_RUN_RIGHT = 0x372D25A2,
    AV_SEQ_SIDE_LEFT = 0x304ED229,
    AV_SEQ_SIDE_RIGHT = 0x304FEF53,
    AV_SEQ_SPRINT = 0x365BF223,
    AV_SEQ_COMBAT_RUN = 0x365BD0E4,
    AV_SEQ_COMBAT_RUN_LEFT = 0x37136D6F,
    AV_SEQ_COMBAT_RUN_RIGHT = 0x372D0C35,
    AV_SEQ_TURN_LEFT = 0x36FF1A97,  // towards a greater angle
    AV_SEQ_TURN_RIGHT = 0x304FEF10,

    AV_SEQ_PICK_UP = 0x35B1C59C,
    AV_SEQ_GET_UP = 0x33D7112B,
    AV_SEQ_CAST_SELF_LOOP = 0x30321B82,
    AV_SEQ_CAST_OTHER_LOOP = 0x3158BD67,
    AV_SEQ_CAST_SELF = 0x305009BE,  // releases the skill
    AV_SEQ_CAST_OTHER = 0x3176ABA3,
    AV_SEQ_CAST_SHORT = 0x37306E37,
    AV_SEQ_ATTACK = 0x337C96C1,
    AV_SEQ_FLINCH = 0x338019B5,
    AV_SEQ_KNEEL_FLINCH = 0x36738A6D,
    AV_SEQ_KNOCKED_DOWN = 0x3001EFF5,
    AV_SEQ_LIE = 0x33E47BF0,
    AV_SEQ_DIE = 0x30213BC4,
};

// Letters of the animation classes: u unarmed, s shield, w sword, h hammer, b bow, t thrown, p carried item,
// r rod, c staff, d daggers, y scythe, a spear.
constexpr u32 AV_SEQ_LETTERS = 23;
// Index of a letter from a to z. There are only 23 indices, so v shares that of q.
constexpr u32 AvSeqLetterIndex(char letter) {
    const u32 c = static_cast<u32>(letter);
    return c - 'a' - (c >= 'k') - (c >= 'v') - 4 * (c == 'v') - (c == 'z') - (c >= 'z');
}
constexpr u32 AvSeqKey(u32 base, char letter) {
    return base * AV_SEQ_LETTERS + AvSeqLetterIndex(letter) + 0xE0000000;
}

constexpr u32 AV_SEQ_KEY_IDLE = 0x8985FC38;  // idle without a weapon, for figures in windows
static_assert(AvSeqKey(AV_SEQ_IDLE, 'u') == AV_SEQ_KEY_IDLE);

// --- Sequences with plain ids -----------------------------------------------------------------------

enum AvSeqPlain : u32 {
    AV_SEQ_FIRST = 0,  // the model's first sequence, if it lacks the requested one
    AV_SEQ_LIP_SYNC = 0x339EC012,
    AV_SEQ_EMOTE_DANCE = 0x31939CBB,
    AV_SEQ_EMOTE_PROFESSION = 0x3730E013,
    AV_SEQ_EMOTE_PARTNERS = 0x43394F1D,  // danced with partners
    AV_SEQ_EMOTE_WAVE = 0x41000001,
    AV_SEQ_EMOTE_BOW = 0x41000002,
    AV_SEQ_EMOTE_CHEER = 0x41000003,

    AV_SEQ_GADGET_IDLE = 0x36F05E31,
    AV_SEQ_GADGET_ACTIVATE = 0x35E6AE29,
    AV_SEQ_GADGET_LAUNCH = 0x6EBF21C4,
    AV_SEQ_ITEM = 0x303E5306,        // on the ground
    AV_SEQ_PROJECTILE = 0xF60D3909,  // in flight, with its tip towards +y
    AV_SEQ_WAKE_MOVING = 0x58EF8DB8,
    AV_SEQ_WAKE_STILL = 0xC45A93E0,
};

// --- Events of a sequence ---------------------------------------------------------------------------

enum AvEventKey : u32 {
    AV_EVENT_EXECUTE = 1,  // an attack hits, a skill is released, a hand grasps, a gadget opens
    AV_EVENT_FOOT_LEFT = 2,
    AV_EVENT_FOOT_RIGHT = 6,
    AV_EVENT_ARROW = 19,  // the arrow is on the string
    AV_EVENT_RECOVER = 21,
};

// --- Attachment points ------------------------------------------------------------------------------

enum AvAttachKey : u32 {
    AV_ATTACH_NONE = 0,
    AV_ATTACH_CHEST = 0x8EBF,  // the default; in scenes of screens, the position of the figure
    AV_ATTACH_HEAD = 0x9A20,   // includes the direction of the face
    AV_ATTACH_HAND_RIGHT = 0x5F19EA9B,
    AV_ATTACH_HAND_LEFT = 0x0932B878,
    AV_ATTACH_SHIELD = 0x2AE38F,
    AV_ATTACH_FOOT_RIGHT = 0x5F19F6F2,
    AV_ATTACH_FOOT_LEFT = 0x0932A411,
    AV_ATTACH_GROUND = 0x2483CC,    // between the feet
    AV_ATTACH_LAUNCH = 0xAFF10225,  // start of a monster's projectiles
    AV_ATTACH_GADGET_LAUNCH = 0x884E,
    AV_ATTACH_PORTRAIT = 0x64B0B3FA,    // monsters only, exactly one
    AV_ATTACH_STREAK = 0x5D820664,      // two points: the ends of the streak behind a weapon
    AV_ATTACH_BOTH_HANDS = 0x1D0CF4FE,  // key of effects that are shown on both hands
};

// --- Sound keys: a model maps them to files ---------------------------------------------------------

enum AvSoundKey : u32 {
    AV_SOUND_IMPACT = 0x300F0AA8,  // a projectile lands, an effect appears, a gadget moves
    AV_SOUND_PAIN_1 = 0xC0933155,  // the weakest
    AV_SOUND_PAIN_2 = 0x9D240AA8,
    AV_SOUND_PAIN_3 = 0x4FA575C2,
    AV_SOUND_PAIN_4 = 0x7F99CF5D,
    AV_SOUND_FIST = 0x371374D6,
};
constexpr AvSoundKey AV_SOUND_PAINS[] = {AV_SOUND_PAIN_1, AV_SOUND_PAIN_2, AV_SOUND_PAIN_3, AV_SOUND_PAIN_4};

// Footsteps: one key per kind of ground, step class and foot (0: left).
constexpr u32 AV_STEP_TILE_TYPES = 12;  // both are counted from 1
constexpr u32 AV_STEP_CLASSES = 10;
constexpr u32 AvStepKey(u32 tile, u32 stepClass, u32 foot) {
    constexpr u32 GROUNDS[AV_STEP_TILE_TYPES] = {0xD5197425, 0x3634EAA8, 0x51E00000, 0x52E10000,
                                                 0x53E20000, 0x54E30000, 0x55E40000, 0x56E50000,
                                                 0x57E60000, 0x58E70000, 0x59E80000, 0x5AE90000};
    constexpr i32 WALKERS[AV_STEP_CLASSES] = {0, 1, -1, 2, 3, 4, 5, 6, 7, 8};
    return GROUNDS[tile - 1] + 529 * static_cast<u32>(WALKERS[stepClass - 1]) + 138 * foot;
}

// --- Files that the views load by id ----------------------------------------------------------------

enum AvFile : u32 {
    AV_FILE_RING = 9089,  // around the target
    AV_FILE_RING_DASHED = 9091,
    AV_FILE_TARGET_CURSOR = 9097,
    AV_FILE_HIT = 9172,  // an attack hits
    AV_FILE_HIT_PARRIED = 284021,
    AV_FILE_HIT_HEAVY = 80843,
    AV_FILE_DAMAGE = 9182,
    AV_FILE_HEAL = 9185,
    AV_FILE_LEVEL_UP = 9190,
    AV_FILE_INTERRUPT = 22223,
    AV_FILE_ARROW_IN_HAND = 8502,
    AV_FILE_DROP_GLOW = 23098,
    AV_FILE_APPEAR = 84584,
    AV_FILE_POUCH = 3102000,  // on the ground, for clothes and for items without a model
    AV_FILE_STATUS_MARKER = 195371,
    AV_FILE_TEAM_OBJECT = 14930,
    AV_FILE_STEP_SOUNDS = 3900000,  // plus the kind of ground
    AV_FILE_PAIN_SOUNDS = 3900020,  // four for men; from 3900030 on, four for women
    AV_FILE_FIST_SOUND = 3900040,
    AV_FILE_MONSTER_SOUNDS = 3900050,  // five per kind of voice, in steps of ten: pain and bite
    AV_FILE_IMPACT_SOUND = 3900041,
    AV_FILE_FLAG_1 = 254690,
    AV_FILE_FLAG_2 = 254695,  // also for flags 5 to 8
    AV_FILE_FLAG_3 = 254696,
    AV_FILE_FLAG_4 = 254697,
    AV_FILE_STEP_EARTH = 9167,  // dust at the feet, on surface 4
    AV_FILE_STEP_SAND = 74041,  // surface 24
    AV_FILE_STEP_SNOW = 51367,  // surface 44
    AV_FILE_STEP_ASH = 153614,  // surface 48
};

// Sound scripts of hits, by weapon (in the order of the hit classes) and by the material that is hit.
constexpr u32 AV_HIT_WEAPONS = 7, AV_HIT_MATERIALS = 10;
inline constexpr u32 AV_HIT_SOUNDS[AV_HIT_WEAPONS][AV_HIT_MATERIALS] = {
    {79815, 87269, 79822, 79828, 175198, 89729, 79839, 79840, 175204, 79839},
    {78310, 111855, 78332, 78343, 175210, 111855, 78354, 78522, 175214, 78354},
    {78959, 78970, 78981, 78986, 175220, 111856, 79008, 79019, 175221, 79008},
    {175238, 175249, 175260, 175271, 175272, 175283, 175294, 175300, 175311, 175294},
    {205556, 205567, 205578, 205589, 205590, 205601, 205612, 205623, 205634, 205612},
    {205645, 205656, 205667, 205678, 205679, 205690, 205701, 205712, 205723, 205701},
    {80405, 79041, 79050, 79504, 175316, 111857, 79085, 79096, 175320, 79085}};
