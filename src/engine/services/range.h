// range.h - random values and directions for effects.
//
// Effects define ranges for their random values, such as a lifetime of 2 to 3 seconds. All effects share one random
// generator. The order of its calls is part of each effect, so that a seed reproduces the same image. A range of {0,
// 0} is disabled, and does not use the generator.
//
// Only for the rendering thread.
#pragma once
#include "host/types.h"

constexpr u32 EFFECT_RANDOM_MAX = 32767;
u32 EffectRandom();
f32 EffectRandomFraction();  // 0 to 1
void EffectRandomSeed(u32 seed);

struct GrRange {
    f32 min = 0;
    f32 span = 0;

    GrRange() = default;
    explicit GrRange(const f32 (&minMax)[2]);
    bool IsZero() const { return !min && !span; }
};

f32 GrRangeRandom(const GrRange & range);
Coord2f GrRangeRandomOnRing(const GrRange & radius);

// A vector in a random direction, with a length in the range. If the minimum is 0, a random point in a sphere.
Coord3f GrRangeRandomVector(const GrRange & range);
// A vector in the hemisphere around `direction`.
Coord3f GrRangeRandomVectorHemisphere(const GrRange & range, const Coord3f & direction);
