// The list of products in the cart, with their counts and prices.
#include "base/rtl/str.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/store/storeart.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/store/storestart.h"
#include <algorithm>

// --- an entry -------------------------------------------------------------------------------------------------

namespace {

// One row of the cart list. It keeps just the product and reads count and price from the cart. A
// typed count goes to the cart, whose broadcast comes back through CCartList to ShowCount with the
// accepted value.
class CCartEntry final : public UiCtlLayoutPanel {
public:
    u32 GetProduct() const { return m_product; }
    void ShowCount(u32 count);

private:
    enum ChildCode : u32 {
        CHILD_REMOVE,
        CHILD_COUNT,
        CHILD_NAME,
        CHILD_PRICE,
        CHILD_DIVIDER,
    };

    void OnCreate(FrameParam product) override;
    void BuildLayout();

    void ShowPrice();
    void OnProductReplaced(const StoreCartProductReplaced & replaced);
    void RemoveFromCart();
    void ApplyTypedCount();
    u32 ParseCount() const;

    // FindEntry identifies the row by this, so it must follow the cart when a regional variant
    // replaces the product.
    u32 m_product = STORE_PRODUCT_NONE;
};

}  // namespace

void CCartEntry::OnCreate(FrameParam product) {
    constexpr TextId TEXT_REMOVE{40824}, TEXT_HOW_MANY{34888};
    constexpr u32 MAX_CHARS = 3;  // two digits and the terminator
    if (!VERIFY(product.Is<u32>())) return;
    m_product = *product.As<u32>();
    FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN, CHILD_REMOVE, UiCtlBtnProc,
                TextEncode(TEXT_REMOVE));
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAME, CtlTextProc,
                TextEncode(ConstStoreGet(m_product).nameText));
    // The filter is added on top of the edit control, and the limit of two digits keeps counts
    // below 100.
    const FrameId countField =
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTL_EDIT_STYLE_NUMERIC, CHILD_COUNT, UiCtlEditProc);
    FrameSubclass(countField, StoreEditFilterProc);
    CtlEditSetHintText(countField, TextEncode(TEXT_HOW_MANY));
    CtlEditSetMaxChars(countField, MAX_CHARS);
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_PRICE, StorePriceTextProc);
    StoreImageCreate(Id(), CHILD_DIVIDER, STORE_ART_DIVIDER);
    BuildLayout();
    HandleChild(CHILD_REMOVE, &CCartEntry::RemoveFromCart);
    HandleChild<EditChanged>(CHILD_COUNT, &CCartEntry::ApplyTypedCount);
    // Adding or removing another product can change this one's discount, for example when a second
    // chapter joins the first. Count changes are not listened to, as GetEntryPrice does not depend
    // on the count.
    Listen<StoreCartAdded>(&CCartEntry::ShowPrice);
    Listen<StoreCartRemoved>(&CCartEntry::ShowPrice);
    Listen<StoreCartProductReplaced>(&CCartEntry::OnProductReplaced);
    const StoreCart * cart = StoreGetCart();
    // The children must exist by now, since both calls write to them.
    ShowCount(cart ? cart->GetCount(m_product) : 0);
    ShowPrice();
}

void CCartEntry::BuildLayout() {
    constexpr f32 COUNT_WIDTH = 60, DIVIDER_HEIGHT = 4;
    // Derived from the font, so that the spacing grows with the text: a height of 16 gives 8.
    const f32 gap = FrameGetFontHeight(Id()) / 2;
    m_layout.BeginColumn();
    m_layout.AddFrame(CHILD_DIVIDER, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_BOTTOM)
        .SetExactSize({.y = DIVIDER_HEIGHT});
    if (FrameTestStyles(Id(), STORE_CART_LIST_COMPACT)) {
        // Everything is in one row, filled from the right: price, remove button, count. The name
        // comes last because it takes the width that is left.
        m_layout.BeginRow().SetMargins({gap, gap, gap, gap});
        m_layout.AddFrame(CHILD_PRICE, CTLLAYOUT_RIGHT, CTLLAYOUT_MIDDLE);
        m_layout.AddFrame(CHILD_REMOVE, CTLLAYOUT_RIGHT, CTLLAYOUT_MIDDLE).SetMargins({.right = gap});
        m_layout.AddFrame(CHILD_COUNT, CTLLAYOUT_RIGHT, CTLLAYOUT_MIDDLE)
            .SetMinSize({.x = COUNT_WIDTH})
            .SetMargins({.right = gap});
        m_layout.AddFrame(CHILD_NAME, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_MIDDLE).SetMargins({.right = gap});
        m_layout.End();
    } else {
        // Two rows: name and price above, remove button and count below. In each, the frames
        // aligned to the right are added first.
        m_layout.BeginColumn().SetMargins({gap, gap, gap, gap});
        m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
        m_layout.AddFrame(CHILD_PRICE, CTLLAYOUT_RIGHT, CTLLAYOUT_TOP);
        m_layout.AddFrame(CHILD_NAME, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({.right = gap});
        m_layout.End();
        m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({.top = gap});
        m_layout.AddFrame(CHILD_COUNT, CTLLAYOUT_RIGHT, CTLLAYOUT_MIDDLE).SetMinSize({.x = COUNT_WIDTH});
        m_layout.AddFrame(CHILD_REMOVE, CTLLAYOUT_CENTRE, CTLLAYOUT_TOP);
        m_layout.End();
        m_layout.End();
    }
    m_layout.End();
}

u32 CCartEntry::ParseCount() const {
    // Has room for the two digits that the field accepts and the terminator.
    char16_t text[4];
    u32 count = 0;
    CtlEditGetText(Child(CHILD_COUNT), text, ArrayLength(text));
    // Stops at the first character that is not a digit. "12" gives 1, then 10 * 1 + 2 = 12; an
    // empty field gives 0, which prevents the checkout.
    for (const char16_t * digit = text; *digit >= u'0' && *digit <= u'9'; ++digit)
        count = 10 * count + static_cast<u32>(*digit - u'0');
    return count;
}

void CCartEntry::ShowCount(u32 count) {
    constexpr u32 COLOR_NO_COUNT = 0xFFFF0000;
    // A red name points out the entry that blocks the checkout.
    CtlTextSetColor(Child(CHILD_NAME), count ? UI_OFF_WHITE : COLOR_NO_COUNT);
    char16_t text[12], previousText[12];
    StrPrintf(text, ArrayLength(text), u"%u", count);
    // The text differs from the count after clamping, or if it has leading zeros: "05" is replaced
    // by "5". If it matches, the field is left alone and the round trip from typing ends here.
    CtlEditGetText(Child(CHILD_COUNT), previousText, ArrayLength(previousText));
    // Setting the same text would move the caret.
    if (StrCmp(previousText, text)) CtlEditSetText(Child(CHILD_COUNT), text);
}

void CCartEntry::ApplyTypedCount() {
    StoreCart * cart = StoreGetCart();
    // The row outlives its cart entry while it fades out, and SetCount requires the product to be
    // in the cart.
    if (cart && cart->Has(m_product)) cart->SetCount(m_product, ParseCount());
}

void CCartEntry::ShowPrice() {
    if (const StoreCart * cart = StoreGetCart())
        StorePriceTextSet(Child(CHILD_PRICE), cart->GetEntryPrice(m_product));
}

void CCartEntry::OnProductReplaced(const StoreCartProductReplaced & replaced) {
    // Every row gets this broadcast. When two variants are merged, the cart sends a removal and a
    // count change instead, so this row then disappears.
    if (replaced.oldProduct != m_product) return;
    m_product = replaced.newProduct;
    CtlTextSetCodedText(Child(CHILD_NAME), TextEncode(ConstStoreGet(m_product).nameText));
    ShowPrice();
}

void CCartEntry::RemoveFromCart() {
    // Disabled first, because the row stays visible during the fade and must not take another
    // click or count.
    FrameEnable(Child(CHILD_REMOVE), false);
    FrameEnable(Child(CHILD_COUNT), false);
    StorePlayClick();
    StoreCart * cart = StoreGetCart();
    // Remove requires the product to be in the cart.
    if (cart && cart->Has(m_product)) cart->Remove(m_product);
}

// --- the list ---------------------------------------------------------------------------------------------------

namespace {

// Mirrors the cart as a scrolling list of CCartEntry rows, driven by the cart's broadcasts. The
// full form also has buttons for checkout and going back, which just notify the parent; the
// compact form has neither.
class CCartList final : public UiCtlInstance {
private:
    enum ChildCode : u32 {
        CHILD_VIEW,
        CHILD_CHECKOUT,
        CHILD_BACK,
    };
    static constexpr f32 MARGIN = 10;

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;

    FrameId AddEntry(u32 product);
    FrameId FindEntry(u32 product) const;
    void OnProductAdded(const StoreCartAdded & added);
    void OnProductRemoved(const StoreCartRemoved & removed);
    void OnCountChanged(const StoreCartChanged & changed);
    enum Notification {
        SILENT,
        NOTIFY_PARENT
    };
    void UpdateCheckoutButton(Notification notification);
    void Checkout();
    void GoBack();
    bool IsCompact() const { return FrameTestStyles(Id(), STORE_CART_LIST_COMPACT) != 0; }

    // Increases with each row and is not reused. A product's index would not do as a code: it can
    // be added again while its old row is still fading out.
    u32 m_nextEntryCode = 0;
};

}  // namespace

void CCartList::OnCreate(FrameParam) {
    constexpr TextId TEXT_CHECKOUT{38536}, TEXT_BACK{40};
    static constexpr CtlViewPage ENTRIES = {.styles = FRAME_STYLE_NONE, .proc = CtlFrameListProc};
    FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT | (IsCompact() ? 0 : CTLVIEW_STYLE_BARS_ALWAYS), CHILD_VIEW,
                UiCtlViewProc, &ENTRIES);
    if (!IsCompact()) {
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN, CHILD_CHECKOUT, UiCtlBtnProc,
                    TextEncode(TEXT_CHECKOUT));
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL, CHILD_BACK,
                    UiCtlBtnProc, TextEncode(TEXT_BACK));
        HandleChild(CHILD_CHECKOUT, &CCartList::Checkout);
        HandleChild(CHILD_BACK, &CCartList::GoBack);
    }
    // Products already in the cart send no broadcast, so their rows are made here.
    if (const StoreCart * cart = StoreGetCart())
        for (const StoreCart::Entry & entry : cart->Entries()) AddEntry(entry.product);
    Listen<StoreCartAdded>(&CCartList::OnProductAdded);
    Listen<StoreCartRemoved>(&CCartList::OnProductRemoved);
    Listen<StoreCartChanged>(&CCartList::OnCountChanged);
    FrameSubclass(Id(), StorePanelProc, IsCompact() ? 0 : STORE_PANEL_RAISED);
    // Sets the button's first state without notifying the parent, which is not told about a change
    // that did not happen.
    UpdateCheckoutButton(SILENT);
}

FrameId CCartList::AddEntry(u32 product) {
    return CtlFrameListAddItem(Child(CHILD_VIEW), IsCompact() ? STORE_CART_LIST_COMPACT : 0,
                               m_nextEntryCode++, UiCtlInstanceProc<CCartEntry>, &product);
}

FrameId CCartList::FindEntry(u32 product) const {
    const FrameId list = Child(CHILD_VIEW);
    // Searches from the end so that the newest row is found, and not an older one for the same
    // product that is still fading out.
    for (CtlFrameListItem item = CtlFrameListGetItem(list, CTLFRAMELIST_LAST); item.frame;
         item = CtlFrameListGetItem(list, CTLFRAMELIST_BEFORE, item.code)) {
        if (CtlCall(item.frame, &CCartEntry::GetProduct) == product) return item.frame;
    }
    return FRAME_NONE;
}

void CCartList::UpdateCheckoutButton(Notification notification) {
    const StoreCart * cart = StoreGetCart();
    // The compact form has no button to update, and it does not report its status to the parent
    // either.
    if (IsCompact() || !cart) return;
    FrameEnable(Child(CHILD_CHECKOUT), cart->CanCheckout());
    if (notification == NOTIFY_PARENT) Notify(StoreCartStatus{.hasEntries = !cart->Entries().empty()});
}

void CCartList::OnProductAdded(const StoreCartAdded & added) {
    constexpr f32 FADE_SECONDS = 0.25f;
    // The cart already has the product when it broadcasts, so the new row can read its count and
    // price while it is created.
    FrameFadeOpacity(AddEntry(added.product), 0, 1, FADE_SECONDS, FRAME_FADE_FROM_SOURCE);
    UpdateCheckoutButton(NOTIFY_PARENT);
}

void CCartList::OnProductRemoved(const StoreCartRemoved & removed) {
    constexpr f32 FADE_SECONDS = 0.25f;
    // No row matches the STORE_PRODUCT_NONE that Clear sends last, but the button below is still
    // updated.
    if (const FrameId entry = FindEntry(removed.product)) {
        // The frame lives on until the fade destroys it, so it must stop taking input now.
        FrameEnable(entry, false);
        FrameFadeOpacity(entry, 1, 0, FADE_SECONDS, FRAME_FADE_DESTROY);
    }
    UpdateCheckoutButton(NOTIFY_PARENT);
}

void CCartList::OnCountChanged(const StoreCartChanged & changed) {
    if (const FrameId entry = FindEntry(changed.product))
        CtlCall(entry, &CCartEntry::ShowCount, changed.count);
    // Silent because a count, even 0, does not change whether the cart has entries, which is all
    // that the status tells.
    UpdateCheckoutButton(SILENT);
}

void CCartList::Checkout() {
    StorePlayClick();
    Notify(StoreCheckout{});
}

void CCartList::GoBack() {
    StorePlayClick();
    Notify(StoreContinueShopping{});
}

void CCartList::OnSize(const FrameMsgSize & msg) {
    if (IsCompact())
        return FrameSetRect(Child(CHILD_VIEW), {MARGIN, MARGIN},
                            {std::max(1.0f, msg.size.x - MARGIN), std::max(1.0f, msg.size.y - MARGIN)});
    // Places the buttons from the right edge inwards. With a width of 400 and buttons 100 wide,
    // checkout starts at 290 and back at 170.
    f32 right = msg.size.x - MARGIN, buttonHeight = 0;
    for (const u32 child : {CHILD_CHECKOUT, CHILD_BACK}) {
        const Coord2f buttonSize = FrameCalcSize(Child(child), {});
        FrameSetRect(Child(child), {right - buttonSize.x, MARGIN}, buttonSize);
        right -= buttonSize.x + MARGIN;
        buttonHeight = std::max(buttonHeight, buttonSize.y);
    }
    // Leaves a margin below and above the buttons: 50 for a height of 30. In a window 600 high the
    // view then gets 540 and ends 10 below the top. The minimum of 1 keeps its size positive in a
    // tiny window.
    const f32 viewBottom = 2 * MARGIN + buttonHeight;
    FrameSetRect(Child(CHILD_VIEW), {MARGIN, viewBottom},
                 {std::max(1.0f, msg.size.x - 2 * MARGIN), std::max(1.0f, msg.size.y - viewBottom - MARGIN)});
}

void StoreCartListProc(const FrameMsg & msg) { UiCtlInstanceProc<CCartList>(msg); }
