// Mouse cursors for dragging, using and attacking. Texels are either opaque or transparent.
#include "sandbox/content/shared/icons.h"

static void PaintOutlined(const Brush & brush, std::initializer_list<Point> outer,
                          std::initializer_list<Point> inner) {
    cairo_set_antialias(brush.Cairo(), CAIRO_ANTIALIAS_NONE);
    brush.FillPolygon(outer, OUTLINE);
    brush.FillPolygon(inner, ICON_GOLD);
}

// An open hand.
static void PaintGrabCursor(const Brush & brush, u32) {
    PaintOutlined(brush,
                  {{2, 12},
                   {5, 10},
                   {6, 4},
                   {9, 3},
                   {10, 8},
                   {11, 1},
                   {14, 1},
                   {15, 8},
                   {17, 3},
                   {20, 4},
                   {19, 10},
                   {22, 8},
                   {24, 10},
                   {21, 20},
                   {18, 28},
                   {8, 28},
                   {5, 20}},
                  {{4, 12.6},
                   {6.6, 12},
                   {7, 5.4},
                   {8.4, 5},
                   {10, 12},
                   {11.8, 3},
                   {13.4, 3},
                   {14.4, 11.6},
                   {17.4, 5},
                   {18.6, 5.4},
                   {17.6, 13},
                   {21.6, 10},
                   {22.4, 11},
                   {19.4, 20},
                   {17, 26.6},
                   {9, 26.6},
                   {6.4, 19}});
}

// A closed hand next to an arrow.
static void PaintDropCursor(const Brush & brush, u32) {
    // the arrow
    PaintOutlined(brush, {{0, 0}, {11, 11}, {4.8, 11.4}, {0, 16}}, {{1.2, 3}, {8, 9.8}, {4, 10}, {1.2, 13}});
    // the hand
    PaintOutlined(brush, {{12, 15}, {15, 12}, {25, 12}, {28, 16}, {27, 24}, {24, 29}, {16, 29}, {12, 22}},
                  {{13.4, 16},
                   {16, 13.4},
                   {24.4, 13.4},
                   {26.6, 16.6},
                   {25.8, 23.4},
                   {23, 27.6},
                   {17, 27.6},
                   {13.4, 21.6}});
    for (const f64 x : {16.5, 20.0, 23.5}) brush.StrokeLine({{x, 13.6}, {x, 18.4}}, OUTLINE, 1);
}

// A sword that points to the target.
static void PaintAttackCursor(const Brush & brush, u32) {
    PaintOutlined(brush,
                  {{0, 0},
                   {5.5, 1.5},
                   {17, 13},
                   {21, 9},
                   {24, 12},
                   {20, 16},
                   {28, 24},
                   {28, 28},
                   {24, 28},
                   {16, 20},
                   {12, 24},
                   {9, 21},
                   {13, 17},
                   {1.5, 5.5}},
                  {{1.5, 1.5},
                   {5.4, 3.2},
                   {16.9, 14.6},
                   {21, 10.7},
                   {22.3, 12},
                   {18.2, 16},
                   {26.7, 24.5},
                   {26.7, 26.7},
                   {24.5, 26.7},
                   {16, 18.2},
                   {12, 22.3},
                   {10.7, 21},
                   {14.6, 16.9},
                   {3.2, 5.4}});
}

// A "forbidden" sign next to the arrow.
static void PaintRefusedCursor(const Brush & brush, u32) {
    cairo_set_antialias(brush.Cairo(), CAIRO_ANTIALIAS_NONE);
    brush.StrokeCircle({22, 23}, 8, OUTLINE, 5);
    brush.StrokeLine({{17, 18}, {27, 28}}, OUTLINE, 5);
    brush.StrokeCircle({22, 23}, 7, RED, 2.4);
    brush.StrokeLine({{18, 19}, {26, 27}}, RED, 2.6);
}

void WriteDragAndAttackCursors() {
    SpriteWrite(SKIN_CURSOR_GRAB.art, PaintGrabCursor);
    SpriteWrite(SKIN_CURSOR_DROP, PaintDropCursor);
    SpriteWrite(SKIN_CURSOR_ATTACK, PaintAttackCursor);
    SpriteWrite(SKIN_CURSOR_REFUSED, PaintRefusedCursor);
}
