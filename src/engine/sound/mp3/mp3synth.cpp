// Each step is a template for one value or for four at a time. Both versions add in the same order, so their results
// are equal.
#include "engine/sound/mp3/mp3int.h"
#include <algorithm>
#include <cmath>
#include <immintrin.h>
#include <numbers>

// The transform turns the lines of a subband into as many time slots.
constexpr u32 SUBBAND_LINES = 18, SUBBAND_SLOTS = 18;
constexpr u32 PADDED_SLOTS = 20;   // slots, rounded up to complete vectors
constexpr u32 HISTORY_SLOTS = 15;  // earlier slots that the window needs
constexpr f64 PI = std::numbers::pi;

static bool s_usesSimd = true;
static f32 s_aliasOwnFactors[8], s_aliasCrossFactors[8];
// Factors from the lines of a subband to its slots, followed by those to the part that is added to the next granule.
// They include the window, and the alternating signs of odd subbands. Index: odd subband; block type.
static f32 s_mdctFactors[2][4][SUBBAND_LINES][2 * PADDED_SLOTS];
static f32 s_cosineFactors[32];  // factors of the cosine transform; those for N values start at N / 2
static f32 s_window[512];        // scaled so that the maximum signal is 32767

static f64 GetBlockWindow(u32 blockType, u32 sample) {
    // Long blocks have 36 samples, short ones 12.
    const f64 longWindow = std::sin((sample + 0.5) * PI / 36),
              shortWindow = std::sin((sample % 18 + 0.5) * PI / 12);
    if (blockType == MP3_START && sample >= 18) return sample < 24 ? 1 : sample < 30 ? shortWindow : 0;
    if (blockType == MP3_STOP && sample < 18)
        return sample < 6 ? 0 : sample < 12 ? std::sin((sample - 6 + 0.5) * PI / 12) : 1;
    return longWindow;
}

static f64 GetMdctFactor(u32 blockType, u32 line, u32 sample) {
    if (blockType != MP3_SHORT)
        return std::cos(PI / 72 * (2 * sample + 19) * (2 * line + 1)) * GetBlockWindow(blockType, sample);
    const u32 start = 6 + line / 6 * 6;  // start of the line's short window
    if (sample < start || sample >= start + 12) return 0;
    sample -= start;
    return std::cos(PI / 24 * (2 * sample + 7) * (2 * (line % 6) + 1)) * std::sin((sample + 0.5) * PI / 12);
}

void Mp3SynthStartup() {
    static constexpr f64 ALIAS_COEFFICIENTS[8] = {-0.6,   -0.535, -0.33,   -0.185,
                                                  -0.095, -0.041, -0.0142, -0.0037};
    for (u32 i = 0; i < 8; ++i) {
        const f64 length = std::sqrt(1 + ALIAS_COEFFICIENTS[i] * ALIAS_COEFFICIENTS[i]);
        s_aliasOwnFactors[i] = static_cast<f32>(1 / length);
        s_aliasCrossFactors[i] = static_cast<f32>(ALIAS_COEFFICIENTS[i] / length);
    }
    for (u32 blockType = 0; blockType < 4; ++blockType)
        for (u32 line = 0; line < SUBBAND_LINES; ++line)
            for (u32 i = 0; i < 2 * SUBBAND_SLOTS; ++i) {
                const f32 factor = static_cast<f32>(GetMdctFactor(blockType, line, i));
                const u32 slotIndex = i < SUBBAND_SLOTS ? i : i - SUBBAND_SLOTS + PADDED_SLOTS;
                s_mdctFactors[0][blockType][line][slotIndex] = factor;
                s_mdctFactors[1][blockType][line][slotIndex] = i & 1 ? -factor : factor;
            }
    // The factors of a cosine transform of 2 * half values start at index half.
    for (u32 half = 1; half < 32; half *= 2)
        for (u32 i = 0; i < half; ++i)
            s_cosineFactors[half + i] = static_cast<f32>(0.5 / std::cos((2 * i + 1) * PI / (4 * half)));
    for (u32 i = 0; i < 512; ++i) s_window[i] = static_cast<f32>(MP3_WINDOW[i] * (32767.0 / 65536));
}

void Mp3SynthUseSimd(bool use) { s_usesSimd = use; }

// Reorders the lines of short blocks: from bands that contain the windows one after the other, to subbands with six
// lines of each window.
static void ReorderShortLines(const Mp3Bands & bands, bool isMixed, f32 spectrum[MP3_LINES]) {
    f32 ordered[MP3_LINES];
    std::copy_n(spectrum, MP3_LINES, ordered);
    u32 line = isMixed ? MP3_MIXED_LINES : 0;
    for (u32 band = isMixed ? MP3_FIRST_MIXED_BAND : 0; band < MP3_SHORT_BANDS; ++band)
        for (u32 window = 0; window < 3; ++window)
            for (u32 i = bands.shortBandStarts[band]; i < bands.shortBandStarts[band + 1]; ++i)
                ordered[i / 6 * SUBBAND_LINES + window * 6 + i % 6] = spectrum[line++];
    std::copy_n(ordered, MP3_LINES, spectrum);
}

static void ReduceAliases(f32 spectrum[MP3_LINES], u32 boundaries) {
    for (u32 subband = 1; subband <= boundaries; ++subband) {
        f32 * const boundary = spectrum + subband * SUBBAND_LINES;
        for (i32 i = 0; i < 8; ++i) {
            const f32 lower = boundary[-1 - i], upper = boundary[i];
            boundary[-1 - i] = lower * s_aliasOwnFactors[i] - upper * s_aliasCrossFactors[i];
            boundary[i] = upper * s_aliasOwnFactors[i] + lower * s_aliasCrossFactors[i];
        }
    }
}

template <class FloatVector>
static FloatVector LoadValues(const f32 * from) {
    if constexpr (sizeof(FloatVector) == sizeof(f32))
        return *from;
    else
        return _mm_loadu_ps(from);
}
template <class FloatVector>
static FloatVector RepeatValue(f32 value) {
    if constexpr (sizeof(FloatVector) == sizeof(f32))
        return value;
    else
        return _mm_set1_ps(value);
}
static void StoreValues(f32 * to, f32 value) { *to = value; }
static void StoreValues(f32 * to, __m128 value) { _mm_storeu_ps(to, value); }

template <class FloatVector>
static void InverseMdct(const f32 * lines, const f32 (*factors)[2 * PADDED_SLOTS], f32 * overlap,
                        f32 * slots) {
    constexpr u32 WIDTH = sizeof(FloatVector) / sizeof(f32), COUNT = PADDED_SLOTS / WIDTH;
    FloatVector sums[2 * COUNT] = {};
    for (u32 line = 0; line < SUBBAND_LINES; ++line)
        for (u32 i = 0; i < 2 * COUNT; ++i)
            sums[i] +=
                RepeatValue<FloatVector>(lines[line]) * LoadValues<FloatVector>(factors[line] + i * WIDTH);
    for (u32 i = 0; i < COUNT; ++i) {
        StoreValues(slots + i * WIDTH, sums[i] + LoadValues<FloatVector>(overlap + i * WIDTH));
        StoreValues(overlap + i * WIDTH, sums[COUNT + i]);
    }
}

// A cosine transform (type II), which is recursively split into two halves.
template <u32 N, class FloatVector>
static inline void CosineTransform(FloatVector * values) {
    if constexpr (N > 1) {
        constexpr u32 HALF = N / 2;
        FloatVector sums[HALF], differences[HALF];
        for (u32 i = 0; i < HALF; ++i) {
            sums[i] = values[i] + values[N - 1 - i];
            differences[i] =
                (values[i] - values[N - 1 - i]) * RepeatValue<FloatVector>(s_cosineFactors[HALF + i]);
        }
        CosineTransform<HALF>(sums);
        CosineTransform<HALF>(differences);
        for (u32 i = 0; i < HALF; ++i) {
            values[2 * i] = sums[i];
            values[2 * i + 1] = i + 1 < HALF ? differences[i] + differences[i + 1] : differences[i];
        }
    }
}

template <u32 WIDTH>
static void WriteHistory(const f32 (*cosines)[WIDTH], u32 slot, f32 history[64]) {
    // The window needs 64 values: the 32 results of the transform, mirrored.
    history[16] = 0;
    history[48] = -cosines[0][slot];
    for (u32 i = 0; i < 16; ++i) history[i] = cosines[16 + i][slot];
    for (u32 i = 1; i < 32; ++i) history[48 - i] = -cosines[i][slot];
    for (u32 i = 1; i < 16; ++i) history[48 + i] = -cosines[i][slot];
}

static void StoreSamples(i16 * samples, const f32 * sums) {
    for (u32 i = 0; i < 32; ++i)
        samples[i] = static_cast<i16>(std::lrint(std::clamp(sums[i], -32768.0f, 32767.0f)));
}
static void StoreSamples(i16 * samples, const __m128 * sums) {
    const __m128 highest = _mm_set1_ps(32767);  // larger values would wrap in the conversion to integers
    for (u32 i = 0; i < 8; i += 2)
        _mm_storeu_si128(reinterpret_cast<__m128i *>(samples + i * 4),
                         _mm_packs_epi32(_mm_cvtps_epi32(_mm_min_ps(sums[i], highest)),
                                         _mm_cvtps_epi32(_mm_min_ps(sums[i + 1], highest))));
}

template <class FloatVector>
static void ApplyWindow(const f32 (*newest)[64], i16 samples[32]) {
    constexpr u32 WIDTH = sizeof(FloatVector) / sizeof(f32), COUNT = 32 / WIDTH;
    FloatVector sums[COUNT] = {};
    for (i32 age = 0; age <= static_cast<i32>(HISTORY_SLOTS); ++age) {
        const f32 * const values = newest[-age] + (age & 1) * 32;
        const f32 * const weights = s_window + age * 32;
        for (u32 i = 0; i < COUNT; ++i)
            sums[i] +=
                LoadValues<FloatVector>(values + i * WIDTH) * LoadValues<FloatVector>(weights + i * WIDTH);
    }
    StoreSamples(samples, sums);
}

template <class FloatVector>
static void Synthesize(const Mp3Granule & granule, const f32 * spectrum, u32 subbands,
                       f32 (*overlap)[PADDED_SLOTS], f32 (*history)[64], i16 * samples) {
    constexpr u32 WIDTH = sizeof(FloatVector) / sizeof(f32);
    f32 slots[MP3_SUBBANDS][PADDED_SLOTS];
    for (u32 subband = 0; subband < MP3_SUBBANDS; ++subband) {
        if (subband < subbands) {
            const u32 blockType = granule.isMixed && subband < 2 ? 0 : granule.blockType;
            InverseMdct<FloatVector>(spectrum + subband * SUBBAND_LINES,
                                     s_mdctFactors[subband & 1][blockType], overlap[subband], slots[subband]);
        } else {
            std::copy_n(overlap[subband], PADDED_SLOTS, slots[subband]);
            std::fill_n(overlap[subband], PADDED_SLOTS, 0.0f);
        }
    }

    std::memcpy(history, history + SUBBAND_SLOTS, HISTORY_SLOTS * sizeof(*history));
    for (u32 slot = 0; slot < SUBBAND_SLOTS; slot += WIDTH) {
        FloatVector values[MP3_SUBBANDS];
        for (u32 subband = 0; subband < MP3_SUBBANDS; ++subband)
            values[subband] = LoadValues<FloatVector>(slots[subband] + slot);
        CosineTransform<MP3_SUBBANDS>(values);
        f32 cosines[MP3_SUBBANDS][WIDTH];
        std::memcpy(cosines, values, sizeof(cosines));
        for (u32 i = 0; i < WIDTH; ++i) WriteHistory<WIDTH>(cosines, i, history[HISTORY_SLOTS + slot + i]);
    }
    for (u32 slot = 0; slot < SUBBAND_SLOTS; ++slot)
        ApplyWindow<FloatVector>(history + HISTORY_SLOTS + slot, samples + slot * 32);
}

void Mp3Synthesize(Mp3Stream * stream, u32 granule, u32 channel, f32 spectrum[MP3_LINES], u32 lines,
                   i16 samples[MP3_LINES]) {
    const Mp3Granule & granuleInfo = stream->granuleInfos[granule][channel];
    u32 subbands = MP3_SUBBANDS;
    if (granuleInfo.blockType == MP3_SHORT) {
        ReorderShortLines(Mp3GetBands(stream->header), granuleInfo.isMixed, spectrum);
        if (granuleInfo.isMixed) ReduceAliases(spectrum, 1);
    } else {
        // The alias reduction also writes to the first silent subband.
        subbands = std::min((lines + SUBBAND_LINES - 1) / SUBBAND_LINES + 1, MP3_SUBBANDS);
        ReduceAliases(spectrum, granuleInfo.isMixed ? 1 : subbands - 1);
    }
    (s_usesSimd ? Synthesize<__m128> : Synthesize<f32>)(granuleInfo, spectrum, subbands,
                                                        stream->overlap[channel], stream->history[channel],
                                                        samples);
}
