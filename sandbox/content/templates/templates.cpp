// Icons of templates, in lists and on the template button.
#include "qv/ui/game/templates/tmplart.h"
#include "sandbox/builder/brush.h"

namespace {

// Light at the top, darker below. PaintMenuIcon swaps it for a brighter pair in an open cell.
constexpr Gradient PAPER = {Hex(0xF0E4C4), Hex(0xC3AD78)};

// The outline box is 1 larger on each side and drawn first, so that a rim of it stays visible
// around the paper.
void PaintSheet(const Brush & brush, const Box & box, const Gradient & paper) {
    brush.FillRect({box.x - 1, box.y - 1, box.w + 2, box.h + 2}, OUTLINE, 1.5);
    brush.FillRect(box, paper, 1);
    // Lines of writing, 1 high and 2.5 apart, end before they touch the lower edge. A sheet from y
    // = 2 to 14 gets them at 4.5, 7, 9.5 and 12.
    for (f64 y = box.y + 2.5; y + 1 < box.Bottom(); y += 2.5)
        brush.FillRect({box.x + 1.5, y, box.w - 3, 1}, Hex(0x7A6740, 0.8f));
}
// negative length: points down
void PaintArrow(const Brush & brush, const Point & tip, f64 length, const Gradient & color) {
    // The head takes the sign of the length, so that its base lies on the shaft. Tip y = 19 and
    // length -12 put the base at 15 and the tail at 7.
    const f64 headLength = length > 0 ? 4 : -4;
    brush.StrokeLine({{tip.x, tip.y + headLength}, {tip.x, tip.y + length}}, color.top, 2.5);
    brush.FillPolygon({{tip.x, tip.y}, {tip.x + 4, tip.y + headLength}, {tip.x - 4, tip.y + headLength}},
                      color);
}

void PaintListIcon(const Brush & brush, u32 cell) {
    if (cell == TMPL_ICON_TEMPLATE) return PaintSheet(brush, {3.5, 2, 9, 12}, PAPER);
    constexpr Gradient LEATHER = {Hex(0xC99A5E), Hex(0x7D5427)};  // of a folder
    // Both outlines come before the leather, else the body's outline would cut through the tab.
    brush.FillRect({1, 4, 6, 4}, OUTLINE, 1);
    brush.FillRect({1, 5, 14, 9.5}, OUTLINE, 1);
    brush.FillRect({2, 5, 4, 3}, LEATHER);
    brush.FillRect({2, 6.5, 12, 7}, LEATHER, 0.5);
    if (cell == TMPL_ICON_UP) PaintArrow(brush, {8, 6}, 7, Gradient{Hex(0xFFF1CC)});
}

void PaintMenuIcon(const Brush & brush, u32 cell) {
    // Cells come in pairs, closed and then open: cell 5 is the open look of entry 2.
    const bool isOpen = cell % 2;
    const Gradient color = isOpen ? Gradient{Hex(0xFFF6DC)} : ICON_GOLD,
                   paper = isOpen ? Gradient{Hex(0xFFF8E4), Hex(0xDCC794)} : PAPER;
    switch (cell / 2) {
    case TMPL_MENU_LOAD:
        PaintSheet(brush, {4, 4, 10, 15}, paper);
        return PaintArrow(brush, {17.5, 19}, -12, color);
    case TMPL_MENU_SAVE:
        PaintSheet(brush, {4, 4, 10, 15}, paper);
        return PaintArrow(brush, {17.5, 5}, 12, color);
    case TMPL_MENU_MANAGE:
        // The rear sheet comes first, since the front one overlaps it.
        PaintSheet(brush, {8, 3, 10, 13}, paper);
        return PaintSheet(brush, {5, 7, 10, 13}, paper);
    case TMPL_MENU_CODE:
        brush.StrokeLine({{9, 7}, {4.5, 12}, {9, 17}}, color.top, 2);
        brush.StrokeLine({{15, 7}, {19.5, 12}, {15, 17}}, color.top, 2);
        return;
    default: return PaintSheet(brush, {6.5, 4, 11, 16}, paper);
    }
}

}  // namespace

void ContentWriteAll() {
    SpriteWrite(TMPL_ART_LIST, PaintListIcon);
    SpriteWrite(TMPL_ART_MENU, PaintMenuIcon);
}
