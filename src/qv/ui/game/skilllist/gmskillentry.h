// gmskillentry.h - one skill of a list: a picture, or a row with all its costs. For gmskilllist.cpp, whose items they are.
#pragma once
#include "qv/ui/game/skilllist/gmskilllist.h"

enum GmSkillView : u32 {  // as the preference keeps it
    GM_SKILL_VIEW_LARGE,
    GM_SKILL_VIEW_SMALL,
    GM_SKILL_VIEW_ROWS,
    GM_SKILL_VIEWS,
};
struct GmSkillListEntry {  // createParam
    GmSkillEntry entry;
    FrameId list;  // the whole one
    u32 agent;
    GmSkillView view;
};
void GmSkillEntryProc(const FrameMsg & msg);

const char16_t * GmSkillEntryGetName(FrameId entry);  // empty while it is not there
GmSkillEntry GmSkillEntryGet(FrameId entry);

void GmSkillEntrySetAgent(FrameId entry, u32 agent);
void GmSkillEntrySetView(FrameId entry, GmSkillView view);
void GmSkillEntrySetSelected(FrameId entry, bool isSelected);

// What entries tell the list itself.
void GmSkillListPress(FrameId list, FrameId entry);
void GmSkillListResort(FrameId list, FrameId entry);  // its name is there: it may belong elsewhere
