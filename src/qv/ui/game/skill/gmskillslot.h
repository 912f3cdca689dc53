// gmskillslot.h - one place of a skill bar. For gmskillbar.cpp.
#pragma once
#include "engine/frame/frame.h"

struct GmSkillTips {  // so that they open away from the screen's edge
    FrameTipAnchor owner;
    FrameTipAnchor tip;
    Coord2f offset;
};

void GmSkillSlotProc(const FrameMsg & msg);  // createParam: const u32 *, the slot. Styles: those of the bar

struct GmSkillSlotSetAgent {
    static constexpr u32 ID = 70;
    u32 agent;
};
struct GmSkillSlotSetTips {
    static constexpr u32 ID = 71;
    GmSkillTips tips;
};
