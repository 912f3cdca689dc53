// gmdeckarea.h - the skills of one character, in two views: the bar with its descriptions, or the bar and a list of
// all skills that may be put on it. The view is a preference, shared by all deck areas.
#pragma once
#include "engine/frame/frame.h"

void GmDeckAreaProc(const FrameMsg & msg);         // no createParam
void GmDeckAreaSetAgent(FrameId area, u32 agent);  // 0: none
