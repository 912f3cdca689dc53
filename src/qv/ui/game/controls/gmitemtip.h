// gmitemtip.h - what is said of an item when the pointer rests on it. It follows the item while it is read.
#pragma once
#include "qv/ui/game/controls/gmitemimage.h"

void GmItemTipSet(FrameId owner, const GmItemImageSetItem & item);  // without an item: no tip
