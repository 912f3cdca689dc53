// inventory.h - the parts of the inventory: what the player carries, and what he and his heroes wear.
#pragma once
#include "engine/controls/ctlnotify.h"

struct BagChosen {
    u32 bag;  // its slot
};
struct BagHeldOver {  // something that is dragged: show what is in the bag
    u32 bag;
};
// The five bags that the player carries, and where he throws things away.
void InvBagsProc(const FrameMsg & msg);
void InvBagsSetOpen(FrameId bags, u32 bag);  // ITEM_BAGS: none

void InvEquipmentProc(const FrameMsg & msg);
void InvEquipmentSetAgent(FrameId equipment, u32 agent);

void InvDisplayProc(const FrameMsg & msg);  // where a piece is seen. createParam: const u32 *, a DisplayPiece
