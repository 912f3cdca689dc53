// avanimation.h - what characters do, and which sequence of a model shows it.
//
// A character plays one animation at a time: a role, as standing, running or dying. Which of a model's sequences plays
// it depends on what the character holds; where a model lacks one, another stands in. What was found out for a model's
// file is kept, and shared by all who look like that.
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
    ANIM_WALK,  // from here on movements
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
    ANIM_STOOP,
    ANIM_RISE,
    ANIM_READY,  // the arm is raised, or the skill is thought of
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
    ANIM_FALL,  // knocked down
    ANIM_LIE,
    ANIM_GET_UP,
    ANIM_SCRIPTED,
    ANIM_SCRIPTED_HELD,
    ANIM_DEAD,
    ANIM_DYING,
    ANIMATIONS,  // as a value: none
};

constexpr u32 ANIM_CASTS = 0x1;
constexpr u32 ANIM_MOVES = 0x8;
constexpr u32 ANIM_FALLS = 0x10;
constexpr u32 ANIM_IS_READY = 0x20;  // the weapon: the next blow needs no swing
constexpr u32 ANIM_WAITS = 0x400;    // nothing else begins before the blow has landed

struct AvAnimationRow {
    u32 sequence;  // a base id, or SEQ_NONE: it is chosen otherwise
    u32 other;     // when there is none of those
    u32 priority;  // what is less does not replace it
    u32 sets;      // ANIM_...
    bool keepsReady;
    bool isOfOwnClass;  // no other weapon's will do, while a model has any
    u32 playFlags;
};
const AvAnimationRow & AvAnimationGet(u32 animation);
const char16_t * AvAnimationGetName(u32 animation);  // for developers

// --- What one holds, as far as movements are concerned ----------------------------------------------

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

// --- Of a model's file ------------------------------------------------------------------------------

class CAvAnimData;

struct AvSequence {
    u32 id = 0;
    i32 index = -1;  // -1: there is none
};

// Null while the model is missing. hasIdles: its kind has idle habits of its own.
CAvAnimData * AvAnimDataGet(HModel model, bool hasIdles);
void AvAnimDataRelease(CAvAnimData * data);
AvSequence AvAnimDataResolve(CAvAnimData * data, AvAnimClass animClass, u32 animation);
AvSequence AvAnimDataFindSkill(const CAvAnimData * data, AvAnimClass animClass, u32 base);
bool AvAnimDataHasAttachKey(const CAvAnimData * data, u32 key);
u32 AvAnimDataRandomIdle(const CAvAnimData * data);  // SEQ_NONE: none
void AvAnimDataShutdown();
