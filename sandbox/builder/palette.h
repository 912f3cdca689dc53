// palette.h - the colours of everything flat: dark slate, old bronze, and gold for what matters.
//
// Texts are light, so every ground is dark. Light falls from above: each face is a Ramp, lighter at its top.
#pragma once
#include "sandbox/builder/paint.h"

constexpr Color Hex(u32 rgb, f32 alpha = 1) {
    return {static_cast<f32>(rgb >> 16 & 255) / 255, static_cast<f32>(rgb >> 8 & 255) / 255,
            static_cast<f32>(rgb & 255) / 255, alpha};
}
constexpr Color Fade(const Color & p, f32 share) { return {p.r, p.g, p.b, p.a * share}; }

struct Gradient {  // from the top down
    Color top;
    Color bottom;

    constexpr Gradient(const Color & both) : top(both), bottom(both) {}
    constexpr Gradient(const Color & top, const Color & bottom) : top(top), bottom(bottom) {}
};
constexpr Gradient Fade(const Gradient & ramp, f32 share) {
    return {Fade(ramp.top, share), Fade(ramp.bottom, share)};
}

constexpr Color CLEAR = {0, 0, 0, 0}, BLACK = {0, 0, 0}, WHITE = {1, 1, 1};

constexpr Color OUTLINE = Hex(0x05070A);
constexpr Color WINDOW_FILL = Hex(0x171B22);  // of windows
constexpr Color INSET_FILL = Hex(0x0C0F14);  // what is sunk into them
constexpr Gradient RAISED_FACE = {Hex(0x3A4350), Hex(0x222831)};
constexpr Gradient PRESSED_FACE = {Hex(0x13171D), Hex(0x232A33)};
constexpr Gradient DISABLED_FACE = {Hex(0x3A3D42), Hex(0x2E3135)};  // disabled

constexpr Color BRONZE = Hex(0x8A7346);
constexpr Gradient BRONZE_RIM = {Hex(0xB59A64), Hex(0x64522F)};
constexpr Color GOLD = Hex(0xD9BE7C);  // hot, chosen, default
constexpr Gradient GOLD_RIM = {Hex(0xF6E3AE), Hex(0xA98745)};
constexpr Gradient DISABLED_RIM = {Hex(0x6B6E73), Hex(0x414449)};
constexpr Gradient ICON_GOLD = {Hex(0xFFF1CC), Hex(0xC29E55)};  // of signs that stand alone

constexpr Color RED = Hex(0xB3362E), ORANGE = Hex(0xD08A2E), GREEN = Hex(0x4F9A45), BLUE = Hex(0x3E72B8);
