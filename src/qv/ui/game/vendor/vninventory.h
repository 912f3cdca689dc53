// vninventory.h - what the player wears and carries, in groups that he can hide, to choose one thing of.
//
// The parent says what is seen of each thing, and whether it is there at all.
#pragma once
#include "qv/ui/game/vendor/vnitem.h"

struct VnInventory {  // createParam
    const VnItemKind * kind;
    bool showsEquipment = false;
};
enum VnInventoryNotify : u32 {
    VN_INVENTORY_NOTIFY_ACT = FRAME_NOTIFY_EX,  // param1: the item; it was chosen already
    VN_INVENTORY_NOTIFY_CHOSEN,                 // param1: the item, or 0
    VN_INVENTORY_NOTIFY_DESCRIBE,               // param1: the item. Answer<VnGoods>
};
void VnInventoryProc(const FrameMsg & msg);

void VnInventoryRefresh(FrameId inventory);  // asks for all anew
