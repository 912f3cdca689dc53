// gmposse.h - a row of small figures: the player's character and his heroes. One of them is chosen, in all such rows alike.
#pragma once
#include "engine/frame/frame.h"

struct AgentChosen {
    u32 agent;
};
void GmPosseProc(const FrameMsg & msg);  // no createParam
void GmPosseSetAgent(FrameId posse, u32 agent);
u32 GmPosseGetAgent(FrameId posse);  // 0: nobody is there yet
