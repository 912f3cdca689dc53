// The page to pay by card. The server computes the total of each cart, and the player cannot buy before it has
// arrived.
#include "base/rtl/str.h"
#include "engine/controls/ctldef.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/store/checkout/checkout.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/store/storestart.h"
#include "qv/ui/uierror.h"
#include <algorithm>

namespace {

class CCheckoutPage final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }
    void OnCartChanged();
    void ClearInput();

private:
    enum ChildCode : u32 {
        CHILD_CART,
        CHILD_CARD,
        CHILD_ADDRESS,
        CHILD_TOTALS,
        CHILD_NOTE,
        CHILD_ERROR = 6,
    };
    enum Timer : u32 {
        TIMER_SUBTOTAL,
        TIMER_IDLE,
    };
    enum ReadyFlags : u32 {
        READY_ADDRESS = 1,
        READY_CARD = 2,
        READY_SUBTOTAL = 4,
        READY_CART = 8,
        READY_ALL = 15,
    };
    static constexpr f32 SUBTOTAL_DELAY_SECONDS = 1, IDLE_SECONDS = 600;

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnAppEvent(const FrameMsgAppEvent & msg) override;

    void StartTimer(Timer timer, f32 seconds) { FrameSetTimer(Id(), timer, seconds); }
    void SetReadyFlags(u32 flags, bool isReady);
    void RequestSubtotal();
    void OnSubtotal(const GcShopSubtotal & subtotal, const FrameMsgAppEvent & msg);
    void ShowTotals(const GcShopTotals & totals) {
        StoreTotalsSet(Child(CHILD_TOTALS), totals);
        FrameSetOpacity(Child(CHILD_TOTALS), 1);
    }
    void CopyInputToPaymentAndLockCart(const PayRecordQuery<GcShopPayment> & query);
    void OnPurchaseDone(const StorePurchaseDone & done);
    void OnFormChanged(u32 child, const FormChanged & form) {
        SetReadyFlags(child == CHILD_CARD ? READY_CARD : READY_ADDRESS, form.isComplete);
        StartTimer(TIMER_IDLE, IDLE_SECONDS);
    }

    u32 m_readyFlags = 0;
    u32 m_subtotalRequestId = 0;  // 0: none pending, or the cart has changed since
};

// Returns false if the count of a product is empty.
bool FillShopCart(GcShopCart * shopCart) {
    const StoreCart * cart = StoreGetCart();
    bool hasAllCounts = true;
    if (!cart) return false;
    for (const StoreCart::Entry & entry : cart->Entries()) {
        hasAllCounts = hasAllCounts && entry.count;
        if (!entry.count || shopCart->count == SHOP_MAX_CART_ENTRIES) continue;
        shopCart->codes[shopCart->count] = StoreProductCode(entry.product);
        shopCart->counts[shopCart->count++] = entry.count;
    }
    return hasAllCounts;
}

}  // namespace

void CCheckoutPage::OnCreate(FrameParam) {
    constexpr TextId TEXT_NOTE{37711};
    for (const u32 form : {CHILD_CARD, CHILD_ADDRESS}) HandleChild(form, &CCheckoutPage::OnFormChanged);
    HandleChild<ErrorRetry>(CHILD_ERROR, &CCheckoutPage::RequestSubtotal);
    Handle<PayRecordQuery<GcShopPayment>>(&CCheckoutPage::CopyInputToPaymentAndLockCart);
    Listen<StorePurchaseDone>(&CCheckoutPage::OnPurchaseDone);
    FrameSubscribe<FrameMsgAppEvent>(Id());
    FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_CARD, PayCardProc, nullptr, u"Card");
    FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_ADDRESS, PayAddressProc, nullptr, u"Address");
    FrameCreate(Id(), STORE_CART_LIST_COMPACT, CHILD_CART, StoreCartListProc, nullptr, u"Cart");
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_TOTALS, StoreTotalsProc, nullptr, u"Totals");
    for (const u32 panel : {CHILD_CARD, CHILD_ADDRESS, CHILD_TOTALS})
        FrameSubclass(Child(panel), StorePanelProc);
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_NOTE, CtlTextProc, TextEncode(TEXT_NOTE));
    StartTimer(TIMER_SUBTOTAL, FRAME_NEXT_TICK);
}

void CCheckoutPage::OnSize(const FrameMsgSize & msg) {
    constexpr f32 SPACING = 16, MARGIN = 12;
    const f32 width = std::max(1.0f, (msg.size.x - 2 * MARGIN - SPACING) / 2),
              rightColumn = MARGIN + width + SPACING;
    const f32 noteHeight = FrameCalcSize(Child(CHILD_NOTE), {.x = 2 * width}).y;
    const f32 totalsHeight = FrameCalcSize(Child(CHILD_TOTALS), {.x = width}).y, top = msg.size.y - MARGIN;
    const f32 formsHeight = std::max(FrameCalcSize(Child(CHILD_CARD), {.x = width}).y,
                                     FrameCalcSize(Child(CHILD_ADDRESS), {.x = width}).y);
    const f32 cartBottom = MARGIN + noteHeight + MARGIN,
              cartHeight = std::max(1.0f, top - formsHeight - MARGIN - cartBottom);
    FrameSetRect(Child(CHILD_CARD), {MARGIN, top - formsHeight}, {width, formsHeight});
    FrameSetRect(Child(CHILD_ADDRESS), {rightColumn, top - formsHeight}, {width, formsHeight});
    FrameSetRect(Child(CHILD_CART), {MARGIN, cartBottom}, {width, cartHeight});
    FrameSetRect(Child(CHILD_TOTALS), {rightColumn, cartBottom + std::max(0.0f, cartHeight - totalsHeight)},
                 {width, totalsHeight});
    FrameSetRect(Child(CHILD_NOTE), {MARGIN, MARGIN}, {2 * width + SPACING, noteHeight});
}

void CCheckoutPage::SetReadyFlags(u32 flags, bool isReady) {
    const u32 newFlags = isReady ? m_readyFlags | flags : m_readyFlags & ~flags;
    if (std::exchange(m_readyFlags, newFlags) != newFlags)
        Notify(FormChanged{.isComplete = newFlags == READY_ALL});
}

// --- totals

void CCheckoutPage::OnCartChanged() {
    constexpr f32 OUTDATED_OPACITY = 0.35f;
    FrameSetOpacity(Child(CHILD_TOTALS), OUTDATED_OPACITY);
    m_subtotalRequestId = 0;
    SetReadyFlags(READY_SUBTOTAL, false);
    StartTimer(TIMER_SUBTOTAL, SUBTOTAL_DELAY_SECONDS);
}

void CCheckoutPage::OnTimer(const FrameMsgTimer & timer) {
    if (timer.code == TIMER_SUBTOTAL) return RequestSubtotal();
    if (timer.code == TIMER_IDLE) Notify(PlayerIdle{});
}

void CCheckoutPage::RequestSubtotal() {
    GcShopCart cart;
    const bool isCartComplete = FillShopCart(&cart);
    SetReadyFlags(READY_CART, isCartComplete);
    if (cart.count)
        m_subtotalRequestId = GcShopGetSubtotal(cart);
    else if (const StoreCart * storeCart = StoreGetCart())
        ShowTotals({.currency = storeCart->GetCurrency()});
}

void CCheckoutPage::OnAppEvent(const FrameMsgAppEvent & msg) {
    if (msg.code != GC_EVENT_STORE_SUBTOTAL) return;
    const auto & subtotal = *static_cast<const GcShopSubtotal *>(msg.data);
    if (m_subtotalRequestId && subtotal.request == m_subtotalRequestId) OnSubtotal(subtotal, msg);
}

void CCheckoutPage::OnSubtotal(const GcShopSubtotal & subtotal, const FrameMsgAppEvent & msg) {
    SetReadyFlags(READY_SUBTOTAL, !subtotal.result);
    if (subtotal.result == SHOP_PRICES_NOT_READY) {
        StartTimer(TIMER_SUBTOTAL, SUBTOTAL_DELAY_SECONDS);
    } else if (subtotal.result) {
        if (!Child(CHILD_ERROR)) UiErrorShowEvent(Id(), CHILD_ERROR, msg);
    } else {
        ShowTotals(subtotal.totals);
        PayCardSetAcceptedTypes(Child(CHILD_CARD), subtotal);
        FrameInvalidateLayout(Id());
    }
}

// --- purchase

void CCheckoutPage::CopyInputToPaymentAndLockCart(const PayRecordQuery<GcShopPayment> & query) {
    FillShopCart(&query.record.cart);
    PayReadForm(Child(CHILD_CARD), &query.record);
    PayReadForm(Child(CHILD_ADDRESS), &query.record);
    FrameEnable(Child(CHILD_CART), false);
    StartTimer(TIMER_IDLE, IDLE_SECONDS);
}

void CCheckoutPage::OnPurchaseDone(const StorePurchaseDone & done) {
    FrameEnable(Child(CHILD_CART), true);
    if (!done.isSuccessful) return;
    PayCardReset(Child(CHILD_CARD));
    SetReadyFlags(READY_CART, false);
    FrameKillTimer(Id(), TIMER_IDLE);
}

void CCheckoutPage::ClearInput() {
    PayCardClearInput(Child(CHILD_CARD));
    PayAddressClearInput(Child(CHILD_ADDRESS));
    FrameKillTimer(Id(), TIMER_IDLE);
}

void PayCheckoutProc(const FrameMsg & msg) { UiCtlInstanceProc<CCheckoutPage>(msg); }
void PayCheckoutRefresh(FrameId page) { CtlCall(page, &CCheckoutPage::OnCartChanged); }
void PayCheckoutClearInput(FrameId page) { CtlCall(page, &CCheckoutPage::ClearInput); }
