// Mouse cursors: 32 x 32 texels, without partial transparency.
#include "sandbox/content/skin/skin.h"

// Fills the outer polygon first and the inner one over it, so the border is whatever part of the
// outer shape the inner one leaves uncovered. The inner points must therefore stay inside the
// outer ones.
static void PaintOutlined(const Brush & brush, std::initializer_list<Point> outer,
                          std::initializer_list<Point> inner, const Gradient & gradient) {
    // Set before the fills: without antialiasing a texel is either painted or left alone, which
    // keeps the edges free of partial transparency. Fractions such as 9.6 merely decide which
    // texels count as inside.
    cairo_set_antialias(brush.Cairo(), CAIRO_ANTIALIAS_NONE);
    brush.FillPolygon(outer, OUTLINE);
    brush.FillPolygon(inner, gradient);
}

static void PaintArrowCursor(const Brush & brush, u32) {
    PaintOutlined(brush, {{0, 0}, {16, 16}, {9.6, 16.6}, {13.6, 24.6}, {9.4, 26.4}, {5.6, 18.2}, {0, 23}},
                  {{1.2, 3}, {12.8, 14.8}, {7.6, 15.2}, {12, 23.8}, {9.9, 24.8}, {6, 16}, {1.2, 20.2}},
                  {Hex(0xFFF1CC), Hex(0xC29E55)});
}

static void PaintHandCursor(const Brush & brush, u32) {
    PaintOutlined(brush,
                  {{6, 1},
                   {8, 0},
                   {11, 1},
                   {12, 3},
                   {12, 9},
                   {22, 12},
                   {24, 15},
                   {23, 22},
                   {20, 28},
                   {9, 28},
                   {7, 24},
                   {1, 17},
                   {1, 14},
                   {4, 13},
                   {6, 15}},
                  {{7, 2},
                   {9, 1.4},
                   {10.6, 2.4},
                   {10.8, 10.4},
                   {21, 13.4},
                   {22.6, 15.4},
                   {21.6, 21.6},
                   {19, 26.8},
                   {10, 26.8},
                   {8.4, 23.4},
                   {2.6, 16.6},
                   {2.8, 15},
                   {4.2, 14.6},
                   {7.2, 17.6}},
                  {Hex(0xFFF1CC), Hex(0xC29E55)});
}

// A double arrow along a unit vector.
static void PaintResizeArrow(const Brush & brush, f64 directionX, f64 directionY) {
    // Turns arrow coordinates into texels around the centre (16, 16). For the vertical arrow,
    // direction (0, 1), the point (-5, -7) becomes x = 16 + 7 = 23 and y = 16 - 5 = 11.
    const auto pointAt = [&](f64 along, f64 across) {
        return Point{16 + directionX * along - directionY * across,
                     16 + directionY * along + directionX * across};
    };
    // The tips lie 13 texels from the centre, so a horizontal arrow spans 3 to 29 and stays within
    // the 32 texels.
    PaintOutlined(brush,
                  {pointAt(-13, 0), pointAt(-5, -7), pointAt(-5, -3), pointAt(5, -3), pointAt(5, -7),
                   pointAt(13, 0), pointAt(5, 7), pointAt(5, 3), pointAt(-5, 3), pointAt(-5, 7)},
                  {pointAt(-11.4, 0), pointAt(-6.2, -4.6), pointAt(-6.2, -1.6), pointAt(6.2, -1.6),
                   pointAt(6.2, -4.6), pointAt(11.4, 0), pointAt(6.2, 4.6), pointAt(6.2, 1.6),
                   pointAt(-6.2, 1.6), pointAt(-6.2, 4.6)},
                  {Hex(0xFFF1CC), Hex(0xC29E55)});
}
// Half the square root of two, which gives the diagonal directions length 1 and their arrows the
// same size as the straight ones.
static constexpr f64 DIAGONAL = 0.70710678;
static void PaintResizeHorizontal(const Brush & brush, u32) { PaintResizeArrow(brush, 1, 0); }
static void PaintResizeVertical(const Brush & brush, u32) { PaintResizeArrow(brush, 0, 1); }
// Y grows downwards, so the negative Y points to the upper right.
static void PaintResizeDiagonalUp(const Brush & brush, u32) { PaintResizeArrow(brush, DIAGONAL, -DIAGONAL); }
static void PaintResizeDiagonalDown(const Brush & brush, u32) { PaintResizeArrow(brush, DIAGONAL, DIAGONAL); }

void WriteCursorSprites() {
    // Shapes are matched to SKIN_CURSORS by index, so a change in the order of that table has to
    // be repeated here.
    SpriteWrite(SKIN_CURSORS[0].art, PaintArrowCursor);
    SpriteWrite(SKIN_CURSORS[1].art, PaintHandCursor);
    SpriteWrite(SKIN_CURSORS[2].art, PaintResizeHorizontal);
    SpriteWrite(SKIN_CURSORS[3].art, PaintResizeVertical);
    SpriteWrite(SKIN_CURSORS[4].art, PaintResizeDiagonalUp);
    SpriteWrite(SKIN_CURSORS[5].art, PaintResizeDiagonalDown);
}
