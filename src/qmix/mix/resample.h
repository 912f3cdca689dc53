// resample.h - reads samples at another rate.
//
// Positions and steps are in frames, 32.32 fixed point; a negative step plays backwards. Depending on the method, the
// interpolation reads several neighbours: RESAMPLE_FRAMES_BEFORE frames before the position and
// RESAMPLE_FRAMES_AFTER frames after it must be readable.
#pragma once
#include "qmix/format.h"

namespace qmix {

enum ResampleMethod : u32 {
    RESAMPLE_NONE,
    RESAMPLE_LINEAR,
    RESAMPLE_CUBIC,
    RESAMPLE_SPLINE
};

constexpr u32 RESAMPLE_FRAMES_BEFORE = 2, RESAMPLE_FRAMES_AFTER = 3;
constexpr u32 FRACTION_BITS = 32;  // of positions and steps
constexpr u64 RESAMPLE_ONE = u64{1} << FRACTION_BITS;

void Resample(ResampleMethod method, f32 * dest, u32 frames, const void * sourceBytes, AudioFormat format,
              u32 channels, u64 * position, i64 step = 0);
void ResampleUseSimd(bool use);  // for tests: both versions have the same output

}  // namespace qmix
