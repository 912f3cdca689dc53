// What was bought, and for how much.
#include "base/rtl/str.h"
#include "engine/controls/ctldef.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/store/checkout/checkout.h"
#include "qv/ui/store/storecontrols.h"
#include <algorithm>

namespace {

class CDone final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }
    void Show(const GcShopPurchased & purchased, bool isByPhone);

private:
    enum ChildCode : u32 {
        CHILD_GO_ON,
        CHILD_CLOSE,
        CHILD_ORDER,
        CHILD_TOTALS,
    };
    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & size) override;
    void GoOn() {
        StorePlayClick();
        Notify(StoreGoOn{});
    }
    void Leave() {
        StorePlayClick();
        Notify(StoreLeave{});
    }
};

}  // namespace

// As wide as its view, so that lines stand in the middle of that.
static void OrderProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID) {
        msg.Data<FrameMsgClassQuery>().baseProc = CtlTextProc;
        return;
    }
    FrameCallBaseProc(msg);
    if (msg.id == FrameMsgMeasure::ID)
        msg.Data<FrameMsgMeasure>().size.x = msg.Data<FrameMsgMeasure>().limit.x;
}

void CDone::OnCreate(FrameParam) {
    constexpr TextId TEXT_GO_ON{38394}, TEXT_CLOSE{38393};
    static constexpr CtlViewPage ORDER = {CTLTEXT_STYLE_CENTRE, OrderProc};
    FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_ORDER, UiCtlViewProc,
                &ORDER, u"Order");
    FrameSubclass(FrameCreate(Id(), 0, CHILD_TOTALS, StoreTotalsProc, nullptr, u"Totals"), StorePanelProc);
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_GO_ON, UiCtlBtnProc, TextEncode(TEXT_GO_ON), u"BtnGoOn");
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_CLOSE, UiCtlBtnProc, TextEncode(TEXT_CLOSE), u"BtnClose");
    When(CHILD_GO_ON, &CDone::GoOn);
    When(CHILD_CLOSE, &CDone::Leave);
}

void CDone::Show(const GcShopPurchased & purchased, bool isByPhone) {
    constexpr TextId TEXT_ORDER{34894};
    char16_t order[12];
    StrPrintf(order, ArrayLength(order), u"%u", purchased.order);
    const CodedChar * text = TextAppend(TextEncode(TEXT_ORDER, {{TEXT_STR1, order}}), TEXT_LINE_BREAK);
    const auto tell = [&](u32 product, u32 count) {
        char16_t times[16];
        StrPrintf(times, ArrayLength(times), u"%u × ", count);
        text = TextAppend(text, TEXT_LINE_BREAK);
        if (count > 1) text = TextAppend(text, TEXT_PLAIN, {{TEXT_STR1, times}});
        text = TextAppend(text, ConstStoreGet(product).nameText);
    };
    if (const StoreCart * cart = StoreGetCart(); cart && isByPhone)
        tell(cart->GetPhoneProduct(), 1);
    else if (cart)
        for (const StoreCart::Entry & entry : cart->Entries()) tell(entry.product, entry.count);
    CtlTextSetCodedText(CtlViewGetPage(Child(CHILD_ORDER)), text);
    StoreTotalsSet(Child(CHILD_TOTALS), purchased.totals);
    FrameInvalidateLayout(Id());
}

void CDone::OnSize(const FrameMsgSize & size) {
    constexpr f32 WIDTH = 420, BTN_HEIGHT = 28, GAP = 16;
    const f32 width = std::min(WIDTH, size.size.x - 2 * GAP), left = (size.size.x - width) / 2;
    const f32 totals = FrameCalcSize(Child(CHILD_TOTALS), {width, 0}).y;
    const f32 room = std::max(1.0f, size.size.y - totals - BTN_HEIGHT - 5 * GAP);
    const f32 order = std::min(room, FrameCalcSize(Child(CHILD_ORDER), {width, 0}).y);
    const f32 top = size.size.y - std::max(GAP, (size.size.y - order - totals - BTN_HEIGHT - 3 * GAP) / 2);
    FrameSetRect(Child(CHILD_ORDER), {left, top - order}, {width, order});
    const f32 below = top - order - GAP - totals, btn = (width - GAP) / 2;
    FrameSetRect(Child(CHILD_TOTALS), {left, below}, {width, totals});
    FrameSetRect(Child(CHILD_GO_ON), {left, below - 2 * GAP - BTN_HEIGHT}, {btn, BTN_HEIGHT});
    FrameSetRect(Child(CHILD_CLOSE), {left + btn + GAP, below - 2 * GAP - BTN_HEIGHT}, {btn, BTN_HEIGHT});
}

void PayDoneProc(const FrameMsg & msg) { UiCtlInstanceProc<CDone>(msg); }
void PayDoneShow(FrameId page, const GcShopPurchased & purchased, bool isByPhone) {
    CtlCall(page, &CDone::Show, purchased, isByPhone);
}
