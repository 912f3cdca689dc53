/*
 * Draws the shared hover highlight of icons, added onto what lies beneath.
 */
#include "qv/ui/game/controls/gmiconbtn.h"

void GmIconDrawHovered(FrameId frame, const Rect2f & rect, FrameLayer layer) {
    UiArtDraw(frame, rect, GM_ART_ICON_HOVERED, layer, UI_ART_ADD);
}
