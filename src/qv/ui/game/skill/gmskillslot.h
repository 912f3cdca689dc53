// gmskillslot.h - one place of a skill bar. For gmskillbar.cpp.
#pragma once
#include "engine/frame/frame.h"

struct GmSkillTips {  // so that they open away from the screen's edge
    FrameTipAnchor owner;
    FrameTipAnchor tip;
    Coord2f offset;
};

void GmSkillSlotProc(const FrameMsg & msg);  // createParam: const u32 *, the slot. Styles: those of the bar

void GmSkillSlotSetAgent(FrameId slot, u32 agent);
void GmSkillSlotSetTips(FrameId slot, const GmSkillTips & tips);
