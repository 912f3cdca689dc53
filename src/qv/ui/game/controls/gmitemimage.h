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
    GM_ITEM_IMAGE_NO_GROUND = 0x1,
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

constexpr u32 GM_ITEM_IMAGE_OWN_COUNT = ~0u;
struct GmItemImageGetItem {
    static constexpr u32 ID = 70;
    u32 item = 0;
};
struct GmItemImageGetCount {
    static constexpr u32 ID = 71;
    u32 count = 0;
};
struct GmItemImageSetCount {  // in place of the stack's
    static constexpr u32 ID = 72;
    u32 count;
};
struct GmItemImageSetFlags {
    static constexpr u32 ID = 73;
    GmItemImageFlags flags;
};
struct GmItemImageSetKey {  // that uses it; 0: none
    static constexpr u32 ID = 74;
    u32 key;
};
struct GmItemImageSetItem {
    static constexpr u32 ID = 75;
    u32 color = 0;
    u32 item = 0;
    GmItemImageType type = GM_ITEM_IMAGE_ITEM;
};
struct GmItemImageSetSize {  // that it asks for
    static constexpr u32 ID = 76;
    Coord2f size;
};
