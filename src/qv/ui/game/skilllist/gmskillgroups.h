// gmskillgroups.h - how skill lists group their skills, and which groups are open. That is remembered for each
// character, kind of list and sort order, beyond the lifetime of the lists.
//
// In the deck builder, the group of an attribute opens with the first point spent on it, and closes when the last one
// is removed.
#pragma once
#include "qv/ui/game/skilllist/gmskilllist.h"

enum GmSkillSort : u32 {  // stored as a preference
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
    u32 value;  // identifies the group within its sort order
    u32 order;  // position among the groups; equal ones are sorted by name
    const CodedChar * name = nullptr;
};
u32 GmSkillGetGroup(GmSkillSort sort, u32 skill);
GmSkillGroup GmSkillDescribeGroup(GmSkillSort sort, u32 skill, u32 agent);

bool GmSkillGroupIsOpen(u32 agent, GmSkillListKind kind, GmSkillSort sort, u32 group);
void GmSkillGroupSetOpen(u32 agent, GmSkillListKind kind, GmSkillSort sort, u32 group, bool isOpen);

// An invisible frame that opens and closes groups when attribute points change.
void GmSkillGroupsProc(const FrameMsg & msg);
void GmSkillGroupsClear();
