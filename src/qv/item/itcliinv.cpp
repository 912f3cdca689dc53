#include "qv/item/itcliinv.h"
#include "qv/state/topic.h"

const TopicMessages ITCLIINV_MESSAGES = {};

u32 ItemCliInventoryGetPlayer() { return 0; }
u32 ItemCliInventoryGetEquipped(u32, u32, bool * isShown) {
    *isShown = false;
    return 0;
}
u32  ItemCliGetInventoryId(u32) { return 0; }
u32  ItemCliGetEquippedSlot(u32) { return ITEM_EQUIP_SLOTS; }
bool ItemCliBagSlotHolds(u32) { return false; }
u32  ItemCliBagItemGetBag(u32, u32 * count) {
     *count = 0;
     return ITEM_BAGS;
}
