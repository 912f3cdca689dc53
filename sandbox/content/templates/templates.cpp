// Icons of templates, in lists and on the template button.
#include "qv/ui/game/templates/tmplart.h"
#include "sandbox/builder/brush.h"

namespace {

constexpr Gradient PAPER = {Hex(0xF0E4C4), Hex(0xC3AD78)};

void PaintSheet(const Brush & b, const Box & box, const Gradient & paper) {
    b.FillRect({box.x - 1, box.y - 1, box.w + 2, box.h + 2}, OUTLINE, 1.5);
    b.FillRect(box, paper, 1);
    for (f64 y = box.y + 2.5; y + 1 < box.Bottom(); y += 2.5)
        b.FillRect({box.x + 1.5, y, box.w - 3, 1}, Hex(0x7A6740, 0.8f));
}
// negative length: points down
void PaintArrow(const Brush & b, const Point & tip, f64 length, const Gradient & color) {
    const f64 step = length > 0 ? 4 : -4;
    b.StrokeLine({{tip.x, tip.y + step}, {tip.x, tip.y + length}}, color.top, 2.5);
    b.FillPolygon({{tip.x, tip.y}, {tip.x + 4, tip.y + step}, {tip.x - 4, tip.y + step}}, color);
}

void PaintListIcon(const Brush & b, u32 cell) {
    if (cell == TMPL_ICON_TEMPLATE) return PaintSheet(b, {3.5, 2, 9, 12}, PAPER);
    constexpr Gradient LEATHER = {Hex(0xC99A5E), Hex(0x7D5427)};
    b.FillRect({1, 4, 6, 4}, OUTLINE, 1);
    b.FillRect({1, 5, 14, 9.5}, OUTLINE, 1);
    b.FillRect({2, 5, 4, 3}, LEATHER);
    b.FillRect({2, 6.5, 12, 7}, LEATHER, 0.5);
    if (cell == TMPL_ICON_UP) PaintArrow(b, {8, 6}, 7, Gradient{Hex(0xFFF1CC)});
}

void PaintMenuIcon(const Brush & b, u32 cell) {
    const bool isOpen = cell % 2;
    const Gradient color = isOpen ? Gradient{Hex(0xFFF6DC)} : ICON_GOLD,
                   paper = isOpen ? Gradient{Hex(0xFFF8E4), Hex(0xDCC794)} : PAPER;
    switch (cell / 2) {
    case TMPL_MENU_LOAD: PaintSheet(b, {4, 4, 10, 15}, paper); return PaintArrow(b, {17.5, 19}, -12, color);
    case TMPL_MENU_SAVE: PaintSheet(b, {4, 4, 10, 15}, paper); return PaintArrow(b, {17.5, 5}, 12, color);
    case TMPL_MENU_MANAGE: PaintSheet(b, {8, 3, 10, 13}, paper); return PaintSheet(b, {5, 7, 10, 13}, paper);
    case TMPL_MENU_CODE:
        b.StrokeLine({{9, 7}, {4.5, 12}, {9, 17}}, color.top, 2);
        b.StrokeLine({{15, 7}, {19.5, 12}, {15, 17}}, color.top, 2);
        return;
    default: return PaintSheet(b, {6.5, 4, 11, 16}, paper);
    }
}

}  // namespace

void ContentMake() {
    SpriteWrite(TMPL_ART_LIST, PaintListIcon);
    SpriteWrite(TMPL_ART_MENU, PaintMenuIcon);
}
