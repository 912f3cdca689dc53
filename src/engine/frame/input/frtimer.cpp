#include "engine/frame/frameint.h"

void FrameTimerOnDestroy(Frame *) {}
void FrameTimersUpdate(f32) {}
void FrameSetTimer(FrameId, u32, f32) {}
void FrameKillTimer(FrameId, u32) {}
