// itcliset.h - weapon sets: four pairs of what a character holds.
#pragma once
#include "qv/state/topictypes.h"

constexpr u32 ITEM_WEAPON_SETS = 4;

struct WeaponSet {
    u32 mainHand = 0;  // items; 0: none
    u32 offHand = 0;   // 0 beside what takes both hands
};
WeaponSet ItemCliGetWeaponSet(u32 set);
u32 ItemCliGetActiveWeaponSet();
u32 ItemCliGetEquipSetMask(u32 item);  // a bit for each set that it belongs to
// He uses it, or will hardly find another one: he is asked before it is sold or taken apart.
bool ItemCliNeedsConfirmation(u32 item);

bool CharCliSetWeaponSet(u32 set);  // WeaponSetActivated, or WeaponSetRefused

// --- Events

struct WeaponSetActivated {
    u32 inventory, set;
};
struct WeaponSetRefused {
    u32 inventory, set;
};
struct WeaponSetChanged {
    u32 inventory, set;
};
