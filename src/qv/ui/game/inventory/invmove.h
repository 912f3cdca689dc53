// invmove.h - equips, unequips and moves items after a drag or a click.
//
// The player's character and each hero have their own inventory.
#pragma once
#include "host/types.h"

constexpr u32 EQUIP_MASK_WEAPONS = 0x3;  // bit n: ItemEquipSlot n
constexpr u32 EQUIP_MASK_ALL = 0x1FF;

u32 GmItemInventoryGetAgent(u32 inventory);  // 0: belongs to another player
u32 GmItemAgentGetInventory(u32 agent);      // 0: neither the player's character nor one of their heroes

bool GmItemCanEquip(u32 item, u32 agent);      // heroes accept weapons only
bool GmItemEquipOnAgent(u32 item, u32 agent);  // false: no request was sent
bool GmItemUnequipToBag(u32 agent, u32 equipSlot, u32 bag, u32 slot);
void GmItemMoveToBag(u32 item, u32 quantity, u32 bag, u32 slot);  // unequips the item if necessary

bool GmDyeCanDye(u32 item);  // an item of the player's character that can be dyed
