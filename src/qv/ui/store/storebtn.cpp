#include "qv/ui/store/storebtn.h"
#include "engine/text/text.h"

static void CaptionedBtnProc(const FrameMsg & msg, TextId caption, u32 styles) {
    if (msg.id != FrameMsgClassQuery::ID) return FrameCallBaseProc(msg);
    auto & query = msg.Data<FrameMsgClassQuery>();
    query.baseProc = UiCtlBtnProc;
    query.baseParam = TextEncode(caption);
    *query.styles |= CTLBTN_STYLE_PLAIN | styles;
}
void StoreCancelBtnProc(const FrameMsg & msg) { CaptionedBtnProc(msg, TEXT_CANCEL, CTLBTN_STYLE_CANCEL); }
void StoreNextBtnProc(const FrameMsg & msg) { CaptionedBtnProc(msg, TextId{28}, CTLBTN_STYLE_DEFAULT); }
void StoreBackBtnProc(const FrameMsg & msg) { CaptionedBtnProc(msg, TextId{27}, CTLBTN_STYLE_CANCEL); }
void StorePurchaseBtnProc(const FrameMsg & msg) {
    CaptionedBtnProc(msg, TextId{37736}, CTLBTN_STYLE_DEFAULT);
}
