// uictltip.h - small panels over other windows.
//
// UiCtlTipProc is the skin of tips, drop-down menus and other popups; UiCtlSetTint sets its colour. UiCtlHintProc is
// the balloon of a hint, which tells the player what to do next.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 UI_TIP_CLOSE = 0x1;  // with a close button
void UiCtlTipProc(const FrameMsg & msg);

constexpr u32 UI_HINT_CLOSE = 0x1;
constexpr u32 UI_HINT_WARNING = 0x2;
constexpr u32 UI_HINT_MINOR = 0x4;  // less prominent
void UiCtlHintProc(const FrameMsg & msg);
