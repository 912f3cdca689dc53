// uidrag.h - mouse cursors for dragging.
#pragma once
#include "engine/frame/frame.h"

void UiDragSetHoverCursor(FrameId frame, bool isOver);  // a hand over something that can be dragged
// dragResult: of FrameMsgDragMove; 0: cannot be dropped here.
void UiDragSetDropCursor(FrameId source, u32 dragResult);
