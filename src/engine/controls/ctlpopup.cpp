#include "engine/controls/ctlpopup.h"
#include <algorithm>
#include <bit>

void CtlPopupSetPlacement(FrameId popup, const CtlPopupPlacement & placement) {
    const FrameId control = FrameGetParent(popup);
    const f32 x = placement.controlRect.x0 + placement.leftOffset,
              belowY = placement.controlRect.y0 + placement.belowOffset,
              aboveY = placement.controlRect.y1 + placement.aboveOffset;
    // y points up, from the lower edge of the screen.
    const f32 spaceBelow = FrameMapPoint(control, {x, belowY}, FRAME_ROOT).y;
    const f32 spaceAbove =
        FrameGetGeometry(FRAME_ROOT).size.y - FrameMapPoint(control, {x, aboveY}, FRAME_ROOT).y;
    f32 maxHeight = std::max({1.0f, spaceBelow, spaceAbove});
    if (placement.maxHeight > 0) maxHeight = std::min(maxHeight, placement.maxHeight);
    const Coord2f size = FrameCalcSize(popup, {placement.width, maxHeight});
    FrameSetRect(popup, {x, size.y <= spaceBelow ? belowY - size.y : aboveY},
                 {placement.width > 0 ? placement.width : size.x, size.y});
}

Rect2f CtlPopupPinRect(FrameId popup, const Rect2f & controlRect) {
    // The popup's user data stores the origin that the control had when the popup opened.
    const Coord2f currentOrigin = FrameMapPoint(FrameGetParent(popup), {0, 0}, FRAME_ROOT);
    const bool isLaidOut = FrameGetGeometry(popup).size.y > 0;  // false after a change of the screen size
    if (!FrameGetUserData(popup) || !isLaidOut) FrameSetUserData(popup, std::bit_cast<uptr>(currentOrigin));
    const auto pinnedOrigin = std::bit_cast<Coord2f>(FrameGetUserData(popup));
    const Coord2f originShift = {pinnedOrigin.x - currentOrigin.x, pinnedOrigin.y - currentOrigin.y};
    return MathRectAdd(controlRect, {originShift.x, originShift.y, originShift.x, originShift.y});
}
