// chclilearn.h - learned skills and second professions: what a character may put on his bar.
#pragma once
#include "qv/state/gameevents.h"

u32 CharCliSkillGetInventoryCount(u32 skill);  // how many copies the character has learned
