// ptobserve.h - the parties of a match, for who watches it: a button for each team, and the members of the chosen one.
#pragma once
#include "qv/ui/game/view/gmwindows.h"

enum PtObserveNotify : u32 {
    PT_OBSERVE_NOTIFY_PARTY = FRAME_NOTIFY_EX,  // param1: the party that is shown now
    PT_OBSERVE_NOTIFY_ANOTHER,                  // param1: const GmPartyWindow *, he wants one more window
    PT_OBSERVE_NOTIFY_SIZE,
};
void PtObserveProc(const FrameMsg & msg);  // hears GmPartyObserve and PtGetListHeight
