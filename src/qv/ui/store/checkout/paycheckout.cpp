// The page on which a player buys by card. The total beside the button is always the server's, for the cart that is there:
// until it has come, nothing can be bought.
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

class CCheckout final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }
    void CartChanged();
    void Wipe();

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
        TIMER_GONE,
    };
    enum Ready : u32 {
        READY_ADDRESS = 1,
        READY_CARD = 2,
        READY_SUBTOTAL = 4,
        READY_COUNTS = 8,
        READY_ALL = 15,
    };
    static constexpr f32 SOON = 1, GONE = 600;  // seconds

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & size) override;
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnAppEvent(const FrameMsgAppEvent & msg) override;

    void Restart(Timer timer, f32 seconds) { FrameSetTimer(Id(), timer, seconds); }
    void Set(u32 ready, bool isReady);
    void AskSubtotal();
    void TakeSubtotal(const GcShopSubtotal & subtotal, const FrameMsgAppEvent & msg);
    void ShowTotals(const GcShopTotals & totals) {
        StoreTotalsSet(Child(CHILD_TOTALS), totals);
        FrameSetOpacity(Child(CHILD_TOTALS), 1);
    }
    void Write(const PayAsk<GcShopPayment> & ask);
    void Finish(const StorePurchaseDone & done);
    void Follow(u32 child, const FormChanged & form) {
        Set(child == CHILD_CARD ? READY_CARD : READY_ADDRESS, form.isComplete);
        Restart(TIMER_GONE, GONE);
    }

    u32 m_ready = 0;
    u32 m_request = 0;  // the newest one; 0: the cart has changed since
};

// False: something in it has no count yet.
bool TakeCart(GcShopCart * taken) {
    const StoreCart * cart = StoreGetCart();
    bool isWhole = true;
    if (!cart) return false;
    for (const StoreCart::Entry & entry : cart->Entries()) {
        isWhole = isWhole && entry.count;
        if (!entry.count || taken->count == SHOP_MAX_CART_ENTRIES) continue;
        taken->codes[taken->count] = StoreProductCode(entry.product);
        taken->counts[taken->count++] = entry.count;
    }
    return isWhole;
}

}  // namespace

void CCheckout::OnCreate(FrameParam) {
    constexpr TextId TEXT_NOTE{37711};
    for (const u32 form : {CHILD_CARD, CHILD_ADDRESS}) HandleChild(form, &CCheckout::Follow);
    HandleChild<ErrorRetry>(CHILD_ERROR, &CCheckout::AskSubtotal);
    Handle<PayAsk<GcShopPayment>>(&CCheckout::Write);
    Listen<StorePurchaseDone>(&CCheckout::Finish);
    FrameSubscribe<FrameMsgAppEvent>(Id());
    FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_CARD, PayCardProc, nullptr, u"Card");
    FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_ADDRESS, PayAddressProc, nullptr, u"Address");
    FrameCreate(Id(), STORE_CART_LIST_COMPACT, CHILD_CART, StoreCartListProc, nullptr, u"Cart");
    FrameSubclass(FrameCreate(Id(), 0, CHILD_TOTALS, StoreTotalsProc, nullptr, u"Totals"), StorePanelProc);
    FrameCreate(Id(), 0, CHILD_NOTE, CtlTextProc, TextEncode(TEXT_NOTE));
    Restart(TIMER_SUBTOTAL, 0);
}

void CCheckout::OnSize(const FrameMsgSize & size) {
    constexpr f32 BETWEEN = 16, MARGIN = 12;
    const f32 width = std::max(1.0f, (size.size.x - 2 * MARGIN - BETWEEN) / 2),
              right = MARGIN + width + BETWEEN;
    const f32 note = FrameCalcSize(Child(CHILD_NOTE), {2 * width, 0}).y;
    const f32 totals = FrameCalcSize(Child(CHILD_TOTALS), {width, 0}).y, top = size.size.y - MARGIN;
    const f32 forms = std::max(FrameCalcSize(Child(CHILD_CARD), {width, 0}).y,
                               FrameCalcSize(Child(CHILD_ADDRESS), {width, 0}).y);
    const f32 bottom = MARGIN + note + MARGIN, below = std::max(1.0f, top - forms - MARGIN - bottom);
    FrameSetRect(Child(CHILD_CARD), {MARGIN, top - forms}, {width, forms});
    FrameSetRect(Child(CHILD_ADDRESS), {right, top - forms}, {width, forms});
    FrameSetRect(Child(CHILD_CART), {MARGIN, bottom}, {width, below});
    FrameSetRect(Child(CHILD_TOTALS), {right, bottom + std::max(0.0f, below - totals)}, {width, totals});
    FrameSetRect(Child(CHILD_NOTE), {MARGIN, MARGIN}, {2 * width + BETWEEN, note});
}

void CCheckout::Set(u32 ready, bool isReady) {
    const u32 now = isReady ? m_ready | ready : m_ready & ~ready;
    if (std::exchange(m_ready, now) != now) Notify(FormChanged{now == READY_ALL});
}

// --- what it costs

void CCheckout::CartChanged() {
    constexpr f32 OLD = 0.35f;  // until the server has counted anew
    FrameSetOpacity(Child(CHILD_TOTALS), OLD);
    m_request = 0;
    Set(READY_SUBTOTAL, false);
    Restart(TIMER_SUBTOTAL, SOON);
}

void CCheckout::OnTimer(const FrameMsgTimer & timer) {
    if (timer.code == TIMER_SUBTOTAL) return AskSubtotal();
    if (timer.code == TIMER_GONE) Notify(PlayerIdle{});
}

void CCheckout::AskSubtotal() {
    GcShopCart cart;
    Set(READY_COUNTS, TakeCart(&cart));
    if (cart.count)
        m_request = GcShopGetSubtotal(cart);
    else if (const StoreCart * shown = StoreGetCart())
        ShowTotals({.currency = shown->GetCurrency()});
}

void CCheckout::OnAppEvent(const FrameMsgAppEvent & msg) {
    if (msg.code != GC_EVENT_STORE_SUBTOTAL) return;
    const auto & subtotal = *static_cast<const GcShopSubtotal *>(msg.data);
    if (m_request && subtotal.request == m_request) TakeSubtotal(subtotal, msg);
}

void CCheckout::TakeSubtotal(const GcShopSubtotal & subtotal, const FrameMsgAppEvent & msg) {
    Set(READY_SUBTOTAL, !subtotal.result);
    if (subtotal.result == SHOP_PRICES_NOT_READY) {
        Restart(TIMER_SUBTOTAL, SOON);
    } else if (subtotal.result) {
        if (!Child(CHILD_ERROR)) UiErrorShowEvent(Id(), CHILD_ERROR, msg);
    } else {
        ShowTotals(subtotal.totals);
        PayCardOffer(Child(CHILD_CARD), subtotal);
        FrameInvalidateLayout(Id());
    }
}

// --- the purchase

void CCheckout::Write(const PayAsk<GcShopPayment> & ask) {
    TakeCart(&ask.record.cart);
    PayRead(Child(CHILD_CARD), &ask.record);
    PayRead(Child(CHILD_ADDRESS), &ask.record);
    FrameEnable(Child(CHILD_CART), false);
    Restart(TIMER_GONE, GONE);
}

void CCheckout::Finish(const StorePurchaseDone & done) {
    FrameEnable(Child(CHILD_CART), true);
    if (!done.isGood) return;
    PayCardReset(Child(CHILD_CARD));
    Set(READY_COUNTS, false);
    FrameKillTimer(Id(), TIMER_GONE);
}

void CCheckout::Wipe() {
    PayCardForget(Child(CHILD_CARD));
    PayAddressForget(Child(CHILD_ADDRESS));
    FrameKillTimer(Id(), TIMER_GONE);
}

void PayCheckoutProc(const FrameMsg & msg) { UiCtlInstanceProc<CCheckout>(msg); }
void PayCheckoutRefresh(FrameId page) { CtlCall(page, &CCheckout::CartChanged); }
void PayCheckoutForget(FrameId page) { CtlCall(page, &CCheckout::Wipe); }
