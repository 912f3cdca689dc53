#include "qv/ui/shared/dlgnetcancel.h"
#include "engine/text/text.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlview.h"

static constexpr u32 TIMER_SHOW = 0;

void DlgNetCancelProc(const FrameMsg & msg) {
    constexpr f32 SHOW_AFTER_SECONDS = 3;
    constexpr TextId TEXT_WAITING{342};
    switch (msg.id) {
    case FrameMsgClassQuery::ID:
        *msg.Data<FrameMsgClassQuery>().styles |=
            FRAME_STYLE_HIDDEN | DLGMSG_STYLE_CANCEL | DLGMSG_STYLE_KEEP_OPEN;
        msg.Data<FrameMsgClassQuery>().baseProc = UiCtlDlgMsgProc;
        return;
    case FrameMsgCreate::ID:
        DlgMsgSetBtnText(msg.frame, DLGMSG_BTN_CANCEL, TextEncode(TEXT_CANCEL));
        DlgMsgSetText(msg.frame, TextEncode(TEXT_WAITING));
        FrameSetTimer(msg.frame, TIMER_SHOW, SHOW_AFTER_SECONDS);
        FrameSubclass(msg.frame, UiCtlDlgProc);
        return;
    case FrameMsgTimer::ID:
        if (msg.Data<FrameMsgTimer>().code != TIMER_SHOW) break;
        FrameShow(msg.frame, true);
        FrameSetFocus(msg.frame);
        return;
    }
    FrameCallBaseProc(msg);
}
