// invbag.h - what is in one bag of the player, place by place. It follows the bag, and goes with it.
//
//     const u32 bag = BAG_BACKPACK;
//     FrameCreate(window, 0, CHILD_BAG, InvBagProc, &bag);
#pragma once
#include "engine/controls/ctlnotify.h"

constexpr u32 INV_BAG_NO_FRAME = 0x1000;    // styles: without a frame and a name
constexpr u32 INV_BAG_FITS_WIDTH = 0x2000;  // as many places in a row as there is room for; else five
constexpr u32 INV_BAG_CONTINUES = 0x4000;   // begins where the bags before it end, in their last row

void InvBagProc(const FrameMsg & msg);  // createParam: const u32 *, its slot. Tells DragEnded, too

struct InvBagAddItem {  // wherever there is a place
    static constexpr u32 ID = 70;
    u32 item;
    bool isSplit;
};

// For who takes a drop: has the game view move the item, and ask how many where the player wants that.
void InvRequestMove(u32 item, u32 bag, u32 place, bool isSplit);
