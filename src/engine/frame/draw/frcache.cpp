#include "engine/frame/frameint.h"

void          FrameCacheOnCreate(Frame *) {}
void          FrameCacheOnState(Frame *, u32) {}
void          FrameCacheOnDestroy(Frame *) {}
void          FrameCacheDraw(f32) {}
void          FrameCacheInvalidate() {}
void          FrameCacheInvalidateCommands() {}
u32           FrameCacheGetDrawOrder(Frame * frame) { return frame->cache.order; }
FrameDrawList FrameCacheGetDrawList() { return {}; }
u32           FrameCacheGetVersion() { return 0; }
