// chclistat.h - experience, level, factions: numbers that grow with a character.
#pragma once
#include "qv/state/topictypes.h"

enum CharStat : u32 {
    CHAR_STAT_EXPERIENCE = 0,
    CHAR_STAT_FACTION_A = 1,    // points to spend,
    CHAR_STAT_FACTION_A_TOTAL,  // and all that he ever had
    CHAR_STAT_FACTION_B,
    CHAR_STAT_FACTION_B_TOTAL,
    CHAR_STAT_FACTION_D,
    CHAR_STAT_FACTION_D_TOTAL,
    CHAR_STAT_LEVEL = 9,
    CHAR_STAT_FACTION_C = 11,
    CHAR_STAT_FACTION_C_TOTAL,
    CHAR_STAT_SKILL_POINTS,
    CHAR_STAT_SKILL_POINTS_TOTAL,
    CHAR_STATS = 15,
};
constexpr u32 CHAR_FACTION_KINDS = 4;
constexpr u32 CHAR_LEVELS = 20;
constexpr u32 CHAR_NO_LEAN = 4;

// At which a level begins; they count from 1. Each takes longer than the one before.
constexpr u32 CharLevelGetExperience(u32 level) {
    constexpr u32 STEP = 900, GROWTH = 450;
    const u32 before = level ? level - 1 : 0;
    return before * STEP + GROWTH * before * (before + 1) / 2;
}

u32 CharCliStatGet(CharStat stat);
void CharCliGetLevelRange(u32 experience, u32 * first, u32 * term);  // term: 0xFFFFFFFF at the last level

u32 CharCliGetFactionLean();  // 0 to A, 1 to B, or none
u32 CharCliGetFactionMaxA();
u32 CharCliGetFactionMaxB();
u32 CharCliGetFactionMaxC();
u32 CharCliGetFactionMaxD();

// --- Events

struct StatChanged {
    u32 stat;
};
struct FactionMaxAChanged {};
struct FactionMaxBChanged {};
struct FactionMaxCChanged {};
struct FactionMaxDChanged {};
