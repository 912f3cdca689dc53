// gmscorebox.h - the scores of the mission that runs, at the upper edge of the screen.
#pragma once
#include "engine/frame/frame.h"

void GmScoreBoxProc(const FrameMsg & msg);  // no createParam
