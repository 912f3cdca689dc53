// Changes the pitch without changing the speed: transforms overlapping windows to frequencies, scales these, and
// transforms back.
#include "qmix/effect/effect.h"
#include "qmix/system.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <complex>
#include <cstdio>
#include <memory>
#include <numbers>

namespace qmix {

constexpr f32 PI = std::numbers::pi_v<f32>;
constexpr u32 OVERLAP = 4, MAX_WINDOW = 4096;

using Complex = std::complex<f32>;

// Channels keep their own history in Channel, while m_spectrum, m_magnitudes and m_frequencies are
// scratch space that one channel after another overwrites. So two channels must not be transformed
// at the same time.
class EffectPitchShifter : public Effect {
public:
    explicit EffectPitchShifter(SystemI * system) : Effect(system, &EFFECT_PITCH_SHIFTER) {
        // Sets up m_window and m_channels from the stored values, so that Process finds them
        // ready.
        OnChange(MAX_CHANNELS_VALUE);
    }
    AudioResult Reset() override {
        const CritSectGuard guard(&m_system->graph.lock);
        for (Channel & channel : m_channels) channel = {};
        return RESULT_OK;
    }
    AudioResult OnGetParameter(u32 index, f32 * value, char text[32]) override {
        Effect::OnGetParameter(index, value, text);
        if (index != PITCH) std::snprintf(text, 32, "%.0f", f64{*value});
        return RESULT_OK;
    }
    void Process(const DSPBlock & in, const DSPBlock & out) override {
        // There is no state for so many channels: passes the block through unchanged.
        if (in.channels > m_channels.size()) {
            std::copy_n(in.samples, in.frames * in.channels, out.samples);
            return;
        }
        for (u32 channel = 0; channel < in.channels; ++channel)
            ProcessChannel(m_channels[channel], in, out, channel);
    }

protected:
    void OnChange(u32 index) override;

private:
    enum Value : u32 {
        PITCH,
        WINDOW_SIZE,
        OVERLAP_VALUE,
        MAX_CHANNELS_VALUE
    };
    struct Channel {
        f32 in[MAX_WINDOW] = {};
        f32 out[MAX_WINDOW] = {};
        f32 inputPhase[MAX_WINDOW / 2 + 1] = {};
        f32 outputPhase[MAX_WINDOW / 2 + 1] = {};
        f32 overlapSum[MAX_WINDOW] = {};
        // 0 marks a cleared channel. In use, it runs from delay to size - 1.
        u32 writeIndex = 0;
    };
    void ProcessChannel(Channel & channel, const DSPBlock & in, const DSPBlock & out, u32 channelIndex);
    void ShiftWindowPitch(Channel & channel);

    std::vector<Channel> m_channels;
    std::vector<f32> m_window;
    Complex m_spectrum[MAX_WINDOW];
    f32 m_magnitudes[MAX_WINDOW / 2 + 1];
    f32 m_frequencies[MAX_WINDOW / 2 + 1];
};

// Corrects the stored values, whichever index changed, and rebuilds just what no longer fits them.
void EffectPitchShifter::OnChange(u32 index) {
    m_values[OVERLAP_VALUE] = OVERLAP;  // cannot be changed
    m_values[MAX_CHANNELS_VALUE] = std::trunc(m_values[MAX_CHANNELS_VALUE]);
    // Limits before rounding up to a power of two, so that the result cannot exceed MAX_WINDOW:
    // 1000 becomes 1024, 5000 becomes 4096.
    const u32 size = std::bit_ceil(std::min(static_cast<u32>(std::ceil(m_values[WINDOW_SIZE])), MAX_WINDOW));
    m_values[WINDOW_SIZE] = static_cast<f32>(size);
    if (size != m_window.size()) {
        // The window is applied before the forward transform and again after the inverse one, so
        // the two square roots together scale by 1 / size.
        m_window.resize(size);
        for (u32 i = 0; i < size; ++i)
            // Hann window.
            m_window[i] = (0.5f - 0.5f * std::cos(2 * PI * static_cast<f32>(i) / static_cast<f32>(size))) /
                          std::sqrt(static_cast<f32>(size));
        // Old positions do not fit the new size. After a change from 256 to 4096, a writeIndex of
        // 200 would be below the new delay of 3072, and the unsigned index into out would wrap.
        for (Channel & channel : m_channels) channel = {};
    }
    const u32 requestedChannels = static_cast<u32>(m_values[MAX_CHANNELS_VALUE]);
    const u32 channels = requestedChannels ? requestedChannels : m_system->settings.outputChannels;
    if (channels != m_channels.size()) m_channels.assign(channels, {});
    // The summed phases belong to the old ratio. The buffered audio stays, so the sound continues.
    if (index == PITCH)
        for (Channel & channel : m_channels) {
            std::ranges::fill(channel.inputPhase, 0.0f);
            std::ranges::fill(channel.outputPhase, 0.0f);
        }
}

// Collects a quarter window of input while playing the quarter that the last transform finished.
// With a size of 1024, delay is 768, and a transform follows every 256 samples.
void EffectPitchShifter::ProcessChannel(Channel & channel, const DSPBlock & in, const DSPBlock & out,
                                        u32 channelIndex) {
    constexpr f32 SILENCE_LEVEL = 0.001f;
    const u32 size = static_cast<u32>(m_window.size()), delay = size - size / OVERLAP;
    // A sum over the block, not an average. Below the limit, the channel's buffers stay as they
    // are until the next audible block.
    f32 level = 0;
    for (u32 sampleIndex = channelIndex; sampleIndex < in.frames * in.channels; sampleIndex += in.channels)
        level += std::abs(in.samples[sampleIndex]);
    if (level < SILENCE_LEVEL) {
        for (u32 sampleIndex = channelIndex; sampleIndex < in.frames * in.channels;
             sampleIndex += in.channels)
            out.samples[sampleIndex] = 0;
        return;
    }
    // Starts after a cleared channel's zeros, which serve as the earlier part of the first window.
    if (!channel.writeIndex) channel.writeIndex = delay;
    for (u32 sampleIndex = channelIndex; sampleIndex < in.frames * in.channels; sampleIndex += in.channels) {
        channel.in[channel.writeIndex] = in.samples[sampleIndex];
        out.samples[sampleIndex] = channel.out[channel.writeIndex - delay];
        if (++channel.writeIndex < size) continue;
        channel.writeIndex = delay;
        ShiftWindowPitch(channel);
    }
}

// Normalises an angle to -pi to pi.
static f32 WrapAngle(f32 phase) { return phase - 2 * PI * std::round(phase / (2 * PI)); }

// Measures the exact frequency in each bin from its phase advance since the last window, moves it
// to the scaled bin, and builds new phases that continue from window to window.
void EffectPitchShifter::ShiftWindowPitch(Channel & channel) {
    const u32 size = static_cast<u32>(m_window.size()), halfSize = size / 2, step = size / OVERLAP;
    const f32 pitch = m_values[PITCH];
    constexpr f32 PHASE_STEP = 2 * PI / OVERLAP;  // phase of the first frequency between two windows
    for (u32 i = 0; i < size; ++i) m_spectrum[i] = {channel.in[i] * m_window[i], 0};
    FourierTransform(m_spectrum, size, FOURIER_FORWARD);
    std::fill_n(m_magnitudes, halfSize + 1, 0.0f);
    std::fill_n(m_frequencies, halfSize + 1, 0.0f);
    for (u32 i = 0; i <= halfSize; ++i) {
        const Complex value = m_spectrum[i];
        // Whole turns do not matter, so the remainder is enough: bin 5 advances by 5/4 turns, the
        // same angle as bin 1.
        const f32 phase = std::atan2(value.imag(), value.real()),
                  expected = static_cast<f32>(i % OVERLAP) * PHASE_STEP;
        // In bins, from -2 to 2. If bin 10 advances by 1.25 pi where pi is expected, the deviation
        // is 0.5 and the frequency 10.5 bins.
        const f32 deviation = WrapAngle(phase - channel.inputPhase[i] - expected) / PHASE_STEP;
        // Must precede the skip below, as the next window needs the phases of dropped bins too.
        channel.inputPhase[i] = phase;
        const u32 targetBin = static_cast<u32>(pitch * static_cast<f32>(i) + 0.5f);
        if (targetBin > halfSize) continue;
        // At a pitch of 0.5, bins 3 and 4 both land in bin 2: their magnitudes add up, but the
        // frequency of the later one stays.
        m_magnitudes[targetBin] += 2 * std::sqrt(std::norm(value));
        m_frequencies[targetBin] = (static_cast<f32>(i) + deviation) * pitch;
    }
    for (u32 i = 0; i <= halfSize; ++i) {
        // A bin that received nothing has frequency 0. Its deviation of -i then cancels the
        // expected advance except for whole turns, so its phase stands still.
        const f32 deviation = m_frequencies[i] - static_cast<f32>(i);
        channel.outputPhase[i] = WrapAngle(channel.outputPhase[i] + deviation * PHASE_STEP +
                                           static_cast<f32>(i % OVERLAP) * PHASE_STEP);
        const f32 turns = channel.outputPhase[i] / (2 * PI);
        // The second cosine, a quarter turn back, is the sine.
        m_spectrum[i] = {m_magnitudes[i] * CosineOfTurns(turns),
                         m_magnitudes[i] * CosineOfTurns(turns - 0.25f)};
    }
    // With the upper half empty, the real part has half the amplitude, which the factor 2 in the
    // magnitudes makes up for.
    std::fill(m_spectrum + halfSize + 1, m_spectrum + size, Complex());
    FourierTransform(m_spectrum, size, FOURIER_INVERSE);
    for (u32 i = 0; i < size; ++i) channel.overlapSum[i] += m_window[i] * m_spectrum[i].real();
    // These samples are complete, since the next window starts one step later. They must be copied
    // before the sum moves down.
    std::copy_n(channel.overlapSum, step, channel.out);
    std::copy(channel.overlapSum + step, channel.overlapSum + size, channel.overlapSum);
    std::fill(channel.overlapSum + size - step, channel.overlapSum + size, 0.0f);
    // Keeps the newest three quarters as the start of the next window, matching the reset of
    // writeIndex to delay.
    std::copy(channel.in + step, channel.in + size, channel.in);
}

// clang-format off
static constexpr DSPParameter PITCH_SHIFTER[] = {
    {0.5f, 2, 1, "Pitch", "x", "Pitch value.  0.5 to 2.0.  Default = 1.0. 0.5 = one octave down, 2.0 = one octave up.  1.0 does not change the pitch."},
    {256, 4096, 1024, "FFT size", "", "FFT window size.  256, 512, 1024, 2048, 4096.  Default = 1024.  Increase this to reduce 'smearing'.  This effect is a warbling sound similar to when an mp3 is encoded at very low bitrates."},
    {1, 32, 4, "Overlap", "", "Window overlap.  1 to 32.  Default = 4.  Increase this to reduce 'tremolo' effect.  Increasing it by a factor of 2 doubles the CPU usage."},
    {0, 16, 0, "Max channels", "channels", "Maximum channels supported.  0 to 16.  0 = same as qmix's default output polyphony, 1 = mono, 2 = stereo etc.  See remarks for more.  Default = 0.  It is suggested to leave at 0!"}};
// The table must keep the order of Value, because parameter indices address m_values directly.
const DSPDescription EFFECT_PITCH_SHIFTER = {"QMIX Pitch Shifter", DSP_PITCH_SHIFTER, 0, PITCH_SHIFTER, ArrayLength(PITCH_SHIFTER), [](SystemI * s) -> DSPI * { return new EffectPitchShifter(s); }};
// clang-format on

}  // namespace qmix
