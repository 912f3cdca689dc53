// gmskillcard.h - all about one skill: its icon, costs and times, and what it does for a character. It can be dragged from
// here, if the parent says so (SkillDragQuery).
#pragma once
#include "qv/ui/game/skilllist/gmskilllist.h"

void GmSkillCardProc(const FrameMsg & msg);  // no createParam

void GmSkillCardSetAgent(FrameId card, u32 agent);
void GmSkillCardSetEntry(FrameId card, const GmSkillEntry & entry);

// Starts to drag the skill out of `source`, if the parent of `asked` allows it. Returns the drag image, else FRAME_NONE.
FrameId GmSkillDrag(FrameId asked, FrameId source, const GmSkillEntry & entry, u32 agent);
TextId GmSkillGetTag(u32 flags);  // what is written beside its name; TEXT_EMPTY: nothing
