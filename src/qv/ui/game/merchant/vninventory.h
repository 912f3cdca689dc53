// vninventory.h - what the player wears and carries, in groups that he can hide, to choose one thing of.
//
// The parent says what is seen of each thing, and whether it is there at all.
#pragma once
#include "qv/ui/game/merchant/vnitem.h"

struct VnInventory {  // createParam
    const VnItemKind * kind;
    bool showsEquipment = false;
};
struct VnDescribe {  // it asks its window
    u32 item;
    VnGoods goods;
};
void VnInventoryProc(const FrameMsg & msg);  // tells ListSelected, with 0 for none, and ListActivated

void VnInventoryRefresh(FrameId inventory);  // asks for all anew: the parent knows when
