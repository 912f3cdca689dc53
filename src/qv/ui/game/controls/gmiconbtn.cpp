#include "qv/ui/game/controls/gmiconbtn.h"

void GmIconDrawHot(FrameId frame, const Rect2f & rect, FrameLayer layer) {
    UiArtDraw(frame, rect, GM_ART_ICON_HOT, layer, UI_ART_ADD);
}
