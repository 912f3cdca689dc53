// The confirmation page: order number and total of a purchase.
#include "base/rtl/str.h"
#include "engine/controls/ctldef.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/store/checkout/checkout.h"
#include "qv/ui/store/storecontrols.h"
#include <algorithm>

namespace {

class CPurchaseDonePage final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }
    void ShowPurchase(const GcShopPurchased & purchased);

private:
    enum ChildCode : u32 {
        CHILD_CONTINUE,
        CHILD_CLOSE,
        CHILD_ORDER,
        CHILD_TOTALS,
    };
    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void ContinueShopping() {
        StorePlayClick();
        Notify(StoreContinueShopping{});
    }
    void Leave() {
        StorePlayClick();
        Notify(StoreLeave{});
    }
};

}  // namespace

void CPurchaseDonePage::OnCreate(FrameParam) {
    constexpr TextId TEXT_CONTINUE{38394}, TEXT_CLOSE{38393};
    FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | CTLTEXT_STYLE_CENTRE, CHILD_ORDER, CtlTextProc);
    FrameSubclass(FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_TOTALS, StoreTotalsProc, nullptr, u"Totals"),
                  StorePanelProc);
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_CONTINUE, UiCtlBtnProc, TextEncode(TEXT_CONTINUE),
                u"BtnGoOn");
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_CLOSE, UiCtlBtnProc, TextEncode(TEXT_CLOSE), u"BtnClose");
    HandleChild(CHILD_CONTINUE, &CPurchaseDonePage::ContinueShopping);
    HandleChild(CHILD_CLOSE, &CPurchaseDonePage::Leave);
}

void CPurchaseDonePage::ShowPurchase(const GcShopPurchased & purchased) {
    constexpr TextId TEXT_ORDER{34894};
    char16_t orderNumber[12];
    StrPrintf(orderNumber, ArrayLength(orderNumber), u"%u", purchased.orderNumber);
    CtlTextSetCodedText(Child(CHILD_ORDER), TextEncode(TEXT_ORDER, {{TEXT_STR1, orderNumber}}));
    StoreTotalsSet(Child(CHILD_TOTALS), purchased.totals);
    FrameInvalidateLayout(Id());
}

void CPurchaseDonePage::OnSize(const FrameMsgSize & msg) {
    constexpr f32 MAX_WIDTH = 420, BTN_HEIGHT = 28, GAP = 16;
    const f32 width = std::min(MAX_WIDTH, msg.size.x - 2 * GAP), left = (msg.size.x - width) / 2;
    const f32 totalsHeight = FrameCalcSize(Child(CHILD_TOTALS), {.x = width}).y;
    const f32 orderHeight = FrameCalcSize(Child(CHILD_ORDER), {.x = width}).y;
    const f32 top =
        msg.size.y - std::max(GAP, (msg.size.y - orderHeight - totalsHeight - BTN_HEIGHT - 3 * GAP) / 2);
    FrameSetRect(Child(CHILD_ORDER), {left, top - orderHeight}, {width, orderHeight});
    const f32 totalsBottom = top - orderHeight - GAP - totalsHeight, btnWidth = (width - GAP) / 2;
    FrameSetRect(Child(CHILD_TOTALS), {left, totalsBottom}, {width, totalsHeight});
    FrameSetRect(Child(CHILD_CONTINUE), {left, totalsBottom - 2 * GAP - BTN_HEIGHT}, {btnWidth, BTN_HEIGHT});
    FrameSetRect(Child(CHILD_CLOSE), {left + btnWidth + GAP, totalsBottom - 2 * GAP - BTN_HEIGHT},
                 {btnWidth, BTN_HEIGHT});
}

void PayDoneProc(const FrameMsg & msg) { UiCtlInstanceProc<CPurchaseDonePage>(msg); }
void PayDoneShowPurchase(FrameId page, const GcShopPurchased & purchased) {
    CtlCall(page, &CPurchaseDonePage::ShowPurchase, purchased);
}
