#include "qv/ui/game/partysearch/pssearch.h"
#include "qv/ui/game/view/gmwindows.h"

void PartySearchBindWindows() {
    GmBind(GM_SLOT_PARTY_SEARCH, PsSearchProc);
    GmBind(GM_SLOT_BATTLE, PsBattleGuideProc);
}
