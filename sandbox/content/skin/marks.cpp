// Lines, bullets, message icons, and glow effects.
#include "sandbox/content/skin/skin.h"
#include <algorithm>
#include <cmath>

static constexpr f64 PI = 3.14159265358979;

// --- lines

static void PaintLine(const Brush & brush, u32) { brush.FillRect(brush.Bounds(), Fade(BRONZE, 0.55)); }
static void PaintLineStrong(const Brush & brush, u32) { brush.FillRect(brush.Bounds(), Fade(GOLD, 0.8)); }
static void PaintLineThick(const Brush & brush, u32) {  // the five texels at each end are not stretched
    // The bands below fill rows 6 to 9, whose middle is y + 0.5 = 8; the diamonds at the ends are
    // centred there.
    const f64 width = brush.Bounds().w, y = 7.5;
    brush.FillRect({2, 6, width - 4, 1}, Fade(OUTLINE, 0.8));
    brush.FillRect({2, 7, width - 4, 1}, GOLD);
    brush.FillRect({2, 8, width - 4, 1}, BRONZE);
    brush.FillRect({2, 9, width - 4, 1}, Fade(OUTLINE, 0.6));
    // The diamonds reach 1.5 texels to either side: 0.5 to 3.5 on the left and width - 3 to width
    // on the right. Both thus stay within the five texels that keep their shape.
    for (const f64 x : {2.0, width - 1.5}) {
        brush.FillPolygon({{x - 1.5, y + 0.5}, {x, y - 4}, {x + 1.5, y + 0.5}, {x, y + 5}}, OUTLINE);
        brush.FillPolygon({{x - 1, y + 0.5}, {x, y - 2.6}, {x + 1, y + 0.5}, {x, y + 3.6}}, GOLD_RIM);
    }
}

// --- bullets

static void PaintBullet(const Brush & brush, u32 isOpen) {
    // Three nested diamonds around the centre. The second argument is the cell, and a value other
    // than zero gives the open bullet.
    const Point centre = {6, 6};
    brush.FillPolygon({{centre.x - 5, centre.y},
                       {centre.x, centre.y - 5},
                       {centre.x + 5, centre.y},
                       {centre.x, centre.y + 5}},
                      OUTLINE);
    brush.FillPolygon({{centre.x - 3.6, centre.y},
                       {centre.x, centre.y - 3.6},
                       {centre.x + 3.6, centre.y},
                       {centre.x, centre.y + 3.6}},
                      isOpen ? BRONZE_RIM : GOLD_RIM);
    // Covers the middle of the diamond, so that a ring remains which is 3.6 - 2 = 1.6 texels wide
    // from tip to tip.
    if (isOpen)
        brush.FillPolygon({{centre.x - 2, centre.y},
                           {centre.x, centre.y - 2},
                           {centre.x + 2, centre.y},
                           {centre.x, centre.y + 2}},
                          INSET_FILL);
}
static void PaintTextBullet(const Brush & brush, u32) {
    const Point centre = {7.5, 10.5};  // at the height of lower-case letters
    brush.FillPolygon({{centre.x - 4.5, centre.y},
                       {centre.x, centre.y - 4.5},
                       {centre.x + 4.5, centre.y},
                       {centre.x, centre.y + 4.5}},
                      Fade(OUTLINE, 0.85));
    brush.FillPolygon({{centre.x - 3.2, centre.y},
                       {centre.x, centre.y - 3.2},
                       {centre.x + 3.2, centre.y},
                       {centre.x, centre.y + 3.2}},
                      GOLD_RIM);
}

// --- glow effects with additive blending: black adds nothing

// Two waves of sparks. The texture repeats horizontally.
static void PaintAnimatedOutline(const Brush & brush, u32) {
    // The glow is blended onto black, so fading a colour darkens it, and untouched texels add
    // nothing.
    brush.FillRect(brush.Bounds(), BLACK);
    // The length of the repeat. Two whole cosine waves fit into it, so the column after the last
    // equals column 0. For a width of 128 the sparks peak at 0 and 64 and vanish at 32 and 96.
    const f64 width = brush.Bounds().w + 1;
    for (f64 x = 0; x < width; ++x) {
        // The fifth power narrows the wave to short sparks: 1 stays 1, but 0.5 drops to about
        // 0.03.
        const f64 wave = 0.5 + 0.5 * std::cos(x / width * 4 * PI), spark = std::pow(wave, 5);
        for (f64 y = 0; y < 16; ++y) {
            // Falls off with the square of the distance from the middle of the 16 rows: about 0.88
            // in rows 7 and 8, and about 0.004 in rows 0 and 15.
            const f64 distance = std::abs(y - 7.5) / 8, brightness = (1 - distance) * (1 - distance);
            // The upper strip holds the sparks, which turn from gold towards white near their
            // centres.
            brush.FillRect({x, y, 1, 1}, Fade(Mix(GOLD, WHITE, spark * (1 - distance)), spark * brightness));
            // The lower strip, 16 rows further down, is a steady gold band that does not depend on
            // the wave.
            brush.FillRect({x, y + 16, 1, 1}, Fade(GOLD, 0.45 * brightness));
        }
    }
}

static void PaintBottomBar(const Brush & brush, u32) {
    const Box bounds = brush.Bounds();
    // Painted before the lines, because rows 8 and 9 of the bar are covered by the bronze and
    // outline lines below.
    brush.FillRect({0, 8, bounds.w, bounds.h - 8}, Gradient{Hex(0x1F252E, 0.95), Hex(0x0C0F14, 0.95)});
    // Rows 0 to 5 hold the shadow that the bar casts upwards, darkest next to the bar.
    brush.FillRect({0, 0, bounds.w, 6}, Gradient{CLEAR, Fade(BLACK, 0.45)});
    brush.FillRect({0, 6, bounds.w, 1}, OUTLINE);
    brush.FillRect({0, 7, bounds.w, 1}, GOLD);
    brush.FillRect({0, 8, bounds.w, 1}, BRONZE);
    brush.FillRect({0, 9, bounds.w, 1}, OUTLINE);
}

// The left end of a glow along the upper edge of the screen. The last column is stretched for its middle.
static void PaintGlowBand(const Brush & brush, u32) {
    const Box bounds = brush.Bounds();
    for (f64 x = 0; x < bounds.w; ++x) {
        // Rises smoothly to 1 at three quarters of the width and stays there, so stretching the
        // last column shows no seam. In a width of 64, column 24 gives a fraction of 0.5 and a
        // fade of 0.5, and columns from 48 on give 1.
        const f64 fraction = std::min(1.0, x / (bounds.w * 0.75)),
                  fadeX = fraction * fraction * (3 - 2 * fraction);
        for (f64 y = 0; y < bounds.h; ++y) {
            // Used squared below, so the glow gathers at the upper edge: half way down, a quarter
            // of its strength is left.
            const f64 fadeY = 1 - y / bounds.h;
            brush.FillRect({x, y, 1, 1}, Hex(0x5F7FA8, static_cast<f32>(0.12 * fadeX * fadeY * fadeY)));
        }
    }
}

// --- icons of message boxes: a symbol on a metal shield

static void PaintShield(const Brush & brush, const Gradient & face, const Gradient & rim) {
    // Fills the shield shrunk by the inset, with the gradient running from its top to its bottom.
    // The outline is symmetrical about x = 31.5: 8 and 55 for the sides, like 21 and 42 or 25 and
    // 38 for the control points, add up to 63.
    const auto paintLayer = [&](f64 inset, const Gradient & gradient) {
        cairo_t * cairo = brush.Cairo();
        // The bottom moves by 1.3 times the inset, since a pointed end needs more than the
        // straight sides for a border that looks even. At an inset of 5 the shield spans 13 to 50
        // across, and its bottom lies at 52.5.
        const f64 left = 8 + inset, right = 55 - inset, top = 6 + inset, bottom = 59 - inset * 1.3,
                  shoulder = 30;
        // Drops any path left in the context, which would otherwise be filled as well.
        cairo_new_path(cairo);
        cairo_move_to(cairo, left, top + 3);
        cairo_curve_to(cairo, left + 10, top + 3, 25, top + 2, 31.5, top - 2 + inset * 0.3);
        cairo_curve_to(cairo, 38, top + 2, right - 10, top + 3, right, top + 3);
        cairo_line_to(cairo, right, shoulder);
        cairo_curve_to(cairo, right, 46, 42, 54, 31.5, bottom);
        cairo_curve_to(cairo, 21, 54, left, 46, left, shoulder);
        cairo_close_path(cairo);
        cairo_pattern_t * pattern = cairo_pattern_create_linear(0, top, 0, bottom);
        cairo_pattern_add_color_stop_rgba(pattern, 0, gradient.top.r, gradient.top.g, gradient.top.b,
                                          gradient.top.a);
        cairo_pattern_add_color_stop_rgba(pattern, 1, gradient.bottom.r, gradient.bottom.g, gradient.bottom.b,
                                          gradient.bottom.a);
        cairo_set_source(cairo, pattern);
        cairo_fill(cairo);
        // Releases our reference; the context holds its own since cairo_set_source. Without this
        // call a pattern would leak for each layer.
        cairo_pattern_destroy(pattern);
    };
    brush.FillGlow({31.5, 34}, 31, Fade(BLACK, 0.6));
    // Each layer covers the middle of the one before. What stays visible is 1.5 texels of outline,
    // 2.5 of rim and 1 of inner outline around the face.
    paintLayer(0, OUTLINE);
    paintLayer(1.5, rim);
    paintLayer(4, OUTLINE);
    paintLayer(5, face);
}

static void PaintMessage(const Brush & brush, u32 cell) {
    const Color iconColor = Hex(0xFFF1CC);
    if (cell == SKIN_MESSAGE_NOTICE) {
        PaintShield(brush, {Hex(0x4A79AE), Hex(0x1D3552)}, BRONZE_RIM);
        // The symbol is painted twice: first as a dark shadow 1.5 texels lower, then in its own
        // colour over it. The other two symbols do the same.
        for (const auto & [offsetY, colour] : {std::pair{1.5, Fade(BLACK, 0.6)}, std::pair{0.0, iconColor}}) {
            brush.FillCircle({31.5, 19 + offsetY}, 3.4, colour);
            brush.StrokeLine({{31.5, 28 + offsetY}, {31.5, 42 + offsetY}}, colour, 5.5);
        }
    } else if (cell == SKIN_MESSAGE_QUESTION) {
        PaintShield(brush, {Hex(0x6E5A30), Hex(0x2E2513)}, GOLD_RIM);
        for (const auto & [offsetY, colour] : {std::pair{1.5, Fade(BLACK, 0.6)}, std::pair{0.0, iconColor}}) {
            cairo_t * cairo = brush.Cairo();
            cairo_new_path(cairo);
            // Starts at the left, runs over the top and ends 63 degrees below the right, near
            // (34.7, 28.7). The curve goes on from that point down to the stem, so hook and stem
            // are a single stroke.
            cairo_arc(cairo, 31.5, 22.5 + offsetY, 7, PI, 2.35 * PI);
            cairo_curve_to(cairo, 33, 31 + offsetY, 31.5, 31.5 + offsetY, 31.5, 36 + offsetY);
            cairo_set_source_rgba(cairo, colour.r, colour.g, colour.b, colour.a);
            cairo_set_line_width(cairo, 5);
            cairo_set_line_cap(cairo, CAIRO_LINE_CAP_ROUND);
            cairo_stroke(cairo);
            // The stem's round cap ends at 36 + 2.5 = 38.5 and the dot begins at 41.3, which
            // leaves a gap of almost three texels.
            brush.FillCircle({31.5, 44.5 + offsetY}, 3.2, colour);
        }
    } else {
        // The exclamation mark is also the fallback for cells other than notice and question.
        PaintShield(brush, {Hex(0xB04A30), Hex(0x4A160F)}, {Hex(0xF2C27A), Hex(0x9A5A2A)});
        for (const auto & [offsetY, colour] : {std::pair{1.5, Fade(BLACK, 0.6)}, std::pair{0.0, iconColor}}) {
            // Narrows from 7 texels at the top to 3.6 at the bottom.
            brush.FillPolygon(
                {{28, 15 + offsetY}, {35, 15 + offsetY}, {33.3, 35 + offsetY}, {29.7, 35 + offsetY}}, colour);
            brush.FillCircle({31.5, 42 + offsetY}, 3.4, colour);
        }
    }
}

void WriteDecorationSprites() {
    SpriteWrite(SKIN_LINE, PaintLine);
    SpriteWrite(SKIN_LINE_STRONG, PaintLineStrong);
    SpriteWrite(SKIN_LINE_THICK, PaintLineThick);
    SpriteWrite(SKIN_BULLET, PaintBullet);
    SpriteWrite(SKIN_TEXT_BULLET, PaintTextBullet);
    SpriteWrite(SKIN_ANIMATED_OUTLINE, PaintAnimatedOutline);
    SpriteWrite(SKIN_BOTTOM_BAR, PaintBottomBar);
    SpriteWrite(SKIN_GLOW_BAND, PaintGlowBand);
    SpriteWrite(SKIN_MESSAGE, PaintMessage);
}
