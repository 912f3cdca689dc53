// storestart.h - the shop's first page, and what stands above all pages: the tabs of the categories, and the bar with the
// cart.
#pragma once
#include "qv/ui/store/storemsg.h"

void StoreCategoriesProc(const FrameMsg & msg);
void StoreStartPageProc(const FrameMsg & msg);

void StoreNavBarProc(const FrameMsg & msg);  // tells StoreCheckout and StoreLeave
Rect2f StoreNavBarGetCartRect(FrameId bar);  // of the cart's button, within the bar: there pictures fly
void StoreNavBarClose(FrameId bar);          // as if the player wanted to leave
void StoreNavBarSetGlow(FrameId bar, bool isGlowing);

// --- parts of them that other pages show too

struct StoreCartFilled {
    bool hasEntries;
};
constexpr u32 STORE_CART_LIST_COMPACT = 0x1000;  // style: a line an entry, and no buttons
void StoreCartListProc(const FrameMsg & msg);    // tells that, StoreCheckout and StoreContinueShopping

constexpr u32 STORE_TILE_COMPACT = 0x2000;          // styles: the name stands below the picture,
constexpr u32 STORE_TILE_TALL = 0x4000;             // which is larger
void StoreTileProc(const FrameMsg & msg);           // a product to click on. createParam: it, as a u32
void StoreTileSetShown(FrameId tile, u32 product);  // which one is chosen
