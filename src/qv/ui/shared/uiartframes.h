// uiartframes.h - frame classes that only draw an image.
#pragma once
#include "engine/frame/frame.h"

void UiPanelProc(const FrameMsg & msg);       // a framed panel
void UiBulletProc(const FrameMsg & msg);      // subclasses a text: draws a bullet before its first line
void UiCheckImageProc(const FrameMsg & msg);  // subclasses a button: draws a switch instead of the button

// The age rating and its reason, which some countries require by law.
void UiRatingProc(const FrameMsg & msg);
void UiRatingReasonProc(const FrameMsg & msg);

// The buttons that replace a title bar. Without one of these styles, the button is the one that closes the program.
constexpr u32 UI_CAPTION_MINIMIZE = 0x800000;
constexpr u32 UI_CAPTION_RESTORE = 0x1000000;
void UiCaptionButtonProc(const FrameMsg & msg);
