// vnitem.h - an item in a merchant's window: a row of a list, or the pane with all details of the selected item.
//
// A VnItemKind selects the parts and their form. The tab passes prices and quantities:
//
//     static constexpr VnItemKind KIND = {u"VnBuy-Item", u"VnBuy-Item-Detail", VN_ITEM_PRICE | VN_ITEM_PANE_QUANTITY};
//     FrameId row = CtlFrameListAddItem(list, FRAME_STYLE_NONE, item, VnItemProc, &KIND);
//     VnItemSetGoods(row, {.item = item, .price = 120});
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"

enum VnItemParts : u32 {
    VN_ITEM_PRICE = 0x1,          // "Gold"
    VN_ITEM_PANE_PRICE = 0x2,     // "Gold", only in the pane
    VN_ITEM_COUNT = 0x4,          // "TxtQuantity", only in rows
    VN_ITEM_PANE_QUANTITY = 0x8,  // "QuantityEdit", only in the pane: the player enters a quantity
    VN_ITEM_LAST_PRICE = 0x10,    // "TxtGoldLabel", or "TxtGoldUnknown" without a known price; only in rows
    VN_ITEM_FORMULA = 0x20,       // "Formula": the materials for crafting
    VN_ITEM_CUSTOMIZED = 0x40,    // "TxtCustomized", only in rows
    VN_ITEM_UNLOCKED = 0x80,      // "TxtTag"
    VN_ITEM_BOUGHT = 0x100,       // the player pays the price: red if they lack the gold
};
struct VnItemKind {                   // createParam, must be static
    const char16_t * form = nullptr;  // null: from getForm
    const char16_t * paneForm = nullptr;
    u32 parts = 0;
    TextId priceLabel = TEXT_EMPTY;
    TextId priceUnknown = TEXT_EMPTY;
    const char16_t * (*getForm)(u32 item, bool isPane) = nullptr;  // for kinds whose form depends on the item
};

constexpr u32 VN_ITEM_PANE = FRAME_STYLE_EX;  // style: the pane, not a row
void VnItemProc(const FrameMsg & msg);

constexpr u32 VN_NO_PRICE = ~0u;
struct VnGoods {
    u32 item = 0;  // 0: none
    u32 price = VN_NO_PRICE;
    u32 count = 0;                // "x 5"; hidden below 2
    bool isInsufficient = false;  // shows the count in red
    u32 maxQuantity = 1;          // that the player can enter
    u32 lotSize = 0;              // quantity in the item's name and tip; 0: its actual quantity
    u32 craftQuantity = 1;        // multiplies the materials
};
void VnItemSetGoods(FrameId frame, const VnGoods & goods);  // hides a pane without an item
u32 VnItemGetQuantity(FrameId pane);
void VnItemSetQuantity(FrameId pane, u32 quantity);
