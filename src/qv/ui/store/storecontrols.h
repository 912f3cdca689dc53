// storecontrols.h - controls that all pages of the store share.
#pragma once
#include "qv/const/constskin.h"
#include "qv/net/cli/gcshop.h"
#include "qv/ui/store/storecart.h"

void StorePlayClick();                                             // the click sound
HGrMaterial StoreMaterialFromFile(u32 file, bool isGrey = false);  // owned by the caller

// Images that ignore the mouse.
FrameId StoreImageCreate(FrameId parent, u32 childCode, u32 file, const Coord2f & size,
                         const FrameUvRect & uvRect = {}, u32 styles = 0);
FrameId StoreImageCreate(FrameId parent, u32 childCode, const SkinArt & art);  // in full size
// Shows the top left part of the texture, centred in the frame.
FrameId StoreCroppedImageCreate(FrameId parent, u32 childCode, const SkinArt & art,
                                const Coord2u & visibleDims);

// --- additional classes for frames (FrameSubclass)

void StoreEditFilterProc(const FrameMsg & msg);  // text fields: rejects "<" and ">", which start markup
constexpr u32 STORE_PANEL_RAISED = 0x1;          // class flag of StorePanelProc: brighter
void StorePanelProc(const FrameMsg & msg);       // draws a panel as background
void StoreHoverFrameProc(const FrameMsg & msg);  // draws a border while hovered

// --- controls

void StorePriceTextProc(const FrameMsg & msg);  // createParam: a StorePrice, or null
void StorePriceTextSet(FrameId text, const StorePrice & price);

// A button with icon and text. createParam: coded text. Notifies with BtnClicked.
// Styles: the icon. The two categories are tabs, which also show which one is selected.
constexpr u32 STORE_TAB_CHAPTERS = 0x1000;
constexpr u32 STORE_TAB_CLOSE = 0x2000;
constexpr u32 STORE_TAB_CART = 0x4000;
constexpr u32 STORE_TAB_CHECKOUT = 0x8000;
constexpr u32 STORE_TAB_EXTRAS = 0x10000;
void StoreTabBtnProc(const FrameMsg & msg);
void StoreTabBtnClick(FrameId btn);
void StoreTabBtnSetGlow(FrameId btn, bool isGlowing);
void StoreTabBtnSetChecked(FrameId btn, bool isChecked);

void StoreCaptionBadgeProc(const FrameMsg & msg);  // createParam: null shows "New", any u32 "On sale"

struct StoreImageFlight {  // animation of a product that moves into the cart, in coordinates of the parent
    u32 file;
    Coord2f start;
    Coord2f startSize;
    Coord2f end;
    Coord2f endSize;
};
void StoreFlyingPictureProc(const FrameMsg & msg);  // createParam: a StoreImageFlight

void StoreTotalsProc(const FrameMsg & msg);  // subtotal, discounts, tax and total of a purchase
void StoreTotalsSet(FrameId totals, const GcShopTotals & amounts);

void StoreErrorLineProc(const FrameMsg & msg);  // a rule with a tick or a cross. createParam: coded text
void StoreErrorLineSetError(FrameId line, bool hasError);
