/*
 * Binds GmMapWindowProc to the slot GM_SLOT_MAP of the game's windows.
 */
#include "qv/ui/game/map/mapwindow.h"
#include "qv/ui/game/view/gmwindows.h"

void MapBindWindows() { GmBind(GM_SLOT_MAP, GmMapWindowProc); }
