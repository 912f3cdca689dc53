// uiconfirmname.h - confirms an action that cannot be undone: the button is disabled until the player has typed a
// name.
//
//     const UiConfirmName param = {name, TextEncode(TEXT_DELETE_QUESTION, {{TEXT_STR1, name}}), TEXT_DELETE};
//     const FrameId dialog =
//         FrameCreate(Id(), FRAME_STYLE_MODAL | FRAME_STYLE_POPUP, CHILD_DELETE, UiConfirmNameProc, &param);
//     FrameSubclass(dialog, UiCtlDlgProc);
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"

struct UiConfirmName {  // createParam
    const char16_t * name;
    const CodedChar * text;
    TextId buttonText;
};
struct NameConfirmed {  // not sent if the player cancels
    const char16_t * name;
};
void UiConfirmNameProc(const FrameMsg & msg);
