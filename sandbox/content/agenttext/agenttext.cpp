// Images above agents: speech bubbles, digits for damage and healing, and icons next to names.
#include "qv/ui/game/agenttext/agenttextart.h"
#include "sandbox/builder/brush.h"

static void WriteDigits(const SkinArt & art, const Gradient & fill, const Color & outline) {
    SpriteWrite(art, [&](const Brush & brush, u32 cell) {
        const char text[] = {"0123456789-+"[cell], 0};
        cairo_t * cairo = brush.Cairo();
        cairo_select_font_face(cairo, "DejaVu Sans", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_BOLD);
        cairo_set_font_size(cairo, 25);
        cairo_text_extents_t extents;
        cairo_text_extents(cairo, text, &extents);
        cairo_move_to(cairo, 15.5 - extents.x_bearing - extents.width / 2, 25);
        cairo_text_path(cairo, text);
        cairo_set_line_join(cairo, CAIRO_LINE_JOIN_ROUND);
        cairo_set_source_rgba(cairo, outline.r, outline.g, outline.b, 0.95);
        cairo_set_line_width(cairo, 4.5);
        cairo_stroke_preserve(cairo);
        cairo_pattern_t * gradient = cairo_pattern_create_linear(0, 6, 0, 26);
        cairo_pattern_add_color_stop_rgb(gradient, 0, fill.top.r, fill.top.g, fill.top.b);
        cairo_pattern_add_color_stop_rgb(gradient, 1, fill.bottom.r, fill.bottom.g, fill.bottom.b);
        cairo_set_source(cairo, gradient);
        cairo_fill(cairo);
        cairo_pattern_destroy(gradient);
    });
}

static void WriteSpeechBubble() {
    Canvas canvas(64, 64);
    const Brush brush(canvas, {0, 0, 64, 64});
    const auto paintTail = [&](f64 inset, const Gradient & gradient) {
        brush.FillPolygon({{28 + inset, 53}, {36 - inset, 53}, {32, 63 - 2 * inset}}, gradient);
    };
    brush.FillRect({0, 0, 64, 54.5}, BRONZE, 4);
    paintTail(0, BRONZE);
    brush.FillRect({1, 1, 62, 52.5}, Hex(0x14181E), 3);
    paintTail(1.3, Hex(0x14181E));
    ImageWrite(AT_ART_BUBBLE.file, canvas);
}

void ContentWriteAll() {
    WriteDigits(AT_ART_HEALED, {Hex(0xD8FFD0), Hex(0x46C04A)}, Hex(0x06240A));
    WriteDigits(AT_ART_GAINED, {Hex(0xD6ECFF), Hex(0x4A90E8)}, Hex(0x061430));
    WriteDigits(AT_ART_DAMAGE_BY_FOE, {Hex(0xFFD0C0), Hex(0xE83A2A)}, Hex(0x2A0402));
    WriteDigits(AT_ART_DAMAGE, {Hex(0xFFF8C0), Hex(0xF0B428)}, Hex(0x2A1A02));
    WriteDigits(AT_ART_PLAIN, {WHITE, Hex(0xB8BEC8)}, Hex(0x0A0C10));
    WriteSpeechBubble();
    SpriteWrite(AT_ART_MARKER, [](const Brush & brush, u32) {  // a small crown
        brush.FillPolygon({{4, 9}, {11, 15}, {16, 6}, {21, 15}, {28, 9}, {25, 26}, {7, 26}}, OUTLINE);
        brush.FillPolygon({{6, 12}, {11.5, 17}, {16, 9}, {20.5, 17}, {26, 12}, {23.5, 24}, {8.5, 24}},
                          GOLD_RIM);
    });
    SpriteWrite(AT_ART_PARTY, [](const Brush & brush, u32) {  // two people
        for (const f64 x : {5.0, 10.5}) {
            brush.FillCircle({x, 4.5}, 3.4, OUTLINE);
            brush.FillPolygon({{x - 5, 15}, {x - 3.5, 8}, {x + 3.5, 8}, {x + 5, 15}}, OUTLINE);
            brush.FillCircle({x, 4.5}, 2.3, ICON_GOLD);
            brush.FillPolygon({{x - 3.5, 14}, {x - 2.5, 9}, {x + 2.5, 9}, {x + 3.5, 14}}, ICON_GOLD);
        }
    });
}
