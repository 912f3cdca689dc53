// The border of cards, and the cloth of tabards.
#include "sandbox/content/shared/icons.h"
#include <cmath>

// From outside to inside: a dark edge, a bronze band with a diamond, a dark seam.
static void PaintCardBorder(const Brush & brush, u32) {
    const f64 width = brush.Bounds().w + 1;
    // stripes along the border, and a diamond on them
    brush.FillRect({0, 0, width, 32}, Gradient{Hex(0x6B5934), Hex(0x3A2F1A)});
    brush.FillRect({0, 0, width, 4}, Gradient{Hex(0x14110B), Hex(0x4A3E25)});
    brush.FillRect({0, 8, width, 9}, Gradient{Hex(0xD9BE7C), Hex(0x7A6539)});
    brush.FillRect({0, 17, width, 2}, Hex(0x2A2213));
    brush.FillRect({0, 19, width, 7}, Gradient{Hex(0x8A7346), Hex(0x51431F)});
    brush.FillRect({0, 26, width, 6}, Gradient{Hex(0x1B160D), Hex(0x07060A)});
    brush.FillPolygon({{22, 12.5}, {32, 6.5}, {42, 12.5}, {32, 18.5}}, Hex(0x2A2213));
    brush.FillPolygon({{25, 12.5}, {32, 8.2}, {39, 12.5}, {32, 16.8}}, GOLD_RIM);
}

// The tabard is rotated: its upper edge is on the right. Half grey leaves the emblem's colours unchanged. The lower
// edge has two tails.
static void PaintTabardCloth(const Brush & brush, u32) {
    // The texture shows the cloth sideways: x runs from its notched end to the pole.
    constexpr f64 LENGTH = 256, WIDTH = 128, NOTCH_DEPTH = 46;
    for (f64 y = 0; y < WIDTH; ++y) {
        const f64 position = (y + 0.5) / WIDTH,
                  fold = std::sin(position * 17) * 0.5 + std::sin(position * 41 + 1) * 0.2;
        const f64 clothEnd = NOTCH_DEPTH * (1 - std::abs(position * 2 - 1));
        for (f64 x = 0; x < LENGTH; x += 2) {
            const f64 distanceFromPole = 1 - x / LENGTH;  // folds get deeper towards the bottom
            const f64 brightness = 0.5 + 0.13 * fold * (0.3 + distanceFromPole);
            if (x + 1 > clothEnd)
                brush.FillRect({x, y, 2, 1}, Color{static_cast<f32>(brightness), static_cast<f32>(brightness),
                                                   static_cast<f32>(brightness)});
        }
    }
    brush.FillRect({LENGTH - 8, 0, 8, WIDTH}, Hex(0x5A5A5A));  // the hem around the pole
}

void WriteSelectionCardSprites() {
    SpriteWrite(SKIN_CARD_RIM, PaintCardBorder);
    SpriteWrite(SKIN_TABARD_CLOTH, PaintTabardCloth);
}
