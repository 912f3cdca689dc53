// uiartframes.h - small classes that are little more than a picture.
#pragma once
#include "engine/frame/frame.h"

void UiPanelProc(const FrameMsg & msg);       // a framed panel
void UiBulletProc(const FrameMsg & msg);      // on top of a text: a bullet before its first line
void UiCheckImageProc(const FrameMsg & msg);  // on top of a button: a switch in the place of its face

// Where the law wants it said: from which age on one may play, and why not before.
void UiRatingProc(const FrameMsg & msg);
void UiRatingReasonProc(const FrameMsg & msg);

// The buttons in the corner of the whole interface: it closes the program,
constexpr u32 UI_CAPTION_MINIMIZE = 0x800000;  // ... unless one of these styles says otherwise
constexpr u32 UI_CAPTION_RESTORE = 0x1000000;
void UiCaptionButtonProc(const FrameMsg & msg);
