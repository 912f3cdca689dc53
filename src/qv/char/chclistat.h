// chclistat.h - experience, level and factions of the player's character.
#pragma once
#include "qv/state/topictypes.h"

enum CharStat : u32 {
    CHAR_STAT_EXPERIENCE = 0,
    CHAR_STAT_FACTION_A = 1,    // points that can be spent
    CHAR_STAT_FACTION_A_TOTAL,  // all points ever earned
    CHAR_STAT_FACTION_B,
    CHAR_STAT_FACTION_B_TOTAL,
    CHAR_STAT_FACTION_D,
    CHAR_STAT_FACTION_D_TOTAL,
    CHAR_STAT_LEVEL = 9,
    CHAR_STAT_REWARD_POINTS = 11,
    CHAR_STAT_REWARD_POINTS_TOTAL,
    CHAR_STAT_SKILL_POINTS,
    CHAR_STAT_SKILL_POINTS_TOTAL,
    CHAR_STATS = 15,
};
constexpr u32 CHAR_FACTION_KINDS = 4;
constexpr u32 CHAR_MAX_LEVEL = 20;
constexpr u32 CHAR_FACTION_LEAN_NONE = 4;

// The experience at which a level begins. Levels count from 1, and each takes longer than the previous one. After the
// last level, the steps continue with a constant length; each brings a skill point instead of a level.
constexpr u32 CharLevelGetExperience(u32 level) {
    constexpr u32 BASE_STEP = 900, GROWTH = 450;
    const u32 steps = level ? level - 1 : 0, growingSteps = steps < CHAR_MAX_LEVEL ? steps : CHAR_MAX_LEVEL;
    return steps * BASE_STEP + GROWTH * growingSteps * (growingSteps + 1) / 2 +
           GROWTH * CHAR_MAX_LEVEL * (steps - growingSteps);
}
// The step to which this amount of experience belongs.
constexpr u32 CharGetExperienceStep(u32 experience) {
    constexpr u32 FIRST_CONSTANT = CHAR_MAX_LEVEL + 1, START = CharLevelGetExperience(FIRST_CONSTANT),
                  LENGTH = CharLevelGetExperience(FIRST_CONSTANT + 1) - START;
    if (experience >= START) return FIRST_CONSTANT + (experience - START) / LENGTH;
    u32 step = 1;
    while (experience >= CharLevelGetExperience(step + 1)) ++step;
    return step;
}

u32 CharCliStatGet(CharStat stat);
// The range of the step to which this amount belongs. endExperience: 0xFFFFFFFF for the last possible step.
void CharCliGetLevelRange(u32 experience, u32 * startExperience, u32 * endExperience);

u32 CharCliGetFactionLean();  // 0: faction A, 1: faction B, or CHAR_FACTION_LEAN_NONE
u32 CharCliGetFactionMaxA();
u32 CharCliGetFactionMaxB();
u32 CharCliGetFactionMaxC();
u32 CharCliGetFactionMaxD();

// --- events ---

struct StatChanged {
    u32 stat;
};
struct FactionMaxAChanged {};
struct FactionMaxBChanged {};
struct FactionMaxCChanged {};
struct FactionMaxDChanged {};
