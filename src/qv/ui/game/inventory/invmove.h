// invmove.h - what becomes of an item that is dragged or clicked: it is put on, taken off, or moved.
//
// The player's character and his heroes have an inventory each.
#pragma once
#include "host/types.h"

constexpr u32 EQUIP_MASK_WEAPONS = 0x3;  // a bit for each slot of ItemEquipSlot
constexpr u32 EQUIP_MASK_ALL = 0x1FF;

u32 GmItemInventoryGetAgent(u32 inventory);  // 0: somebody else's
u32 GmItemAgentGetInventory(u32 agent);      // the player's own, or his hero's; 0: neither

bool GmItemCanEquip(u32 item, u32 agent);      // heroes choose their armour themselves
bool GmItemEquipOnAgent(u32 item, u32 agent);  // false: nothing was asked for
bool GmItemUnequipToBag(u32 agent, u32 equipSlot, u32 bag, u32 place);
void GmItemMoveToBag(u32 item, u32 quantity, u32 bag, u32 place);  // takes it off first where it is worn

bool GmDyeCanDye(u32 item);  // something of the character himself that takes colours
