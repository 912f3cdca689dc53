// ctldef.h - what all controls do, and what a dialog does for those in it: the keyboard's focus.
//
// Most controls stand on CtlDefProc. Tab and Shift with Tab go through the controls of a dialog that are tab stops;
// so does a dialog that comes to the front without the focus in it.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 CTL_STYLE_TAB_STOP = 0x1000;  // takes the keyboard's focus by Tab and by a click

void CtlDefProc(const FrameMsg & msg);
void CtlDefDlgProc(const FrameMsg & msg);

constexpr u32 CTL_COLOR_DISABLED = 0xFF808080;  // of texts, where no skin says otherwise
