// gmposse.h - a row of dolls to select the player's character or one of their heroes. All rows share the selection.
#pragma once
#include "engine/frame/frame.h"

struct AgentChosen {
    u32 agent;
};
void GmPosseProc(const FrameMsg & msg);  // no createParam
void GmPosseSetAgent(FrameId posse, u32 agent);
u32 GmPosseGetAgent(FrameId posse);  // 0: before the character has loaded
