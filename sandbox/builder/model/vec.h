// vec.h - arithmetic of points and directions for what is modelled here: exact, in single precision.
//
// Model space: x to the right, y forward, z down; the feet stand at 0.
#pragma once
#include "sandbox/builder/paint.h"

constexpr Coord3f VEC_RIGHT = {1, 0, 0}, VEC_FRONT = {0, 1, 0}, VEC_UP = {0, 0, -1};

constexpr Coord3f At(f32 right, f32 forward, f32 height) { return {right, forward, -height}; }

inline f32 Length(const Coord3f & v) { return std::sqrt(MathDot3(v, v)); }
inline Coord3f Normalize(const Coord3f & v, const Coord3f & otherwise = VEC_UP) {
    const f32 length = Length(v);
    return length > 1e-12f ? v * (1 / length) : otherwise;
}
constexpr Coord3f Cross(const Coord3f & a, const Coord3f & b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
constexpr Coord3f Mix(const Coord3f & a, const Coord3f & b, f32 share) { return a + (b - a) * share; }
constexpr f32 Clamp(f32 value, f32 low, f32 high) { return value < low ? low : value > high ? high : value; }
