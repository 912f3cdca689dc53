// range.h - random values and directions for effects.
//
// Effects describe their variety by ranges: a lifetime between 2 and 3 seconds, a speed of up to 40. All
// draw from one source of numbers from 0 to 32767, in an order that is part of each effect, so that a seed
// repeats a whole picture. A range of {0, 0} is off and draws nothing.
//
// One thread, the one that draws.
#pragma once
#include "host/types.h"

constexpr u32 EFFECT_RANDOM_MAX = 32767;
u32 EffectRandom();
f32 EffectRandomUnit();  // 0 to 1
void EffectRandomSeed(u32 seed);

struct GrRange {
    f32 min = 0;
    f32 span = 0;

    GrRange() = default;
    explicit GrRange(const f32 (&minMax)[2]);
    bool IsOff() const { return !min && !span; }
};

f32 GrRangeRandom(const GrRange & range);
Coord2f GrRangeRandomOnRing(const GrRange & radius);

// A vector of that length in any direction; with a min of 0, a point spread through the whole ball.
Coord3f GrRangeRandomVector(const GrRange & range);
Coord3f GrRangeRandomVectorHemisphere(const GrRange & range, const Coord3f & direction);  // not against it
