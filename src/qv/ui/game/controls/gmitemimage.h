// gmitemimage.h - the icon of an item in its slot, also used as drag image.
//
// The control creates the item's tip itself, and shows a placeholder while the icon is downloading.
#pragma once
#include "engine/frame/frame.h"

enum GmItemImageType : u32 {
    GM_ITEM_IMAGE_ITEM,        // of the client's items
    GM_ITEM_IMAGE_PVP_ITEM,    // a row of ConstItemPvpGetItem
    GM_ITEM_IMAGE_PVP_UNLOCK,  // a row of ConstItemPvpGetUnlock
    GM_ITEM_IMAGE_TYPES,
};

enum GmItemImageFlags : u32 {
    GM_ITEM_IMAGE_PLAIN = 0,
    GM_ITEM_IMAGE_NO_BACKGROUND = 0x1,
    GM_ITEM_IMAGE_INACTIVE = 0x4,  // the item has no effect at the moment
    GM_ITEM_IMAGE_FADED = 0x8,
    GM_ITEM_IMAGE_COUNT = 0x20,  // shows the size of the stack
    GM_ITEM_IMAGE_BADGE = 0x40,
    GM_ITEM_IMAGE_LARGE_BADGE = 0x80,
    GM_ITEM_IMAGE_TIP_BESIDE = 0x100,  // the tip opens beside the icon instead of above it
    GM_ITEM_IMAGE_GENERIC = 0x200,     // the same icon for every item
    GM_ITEM_IMAGE_NO_TIP = 0x400,
    GM_ITEM_IMAGE_HIGHLIGHT = 0x800,
    GM_ITEM_IMAGE_DRAGGED = 0x1000,  // the item is being dragged
};
FRAME_BITS(GmItemImageFlags)

struct GmItemImage {  // createParam, or null
    GmItemImageFlags flags = GM_ITEM_IMAGE_PLAIN;
    u32 color = 0;  // dye of a PvP item
    u32 item = 0;   // 0: empty slot
    GmItemImageType type = GM_ITEM_IMAGE_ITEM;
};
void GmItemImageProc(const FrameMsg & msg);

// item 0: empty slot. type and color: as in GmItemImage.
void GmItemImageSetItem(FrameId image, u32 item, GmItemImageType type = GM_ITEM_IMAGE_ITEM, u32 color = 0);
u32 GmItemImageGetItem(FrameId image);
void GmItemImageSetFlags(FrameId image, GmItemImageFlags flags);
void GmItemImageSetKey(FrameId image, u32 key);                // shows the key that uses the item; 0: none
void GmItemImageSetSize(FrameId image, const Coord2f & size);  // preferred size

constexpr u32 GM_ITEM_IMAGE_STACK_COUNT = ~0u;
void GmItemImageSetCount(FrameId image, u32 count);  // overrides the size of the stack
u32 GmItemImageGetCount(FrameId image);
