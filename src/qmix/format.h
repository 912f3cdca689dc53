// format.h - sizes of sample formats, and conversion between them.
//
// Lengths are in samples per channel, counts in single values.
#pragma once
#include "qmix/qmix.h"

namespace qmix {

u32 FormatBits(AudioFormat format);  // bits per sample; 0: compressed
AudioResult SamplesToBytes(u32 samples, u32 channels, AudioFormat format, u32 * bytes);
AudioResult BytesToSamples(u32 bytes, u32 channels, AudioFormat format, u32 * samples);
AudioResult UnitToSamples(u32 value, AudioUnit unit, f32 frequency, u32 channels, AudioFormat format,
                          u32 * samples);
AudioResult SamplesToUnit(u32 samples, AudioUnit unit, f32 frequency, u32 channels, AudioFormat format,
                          u32 * value);

constexpr u32 CONTIGUOUS = 1;  // a step: the values follow each other

// Converts between float and any uncompressed format; RESULT_NO_CONVERSION if neither side is float. Values beyond
// full scale are clipped. toStep and fromStep: distance between two values, in values.
AudioResult FormatConvert(void * to, AudioFormat toFormat, u32 toStep, const void * from,
                          AudioFormat fromFormat, u32 fromStep, u32 count, f32 scale = 1);

}  // namespace qmix
