#include "qmix/format.h"
#include <algorithm>
#include <cstring>
#include <immintrin.h>

namespace qmix {

struct Packing {  // the smallest block of one channel
    u32 bytes;
    u32 samples;
};
static constexpr Packing PACKINGS[AUDIO_FORMATS] = {{0, 1},  {1, 1},   {2, 1},   {3, 1}, {4, 1}, {4, 1},
                                                    {8, 14}, {36, 64}, {16, 28}, {1, 1}, {1, 1}};

u32 FormatBits(AudioFormat format) {
    return format >= AUDIO_FORMAT_PCM8 && format <= AUDIO_FORMAT_FLOAT ? PACKINGS[format].bytes * 8 : 0;
}

static u32 ClampToU32(u64 value) { return static_cast<u32>(std::min<u64>(value, ~0u)); }

AudioResult SamplesToBytes(u32 samples, u32 channels, AudioFormat format, u32 * bytes) {
    if (format >= AUDIO_FORMATS) return RESULT_BAD_FORMAT;
    const Packing packing = PACKINGS[format];
    const u64 blocks = (u64{samples} + packing.samples - 1) / packing.samples;
    *bytes = ClampToU32(blocks * packing.bytes * channels);
    return RESULT_OK;
}

AudioResult BytesToSamples(u32 bytes, u32 channels, AudioFormat format, u32 * samples) {
    if (format >= AUDIO_FORMATS) return RESULT_BAD_FORMAT;
    if (!channels) return RESULT_BAD_ARGUMENT;
    const Packing packing = PACKINGS[format];
    *samples = packing.bytes ? ClampToU32(u64{bytes} * packing.samples / packing.bytes / channels) : 0;
    return RESULT_OK;
}

AudioResult UnitToSamples(u32 value, AudioUnit unit, f32 frequency, u32 channels, AudioFormat format,
                          u32 * samples) {
    switch (unit) {
    case AUDIO_UNIT_MS:
        *samples = ClampToU32(static_cast<u64>(std::max(value * f64{frequency} * 0.001, 0.0)));
        return RESULT_OK;
    case AUDIO_UNIT_PCM: *samples = value; return RESULT_OK;
    case AUDIO_UNIT_PCM_BYTES: return BytesToSamples(value, channels, format, samples);
    default: return RESULT_BAD_FORMAT;
    }
}

AudioResult SamplesToUnit(u32 samples, AudioUnit unit, f32 frequency, u32 channels, AudioFormat format,
                          u32 * value) {
    switch (unit) {
    case AUDIO_UNIT_MS:
        *value = frequency > 0 ? ClampToU32(static_cast<u64>(samples * 1000.0 / f64{frequency})) : 0;
        return RESULT_OK;
    case AUDIO_UNIT_PCM: *value = samples; return RESULT_OK;
    case AUDIO_UNIT_PCM_BYTES: return SamplesToBytes(samples, channels, format, value);
    default: return RESULT_BAD_FORMAT;
    }
}

// Reads a signed integer of BYTES bytes.
template <u32 BYTES>
static i32 ReadInteger(const u8 * from) {
    // Little-endian. The shift extends the sign.
    u32 value = 0;
    std::memcpy(reinterpret_cast<u8 *>(&value) + 4 - BYTES, from, BYTES);
    return static_cast<i32>(value) >> (32 - 8 * BYTES);
}

template <u32 BYTES>
static void ToFloat(f32 * to, u32 toStep, const u8 * from, u32 fromStep, u32 count, f32 scale) {
    const f32 factor = scale / static_cast<f32>(1u << (8 * BYTES - 1));
    for (u32 i = 0; i < count; ++i)
        to[usize{i} * toStep] =
            static_cast<f32>(ReadInteger<BYTES>(from + usize{i} * fromStep * BYTES)) * factor;
}

template <u32 BYTES>
static void FromFloat(u8 * to, u32 toStep, const f32 * from, u32 fromStep, u32 count, f32 scale) {
    constexpr f64 LIMIT = 1u << (8 * BYTES - 1);
    for (u32 i = 0; i < count; ++i) {
        const f64 scaled = f64{from[usize{i} * fromStep] * scale} * LIMIT;
        // The comparison replaces NaN by 0.
        const i32 value = static_cast<i32>(std::clamp(scaled == scaled ? scaled : 0, -LIMIT, LIMIT - 1));
        std::memcpy(to + usize{i} * toStep * BYTES, &value, BYTES);
    }
}

// Fast path for the format that most devices take.
static void ToPcm16(i16 * to, const f32 * from, u32 count, f32 scale) {
    const __m128 factor = _mm_set1_ps(scale * 32768), maxSample = _mm_set1_ps(32767);
    const auto convertFour = [&](u32 index) {
        const __m128 value = _mm_mul_ps(_mm_loadu_ps(from + index), factor);
        return _mm_cvttps_epi32(_mm_min_ps(_mm_and_ps(value, _mm_cmpord_ps(value, value)), maxSample));
    };
    u32 i = 0;
    for (; i + 8 <= count; i += 8) {
        _mm_storeu_si128(reinterpret_cast<__m128i *>(to + i),
                         _mm_packs_epi32(convertFour(i), convertFour(i + 4)));
    }
    FromFloat<2>(reinterpret_cast<u8 *>(to + i), 1, from + i, 1, count - i, scale);
}

AudioResult FormatConvert(void * to, AudioFormat toFormat, u32 toStep, const void * from,
                          AudioFormat fromFormat, u32 fromStep, u32 count, f32 scale) {
    f32 * const floatsTo = static_cast<f32 *>(to);
    const f32 * const floatsFrom = static_cast<const f32 *>(from);
    u8 * const bytesTo = static_cast<u8 *>(to);
    const u8 * const bytesFrom = static_cast<const u8 *>(from);
    if (toFormat == AUDIO_FORMAT_FLOAT) switch (fromFormat) {
        case AUDIO_FORMAT_PCM8:
            ToFloat<1>(floatsTo, toStep, bytesFrom, fromStep, count, scale);
            return RESULT_OK;
        case AUDIO_FORMAT_PCM16:
            ToFloat<2>(floatsTo, toStep, bytesFrom, fromStep, count, scale);
            return RESULT_OK;
        case AUDIO_FORMAT_PCM24:
            ToFloat<3>(floatsTo, toStep, bytesFrom, fromStep, count, scale);
            return RESULT_OK;
        case AUDIO_FORMAT_PCM32:
            ToFloat<4>(floatsTo, toStep, bytesFrom, fromStep, count, scale);
            return RESULT_OK;
        case AUDIO_FORMAT_FLOAT:
            for (u32 i = 0; i < count; ++i)
                floatsTo[usize{i} * toStep] =
                    std::clamp(floatsFrom[usize{i} * fromStep] * scale, -1.0f, 1.0f);
            return RESULT_OK;
        default: return RESULT_OK;  // compressed: leaves the target unchanged
        }
    if (fromFormat != AUDIO_FORMAT_FLOAT) return RESULT_NO_CONVERSION;
    switch (toFormat) {
    case AUDIO_FORMAT_PCM8: FromFloat<1>(bytesTo, toStep, floatsFrom, fromStep, count, scale); break;
    case AUDIO_FORMAT_PCM16:
        if (toStep == 1 && fromStep == 1)
            ToPcm16(static_cast<i16 *>(to), floatsFrom, count, scale);
        else
            FromFloat<2>(bytesTo, toStep, floatsFrom, fromStep, count, scale);
        break;
    case AUDIO_FORMAT_PCM24: FromFloat<3>(bytesTo, toStep, floatsFrom, fromStep, count, scale); break;
    case AUDIO_FORMAT_PCM32: FromFloat<4>(bytesTo, toStep, floatsFrom, fromStep, count, scale); break;
    default: break;
    }
    return RESULT_OK;
}

}  // namespace qmix
