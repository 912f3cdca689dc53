// inventory.h - the parts of the inventory window: bags, and the equipment of the player's character and heroes.
#pragma once
#include "engine/controls/ctlnotify.h"

struct BagChosen {
    u32 bag;
};
struct BagHeldOver {  // an item is dragged over the bag for a while: open it
    u32 bag;
};
// The five bags, and the trash.
void InvBagsProc(const FrameMsg & msg);
void InvBagsSetOpen(FrameId bags, u32 bag);  // ITEM_BAGS: none

void InvEquipmentProc(const FrameMsg & msg);
void InvEquipmentSetAgent(FrameId equipment, u32 agent);

void InvDisplayProc(const FrameMsg & msg);  // visibility menu. createParam: const u32 *, a DisplayPiece
