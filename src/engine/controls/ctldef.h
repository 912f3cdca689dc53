// ctldef.h - base classes for controls and dialogs, which manage the keyboard focus.
//
// The base class of most controls is CtlDefProc. Tab and Shift+Tab move the focus between the tab stops of a dialog.
// If a dialog comes to the front without the focus, its first tab stop gets it.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 CTL_STYLE_TAB_STOP = 0x1000;  // gets the focus by Tab and by clicks

void CtlDefProc(const FrameMsg & msg);
void CtlDefDlgProc(const FrameMsg & msg);

constexpr u32 CTL_COLOR_DISABLED = 0xFF808080;  // text colour of disabled controls without a skin
