/*
 * Defines the store's buttons as thin layers over UiCtlBtnProc that differ only in caption and
 * style.
 */
#include "qv/ui/store/storebtn.h"
#include "engine/text/text.h"

static void CaptionedBtnProc(const FrameMsg & msg, TextId caption, u32 styles) {
    // Answers just the class query, which names the base and its caption; the base handles the
    // rest. ORing the styles in keeps those already set.
    if (msg.id != FrameMsgClassQuery::ID) return FrameCallBaseProc(msg);
    auto & query = msg.Data<FrameMsgClassQuery>();
    query.baseProc = UiCtlBtnProc;
    query.baseParam = TextEncode(caption);
    *query.styles |= CTLBTN_STYLE_PLAIN | styles;
}
void StoreCancelBtnProc(const FrameMsg & msg) { CaptionedBtnProc(msg, TEXT_CANCEL, CTLBTN_STYLE_CANCEL); }
static constexpr TextId TEXT_NEXT{28}, TEXT_BACK{27}, TEXT_PURCHASE{37736};
void StoreNextBtnProc(const FrameMsg & msg) { CaptionedBtnProc(msg, TEXT_NEXT, CTLBTN_STYLE_DEFAULT); }
void StoreBackBtnProc(const FrameMsg & msg) { CaptionedBtnProc(msg, TEXT_BACK, CTLBTN_STYLE_CANCEL); }
void StorePurchaseBtnProc(const FrameMsg & msg) {
    CaptionedBtnProc(msg, TEXT_PURCHASE, CTLBTN_STYLE_DEFAULT);
}
