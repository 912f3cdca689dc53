// rtlmath.h - numbers, bits, and the geometry that the map, the agents and the graphics share.
//
// Everything is computed in single precision and in the order written here: positions are compared with
// the server's bit by bit. Vectors are plain pairs and triples, given back by value.
//
// The approximations are good to about 0.4 %, for positive normal numbers only. MathNormalize3 uses
// them; MathNormalize and its kin are exact.
#pragma once
#include "host/types.h"
#include <bit>

// Rounding, ties to even. What does not fit becomes the nearest end of its type, and what is no number 0: many
// of these numbers come from servers and files.
i32 MathRoundToInt(f32 value);
i32 MathCeilToInt(f32 value);
i32 MathFloorToInt(f32 value);
u32 MathRoundToUnsigned(f32 value);
u32 MathCeilToUnsigned(f32 value);
u32 MathFloorToUnsigned(f32 value);
f32 MathRound(f32 value);
f32 MathCeil(f32 value);
f32 MathFloor(f32 value);

// b wins a tie, and also when one of them is no number.
inline f32 MathMin(f32 a, f32 b) { return b > a ? a : b; }
inline f32 MathMax(f32 a, f32 b) { return b < a ? a : b; }

// Bits.
inline u32 MathHighBitPos(u32 value) { return 31 - static_cast<u32>(std::countl_zero(value)); }  // not of 0
inline u32 MathLowBitPos(u32 value) { return static_cast<u32>(std::countr_zero(value)); }        // not of 0
inline u32 MathBitCount(u32 value) { return static_cast<u32>(std::popcount(value)); }
inline bool MathIsPow2(u32 value) { return std::has_single_bit(value); }
inline u32 MathNextMultiplePow2(u32 value, u32 multiple) { return (value + multiple - 1) & ~(multiple - 1); }
inline u32 MathBitMaskCreate(u32 bits) { return static_cast<u32>((u64{1} << bits) - 1); }  // 0 to 32 bits

// Approximations. Each table has one entry for the leading bits of the mantissa, the two of roots also for
// an odd or even exponent. An entry holds the bits of its result, less what the exponent adds.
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
void MathNormalize(Coord3f * vector);  // a zero vector stays zero
void MathNormalize2(Coord2f * vector);
Coord3f MathNormalizeCopy(const Coord3f & vector);
Coord2f MathNormalizeCopy2(const Coord2f & vector);
Coord3f MathNormalize3(const Coord3f & vector);  // approximate; not for a zero vector

// Lines. A segment starts at a point and ends where its direction leads; t and s count in directions.
Coord3f MathClosestPointOnSegment(const Coord3f & point, const Coord3f & a, const Coord3f & b);
f32 MathDistSqPointSegment2(const Coord2f & point, const Coord2f & a, const Coord2f & b);  // a is not b
f32 MathDistSqPointSegment2T(const Coord2f & point, const Coord2f & a, const Coord2f & b, f32 * t);
// False when the lines are parallel; the outputs are then left alone.
bool MathLineIntersect(const Coord2f & p1, const Coord2f & d1, const Coord2f & p2, const Coord2f & d2,
                       f32 * t, f32 * s);
bool MathSegmentsIntersect(const Coord2f & p1, const Coord2f & d1, const Coord2f & p2, const Coord2f & d2);

struct Circle2f {
    Coord2f centre;
    f32 radius;
};
// Where the line enters and leaves the circle; false when it misses or has no direction.
bool MathLineCircle(const Circle2f & circle, const Coord2f & point, const Coord2f & direction, f32 * t1,
                    f32 * t2);
// The same, but false also when the segment lies outside the circle.
bool MathSegmentCircle(const Circle2f & circle, const Coord2f & point, const Coord2f & direction, f32 * t1,
                       f32 * t2);

struct Plane3f {  // a * x + b * y + c * z + d = 0, with (a, b, c) of length 1
    f32 a;
    f32 b;
    f32 c;
    f32 d;
};
Plane3f MathPlaneFromPoints(const Coord3f & p0, const Coord3f & p1, const Coord3f & p2);  // not on one line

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

// Springs that settle without overshooting: cameras and scrolling follow their targets by them.
struct MathSpring {
    f32 smoothTime;  // seconds, about what it takes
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
