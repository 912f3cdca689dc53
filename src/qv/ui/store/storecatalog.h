// storecatalog.h - the catalogue page: the products of a category on the left, and details of one of them.
#pragma once
#include "qv/ui/store/storemsg.h"

struct StoreCartRectQuery {  // sent to the parent: the cart button's rectangle, relative to this page
    Rect2f rect = {};
};
void StoreCatalogProc(const FrameMsg & msg);
void StoreCatalogCloseCategory(FrameId page);  // after a purchase
