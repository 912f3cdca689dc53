// files.h - icons of items without a model of their own. On the ground they appear as a pouch.
#pragma once
#include "host/types.h"

enum ItemIcon : u32 {
    ITEM_ICON_BACKPACK = 3104000,
    ITEM_ICON_BELT_POUCH,
    ITEM_ICON_BAG,
    ITEM_ICON_DYE,
    ITEM_ICON_POTION,
    ITEM_ICON_BREAD,
    ITEM_ICON_IRON,
    ITEM_ICON_CLOTH,
    ITEM_ICON_WOOD,
    ITEM_ICON_SALVAGE_KIT,
    ITEM_ICON_TOME,
    ITEM_ICON_HILT,
    ITEM_ICON_KEY,
    ITEM_ICON_RUNE,
    ITEM_ICON_FIRE_POT,
    ITEM_ICON_LINING,
    ITEM_ICON_STEEL,
    ITEM_ICON_GLASS,
    ITEM_ICON_CANDLE,
    ITEM_ICON_AMBER,
    ITEM_ICON_SCROLL,
    ITEM_ICON_BOTTLED_SHIP,
    ITEM_ICON_WHALE_TOOTH,
    ITEM_ICON_MUSIC_BOX,
    ITEM_ICON_TERM,
};
