// itcliinv.h - where items are: bags, what is worn, and gold.
#pragma once
#include "qv/state/gameevents.h"

constexpr u32 ITEM_BAGS = 21;        // slots for bags
constexpr u32 ITEM_EQUIP_SLOTS = 9;  // of a character

u32  ItemCliInventoryGetPlayer();  // 0: not there yet
u32  ItemCliInventoryGetEquipped(u32 inventory, u32 slot, bool * isShown);
u32  ItemCliGetInventoryId(u32 item);
u32  ItemCliGetEquippedSlot(u32 item);  // ITEM_EQUIP_SLOTS: it is not worn
bool ItemCliBagSlotHolds(u32 bag);
u32  ItemCliBagItemGetBag(
     u32 item, u32 * count);  // the bag that the item is, and how much is in it; ITEM_BAGS: it is none
