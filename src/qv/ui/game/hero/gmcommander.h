// gmcommander.h - the windows in which heroes and pets are commanded, and which of seven is whose.
//
// A hero keeps his window while he is in the party, also when others come and go. Its number is his place among the
// player's heroes. The slots lie in GmContext; the game view calls these as the party changes (gmwindows.h).
#pragma once
#include "qv/ui/game/view/gmcontext.h"

const GmCommander * GmHeroCommanderFind(u32 hero);  // null: he has none
const GmCommander * GmHeroCommanderGetBySlot(u32 slot);
void GmHeroCommanderAddPartyHero(u32 hero);
void GmHeroCommanderRemove(u32 hero);
void GmHeroCommanderSync();  // the party is another one

void GmAgentCommanderProc(const FrameMsg & msg);  // hears GmSetAgent
void GmPetCommanderProc(const FrameMsg & msg);    // createParam: const u32 *, the pet; hears GmPetIs
