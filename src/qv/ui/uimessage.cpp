#include "qv/ui/uimessage.h"
#include "engine/text/text.h"
#include "qv/ui/controls/uictldlg.h"

FrameId UiMessageCreate(FrameId parent, u32 childCode, u32 styles, const CodedChar * text) {
    constexpr struct {
        DlgMsgBtn btn;
        TextId text;
    } BTN_TEXTS[] = {{DLGMSG_BTN_OK, TEXT_OK},
                     {DLGMSG_BTN_CANCEL, TEXT_CANCEL},
                     {DLGMSG_BTN_YES, TEXT_YES},
                     {DLGMSG_BTN_NO, TEXT_NO}};
    if (const FrameId previous = FrameGetChild(parent, childCode)) FrameDestroy(previous);
    const FrameId box = FrameCreate(parent, styles, childCode, UiCtlDlgMsgProc, text);
    if (!box) return FRAME_NONE;
    FrameSubclass(box, UiCtlDlgProc);
    for (const auto & [btn, btnText] : BTN_TEXTS) DlgMsgSetBtnText(box, btn, TextEncode(btnText));
    return box;
}
