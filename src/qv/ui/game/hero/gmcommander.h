// gmcommander.h - assigns the seven hero command windows to heroes.
//
// A hero keeps the same window while in the party, even if other heroes join or leave. The number in its title is the
// hero's position among the player's heroes. The assignment is stored in GmContext. The game view updates it after
// changes of the party.
#pragma once
#include "qv/ui/game/view/gmcontext.h"

const GmCommander * GmHeroCommanderFind(u32 hero);  // null if the hero has no window
const GmCommander * GmHeroCommanderGetBySlot(u32 slot);
void GmHeroCommanderAddPartyHero(u32 hero);
void GmHeroCommanderRemove(u32 hero);
void GmHeroCommanderSync();  // after a change of party
