// uidrag.h - how the pointer looks over what can be dragged, and while it is.
#pragma once
#include "engine/frame/frame.h"

void UiDragShowHand(FrameId frame, bool isOver);        // it can be taken
void UiDragShowTarget(FrameId source, u32 dragResult);  // of FrameMsgDragMove: 0, it cannot go there
