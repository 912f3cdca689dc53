#include "qv/ui/game/party/ptwindows.h"
#include "qv/ui/game/view/gmwindows.h"

void PartyBindWindows() {
    GmBind(GM_SLOT_PARTY, PtFrameProc);
    GmBind(GM_SLOT_MINIONS, PtMinionsProc);
    GmBind(GM_SLOT_REDIRECT, PtRedirectProc);
    GmBind(GM_SLOT_OBSERVED_PARTIES, PtObservedPartiesProc);
}
