// constupgrade.h - rules for which items an upgrade fits. Used by client and servers.
#pragma once
#include "qv/const/constitem.h"
#include <algorithm>

constexpr u32 UPGRADE_TARGET_ARMOUR = 0;  // instead of an item type: all pieces of armour

inline bool ConstUpgradeFits(u32 target, u32 itemType) {
    const u32 slot = ItemCliTypeGetEquipSlot(itemType);
    return target == UPGRADE_TARGET_ARMOUR ? slot >= EQUIP_CHEST && slot <= EQUIP_HANDS
                                           : target < ITEM_TYPES && target == itemType;
}

// PvP upgrades can also target groups of item types. itemType ITEM_TYPES: any upgrade fits; UPGRADE_TARGET_ARMOUR:
// upgrades for armour.
inline bool ConstUpgradeFitsPvp(u32 target, u32 itemType) {
    constexpr struct {
        u8 itemTypes[7];
        u8 targets[3];  // in addition to the item's own type
    } GROUPS[] = {
        {{ITEM_TYPE_AXE, ITEM_TYPE_BOW, ITEM_TYPE_HAMMER, ITEM_TYPE_SWORD, ITEM_TYPE_DAGGERS,
          ITEM_TYPE_SCYTHE, ITEM_TYPE_SPEAR},
         {37, 38, 40}},
        {{ITEM_TYPE_BOOTS, ITEM_TYPE_CHEST, ITEM_TYPE_GLOVES, ITEM_TYPE_HELM, ITEM_TYPE_LEGS}, {}},
        {{ITEM_TYPE_FOCUS, ITEM_TYPE_SHIELD, 39}, {39, 40}},
        {{ITEM_TYPE_WAND, ITEM_TYPE_STAFF}, {37, 40, 41}},
    };
    constexpr u32 ARMOUR = 1;  // index of the group that target 0 belongs to
    if (itemType == ITEM_TYPES || itemType == target) return true;
    for (u32 i = 0; i < ArrayLength(GROUPS); ++i)
        if (itemType && std::ranges::count(GROUPS[i].itemTypes, itemType))
            return target ? std::ranges::count(GROUPS[i].targets, target) != 0 : i == ARMOUR;
    return false;
}
