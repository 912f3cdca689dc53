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
constexpr u32 CHAR_MAX_LEVEL = 20;
constexpr u32 CHAR_FACTION_LEAN_NONE = 4;

// At which a level begins; they count from 1. Each takes longer than the one before. Behind the last one the steps go on,
// all as long: they bring no level, but a skill point each.
constexpr u32 CharLevelGetExperience(u32 level) {
    constexpr u32 STEP = 900, GROWTH = 450;
    const u32 before = level ? level - 1 : 0, growing = before < CHAR_MAX_LEVEL ? before : CHAR_MAX_LEVEL;
    return before * STEP + GROWTH * growing * (growing + 1) / 2 +
           GROWTH * CHAR_MAX_LEVEL * (before - growing);
}
constexpr u32 CharGetExperienceStep(u32 experience) {  // that a character with so much is in
    constexpr u32 ALIKE = CHAR_MAX_LEVEL + 1, FIRST = CharLevelGetExperience(ALIKE);
    if (experience >= FIRST)
        return ALIKE + (experience - FIRST) / (CharLevelGetExperience(ALIKE + 1) - FIRST);
    u32 step = 1;
    while (experience >= CharLevelGetExperience(step + 1)) ++step;
    return step;
}

u32 CharCliStatGet(CharStat stat);
void CharCliGetLevelRange(u32 experience, u32 * first,
                          u32 * term);  // of its step; term: 0xFFFFFFFF at the last one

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
