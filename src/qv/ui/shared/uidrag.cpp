/*
 * Chooses a frame's mouse cursor from the skin's art, either by whether the frame is hovered or by
 * the answer to a drop.
 */
#include "qv/ui/shared/uidrag.h"
#include "base/archive/filepath.h"
#include "qv/ui/uiart.h"

static void SetCursor(FrameId frame, const SkinArt & art, Coord2u hotSpot) {
    // Braces do not allow an implicit conversion from unsigned to signed, hence the casts.
    FrameSetCursorFile(frame, FilePath(art.file), {static_cast<i32>(hotSpot.x), static_cast<i32>(hotSpot.y)});
}

void UiDragSetHoverCursor(FrameId frame, bool isHovered) {
    const SkinCursor & cursor = isHovered ? SKIN_CURSOR_GRAB : SKIN_CURSORS[FRAME_CURSOR_ARROW];
    SetCursor(frame, cursor.art, cursor.hotSpot);
}

void UiDragSetDropCursor(FrameId source, u32 dropResult) {
    // Used for accepted and refused drops alike, whereas the hover cursors bring their own hot
    // spot.
    constexpr Coord2u HOT_SPOT = {0, 0};
    if (dropResult) return SetCursor(source, SKIN_CURSOR_DROP, HOT_SPOT);
    SetCursor(source, SKIN_CURSORS[FRAME_CURSOR_ARROW].art, HOT_SPOT);
    // The icon for refused drops is drawn over the arrow.
    FrameCursorBlendFile(source, FilePath(SKIN_CURSOR_REFUSED.file));
}
