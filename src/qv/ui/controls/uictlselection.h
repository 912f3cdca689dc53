// uictlselection.h - sparks that run around a frame, so that the player looks there.
//
// Put on top of the frame with FrameSubclass, or created as a child over all of it.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 UI_SELECTION_LARGE = FRAME_STYLE_EX;  // around large frames: a thinner line, and slower
void UiCtlAnimSelectionProc(const FrameMsg & msg);
