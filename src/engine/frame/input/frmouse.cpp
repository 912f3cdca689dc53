#include "engine/frame/frameint.h"

void FrameMouseOnStack(Frame *) {}
void FrameMouseOnState(Frame *, u32) {}
void FrameMouseOnDestroy(Frame *) {}
void FrameMouseHoverChanged() {}
void FrameMouseUpdateHover() {}

void    FrameSetMouseFlags(FrameId, FrameMouseBits, FrameMouseBits) {}
FrameId FrameGetMouseFocus() { return FRAME_NONE; }
void    FrameDragStart(FrameId, const FrameDragDesc &) {}
void    FrameDragCancel() {}
