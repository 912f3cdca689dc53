// What the login shows: the name of the game, the frame of a cell on the card with codes, and the licence agreements.
#include "sandbox/builder/brush.h"
#include <string>

// Letters of old gold over a soft shadow, with a ray of light below them.
static void Logo(const Brush & b, const char * name, f64 baseline) {
    constexpr f64 SIZE = 66;
    cairo_t *     to = b.Cairo();
    cairo_select_font_face(to, "DejaVu Serif", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_BOLD);
    cairo_set_font_size(to, SIZE);
    cairo_text_extents_t extents;
    cairo_text_extents(to, name, &extents);
    const f64  x = (b.All().w - extents.width) / 2 - extents.x_bearing;
    const auto Text = [&](f64 dx, f64 dy) {
        cairo_move_to(to, x + dx, baseline + dy);
        cairo_text_path(to, name);
    };
    for (f64 reach = 7; reach >= 1; reach -= 2) {
        Text(0, 2);
        cairo_set_source_rgba(to, 0, 0, 0, 0.22);
        cairo_set_line_width(to, reach * 2);
        cairo_set_line_join(to, CAIRO_LINE_JOIN_ROUND);
        cairo_stroke(to);
    }
    cairo_pattern_t * gold = cairo_pattern_create_linear(0, baseline - SIZE * 0.75, 0, baseline);
    cairo_pattern_add_color_stop_rgb(gold, 0, 1.00, 0.95, 0.78);
    cairo_pattern_add_color_stop_rgb(gold, 0.55, 0.85, 0.70, 0.40);
    cairo_pattern_add_color_stop_rgb(gold, 0.60, 0.62, 0.46, 0.22);
    cairo_pattern_add_color_stop_rgb(gold, 1, 0.93, 0.80, 0.52);
    Text(0, 0);
    cairo_set_source(to, gold);
    cairo_fill_preserve(to);
    cairo_set_source_rgba(to, 0.20, 0.13, 0.05, 0.9);
    cairo_set_line_width(to, 1.2);
    cairo_stroke(to);
    cairo_pattern_destroy(gold);
    const f64 y = baseline + 14, middle = b.All().w / 2;
    b.Shape({{middle - 190, y}, {middle, y - 1.2}, {middle + 190, y}, {middle, y + 1.2}}, GOLD);
    b.Shape({{middle - 5, y}, {middle, y - 5}, {middle + 5, y}, {middle, y + 5}}, INK);
}

// All parts of the world have one agreement here, each language too.
static void Licences() {
    constexpr u32 FIRST = 144741;
    constexpr u32 OTHERS[] = {144742, 144743, 144744, 144745, 144746, 151419,
                              156332, 156337, 276452, 331960, 350944};
    ContentWrite(FIRST, ContentSource("licence.txt"));
    for (const u32 file : OTHERS) ContentLink(file, FIRST);
}

void ContentMake() {
    constexpr const char * NAME = "THALVENAR";
    ArtWrite(SkinWhole(134737, {512, 128}), [&](const Brush & b, u32) { Logo(b, NAME, 84); });
    for (const u32 file : {164309, 199311})
        ArtWrite(SkinWhole(file, {512, 256}), [&](const Brush & b, u32) { Logo(b, NAME, 150); });
    ArtWrite(SkinWhole(282827, {32, 32}),
             [](const Brush & b, u32) { b.Rim(b.All(), Fade(BRONZE_RIM, 0.7f)); });
    Licences();
}
