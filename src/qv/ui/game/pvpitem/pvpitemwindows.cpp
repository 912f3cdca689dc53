/*
 * Binds the window procedure for PvP equipment to its view slot.
 */
#include "qv/ui/game/pvpitem/pvpcreate.h"
#include "qv/ui/game/view/gmwindows.h"

void PvpItemBindWindows() { GmBind(GM_SLOT_PVP_ITEMS, PvpCreateProc); }
