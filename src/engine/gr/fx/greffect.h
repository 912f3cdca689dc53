// greffect.h - what clouds, lightning and streaks share: one kind of vertex, ramps over age, and boxes.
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

// The nearest sample at `at`, which may be anything; the last one beyond the end.
inline u32 GrEffectSample(f32 at, u32 count) {
    const f32 nearest = __builtin_rintf(at);
    return nearest < static_cast<f32>(count) ? static_cast<u32>(nearest > 0 ? nearest : 0) : count - 1;
}

// After a long frame, what would be gone already is not born at all: gives the time that is left to catch up
// on. Whole periods are skipped, exactly however long the frame was, and never one whose birth would still live.
inline f32 GrEffectSkipUnborn(f32 owed, f32 life, f32 period) {
    return owed > life ? life + std::fmod(owed - life, period) : owed;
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

// --- Ramps: keys over age, sampled once when they are set -----------------------------------------------

inline f32 GrEffectSampleCount(f32 longestLife, f32 most) {  // sixty a second; the life may be anything
    static constexpr f32 SAMPLES_PER_SECOND = 60;
    return std::max(1.0f, std::min(most, __builtin_floorf(longestLife * SAMPLES_PER_SECOND) + 1));
}

inline f32 GrEffectMix(f32 a, f32 b, f32 share) { return a * (1 - share) + b * share; }
inline u32 GrEffectMix(u32 a, u32 b, f32 share) {  // each byte of a colour
    u32 mixed = 0;
    for (u32 shift = 0; shift < 32; shift += 8) {
        const f32 channel =
            GrEffectMix(static_cast<f32>(a >> shift & 0xFF), static_cast<f32>(b >> shift & 0xFF), share);
        mixed |= static_cast<u32>(channel) << shift;
    }
    return mixed;
}

// Keys in the order of their times; before the first and behind the last their values hold.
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
            const f32 share = (time - times[next - 1]) / (times[next] - times[next - 1]);
            sample = GrEffectMix(values[next - 1], values[next], share > 0 ? std::min(share, 1.0f) : 0);
        }
        time += step;
    }
}
