// ptwindows.h - what the game view makes of this folder besides its windows.
#pragma once
#include "engine/frame/frame.h"

// The party's window (gmwindows.h); tells GmPartyWindowRequest and MissionChoice.
void PtFrameProc(const FrameMsg & msg);
void PtRedirectProc(const FrameMsg & msg);
void PtObservedPartiesProc(const FrameMsg & msg);
