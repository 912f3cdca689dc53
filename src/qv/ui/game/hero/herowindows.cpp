#include "qv/ui/game/hero/gmcommander.h"
#include "qv/ui/game/hero/gmherowindows.h"
#include "qv/ui/game/view/gmwindows.h"

void HeroBindWindows() {
    GmBind(GM_SLOT_COMMANDER, GmAgentCommanderProc);
    GmBind(GM_SLOT_PET, GmPetCommanderProc);
    GmBind(GM_SLOT_STYLIST, GmStylistProc);
    GmBind(GM_SLOT_MERCENARIES, GmMercenariesProc);
    GmHooks & hooks = GmHooksGet();
    hooks.commanderAdd = GmHeroCommanderAddPartyHero;
    hooks.commanderRemove = GmHeroCommanderRemove;
    hooks.commanderSync = GmHeroCommanderSync;
}
