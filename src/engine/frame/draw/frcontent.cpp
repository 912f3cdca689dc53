#include "engine/frame/frameint.h"

void FrameContentOnCreate(Frame *) {}
void FrameContentOnStack(Frame *) {}
void FrameContentOnState(Frame *, u32) {}
void FrameContentOnDestroy(Frame *) {}
void FrameContentOnLayout(Frame *, FrameLayoutChange) {}
void FrameContentInvalidate(Frame *, u32) {}
void FrameContentUpdate(f32) {}

void FrameContentClear(FrameId) {}
void FrameContentClearLayers(FrameId, u32) {}
void FrameContentRequest(FrameId, u32, uptr, const Rect2f &, FrameLayer, HGrModel *) {}
void FrameDefProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }

f32  FrameGetOpacity(FrameId) { return 1; }
void FrameSetOpacity(FrameId, f32) {}
void FrameFadeOpacity(FrameId, f32, f32, f32, FrameFade) {}
