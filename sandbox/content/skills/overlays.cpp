// Overlays of skill icons, and small icons of costs. Overlays that multiply the icon leave it unchanged where they are
// half grey.
#include "qv/ui/game/skill/skillart.h"
#include "sandbox/content/skills/skills.h"
#include <algorithm>
#include <cmath>

// Paints the layers that lie over skill icons and the small symbols for combos, weapons and costs.
// WriteSkillOverlays pairs each sprite with a function that gets a brush and the number of a cell;
// that number selects a step of an animation or a symbol, and the plain overlays ignore it. The
// functions keep no state, so a cell depends on its number alone. Coordinates are fixed for the
// size of each sprite's cells: about 64 units for charge and pending, 32 for combos and 16 for
// costs.
constexpr f64 PI = 3.14159265;

static Color GreyColor(f64 level) {
    // The cast is needed because a conversion from f64 to f32 inside the returned braces would be
    // narrowing, which does not compile.
    const f32 grey = static_cast<f32>(level);
    return {grey, grey, grey};
}
static Color WarmColor(f64 level) {
    const f32 grey = static_cast<f32>(level);
    // Red is raised and blue lowered, which gives a warm tint. Red is capped at 1 and reaches the
    // cap from a level of about 0.91: a level of 0.95 gives 1, 0.95 and 0.76.
    return {std::min(grey * 1.1f, 1.0f), grey, grey * 0.8f};
}

// The first row darkens the part that is not charged yet. The others are waves of light that rise.
static void PaintCharge(const Brush & brush, u32 cell) {
    constexpr u32 SIDE = 64;
    for (u32 y = 0; y < SIDE; y += 2) {
        // Two waves fit into the 64 rows, and the levels stay between 0.48 and 0.62, around the
        // neutral half grey. Each further cell moves the crests up by 2 units, from y = 8 in cell
        // 0 to y = 6 in cell 1, and after 16 cells the pattern repeats.
        const f64 wave = std::sin(2 * PI * (y / 32.0 + cell / 16.0));
        brush.FillRect({0, static_cast<f64>(y), SIDE, 2}, WarmColor(0.55 + 0.07 * wave));
    }
    // These two strips replace the first two rows of the waves, so they have to come after the
    // loop. The bright one marks the edge of the charge.
    brush.FillRect({0, 0, SIDE, 2}, GreyColor(0.2));
    brush.FillRect({0, 2, SIDE, 2}, WarmColor(0.95));
}

static void PaintPending(const Brush & brush, u32 cell) {
    const f64 angle = 2 * PI * cell / 16;
    brush.FillRect(brush.Bounds(), WarmColor(0.62));
    for (u32 i = 0; i < 4; ++i) {
        // The lights make only a quarter turn in 16 cells. As there are four of them, each then
        // arrives where its neighbour started, and the animation repeats without a jump.
        const f64 glowAngle = angle / 4 + PI / 2 * i;
        brush.FillGlow({32 + 27 * std::cos(glowAngle), 32 + 27 * std::sin(glowAngle)}, 20,
                       Hex(0xFFF4D0, 0.8f));
    }
}

// --- requirements

// Marks the position of a hit in a combo: an arrow per hit so far.
static void PaintHitNumber(const Brush & brush, u32 hitNumber, const Gradient & fill) {
    for (u32 i = 0; i < hitNumber; ++i) {  // one chevron for each hit
        // The row of chevrons is centred on x = 16: two stand at 11.5 and 20.5, three at 7, 16 and
        // 25. With three, the shapes reach from 3 to 30 and nearly fill the badge. For a hitNumber
        // of 0 the loop does not run, so the unsigned hitNumber - 1 is not evaluated.
        const f64 x = 16 - 4.5 * (hitNumber - 1) + 9 * i;
        brush.FillPolygon({{x - 4, 8}, {x + 1, 8}, {x + 5, 16}, {x + 1, 24}, {x - 4, 24}, {x, 16}}, fill);
    }
}

// Selects the colours of a combo badge: gold for what a skill results in, red for what it
// requires. The symbols are the same for both.
enum ComboState {
    FULFILLED,
    REQUIRED
};

static void PaintCombo(const Brush & brush, u32 cell, ComboState state) {
    const bool isRequired = state == REQUIRED;
    const Gradient fill =
        isRequired ? Gradient{Hex(0xFFD8C0), Hex(0xD06040)} : Gradient{Hex(0xFFF6D0), Hex(0xE0B050)};
    // The badge is painted before the symbol is chosen, so a cell without a case below still gets
    // an empty badge.
    brush.FillCircle({16, 16}, 15, OUTLINE);
    brush.FillCircle({16, 16}, 13.6,
                     isRequired ? Gradient{Hex(0x6A2418), Hex(0x30100A)}
                                : Gradient{Hex(0x4A3A1A), Hex(0x20180A)});
    brush.StrokeCircle({16, 16}, 13, isRequired ? Gradient{RED} : BRONZE_RIM, 1.4);
    switch (cell) {
    case SKILL_COMBO_FIRST: return PaintHitNumber(brush, 1, fill);
    case SKILL_COMBO_SECOND: return PaintHitNumber(brush, 2, fill);
    case SKILL_COMBO_THIRD: return PaintHitNumber(brush, 3, fill);
    case SKILL_COMBO_VOW: brush.FillPolygon({{16, 6}, {24, 16}, {16, 26}, {8, 16}}, fill); return;
    // a thorn
    case SKILL_COMBO_BANE: brush.FillPolygon({{7, 11}, {16, 14}, {25, 11}, {16, 26}}, fill); return;
    case SKILL_COMBO_BRAND:
        brush.StrokeCircle({16, 16}, 7, fill, 2.4);
        brush.FillCircle({16, 16}, 2.6, fill);
        return;
    }
}

static void PaintWeapon(const Brush & brush, u32 cell) {
    const Gradient steel = {Hex(0xF4F8FF), Hex(0x8795A8)};
    const Color wood = Hex(0x9A6A3A);
    // The panel runs from x = 1 to 20, so its middle is 10.5, the axis on which the shafts and
    // most of the blades stand.
    brush.FillRect({1, 3, 19, 58}, Gradient{Hex(0x6A1A14, 0.92f), Hex(0x2C0A08, 0.92f)}, 4);
    brush.StrokeRect({1, 3, 19, 58}, Gradient{Hex(0xE07058), Hex(0x8A2C20)}, 4, 1.2);
    const auto paintShaft = [&](f64 top, f64 bottom) {
        brush.StrokeLine({{10.5, top}, {10.5, bottom}}, wood, 2.8);
    };
    // The case labels are positions in the sprite, so a different order here would give weapons
    // the wrong symbols. A number without a case leaves the panel empty.
    switch (cell) {
    case 0:  // bow
        brush.StrokeLine({{7, 9}, {14, 20}, {16, 32}, {14, 44}, {7, 55}}, wood, 2.8);
        brush.StrokeLine({{7, 9}, {7, 55}}, WHITE, 1);
        return;
    case 1:  // sword
        brush.FillPolygon({{10.5, 8}, {13, 13}, {13, 42}, {8, 42}, {8, 13}}, steel);
        brush.StrokeLine({{5, 43}, {16, 43}}, BRONZE, 3);
        brush.StrokeLine({{10.5, 44}, {10.5, 55}}, wood, 3);
        return;
    case 2:  // hammer
        // In the cases with a shaft, the shaft comes first so that the head covers its upper end.
        // Here it starts at y = 18, under a head that reaches down to 22.
        paintShaft(18, 56);
        brush.FillRect({4, 9, 13, 13}, steel, 2);
        return;
    case 3:  // axe
        paintShaft(9, 56);
        brush.FillPolygon({{10, 10}, {17, 8}, {18, 25}, {10, 21}}, steel);
        return;
    case 4:  // daggers
        // The second dagger is the first one moved down by 26. Each takes 21 units from tip to
        // grip, so they end at y = 29 and 55 and do not touch.
        for (const f64 y : {8.0, 34.0}) {
            brush.FillPolygon({{10.5, y}, {13, y + 4}, {13, y + 14}, {8, y + 14}, {8, y + 4}}, steel);
            brush.StrokeLine({{10.5, y + 15}, {10.5, y + 21}}, wood, 3);
        }
        return;
    case 5:  // any melee weapon: a fist
        brush.FillRect({4, 22, 13, 16}, Gradient{Hex(0xF0C8A0), Hex(0xA87850)}, 4);
        for (const f64 y : {26.0, 30.0, 34.0}) brush.StrokeLine({{5, y}, {12, y}}, Hex(0x6A4428), 1);
        return;
    case 6:  // spear
        paintShaft(18, 57);
        brush.FillPolygon({{10.5, 6}, {14, 16}, {10.5, 21}, {7, 16}}, steel);
        return;
    case 7:  // any ranged weapon: an arrow
        paintShaft(14, 54);
        brush.FillPolygon({{10.5, 7}, {15, 17}, {6, 17}}, steel);
        brush.StrokeLine({{6, 54}, {10.5, 49}, {15, 54}}, WHITE, 2);
        return;
    case 8:  // scythe
        paintShaft(10, 57);
        brush.FillPolygon({{12, 9}, {5, 11}, {3, 24}, {7, 16}, {12, 14}}, steel);
        return;
    }
}

// --- costs

static void PaintStat(const Brush & brush, u32 cell) {
    const auto paintArrow = [&](const Color & color) {
        brush.StrokeLine({{8, 13}, {8, 4}}, color, 2.2);
        brush.StrokeLine({{4.5, 7}, {8, 3}, {11.5, 7}}, color, 2.2);
    };
    switch (cell) {
    case SKILL_STAT_ICON_UPKEEP: return paintArrow(Hex(0x7CB4F4));
    case SKILL_STAT_ICON_ENERGY:
        brush.FillCircle({8, 8}, 6.5, OUTLINE);
        brush.FillCircle({8, 8}, 5.4, Gradient{Hex(0x9CD0FF), Hex(0x2A62C0)});
        return brush.FillCircle({6.3, 6}, 1.5, Fade(WHITE, 0.8f));
    case SKILL_STAT_ICON_ACTIVATION:
        brush.FillPolygon({{9.5, 1}, {3.5, 9}, {7.5, 9}, {6, 15}, {12.5, 6.5}, {8.5, 6.5}},
                          Gradient{Hex(0xFFF6C0), Hex(0xE8A830)});
        return;
    case SKILL_STAT_ICON_RECHARGE:
        brush.StrokeCircle({8, 8}, 5.8, Gradient{Hex(0xE8ECF4), Hex(0x9AA4B4)}, 1.8);
        return brush.StrokeLine({{8, 4.6}, {8, 8.2}, {10.6, 9.8}}, Hex(0xE8ECF4), 1.5);
    case SKILL_STAT_ICON_ADRENALINE:
        return brush.FillPolygon({{8, 1}, {12.5, 8}, {11.5, 13}, {8, 15}, {4.5, 13}, {3.5, 8}},
                                 Gradient{Hex(0xFFA050), Hex(0xC02A18)});
    // Both costs share a heart made of two circles and a triangle. The white bar added below is
    // all that tells the first from the second.
    case SKILL_STAT_ICON_FIVE:
    case SKILL_STAT_ICON_SACRIFICE:
        brush.FillCircle({5.6, 6}, 3.2, RED);
        brush.FillCircle({10.4, 6}, 3.2, RED);
        brush.FillPolygon({{2.7, 7.4}, {13.3, 7.4}, {8, 14.4}}, RED);
        if (cell == SKILL_STAT_ICON_FIVE) brush.StrokeLine({{5, 8}, {11, 8}}, WHITE, 1.6);
        return;
    case SKILL_STAT_ICON_STRAIN:
        brush.StrokeCircle({8, 8}, 5.8, Gradient{Hex(0xC48CF4), Hex(0x6A2AA0)}, 2);
        return brush.StrokeLine({{4, 12}, {12, 4}}, Hex(0xE0B8FF), 2);
    // A number without a symbol of its own gets a faint dot, so the cell does not stay blank.
    default: return brush.FillCircle({8, 8}, 2.4, Fade(BRONZE, 0.6f));
    }
}

void WriteSkillOverlays() {
    SpriteWrite(SKILL_ART_CHARGE, PaintCharge);
    SpriteWrite(SKILL_ART_PENDING, PaintPending);
    SpriteWrite(SKILL_ART_READY, [](const Brush & brush, u32) {
        // The level is just above half grey, so the icon is hardly changed and the glow along the
        // edges does the work.
        brush.FillRect(brush.Bounds(), GreyColor(0.52));
        brush.InnerGlow(brush.Bounds(), Hex(0xFFE9B0, 0.75f), 9, 3);
    });
    SpriteWrite(SKILL_ART_HOVERED, [](const Brush & brush, u32) {
        // Both levels are above one half, so the icon gets brighter and warmer, more so at the
        // top.
        brush.FillRect(brush.Bounds(), Gradient{WarmColor(0.72), WarmColor(0.6)});
    });
    SpriteWrite(SKILL_ART_OUTLINE, [](const Brush & brush, u32) {
        brush.StrokeRect(brush.Bounds(), OUTLINE, 4, 4);
        // The light frame is inset by 1 and painted over the dark one, which stays visible on both
        // sides of it.
        brush.StrokeRect(brush.Bounds().Inset(1), Gradient{WHITE, Hex(0xC8D0DC)}, 3, 2);
    });
    SpriteWrite(SKILL_ART_SELECTED, [](const Brush & brush, u32) {
        brush.InnerGlow(brush.Bounds(), Hex(0xFFE08A, 0.9f), 12, 4);
        brush.StrokeRect(brush.Bounds(), GOLD_RIM, 4, 2.5);
    });
    SpriteWrite(SKILL_ART_LOADING, [](const Brush & brush, u32) {  // an hourglass
        brush.FillRect(brush.Bounds(), Gradient{Hex(0x1A2029), Hex(0x0C0F14)}, 4);
        // The hourglass is centred on (28, 28), as for a cell of 56 units. The bars come last and
        // cover the ends of the glass.
        brush.FillPolygon({{17, 14}, {39, 14}, {30, 28}, {39, 42}, {17, 42}, {26, 28}},
                          Gradient{Hex(0x56606E), Hex(0x2E3642)});
        brush.FillPolygon({{22, 37}, {28, 32}, {34, 37}, {37, 41}, {19, 41}}, GOLD);
        brush.StrokeLine({{14, 13}, {42, 13}}, BRONZE, 3);
        brush.StrokeLine({{14, 43}, {42, 43}}, BRONZE, 3);
    });
    SpriteWrite(SKILL_ART_CAPTURE, [](const Brush & brush, u32) {  // two rings of lights
        // The type gives the list below its element type and lets the loop take each ring apart
        // into x, y and radius.
        struct Ring {
            f64 x, y, radius;
        };
        for (const auto & [x, y, radius] : {Ring{50, 58, 40}, {180, 176, 62}}) {
            // Widths and lights are fractions of the radius, so both rings keep the same look:
            // radius 40 gives a line of 2.5 and lights of 8, radius 62 gives about 3.9 and 12.4.
            brush.StrokeCircle({x, y}, radius, Hex(0xA88850, 0.8f), radius / 16);
            brush.StrokeCircle({x, y}, radius * 0.82, Hex(0x405878, 0.8f), radius / 30);
            for (u32 i = 0; i < 8; ++i) {
                const f64 a = PI / 4 * i;
                brush.FillGlow({x + radius * std::cos(a), y + radius * std::sin(a)}, radius / 5,
                               Hex(0xB0A078, 0.8f));
            }
        }
    });
    // Both combo sprites use the same function and the same cell numbers; the lambda adds the
    // state, which the signature for painting a cell has no room for.
    SpriteWrite(SKILL_ART_COMBO_RESULTS,
                [](const Brush & brush, u32 cell) { PaintCombo(brush, cell, FULFILLED); });
    SpriteWrite(SKILL_ART_COMBO_REQUIREMENTS,
                [](const Brush & brush, u32 cell) { PaintCombo(brush, cell, REQUIRED); });
    SpriteWrite(SKILL_ART_WEAPONS, PaintWeapon);
    SpriteWrite(SKILL_ART_FAILED_REQUIREMENTS,
                [](const Brush & brush, u32) { brush.FillRect(brush.Bounds(), Hex(0x7A1410, 0.4f), 4); });
    SpriteWrite(SKILL_ART_STATS, PaintStat);
}
