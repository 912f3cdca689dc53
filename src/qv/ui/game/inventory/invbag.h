// invbag.h - the slots of one of the player's bags. Destroyed together with the bag.
//
//     const u32 bag = BAG_BACKPACK;
//     FrameCreate(window, FRAME_STYLE_NONE, CHILD_BAG, InvBagProc, &bag);
#pragma once
#include "engine/controls/ctlnotify.h"

// Styles
constexpr u32 INV_BAG_NO_FRAME = 0x1000;    // without frame and title
constexpr u32 INV_BAG_FITS_WIDTH = 0x2000;  // fills the available width with columns; default: five columns
constexpr u32 INV_BAG_CONTINUES = 0x4000;   // continues in the last row of the previous bag

void InvBagProc(const FrameMsg & msg);  // createParam: const u32 *, the bag. Notifies with DragEnded

struct InvBagAddItem {  // request: put an item into any free slot
    static constexpr u32 ID = 70;
    u32 item;
    bool isSplit;
};

// Asks the game view to move an item. isSplit: the player enters a quantity first.
void InvRequestMove(u32 item, u32 bag, u32 slot, bool isSplit);
