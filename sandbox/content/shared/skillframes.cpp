// Frames and overlays of skill icons.
#include "sandbox/content/shared/icons.h"

// A metal frame of four texels.
static void PaintSkillFrame(const Brush & brush, const Gradient & rim) {
    const Box bounds = brush.Bounds();
    brush.StrokeRect(bounds, OUTLINE, 4, 1);
    brush.StrokeRect(bounds.Inset(1), rim, 3.5, 2);
    brush.StrokeRect(bounds.Inset(3), OUTLINE, 2, 1);
    brush.InnerShadow(bounds.Inset(4), 4, 0.45);
}

// A golden frame with a gem in each corner.
static void PaintEliteFrame(const Brush & brush) {
    constexpr f64 GEM_OFFSET = 4.5;
    const Box bounds = brush.Bounds();
    brush.StrokeRect(bounds.Inset(1), GOLD_RIM, 3.5, 2);
    brush.InnerGlow(bounds.Inset(3), Fade(GOLD, 0.7f), 4, 2);
    for (const f64 x : {GEM_OFFSET, bounds.w - GEM_OFFSET}) {
        for (const f64 y : {GEM_OFFSET, bounds.h - GEM_OFFSET}) {
            const auto paintGem = [&](f64 size, const Gradient & gradient) {
                brush.FillPolygon({{x - size, y}, {x, y - size}, {x + size, y}, {x, y + size}}, gradient);
            };
            paintGem(5, OUTLINE);
            paintGem(4, GOLD_RIM);
            paintGem(2, Gradient{Hex(0xFFF8E0), Hex(0xE08A50)});
        }
    }
}

static void PaintLock(const Brush & brush, u32) {
    const Box bounds = {0, 0, 56, 56};
    brush.FillRect(bounds, Gradient{Hex(0x20262F), Hex(0x0E1116)}, 4);
    cairo_t * cairo = brush.Cairo();
    for (const auto & [color, width] : {std::pair{OUTLINE, 7.5}, std::pair{BRONZE, 4.0}}) {
        cairo_new_path(cairo);
        cairo_move_to(cairo, 20, 28);
        cairo_arc(cairo, 28, 21, 8, 3.14159, 6.28318);
        cairo_line_to(cairo, 36, 28);
        cairo_set_source_rgba(cairo, color.r, color.g, color.b, 1);
        cairo_set_line_width(cairo, width);
        cairo_stroke(cairo);
    }
    brush.DrawPanel({15, 26, 26, 19}, {.face = RAISED_FACE, .rim = BRONZE_RIM});
    brush.FillCircle({28, 33.5}, 2.6, OUTLINE);
    brush.StrokeLine({{28, 34}, {28, 39.5}}, OUTLINE, 2.4);
}

void WriteSkillIconFrames() {
    SpriteWrite(SKIN_SKILL_FRAMES, [](const Brush & brush, u32 cell) {
        switch (cell) {
        case SKIN_SKILL_FRAME: PaintSkillFrame(brush, BRONZE_RIM); break;
        case SKIN_SKILL_FRAME_EMPTY:
            brush.FillRect(brush.Bounds(), Gradient{Hex(0x0A0D11), Hex(0x151A21)}, 4);
            PaintSkillFrame(brush, DISABLED_RIM);
            break;
        case SKIN_SKILL_FRAME_ELITE: PaintEliteFrame(brush); break;
        case SKIN_SKILL_OVERLAY_A:  // a folded corner
            brush.FillPolygon({{35, 55}, {55, 35}, {55, 55}}, OUTLINE);
            brush.FillPolygon({{38, 54}, {54, 38}, {54, 54}}, Gradient{Hex(0x8FC2E8), Hex(0x2E5F94)});
            break;
        case SKIN_SKILL_OVERLAY_B:  // an exclamation mark
            brush.FillCircle({11, 11}, 8, OUTLINE);
            brush.FillCircle({11, 11}, 6.5, Gradient{Hex(0xE8A070), Hex(0x9A3A22)});
            brush.StrokeLine({{11, 7}, {11, 11.5}}, Hex(0xFFF1CC), 2.2);
            brush.FillCircle({11, 14.8}, 1.3, Hex(0xFFF1CC));
            break;
        }
    });
    SpriteWrite(SKIN_SKILL_LOCK, PaintLock);
}
