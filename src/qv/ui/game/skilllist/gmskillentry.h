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
    bool isSelectable;
};
void GmSkillEntryProc(const FrameMsg & msg);

const char16_t * GmSkillEntryGetName(FrameId entry);  // empty while it is not there
const GmSkillEntry & GmSkillEntryGet(FrameId entry);

struct GmSkillEntrySetAgent {
    static constexpr u32 ID = 72;
    u32 agent;
};
struct GmSkillEntrySetView {
    static constexpr u32 ID = 73;
    GmSkillView view;
};
struct GmSkillEntrySetSelected {
    static constexpr u32 ID = 74;
    bool isSelected;
};

// What entries tell the list itself.
struct GmSkillListPressed {
    static constexpr u32 ID = 0x100;
    FrameId entry;
};
struct GmSkillListNamed {  // its name is there: it may belong elsewhere among the others
    static constexpr u32 ID = 0x101;
    FrameId entry;
};
