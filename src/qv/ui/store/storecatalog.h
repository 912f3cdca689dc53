// storecatalog.h - the page where the products of a category are seen: their list at the left, and one of them large.
#pragma once
#include "qv/ui/store/storemsg.h"

enum StoreCatalogNotify : u32 {
    STORE_CATALOG_NOTIFY_CART = FRAME_NOTIFY_EX,  // Answer<Rect2f>: where is the cart's button, in this page?
};
void StoreCatalogProc(const FrameMsg & msg);
void StoreCatalogReset(FrameId page);  // the player has bought something and begins anew
