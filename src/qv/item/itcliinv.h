// itcliinv.h - inventories: bags, equipped items, and gold.
//
// An inventory has 21 slots for bags; each bag has slots for items. Functions without an inventory parameter use the
// player's own. Requests return whether they were sent; the state changes when the server answers.
#pragma once
#include "qv/item/itcli.h"
#include "qv/state/topictypes.h"
#include <span>
#include <vector>

enum ItemBagSlot : u32 {
    BAG_BACKPACK,
    BAG_BELT_POUCH,
    BAG_1,
    BAG_2,
    BAG_EQUIPMENT,  // only for items that can be equipped
    BAG_MATERIALS,  // this and the following bags are not represented by items
    BAG_AUXILIARY,  // new items that the player has not accepted yet
    BAG_STORAGE,    // 14 pages, shared by all characters of the account
    ITEM_BAGS = 21,
};
constexpr u32 ITEM_ANY_SLOT = 255;

u32 ItemCliInventoryGetPlayer();  // 0: not received yet
u32 ItemCliInventoryGetEquipped(u32 inventory, u32 slot, bool * isActive);
u32 ItemCliGetInventoryId(u32 item);
u32 ItemCliGetEquippedSlot(u32 item);  // ITEM_EQUIP_SLOTS: not equipped
bool ItemCliIsInBag(u32 item);
u32 ItemCliGetGold();

// Lists the items in the carried bags, in order.
std::vector<u32> ItemCliInventoryListItems(u32 inventory, u32 maxCount);
u32 ItemCliFindNextItemOfDef(u32 def, u32 previousItem);  // start with 0; returns 0 at the end

// --- the player's bags, by bag slot ---
std::span<const u32> ItemCliGetBagItems(u32 bag);  // one per slot, 0: empty; valid until the next event
u32 ItemCliGetBagItemCount(u32 bag);
u32 ItemCliGetBagSize(u32 bag);
u32 ItemCliGetBagId(u32 bag);  // 0: no bag
u32 ItemCliGetBagContainer(u32 bag);
bool ItemCliBagSlotHolds(u32 bag);
inline bool ItemCliBagSlotIsCarried(u32 bag) { return bag <= BAG_EQUIPMENT; }
// Returns the slot of the bag that this item represents, and how many items the bag contains; ITEM_BAGS if there is
// none.
u32 ItemCliBagItemGetBag(u32 item, u32 * count);

// --- requests ---
bool ItemCliMoveItem(u32 item, u32 page, u32 bag, u32 slot);  // removes a page from a book
bool ItemCliMoveToBag(u32 item, u32 bag, u32 slot);
bool ItemCliSplitToBag(u32 item, u32 quantity, u32 bag, u32 slot);
bool ItemCliMoveBag(u32 from, u32 to);
bool ItemCliMoveBagItem(u32 item, u32 bag, u32 slot);
bool ItemCliEquipBag(u32 item, u32 slot);  // ITEM_ANY_SLOT: any
bool ItemCliAcceptAuxItems();
bool ItemCliDestroyItem(u32 item);
bool ItemCliApplyItem(u32 item, u32 target);
bool ItemCliUseItem(u32 item);
bool CharCliEquipItem(u32 item);
bool CharCliUnequipItem(u32 equipSlot, u32 bag, u32 slot);
bool CharCliHeroEquipItem(u32 agent, u32 item);
bool CharCliHeroUnequipItem(u32 agent, u32 equipSlot, u32 bag, u32 slot);

void ItemCliRemoveFromSlot(u32 item);  // before an item is destroyed

// --- events. bag: a bag slot ---

struct BagPlaced {
    u32 inventory, bag, item;
};
struct BagReplaced {
    u32 inventory, bag;
};
struct BagsSwapped {
    u32 inventory, bag, otherBag;
};
struct BagRemoved {
    u32 inventory, bag;
};
struct BagResized {
    u32 inventory, bag, size;
};
struct BagsChanged {
    u32 inventory;
};
struct GoldChanged {
    u32 inventory, gold;
};
struct ItemPlaced {
    u32 inventory, item, bag, slot;
};
struct ItemEquipped {
    u32 inventory, item, slot;
    bool isActive;
};
struct ItemRemoved {
    u32 inventory, item, bag, slot;
};
struct ItemUnequipped {
    u32 inventory, item, slot;
};
