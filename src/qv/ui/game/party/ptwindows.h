// ptwindows.h - controls that the game view creates. Other party windows are in gmwindows.h.
#pragma once
#include "engine/frame/frame.h"

// The party window (gmwindows.h). Notifies with GmPartyWindowRequest and MissionChoice.
void PtFrameProc(const FrameMsg & msg);
void PtRedirectProc(const FrameMsg & msg);
void PtObservedPartiesProc(const FrameMsg & msg);
