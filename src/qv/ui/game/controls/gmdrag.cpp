/*
 * Tells a drag from a click by how far the pointer moves after a left press, and manages the drag
 * image. TryBeginDrag and Release both clear the pressed flag, so one press ends as a drag or as a
 * click, not both.
 */
#include "qv/ui/game/controls/gmdrag.h"

void GmDragSource::Press(const FrameMouse & mouse) {
    m_isPressed = mouse.button == FRAME_BUTTON_LEFT;
    m_pressPoint = mouse.point;
}

bool GmDragSource::TryBeginDrag(const FrameMouse & mouse) {
    constexpr f32 MAX_CLICK_DISTANCE = 3;  // movement during a normal click
    const f32 dx = mouse.point.x - m_pressPoint.x, dy = mouse.point.y - m_pressPoint.y;
    // Compares squared lengths: a move of (2, 2) gives 8 < 9 and stays a click, (3, 0) gives 9 and
    // starts the drag.
    if (!m_isPressed || dx * dx + dy * dy < MAX_CLICK_DISTANCE * MAX_CLICK_DISTANCE) return false;
    m_isPressed = false;
    return true;
}

bool GmDragSource::Release() {
    const bool isClick = m_isPressed;
    m_isPressed = false;
    return isClick;
}

void GmDragStart(FrameId source, const FrameDragDesc & drag, const Coord2f & imageSize, FrameProc imageProc,
                 FrameParam imageParam) {
    FrameDragImageCreate(FRAME_STYLE_NONE, imageProc, imageParam, imageSize,
                         {imageSize.x / 2, imageSize.y / 2});
    FrameDragStart(source, drag);
}

void GmDragEnd(FrameId source) {
    FrameDragImageDestroy();
    if (FrameIsValid(source)) FrameClearCursor(source);
}
