// Icons for sorting and displaying lists of skills.
#include "qv/ui/game/skilllist/skilllistart.h"
#include "sandbox/builder/brush.h"
#include <cmath>

namespace {

void PaintRows(const Brush & b, const Gradient & color) {
    for (const f64 y : {6.0, 11.0, 16.0}) {
        b.FillRect({5, y, 3, 3}, color);
        b.FillRect({10, y, 9, 3}, color);
    }
}
void PaintSquares(const Brush & b, const Gradient & color, f64 side, f64 step) {
    for (f64 y = 5; y + side <= 20; y += step)
        for (f64 x = 5; x + side <= 20; x += step) b.FillRect({x, y, side, side}, color, 1);
}
void PaintStar(const Brush & b, const Gradient & color) {
    b.FillPolygon({{12, 3},
                   {14.5, 9},
                   {21, 9.5},
                   {16, 13.7},
                   {17.6, 20},
                   {12, 16.6},
                   {6.4, 20},
                   {8, 13.7},
                   {3, 9.5},
                   {9.5, 9}},
                  color);
}
void PaintClock(const Brush & b, const Gradient & color, bool hasArrow) {
    b.StrokeCircle({12, 12}, 7.5, color, 2);
    b.StrokeLine({{12, 12}, {12, 7.5}}, color.top, 1.6);
    b.StrokeLine({{12, 12}, {15.5, 13.5}}, color.top, 1.6);
    if (hasArrow) b.FillPolygon({{17, 2.5}, {21.5, 6.5}, {16, 8}}, color);
}
void PaintPerson(const Brush & b, const Gradient & color) {
    b.FillCircle({12, 8}, 3.6, color);
    b.FillPolygon({{5.5, 20}, {7, 14.5}, {10, 12.6}, {14, 12.6}, {17, 14.5}, {18.5, 20}}, color);
}
void PaintCards(const Brush & b, const Gradient & color, u32 count) {
    for (u32 i = 0; i < count; ++i) {
        const f64 offset = 3.0 * i;
        b.FillRect({4 + offset, 4 + offset / 2, 9, 13}, OUTLINE, 1);
        b.FillRect({5 + offset, 5 + offset / 2, 7, 11}, color, 1);
    }
}

void PaintMenuIcon(const Brush & b, u32 cell) {
    const Gradient color =
        cell % 2 ? Gradient{Hex(0xFFF6DC), Hex(0xE0BD74)} : Gradient{Hex(0xD8CBA8), Hex(0x9C8552)};
    switch (cell & ~1u) {
    case SKILL_MENU_ROWS: return PaintRows(b, color);
    case SKILL_MENU_SMALL: return PaintSquares(b, color, 3.4, 5.4);
    case SKILL_MENU_LARGE: return PaintSquares(b, color, 6.4, 8.2);
    case SKILL_MENU_ELITE: return PaintStar(b, color);
    case SKILL_MENU_ATTRIBUTE:  // bars of increasing height
        for (u32 i = 0; i < 4; ++i) b.FillRect({5 + 4.0 * i, 16 - 3.5 * i, 3, 4 + 3.5 * i}, color);
        return;
    case SKILL_MENU_CHAPTER:  // an open book
        b.FillPolygon({{12, 7}, {4, 5}, {4, 17}, {12, 19}}, color);
        b.FillPolygon({{12.8, 7}, {20, 5}, {20, 17}, {12.8, 19}}, color);
        return;
    // a drop
    case SKILL_MENU_COST: return b.FillPolygon({{12, 3}, {18, 13}, {15.5, 19}, {8.5, 19}, {6, 13}}, color);
    case SKILL_MENU_PROFESSION: return PaintPerson(b, color);
    case SKILL_MENU_RECHARGE: return PaintClock(b, color, true);
    case SKILL_MENU_TYPE:
        b.FillCircle({8, 8}, 3.6, color);
        b.FillRect({13.5, 4.5, 7, 7}, color, 1);
        b.FillPolygon({{8, 13}, {12, 20}, {4, 20}}, color);
        b.FillPolygon({{17, 12.5}, {20.5, 16.5}, {17, 20.5}, {13.5, 16.5}}, color);
        return;
    case SKILL_MENU_ACTIVATION: return PaintClock(b, color, false);
    case SKILL_MENU_DECK_OWN: return PaintCards(b, color, 1);
    case SKILL_MENU_DECK_ALL: return PaintCards(b, color, 3);
    }
}

// An arrow down to the skill bar, or up to the descriptions.
void PaintDeckToggle(const Brush & b, u32 cell) {
    const bool isHovered = cell % 2, isOpen = cell / 2;
    const Box button = {4, 1, 56, 12};
    b.Slab(button, {.face = RAISED_FACE, .rim = isHovered ? GOLD_RIM : BRONZE_RIM, .cornerRadius = 4});
    const f64 tipY = isOpen ? 10 : 4, endsY = isOpen ? 5 : 9;
    b.FillPolygon({{26, endsY}, {32, tipY}, {38, endsY}}, isHovered ? Gradient{Hex(0xFFF1CC)} : ICON_GOLD);
}

}  // namespace

void ContentMake() {
    SpriteWrite(SKILL_ART_MENU, PaintMenuIcon);
    SpriteWrite(SKILL_ART_DECK_TOGGLE, PaintDeckToggle);
}
