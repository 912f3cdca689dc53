// greffect.h - shared by clouds, lightning and streaks: vertices, ramps over age, bounding boxes.
#pragma once
#include "base/rtl/array.h"
#include "engine/gr/grtypes.h"
#include "engine/gr/math/grvec.h"
#include <algorithm>
#include <cmath>
#include <limits>

struct GrEffectVertex {
    static constexpr GrFvf FVF = GR_FVF_POSITION | GR_FVF_DIFFUSE | GR_FVF_TEXCOORDS(1);

    Coord3f position;
    u32 color;  // ARGB
    Coord2f texCoords;
};
static_assert(sizeof(GrEffectVertex) == 24);

inline u32 GrEffectColor(u32 color, u32 drawFlags) {
    return drawFlags & GR_MATERIAL_HALF_COLOR ? color >> 1 & 0x7F7F7F7F : color;
}

// Rounds to the nearest sample, and clamps it to the valid range. `position` may be any number, also NaN.
inline u32 GrEffectSampleIndex(f32 position, u32 count) {
    const f32 nearest = __builtin_rintf(position);
    return nearest < static_cast<f32>(count) ? static_cast<u32>(nearest > 0 ? nearest : 0) : count - 1;
}

// Called before particles are emitted. After a long frame it reduces the accumulated time by those particles that
// would have expired already. Only subtracts multiples of the period, so that the rhythm remains exact.
inline f32 GrEffectSkipExpired(f32 accumulator, f32 life, f32 period) {
    return accumulator > life ? life + std::fmod(accumulator - life, period) : accumulator;
}

struct GrEffectBox {
    static constexpr f32 INFINITE = std::numeric_limits<f32>::infinity();

    Coord3f min = {INFINITE, INFINITE, INFINITE};
    Coord3f max = {-INFINITE, -INFINITE, -INFINITE};

    void Add(const Coord3f & p) {
        min = {p.x < min.x ? p.x : min.x, p.y < min.y ? p.y : min.y, p.z < min.z ? p.z : min.z};
        max = {p.x > max.x ? p.x : max.x, p.y > max.y ? p.y : max.y, p.z > max.z ? p.z : max.z};
    }
    bool IsEmpty() const { return min.x > max.x; }
};

// --- Ramps: keys over age, sampled once when they are set --------------------------------------------

// 60 per second. maxLifetime may be any number.
inline f32 GrEffectSampleCount(f32 maxLifetime, f32 maxSamples) {
    static constexpr f32 SAMPLES_PER_SECOND = 60;
    return std::max(1.0f, std::min(maxSamples, __builtin_floorf(maxLifetime * SAMPLES_PER_SECOND) + 1));
}

inline f32 GrEffectLerp(f32 a, f32 b, f32 t) { return a * (1 - t) + b * t; }
// Interpolates each byte of a colour.
inline u32 GrEffectLerp(u32 a, u32 b, f32 t) {
    u32 result = 0;
    for (u32 shift = 0; shift < 32; shift += 8) {
        const f32 channel =
            GrEffectLerp(static_cast<f32>(a >> shift & 0xFF), static_cast<f32>(b >> shift & 0xFF), t);
        result |= static_cast<u32>(channel) << shift;
    }
    return result;
}

// Samples a ramp at regular intervals. Keys must be sorted by time. Before the first and after the last key, their
// values apply.
template <class T>
void GrEffectSampleKeys(u32 keyCount, const f32 * times, const T * values, f32 samplesPerSecond,
                        TArray<T> * samples) {
    const f32 step = 1 / samplesPerSecond;
    f32 time = 0;
    u32 next = 0;
    for (T & sample : *samples) {
        while (next < keyCount && times[next] < time) ++next;
        if (!next || next == keyCount) {
            sample = values[next ? keyCount - 1 : 0];
        } else {
            const f32 t = (time - times[next - 1]) / (times[next] - times[next - 1]);
            sample = GrEffectLerp(values[next - 1], values[next], t > 0 ? std::min(t, 1.0f) : 0);
        }
        time += step;
    }
}
