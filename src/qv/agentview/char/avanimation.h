// avanimation.h - the animations of characters, and the model sequences that play them.
//
// A character plays one animation at a time, such as idle, running or dying. The sequence for it depends on the model
// and on the weapon class. If a model lacks the sequence, a fallback is played. The sequences found for a model file
// are cached, and shared by all characters with that model.
#pragma once
#include "engine/model/model.h"

enum AvAnimation : u32 {
    ANIM_KNEEL,
    ANIM_SIT,
    ANIM_IDLE,
    ANIM_COMBAT_IDLE,
    ANIM_KNEEL_FIDGET,
    ANIM_SIT_FIDGET,
    ANIM_IDLE_FIDGET,
    ANIM_COMBAT_FIDGET,
    ANIM_KNEEL_DOWN,
    ANIM_KNEEL_UP,
    ANIM_SIT_DOWN,
    ANIM_STAND_UP,
    ANIM_EMOTE,
    ANIM_EMOTE_LOOP,
    ANIM_BURROW,
    ANIM_TRANSFORM,
    ANIM_EMERGE,
    ANIM_WALK,  // first movement
    ANIM_BACK,
    ANIM_BACK_LEFT,
    ANIM_BACK_RIGHT,
    ANIM_COMBAT_RUN,
    ANIM_COMBAT_RUN_LEFT,
    ANIM_COMBAT_RUN_RIGHT,
    ANIM_RUN,
    ANIM_SIDE_LEFT,
    ANIM_SIDE_RIGHT,
    ANIM_RUN_LEFT,
    ANIM_RUN_RIGHT,
    ANIM_LIMP,
    ANIM_SPRINT,
    ANIM_TURN_LEFT,
    ANIM_TURN_RIGHT,
    ANIM_PICK_UP,
    ANIM_RESURRECT,
    ANIM_WIND_UP,  // before the swing of an attack
    ANIM_CAST_SELF,
    ANIM_CAST_OTHER,
    ANIM_CAST_GLOBAL,
    ANIM_CAST_BRIEF,
    ANIM_CAST_UNUSED,
    ANIM_ATTACK,
    ANIM_ATTACK_SLOW,
    ANIM_ATTACK_OTHER,
    ANIM_ATTACK_AGAIN,
    ANIM_ATTACK_SKILL,
    ANIM_RELEASE_GLOBAL,
    ANIM_RELEASE_BRIEF,
    ANIM_RELEASE_LONG_SELF,
    ANIM_RELEASE_LONG_OTHER,
    ANIM_RELEASE_SELF,
    ANIM_RELEASE_OTHER,
    ANIM_RELEASE_SHORT,
    ANIM_FLINCH,
    ANIM_KNEEL_FLINCH,
    ANIM_STAGGER,
    ANIM_KNOCKED_DOWN,  // falls down
    ANIM_LIE,
    ANIM_GET_UP,
    ANIM_SCRIPTED,
    ANIM_SCRIPTED_HELD,
    ANIM_DEAD,
    ANIM_DYING,
    ANIMATIONS,
    ANIM_NONE = ANIMATIONS,
};

constexpr u32 ANIM_IS_CASTING = 0x1;
constexpr u32 ANIM_IS_MOVING = 0x8;
constexpr u32 ANIM_IS_KNOCKED_DOWN = 0x10;
constexpr u32 ANIM_WEAPON_READY = 0x20;   // still set during the next attack: plays ANIM_ATTACK_AGAIN
constexpr u32 ANIM_BLOCKS_QUEUE = 0x400;  // the queue waits until the attack has landed

struct AvAnimationRow {
    u32 sequence;           // a base id; SEQ_NONE: given by the emote, skill or cinematic
    u32 alternateSequence;  // tried next
    u32 priority;           // animations of lower priority do not replace it
    u32 flags;              // the ANIM_... flags that it sets
    bool keepsWeaponReady;
    bool needsOwnClass;  // prefers fallback sequences to those of other weapon classes
    u32 playFlags;
};
const AvAnimationRow & AvAnimationGet(u32 animation);
const char16_t * AvAnimationGetName(u32 animation);  // for developers

// --- Weapon classes, which have their own sequences -------------------------------------------------

enum AvAnimClass : u32 {
    ANIM_CLASS_UNARMED,
    ANIM_CLASS_SHIELD,
    ANIM_CLASS_SWORD,
    ANIM_CLASS_HAMMER,
    ANIM_CLASS_BOW,
    ANIM_CLASS_THROWN,
    ANIM_CLASS_CARRIED,
    ANIM_CLASS_ROD,
    ANIM_CLASS_STAFF,
    ANIM_CLASS_DAGGERS,
    ANIM_CLASS_SCYTHE,
    ANIM_CLASS_SPEAR,
    ANIM_CLASSES,
};

// --- Sequences of a model file ----------------------------------------------------------------------

class CAvAnimData;

struct AvSequence {
    u32 id = 0;
    i32 index = -1;  // -1: none
};

// Returns null while the model is loading. hasIdleHabits: the character class has its own idle animations.
CAvAnimData * AvAnimDataGet(HModel model, bool hasIdleHabits);
void AvAnimDataRelease(CAvAnimData * data);
AvSequence AvAnimDataResolve(CAvAnimData * data, AvAnimClass animClass, u32 animation);
AvSequence AvAnimDataFindSkill(const CAvAnimData * data, AvAnimClass animClass, u32 baseId);
bool AvAnimDataHasAttachKey(const CAvAnimData * data, u32 key);
u32 AvAnimDataPickIdleHabit(const CAvAnimData * data);  // SEQ_NONE: none
void AvAnimDataShutdown();
