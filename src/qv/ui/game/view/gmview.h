// gmview.h - the world with the player in it, and the windows over it.
#pragma once
#include "engine/frame/frame.h"

void GmViewProc(const FrameMsg & msg);  // createParam: const u32 *, the flags of MapLoad

// What windows keep from one map to the next, as long as one account plays.
void GmContextCreate();
void GmContextDestroy();
void GmContextReset();
