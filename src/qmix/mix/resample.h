// resample.h - reads samples at another speed than they were recorded with.
//
// A position counts frames in its high half and parts of one in its low half; the step leads to the next output
// frame, and may lead backwards. Between two frames the output is taken from as many neighbours as the method has:
// RESAMPLE_BEFORE in front of the position and RESAMPLE_AFTER behind it must be there to read.
#pragma once
#include "qmix/format.h"

namespace qmix {

enum ResampleMethod : u32 {
    RESAMPLE_NONE,
    RESAMPLE_LINEAR,
    RESAMPLE_CUBIC,
    RESAMPLE_SPLINE
};

constexpr u32 RESAMPLE_BEFORE = 2, RESAMPLE_AFTER = 3;
constexpr u64 RESAMPLE_ONE = u64{1} << 32;

void Resample(ResampleMethod method, f32 * to, u32 frames, const void * from, AudioFormat format,
              u32 channels, u64 * position, i64 step);
void ResampleUseSimd(bool use);  // else the plain form, with the same output

}  // namespace qmix
