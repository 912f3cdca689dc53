// The smallest topic: texts, forms, and one picture.
#include "sandbox/builder/picture.h"

constexpr u32 FILE_ARROW = 8957;

// Its tip is the top left corner. A pointer has no soft edge.
static void WriteArrow() {
    constexpr f64 CORNERS[][2] = {{0, 0}, {0, 25}, {6, 19.5}, {10.5, 29}, {16, 26.5}, {11.8, 18}, {18.5, 18}};
    Canvas        canvas(32, 32);
    cairo_set_antialias(canvas, CAIRO_ANTIALIAS_NONE);
    cairo_translate(canvas, 1, 1);
    for (const auto & corner : CORNERS) cairo_line_to(canvas, corner[0], corner[1]);
    cairo_close_path(canvas);
    PaintKeep(canvas, COLOR_GOLD);
    PaintStroke(canvas, 1, COLOR_OUTLINE);
    PictureWrite(FILE_ARROW, canvas);
}

void ContentMake() { WriteArrow(); }
