// What stands over agents: bubbles, digits of harm and healing, and the signs beside names.
#include "qv/ui/game/agenttext/agenttextart.h"
#include "sandbox/builder/brush.h"

static void Digits(const SkinArt & art, const Gradient & ink, const Color & rim) {
    SpriteWrite(art, [&](const Brush & b, u32 cell) {
        const char text[] = {"0123456789-+"[cell], 0};
        cairo_t * to = b.Cairo();
        cairo_select_font_face(to, "DejaVu Sans", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_BOLD);
        cairo_set_font_size(to, 25);
        cairo_text_extents_t extents;
        cairo_text_extents(to, text, &extents);
        cairo_move_to(to, 15.5 - extents.x_bearing - extents.width / 2, 25);
        cairo_text_path(to, text);
        cairo_set_line_join(to, CAIRO_LINE_JOIN_ROUND);
        cairo_set_source_rgba(to, rim.r, rim.g, rim.b, 0.95);
        cairo_set_line_width(to, 4.5);
        cairo_stroke_preserve(to);
        cairo_pattern_t * ramp = cairo_pattern_create_linear(0, 6, 0, 26);
        cairo_pattern_add_color_stop_rgb(ramp, 0, ink.top.r, ink.top.g, ink.top.b);
        cairo_pattern_add_color_stop_rgb(ramp, 1, ink.bottom.r, ink.bottom.g, ink.bottom.b);
        cairo_set_source(to, ramp);
        cairo_fill(to);
        cairo_pattern_destroy(ramp);
    });
}

static void Bubble() {
    Canvas canvas(64, 64);
    const Brush b(canvas, {0, 0, 64, 64});
    const auto tail = [&](f64 inset, const Gradient & ramp) {
        b.FillPolygon({{28 + inset, 53}, {36 - inset, 53}, {32, 63 - 2 * inset}}, ramp);
    };
    b.FillRect({0, 0, 64, 54.5}, BRONZE, 4);
    tail(0, BRONZE);
    b.FillRect({1, 1, 62, 52.5}, Hex(0x14181E), 3);
    tail(1.3, Hex(0x14181E));
    ImageWrite(AT_ART_BUBBLE.file, canvas);
}

void ContentMake() {
    Digits(AT_ART_HEALED, {Hex(0xD8FFD0), Hex(0x46C04A)}, Hex(0x06240A));
    Digits(AT_ART_GAINED, {Hex(0xD6ECFF), Hex(0x4A90E8)}, Hex(0x061430));
    Digits(AT_ART_DAMAGE_BY_FOE, {Hex(0xFFD0C0), Hex(0xE83A2A)}, Hex(0x2A0402));
    Digits(AT_ART_DAMAGE, {Hex(0xFFF8C0), Hex(0xF0B428)}, Hex(0x2A1A02));
    Digits(AT_ART_PLAIN, {WHITE, Hex(0xB8BEC8)}, Hex(0x0A0C10));
    Bubble();
    SpriteWrite(AT_ART_MARKER, [](const Brush & b, u32) {  // a small crown
        b.FillPolygon({{4, 9}, {11, 15}, {16, 6}, {21, 15}, {28, 9}, {25, 26}, {7, 26}}, OUTLINE);
        b.FillPolygon({{6, 12}, {11.5, 17}, {16, 9}, {20.5, 17}, {26, 12}, {23.5, 24}, {8.5, 24}}, GOLD_RIM);
    });
    SpriteWrite(AT_ART_PARTY, [](const Brush & b, u32) {  // two people
        for (const f64 x : {5.0, 10.5}) {
            b.FillCircle({x, 4.5}, 3.4, OUTLINE);
            b.FillPolygon({{x - 5, 15}, {x - 3.5, 8}, {x + 3.5, 8}, {x + 5, 15}}, OUTLINE);
            b.FillCircle({x, 4.5}, 2.3, ICON_GOLD);
            b.FillPolygon({{x - 3.5, 14}, {x - 2.5, 9}, {x + 2.5, 9}, {x + 3.5, 14}}, ICON_GOLD);
        }
    });
}
