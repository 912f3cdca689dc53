// Icons for sorting and displaying lists of skills.
#include "qv/ui/game/skilllist/skilllistart.h"
#include "sandbox/builder/brush.h"
#include <cmath>

namespace {

void PaintRows(const Brush & brush, const Gradient & color) {
    for (const f64 y : {6.0, 11.0, 16.0}) {
        brush.FillRect({5, y, 3, 3}, color);
        brush.FillRect({10, y, 9, 3}, color);
    }
}
void PaintSquares(const Brush & brush, const Gradient & color, f64 side, f64 step) {
    for (f64 y = 5; y + side <= 20; y += step)
        for (f64 x = 5; x + side <= 20; x += step) brush.FillRect({x, y, side, side}, color, 1);
}
void PaintStar(const Brush & brush, const Gradient & color) {
    brush.FillPolygon({{12, 3},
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

enum ClockArrow {
    WITHOUT_ARROW,
    WITH_ARROW
};

void PaintClock(const Brush & brush, const Gradient & color, ClockArrow arrow) {
    brush.StrokeCircle({12, 12}, 7.5, color, 2);
    brush.StrokeLine({{12, 12}, {12, 7.5}}, color.top, 1.6);
    brush.StrokeLine({{12, 12}, {15.5, 13.5}}, color.top, 1.6);
    if (arrow == WITH_ARROW) brush.FillPolygon({{17, 2.5}, {21.5, 6.5}, {16, 8}}, color);
}
void PaintPerson(const Brush & brush, const Gradient & color) {
    brush.FillCircle({12, 8}, 3.6, color);
    brush.FillPolygon({{5.5, 20}, {7, 14.5}, {10, 12.6}, {14, 12.6}, {17, 14.5}, {18.5, 20}}, color);
}
void PaintCards(const Brush & brush, const Gradient & color, u32 count) {
    for (u32 i = 0; i < count; ++i) {
        const f64 offset = 3.0 * i;
        brush.FillRect({4 + offset, 4 + offset / 2, 9, 13}, OUTLINE, 1);
        brush.FillRect({5 + offset, 5 + offset / 2, 7, 11}, color, 1);
    }
}

void PaintMenuIcon(const Brush & brush, u32 cell) {
    const Gradient color =
        cell % 2 ? Gradient{Hex(0xFFF6DC), Hex(0xE0BD74)} : Gradient{Hex(0xD8CBA8), Hex(0x9C8552)};
    switch (cell & ~1u) {
    case SKILL_MENU_ROWS: return PaintRows(brush, color);
    case SKILL_MENU_SMALL: return PaintSquares(brush, color, 3.4, 5.4);
    case SKILL_MENU_LARGE: return PaintSquares(brush, color, 6.4, 8.2);
    case SKILL_MENU_ELITE: return PaintStar(brush, color);
    case SKILL_MENU_ATTRIBUTE:  // bars of increasing height
        for (u32 i = 0; i < 4; ++i) brush.FillRect({5 + 4.0 * i, 16 - 3.5 * i, 3, 4 + 3.5 * i}, color);
        return;
    case SKILL_MENU_CHAPTER:  // an open book
        brush.FillPolygon({{12, 7}, {4, 5}, {4, 17}, {12, 19}}, color);
        brush.FillPolygon({{12.8, 7}, {20, 5}, {20, 17}, {12.8, 19}}, color);
        return;
    // a drop
    case SKILL_MENU_COST:
        return brush.FillPolygon({{12, 3}, {18, 13}, {15.5, 19}, {8.5, 19}, {6, 13}}, color);
    case SKILL_MENU_PROFESSION: return PaintPerson(brush, color);
    case SKILL_MENU_RECHARGE: return PaintClock(brush, color, WITH_ARROW);
    case SKILL_MENU_TYPE:
        brush.FillCircle({8, 8}, 3.6, color);
        brush.FillRect({13.5, 4.5, 7, 7}, color, 1);
        brush.FillPolygon({{8, 13}, {12, 20}, {4, 20}}, color);
        brush.FillPolygon({{17, 12.5}, {20.5, 16.5}, {17, 20.5}, {13.5, 16.5}}, color);
        return;
    case SKILL_MENU_ACTIVATION: return PaintClock(brush, color, WITHOUT_ARROW);
    case SKILL_MENU_DECK_OWN: return PaintCards(brush, color, 1);
    case SKILL_MENU_DECK_ALL: return PaintCards(brush, color, 3);
    }
}

// An arrow down to the skill bar, or up to the descriptions.
void PaintDeckToggle(const Brush & brush, u32 cell) {
    const bool isHovered = cell % 2, isOpen = cell / 2;
    const Box button = {4, 1, 56, 12};
    brush.DrawPanel(button,
                    {.face = RAISED_FACE, .rim = isHovered ? GOLD_RIM : BRONZE_RIM, .cornerRadius = 4});
    const f64 tipY = isOpen ? 10 : 4, endsY = isOpen ? 5 : 9;
    brush.FillPolygon({{26, endsY}, {32, tipY}, {38, endsY}},
                      isHovered ? Gradient{Hex(0xFFF1CC)} : ICON_GOLD);
}

}  // namespace

void ContentWriteAll() {
    SpriteWrite(SKILL_ART_MENU, PaintMenuIcon);
    SpriteWrite(SKILL_ART_DECK_TOGGLE, PaintDeckToggle);
}
