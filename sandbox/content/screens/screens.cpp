// Icons for the connection quality, and the age rating.
#include "qv/const/constpregame.h"
#include "sandbox/builder/brush.h"

static void PaintSignalBars(const Brush & brush, u32 activeBars, const Color & color) {
    constexpr f64 LEFT = 2, BOTTOM = 14, WIDTH = 3, STEP = 4, HEIGHT_STEP = 3.5;
    for (u32 i = 0; i < 3; ++i) {
        const f64 height = 4 + HEIGHT_STEP * i;
        const Box bar = {LEFT + STEP * i, BOTTOM - height, WIDTH, height};
        brush.FillRect(bar.Inset(-1), OUTLINE);
        brush.FillRect(bar, i < activeBars ? color : Hex(0x3A4048));
    }
}

static void PaintAgeRating(const Brush & brush) {
    brush.FillRect(brush.Bounds(), Hex(0x0C0F14, 0.85f), 10);
    brush.StrokeRect(brush.Bounds().Inset(2), BRONZE_RIM, 9, 2);
    cairo_t * cairo = brush.Cairo();
    cairo_select_font_face(cairo, "DejaVu Sans", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_BOLD);
    cairo_set_source_rgb(cairo, 0.95, 0.88, 0.68);
    cairo_set_font_size(cairo, 56);
    cairo_move_to(cairo, 28, 84);
    cairo_show_text(cairo, "12+");
    cairo_set_font_size(cairo, 13);
    cairo_move_to(cairo, 156, 60);
    cairo_show_text(cairo, "Suitable");
    cairo_move_to(cairo, 156, 78);
    cairo_show_text(cairo, "from 12 on");
}

static void PaintAgeRatingReason(const Brush & brush) {  // crossed swords: the game contains fights
    brush.FillRect(brush.Bounds(), Hex(0x0C0F14, 0.85f), 10);
    brush.StrokeRect(brush.Bounds().Inset(2), BRONZE_RIM, 9, 2);
    for (const f64 side : {1.0, -1.0}) {
        const auto pointAt = [&](f64 x, f64 y) { return Point{64 + side * x, y}; };
        brush.StrokeLine({pointAt(-30, 84), pointAt(30, 24)}, Hex(0xF2E0AD), 7);
        brush.StrokeLine({pointAt(-32, 66), pointAt(-14, 84)}, Hex(0xF2E0AD), 5);
    }
    cairo_t * cairo = brush.Cairo();
    cairo_select_font_face(cairo, "DejaVu Sans", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_BOLD);
    cairo_set_source_rgb(cairo, 0.95, 0.88, 0.68);
    cairo_set_font_size(cairo, 13);
    cairo_move_to(cairo, 38, 110);
    cairo_show_text(cairo, "Fights");
}

void ContentWriteAll() {
    constexpr u32 SIGNAL_BARS_FILE = 277147, DOWNLOAD_ICON_FILE = 8976;
    constexpr Color COLORS[] = {GREEN, ORANGE, RED};
    SpriteWrite(SkinCells(SIGNAL_BARS_FILE, {64, 16}, {16, 16}, 3),
                [&](const Brush & brush, u32 cell) { PaintSignalBars(brush, 3 - cell, COLORS[cell]); });
    SpriteWrite(SkinStretched(DOWNLOAD_ICON_FILE, {16, 16}), [](const Brush & brush, u32) {  // an arrow down
        brush.FillPolygon({{6, 2}, {10, 2}, {10, 7}, {13, 7}, {8, 12}, {3, 7}, {6, 7}}, ICON_GOLD);
        brush.FillRect({3, 13, 10, 2}, ICON_GOLD);
    });
    SpriteWrite(PREGAME_AGE_RATING, [](const Brush & brush, u32) { PaintAgeRating(brush); });
    SpriteWrite(PREGAME_AGE_RATING_REASON, [](const Brush & brush, u32) { PaintAgeRatingReason(brush); });
}
