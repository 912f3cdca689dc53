// palette.h - the colours of the interface: dark slate, old bronze, and gold as an accent.
//
// Backgrounds are dark, since texts are light. Light comes from above, so faces are gradients with a lighter top.
#pragma once
#include "sandbox/builder/color.h"

constexpr Color Hex(u32 rgb, f32 alpha = 1) {
    return {static_cast<f32>(rgb >> 16 & 255) / 255, static_cast<f32>(rgb >> 8 & 255) / 255,
            static_cast<f32>(rgb & 255) / 255, alpha};
}
constexpr Color Fade(const Color & color, f32 alpha) { return {color.r, color.g, color.b, color.a * alpha}; }

struct Gradient {  // from top to bottom
    Color top;
    Color bottom;

    constexpr Gradient(const Color & both) : top(both), bottom(both) {}
    constexpr Gradient(const Color & top, const Color & bottom) : top(top), bottom(bottom) {}
};
constexpr Gradient Fade(const Gradient & gradient, f32 alpha) {
    return {Fade(gradient.top, alpha), Fade(gradient.bottom, alpha)};
}

constexpr Color CLEAR = {0, 0, 0, 0}, BLACK = {0, 0, 0}, WHITE = {1, 1, 1};

constexpr Color OUTLINE = Hex(0x05070A);
constexpr Color WINDOW_FILL = Hex(0x171B22);  // of windows
constexpr Color INSET_FILL = Hex(0x0C0F14);   // of sunken areas
constexpr Gradient RAISED_FACE = {Hex(0x3A4350), Hex(0x222831)};
constexpr Gradient PRESSED_FACE = {Hex(0x13171D), Hex(0x232A33)};
constexpr Gradient DISABLED_FACE = {Hex(0x3A3D42), Hex(0x2E3135)};

constexpr Color BRONZE = Hex(0x8A7346);
constexpr Gradient BRONZE_RIM = {Hex(0xB59A64), Hex(0x64522F)};
constexpr Color GOLD = Hex(0xD9BE7C);  // hovered, selected or default controls
constexpr Gradient GOLD_RIM = {Hex(0xF6E3AE), Hex(0xA98745)};
constexpr Gradient DISABLED_RIM = {Hex(0x6B6E73), Hex(0x414449)};
constexpr Gradient ICON_GOLD = {Hex(0xFFF1CC), Hex(0xC29E55)};  // of icons without a background

constexpr Color RED = Hex(0xB3362E), ORANGE = Hex(0xD08A2E), GREEN = Hex(0x4F9A45), BLUE = Hex(0x3E72B8);
