// gmagentstatusdots.h - small icons for an agent's conditions, in a row aligned to the right.
#pragma once
#include "engine/frame/frame.h"

void GmAgentStatusDotsProc(const FrameMsg & msg);         // no createParam
void GmAgentStatusDotsSetAgent(FrameId dots, u32 agent);  // 0: none
