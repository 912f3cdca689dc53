#include "qv/ui/store/checkout/paywait.h"
#include "engine/text/text.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictltext.h"

FrameId PayWaitDialogCreate(FrameId parent, u32 childCode) {
    constexpr TextId TEXT_WAIT{41250};
    if (const FrameId previousDialog = FrameGetChild(parent, childCode)) FrameDestroy(previousDialog);
    const FrameId dialog = FrameCreate(parent, FRAME_STYLE_MODAL | FRAME_STYLE_POPUP, childCode, CtlTextProc,
                                       TextEncode(TEXT_WAIT));
    if (dialog) FrameSubclass(dialog, UiCtlDlgProc);
    return dialog;
}
