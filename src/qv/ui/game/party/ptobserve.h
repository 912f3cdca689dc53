// ptobserve.h - content of the party window in observer mode: a button per team, and the members of the selected one.
#pragma once
#include "qv/ui/game/view/gmwindows.h"

struct PtPartyShown {
    u32 party;
};
// Notifies with PtPartyShown, PtSizeChanged, and GmPartyWindowRequest. Answers PtListHeightQuery.
void PtObserveProc(const FrameMsg & msg);
void PtObserveShow(FrameId observe, u32 party);
