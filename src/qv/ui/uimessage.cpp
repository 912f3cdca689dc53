#include "qv/ui/uimessage.h"
#include "engine/text/text.h"
#include "qv/ui/controls/uictldlg.h"

FrameId UiMessageCreate(FrameId parent, u32 childCode, u32 styles, const CodedChar * text) {
    constexpr struct {
        DlgMsgBtn btn;
        TextId text;
    } BTNS[] = {{DLGMSG_BTN_OK, TextId{23}},
                {DLGMSG_BTN_CANCEL, TextId{24}},
                {DLGMSG_BTN_YES, TextId{25}},
                {DLGMSG_BTN_NO, TextId{26}}};
    const FrameId box = FrameCreate(parent, styles, childCode, UiCtlDlgMsgProc, text);
    if (!box) return FRAME_NONE;
    FrameSubclass(box, UiCtlDlgProc);
    for (const auto & each : BTNS) DlgMsgSetBtnText(box, each.btn, TextEncode(each.text));
    return box;
}
