// The pictures above lists of skills: how they can be sorted and shown.
#include "qv/ui/game/skilllist/skilllistart.h"
#include "sandbox/builder/brush.h"
#include <cmath>

namespace {

void Rows(const Brush & b, const Gradient & ink) {
    for (const f64 y : {6.0, 11.0, 16.0}) {
        b.FillRect({5, y, 3, 3}, ink);
        b.FillRect({10, y, 9, 3}, ink);
    }
}
void Squares(const Brush & b, const Gradient & ink, f64 side, f64 step) {
    for (f64 y = 5; y + side <= 20; y += step)
        for (f64 x = 5; x + side <= 20; x += step) b.FillRect({x, y, side, side}, ink, 1);
}
void Star(const Brush & b, const Gradient & ink) {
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
            ink);
}
void Clock(const Brush & b, const Gradient & ink, bool turns) {
    b.StrokeCircle({12, 12}, 7.5, ink, 2);
    b.StrokeLine({{12, 12}, {12, 7.5}}, ink.top, 1.6);
    b.StrokeLine({{12, 12}, {15.5, 13.5}}, ink.top, 1.6);
    if (turns) b.FillPolygon({{17, 2.5}, {21.5, 6.5}, {16, 8}}, ink);
}
void Person(const Brush & b, const Gradient & ink) {
    b.FillCircle({12, 8}, 3.6, ink);
    b.FillPolygon({{5.5, 20}, {7, 14.5}, {10, 12.6}, {14, 12.6}, {17, 14.5}, {18.5, 20}}, ink);
}
void Cards(const Brush & b, const Gradient & ink, u32 count) {
    for (u32 i = 0; i < count; ++i) {
        const f64 shift = 3.0 * i;
        b.FillRect({4 + shift, 4 + shift / 2, 9, 13}, OUTLINE, 1);
        b.FillRect({5 + shift, 5 + shift / 2, 7, 11}, ink, 1);
    }
}

void PaintCell(const Brush & b, u32 cell) {
    const Gradient ink = cell % 2 ? Gradient{Hex(0xFFF6DC), Hex(0xE0BD74)} : Gradient{Hex(0xD8CBA8), Hex(0x9C8552)};
    switch (cell & ~1u) {
    case SKILL_MENU_ROWS: return Rows(b, ink);
    case SKILL_MENU_SMALL: return Squares(b, ink, 3.4, 5.4);
    case SKILL_MENU_LARGE: return Squares(b, ink, 6.4, 8.2);
    case SKILL_MENU_ELITE: return Star(b, ink);
    case SKILL_MENU_ATTRIBUTE:  // bars that rise
        for (u32 i = 0; i < 4; ++i) b.FillRect({5 + 4.0 * i, 16 - 3.5 * i, 3, 4 + 3.5 * i}, ink);
        return;
    case SKILL_MENU_CHAPTER:  // an open book
        b.FillPolygon({{12, 7}, {4, 5}, {4, 17}, {12, 19}}, ink);
        b.FillPolygon({{12.8, 7}, {20, 5}, {20, 17}, {12.8, 19}}, ink);
        return;
    case SKILL_MENU_COST: return b.FillPolygon({{12, 3}, {18, 13}, {15.5, 19}, {8.5, 19}, {6, 13}}, ink);  // a drop
    case SKILL_MENU_PROFESSION: return Person(b, ink);
    case SKILL_MENU_RECHARGE: return Clock(b, ink, true);
    case SKILL_MENU_TYPE:
        b.FillCircle({8, 8}, 3.6, ink);
        b.FillRect({13.5, 4.5, 7, 7}, ink, 1);
        b.FillPolygon({{8, 13}, {12, 20}, {4, 20}}, ink);
        b.FillPolygon({{17, 12.5}, {20.5, 16.5}, {17, 20.5}, {13.5, 16.5}}, ink);
        return;
    case SKILL_MENU_ACTIVATION: return Clock(b, ink, false);
    case SKILL_MENU_DECK_OWN: return Cards(b, ink, 1);
    case SKILL_MENU_DECK_ALL: return Cards(b, ink, 3);
    }
}

void Toggle(const Brush & b, u32 cell) {  // an arrow down to the bar, or up to the words
    const bool isHovered = cell % 2, isOpen = cell / 2;
    const Box button = {4, 1, 56, 12};
    b.Slab(button, {.face = RAISED_FACE, .rim = isHovered ? GOLD_RIM : BRONZE_RIM, .cornerRadius = 4});
    const f64 tip = isOpen ? 10 : 4, ends = isOpen ? 5 : 9;
    b.FillPolygon({{26, ends}, {32, tip}, {38, ends}}, isHovered ? Gradient{Hex(0xFFF1CC)} : ICON_GOLD);
}

}  // namespace

void ContentMake() {
    SpriteWrite(SKILL_ART_MENU, PaintCell);
    SpriteWrite(SKILL_ART_DECK_TOGGLE, Toggle);
}
