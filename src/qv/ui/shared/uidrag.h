// uidrag.h - mouse cursors for dragging.
#pragma once
#include "engine/frame/frame.h"

void UiDragSetHoverCursor(FrameId frame, bool isHovered);  // a hand over something that can be dragged
// isDropAccepted: the `result` of FrameMsgDragMove, 0 if the frame below the mouse refuses the drop
void UiDragSetDropCursor(FrameId source, u32 isDropAccepted);
