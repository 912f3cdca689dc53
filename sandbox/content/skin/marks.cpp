// Lines, bullets, icons, and light that runs or glows.
#include "sandbox/content/skin/skin.h"
#include <algorithm>
#include <cmath>

static constexpr f64 PI = 3.14159265358979;

// --- lines

static void PaintLine(const Brush & b, u32) { b.FillRect(b.Bounds(), Fade(BRONZE, 0.55)); }
static void PaintLineStrong(const Brush & b, u32) { b.FillRect(b.Bounds(), Fade(GOLD, 0.8)); }
static void PaintLineThick(const Brush & b, u32) {  // its ends keep five texels each
    const f64 w = b.Bounds().w, y = 7.5;
    b.FillRect({2, 6, w - 4, 1}, Fade(OUTLINE, 0.8));
    b.FillRect({2, 7, w - 4, 1}, GOLD);
    b.FillRect({2, 8, w - 4, 1}, BRONZE);
    b.FillRect({2, 9, w - 4, 1}, Fade(OUTLINE, 0.6));
    for (const f64 x : {2.0, w - 1.5}) {
        b.FillPolygon({{x - 1.5, y + 0.5}, {x, y - 4}, {x + 1.5, y + 0.5}, {x, y + 5}}, OUTLINE);
        b.FillPolygon({{x - 1, y + 0.5}, {x, y - 2.6}, {x + 1, y + 0.5}, {x, y + 3.6}}, GOLD_RIM);
    }
}

// --- bullets

static void PaintBullet(const Brush & b, u32 cell) {
    const Point m = {6, 6};
    b.FillPolygon({{m.x - 5, m.y}, {m.x, m.y - 5}, {m.x + 5, m.y}, {m.x, m.y + 5}}, OUTLINE);
    b.FillPolygon({{m.x - 3.6, m.y}, {m.x, m.y - 3.6}, {m.x + 3.6, m.y}, {m.x, m.y + 3.6}},
            cell ? BRONZE_RIM : GOLD_RIM);
    if (cell) b.FillPolygon({{m.x - 2, m.y}, {m.x, m.y - 2}, {m.x + 2, m.y}, {m.x, m.y + 2}}, INSET_FILL);
}
static void PaintTextBullet(const Brush & b, u32) {
    const Point m = {7.5, 10.5};  // level with the small letters of its line
    b.FillPolygon({{m.x - 4.5, m.y}, {m.x, m.y - 4.5}, {m.x + 4.5, m.y}, {m.x, m.y + 4.5}}, Fade(OUTLINE, 0.85));
    b.FillPolygon({{m.x - 3.2, m.y}, {m.x, m.y - 3.2}, {m.x + 3.2, m.y}, {m.x, m.y + 3.2}}, GOLD_RIM);
}

// --- light. What is added to the picture is black where it adds nothing.

// Two waves of sparks, which repeat where the picture does.
static void PaintRunningOutline(const Brush & b, u32) {
    b.FillRect(b.Bounds(), BLACK);
    const f64 width = b.Bounds().w + 1;
    for (f64 x = 0; x < width; ++x) {
        const f64 wave = 0.5 + 0.5 * std::cos(x / width * 4 * PI), spark = std::pow(wave, 5);
        for (f64 y = 0; y < 16; ++y) {
            const f64 away = std::abs(y - 7.5) / 8, light = (1 - away) * (1 - away);
            b.FillRect({x, y, 1, 1}, Fade(Mix(GOLD, WHITE, spark * (1 - away)), spark * light));
            b.FillRect({x, y + 16, 1, 1}, Fade(GOLD, 0.45 * light));
        }
    }
}

static void PaintBottomBar(const Brush & b, u32) {
    const Box all = b.Bounds();
    b.FillRect({0, 8, all.w, all.h - 8}, Gradient{Hex(0x1F252E, 0.95), Hex(0x0C0F14, 0.95)});
    b.FillRect({0, 0, all.w, 6}, Gradient{CLEAR, Fade(BLACK, 0.45)});
    b.FillRect({0, 6, all.w, 1}, OUTLINE);
    b.FillRect({0, 7, all.w, 1}, GOLD);
    b.FillRect({0, 8, all.w, 1}, BRONZE);
    b.FillRect({0, 9, all.w, 1}, OUTLINE);
}

// The left end of a band of light along a screen's upper edge; its right column is the band's middle.
static void PaintGlowBand(const Brush & b, u32) {
    const Box all = b.Bounds();
    for (f64 x = 0; x < all.w; ++x) {
        const f64 share = std::min(1.0, x / (all.w * 0.75)), along = share * share * (3 - 2 * share);
        for (f64 y = 0; y < all.h; ++y) {
            const f64 down = 1 - y / all.h;
            b.FillRect({x, y, 1, 1}, Hex(0x5F7FA8, static_cast<f32>(0.12 * along * down * down)));
        }
    }
}

// --- what a message is about: a shield of metal with its sign

static void PaintShield(const Brush & b, const Gradient & face, const Gradient & rim) {
    const auto shield = [&](f64 in, const Gradient & ramp) {
        cairo_t * to = b.Cairo();
        const f64 left = 8 + in, right = 55 - in, top = 6 + in, bottom = 59 - in * 1.3, shoulder = 30;
        cairo_new_path(to);
        cairo_move_to(to, left, top + 3);
        cairo_curve_to(to, left + 10, top + 3, 25, top + 2, 31.5, top - 2 + in * 0.3);
        cairo_curve_to(to, 38, top + 2, right - 10, top + 3, right, top + 3);
        cairo_line_to(to, right, shoulder);
        cairo_curve_to(to, right, 46, 42, 54, 31.5, bottom);
        cairo_curve_to(to, 21, 54, left, 46, left, shoulder);
        cairo_close_path(to);
        cairo_pattern_t * pattern = cairo_pattern_create_linear(0, top, 0, bottom);
        cairo_pattern_add_color_stop_rgba(pattern, 0, ramp.top.r, ramp.top.g, ramp.top.b, ramp.top.a);
        cairo_pattern_add_color_stop_rgba(pattern, 1, ramp.bottom.r, ramp.bottom.g, ramp.bottom.b,
                                          ramp.bottom.a);
        cairo_set_source(to, pattern);
        cairo_fill(to);
        cairo_pattern_destroy(pattern);
    };
    b.FillGlow({31.5, 34}, 31, Fade(BLACK, 0.6));
    shield(0, OUTLINE);
    shield(1.5, rim);
    shield(4, OUTLINE);
    shield(5, face);
}

static void PaintMessage(const Brush & b, u32 cell) {
    const Color ink = Hex(0xFFF1CC);
    if (cell == SKIN_MESSAGE_NOTICE) {
        PaintShield(b, {Hex(0x4A79AE), Hex(0x1D3552)}, BRONZE_RIM);
        for (const auto & [down, colour] : {std::pair{1.5, Fade(BLACK, 0.6)}, std::pair{0.0, ink}}) {
            b.FillCircle({31.5, 19 + down}, 3.4, colour);
            b.StrokeLine({{31.5, 28 + down}, {31.5, 42 + down}}, colour, 5.5);
        }
    } else if (cell == SKIN_MESSAGE_QUESTION) {
        PaintShield(b, {Hex(0x6E5A30), Hex(0x2E2513)}, GOLD_RIM);
        for (const auto & [down, colour] : {std::pair{1.5, Fade(BLACK, 0.6)}, std::pair{0.0, ink}}) {
            cairo_t * to = b.Cairo();
            cairo_new_path(to);
            cairo_arc(to, 31.5, 22.5 + down, 7, PI, 2.35 * PI);
            cairo_curve_to(to, 33, 31 + down, 31.5, 31.5 + down, 31.5, 36 + down);
            cairo_set_source_rgba(to, colour.r, colour.g, colour.b, colour.a);
            cairo_set_line_width(to, 5);
            cairo_set_line_cap(to, CAIRO_LINE_CAP_ROUND);
            cairo_stroke(to);
            b.FillCircle({31.5, 44.5 + down}, 3.2, colour);
        }
    } else {
        PaintShield(b, {Hex(0xB04A30), Hex(0x4A160F)}, {Hex(0xF2C27A), Hex(0x9A5A2A)});
        for (const auto & [down, colour] : {std::pair{1.5, Fade(BLACK, 0.6)}, std::pair{0.0, ink}}) {
            b.FillPolygon({{28, 15 + down}, {35, 15 + down}, {33.3, 35 + down}, {29.7, 35 + down}}, colour);
            b.FillCircle({31.5, 42 + down}, 3.4, colour);
        }
    }
}

void SkinWriteMarks() {
    SpriteWrite(SKIN_LINE, PaintLine);
    SpriteWrite(SKIN_LINE_STRONG, PaintLineStrong);
    SpriteWrite(SKIN_LINE_THICK, PaintLineThick);
    SpriteWrite(SKIN_BULLET, PaintBullet);
    SpriteWrite(SKIN_TEXT_BULLET, PaintTextBullet);
    SpriteWrite(SKIN_ANIMATED_OUTLINE, PaintRunningOutline);
    SpriteWrite(SKIN_BOTTOM_BAR, PaintBottomBar);
    SpriteWrite(SKIN_GLOW_BAND, PaintGlowBand);
    SpriteWrite(SKIN_MESSAGE, PaintMessage);
}
