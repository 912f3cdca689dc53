// itcliinv.h - where items are: bags, what is worn, and gold.
//
// A bag lies in one of 21 slots, and has places. Where no inventory is named, the player's own is meant. A request says
// whether it was sent; what lies where changes when the server answers.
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
    BAG_EQUIPMENT,  // holds what can be worn
    BAG_MATERIALS,  // from here on they are no items themselves
    BAG_AUXILIARY,  // what waits for the player
    BAG_STORAGE,    // 14 pages, which all characters share
    ITEM_BAGS = 21,
};
constexpr u32 ITEM_ANY_SLOT = 255;

u32 ItemCliInventoryGetPlayer();  // 0: not there yet
u32 ItemCliInventoryGetEquipped(u32 inventory, u32 slot, bool * isShown);
u32 ItemCliGetInventoryId(u32 item);
u32 ItemCliGetEquippedSlot(u32 item);  // ITEM_EQUIP_SLOTS: it is not worn
bool ItemCliIsInBag(u32 item);
u32 ItemCliGetGold();

// Of what is carried, in the order of bags and places.
std::vector<u32> ItemCliInventoryListItems(u32 inventory, u32 most);
u32 ItemCliFindNextItemOfDef(u32 def, u32 previous);  // 0: the first, and none

// Bags of the player, by their slots.
std::span<const u32> ItemCliGetBagItems(u32 bag);  // one a place, 0: empty; good until the next event
u32 ItemCliGetBagItemCount(u32 bag);
u32 ItemCliGetBagSize(u32 bag);
u32 ItemCliGetBagId(u32 bag);  // 0: there is none
u32 ItemCliGetBagContainer(u32 bag);
bool ItemCliBagSlotHolds(u32 bag);
inline bool ItemCliBagSlotIsCarried(u32 bag) { return bag <= BAG_EQUIPMENT; }
// The slot of the bag that the item is, and how much is in it; ITEM_BAGS: it is none, or lies in no slot.
u32 ItemCliBagItemGetBag(u32 item, u32 * count);

// --- requests
bool ItemCliMoveItem(u32 item, u32 page, u32 bag, u32 place);  // out of a book
bool ItemCliMoveToBag(u32 item, u32 bag, u32 place);
bool ItemCliSplitToBag(u32 item, u32 quantity, u32 bag, u32 place);
bool ItemCliMoveBag(u32 from, u32 to);
bool ItemCliMoveBagItem(u32 item, u32 bag, u32 place);
bool ItemCliEquipBag(u32 item, u32 slot);  // ITEM_ANY_SLOT: any
bool ItemCliAcceptAuxItems();
bool ItemCliDestroyItem(u32 item);
bool ItemCliApplyItem(u32 item, u32 target);
bool ItemCliUseItem(u32 item);
bool CharCliEquipItem(u32 item);
bool CharCliUnequipItem(u32 slot, u32 bag, u32 place);
bool CharCliHeroEquipItem(u32 agent, u32 item);
bool CharCliHeroUnequipItem(u32 agent, u32 slot, u32 bag, u32 place);

void ItemCliForgetPlace(u32 item);  // of itcli.cpp: it is about to go

// --- Events

struct BagPlaced {  // bag: a slot for bags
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
    bool isWorn;
};
struct ItemRemoved {
    u32 inventory, item, bag, slot;
};
struct ItemUnequipped {
    u32 inventory, item, slot;
};
