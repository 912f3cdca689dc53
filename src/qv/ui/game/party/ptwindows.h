// ptwindows.h - the windows of parties, as the game view opens them (gmwindows.h).
#pragma once
#include "engine/frame/frame.h"

void PtFrameProc(const FrameMsg & msg);            // GM_SLOT_PARTY
void PtMinionsProc(const FrameMsg & msg);          // GM_SLOT_MINIONS
void PtRedirectProc(const FrameMsg & msg);         // GM_SLOT_REDIRECT
void PtObservedPartiesProc(const FrameMsg & msg);  // GM_SLOT_OBSERVED_PARTIES
