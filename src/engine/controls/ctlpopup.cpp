#include "engine/controls/ctlpopup.h"
#include <algorithm>

void CtlPopupPut(FrameId popup, const CtlPopupPlace & place) {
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
