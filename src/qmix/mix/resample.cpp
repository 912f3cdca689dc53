/*
 * Turns stored samples into floats while stepping through them at any rate. Resample chooses a
 * template instance by method and format, in which ResampleFrames combines ReadSample with
 * Interpolate. Linear interpolation of 16-bit mono and stereo has SSE versions, which leave the
 * last frames to the scalar code. The position is written back at the end, so that the next call
 * continues there. Nothing here checks the bounds of the source: the caller must keep the
 * neighbouring frames readable.
 */
#include "qmix/mix/resample.h"
#include <cstring>
#include <immintrin.h>

namespace qmix {

// A plain bool without synchronisation: change it only while no thread is resampling.
static bool s_useSimd = true;

void ResampleUseSimd(bool use) { s_useSimd = use; }

template <AudioFormat FORMAT>
static f32 ReadSample(const u8 * sourceBytes, i64 index) {
    if constexpr (FORMAT == AUDIO_FORMAT_PCM8)
        return static_cast<f32>(static_cast<i8>(sourceBytes[index])) * 0x1p-7f;
    if constexpr (FORMAT == AUDIO_FORMAT_PCM16) {
        i16 value;
        std::memcpy(&value, sourceBytes + index * 2, 2);
        return static_cast<f32>(value) * 0x1p-15f;
    }
    if constexpr (FORMAT == AUDIO_FORMAT_PCM24) {
        const u8 * const bytes = sourceBytes + index * 3;
        // The three bytes go to the top of the word, so that the arithmetic shift by 8 extends the
        // sign: 00 00 80 becomes 0x80000000, then -8388608, and is scaled to -1.
        const u32 value = static_cast<u32>(bytes[0]) << 8 | static_cast<u32>(bytes[1]) << 16 |
                          static_cast<u32>(bytes[2]) << 24;
        return static_cast<f32>(static_cast<i32>(value) >> 8) * 0x1p-23f;
    }
    if constexpr (FORMAT == AUDIO_FORMAT_PCM32) {
        i32 value;
        std::memcpy(&value, sourceBytes + index * 4, 4);
        return static_cast<f32>(value) * 0x1p-31f;
    }
    if constexpr (FORMAT == AUDIO_FORMAT_FLOAT) {
        f32 value;
        std::memcpy(&value, sourceBytes + index * 4, 4);
        return value;
    }
}

// getSample(n): the sample n frames after the position. t: fraction between the samples 0 and 1.
template <ResampleMethod METHOD, class F>
static f32 Interpolate(const F & getSample, f32 t) {
    if constexpr (METHOD == RESAMPLE_NONE) return getSample(0);
    if constexpr (METHOD == RESAMPLE_LINEAR) return getSample(0) * (1 - t) + getSample(1) * t;
    if constexpr (METHOD == RESAMPLE_CUBIC) {
        // b: before the position
        const f32 b1 = getSample(-1), x0 = getSample(0), x1 = getSample(1), x2 = getSample(2);
        // The curve passes through x0 and x1, with the slopes (x1 - b1) / 2 and (x2 - x0) / 2
        // there. It can overshoot: 0, 1, 1, 0 gives 1.125 at t = 0.5.
        return x0 + t * (t * (2 * x1 + b1 - 0.5f * (5 * x0 + x2) + t * 0.5f * (x2 + 3 * (x0 - x1) - b1)) +
                         0.5f * (x1 - b1));
    }
    // This method has the widest reach, two frames back and three ahead, which
    // RESAMPLE_FRAMES_BEFORE and RESAMPLE_FRAMES_AFTER must cover.
    if constexpr (METHOD == RESAMPLE_SPLINE) {
        // b: before the position
        const f32 b2 = getSample(-2), b1 = getSample(-1), x0 = getSample(0), x1 = getSample(1),
                  x2 = getSample(2), x3 = getSample(3);
        // Coefficients of a polynomial of the fifth degree.
        const f32 fifth = 25 * (b1 - x2) + 50 * (x1 - x0) + 5 * (x3 - b2);
        const f32 fourth = 126 * x0 - 124 * x1 + 61 * x2 - 64 * b1 - 12 * x3 + 13 * b2;
        const f32 third = 66 * x1 - 70 * x0 - 33 * x2 + 7 * x3 + 39 * b1 - 9 * b2;
        const f32 second = 16 * (b1 + x1) - b2 - 30 * x0 - x2;
        const f32 first = 16 * (x1 - b1) + 2 * (b2 - x2);
        // At t = 1 the five coefficients add up to 24 * (x1 - x0), so the curve ends at x1 and
        // joins the next segment without a jump.
        return x0 + t * (first + t * (second + t * (third + t * (fourth + t * fifth)))) * (1 / 24.0f);
    }
}

static f32 GetWeight(u64 position) {  // 31 bits, as the SIMD code converts signed integers
    // Without the shift, fractions from one half up would turn negative as i32. 0x80000000 becomes
    // 0x40000000 and then 0.5; the highest fractions are rounded to 1.
    return static_cast<f32>(static_cast<i32>(static_cast<u32>(position) >> 1)) * 0x1p-31f;
}

template <ResampleMethod METHOD, AudioFormat FORMAT>
static void ResampleFrames(f32 * dest, u32 frames, const u8 * sourceBytes, u32 channels, u64 * position,
                           i64 step) {
    u64 framePosition = *position;
    for (u32 frame = 0; frame < frames; ++frame, framePosition += static_cast<u64>(step)) {
        // The signed shift rounds down, which fits the weight also before the start: position -0.5
        // gives frame -1 and weight 0.5.
        const i64 sourceFrame = static_cast<i64>(framePosition) >> FRACTION_BITS;
        const f32 weight = GetWeight(framePosition);
        for (u32 channel = 0; channel < channels; ++channel)
            *dest++ = Interpolate<METHOD>(
                [&](i32 neighbour) {
                    return ReadSample<FORMAT>(sourceBytes, (sourceFrame + neighbour) * channels + channel);
                },
                weight);
    }
    *position = framePosition;
}

// Keeps to the steps of the scalar code, which are scaling, weighting, then adding, so that both
// paths give the same output.
static __m128 InterpolateVectors(__m128 first, __m128 second, __m128 weight) {
    const __m128 scale = _mm_set1_ps(0x1p-15f);
    return _mm_add_ps(_mm_mul_ps(_mm_mul_ps(first, scale), _mm_sub_ps(_mm_set1_ps(1), weight)),
                      _mm_mul_ps(_mm_mul_ps(second, scale), weight));
}

// A stereo frame and the next one, as floats.
static __m128 ReadTwoFrames(const i16 * frame) {
    // Loads eight bytes, that is left and right of both frames. The sign extension needs SSE4.1.
    return _mm_cvtepi32_ps(_mm_cvtepi16_epi32(_mm_loadl_epi64(reinterpret_cast<const __m128i *>(frame))));
}

static void ResampleLinearStereo(f32 * dest, u32 frames, const u8 * sourceBytes, u64 * position, i64 step) {
    const i16 * const source = reinterpret_cast<const i16 *>(sourceBytes);
    u64 framePosition = *position;
    for (; frames >= 2; frames -= 2, dest += 4) {
        const u64 next = framePosition + static_cast<u64>(step);
        const __m128 a = ReadTwoFrames(source + (static_cast<i64>(framePosition) >> FRACTION_BITS) * 2);
        const __m128 b = ReadTwoFrames(source + (static_cast<i64>(next) >> FRACTION_BITS) * 2);
        const f32 weightA = GetWeight(framePosition), weightB = GetWeight(next);
        // The first vector gets the current frames of a and b, the second one the frames that
        // follow them. _mm_movehl_ps puts the upper half of its second argument first, hence the
        // swapped order.
        _mm_storeu_ps(dest, InterpolateVectors(_mm_movelh_ps(a, b), _mm_movehl_ps(b, a),
                                               _mm_setr_ps(weightA, weightA, weightB, weightB)));
        framePosition = next + static_cast<u64>(step);
    }
    *position = framePosition;
    // At most one frame is left. The position must be stored before this call, which continues
    // from it.
    ResampleFrames<RESAMPLE_LINEAR, AUDIO_FORMAT_PCM16>(dest, frames, sourceBytes, 2, position, step);
}

static void ResampleLinearMono(f32 * dest, u32 frames, const u8 * sourceBytes, u64 * position, i64 step) {
    u64 framePosition = *position;
    for (; frames >= 4; frames -= 4, dest += 4) {
        i32 pairs[4];  // a sample and the next one
        i32 weights[4];
        for (u32 i = 0; i < 4; ++i, framePosition += static_cast<u64>(step)) {
            // On a little-endian machine, the earlier sample lands in the lower 16 bits of the
            // pair.
            std::memcpy(&pairs[i], sourceBytes + (static_cast<i64>(framePosition) >> FRACTION_BITS) * 2, 4);
            weights[i] = static_cast<i32>(static_cast<u32>(framePosition) >> 1);
        }
        const __m128i packedPairs = _mm_loadu_si128(reinterpret_cast<const __m128i *>(pairs));
        const __m128 weight =
            _mm_mul_ps(_mm_cvtepi32_ps(_mm_loadu_si128(reinterpret_cast<const __m128i *>(weights))),
                       _mm_set1_ps(0x1p-31f));
        // Shifting up and back down extends the sign of the lower sample; the upper one needs just
        // the shift down. The pair 1, -2 is 0xFFFE0001 and gives 1 and -2.
        const __m128 first = _mm_cvtepi32_ps(_mm_srai_epi32(_mm_slli_epi32(packedPairs, 16), 16));
        _mm_storeu_ps(dest,
                      InterpolateVectors(first, _mm_cvtepi32_ps(_mm_srai_epi32(packedPairs, 16)), weight));
    }
    *position = framePosition;
    ResampleFrames<RESAMPLE_LINEAR, AUDIO_FORMAT_PCM16>(dest, frames, sourceBytes, 1, position, step);
}

template <ResampleMethod METHOD>
static void ResampleFormat(f32 * dest, u32 frames, const u8 * sourceBytes, AudioFormat format, u32 channels,
                           u64 * position, i64 step) {
    switch (format) {
    case AUDIO_FORMAT_PCM8:
        return ResampleFrames<METHOD, AUDIO_FORMAT_PCM8>(dest, frames, sourceBytes, channels, position, step);
    case AUDIO_FORMAT_PCM16:
        return ResampleFrames<METHOD, AUDIO_FORMAT_PCM16>(dest, frames, sourceBytes, channels, position,
                                                          step);
    case AUDIO_FORMAT_PCM24:
        return ResampleFrames<METHOD, AUDIO_FORMAT_PCM24>(dest, frames, sourceBytes, channels, position,
                                                          step);
    case AUDIO_FORMAT_PCM32:
        return ResampleFrames<METHOD, AUDIO_FORMAT_PCM32>(dest, frames, sourceBytes, channels, position,
                                                          step);
    case AUDIO_FORMAT_FLOAT:
        return ResampleFrames<METHOD, AUDIO_FORMAT_FLOAT>(dest, frames, sourceBytes, channels, position,
                                                          step);
    // For other formats, neither dest nor the position changes.
    default: return;
    }
}

void Resample(ResampleMethod method, f32 * dest, u32 frames, const void * sourceBytes, AudioFormat format,
              u32 channels, u64 * position, i64 step) {
    const u8 * const source = static_cast<const u8 *>(sourceBytes);
    switch (method) {
    case RESAMPLE_NONE:
        return ResampleFormat<RESAMPLE_NONE>(dest, frames, source, format, channels, position, step);
    case RESAMPLE_CUBIC:
        return ResampleFormat<RESAMPLE_CUBIC>(dest, frames, source, format, channels, position, step);
    case RESAMPLE_SPLINE:
        return ResampleFormat<RESAMPLE_SPLINE>(dest, frames, source, format, channels, position, step);
    case RESAMPLE_LINEAR: break;
    }
    // Linear interpolation arrives here, as does a method value that the switch does not know. The
    // SSE versions read one frame ahead, the same as the scalar code.
    if (s_useSimd && format == AUDIO_FORMAT_PCM16 && channels == 1)
        ResampleLinearMono(dest, frames, source, position, step);
    else if (s_useSimd && format == AUDIO_FORMAT_PCM16 && channels == 2)
        ResampleLinearStereo(dest, frames, source, position, step);
    else
        ResampleFormat<RESAMPLE_LINEAR>(dest, frames, source, format, channels, position, step);
}

}  // namespace qmix
