// grvec.h - operators for points and directions. Each operation is rounded to single precision.
#pragma once
#include "base/rtl/rtlmath.h"

constexpr Coord3f operator+(const Coord3f & a, const Coord3f & b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
constexpr Coord3f operator-(const Coord3f & a, const Coord3f & b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
constexpr Coord3f operator*(const Coord3f & a, f32 scale) { return {a.x * scale, a.y * scale, a.z * scale}; }
constexpr Coord3f operator-(const Coord3f & a) { return {-a.x, -a.y, -a.z}; }
inline f32 MathLengthSq3(const Coord3f & a) { return MathDot3(a, a); }
