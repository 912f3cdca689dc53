/*
 * Feeds tones, clicks, noise and silence through single effect units and compares the measured
 * levels with expected numbers. An audio system with a stepped output that makes no sound creates
 * the units, and the tests call them directly instead of going through a mixer graph. A unit keeps
 * its history between calls, so within a test the order of signals and parameter changes matters.
 * The fixture owns the system, and units must be destroyed before it is released.
 */
#include "qmix/system.h"
#include "testlib/mixer.h"
#include <algorithm>
#include <complex>

using namespace qmix;

// Returns the gain of the filter for a sine tone.
static f64 GetGain(DSPI * unit, f64 hertz, f64 rate) {
    constexpr u32 FRAMES = 48000;
    std::vector<f32> in(FRAMES), out(FRAMES);
    for (u32 i = 0; i < FRAMES; ++i) in[i] = static_cast<f32>(std::sin(2 * M_PI * hertz * i / rate));
    unit->Reset();
    unit->Process({in.data(), FRAMES, 1}, {out.data(), FRAMES, 1});
    f64 sum = 0;
    // Only the second half is measured, so that the filter's response to the sudden start of the
    // tone has died away.
    for (u32 i = FRAMES / 2; i < FRAMES; ++i) sum += f64{out[i]} * out[i];
    // The sum covers FRAMES / 2 samples, and a sine of amplitude 1 has a mean square of 0.5. It
    // therefore adds up to FRAMES / 4 = 12000 for an unchanged tone, which gives a gain of 1. A
    // tone at half the amplitude sums to 3000 and gives 0.5.
    return std::sqrt(sum / (FRAMES / 4));
}

TEST(Filters, FrequencyResponse) {
    AudioSystem * system;
    AudioSystemCreate(&system);
    AudioSystemSelectOutput(system, AUDIO_OUTPUT_NO_SOUND_STEPPED);
    ASSERT_EQ(AudioSystemInit(system, 1, 0, nullptr), RESULT_OK);
    const struct {
        DSPType type;
        // The position in the list is the parameter index. Parameters past its end keep what the
        // unit was created with.
        std::vector<f32> values;
        f64 hertz;
        // A linear gain, not decibels.
        f64 answer;
    } cases[] = {
        {DSP_LOWPASS, {1000, 1}, 100, 1},         {DSP_LOWPASS, {1000, 1}, 1000, std::sqrt(0.5)},
        {DSP_LOWPASS, {1000, 1}, 4000, 0.0035},   {DSP_HIGHPASS, {1000, 1}, 8000, 1},
        {DSP_HIGHPASS, {1000, 1}, 1000, 1},  // resonance at the cutoff
        {DSP_HIGHPASS, {1000, 5}, 1000, 5},       {DSP_HIGHPASS, {1000, 1}, 100, 0.01},
        {DSP_PARAM_EQ, {2000, 1, 2}, 2000, 4},    {DSP_PARAM_EQ, {2000, 1, 1}, 2000, 1},
        {DSP_PARAM_EQ, {2000, 0.2f, 2}, 100, 1},  {DSP_LOWPASS_SIMPLE, {22000}, 15000, 1},
        {DSP_LOWPASS_SIMPLE, {1000}, 1000, 0.47}, {DSP_IT_LOWPASS, {1000, 1}, 50, 1},
        {DSP_IT_LOWPASS, {1000, 1}, 10000, 0.01}, {DSP_IT_LOWPASS, {20, 1}, 5, 0},
    };
    for (const auto & [type, values, hertz, answer] : cases) {
        DSPI * unit = nullptr;
        ASSERT_EQ(system->CreateDsp(type, &unit), RESULT_OK);
        for (u32 i = 0; i < values.size(); ++i) EXPECT_EQ(unit->SetParameter(i, values[i]), RESULT_OK);
        EXPECT_EQ(unit->SetParameter(9, 1), RESULT_BAD_ARGUMENT);
        // The tolerance is 3 % of the answer but at least 0.005. An answer of 5 may be off by
        // 0.15, while 0.0035 gets the fixed 0.005, because 3 % of it would be too strict to be
        // useful.
        EXPECT_NEAR(GetGain(unit, hertz, system->settings.rate), answer, std::max(0.03 * answer, 0.005))
            << type << " at " << hertz;
        // The unit has to go before the system that created it is released below.
        delete unit;
    }
    AudioSystemRelease(system);
}

// Processes a signal in blocks, like the mixer.
static std::vector<f32> ProcessBlocks(DSPI * unit, const std::vector<f32> & in, u32 channels,
                                      u32 block = 512) {
    std::vector<f32> out(in.size());
    // The position counts interleaved samples, not frames, so a block advances it by frames times
    // channels.
    for (u32 at = 0; at < in.size(); at += block * channels) {
        // The last block may be shorter: 6000 samples in 6 channels are 1000 frames, processed as
        // 512 and 488. The input size should be a multiple of the channel count, as a remainder
        // stays zero in the output.
        const u32 frames = std::min<u32>(block, static_cast<u32>(in.size() - at) / channels);
        // The block type holds a pointer to writable samples because it also describes outputs, so
        // the constant input needs a cast.
        unit->Process({const_cast<f32 *>(in.data()) + at, frames, channels},
                      {out.data() + at, frames, channels});
    }
    return out;
}

class EffectsTest : public testing::Test {
protected:
    EffectsTest() {
        AudioSystemCreate(&system);
        AudioSystemSelectOutput(system, AUDIO_OUTPUT_NO_SOUND_STEPPED);
        AudioSystemInit(system, 4, 0, nullptr);
    }
    // Units held by a test are local to its body and thus destroyed before this runs.
    ~EffectsTest() override { AudioSystemRelease(system); }
    // The caller owns the unit. Values are set in index order from 0, so a later parameter can
    // affect what an earlier one did. Failures use EXPECT because ASSERT cannot return from a
    // function with a result.
    std::unique_ptr<DSPI> Create(DSPType type, const std::vector<f32> & values = {}) {
        DSPI * unit = nullptr;
        EXPECT_EQ(system->CreateDsp(type, &unit), RESULT_OK);
        for (u32 i = 0; i < values.size(); ++i) EXPECT_EQ(unit->SetParameter(i, values[i]), RESULT_OK);
        return std::unique_ptr<DSPI>(unit);
    }
    // The first frame is 1 in each channel and the rest is silent, so whatever appears later in
    // the output was delayed by the unit.
    std::vector<f32> Impulse(u32 frames, u32 channels) {
        std::vector<f32> click(usize{frames} * channels);
        std::fill_n(click.begin(), channels, 1.0f);
        return click;
    }
    // A mono tone. The level is its peak, so the default of 0.5 has an RMS of about 0.354.
    std::vector<f32> Tone(u32 frames, f64 hertz, f32 level = 0.5f) {
        std::vector<f32> tone(frames);
        for (u32 i = 0; i < frames; ++i)
            tone[i] = level * static_cast<f32>(std::sin(2 * M_PI * hertz * i / RATE));
        return tone;
    }

    AudioSystem * system;
};

// Both bounds are sample indices and the end is exclusive. For interleaved stereo, RATE samples
// are therefore half a second. The range must not be empty, since its length is the divisor.
static f64 GetRms(const std::vector<f32> & samples, usize from, usize to) {
    f64 sum = 0;
    for (usize i = from; i < to; ++i) sum += f64{samples[i]} * samples[i];
    return std::sqrt(sum / static_cast<f64>(to - from));
}

TEST_F(EffectsTest, ParametersAreClampedAndFormatted) {
    const struct {
        DSPType type;
        u32 index;
        // What is written and what must be read back. Values outside the range are limited (50
        // becomes 20), and some are reduced to whole numbers (2.9 becomes 2) or replaced by an
        // accepted size (300 becomes 512).
        f32 set, value;
        // The text can use another scale than the value: 0.25 of the flange is shown as 25.0.
        const char * text;
    } cases[] = {{DSP_SFX_REVERB, 4, 50, 20, "20.000000"},
                 {DSP_SFX_REVERB, 1, -1000.4f, -1000, "-1000"},
                 {DSP_COMPRESSOR, 0, -6, -6, "-6.00"},
                 {DSP_IT_ECHO, 0, 30, 30, "30.0"},
                 {DSP_IT_ECHO, 4, 1, 1, "on"},
                 {DSP_REVERB, 5, 1, 1, "FREEZE"},
                 {DSP_PITCH_SHIFTER, 1, 300, 512, "512"},
                 {DSP_PITCH_SHIFTER, 2, 8, 4, "4"},
                 {DSP_FLANGE, 0, 0.25f, 0.25f, "25.0"},
                 {DSP_FLANGE, 3, 2, 2, "2.00"},
                 {DSP_ECHO, 2, 2.9f, 2, "2"},
                 {DSP_OSCILLATOR, 0, 3, 3, "saw down"}};
    for (const auto & [type, index, set, expected, text] : cases) {
        const std::unique_ptr<DSPI> unit = Create(type);
        f32 value = 0;
        char words[32];
        EXPECT_EQ(unit->SetParameter(index, set), RESULT_OK);
        EXPECT_EQ(unit->GetParameter(index, &value, words, sizeof(words)), RESULT_OK);
        EXPECT_EQ(value, expected) << type;
        EXPECT_STREQ(words, text);
        EXPECT_EQ(unit->SetParameter(15, 0), RESULT_BAD_ARGUMENT);
    }
    // The list of effects ends with a null pointer, so a newly listed effect is covered here
    // without further changes.
    for (const DSPDescription * const * each = EFFECTS; *each; ++each) {
        const std::unique_ptr<DSPI> unit = Create((*each)->type);
        const std::vector<f32> out = ProcessBlocks(unit.get(), std::vector<f32>(6000, 0.1f), 6);
        // Written as a comparison that must hold, so NaN fails too. The bound only catches output
        // that blows up, with default parameters and six channels.
        for (const f32 value : out) ASSERT_TRUE(std::abs(value) < 10) << (*each)->name;
    }
}

TEST_F(EffectsTest, FilterFrequencyIsLimitedByRate) {
    // Has to precede the creation of the units. Each test gets a new fixture, so the rate needs no
    // restoring.
    system->settings.rate = 32000;
    // Half of the rate is 16000. The highpass stops 10 below it and the equalizer 100 below it,
    // while the lowpass reports the requested 20000 unchanged.
    const struct {
        DSPType type;
        f32 set, value;
    } cases[] = {{DSP_HIGHPASS, 20000, 15990}, {DSP_PARAM_EQ, 20000, 15900}, {DSP_LOWPASS, 20000, 20000}};
    for (const auto & [type, set, expected] : cases) {
        f32 value = 0;
        EXPECT_EQ(Create(type, {set})->GetParameter(0, &value, nullptr, 0), RESULT_OK);
        EXPECT_EQ(value, expected) << type;
    }
    // A large change of the cutoff clears the filter history. Otherwise the old signal would decay audibly.
    for (const f32 to : {5500.0f, 8000.0f}) {
        const std::unique_ptr<DSPI> highpass = Create(DSP_HIGHPASS, {5000});
        ProcessBlocks(highpass.get(), Tone(1000, 3000), 1);
        highpass->SetParameter(0, to);
        // The input is silent, so any output comes from the history. It must survive the step from
        // 5000 to 5500 and be exactly zero after the step to 8000.
        EXPECT_EQ(GetRms(ProcessBlocks(highpass.get(), std::vector<f32>(100), 1), 0, 100) > 0, to == 5500);
    }
}

TEST_F(EffectsTest, EchoesHaveExpectedDelayAndLevel) {
    const struct {
        DSPType type;
        std::vector<f32> values;
        // Levels at frames 0, 4800 and 9600, which are the click itself and its first two repeats
        // for a delay of 100. In the last case half of the click stays dry, the first repeat has
        // the other half, and feedback of 50 halves that again to 0.25.
        f32 dry, first, second;
    } cases[] = {{DSP_ECHO, {100, 0.5f, 0, 1, 1}, 1, 1, 0.5f},
                 {DSP_ECHO, {100, 1, 0, 0, 0.5f}, 0, 0.5f, 0.5f},
                 {DSP_ECHO, {100, 1, 1, 1, 1}, 1, 0, 0},  // stereo bypasses a delay line for one channel
                 {DSP_IT_ECHO, {100, 0, 100, 100}, 0, 1, 0},
                 {DSP_IT_ECHO, {50, 50, 100, 100}, 0.5f, 0.5f, 0.25f}};
    for (const auto & [type, values, dry, first, second] : cases) {
        const std::unique_ptr<DSPI> unit = Create(type, values);
        unit->SetParameter(2, values[2]);  // setting another parameter resets the channel count
        const std::vector<f32> out = ProcessBlocks(unit.get(), Impulse(12000, 2), 2);
        for (u32 channel = 0; channel < 2; ++channel) {
            EXPECT_NEAR(out[channel], dry, 1e-4) << type;
            EXPECT_NEAR(out[4800 * 2 + channel], first, 1e-4) << type;
            EXPECT_NEAR(out[9600 * 2 + channel], second, 1e-4) << type;
            // The repeat is a single frame wide, so the delay is exact and nothing is smeared into
            // the next frame.
            EXPECT_EQ(out[4801 * 2 + channel], 0);
        }
    }
}

// The reverb tail loses 60 dB within the decay time, at any density.
TEST_F(EffectsTest, ReverbDecaysInDecayTime) {
    for (const f32 seconds : {0.5f, 1.0f, 2.5f})
        for (const f32 density : {0.0f, 100.0f}) {
            const std::unique_ptr<DSPI> unit = Create(DSP_SFX_REVERB);
            // In index order: the fifth value is the decay time under test and the last one the
            // density.
            const f32 values[] = {-10000, 0, 0, 0, seconds, 1, -10000, 0.02f, 0, 0.02f, 100, density};
            for (u32 i = 0; i < std::size(values); ++i) unit->SetParameter(i, values[i]);
            std::vector<f32> noise(RATE * 2 * 4);
            TestRandom random;
            // Only the first twentieth of a second holds noise, as the samples are spread over two
            // channels. The rest of the four seconds is silence in which the tail can be measured.
            for (u32 i = 0; i < RATE / 10; ++i) noise[i] = random.Unit() - 0.5f;
            ProcessBlocks(unit.get(), std::vector<f32>(2048), 2);  // lets parameter changes finish
            const std::vector<f32> out = ProcessBlocks(unit.get(), noise, 2);
            // The first window starts a quarter of a second in, when the burst is over. The second
            // one follows after half the decay time, where the tail is still well above the
            // rounding noise.
            const usize from = RATE / 2, to = from + static_cast<usize>(static_cast<f32>(RATE) * seconds),
                        part = RATE / 8;
            const f64 lost = 20 * std::log10(GetRms(out, from, from + part) / GetRms(out, to, to + part));
            // Extends the measured loss to 60 dB. With a decay time of 1, the windows are 0.5 s
            // apart, so a loss of 30 dB gives 0.5 * 60 / 30 = 1 second.
            const f64 time = seconds / 2 * 60 / lost;  // indices count samples of two channels
            EXPECT_NEAR(time / f64{seconds}, 1, 0.15) << seconds << " s, density " << density;
        }
    const std::unique_ptr<DSPI> dry = Create(DSP_SFX_REVERB);
    const std::vector<f32> tone = Tone(4000, 440), out = ProcessBlocks(dry.get(), tone, 1);
    for (u32 i = 0; i < out.size(); ++i) ASSERT_NEAR(out[i], tone[i], 1e-4) << "nothing echoes as it comes";
}

TEST_F(EffectsTest, FrozenReverbDoesNotDecay) {
    const std::unique_ptr<DSPI> unit = Create(DSP_REVERB, {0.5f, 0.5f, 1, 0, 1, 0});
    ProcessBlocks(unit.get(), Impulse(8000, 2), 2);
    // Freezing must come after the click has been processed, or there would be no tail to hold.
    unit->SetParameter(5, 1);
    const std::vector<f32> out = ProcessBlocks(unit.get(), std::vector<f32>(RATE * 4), 2);
    // Guards the ratio below, which would say nothing about a silent output.
    EXPECT_GT(GetRms(out, 0, RATE), 0.0001);
    EXPECT_NEAR(GetRms(out, out.size() - RATE, out.size()) / GetRms(out, 0, RATE), 1, 0.1);
    unit->SetParameter(5, 0);
    const std::vector<f32> later = ProcessBlocks(unit.get(), std::vector<f32>(RATE * 16), 2);
    // After the release, eight seconds of silence must bring the tail down by more than 40 dB.
    // This shows that freezing can be undone.
    EXPECT_LT(GetRms(later, later.size() - RATE, later.size()), GetRms(out, 0, RATE) / 100);
}

// Correlates the samples with a rotating complex number, which is one bin of a Fourier transform.
// A sine of amplitude A adds up to A * N / 2, so the factor 2 / N returns the amplitude, whatever
// the phase. Other frequencies cancel out best when the range holds whole periods of both.
static f64 GetToneLevel(const std::vector<f32> & samples, usize from, f64 hertz) {
    std::complex<f64> sum = 0;
    for (usize i = from; i < samples.size(); ++i)
        sum += f64{samples[i]} * std::polar(1.0, 2 * M_PI * hertz * static_cast<f64>(i) / RATE);
    return std::abs(sum) * 2 / static_cast<f64>(samples.size() - from);
}

TEST_F(EffectsTest, PitchShiftAndModulation) {
    for (const f32 pitch : {0.5f, 1.0f, 2.0f}) {
        const std::unique_ptr<DSPI> unit = Create(DSP_PITCH_SHIFTER, {pitch});
        const std::vector<f32> out = ProcessBlocks(unit.get(), Tone(RATE, 937.5), 1);
        // Shifting up leaves every second frequency band empty.
        EXPECT_NEAR(GetToneLevel(out, RATE / 2, 937.5 * f64{pitch}), pitch > 1 ? 0.5 : 0.75, 0.1) << pitch;
        // The original pitch must be gone, not just joined by the shifted one. At pitch 1 both are
        // the same tone.
        if (pitch != 1) EXPECT_LT(GetToneLevel(out, RATE / 2, 937.5), 0.05) << pitch;
    }
    // Chorus and flange still modulate after a long time.
    for (const DSPType type : {DSP_CHORUS, DSP_FLANGE}) {
        const std::unique_ptr<DSPI> unit = Create(type);
        unit->SetParameter(type == DSP_CHORUS ? 5 : 3, 20);
        const std::vector<f32> tone = Tone(RATE, 1000);
        std::vector<f32> out;
        // The unit keeps running through all 30 passes and only the last output is kept, so the
        // measurement starts after 29 seconds.
        for (u32 i = 0; i < 30; ++i) out = ProcessBlocks(unit.get(), tone, 1);
        f64 minLevel = 1, maxLevel = 0;
        for (u32 at = 0; at + 480 <= RATE; at += 480) {
            minLevel = std::min(minLevel, GetRms(out, at, at + 480));
            maxLevel = std::max(maxLevel, GetRms(out, at, at + 480));
        }
        // The input has a constant level, so differing windows can only come from the modulation.
        EXPECT_GT(maxLevel - minLevel, 0.02) << type;
    }
}

TEST_F(EffectsTest, DynamicsReachTargetLevel) {
    const std::unique_ptr<DSPI> compressor = Create(DSP_COMPRESSOR, {-20, 10, 20, 6});
    // The same compressor handles the loud tone first. The quiet one is measured in its second
    // half, when the gain has recovered.
    const std::vector<f32> loud = ProcessBlocks(compressor.get(), Tone(RATE, 1000, 1), 1),
                           quiet = ProcessBlocks(compressor.get(), Tone(RATE, 1000, 0.05f), 1);
    // The threshold of -20 dB is a peak of 0.1, the make-up gain of 6 dB is a factor of 1.995, and
    // the root turns a sine's peak into its RMS: about 0.141.
    EXPECT_NEAR(GetRms(loud, RATE / 2, RATE), 0.1 * 1.995 * std::sqrt(0.5), 0.01);
    // A peak of 0.05 is below the threshold, so only the make-up gain applies.
    EXPECT_NEAR(GetRms(quiet, RATE / 2, RATE), 0.05 * 1.995 * std::sqrt(0.5), 0.002);
    const std::unique_ptr<DSPI> normalize = Create(DSP_NORMALIZE, {100, 0.01f, 20});
    EXPECT_NEAR(GetRms(ProcessBlocks(normalize.get(), Tone(RATE, 1000, 0.1f), 1), RATE / 2, RATE),
                std::sqrt(0.5), 0.02);
    const std::unique_ptr<DSPI> distortion = Create(DSP_DISTORTION, {1});
    // Full distortion turns the sine almost into a square wave between -1 and 1, whose RMS is 1.
    EXPECT_NEAR(GetRms(ProcessBlocks(distortion.get(), Tone(RATE, 1000), 1), 0, RATE), 1, 0.03);
}

TEST_F(EffectsTest, OscillatorWaveforms) {
    const struct {
        f32 wave;
        // The levels are the first Fourier terms of a sine, square, sawtooth and triangle of
        // amplitude 1. Waves 1 and 4 are measured at 240 although the unit is set to 480, as they
        // run at half of the set frequency.
        f64 hertz, level;
    } cases[] = {{0, 480, 1}, {1, 240, 4 / M_PI}, {2, 480, 2 / M_PI}, {4, 240, 8 / M_PI / M_PI}};
    const std::unique_ptr<DSPI> unit = Create(DSP_OSCILLATOR, {0, 480});
    for (const auto & [wave, hertz, level] : cases) {
        unit->SetParameter(0, wave);
        std::vector<f32> out(RATE);
        unit->Process({out.data(), RATE, 1}, {out.data(), RATE, 1});
        EXPECT_NEAR(GetToneLevel(out, 0, hertz), level, 0.02) << wave;
    }
}
