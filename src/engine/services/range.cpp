#include "engine/services/range.h"
#include "base/rtl/rtlmath.h"
#include <cmath>
#include <numbers>

static u64 s_state = 1;

void EffectRandomSeed(u32 seed) { s_state = seed * 2ull + 1; }

// A linear congruential generator. The highest 15 bits of its state are the result.
u32 EffectRandom() {
    s_state = s_state * 0x5851F42D4C957F2Dull + 0x14057B7EF767814Full;
    return static_cast<u32>(s_state >> 49);
}

static f32 GetRandomInteger() { return static_cast<f32>(EffectRandom()); }

f32 EffectRandomFraction() { return GetRandomInteger() / EFFECT_RANDOM_MAX; }

GrRange::GrRange(const f32 (&minMax)[2]) : min(minMax[0]) {
    if (VERIFY(minMax[0] <= minMax[1])) span = minMax[1] - minMax[0];
}

f32 GrRangeRandom(const GrRange & range) {
    return range.span ? range.min + GetRandomInteger() * range.span / EFFECT_RANDOM_MAX : range.min;
}

Coord2f GrRangeRandomOnRing(const GrRange & range) {
    const f32 angle = EffectRandomFraction() * std::numbers::pi_v<f32> * 2;
    const f32 radius = GrRangeRandom(range);
    return {std::cos(angle) * radius, std::sin(angle) * radius};
}

static Coord3f GetRandomInSphere(f32 radius) {
    const f32 scale = radius * 2 / EFFECT_RANDOM_MAX;
    for (;;) {  // draws points of a cube until one is inside of the sphere
        const f32 x = GetRandomInteger() * scale - radius;
        const f32 y = GetRandomInteger() * scale - radius;
        const Coord3f point = {x, y, GetRandomInteger() * scale - radius};
        if (!(MathDot3(point, point) > radius * radius)) return point;
    }
}

Coord3f GrRangeRandomVector(const GrRange & range) {
    if (range.IsZero()) return {};
    if (!range.min) return GetRandomInSphere(range.span);
    Coord3f direction = GetRandomInSphere(1);
    while (!MathDot3(direction, direction)) direction = GetRandomInSphere(1);
    const f32 directionLength = MathFastSqrt(MathDot3(direction, direction));
    const f32 length = GrRangeRandom(range);
    return {direction.x / directionLength * length, direction.y / directionLength * length,
            direction.z / directionLength * length};
}

Coord3f GrRangeRandomVectorHemisphere(const GrRange & range, const Coord3f & direction) {
    const Coord3f point = GrRangeRandomVector(range);
    return MathDot3(point, direction) < 0 ? Coord3f{-point.x, -point.y, -point.z} : point;
}
