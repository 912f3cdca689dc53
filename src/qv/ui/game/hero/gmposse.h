// gmposse.h - a row of small figures: the player's character and his heroes. One of them is chosen, in all such rows alike.
#pragma once
#include "engine/frame/frame.h"

struct AgentChosen {
    u32 agent;
};
void GmPosseProc(const FrameMsg & msg);  // no createParam

struct GmPosseGetAgent {  // 0: nobody is there yet
    static constexpr u32 ID = 70;
    u32 agent = 0;
};
struct GmPosseSetAgent {
    static constexpr u32 ID = 71;
    u32 agent;
};
