// gmskillgroups.h - by what skills are grouped, and which groups the player has open: of himself and each hero, for each
// kind of list. It outlives the lists.
//
// The group of an attribute opens by itself when he puts the first point into it, and closes when the last one goes.
#pragma once
#include "qv/ui/game/skilllist/gmskilllist.h"

enum GmSkillSort : u32 {  // as the preference keeps it
    GM_SKILL_SORT_ATTRIBUTE,
    GM_SKILL_SORT_CHAPTER,
    GM_SKILL_SORT_COST,
    GM_SKILL_SORT_ELITE,
    GM_SKILL_SORT_PROFESSION,
    GM_SKILL_SORT_RECHARGE,
    GM_SKILL_SORT_TYPE,
    GM_SKILL_SORT_ACTIVATION,
    GM_SKILL_SORTS,
};
struct GmSkillGroup {
    u32 value;  // names it
    u32 order;  // among the others; alike ones stand by name
    const CodedChar * name = nullptr;
};
u32 GmSkillGetGroup(GmSkillSort sort, u32 skill);
GmSkillGroup GmSkillDescribeGroup(GmSkillSort sort, u32 skill, u32 agent);

bool GmSkillGroupIsOpen(u32 agent, GmSkillListKind kind, GmSkillSort sort, u32 group);
void GmSkillGroupSetOpen(u32 agent, GmSkillListKind kind, GmSkillSort sort, u32 group, bool isOpen);

void GmSkillGroupsProc(const FrameMsg & msg);  // a frame without a picture hears of points
void GmSkillGroupsClear();
