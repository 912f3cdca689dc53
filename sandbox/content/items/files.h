// files.h - the pictures of items that have no model of their own: on the ground they lie in a pouch.
#pragma once
#include "host/types.h"

enum ItemPicture : u32 {
    ITEM_PICTURE_BACKPACK = 3104000,
    ITEM_PICTURE_BELT_POUCH,
    ITEM_PICTURE_BAG,
    ITEM_PICTURE_DYE,
    ITEM_PICTURE_POTION,
    ITEM_PICTURE_BREAD,
    ITEM_PICTURE_IRON,
    ITEM_PICTURE_CLOTH,
    ITEM_PICTURE_WOOD,
    ITEM_PICTURE_SALVAGE_KIT,
    ITEM_PICTURE_TOME,
    ITEM_PICTURE_HILT,
    ITEM_PICTURE_KEY,
    ITEM_PICTURE_RUNE,
    ITEM_PICTURE_FIRE_POT,
    ITEM_PICTURE_LINING,
    ITEM_PICTURE_TERM,
};
