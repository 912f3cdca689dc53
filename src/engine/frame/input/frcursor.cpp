#include "engine/frame/frameint.h"

void FrameCursorOnCreate(Frame *) {}
void FrameCursorOnDestroy(Frame *) {}
void FrameCursorUpdate() {}
void FrameCursorDraw() {}
void FrameCursorOnScreenSize() {}
bool FrameIsDragImage(const Frame *) { return false; }

void    FrameSetSystemCursorFile(FrameCursor, const char16_t *, Coord2i) {}
void    FrameSetCursor(FrameId, FrameCursor) {}
void    FrameSetCursorFile(FrameId, const char16_t *, Coord2i) {}
void    FrameCursorBlendFile(FrameId, const char16_t *) {}
void    FrameCursorBlendTexture(FrameId, HGrTexture) {}
void    FrameClearCursor(FrameId) {}
void    FrameShowCursor(bool) {}
FrameId FrameDragImageCreate(u32, FrameProc, const void *, const Coord2f &, const Coord2f &) {
    return FRAME_NONE;
}
void FrameDragImageDestroy() {}
