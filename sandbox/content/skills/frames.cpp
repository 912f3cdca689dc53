// Frames of skill icons, with a colour per skill type, and the background of the skill bar.
#include "qv/ui/game/skill/skillart.h"
#include "sandbox/content/skills/skills.h"

static void PaintSkillFrame(const Brush & brush, const Gradient & rim, bool isElite) {
    constexpr f64 GEM_OFFSET = 4.5;
    const Box bounds = brush.Bounds();
    brush.StrokeRect(bounds, OUTLINE, 4, 1);
    brush.StrokeRect(bounds.Inset(1), isElite ? GOLD_RIM : rim, 3.5, 2);
    brush.StrokeRect(bounds.Inset(3), isElite ? rim : Gradient{OUTLINE}, 2, 1);
    brush.InnerShadow(bounds.Inset(4), 4, 0.45);
    if (!isElite) return;
    brush.InnerGlow(bounds.Inset(4), Fade(GOLD, 0.6f), 4, 2);
    for (const f64 x : {GEM_OFFSET, bounds.w - GEM_OFFSET})
        for (const f64 y : {GEM_OFFSET, bounds.h - GEM_OFFSET})
            for (const auto & [size, gradient] : {std::pair{5.0, Gradient{OUTLINE}},
                                                  {4.0, GOLD_RIM},
                                                  {2.0, Gradient{Hex(0xFFF8E0), Hex(0xE08A50)}}})
                brush.FillPolygon({{x - size, y}, {x, y - size}, {x + size, y}, {x, y + size}}, gradient);
}

// The bar extends further at its ends than at its sides. Vertical bars are attached to the screen's left edge.
static void PaintSkillBar(const Brush & brush, bool isVertical, bool isOutpost) {
    const Box bounds = brush.Bounds();
    const Box body = isVertical ? bounds.Inset(5, 4, 1, 4) : bounds.Inset(4, 1, 4, 5);
    brush.Shadow(body, 4, 0.5);
    brush.DrawPanel(body, {.face = isOutpost ? Gradient{Hex(0x3A3222), Hex(0x1E1A12)}
                                             : Gradient{Hex(0x2A313B), Hex(0x14181E)},
                           .rim = isOutpost ? GOLD_RIM : BRONZE_RIM,
                           .cornerRadius = 7});
    brush.StrokeRect(body.Inset(3), Fade(BLACK, 0.5f), 5, 1);
    for (const f64 x : {body.x + 6, body.Right() - 6}) {  // a stud in each corner
        for (const f64 y : {body.y + 6, body.Bottom() - 6}) {
            brush.FillCircle({x, y}, 2.4, OUTLINE);
            brush.FillCircle({x, y}, 1.6, isOutpost ? GOLD_RIM : BRONZE_RIM);
        }
    }
}

void WriteSkillFrames() {
    static constexpr Gradient RIMS[SKILL_FRAMES / 2] = {
        // one colour per skill type; each has a normal and an elite frame
        BRONZE_RIM,
        {Hex(0x8FCB86), Hex(0x3A6A38)},
        {Hex(0xF4D274), Hex(0x9A7420)},
        {Hex(0xC8EC70), Hex(0x6A8A1E)},
        {Hex(0xF48CD2), Hex(0x8A2068)},
        {Hex(0xDCC078), Hex(0x7A6228)},
    };
    SpriteWrite(SKILL_ART_FRAMES,
                [](const Brush & brush, u32 cell) { PaintSkillFrame(brush, RIMS[cell / 2], cell % 2); });
    for (const bool isOutpost : {false, true})
        for (const bool isVertical : {false, true})
            SpriteWrite(SKILL_ART_BAR[isOutpost][isVertical],
                        [=](const Brush & brush, u32) { PaintSkillBar(brush, isVertical, isOutpost); });
}
