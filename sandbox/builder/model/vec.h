// vec.h - vector arithmetic for models.
//
// Model space: x to the right, y forward, z down; the feet are at 0.
#pragma once
#include "sandbox/builder/color.h"

constexpr f32 TWO_PI = 6.2831853f, RADIANS_PER_DEGREE = 0.017453293f;
constexpr Coord3f VEC_RIGHT = {1, 0, 0}, VEC_FRONT = {0, 1, 0}, VEC_UP = {0, 0, -1};

constexpr Coord3f ZUp(f32 right, f32 forward, f32 height) { return {right, forward, -height}; }

inline f32 Length(const Coord3f & v) { return std::sqrt(MathDot3(v, v)); }
inline Coord3f Normalize(const Coord3f & v, const Coord3f & fallback = VEC_UP) {
    const f32 length = Length(v);
    return length > 1e-12f ? v * (1 / length) : fallback;
}
constexpr Coord3f Cross(const Coord3f & a, const Coord3f & b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
constexpr Coord3f Mix(const Coord3f & a, const Coord3f & b, f32 fraction) { return a + (b - a) * fraction; }
constexpr f32 Clamp(f32 value, f32 low, f32 high) { return value < low ? low : value > high ? high : value; }
