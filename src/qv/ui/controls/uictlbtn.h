// uictlbtn.h - the game's buttons: the engine's button (ctlbtn.h, which has its functions and notifications) in the skin.
#pragma once
#include "engine/controls/ctlbtn.h"

// With CTLBTN_STYLE_PLAIN a push button; without it a check box or a caption alone. createParam: coded text.
constexpr u32 UI_BTN_LIGHT = 0x1;  // class flags: a smaller, quieter one,
constexpr u32 UI_BTN_WIDE = 0x2;   // one at least 100 wide,
constexpr u32 UI_BTN_WIDER = 0x4;  // or 120
void UiCtlBtnProc(const FrameMsg & msg);

void UiCtlFlatBtnProc(const FrameMsg & msg);  // has a face only while something happens to it
void UiCtlPlusBtnProc(const FrameMsg & msg);  // "+"
// A light button in the frame of a tip. It takes a button's messages.
void UiCtlTipBtnProc(const FrameMsg & msg);

// An arrow that opens and closes what lies below it. It notifies as a toggle does.
void UiCtlBtnExpandProc(const FrameMsg & msg);
