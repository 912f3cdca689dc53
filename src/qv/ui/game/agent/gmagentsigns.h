// gmagentsigns.h - small signs of what has befallen an agent, in a row that ends at the right.
#pragma once
#include "engine/frame/frame.h"

void GmAgentSignsProc(const FrameMsg & msg);  // no createParam

struct GmAgentSignsSetAgent {  // 0: nobody
    static constexpr u32 ID = 70;
    u32 agent;
};
