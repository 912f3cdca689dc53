#include "qv/ui/game/attributes/attributes.h"
#include "qv/ui/game/view/gmwindows.h"

void AttributesBindWindows() { GmBind(GM_SLOT_ATTRIBUTES, AttributesProc); }
