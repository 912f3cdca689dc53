// ctlpopup.h - where the list or menu lies that a control opens: below it, or above it where the screen ends.
//
// A long one is cut to the larger side, and scrolls if it can: over the control it would lie under the pointer, and the
// click that opens it would choose.
#pragma once
#include "engine/frame/frame.h"

struct CtlPopupPlacement {
    Rect2f box;      // of the control, in itself
    f32 left = 0;    // from the box's edges: the popup's left one,
    f32 below = 0;   // its upper one when it opens downwards,
    f32 above = 0;   // the lower one when it opens upwards
    f32 width = 0;   // 0: its own
    f32 height = 0;  // at most; 0: as there is room
};
void CtlPopupSetPlacement(FrameId popup, const CtlPopupPlacement & place);  // a child of the control

// The box as it stood on the screen when the popup opened. Others may move what the control lies in while somebody
// chooses: the row under his pointer stays. The control asks for its layout whenever it has moved. Takes the popup's
// user data.
Rect2f CtlPopupPinBox(FrameId popup, const Rect2f & box);
