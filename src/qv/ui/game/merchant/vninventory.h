// vninventory.h - a list to select one of the player's items: equipped ones, and those in bags that are shown.
//
// The parent decides for each item whether it is listed, and with which price (VnGoodsQuery).
#pragma once
#include "qv/ui/game/merchant/vnitem.h"

struct VnInventory {  // createParam
    const VnItemKind * kind;
    bool showsEquipment = false;
};
struct VnGoodsQuery {  // sent to the parent, which fills in `goods`
    u32 item;
    VnGoods goods;
};
void VnInventoryProc(const FrameMsg & msg);  // notifies with ListSelected (0: none) and ListActivated

void VnInventoryRefresh(FrameId inventory);  // call when prices or items have changed
