// gmskillstat.h - one cost or time of a skill: a small sign, and its value. A tip says what it means.
//
//     for (const GmSkillStatType type : GM_SKILL_STATS_SHOWN)
//         if (GmSkillHasStat(skill, type)) {
//             const GmSkillStat stat = {skill, type};
//             FrameCreate(card, 0, CHILD_STAT + type, GmSkillStatProc, &stat);
//         }
#pragma once
#include "engine/frame/frame.h"

enum GmSkillStatType : u32 {
    GM_SKILL_STAT_NONE,
    GM_SKILL_STAT_ADRENALINE,
    GM_SKILL_STAT_FIVE,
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
    // from the right of a card to its left
    GM_SKILL_STAT_RECHARGE, GM_SKILL_STAT_ACTIVATION, GM_SKILL_STAT_ADRENALINE, GM_SKILL_STAT_ENERGY,
    GM_SKILL_STAT_STRAIN,   GM_SKILL_STAT_SACRIFICE,  GM_SKILL_STAT_UPKEEP,
};
bool GmSkillHasStat(u32 skill, GmSkillStatType type);

struct GmSkillStat {  // createParam
    u32 skill;
    GmSkillStatType type;
};
void GmSkillStatProc(const FrameMsg & msg);

// The stats that stand beside a skill's name, a child each from `first` on: what it costs, how long it takes, when it is
// there again, and what else it takes. Those of the previous skill go. 0: there is none.
constexpr u32 GM_SKILL_STAT_PLACES = 4;
void GmSkillStatsCreate(FrameId parent, u32 first, u32 skill);
