// vnitem.h - a thing in a merchant's window: as a row of a list, or in the pane that tells all about the chosen one.
//
// Tabs differ in what stands beside the name; a VnItemKind says it, and names the forms. The tab computes and tells; the
// row only shows:
//
//     static constexpr VnItemKind KIND = {u"VnBuy-Item", u"VnBuy-Item-Detail", VN_ITEM_PRICE | VN_ITEM_PANE_QUANTITY};
//     FrameId row = CtlFrameListAddItem(list, 0, item, VnItemProc, &KIND);
//     VnItemShow(row, {.item = item, .price = 120});
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"

enum VnItemParts : u32 {
    VN_ITEM_PRICE = 0x1,          // "Gold"
    VN_ITEM_PANE_PRICE = 0x2,     // ... in the pane alone
    VN_ITEM_COUNT = 0x4,          // "TxtQuantity", in rows
    VN_ITEM_PANE_QUANTITY = 0x8,  // "QuantityEdit": the player chooses how many
    VN_ITEM_LAST_PRICE = 0x10,    // "TxtGoldLabel", and "TxtGoldUnknown" while nobody knows it; in rows
    VN_ITEM_FORMULA = 0x20,       // "Formula": what it is made of, and "SkillPoint"
    VN_ITEM_CUSTOMIZED = 0x40,    // "TxtCustomized", in rows
    VN_ITEM_UNLOCKED = 0x80,      // "TxtTag"
    VN_ITEM_BOUGHT = 0x100,       // the player pays the price: it is red while he has less
};
struct VnItemKind {                   // createParam; it stays
    const char16_t * form = nullptr;  // these two null: the thing says it
    const char16_t * paneForm = nullptr;
    u32 parts = 0;
    TextId priceLabel = TEXT_EMPTY;
    TextId priceUnknown = TEXT_EMPTY;
    const char16_t * (*getForm)(u32 item, bool isPane) = nullptr;  // where things of one kind have several
};

constexpr u32 VN_ITEM_PANE = FRAME_STYLE_EX;  // a style
void VnItemProc(const FrameMsg & msg);

constexpr u32 VN_NO_PRICE = ~0u;
struct VnGoods {
    u32 item = 0;  // 0: nothing
    u32 price = VN_NO_PRICE;
    u32 count = 0;         // "x 5"; below 2: not said
    bool isShort = false;  // ... in red: too few
    u32 most = 1;          // the player can choose up to so many
    u32 lot = 0;           // its texts speak of so many; 0: of what there is
    u32 quantity = 1;      // that its formula is shown for
};
void VnItemShow(FrameId frame, const VnGoods & goods);  // a pane without an item hides
u32 VnItemGetQuantity(FrameId pane);
void VnItemSetQuantity(FrameId pane, u32 quantity);
