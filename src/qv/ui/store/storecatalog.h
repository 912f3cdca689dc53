// storecatalog.h - the page where the products of a category are seen: their list at the left, and one of them large.
#pragma once
#include "qv/ui/store/storemsg.h"

struct StoreCartRectQuery {  // where is the cart's button, in this page?
    Rect2f rect = {};
};
void StoreCatalogProc(const FrameMsg & msg);
void StoreCatalogReset(FrameId page);  // the player has bought something and begins anew
