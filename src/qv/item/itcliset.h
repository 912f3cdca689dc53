// itcliset.h - weapon sets: four pairs of items for main hand and off hand.
#pragma once
#include "qv/state/topictypes.h"

constexpr u32 ITEM_WEAPON_SETS = 4;

struct WeaponSet {
    u32 mainHand = 0;  // 0: none
    u32 offHand = 0;   // 0 beside a two-handed weapon
};
WeaponSet ItemCliGetWeaponSet(u32 set);
u32 ItemCliGetActiveWeaponSet();
u32 ItemCliGetEquipSetMask(u32 item);  // one bit per weapon set that contains the item
// True for items in use and for items that are hard to replace: the player has to confirm before they are sold or
// salvaged.
bool ItemCliNeedsConfirmation(u32 item);

bool CharCliSetWeaponSet(u32 set);  // answered by WeaponSetActivated or WeaponSetRefused

// --- events ---

struct WeaponSetActivated {
    u32 inventory, set;
};
struct WeaponSetRefused {
    u32 inventory, set;
};
struct WeaponSetChanged {
    u32 inventory, set;
};
