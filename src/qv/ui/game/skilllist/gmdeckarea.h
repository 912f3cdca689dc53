// gmdeckarea.h - the skills of one character, in either of two views: his bar in words, or the bar above all skills that he
// may put on it. The player switches between them for all such windows at once.
#pragma once
#include "engine/frame/frame.h"

void GmDeckAreaProc(const FrameMsg & msg);         // no createParam
void GmDeckAreaSetAgent(FrameId area, u32 agent);  // 0: nobody
