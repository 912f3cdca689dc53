// gmskillstat.h - one cost or time of a skill: an icon and the value, with a tip that explains it.
//
//     for (const GmSkillStatType type : GM_SKILL_STATS_SHOWN)
//         if (GmSkillHasStat(skill, type)) {
//             const GmSkillStat stat = {skill, type};
//             FrameCreate(card, FRAME_STYLE_NONE, CHILD_STAT + type, GmSkillStatProc, &stat);
//         }
#pragma once
#include "engine/frame/frame.h"

enum GmSkillStatType : u32 {
    GM_SKILL_STAT_NONE,
    GM_SKILL_STAT_ADRENALINE,
    GM_SKILL_STAT_FIXED_FIVE,
    GM_SKILL_STAT_ENERGY,
    GM_SKILL_STAT_SACRIFICE,
    GM_SKILL_STAT_ACTIVATION,
    GM_SKILL_STAT_RECHARGE,
    GM_SKILL_STAT_UPKEEP,
    GM_SKILL_STAT_NONE_2,
    GM_SKILL_STAT_STRAIN,
    GM_SKILL_STATS,
};
constexpr GmSkillStatType GM_SKILL_STATS_SHOWN[] = {
    // in the order from right to left
    GM_SKILL_STAT_RECHARGE, GM_SKILL_STAT_ACTIVATION, GM_SKILL_STAT_ADRENALINE, GM_SKILL_STAT_ENERGY,
    GM_SKILL_STAT_STRAIN,   GM_SKILL_STAT_SACRIFICE,  GM_SKILL_STAT_UPKEEP,
};
bool GmSkillHasStat(u32 skill, GmSkillStatType type);

struct GmSkillStat {  // createParam
    u32 skill;
    GmSkillStatType type;
};
void GmSkillStatProc(const FrameMsg & msg);

// Creates the stats beside a skill's name, with child codes from firstChild on: cost, activation, recharge, and one
// other cost. Replaces those of the previous skill. skill 0: removes them.
constexpr u32 GM_SKILL_STAT_SLOTS = 4;
void GmSkillStatsCreate(FrameId parent, u32 firstChild, u32 skill);
