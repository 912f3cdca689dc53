// uictltip.h - the small panels that float over the rest.
//
// UiCtlTipProc is the look of tips, of menus that drop down, and of other popups; UiCtlSetTint colours it.
// UiCtlHintProc is the balloon that tells a player what to do next.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 UI_TIP_CLOSE = 0x1;  // a close box
void UiCtlTipProc(const FrameMsg & msg);

constexpr u32 UI_HINT_CLOSE = 0x1;
constexpr u32 UI_HINT_WARNING = 0x2;
constexpr u32 UI_HINT_MINOR = 0x4;  // of things that the player may well ignore
void UiCtlHintProc(const FrameMsg & msg);
