// uictlbtn.h - buttons in the game's skin. ctlbtn.h has their functions and notifications.
#pragma once
#include "engine/controls/ctlbtn.h"

// A push button with CTLBTN_STYLE_PLAIN, else a check box or only a caption. createParam: coded text. Class flags:
constexpr u32 UI_BTN_LIGHT = 0x1;  // smaller and less prominent
constexpr u32 UI_BTN_WIDE = 0x2;   // at least 100 units wide
constexpr u32 UI_BTN_WIDER = 0x4;  // at least 120 units wide
void UiCtlBtnProc(const FrameMsg & msg);

void UiCtlFlatBtnProc(const FrameMsg & msg);  // its background is only visible while it is hovered or pressed
void UiCtlPlusBtnProc(const FrameMsg & msg);  // "+"
// A light button with the border of a tip. It accepts the messages of a button.
void UiCtlTipBtnProc(const FrameMsg & msg);

// An arrow that expands and collapses the content below it. It notifies like a toggle button.
void UiCtlBtnExpandProc(const FrameMsg & msg);
