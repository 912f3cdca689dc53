// Icons and squares next to characters, and the flash over a skill in use.
#include "qv/ui/game/agent/agentart.h"
#include "sandbox/builder/brush.h"

namespace {

void PaintEffectIcon(const Brush & brush, u32 cell) {
    switch (cell) {
    case AGENT_ICON_VOW:  // an arrow up
        brush.FillPolygon({{8, 1}, {15, 9}, {11, 9}, {11, 15}, {5, 15}, {5, 9}, {1, 9}}, OUTLINE);
        brush.FillPolygon({{8, 3}, {13, 8}, {10, 8}, {10, 14}, {6, 14}, {6, 8}, {3, 8}},
                          {Hex(0xD8F59A), Hex(0x6FA832)});
        break;
    case AGENT_ICON_AILMENT:  // an arrow down
        brush.FillPolygon({{8, 15}, {15, 7}, {11, 7}, {11, 1}, {5, 1}, {5, 7}, {1, 7}}, OUTLINE);
        brush.FillPolygon({{8, 13}, {13, 8}, {10, 8}, {10, 2}, {6, 2}, {6, 8}, {3, 8}},
                          {Hex(0xF2B58A), Hex(0xA8532A)});
        break;
    case AGENT_ICON_BANE:  // an arrow down
        brush.FillPolygon({{8, 15}, {15, 7}, {11, 7}, {11, 1}, {5, 1}, {5, 7}, {1, 7}}, OUTLINE);
        brush.FillPolygon({{8, 13}, {13, 8}, {10, 8}, {10, 2}, {6, 2}, {6, 8}, {3, 8}},
                          {Hex(0xF79AE6), Hex(0x9A2A86)});
        break;
    case AGENT_ICON_EDGE:  // a blade
        brush.StrokeLine({{3, 13}, {13, 3}}, BLACK, 5);
        brush.StrokeLine({{4, 12}, {13, 3}}, Hex(0xBFE6F2), 2.5);
        brush.StrokeLine({{2, 9}, {7, 14}}, GOLD, 2);
        break;
    }
}

void PaintComboHits(const Brush & brush, u32 cell) {  // one, two or three strokes
    for (u32 i = 0; i <= cell; ++i) {
        const f64 x = 3 + 4.5 * i;
        brush.StrokeLine({{x, 13}, {x + 3, 3}}, BLACK, 4.5);
        brush.StrokeLine({{x, 13}, {x + 3, 3}}, Hex(0xFFD36B), 2);
    }
}

void PaintReadyFlag(const Brush & brush, u32 cell) {
    constexpr Gradient FLAGS[] = {
        DISABLED_RIM, {Hex(0x9BE07C), Hex(0x3F8A35)}, {Hex(0xF2D27A), Hex(0xA87A22)}};
    brush.StrokeLine({{10, 4}, {10, 29}}, BLACK, 5);
    brush.FillPolygon({{11, 4}, {28, 9}, {11, 18}}, OUTLINE);
    brush.StrokeLine({{10, 5}, {10, 28}}, Hex(0xC9A36A), 2.5);
    brush.FillPolygon({{12, 6}, {25, 9.5}, {12, 16}}, FLAGS[cell]);
}

void PaintClearButton(const Brush & brush, u32 cell) {  // a cross
    const Color iconColor = cell == AGENT_CLEAR ? Hex(0xC8C0AC) : Hex(0xFFF1CC);
    const f64 offsetY = cell == AGENT_CLEAR_PRESSED;
    brush.FillCircle({8, 8}, 7.5, OUTLINE);
    brush.FillCircle({8, 8}, 6.5, cell == AGENT_CLEAR_PRESSED ? PRESSED_FACE : RAISED_FACE);
    brush.StrokeLine({{5.5, 5.5 + offsetY}, {10.5, 10.5 + offsetY}}, iconColor, 1.8);
    brush.StrokeLine({{10.5, 5.5 + offsetY}, {5.5, 10.5 + offsetY}}, iconColor, 1.8);
}

void PaintIconBackground(const Brush & brush, const Gradient & face) {
    brush.FillRect(brush.Bounds(), OUTLINE, 3);
    brush.FillRect(brush.Bounds().Inset(1), face, 3);
    brush.InnerShadow(brush.Bounds().Inset(1), 8, 0.4, 3);
    brush.StrokeRect(brush.Bounds().Inset(1), BRONZE_RIM, 3);
}

enum Direction {
    UPWARDS,
    DOWNWARDS
};

void PaintChevrons(const Brush & brush, Direction direction, const Gradient & gradient) {  // two chevrons
    for (const f64 y : {20.0, 32.0}) {
        const f64 tip = direction == UPWARDS ? y : y + 12, ends = direction == UPWARDS ? y + 12 : y;
        brush.FillPolygon({{12, ends}, {28, tip}, {44, ends}, {44, ends + 7}, {28, tip + 7}, {12, ends + 7}},
                          gradient);
    }
}

void PaintMissionIcon(const Brush & brush, u32 isCompleted) {  // a written page, with a tick
    PaintIconBackground(brush, {Hex(0x4A3A22), Hex(0x221A10)});
    brush.FillRect({14, 12, 28, 34}, {Hex(0xEBDCB4), Hex(0xB59F6C)}, 2);
    for (const f64 y : {20.0, 26.0, 32.0}) brush.FillRect({18, y, 20, 2}, Hex(0x6B5A38));
    if (isCompleted) brush.StrokeLine({{17, 29}, {25, 39}, {41, 15}}, Hex(0x3F8A35), 5);
}

// A glow that leaves the centre dark.
SpritePainter MakeFlashPainter(const Color & color) {
    return [=](const Brush & brush, u32) {
        brush.FillRect(brush.Bounds(), Fade(color, 0.35f), 2);
        brush.InnerGlow(brush.Bounds(), color, 5, 2);
    };
}

}  // namespace

void ContentWriteAll() {
    SpriteWrite(AGENT_ART_ICONS, PaintEffectIcon);
    SpriteWrite(AGENT_ART_COMBO_HITS, PaintComboHits);
    SpriteWrite(AGENT_ART_READY, PaintReadyFlag);
    SpriteWrite(AGENT_ART_CLEAR, PaintClearButton);
    SpriteWrite(AGENT_ART_MISSION, PaintMissionIcon);
    SpriteWrite(AGENT_ART_COUNTER, [](const Brush & brush, u32) {  // three beads
        PaintIconBackground(brush, {Hex(0x23405A), Hex(0x101D2B)});
        for (const Point & position : {Point{20, 24}, Point{34, 22}, Point{27, 36}})
            brush.FillCircle(position, 7, {Hex(0x9FE0F2), Hex(0x2F7A9A)});
    });
    SpriteWrite(AGENT_ART_MORALE_UP, [](const Brush & brush, u32) {
        PaintIconBackground(brush, {Hex(0x3C5A23), Hex(0x16240C)});
        PaintChevrons(brush, UPWARDS, {Hex(0xE2F7A0), Hex(0x86B83A)});
    });
    SpriteWrite(AGENT_ART_MORALE_DOWN, [](const Brush & brush, u32) {
        PaintIconBackground(brush, {Hex(0x5A2723), Hex(0x260E0C)});
        PaintChevrons(brush, DOWNWARDS, {Hex(0xF7B3A0), Hex(0xB8433A)});
    });
    SpriteWrite(AGENT_ART_FLASH_DONE, MakeFlashPainter(Hex(0xFFF3C0)));
    SpriteWrite(AGENT_ART_FLASH_BAR, MakeFlashPainter(Hex(0xFF6A4A)));
    SpriteWrite(AGENT_ART_FLASH_ICON, MakeFlashPainter(Hex(0xD02A1A)));
}
