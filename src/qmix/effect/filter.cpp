// Filters: each consists of one or two biquads. They only differ in how the coefficients follow from the parameters.
#include "qmix/effect/effect.h"
#include "qmix/system.h"
#include <algorithm>
#include <cmath>
#include <numbers>

namespace qmix {

constexpr f64 PI = std::numbers::pi;
constexpr f64 MIN_STATE = 1e-20;  // smaller values become denormal numbers, which are slow

// The leading feedback coefficient is not stored, since it is normalised to 1. The defaults pass
// the input unchanged.
struct Biquad {  // coefficients of a second-order filter
    f64 feedforward[3] = {1, 0, 0};
    f64 feedback[2] = {0, 0};
};
struct BiquadPair {
    Biquad first;
    Biquad second;  // most filters only need the first; this one passes its input
};
// Indices of the parameters.
constexpr u32 CUTOFF = 0, RESONANCE = 1, CENTRE = 0, OCTAVE_RANGE = 1, PEAK_GAIN = 2;

using ComputeCoefficients = BiquadPair (*)(const f32 * values, f64 rate);

// Takes the coefficients as in the transfer function, with a as the denominator, and divides by a0
// so that FilterSample needs no division. a0 must not be 0.
static Biquad MakeNormalizedBiquad(f64 b0, f64 b1, f64 b2, f64 a0, f64 a1, f64 a2) {
    return {{b0 / a0, b1 / a0, b2 / a0}, {a1 / a0, a2 / a0}};
}

// Fourth-order Butterworth filter; the resonance reduces the damping.
static BiquadPair ComputeLowpass(const f32 * values, f64 rate) {
    // The tangent grows without bound towards half the sample rate, so the cutoff stops at 0.49 of
    // the rate: 21609 Hz at 44100 Hz. The tangent makes up for the frequency warping of the
    // bilinear transform.
    const f64 cutoff = std::min<f64>(values[CUTOFF], rate * 0.49),
              warpedCutoff = std::tan(PI * cutoff / rate);
    // Both halves share the cutoff and differ only in damping. The gain at 0 Hz is 1 for any
    // damping, as numerator and denominator both sum to 4 * cutoffSq there.
    const auto biquad = [&](f64 damping) {
        const f64 cutoffOverQ = damping / values[RESONANCE] * warpedCutoff,
                  cutoffSq = warpedCutoff * warpedCutoff;
        return MakeNormalizedBiquad(cutoffSq, 2 * cutoffSq, cutoffSq, 1 + cutoffOverQ + cutoffSq,
                                    2 * cutoffSq - 2, 1 - cutoffOverQ + cutoffSq);
    };
    return {biquad(0.765367), biquad(1.847759)};  // 1 / Q of both halves of a Butterworth filter
}

// The lowpass of music trackers: only feedback, no zeros.
static BiquadPair ComputeTrackerLowpass(const f32 * values, f64 rate) {
    // In radians per sample.
    const f64 cutoff = 2 * PI * std::min<f64>(values[CUTOFF], rate * 0.49) / rate;
    // A resonance of 127 gives about 23.8 dB, a damping of 0.064.
    const f64 damping = std::pow(10.0, -f64{values[RESONANCE]} * 0.1875 * 0.05);  // 0.1875 dB per step
    const f64 excess = std::min((1 - 2 * damping) * cutoff, 2.0);
    const f64 firstOrder = (2 * damping - excess) / cutoff, secondOrder = 1 / (cutoff * cutoff),
              sum = 1 + firstOrder + secondOrder;
    // Very low cutoffs make the sum huge. Below a gain of 1e-5, new input is shut out entirely; at
    // 48000 Hz and low resonance this happens under about 24 Hz.
    const f64 gain = 1 / sum < 1e-5 ? 0 : 1 / sum;
    return {{{gain, 0, 0}, {-(firstOrder + 2 * secondOrder) / sum, secondOrder / sum}}, {}};
}

// Two cascaded first-order lowpasses.
static BiquadPair ComputeLowpassSimple(const f32 * values, f64 rate) {
    constexpr f64 MAX_CUTOFF = 22000;
    const f64 cutoff = values[CUTOFF], knee = rate / PI;
    f64 inputWeight = 1;
    // From 22000 Hz up, the weight stays 1 and the input passes. The two formulas below meet at
    // the knee, where both give 2/3; above it the weight rises linearly to 1 at 22000 Hz. At 48000
    // Hz the knee lies near 15279 Hz.
    if (cutoff < MAX_CUTOFF)
        inputWeight = cutoff > knee ? (cutoff - knee) / ((MAX_CUTOFF - knee) * 3) + 2 / 3.0
                                    : 1 / (1 + rate / (2 * PI * cutoff));
    // The feedback is subtracted in FilterSample, so this computes out = w * in + (1 - w) *
    // previous out.
    const Biquad biquad = {{inputWeight, 0, 0}, {inputWeight - 1, 0}};
    return {biquad, biquad};
}

static BiquadPair ComputeHighpass(const f32 * values, f64 rate) {
    constexpr f64 BLOCK_ALL_CUTOFF = 22000;
    const f64 cutoff = values[CUTOFF];
    // Below 2 Hz the default biquads pass the input unchanged.
    if (cutoff < 2) return {};
    // At exactly this value all coefficients are 0, so the output is silent.
    if (cutoff == BLOCK_ALL_CUTOFF) return {{{0, 0, 0}, {0, 0}}, {}};
    const f64 angle = 2 * PI * cutoff / rate, cosine = std::cos(angle),
              alpha = std::sin(angle) / (2 * values[RESONANCE]);
    return {MakeNormalizedBiquad((1 + cosine) / 2, -(1 + cosine), (1 + cosine) / 2, 1 + alpha, -2 * cosine,
                                 1 - alpha),
            {}};
}

// A gain of 1 makes numerator and denominator equal, so the input passes unchanged. The gain is
// also a divisor and must not be 0; the table starts at 0.05.
static BiquadPair ComputeParamEq(const f32 * values, f64 rate) {
    const f64 angle = 2 * PI * values[CENTRE] / rate, cosine = std::cos(angle);
    const f64 alpha = std::sin(angle) * values[OCTAVE_RANGE] / 2, gain = values[PEAK_GAIN];
    return {MakeNormalizedBiquad(1 + alpha * gain, -2 * cosine, 1 - alpha * gain, 1 + alpha / gain,
                                 -2 * cosine, 1 - alpha / gain),
            {}};
}

// One class serves all five filters. The function passed to the constructor turns the parameters
// into coefficients on each change, and Process only applies the stored result.
class EffectFilter : public Effect {
public:
    EffectFilter(SystemI * system, const DSPDescription * description, ComputeCoefficients compute)
        : Effect(system, description), m_compute(compute) {
        // Goes through the override below rather than OnChange, so that the initial cutoff is
        // limited too: at 8000 Hz, the equaliser's 8000 becomes 3900. This also computes the first
        // coefficients, which needs m_compute to be set already.
        OnSetParameter(CUTOFF, m_values[CUTOFF]);
    }

    AudioResult Reset() override {
        // OnSetParameter calls Reset as well, and parameter changes already hold this lock, so the
        // lock has to allow nested entry by the same thread.
        const CritSectGuard guard(&GetSystem()->graph.lock);
        std::fill(std::begin(m_channels), std::end(m_channels), ChannelState());
        return RESULT_OK;
    }

    void Process(const DSPBlock & in, const DSPBlock & out) override {
        for (u32 channel = 0; channel < std::min(in.channels, MAX_BLOCK_CHANNELS); ++channel) {
            // Works on a local copy that is written back after the channel's last sample, so each
            // block continues where the previous one ended.
            ChannelState state = m_channels[channel];
            for (u32 sampleIndex = channel; sampleIndex < in.frames * in.channels; sampleIndex += in.channels)
                out.samples[sampleIndex] = static_cast<f32>(
                    FilterSample(m_biquads.second, state.second,
                                 FilterSample(m_biquads.first, state.first, f64{in.samples[sampleIndex]})));
            // After the input falls silent, the feedback decays towards 0 without quite reaching
            // it. Clearing tiny values once per block is enough to stop that.
            for (f64 * const values : {state.first, state.second})
                for (u32 i = 0; i < 4; ++i)
                    if (std::abs(values[i]) < MIN_STATE) values[i] = 0;
            m_channels[channel] = state;
        }
    }

    // Limits the cutoff of highpass and equaliser to half of the sample rate. After a large change, a highpass starts
    // with a cleared state, as the old one would cause a click.
    AudioResult OnSetParameter(u32 index, f32 value) override {
        constexpr f32 LARGE_CUTOFF_CHANGE = 1000;
        const DSPType type = GetDescription()->type;
        // Must be read before the new value is stored, as the comparison below needs both.
        const f32 oldCutoff = m_values[CUTOFF], nyquist = GetRate() / 2;
        if (index == CUTOFF && type == DSP_HIGHPASS) value = std::min(value, nyquist - 10);
        if (index == CUTOFF && type == DSP_PARAM_EQ) value = std::min(value, nyquist - 100);
        const AudioResult result = Effect::OnSetParameter(index, value);
        // Compares the limited values: going from 5000 to 5999 keeps the state, going to 6000
        // clears it. A change of resonance leaves the cutoff alone and so does not reset.
        if (type == DSP_HIGHPASS && std::abs(m_values[CUTOFF] - oldCutoff) >= LARGE_CUTOFF_CHANGE) Reset();
        return result;
    }

protected:
    // Recomputes both biquads whichever parameter changed. The channel state is kept, so the sound
    // continues without a gap.
    void OnChange(u32) override { m_biquads = m_compute(m_values, GetRate()); }

private:
    struct ChannelState {  // the last two inputs and outputs of each biquad
        f64 first[4] = {};
        f64 second[4] = {};
    };
    // state holds the last two inputs, then the last two outputs, newest first. The older entry of
    // each pair has to be overwritten first, or the newer one would be lost.
    static f64 FilterSample(const Biquad & biquad, f64 * state, f64 in) {
        const f64 out = biquad.feedforward[0] * in + biquad.feedforward[1] * state[0] +
                        biquad.feedforward[2] * state[1] - biquad.feedback[0] * state[2] -
                        biquad.feedback[1] * state[3];
        state[1] = state[0];
        state[0] = in;
        state[3] = state[2];
        state[2] = out;
        return out;
    }

    ComputeCoefficients m_compute;
    BiquadPair m_biquads;
    ChannelState m_channels[MAX_BLOCK_CHANNELS];
};

// Taking the description and the function as template arguments makes each instance a plain
// function without captures, which fits the creation callback of a description.
template <const DSPDescription & DESCRIPTION, ComputeCoefficients COMPUTE>
static DSPI * Create(SystemI * system) {
    return new EffectFilter(system, &DESCRIPTION, COMPUTE);
}

// clang-format off
static constexpr char SIMPLE_TEXT[] = "Lowpass cutoff frequency in hz.  1.0 to 22000.0.  Default = 5000.0";
// Rows must follow the index constants above: cutoff first, then resonance. The minimum of 1 keeps
// the resonance usable as a divisor.
static constexpr DSPParameter LOWPASS[] = {
    {10, 22000, 5000, "Cutoff freq", "hz", "Lowpass cutoff frequency in hz.   1.0 to output 22000.0.  Default = 5000.0."},
    {1, 10, 1, "Resonance", "", "Lowpass resonance Q value. 1.0 to 10.0.  Default = 1.0."}};
static constexpr DSPParameter IT_LOWPASS[] = {
    {1, 22000, 5000, "Cutoff freq", "hz", SIMPLE_TEXT},
    {1, 127, 1, "Resonance", "", "Lowpass resonance Q value. 0.0 to 127.0.  Default = 1.0"}};
// There is no resonance row, so ComputeLowpassSimple may read only the cutoff.
static constexpr DSPParameter LOWPASS_SIMPLE[] = {{10, 22000, 5000, "Cutoff freq", "hz", SIMPLE_TEXT}};
static constexpr DSPParameter HIGHPASS[] = {
    {1, 22000, 5000, "Cutoff freq", "hz", "Highpass cutoff frequency in hz.   10.0 to 22000.0.  Default = 5000.0."},
    {1, 10, 1, "Resonance", "", "Highpass resonance Q value. 1.0 to 10.0.  Default = 1.0."}};
// Row order is CENTRE, OCTAVE_RANGE, PEAK_GAIN.
static constexpr DSPParameter PARAM_EQ[] = {
    {20, 22000, 8000, "Center freq", "hz", "Frequency center.  20.0 to 22000.0.  Default = 8000.0."},
    {0.2f, 5, 1, "Octave range", "octaves", "Octave range around the center frequency to filter.  0.2 to 5.0.  Default = 1.0."},
    {0.05f, 3, 1, "Frequency gain", "", "Frequency Gain.  0.05 to 3.0.  Default = 1.0."}};

// Each description names itself as a template argument, which works because effect.h has already
// declared it extern. Only its address is used before it is complete.
const DSPDescription EFFECT_LOWPASS = {"QMIX Lowpass", DSP_LOWPASS, 0, LOWPASS, ArrayLength(LOWPASS), Create<EFFECT_LOWPASS, ComputeLowpass>};
const DSPDescription EFFECT_IT_LOWPASS = {"QMIX IT Lowpass", DSP_IT_LOWPASS, 0, IT_LOWPASS, ArrayLength(IT_LOWPASS), Create<EFFECT_IT_LOWPASS, ComputeTrackerLowpass>};
const DSPDescription EFFECT_LOWPASS_SIMPLE = {"QMIX Lowpass Simple", DSP_LOWPASS_SIMPLE, 0, LOWPASS_SIMPLE, ArrayLength(LOWPASS_SIMPLE), Create<EFFECT_LOWPASS_SIMPLE, ComputeLowpassSimple>};
const DSPDescription EFFECT_HIGHPASS = {"QMIX Highpass", DSP_HIGHPASS, 0, HIGHPASS, ArrayLength(HIGHPASS), Create<EFFECT_HIGHPASS, ComputeHighpass>};
const DSPDescription EFFECT_PARAM_EQ = {"QMIX ParamEQ", DSP_PARAM_EQ, 0, PARAM_EQ, ArrayLength(PARAM_EQ), Create<EFFECT_PARAM_EQ, ComputeParamEq>};
// clang-format on

}  // namespace qmix
