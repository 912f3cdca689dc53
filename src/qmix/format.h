// format.h - how many bytes samples take, and how one format becomes another.
//
// Lengths are in samples of each channel, counts in single values.
#pragma once
#include "qmix/qmix.h"

namespace qmix {

u32 FormatBits(AudioFormat format);  // 0: compressed
AudioResult SamplesToBytes(u32 samples, u32 channels, AudioFormat format, u32 * bytes);
AudioResult BytesToSamples(u32 bytes, u32 channels, AudioFormat format, u32 * samples);
AudioResult UnitToSamples(u32 value, AudioUnit unit, f32 frequency, u32 channels, AudioFormat format,
                          u32 * samples);
AudioResult SamplesToUnit(u32 samples, AudioUnit unit, f32 frequency, u32 channels, AudioFormat format,
                          u32 * value);

// One side is float, the other any plain format; else RESULT_NO_CONVERSION. What is too loud is cut off. Steps lead
// from value to value, counted in values.
AudioResult FormatConvert(void * to, AudioFormat toFormat, u32 toStep, const void * from,
                          AudioFormat fromFormat, u32 fromStep, u32 count, f32 scale = 1);

}  // namespace qmix
