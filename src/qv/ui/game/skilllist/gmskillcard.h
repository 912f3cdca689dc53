// gmskillcard.h - the details of one skill: icon, costs, times and its effect for a character. The skill can be
// dragged from the card if the parent allows it (SkillDragQuery).
#pragma once
#include "qv/ui/game/skilllist/gmskilllist.h"

void GmSkillCardProc(const FrameMsg & msg);  // no createParam

void GmSkillCardSetAgent(FrameId card, u32 agent);
void GmSkillCardSetEntry(FrameId card, const GmSkillEntry & entry);

// Starts a drag of the skill from `source`, if the parent of `requester` allows it. Returns the drag image, or
// FRAME_NONE.
FrameId GmSkillStartDrag(FrameId requester, FrameId source, const GmSkillEntry & entry, u32 agent);
TextId GmSkillGetTagText(u32 flags);  // the tag beside the skill's name, such as "known"; may be TEXT_EMPTY
