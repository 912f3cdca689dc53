// constupgrade.h - which things an upgrade can be put into. Client and servers go by the same rule.
#pragma once
#include "qv/const/constitem.h"
#include <algorithm>

constexpr u32 UPGRADE_TARGET_ARMOUR = 0;  // in place of a type: any piece of it

inline bool ConstUpgradeFits(u32 target, u32 type) {
    const u32 slot = ItemCliTypeGetEquipSlot(type);
    return target == UPGRADE_TARGET_ARMOUR ? slot >= EQUIP_CHEST && slot <= EQUIP_HANDS
                                           : target < ITEM_TYPES && target == type;
}

// Of what is made for matches, targets are also groups of types. type: ITEM_TYPES, all fit; UPGRADE_TARGET_ARMOUR, those for it.
inline bool ConstUpgradeFitsPvp(u32 target, u32 type) {
    constexpr struct {
        u8 items[7];
        u8 targets[3];  // besides the same
    } GROUPS[] = {
        {{2, 5, 15, 27, 32, 35, 36}, {37, 38, 40}},
        {{4, 7, 13, 16, 19}, {}},
        {{12, 24, 39}, {39, 40}},
        {{22, 26}, {37, 40, 41}},
    };
    constexpr u32 ARMOUR = 1;  // a target of 0 is any piece of it
    if (type == ITEM_TYPES || type == target) return true;
    for (u32 i = 0; i < ArrayLength(GROUPS); ++i)
        if (type && std::ranges::count(GROUPS[i].items, type))
            return target ? std::ranges::count(GROUPS[i].targets, target) != 0 : i == ARMOUR;
    return false;
}
