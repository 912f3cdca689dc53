/*
 * Checks the conversion of sample formats, the conversion of lengths and the resampler, without an
 * audio system. Expected values follow from simple arithmetic: full scales, block sizes and a
 * straight line. The resampler is also run on random input with and without SIMD, where both
 * results must be equal.
 */
#include "qmix/mix/resample.h"
#include "testlib/test.h"
#include <algorithm>
#include <cmath>
#include <cstring>

using namespace qmix;

TEST(Samples, ConversionClampsToRange) {
    const f32 values[] = {0, 1, -1, 0.5f, 1.5f, -1.5f, NAN, 0.99999f, 0.25f, -0.25f};
    // The last one needs 64 bits, as it does not fit a signed 32-bit integer.
    const i64 fulls[] = {1 << 7, 1 << 15, 1 << 23, i64{1} << 31};
    for (u32 bits = 8; bits <= 32; bits += 8) {
        // The PCM formats are numbered by their bytes per sample, from 1 to 4.
        const AudioFormat format = static_cast<AudioFormat>(bits / 8);
        const i64 fullScale = fulls[bits / 8 - 1];
        u8 packed[40] = {};
        f32 roundTrip[10];
        EXPECT_EQ(FormatConvert(packed, format, 1, values, AUDIO_FORMAT_FLOAT, 1, 10), RESULT_OK);
        EXPECT_EQ(FormatConvert(roundTrip, AUDIO_FORMAT_FLOAT, 1, packed, format, 1, 10), RESULT_OK);
        for (u32 i = 0; i < 10; ++i) {
            // Only NaN differs from itself.
            if (values[i] != values[i]) {
                EXPECT_EQ(roundTrip[i], 0) << bits << " bits: what is no number is silent";
                continue;
            }
            // Fractions are cut towards zero and the positive side ends one step early. In 8 bits,
            // 1 becomes 128, is limited to 127 and returns as 127 / 128 = 0.9921875.
            const f64 expected = std::clamp(std::trunc(f64{values[i]} * static_cast<f64>(fullScale)),
                                            -static_cast<f64>(fullScale), static_cast<f64>(fullScale - 1));
            EXPECT_EQ(roundTrip[i], static_cast<f32>(expected / static_cast<f64>(fullScale)))
                << bits << " bits, " << values[i];
        }
    }
    i16 both[2] = {};
    EXPECT_EQ(FormatConvert(both, AUDIO_FORMAT_PCM16, 1, both, AUDIO_FORMAT_PCM8, 1, 1),
              RESULT_NO_CONVERSION);
    const f32 loud[] = {2, -3};
    f32 cut[2];
    FormatConvert(cut, AUDIO_FORMAT_FLOAT, 1, loud, AUDIO_FORMAT_FLOAT, 1, 2);
    EXPECT_TRUE(cut[0] == 1 && cut[1] == -1);
}

TEST(Samples, LengthConversionPerFormat) {
    const struct {
        AudioFormat format;
        // Compressed formats round up to whole blocks: 15 samples need two blocks of 8 bytes. The
        // last case does not fit 32 bits and gives the largest value instead of wrapping around.
        u32 samples, channels, bytes;
    } cases[] = {{AUDIO_FORMAT_PCM8, 100, 2, 200},  {AUDIO_FORMAT_PCM24, 100, 2, 600},
                 {AUDIO_FORMAT_FLOAT, 7, 6, 168},   {AUDIO_FORMAT_ADPCM14, 15, 1, 16},
                 {AUDIO_FORMAT_ADPCM64, 64, 2, 72}, {AUDIO_FORMAT_PCM32, ~0u, 2, ~0u}};
    for (const auto & [format, samples, channels, bytes] : cases) {
        u32 value = 0;
        EXPECT_EQ(SamplesToBytes(samples, channels, format, &value), RESULT_OK);
        EXPECT_EQ(value, bytes) << format;
    }
    u32 value = 0;
    EXPECT_EQ(BytesToSamples(400, 2, AUDIO_FORMAT_PCM16, &value), RESULT_OK);
    EXPECT_EQ(value, 100u);
    EXPECT_EQ(BytesToSamples(400, 0, AUDIO_FORMAT_PCM16, &value), RESULT_BAD_ARGUMENT);
    EXPECT_EQ(SamplesToBytes(1, 1, static_cast<AudioFormat>(50), &value), RESULT_BAD_FORMAT);
    EXPECT_EQ(SamplesToUnit(44099, AUDIO_UNIT_MS, 44100, 1, AUDIO_FORMAT_PCM16, &value), RESULT_OK);
    // 44099 frames are 999.98 ms, and the fraction is dropped.
    EXPECT_EQ(value, 999u);
}

// Every interpolation reproduces a straight line exactly, and the SIMD code gives the same bits as the scalar code.
TEST(Samples, ResamplingIsExactAndSimdMatches) {
    TestRandom random;
    f32 line[40], output[64];
    // Four samples lie before the starting point, because the wider interpolations also read
    // neighbours on both sides.
    for (i32 i = 0; i < 40; ++i) line[i] = static_cast<f32>(i - 4) / 64;
    for (const ResampleMethod method : {RESAMPLE_LINEAR, RESAMPLE_CUBIC, RESAMPLE_SPLINE}) {
        u64 position = 0;
        Resample(method, output, 64, line + 4, AUDIO_FORMAT_FLOAT, 1, &position,
                 static_cast<i64>(RESAMPLE_ONE / 2));
        // Half a source frame per step on a slope of 1 / 64 gives i / 128.
        for (u32 i = 0; i < 64; ++i) EXPECT_NEAR(output[i], static_cast<f32>(i) / 128, 1e-6) << method;
        EXPECT_EQ(position, 32 * RESAMPLE_ONE);
    }
    for (u32 round = 0; round < 200; ++round) {
        const u32 channels = 1 + random.Below(3), frames = random.Below(50);
        std::vector<i16> source(400 * channels);
        random.Fill(source.data(), source.size() * 2);
        const i64 step = static_cast<i64>(random.Next() % (3 * RESAMPLE_ONE)) * (random.OneIn(2) ? 1 : -1);
        // At most 49 steps of less than 3 frames stay within 147 frames of the start, so both
        // directions remain inside the 400 frames.
        const u64 start = 200 * RESAMPLE_ONE + random.Next() % RESAMPLE_ONE;
        std::vector<f32> outputs[2];
        u64 positions[2];
        for (u32 vectors = 0; vectors < 2; ++vectors) {
            ResampleUseSimd(vectors);
            outputs[vectors].resize(frames * channels);
            positions[vectors] = start;
            Resample(RESAMPLE_LINEAR, outputs[vectors].data(), frames, source.data(), AUDIO_FORMAT_PCM16,
                     channels, &positions[vectors], step);
        }
        ASSERT_TRUE(outputs[0] == outputs[1] && positions[0] == positions[1]) << "round " << round;
        // A negative step wraps around as an unsigned number, and the sum still comes out right.
        ASSERT_EQ(positions[0], start + static_cast<u64>(step) * frames);
    }
}
