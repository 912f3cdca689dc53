// ctlpopup.h - positions the list or menu that a control opens: below the control, or above it near the bottom of the
// screen.
//
// A long popup is cut to the larger of both spaces, and should scroll. It must not cover the control: otherwise the
// click that opens it would also select an item.
#pragma once
#include "engine/frame/frame.h"

struct CtlPopupPlacement {
    Rect2f controlRect;   // the control's rectangle, in its own coordinates
    f32 leftOffset = 0;   // from the box's left edge to the popup's
    f32 belowOffset = 0;  // from the box's lower edge to the popup's upper edge
    f32 aboveOffset = 0;  // from the box's upper edge to the popup's lower edge
    f32 width = 0;        // 0: automatic
    f32 maxHeight = 0;    // maximum; 0: limited by the screen
};
// Popup: a child of the control.
void CtlPopupSetPlacement(FrameId popup, const CtlPopupPlacement & placement);

// Returns the rectangle at its screen position from when the popup opened. So the popup stays where it is if the
// control moves while the player chooses an item. Call it in each layout of the control. Uses the popup's user data.
Rect2f CtlPopupPinRect(FrameId popup, const Rect2f & controlRect);
