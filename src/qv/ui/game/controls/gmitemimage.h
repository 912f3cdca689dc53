// gmitemimage.h - the picture of an item in its place: wherever the game shows one, also at the pointer while it is dragged.
//
// It gives the item's tip by itself, and waits for a picture that is still on its way.
#pragma once
#include "engine/frame/frame.h"

enum GmItemImageType : u32 {
    GM_ITEM_IMAGE_ITEM,        // of the client's items
    GM_ITEM_IMAGE_PVP_ITEM,    // a row of ConstItemPvpGetItem,
    GM_ITEM_IMAGE_PVP_UNLOCK,  // or of ConstItemPvpGetUnlock
    GM_ITEM_IMAGE_TYPES,
};

enum GmItemImageFlags : u32 {
    GM_ITEM_IMAGE_PLAIN = 0,
    GM_ITEM_IMAGE_NO_BACKGROUND = 0x1,
    GM_ITEM_IMAGE_INACTIVE = 0x4,  // it is there, and does nothing
    GM_ITEM_IMAGE_FADED = 0x8,
    GM_ITEM_IMAGE_COUNT = 0x20,  // of its stack
    GM_ITEM_IMAGE_BADGE = 0x40,
    GM_ITEM_IMAGE_LARGE_BADGE = 0x80,
    GM_ITEM_IMAGE_TIP_BESIDE = 0x100,  // in place of above
    GM_ITEM_IMAGE_GENERIC = 0x200,     // one icon for all
    GM_ITEM_IMAGE_NO_TIP = 0x400,
    GM_ITEM_IMAGE_HIGHLIGHT = 0x800,
    GM_ITEM_IMAGE_TAKEN = 0x1000,  // it is being dragged
};
FRAME_BITS(GmItemImageFlags)

struct GmItemImage {  // createParam, or null
    GmItemImageFlags flags = GM_ITEM_IMAGE_PLAIN;
    u32 color = 0;  // of an item for fights between players
    u32 item = 0;   // 0: an empty place
    GmItemImageType type = GM_ITEM_IMAGE_ITEM;
};
void GmItemImageProc(const FrameMsg & msg);

// 0: an empty place. type and color: as above.
void GmItemImageSetItem(FrameId image, u32 item, GmItemImageType type = GM_ITEM_IMAGE_ITEM, u32 color = 0);
u32 GmItemImageGetItem(FrameId image);
void GmItemImageSetFlags(FrameId image, GmItemImageFlags flags);
void GmItemImageSetKey(FrameId image, u32 key);                // that uses it; 0: none
void GmItemImageSetSize(FrameId image, const Coord2f & size);  // that it asks for

constexpr u32 GM_ITEM_IMAGE_STACK_COUNT = ~0u;
void GmItemImageSetCount(FrameId image, u32 count);  // in place of the stack's
u32 GmItemImageGetCount(FrameId image);
