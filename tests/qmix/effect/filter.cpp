/*
 * Measures how much of a sine tone remains behind a filter and compares it with expected linear
 * gains. The helper sends one mono tone through a unit in a single block and returns the ratio.
 * For each row, the test creates a unit, sets its parameters in index order, measures it and
 * deletes it before the system is released.
 */
#include "qmix/system.h"
#include "testlib/test.h"
#include <cmath>

using namespace qmix;

// How loud a tone is behind the filter, as a part of what it was.
static f64 Answer(DSPI * unit, f64 hertz, f64 rate) {
    constexpr u32    FRAMES = 48000;
    std::vector<f32> in(FRAMES), out(FRAMES);
    for (u32 i = 0; i < FRAMES; ++i) in[i] = static_cast<f32>(std::sin(2 * M_PI * hertz * i / rate));
    unit->Reset();
    unit->Process({in.data(), FRAMES, 1}, {out.data(), FRAMES, 1});
    f64 sum = 0;
    // The first half is left out because the filter is still settling there.
    for (u32 i = FRAMES / 2; i < FRAMES; ++i) sum += f64{out[i]} * out[i];
    // An unchanged sine sums to 24000 * 0.5 = 12000 = FRAMES / 4, so the result is 1.
    return std::sqrt(sum / (FRAMES / 4));
}

TEST(Filters, LetTheirPitchesThrough) {
    AudioSystem * system;
    AudioSystemCreate(&system);
    AudioSystemSelectOutput(system, AUDIO_OUTPUT_NO_SOUND_STEPPED);
    ASSERT_EQ(AudioSystemInit(system, 1, 0, nullptr), RESULT_OK);
    const struct {
        DSPType          type;
        std::vector<f32> values;
        f64              hertz;
        f64              answer;
    } cases[] = {
        {DSP_LOWPASS, {1000, 1}, 100, 1},         {DSP_LOWPASS, {1000, 1}, 1000, std::sqrt(0.5)},
        {DSP_LOWPASS, {1000, 1}, 4000, 0.0035},   {DSP_HIGHPASS, {1000, 1}, 8000, 1},
        {DSP_HIGHPASS, {1000, 1}, 1000, 1},  // its resonance
        {DSP_HIGHPASS, {1000, 5}, 1000, 5},       {DSP_HIGHPASS, {1000, 1}, 100, 0.01},
        {DSP_PARAM_EQ, {2000, 1, 2}, 2000, 4},    {DSP_PARAM_EQ, {2000, 1, 1}, 2000, 1},
        {DSP_PARAM_EQ, {2000, 0.2f, 2}, 100, 1},  {DSP_LOWPASS_SIMPLE, {22000}, 15000, 1},
        {DSP_LOWPASS_SIMPLE, {1000}, 1000, 0.47}, {DSP_IT_LOWPASS, {1000, 1}, 50, 1},
        {DSP_IT_LOWPASS, {1000, 1}, 10000, 0.01},
    };
    for (const auto & [type, values, hertz, answer] : cases) {
        DSPI * unit = nullptr;
        ASSERT_EQ(system->CreateDsp(type, &unit), RESULT_OK);
        for (u32 i = 0; i < values.size(); ++i) EXPECT_EQ(unit->SetParameter(i, values[i]), RESULT_OK);
        EXPECT_EQ(unit->SetParameter(9, 1), RESULT_BAD_ARGUMENT);
        // Small answers get a fixed tolerance of 0.005, since 3 % of 0.01 would be only 0.0003.
        EXPECT_NEAR(Answer(unit, hertz, system->settings.rate), answer, std::max(0.03 * answer, 0.005))
            << type << " at " << hertz;
        delete unit;
    }
    AudioSystemRelease(system);
}
