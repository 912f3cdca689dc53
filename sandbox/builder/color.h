// color.h - colours, interpolation, hashes, and noise that tiles.
#pragma once
#include "engine/gr/math/grvec.h"
#include <cmath>

struct Color {  // channels: 0 to 1
    f32 r;
    f32 g;
    f32 b;
    f32 a = 1;
};

constexpr Color operator*(const Color & color, f32 light) {
    return {color.r * light, color.g * light, color.b * light, color.a};
}
constexpr Color operator+(const Color & color, const Color & other) {
    return {color.r + other.r, color.g + other.g, color.b + other.b, color.a};
}
constexpr f32 Mix(f32 a, f32 b, f32 fraction) { return a + (b - a) * fraction; }
constexpr Color Mix(const Color & a, const Color & b, f32 fraction) {
    return {Mix(a.r, b.r, fraction), Mix(a.g, b.g, fraction), Mix(a.b, b.b, fraction),
            Mix(a.a, b.a, fraction)};
}
constexpr f32 Clamp(f32 value) { return value < 0 ? 0 : value > 1 ? 1 : value; }
constexpr f32 SmoothStep(f32 from, f32 to, f32 value) {  // 0 up to `from`, 1 from `to` on
    const f32 fraction = Clamp((value - from) / (to - from));
    return fraction * fraction * (3 - 2 * fraction);
}

inline u32 Hash(u32 a, u32 b, u32 seed) {
    u32 h = a * 0x9E3779B1u ^ b * 0x85EBCA77u ^ seed * 0xC2B2AE3Du;
    h = (h ^ h >> 15) * 0x2C1B3C6Du;
    h = (h ^ h >> 12) * 0x297A2D39u;
    return h ^ h >> 15;
}
inline f32 HashFraction(u32 a, u32 b, u32 seed) {
    return static_cast<f32>(Hash(a, b, seed) >> 8) / 0x1000000;
}

// Value noise, 0 to 1. Repeats after `cells` units in both directions.
inline f32 Noise(f32 x, f32 y, u32 cells, u32 seed) {
    const f32 column = std::floor(x), row = std::floor(y);
    const auto height = [=](i32 dx, i32 dy) {
        const i32 wrap = static_cast<i32>(cells);
        const i32 cx = ((static_cast<i32>(column) + dx) % wrap + wrap) % wrap;
        const i32 cy = ((static_cast<i32>(row) + dy) % wrap + wrap) % wrap;
        return HashFraction(static_cast<u32>(cx), static_cast<u32>(cy), seed);
    };
    const f32 sx = SmoothStep(0, 1, x - column), sy = SmoothStep(0, 1, y - row);
    return Mix(Mix(height(0, 0), height(1, 0), sx), Mix(height(0, 1), height(1, 1), sx), sy);
}

// Sums octaves of noise: each has twice the frequency and half the amplitude. u, v: 0 to 1 across the image.
inline f32 FractalNoise(f32 u, f32 v, u32 cells, u32 octaves, u32 seed) {
    f32 sum = 0, weight = 0.5f, total = 0;
    for (u32 i = 0; i < octaves; ++i, cells *= 2, weight /= 2, total += weight * 2)
        sum += weight * Noise(u * static_cast<f32>(cells), v * static_cast<f32>(cells), cells, seed + i);
    return sum / total;
}
