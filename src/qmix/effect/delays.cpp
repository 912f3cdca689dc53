// Delay effects: echoes with a fixed delay, chorus and flanger with a modulated one.
//
// The delay lines can be long, so they store 16-bit samples, interleaved by channel.
#include "qmix/effect/effect.h"
#include "qmix/system.h"
#include <algorithm>
#include <cmath>
#include <cstdio>

namespace qmix {

constexpr f32 I16_MAX = 32767;

static i16 ToI16(f32 value) { return static_cast<i16>(std::clamp(value, -32768.0f, I16_MAX)); }

static void CopyInput(const DSPBlock & in, const DSPBlock & out) {
    std::copy_n(in.samples, in.frames * in.channels, out.samples);
}

class DelayLine {
public:
    void Resize(u32 frames, u32 channels) {  // also clears the line
        m_frames = frames;
        m_channels = channels;
        m_oldest = 0;
        m_samples.assign(usize{frames} * channels, 0);
    }
    void Clear() { std::ranges::fill(m_samples, i16{0}); }
    u32 GetFrames() const { return m_frames; }
    u32 GetChannels() const { return m_channels; }
    // The next sample to replace.
    i16 & Oldest(u32 channel) { return m_samples[m_oldest * m_channels + channel]; }
    void Advance() { m_oldest = m_oldest + 1 == m_frames ? 0 : m_oldest + 1; }
    f32 GetInterpolated(f32 frame, u32 channel) const {  // frame: counted from the oldest
        const u32 index = static_cast<u32>(frame), first = (m_oldest + index) % m_frames;
        const u32 second = first + 1 == m_frames ? 0 : first + 1;
        const f32 fraction = frame - static_cast<f32>(index);
        return static_cast<f32>(m_samples[first * m_channels + channel]) * (1 - fraction) +
               static_cast<f32>(m_samples[second * m_channels + channel]) * fraction;
    }

private:
    std::vector<i16> m_samples;
    u32 m_frames = 0;
    u32 m_channels = 0;
    u32 m_oldest = 0;
};

// Formats a fraction as a percentage.
static void FormatPercent(f32 value, char text[32]) { std::snprintf(text, 32, "%.1f", f64{value} * 100); }

class EffectEcho : public Effect {
public:
    explicit EffectEcho(SystemI * system) : Effect(system, &EFFECT_ECHO) { OnChange(DELAY_MS); }
    AudioResult Reset() override {
        const CritSectGuard guard(&m_system->graph.lock);
        m_delayLine.Clear();
        return RESULT_OK;
    }
    AudioResult OnGetParameter(u32 index, f32 * value, char text[32]) override {
        Effect::OnGetParameter(index, value, text);
        if (index == MAX_CHANNELS_VALUE)
            std::snprintf(text, 32, "%.0f", f64{*value});
        else if (index != DELAY_MS)
            FormatPercent(*value, text);
        return RESULT_OK;
    }
    void Process(const DSPBlock & in, const DSPBlock & out) override {
        if (in.channels > m_delayLine.GetChannels()) return CopyInput(in, out);
        const f32 decay = m_values[DECAY], dry = m_values[DRY], wet = m_values[WET];
        for (u32 frame = 0, sampleIndex = 0; frame < in.frames; ++frame, m_delayLine.Advance())
            for (u32 channel = 0; channel < in.channels; ++channel, ++sampleIndex) {
                i16 & delayed = m_delayLine.Oldest(channel);
                const f32 value = in.samples[sampleIndex], echo = static_cast<f32>(delayed) / I16_MAX;
                out.samples[sampleIndex] = value * dry + echo * wet;
                delayed = ToI16((value + echo * decay) * I16_MAX);
            }
    }

protected:
    void OnChange(u32 index) override {
        if (index == MAX_CHANNELS_VALUE) m_values[index] = std::trunc(m_values[index]);
        const u32 requestedChannels = index == MAX_CHANNELS_VALUE ? static_cast<u32>(m_values[index]) : 0;
        const u32 channels = requestedChannels ? requestedChannels : m_system->settings.outputChannels;
        const u32 frames = std::max(static_cast<u32>(m_values[DELAY_MS] * GetRate()) / 1000, 1u);
        if (frames != m_delayLine.GetFrames() || channels != m_delayLine.GetChannels())
            m_delayLine.Resize(frames, channels);
    }

private:
    enum Value : u32 {
        DELAY_MS,
        DECAY,
        MAX_CHANNELS_VALUE,
        DRY,
        WET
    };
    DelayLine m_delayLine;
};

// The echo of music trackers: separate delays for the first two channels.
class EffectItEcho : public Effect {
public:
    explicit EffectItEcho(SystemI * system) : Effect(system, &EFFECT_IT_ECHO) {
        OnChange(LEFT_DELAY_MS);
        OnChange(RIGHT_DELAY_MS);
    }
    AudioResult Reset() override {
        const CritSectGuard guard(&m_system->graph.lock);
        for (Side & side : m_sides) std::ranges::fill(side.delayLine, 0.0f);
        return RESULT_OK;
    }
    AudioResult OnGetParameter(u32 index, f32 * value, char text[32]) override {
        Effect::OnGetParameter(index, value, text);
        if (index == WET || index == FEEDBACK) std::snprintf(text, 32, "%.1f", f64{*value});
        if (index == PAN) std::snprintf(text, 32, *value >= 0.5f ? "on" : "off");
        return RESULT_OK;
    }
    void Process(const DSPBlock & in, const DSPBlock & out) override {
        const f32 wet = m_values[WET] * 0.01f, feedback = m_values[FEEDBACK] * 0.01f;
        if (in.channels > 2) CopyInput(in, out);
        for (u32 channel = 0; channel < std::min(in.channels, 2u); ++channel) {
            Side & side = m_sides[channel];
            for (u32 sampleIndex = channel; sampleIndex < in.frames * in.channels;
                 sampleIndex += in.channels) {
                f32 & delayed = side.delayLine[side.position];
                const f32 value = in.samples[sampleIndex], echo = std::abs(delayed) < 1e-20f ? 0 : delayed;
                out.samples[sampleIndex] = value * (1 - wet) + echo * wet;
                delayed = echo * feedback + value;
                side.position = side.position + 1 == side.delayLine.size() ? 0 : side.position + 1;
            }
        }
    }

protected:
    void OnChange(u32 index) override {
        if (index == PAN) m_values[PAN] = m_values[PAN] >= 0.5f;
        if (index != LEFT_DELAY_MS && index != RIGHT_DELAY_MS) return;
        Side & side = m_sides[index - LEFT_DELAY_MS];
        const u32 frames = std::max(static_cast<u32>(m_values[index] * GetRate()) / 1000, 1u);
        if (frames != side.delayLine.size()) side = {std::vector<f32>(frames), 0};
    }

private:
    enum Value : u32 {
        WET,
        FEEDBACK,
        LEFT_DELAY_MS,
        RIGHT_DELAY_MS,
        PAN
    };
    struct Side {
        std::vector<f32> delayLine;
        u32 position = 0;
    };
    Side m_sides[2];
};

// Effects that modulate their delay with a sine wave.
class ModulatedDelayEffect : public Effect {
public:
    using Effect::Effect;
    AudioResult Reset() override {
        const CritSectGuard guard(&m_system->graph.lock);
        m_delayLine.Clear();
        return RESULT_OK;
    }

protected:
    void ResizeDelayLine(u32 frames, u32 channels) {
        if (frames != m_delayLine.GetFrames() || channels != m_delayLine.GetChannels())
            m_delayLine.Resize(frames, channels);
    }
    void AdvancePhase(f32 hertz) {
        m_phase += hertz / GetRate();
        m_phase -= std::floor(m_phase);
    }

    DelayLine m_delayLine;
    f32 m_phase = 0;  // in turns
};

class EffectChorus : public ModulatedDelayEffect {
public:
    explicit EffectChorus(SystemI * system) : ModulatedDelayEffect(system, &EFFECT_CHORUS) {}
    void Process(const DSPBlock & in, const DSPBlock & out) override {
        constexpr f32 QUARTER_TURN = 0.25f;
        const u32 frames = std::max(2 * static_cast<u32>(m_values[DELAY_MS] * GetRate() * 0.001f), 4u);
        ResizeDelayLine(frames, in.channels);
        const f32 dry = m_values[DRY], depth = static_cast<f32>(frames) * m_values[DEPTH] * 0.5f;
        for (u32 frame = 0, sampleIndex = 0; frame < in.frames; ++frame, m_delayLine.Advance()) {
            f32 taps[3];
            for (u32 i = 0; i < 3; ++i)
                taps[i] = static_cast<f32>(frames / 2) +
                          depth * (1 + CosineOfTurns(m_phase + (static_cast<f32>(i) - 1) * QUARTER_TURN));
            for (u32 channel = 0; channel < in.channels; ++channel, ++sampleIndex) {
                f32 mixed = dry * in.samples[sampleIndex] * 32768;
                for (u32 i = 0; i < 3; ++i)
                    mixed += m_values[WET + i] * m_delayLine.GetInterpolated(taps[i], channel);
                out.samples[sampleIndex] = mixed / I16_MAX;
                m_delayLine.Oldest(channel) =
                    ToI16(m_values[FEEDBACK] * mixed + in.samples[sampleIndex] * I16_MAX);
            }
            AdvancePhase(m_values[SPEED]);
        }
    }

private:
    enum Value : u32 {
        DRY,
        WET,
        DELAY_MS = 4,
        SPEED,
        DEPTH,
        FEEDBACK
    };
};

class EffectFlange : public ModulatedDelayEffect {
public:
    explicit EffectFlange(SystemI * system) : ModulatedDelayEffect(system, &EFFECT_FLANGE) {}
    AudioResult OnGetParameter(u32 index, f32 * value, char text[32]) override {
        Effect::OnGetParameter(index, value, text);
        if (index <= WET) FormatPercent(*value, text);
        return RESULT_OK;
    }
    void Process(const DSPBlock & in, const DSPBlock & out) override {
        constexpr f32 MAX_DELAY_SECONDS = 0.01f;
        const u32 frames = std::max(static_cast<u32>(GetRate() * m_values[DEPTH] * MAX_DELAY_SECONDS), 4u);
        ResizeDelayLine(frames, in.channels);
        const f32 depth = static_cast<f32>(frames - 1) * m_values[DEPTH] * 0.5f;
        for (u32 frame = 0, sampleIndex = 0; frame < in.frames; ++frame, m_delayLine.Advance()) {
            const f32 tap = (1 + CosineOfTurns(m_phase - 0.25f)) * depth;
            for (u32 channel = 0; channel < in.channels; ++channel, ++sampleIndex) {
                const f32 value = in.samples[sampleIndex];
                out.samples[sampleIndex] =
                    m_values[WET] * m_delayLine.GetInterpolated(tap, channel) / 32768 + m_values[DRY] * value;
                m_delayLine.Oldest(channel) = ToI16(value * 32768);
            }
            AdvancePhase(m_values[SPEED]);
        }
    }

private:
    enum Value : u32 {
        DRY,
        WET,
        DEPTH,
        SPEED
    };
};

// clang-format off
static constexpr char MAX_CHANNELS_TEXT[] = "Maximum channels supported.  0 to 16.  0 = same as qmix's default output polyphony, 1 = mono, 2 = stereo etc.  Default = 0.  It is suggested to leave at 0!";
static constexpr DSPParameter ECHO[] = {
    {1, 5000, 500, "Delay", "ms", "Echo delay in ms.  10  to 5000.  Default = 500."},
    {0, 1, 0.5f, "Decay", "%", "Echo decay per delay.  0 to 1.  1.0 = No decay, 0.0 = total decay.  Default = 0.5."},
    {0, 16, 0, "Max channels", "channels", MAX_CHANNELS_TEXT},
    {0, 1, 1, "Drymix", "%", "Volume of original signal to pass to output.  0.0 to 1.0. Default = 1.0."},
    {0, 1, 1, "Wetmix", "%", "Volume of echo delay signal to pass to output.  0.0 to 1.0. Default = 1.0."}};
static constexpr DSPParameter IT_ECHO[] = {
    {0, 100, 50, "WetDryMix", "", "Ratio of wet (processed) signal to dry (unprocessed) signal. Must be in the range from 0.0 through 100.0 (all wet). The default value is 50."},
    {0, 100, 50, "Feedback", "%", "Percentage of output fed back into input, in the range from 0.0 through 100.0. The default value is 50."},
    {1, 2000, 500, "LeftDelay", "ms", "Delay for left channel, in milliseconds, in the range from 1.0 through 2000.0. The default value is 500 ms."},
    {1, 2000, 500, "RightDelay", "ms", "Delay for right channel, in milliseconds, in the range from 1.0 through 2000.0. The default value is 500 ms."},
    {0, 1, 0, "PanDelay", "", "Value that specifies whether to swap left and right delays with each successive echo. The default value is zero, meaning no swap. Possible values are defined as 0.0 (equivalent to FALSE) and 1.0 (equivalent to TRUE)."}};
static constexpr DSPParameter CHORUS[] = {
    {0, 1, 0.5f, "Dry mix", "", "Volume of original signal to pass to output.  0.0 to 1.0. Default = 0.5."},
    {0, 1, 0.5f, "Wet mix tap 1", "", "Volume of 1st chorus tap.  0.0 to 1.0.  Default = 0.5."},
    {0, 1, 0.5f, "Wet mix tap 2", "", "Volume of 2nd chorus tap. This tap is 90 degrees out of phase of the first tap.  0.0 to 1.0.  Default = 0.5."},
    {0, 1, 0.5f, "Wet mix tap 3", "", "Volume of 3rd chorus tap. This tap is 90 degrees out of phase of the second tap.  0.0 to 1.0.  Default = 0.5."},
    {0, 100, 40, "Delay", "ms", "Chorus delay in ms.  0.1 to 100.0.  Default = 40.0 ms."},
    {0, 20, 0.8f, "Rate", "hz", "Chorus modulation rate in hz.  0.0 to 20.0.  Default = 0.8 hz."},
    {0, 1, 0.03f, "Depth", "", "Chorus modulation depth.  0.0 to 1.0.  Default = 0.03."},
    {0, 1, 0, "Feedback", "", "Chorus feedback.  Controls how much of the wet signal gets fed back into the chorus buffer.  0.0 to 1.0.  Default = 0.0."}};
static constexpr DSPParameter FLANGE[] = {
    {0, 1, 0.45f, "Drymix", "%", "Volume of original signal to pass to output.  0.0 to 1.0. Default = 0.45."},
    {0, 1, 0.55f, "Wetmix", "%", "Volume of flange signal to pass to output.  0.0 to 1.0. Default = 0.55."},
    {0.01f, 1, 1, "Depth", "", "Flange depth.  0.01 to 1.0.  Default = 1.0."},
    {0, 20, 0.1f, "Rate", "hz", "Flange speed in hz.  0.0 to 20.0.  Default = 0.1."}};

const DSPDescription EFFECT_ECHO = {"QMIX Echo", DSP_ECHO, 0, ECHO, ArrayLength(ECHO), [](SystemI * s) -> DSPI * { return new EffectEcho(s); }};
const DSPDescription EFFECT_IT_ECHO = {"QMIX IT Echo", DSP_IT_ECHO, 0, IT_ECHO, ArrayLength(IT_ECHO), [](SystemI * s) -> DSPI * { return new EffectItEcho(s); }};
const DSPDescription EFFECT_CHORUS = {"QMIX Chorus", DSP_CHORUS, 0, CHORUS, ArrayLength(CHORUS), [](SystemI * s) -> DSPI * { return new EffectChorus(s); }};
const DSPDescription EFFECT_FLANGE = {"QMIX Flange", DSP_FLANGE, 0, FLANGE, ArrayLength(FLANGE), [](SystemI * s) -> DSPI * { return new EffectFlange(s); }};
// clang-format on

}  // namespace qmix
