// ptwindows.h - what the game view makes of this folder besides its windows.
#pragma once
#include "engine/frame/frame.h"
#include <cmath>

// The party's window (gmwindows.h); tells GmPartyWindow and MissionChoice.
void PtFrameProc(const FrameMsg & msg);
struct PtRoomAsk {  // it comes by itself, and grows: how high may it be?
    f32 most = INFINITY;
};
void PtRedirectProc(const FrameMsg & msg);
void PtObservedPartiesProc(const FrameMsg & msg);
