// chcliskill.h - skill bars: eight slots of the player, his heroes, and whomever he watches.
#pragma once
#include "qv/state/gameevents.h"

constexpr u32 SKILL_SLOTS = 8;

// A skill may be there several times: copy tells which. 0: the slot is empty.
void CharCliSkillGetHotKey(u32 agent, u32 slot, u32 * skill, u32 * copy);
bool CharCliSkillUseHotKey(u32 agent, u32 slot, u32 target, bool calls);
