// storestart.h - the store's start page, and the navigation of all pages: category tabs, and the bar with the cart.
#pragma once
#include "qv/ui/store/storemsg.h"

void StoreCategoriesProc(const FrameMsg & msg);
void StoreStartPageProc(const FrameMsg & msg);

void StoreNavBarProc(const FrameMsg & msg);  // notifies with StoreCheckout and StoreLeave
Rect2f StoreNavBarGetCartRect(FrameId bar);  // the cart button, relative to the bar
void StoreNavBarClickClose(FrameId bar);     // clicks the close button
void StoreNavBarSetCartGlow(FrameId bar, bool isGlowing);

// --- controls that other pages use, too

struct StoreCartStatus {  // whether the cart contains anything
    bool hasEntries;
};
constexpr u32 STORE_CART_LIST_COMPACT = 0x1000;  // style: one line per entry, and no buttons
// Notifies with StoreCartStatus, StoreCheckout, StoreContinueShopping.
void StoreCartListProc(const FrameMsg & msg);

constexpr u32 STORE_TILE_COMPACT = 0x2000;  // style: the name below the image, not beside it
constexpr u32 STORE_TILE_TALL = 0x4000;     // style: a larger image
void StoreTileProc(const FrameMsg & msg);   // a product with image and name. createParam: the product, u32
// Highlights the tile if it shows this product.
void StoreTileSetSelectedProduct(FrameId tile, u32 selectedProduct);
