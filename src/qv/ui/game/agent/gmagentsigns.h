// gmagentsigns.h - small signs of what has befallen an agent, in a row that ends at the right.
#pragma once
#include "engine/frame/frame.h"

void GmAgentSignsProc(const FrameMsg & msg);          // no createParam
void GmAgentSignsSetAgent(FrameId signs, u32 agent);  // 0: nobody
