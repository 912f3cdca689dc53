// gmskillentry.h - one skill of a skill list: an icon, or a row with its costs. For gmskilllist.cpp.
#pragma once
#include "qv/ui/game/skilllist/gmskilllist.h"

enum GmSkillView : u32 {  // stored as a preference
    GM_SKILL_VIEW_LARGE,
    GM_SKILL_VIEW_SMALL,
    GM_SKILL_VIEW_ROWS,
    GM_SKILL_VIEWS,
};
struct GmSkillListEntry {  // createParam
    GmSkillEntry entry;
    FrameId list;  // the GmSkillListProc frame
    u32 agent;
    GmSkillView view;
};
void GmSkillEntryProc(const FrameMsg & msg);

const char16_t * GmSkillEntryGetName(FrameId entry);  // empty until the text is decoded
GmSkillEntry GmSkillEntryGet(FrameId entry);

void GmSkillEntrySetAgent(FrameId entry, u32 agent);
void GmSkillEntrySetView(FrameId entry, GmSkillView view);
void GmSkillEntrySetSelected(FrameId entry, bool isSelected);

// Notifications from entries to their list.
void GmSkillListOnPressed(FrameId list, FrameId entry);
void GmSkillListOnNameDecoded(FrameId list, FrameId entry);  // sorts the entry by its name
