// Effects that remember what they heard: echoes, and taps that move through it.
//
// The memory is kept in 16 bits, as it can be long. It has a column for each channel.
#include "qmix/effect/effect.h"
#include "qmix/system.h"
#include <algorithm>
#include <cmath>
#include <cstdio>

namespace qmix {

constexpr f32 FULL = 32767;

static i16 ToShort(f32 value) { return static_cast<i16>(std::clamp(value, -32768.0f, FULL)); }

static void Copy(const DSPBlock & in, const DSPBlock & out) {
    std::copy_n(in.samples, in.frames * in.channels, out.samples);
}

class History {
public:
    void Resize(u32 frames, u32 channels) {  // and forgets
        m_frames = frames;
        m_channels = channels;
        m_at = 0;
        m_samples.assign(usize{frames} * channels, 0);
    }
    void Clear() { std::ranges::fill(m_samples, i16{0}); }
    u32 GetFrames() const { return m_frames; }
    u32 GetChannels() const { return m_channels; }
    i16 & Now(u32 channel) { return m_samples[m_at * m_channels + channel]; }  // the oldest
    void Advance() { m_at = m_at + 1 == m_frames ? 0 : m_at + 1; }
    f32 Get(f32 frame, u32 channel) const {  // from the oldest on, between two frames
        const u32 whole = static_cast<u32>(frame), first = (m_at + whole) % m_frames;
        const u32 second = first + 1 == m_frames ? 0 : first + 1;
        const f32 along = frame - static_cast<f32>(whole);
        return static_cast<f32>(m_samples[first * m_channels + channel]) * (1 - along) +
               static_cast<f32>(m_samples[second * m_channels + channel]) * along;
    }

private:
    std::vector<i16> m_samples;
    u32 m_frames = 0;
    u32 m_channels = 0;
    u32 m_at = 0;
};

// A text in hundredths.
static void Percent(f32 value, char text[32]) { std::snprintf(text, 32, "%.1f", f64{value} * 100); }

class EffectEcho : public Effect {
public:
    explicit EffectEcho(SystemI * system) : Effect(system, &EFFECT_ECHO) { OnChange(DELAY); }
    AudioResult Reset() override {
        const CritSectGuard guard(&m_system->graph.lock);
        m_history.Clear();
        return RESULT_OK;
    }
    AudioResult OnGetParameter(u32 index, f32 * value, char text[32]) override {
        Effect::OnGetParameter(index, value, text);
        if (index == MAX_CHANNELS_VALUE)
            std::snprintf(text, 32, "%.0f", f64{*value});
        else if (index != DELAY)
            Percent(*value, text);
        return RESULT_OK;
    }
    void Process(const DSPBlock & in, const DSPBlock & out) override {
        if (in.channels > m_history.GetChannels()) return Copy(in, out);
        const f32 decay = m_values[DECAY], dry = m_values[DRY], wet = m_values[WET];
        for (u32 frame = 0, at = 0; frame < in.frames; ++frame, m_history.Advance())
            for (u32 channel = 0; channel < in.channels; ++channel, ++at) {
                i16 & old = m_history.Now(channel);
                const f32 value = in.samples[at], echo = static_cast<f32>(old) / FULL;
                out.samples[at] = value * dry + echo * wet;
                old = ToShort((value + echo * decay) * FULL);
            }
    }

protected:
    void OnChange(u32 index) override {
        if (index == MAX_CHANNELS_VALUE) m_values[index] = std::trunc(m_values[index]);
        const u32 own = index == MAX_CHANNELS_VALUE ? static_cast<u32>(m_values[index]) : 0;
        const u32 channels = own ? own : m_system->settings.outputChannels;
        const u32 frames = std::max(static_cast<u32>(m_values[DELAY] * GetRate()) / 1000, 1u);
        if (frames != m_history.GetFrames() || channels != m_history.GetChannels())
            m_history.Resize(frames, channels);
    }

private:
    enum Value : u32 {
        DELAY,
        DECAY,
        MAX_CHANNELS_VALUE,
        DRY,
        WET
    };
    History m_history;
};

// As music trackers have it: the first two channels have delays of their own.
class EffectItEcho : public Effect {
public:
    explicit EffectItEcho(SystemI * system) : Effect(system, &EFFECT_IT_ECHO) {
        OnChange(LEFT);
        OnChange(RIGHT);
    }
    AudioResult Reset() override {
        const CritSectGuard guard(&m_system->graph.lock);
        for (Side & side : m_sides) std::ranges::fill(side.history, 0.0f);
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
        if (in.channels > 2) Copy(in, out);
        for (u32 channel = 0; channel < std::min(in.channels, 2u); ++channel) {
            Side & side = m_sides[channel];
            for (u32 at = channel; at < in.frames * in.channels; at += in.channels) {
                f32 & old = side.history[side.at];
                const f32 value = in.samples[at], echo = std::abs(old) < 1e-20f ? 0 : old;
                out.samples[at] = value * (1 - wet) + echo * wet;
                old = echo * feedback + value;
                side.at = side.at + 1 == side.history.size() ? 0 : side.at + 1;
            }
        }
    }

protected:
    void OnChange(u32 index) override {
        if (index == PAN) m_values[PAN] = m_values[PAN] >= 0.5f;
        if (index != LEFT && index != RIGHT) return;
        Side & side = m_sides[index - LEFT];
        const u32 frames = std::max(static_cast<u32>(m_values[index] * GetRate()) / 1000, 1u);
        if (frames != side.history.size()) side = {std::vector<f32>(frames), 0};
    }

private:
    enum Value : u32 {
        WET,
        FEEDBACK,
        LEFT,
        RIGHT,
        PAN
    };
    struct Side {
        std::vector<f32> history;
        u32 at = 0;
    };
    Side m_sides[2];
};

// Their taps swing through the history.
class EffectSwinging : public Effect {
public:
    using Effect::Effect;
    AudioResult Reset() override {
        const CritSectGuard guard(&m_system->graph.lock);
        m_history.Clear();
        return RESULT_OK;
    }

protected:
    void Prepare(u32 frames, u32 channels) {
        if (frames != m_history.GetFrames() || channels != m_history.GetChannels())
            m_history.Resize(frames, channels);
    }
    void Swing(f32 hertz) {
        m_phase += hertz / GetRate();
        m_phase -= std::floor(m_phase);
    }

    History m_history;
    f32 m_phase = 0;  // turns
};

class EffectChorus : public EffectSwinging {
public:
    explicit EffectChorus(SystemI * system) : EffectSwinging(system, &EFFECT_CHORUS) {}
    void Process(const DSPBlock & in, const DSPBlock & out) override {
        constexpr f32 QUARTER = 0.25f;
        const u32 frames = std::max(2 * static_cast<u32>(m_values[DELAY] * GetRate() * 0.001f), 4u);
        Prepare(frames, in.channels);
        const f32 dry = m_values[DRY], swing = static_cast<f32>(frames) * m_values[DEPTH] * 0.5f;
        for (u32 frame = 0, at = 0; frame < in.frames; ++frame, m_history.Advance()) {
            f32 taps[3];
            for (u32 i = 0; i < 3; ++i)
                taps[i] = static_cast<f32>(frames / 2) +
                          swing * (1 + CosTurns(m_phase + (static_cast<f32>(i) - 1) * QUARTER));
            for (u32 channel = 0; channel < in.channels; ++channel, ++at) {
                f32 heard = dry * in.samples[at] * 32768;
                for (u32 i = 0; i < 3; ++i) heard += m_values[WET + i] * m_history.Get(taps[i], channel);
                out.samples[at] = heard / FULL;
                m_history.Now(channel) = ToShort(m_values[FEEDBACK] * heard + in.samples[at] * FULL);
            }
            Swing(m_values[SPEED]);
        }
    }

private:
    enum Value : u32 {
        DRY,
        WET,
        DELAY = 4,
        SPEED,
        DEPTH,
        FEEDBACK
    };
};

class EffectFlange : public EffectSwinging {
public:
    explicit EffectFlange(SystemI * system) : EffectSwinging(system, &EFFECT_FLANGE) {}
    AudioResult OnGetParameter(u32 index, f32 * value, char text[32]) override {
        Effect::OnGetParameter(index, value, text);
        if (index <= WET) Percent(*value, text);
        return RESULT_OK;
    }
    void Process(const DSPBlock & in, const DSPBlock & out) override {
        constexpr f32 MOST_SECONDS = 0.01f;
        const u32 frames = std::max(static_cast<u32>(GetRate() * m_values[DEPTH] * MOST_SECONDS), 4u);
        Prepare(frames, in.channels);
        const f32 swing = static_cast<f32>(frames - 1) * m_values[DEPTH] * 0.5f;
        for (u32 frame = 0, at = 0; frame < in.frames; ++frame, m_history.Advance()) {
            const f32 tap = (1 + CosTurns(m_phase - 0.25f)) * swing;
            for (u32 channel = 0; channel < in.channels; ++channel, ++at) {
                const f32 value = in.samples[at];
                out.samples[at] = m_values[WET] * m_history.Get(tap, channel) / 32768 + m_values[DRY] * value;
                m_history.Now(channel) = ToShort(value * 32768);
            }
            Swing(m_values[SPEED]);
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
