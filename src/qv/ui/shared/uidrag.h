// uidrag.h - mouse cursors for dragging.
#pragma once
#include "engine/frame/frame.h"

void UiDragSetHoverCursor(FrameId frame, bool isHovered = true);  // a hand over something that can be dragged
// dropResult: FrameMsgDragMove::result; 0: the frame below the mouse refuses the drop
void UiDragSetDropCursor(FrameId source, u32 dropResult);
