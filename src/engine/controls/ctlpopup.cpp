#include "engine/controls/ctlpopup.h"
#include <algorithm>
#include <bit>

void CtlPopupSetPlacement(FrameId popup, const CtlPopupPlacement & place) {
    const FrameId control = FrameGetParent(popup);
    const f32 x = place.box.x0 + place.left, top = place.box.y0 + place.below,
              low = place.box.y1 + place.above;
    const f32 roomBelow = FrameMapPoint(control, {x, top}, FRAME_ROOT).y;
    const f32 roomAbove =
        FrameGetGeometry(FRAME_ROOT).size.y - FrameMapPoint(control, {x, low}, FRAME_ROOT).y;
    f32 most = std::max({1.0f, roomBelow, roomAbove});
    if (place.height > 0) most = std::min(most, place.height);
    const Coord2f size = FrameCalcSize(popup, {place.width, most});
    FrameSetRect(popup, {x, size.y <= roomBelow ? top - size.y : low},
                 {place.width > 0 ? place.width : size.x, size.y});
}

Rect2f CtlPopupPinBox(FrameId popup, const Rect2f & box) {
    const Coord2f now = FrameMapPoint(FrameGetParent(popup), {0, 0}, FRAME_ROOT);
    const bool isLaidOut =
        FrameGetGeometry(popup).size.y > 0;  // not when the screen has just got another size
    if (!FrameGetUserData(popup) || !isLaidOut) FrameSetUserData(popup, std::bit_cast<uptr>(now));
    const auto then = std::bit_cast<Coord2f>(FrameGetUserData(popup));
    const Coord2f by = {then.x - now.x, then.y - now.y};
    return MathRectAdd(box, {by.x, by.y, by.x, by.y});
}
