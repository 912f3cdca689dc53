// uictlselection.h - an animated outline, which draws the player's attention to a frame.
//
// Add it to the frame by FrameSubclass, or create it as a child that fills the frame.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 UI_SELECTION_LARGE = FRAME_STYLE_EX;  // for large frames: thinner and slower
void UiCtlAnimSelectionProc(const FrameMsg & msg);
