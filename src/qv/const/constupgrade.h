// constupgrade.h - which things an upgrade can be put into. Client and servers go by the same rule.
#pragma once
#include "qv/const/constitem.h"

constexpr u32 UPGRADE_FOR_ARMOUR = 0;  // in place of a type: any piece of it

inline bool ConstUpgradeFits(u32 target, u32 type) {
    const u32 slot = ItemCliTypeGetEquipSlot(type);
    return target == UPGRADE_FOR_ARMOUR ? slot >= EQUIP_CHEST && slot <= EQUIP_HANDS
                                        : target < ITEM_TYPES && target == type;
}
