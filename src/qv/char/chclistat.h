// chclistat.h - experience, level, factions: numbers that grow with a character.
#pragma once
#include "qv/state/gameevents.h"

enum CharStat : u32 {
    CHAR_STAT_EXPERIENCE = 0,
    CHAR_STAT_LEVEL = 9,
    CHAR_STATS = 15,
};

u32  CharCliStatGet(CharStat stat);
void CharCliGetLevelRange(u32 experience, u32 * first, u32 * term);  // term: 0xFFFFFFFF at the last level
