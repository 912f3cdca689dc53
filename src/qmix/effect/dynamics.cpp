// Compressor, normaliser, distortion and oscillator.
#include "qmix/effect/effect.h"
#include "qmix/system.h"
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numbers>

namespace qmix {

// Applies one gain to all channels, by the loudest of them.
class EffectCompressor : public Effect {
public:
    // The base constructor stores the initial values without calling OnChange, so this call
    // derives the threshold, both factors and the make-up gain from them. The index does not
    // matter, as OnChange recomputes all four.
    explicit EffectCompressor(SystemI * system) : Effect(system, &EFFECT_COMPRESSOR) {
        OnChange(THRESHOLD_DB);
    }
    void Process(const DSPBlock & in, const DSPBlock & out) override {
        // Held peaks fall by 10 per second in linear amplitude, so a peak of 1 takes 0.1 s to
        // reach 0.
        const f32 decayPerFrame = 10 / GetRate();
        for (u32 frameStart = 0; frameStart < in.frames * in.channels; frameStart += in.channels) {
            f32 peak = 0;
            // m_peaks has MAX_BLOCK_CHANNELS entries. Channels past that still receive the gain
            // below, but do not influence it.
            for (u32 channel = 0; channel < std::min(in.channels, MAX_BLOCK_CHANNELS); ++channel) {
                m_peaks[channel] = std::max(
                    {std::abs(in.samples[frameStart + channel]), m_peaks[channel] - decayPerFrame, 0.0f});
                peak = std::max(peak, m_peaks[channel]);
            }
            peak /= m_threshold;
            // One-pole smoothing: the factor is the share of the distance to the peak that remains
            // after one frame. With a level of 1, a peak of 2 and a factor of 0.9, the new level
            // is 1.1. The attack factor applies whenever the peak exceeds the threshold, even if
            // the level is falling.
            m_level = peak + (peak > 1 ? m_attackFactor : m_releaseFactor) * (m_level - peak);
            // The level is relative to the threshold, so dividing by it brings a steady loud
            // signal back to the threshold. With a threshold of 0.5 and a peak of 1, the level
            // settles at 2 and the gain, without make-up, at 0.5.
            const f32 gain = m_level > 1 ? m_makeUpGain / m_level : m_makeUpGain;
            for (u32 channel = 0; channel < in.channels; ++channel)
                out.samples[frameStart + channel] = in.samples[frameStart + channel] * gain;
        }
    }

protected:
    void OnChange(u32) override {
        // Converts decibels to an amplitude: -20 dB gives 0.1.
        m_threshold = std::pow(10.0f, m_values[THRESHOLD_DB] * 0.05f);
        // After ATTACK_MS, the distance has shrunk to 1/e, about 37%. At 48000 Hz, 50 ms are 2400
        // frames and the factor is exp(-1/2400). The time must not be 0; the table starts at 10
        // ms.
        m_attackFactor = std::exp(-1000 / (m_values[ATTACK_MS] * GetRate()));
        m_releaseFactor = std::exp(-1000 / (m_values[RELEASE_MS] * GetRate()));
        m_makeUpGain = std::pow(10.0f, m_values[MAKE_UP_GAIN_DB] * 0.05f);
    }

private:
    // The order must match the rows of COMPRESSOR, because the values are stored by row index.
    enum Value : u32 {
        THRESHOLD_DB,
        ATTACK_MS,
        RELEASE_MS,
        MAKE_UP_GAIN_DB
    };
    f32 m_threshold = 1, m_attackFactor = 0, m_releaseFactor = 0, m_makeUpGain = 1;
    f32 m_peaks[MAX_BLOCK_CHANNELS] = {};
    f32 m_level = 1;
};

// Gradually raises the volume of quiet passages.
class EffectNormalize : public Effect {
public:
    explicit EffectNormalize(SystemI * system) : Effect(system, &EFFECT_NORMALIZE) {}
    AudioResult Reset() override {
        const CritSectGuard guard(&m_system->graph.lock);
        // Restarts at full scale, so the gain begins at 1 (or MAX_GAIN if that is lower) and rises
        // as the peak decays.
        m_peak = 1;
        return RESULT_OK;
    }
    void Process(const DSPBlock & in, const DSPBlock & out) override {
        // A peak of 1 would need FADE_MS to fall to 0: 5000 ms at 48000 Hz are 240000 frames. A
        // fade time of 0 would divide by zero, so the whole peak is dropped in one frame instead.
        const f32 decayPerFrame = m_values[FADE_MS] > 0 ? 1 / (m_values[FADE_MS] * GetRate() * 0.001f) : 1;
        for (u32 frameStart = 0; frameStart < in.frames * in.channels; frameStart += in.channels) {
            // The floor also bounds the gain: with MIN_PEAK at 0.1 it cannot exceed 10, even if
            // MAX_GAIN is 20. Decaying before looking at the samples lets a louder frame set the
            // peak at once, so its own gain already keeps it within full scale.
            m_peak = std::max(m_peak - decayPerFrame, m_values[MIN_PEAK]);
            for (u32 channel = 0; channel < in.channels; ++channel)
                m_peak = std::max(m_peak, std::abs(in.samples[frameStart + channel]));
            // Comparing the product instead of 1 / m_peak avoids a division when the peak is 0.
            // With MAX_GAIN at 20, a peak of 0.1 gives a gain of 10, and a peak of 0.04 gives 20.
            const f32 gain = m_peak * m_values[MAX_GAIN] > 1 ? 1 / m_peak : m_values[MAX_GAIN];
            for (u32 channel = 0; channel < in.channels; ++channel)
                out.samples[frameStart + channel] = in.samples[frameStart + channel] * gain;
        }
    }

private:
    enum Value : u32 {
        FADE_MS,
        MIN_PEAK,
        MAX_GAIN
    };
    f32 m_peak = 1;
};

// Bends each sample along a fixed curve that lifts quiet samples and maps 0, 1 and -1 to
// themselves. It keeps no state between samples, so the channel layout does not matter.
class EffectDistortion : public Effect {
public:
    explicit EffectDistortion(SystemI * system) : Effect(system, &EFFECT_DISTORTION) {}
    void Process(const DSPBlock & in, const DSPBlock & out) override {
        constexpr f32 MAX_SHAPE = 19994.682f;
        // Level 0 gives shape 0, which leaves the input unchanged. Level 0.5 gives shape 2, which
        // turns a sample of 0.5 into 3 * 0.5 / 2 = 0.75. Level 1 would divide by zero, hence the
        // cap.
        const f32 level = m_values[LEVEL],
                  shape = level < 1 ? std::min(2 * level / (1 - level), MAX_SHAPE) : MAX_SHAPE;
        for (u32 i = 0; i < in.frames * in.channels; ++i)
            out.samples[i] = (1 + shape) * in.samples[i] / (1 + shape * std::abs(in.samples[i]));
    }

private:
    enum Value : u32 {
        LEVEL
    };
};

// Generates a waveform and ignores its input. It writes one sample per frame, which fills a block
// of one channel.
class EffectOscillator : public Effect {
public:
    explicit EffectOscillator(SystemI * system) : Effect(system, &EFFECT_OSCILLATOR) {}
    AudioResult OnGetParameter(u32 index, f32 * value, char text[32]) override {
        static constexpr const char * NAMES[] = {"sine", "square", "saw up", "saw down", "triangle", "noise"};
        Effect::OnGetParameter(index, value, text);
        // Replaces the number printed by the base with the name; *value stays numeric. The wave
        // must be 0 to 5 to stay inside NAMES, whose order follows Wave.
        if (index == WAVE) std::snprintf(text, 32, "%s", NAMES[GetWave()]);
        return RESULT_OK;
    }
    void Process(const DSPBlock &, const DSPBlock & out) override {
        for (u32 i = 0; i < out.frames; ++i) out.samples[i] = NextSample(m_values[FREQUENCY] / GetRate());
    }

protected:
    void OnChange(u32) override {
        // Drops the fraction, so that a value of 2.7 also reads back as 2.
        m_values[WAVE] = std::trunc(m_values[WAVE]);
        m_direction = 1;
        // The sine counts its phase in radians, the other waves stay within 1. The negated
        // comparison below also resets a phase that is NaN.
        const f32 period = GetWave() == SINE ? 2 * std::numbers::pi_v<f32> : 1;
        // The phase range of the previous wave may have been larger.
        if (!(std::abs(m_phase) <= period)) m_phase = 0;
    }

private:
    enum Value : u32 {
        WAVE,
        FREQUENCY
    };
    enum Wave : u32 {
        SINE,
        SQUARE,
        SAW_UP,
        SAW_DOWN,
        TRIANGLE,
        NOISE
    };
    Wave GetWave() const { return static_cast<Wave>(m_values[WAVE]); }

    // Returns the value at the current phase and then advances it. For the sine and the saws, step
    // is the part of a cycle that one sample covers.
    f32 NextSample(f32 step) {
        const f32 phase = m_phase;
        const auto advancePhase = [&](f32 delta, f32 period) {
            m_phase += delta;
            const bool hasWrapped = m_phase >= period;
            // Subtracting the period keeps the overshoot (1.03 becomes 0.03), so the pitch does
            // not drift. One subtraction is enough while delta is below the period.
            if (hasWrapped) m_phase -= period;
            return hasWrapped;
        };
        switch (GetWave()) {
        case SINE:
            advancePhase(step * 2 * std::numbers::pi_v<f32>, 2 * std::numbers::pi_v<f32>);
            return std::sin(phase);
        case SQUARE: {
            const f32 value = m_direction;
            if (advancePhase(step, 1)) m_direction = -m_direction;
            return value;
        }
        case SAW_UP: advancePhase(step, 1); return 2 * phase - 1;
        case SAW_DOWN: advancePhase(step, 1); return 1 - 2 * phase;
        case TRIANGLE: {
            // Here the phase itself is the output, moving between -1 and 1. A step that would
            // leave this range only flips the direction, so the value at the turn is returned
            // twice.
            const f32 next = phase + 2 * step * m_direction;
            if (next > 1 || next < -1)
                m_direction = -m_direction;
            else
                m_phase = next;
            return phase;
        }
        case NOISE: break;
        }
        // Linear congruential generator that relies on unsigned wrap-around. Its low bits repeat
        // quickly, so 15 higher bits are used, scaled to -1 up to just below 1. The first state,
        // 1103527590, yields 16838 and thus about 0.028.
        m_noiseState = m_noiseState * 1103515245 + 12345;
        return static_cast<f32>(m_noiseState >> 16 & 32767) / 16384 - 1;
    }

    f32 m_phase = 0;
    f32 m_direction = 1;
    u32 m_noiseState = 1;
};

// clang-format off
static constexpr DSPParameter COMPRESSOR[] = {
    {-60, 0, 0, "Threshold", "dB", "Compressor threshold [-60dB, 0dB]  Default = 0dB."},
    {10, 200, 50, "Attack", "ms", "Compressor attack time. [10ms,200ms]  Default = 50ms."},
    {20, 1000, 50, "Release", "ms", "Compressor release time. [10ms,1000ms]  Default = 50ms."},
    {0, 30, 0, "Make up gain", "dB", "Compressor make up gain [0dB, 30dB]  Default = 0dB."}};
// Each row starts with minimum, maximum and initial value. Rows follow the Value enum of the
// class.
static constexpr DSPParameter NORMALIZE[] = {
    {0, 20000, 5000, "Fade in time", "seconds", "Time to ramp the silence to full in ms.  0.0 to 20000.0. Default = 5000.0."},
    {0, 1, 0.1f, "Lowest volume", "", "Lower volume range threshold to ignore.  0.0 to 1.0.  Default = 0.1.  Raise higher to stop amplification of very quiet signals."},
    {0, 100000, 20, "Maximum amp", "x", "Maximum amplification allowed.  1.0 to 100000.0.  Default = 20.0.  1.0 = no amplifaction, higher values allow more boost."}};
static constexpr DSPParameter DISTORTION[] = {{0, 1, 0.5f, "Level", "", "Distortion value.  0.0 to 1.0.  Default = 0.5."}};
static constexpr DSPParameter OSCILLATOR[] = {
    {0, 5, 0, "Oscillator type", "", "Select a waveform type"},
    {1, 22000, 220, "Frequency", "hz", "Playback frequency of tone, for example music note A above middle C is 440.0."}};

// The extern declarations in effect.h give these constants external linkage and let the
// constructors above refer to them before their definition.
const DSPDescription EFFECT_COMPRESSOR = {"QMIX Compressor", DSP_COMPRESSOR, 0, COMPRESSOR, ArrayLength(COMPRESSOR), [](SystemI * s) -> DSPI * { return new EffectCompressor(s); }};
const DSPDescription EFFECT_NORMALIZE = {"QMIX Normalize", DSP_NORMALIZE, 0, NORMALIZE, ArrayLength(NORMALIZE), [](SystemI * s) -> DSPI * { return new EffectNormalize(s); }};
const DSPDescription EFFECT_DISTORTION = {"QMIX Distortion", DSP_DISTORTION, 0, DISTORTION, ArrayLength(DISTORTION), [](SystemI * s) -> DSPI * { return new EffectDistortion(s); }};
const DSPDescription EFFECT_OSCILLATOR = {"QMIX Oscillator", DSP_OSCILLATOR, 1, OSCILLATOR, ArrayLength(OSCILLATOR), [](SystemI * s) -> DSPI * { return new EffectOscillator(s); }};
// clang-format on

}  // namespace qmix
