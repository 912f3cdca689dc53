// gmskillslot.h - one slot of a skill bar. For gmskillbar.cpp.
#pragma once
#include "engine/frame/frame.h"

struct GmSkillTipPlacement {  // chosen so that tips open away from the screen's edge
    FrameTipAnchor slotAnchor;
    FrameTipAnchor tipAnchor;
    Coord2f offset;
};

// createParam: const u32 *, the slot index. Styles: those of the bar
void GmSkillSlotProc(const FrameMsg & msg);

void GmSkillSlotSetAgent(FrameId slot, u32 agent);
void GmSkillSlotSetTipPlacement(FrameId slot, const GmSkillTipPlacement & placement);
