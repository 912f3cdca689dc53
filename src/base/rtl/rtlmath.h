// rtlmath.h - rounding, bits, and the geometry shared by map, agents and graphics.
//
// Everything is computed in single precision and in the written order: the results are compared with the server's bit
// by bit.
//
// The MathFast functions have an error of about 0.4 % and accept only positive normal numbers. MathNormalize3 uses
// them; MathNormalize and its variants are exact.
#pragma once
#include "host/types.h"
#include <bit>

// Ties round to even. Values out of range are clamped to the type's limits, and NaN becomes 0, since many of them
// come from servers and files.
i32 MathRoundToInt(f32 value);
i32 MathCeilToInt(f32 value);
i32 MathFloorToInt(f32 value);
u32 MathRoundToUnsigned(f32 value);
u32 MathCeilToUnsigned(f32 value);
u32 MathFloorToUnsigned(f32 value);
f32 MathRound(f32 value);
f32 MathCeil(f32 value);
f32 MathFloor(f32 value);

// If both are equal or one is NaN, the result is b.
inline f32 MathMin(f32 a, f32 b) { return b > a ? a : b; }
inline f32 MathMax(f32 a, f32 b) { return b < a ? a : b; }

// Bits.
// value is not 0
inline u32 MathHighBitPos(u32 value) { return 31 - static_cast<u32>(std::countl_zero(value)); }
inline u32 MathLowBitPos(u32 value) { return static_cast<u32>(std::countr_zero(value)); }  // value is not 0
inline u32 MathBitCount(u32 value) { return static_cast<u32>(std::popcount(value)); }
inline bool MathIsPow2(u32 value) { return std::has_single_bit(value); }
inline u32 MathNextMultiplePow2(u32 value, u32 multiple) { return (value + multiple - 1) & ~(multiple - 1); }
inline u32 MathBitMaskCreate(u32 bits) { return static_cast<u32>((u64{1} << bits) - 1); }  // bits: 0 to 32

// Lookup tables, indexed by the leading bits of the mantissa; those for roots also by the lowest bit of the exponent.
// An entry holds the result as float bits, without the contribution of the exponent.
struct MathTables {
    u32 reciprocals[256];
    u32 roots[256];
    u32 reciprocalRoots[256];
};
extern const MathTables s_mathTables;

inline f32 MathFastRecip(f32 value) {
    const u32 bits = std::bit_cast<u32>(value);
    return std::bit_cast<f32>(s_mathTables.reciprocals[(bits >> 15) & 0xFF] - (bits & 0xFF800000) +
                              0x7E800001);
}
inline f32 MathFastSqrt(f32 value) {
    const u32 bits = std::bit_cast<u32>(value);
    return std::bit_cast<f32>(s_mathTables.roots[(bits >> 16) & 0xFF] + (((bits >> 24) + 63) << 23));
}
inline f32 MathFastRecipSqrt(f32 value) {
    const u32 bits = std::bit_cast<u32>(value);
    return std::bit_cast<f32>(s_mathTables.reciprocalRoots[(bits >> 16) & 0xFF] - ((bits >> 24) << 23) +
                              0x5E800000);
}

// Vectors.
inline Coord3f MathSub3(const Coord3f & a, const Coord3f & b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
inline f32 MathDot3(const Coord3f & a, const Coord3f & b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
inline Coord3f MathVecCross(const Coord3f & a, const Coord3f & b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline Coord3f MathLerp3(const Coord3f & a, const Coord3f & b, f32 t) {
    return {a.x + (b.x - a.x) * t, a.y + (b.y - a.y) * t, a.z + (b.z - a.z) * t};
}
Coord3f MathRotateAxis(const Coord3f & vector, const Coord3f & unitAxis, f32 angle);  // radians
void MathNormalize(Coord3f * vector);  // leaves a zero vector unchanged
void MathNormalize2(Coord2f * vector);
Coord3f MathNormalizeCopy(const Coord3f & vector);
Coord2f MathNormalizeCopy2(const Coord2f & vector);
Coord3f MathNormalize3(const Coord3f & vector);  // approximate; the vector must not be zero

// Lines and segments are given by a point and a direction, or by two points a and b. t and s are positions along
// them: 0 at the point, 1 at the end of the direction.
Coord3f MathClosestPointOnSegment(const Coord3f & point, const Coord3f & a, const Coord3f & b);
// `a` and `b` must differ.
f32 MathDistSqPointSegment2(const Coord2f & point, const Coord2f & a, const Coord2f & b);
f32 MathDistSqPointSegment2T(const Coord2f & point, const Coord2f & a, const Coord2f & b, f32 * t);
// False: the lines are parallel, and t and s are unchanged.
bool MathLineIntersect(const Coord2f & p1, const Coord2f & d1, const Coord2f & p2, const Coord2f & d2,
                       f32 * t, f32 * s);
bool MathSegmentsIntersect(const Coord2f & p1, const Coord2f & d1, const Coord2f & p2, const Coord2f & d2);

struct Circle2f {
    Coord2f centre;
    f32 radius;
};
// Finds where the line enters (t1) and leaves (t2) the circle. False: it misses the circle or has no direction.
bool MathLineCircle(const Circle2f & circle, const Coord2f & point, const Coord2f & direction, f32 * t1,
                    f32 * t2);
// Like MathLineCircle, but also false if the segment does not reach the circle.
bool MathSegmentCircle(const Circle2f & circle, const Coord2f & point, const Coord2f & direction, f32 * t1,
                       f32 * t2);

struct Plane3f {  // a * x + b * y + c * z + d = 0, with (a, b, c) of length 1
    f32 a;
    f32 b;
    f32 c;
    f32 d;
};
// The points must not be collinear.
Plane3f MathPlaneFromPoints(const Coord3f & p0, const Coord3f & p1, const Coord3f & p2);

// Rectangles.
struct Rect2f {
    f32 x0;
    f32 y0;
    f32 x1;
    f32 y1;
    bool operator==(const Rect2f &) const = default;
};
inline bool MathRectIsValid(const Rect2f & rect) { return rect.x0 <= rect.x1 && rect.y0 <= rect.y1; }
inline bool MathRectIsEmpty(const Rect2f & rect) { return !(rect.x0 < rect.x1 && rect.y0 < rect.y1); }
inline Coord2f MathRectGetSize(const Rect2f & rect) {
    ASSERT(MathRectIsValid(rect));
    return {rect.x1 - rect.x0, rect.y1 - rect.y0};
}
inline Rect2f MathRectFromPosSize(const Coord2f & position, const Coord2f & size) {
    return {position.x, position.y, position.x + size.x, position.y + size.y};
}
inline Rect2f MathRectAdd(const Rect2f & rect, const Rect2f & offsets) {
    return {rect.x0 + offsets.x0, rect.y0 + offsets.y0, rect.x1 + offsets.x1, rect.y1 + offsets.y1};
}

// Critically damped springs, which do not overshoot. Cameras and scrolling follow their targets with them.
struct MathSpring {
    f32 smoothTime;  // seconds, roughly the time to reach the target
    f32 value;
    f32 target;
    f32 velocity;
};
struct MathSpring2 {
    f32 smoothTime;
    Coord2f value;
    Coord2f target;
    Coord2f velocity;
};
void MathSmoothDamp(MathSpring * spring, f32 seconds);
void MathSmoothDamp2(MathSpring2 * spring, f32 seconds);
