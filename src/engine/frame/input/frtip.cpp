#include "engine/frame/frameint.h"

void FrameTipOnDestroy(Frame *) {}
bool FrameIsTip(const Frame *) { return false; }
void FrameSetTip(FrameId, u32, FrameProc, const void *, u32) {}
void FrameSetTipPlacement(FrameId, FrameTipAnchor, FrameTipAnchor, const Coord2f &) {}
void FrameClearTip(FrameId) {}
bool FrameHasTip(FrameId) { return false; }
