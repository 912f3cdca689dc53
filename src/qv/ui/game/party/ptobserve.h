// ptobserve.h - the parties of a match, for who watches it: a button for each team, and the members of the chosen one.
#pragma once
#include "qv/ui/game/view/gmwindows.h"

struct PtPartyShown {
    u32 party;
};
// Hears PtGetListHeight. Tells PtPartyShown, PtSizeChanged, and GmPartyWindowRequest when he wants one more.
void PtObserveProc(const FrameMsg & msg);
void PtObserveShow(FrameId observe, u32 party);
