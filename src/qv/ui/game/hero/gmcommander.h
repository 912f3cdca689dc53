// gmcommander.h - which of the seven windows in which heroes are commanded is whose.
//
// A hero keeps his window while he is in the party, also when others come and go. Its number is his place among the
// player's heroes. The slots lie in GmContext; the game view calls these as the party changes.
#pragma once
#include "qv/ui/game/view/gmcontext.h"

const GmCommander * GmHeroCommanderFind(u32 hero);  // null: he has none
const GmCommander * GmHeroCommanderGetBySlot(u32 slot);
void GmHeroCommanderAddPartyHero(u32 hero);
void GmHeroCommanderRemove(u32 hero);
void GmHeroCommanderSync();  // the party is another one
