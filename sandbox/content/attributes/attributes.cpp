// Buttons that lower and raise an attribute, and the emblems of the factions.
#include "qv/ui/game/attributes/attribart.h"
#include "sandbox/builder/brush.h"

// An arrow that is large enough for a number.
static void PaintStepButton(const Brush & brush, u32 cell) {
    const bool isUp = cell >= ATTRIB_STEP_STATES;
    const u32 state = cell % ATTRIB_STEP_STATES;
    const f64 offsetY = state == ATTRIB_STEP_PRESSED ? 1 : 0;
    const Gradient rim = state == ATTRIB_STEP_DISABLED  ? DISABLED_RIM
                         : state == ATTRIB_STEP_HOVERED ? GOLD_RIM
                                                        : BRONZE_RIM;
    const Gradient face = state == ATTRIB_STEP_DISABLED  ? DISABLED_FACE
                          : state == ATTRIB_STEP_PRESSED ? PRESSED_FACE
                          : isUp                         ? Gradient{Hex(0x3E6B4A), Hex(0x21402C)}
                                                         : Gradient{Hex(0x7A3A33), Hex(0x431E1B)};
    // points in the direction of the change
    const auto paintArrow = [&](f64 inset, const Gradient & gradient) {
        const f64 tip = 2 + inset * 1.3, neck = 13, end = 30 - inset, left = 2 + inset * 1.6,
                  right = 29 - inset * 1.6;
        const auto pointY = [&](f64 distance) { return offsetY + (isUp ? distance : 31 - distance); };
        brush.FillPolygon({{15.5, pointY(tip)},
                           {right, pointY(neck)},
                           {right - 4, pointY(neck)},
                           {right - 4, pointY(end)},
                           {left + 4, pointY(end)},
                           {left + 4, pointY(neck)},
                           {left, pointY(neck)}},
                          gradient);
    };
    if (state == ATTRIB_STEP_HOVERED) brush.FillGlow({15.5, 16}, 16, Fade(GOLD, 0.45f));
    paintArrow(0, OUTLINE);
    paintArrow(1, rim);
    paintArrow(2, face);
}

static void PaintFactionIcon(const Brush & brush, u32 faction) {
    static constexpr Gradient BACKGROUNDS[] = {{Hex(0x3E72B8), Hex(0x1C365C)},
                                               {Hex(0xB3562E), Hex(0x55220F)},
                                               {Hex(0x8A7346), Hex(0x3B2F1A)},
                                               {Hex(0x5D4A94), Hex(0x291F47)}};
    brush.FillCircle({15.5, 15.5}, 15, OUTLINE);
    brush.FillCircle({15.5, 15.5}, 14, BRONZE_RIM);
    brush.FillCircle({15.5, 15.5}, 12.5, BACKGROUNDS[faction]);
    switch (faction) {
    case 0:  // crystals of salt
        brush.FillPolygon({{11, 9}, {15, 14}, {13, 23}, {8, 21}}, ICON_GOLD);
        brush.FillPolygon({{18, 6}, {23, 13}, {20, 24}, {15, 22}}, ICON_GOLD);
        brush.StrokeLine({{18, 6}, {18, 14}, {20, 24}}, Fade(OUTLINE, 0.5f), 1);
        break;
    case 1:  // a cedar
        for (const f64 y : {5.0, 10.0, 15.0})
            brush.FillPolygon({{15.5, y}, {15.5 + y / 2 + 1, y + 7}, {15.5 - y / 2 - 1, y + 7}}, ICON_GOLD);
        brush.FillRect({14, 21, 3, 5}, ICON_GOLD);
        break;
    case 2:  // a sealed letter
        brush.FillRect({7, 10, 17, 12}, ICON_GOLD, 1);
        brush.StrokeLine({{7, 10}, {15.5, 17}, {24, 10}}, Hex(0x55442A), 1.5);
        brush.FillCircle({15.5, 18}, 2.8, Hex(0xB3362E));
        break;
    case 3:  // an anchor
        brush.StrokeCircle({15.5, 8.5}, 2.5, ICON_GOLD, 2);
        brush.StrokeLine({{15.5, 11}, {15.5, 25}}, Hex(0xFFF1CC), 2.5);
        brush.StrokeLine({{10, 14}, {21, 14}}, Hex(0xFFF1CC), 2);
        brush.StrokeLine({{7, 18}, {10, 23}, {15.5, 25}, {21, 23}, {24, 18}}, Hex(0xFFF1CC), 2.5);
        break;
    }
}

void ContentWriteAll() {
    SpriteWrite(ATTRIB_ART_STEPS, PaintStepButton);
    for (u32 faction = 0; faction < CHAR_FACTION_KINDS; ++faction)
        SpriteWrite(ATTRIB_ART_FACTIONS[faction],
                    [=](const Brush & brush, u32) { PaintFactionIcon(brush, faction); });
}
