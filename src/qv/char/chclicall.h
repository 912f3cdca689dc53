// chclicall.h - calls, which announce something to the team: "I am attacking ...".
#pragma once
#include "qv/state/topictypes.h"

enum CharCall : u32 {
    CHAR_CALL_DEAD = 0,
    CHAR_CALL_ENERGY = 1,
    CHAR_CALL_LEVEL = 2,
    CHAR_CALL_FOLLOW = 3,
    CHAR_CALL_MISSION = 4,
    CHAR_CALL_HEALTH = 5,
    CHAR_CALL_COUNTER = 6,
    CHAR_CALL_MORALE = 7,
    CHAR_CALL_EFFECT = 8,
    CHAR_CALL_SKILL = 9,
    CHAR_CALL_TARGET = 10,
};

// The player makes these calls by clicking while a modifier key is held.
bool CharCliCallTarget(CharCall call, u32 agent);
bool CharCliCallUpkeep(u32 agent, u32 buff);   // an effect that the agent maintains
bool CharCliCallEffect(u32 agent, u32 skill);  // an effect on the agent
bool CharCliCallSkill(u32 agent, u32 skill);   // a skill in use
bool CharCliCallWeaponSet(u32 agent, u32 mainHand, u32 offHand);
