// storecontrols.h - the small things that all pages of the shop are made of.
#pragma once
#include "qv/const/constskin.h"
#include "qv/net/cli/gcshop.h"
#include "qv/ui/store/storecart.h"

void StorePlayClick();                                             // of every button, tab and tile
HGrMaterial StoreMaterialFromFile(u32 file, bool isGrey = false);  // the caller closes it

// Pictures that the pointer goes through.
FrameId StoreImageCreate(FrameId parent, u32 childCode, u32 file, const Coord2f & size,
                         const FrameUvRect & texels = {}, u32 styles = 0);
FrameId StoreImageCreate(FrameId parent, u32 childCode, const SkinArt & art);  // all of it
// From the file's top left; in the frame's middle.
FrameId StoreCroppedImageCreate(FrameId parent, u32 childCode, const SkinArt & art, const Coord2u & part);

// --- classes to push on others with FrameSubclass

void StoreEditFilterProc(const FrameMsg & msg);  // on an edit: no "<" and ">"
constexpr u32 STORE_PANEL_RAISED = 0x1;          // class flag: a brighter one
void StorePanelProc(const FrameMsg & msg);       // the paper that pages lie on
void StoreHoverFrameProc(const FrameMsg & msg);  // a rim while the pointer is over it

// --- controls

void StorePriceTextProc(const FrameMsg & msg);  // createParam: a StorePrice, or null
void StorePriceTextSet(FrameId text, const StorePrice & price);

// A caption with a sign. createParam: coded text. Tells BtnClicked.
// Its styles are the signs; these two, in a row of tabs, show which one is chosen.
constexpr u32 STORE_TAB_CATEGORY_0 = 0x1000;
constexpr u32 STORE_TAB_CLOSE = 0x2000;
constexpr u32 STORE_TAB_CART = 0x4000;
constexpr u32 STORE_TAB_CHECKOUT = 0x8000;
constexpr u32 STORE_TAB_CATEGORY_1 = 0x10000;
void StoreTabBtnProc(const FrameMsg & msg);
void StoreTabBtnClick(FrameId btn);
void StoreTabBtnSetGlow(FrameId btn, bool isGlowing);
void StoreTabBtnSetChecked(FrameId btn, bool isChecked);

void StoreCaptionBadgeProc(const FrameMsg & msg);  // createParam: null, or a word that is not 0 for the other

struct StoreFlight {  // a picture on its way into the cart, in the parent's coordinates
    u32 file;
    Coord2f start;
    Coord2f startSize;
    Coord2f end;
    Coord2f endSize;
};
void StoreFlyingPictureProc(const FrameMsg & msg);  // createParam: a StoreFlight

void StoreTotalsProc(const FrameMsg & msg);  // what a purchase costs, line by line
void StoreTotalsSet(FrameId totals, const GcShopTotals & amounts);

void StoreErrorLineProc(const FrameMsg & msg);  // a line with a tick or a cross. createParam: coded text
void StoreErrorLineSet(FrameId line, bool isWrong);
