// Two reverbs: one with detailed room parameters, and a simple one of comb and all-pass filters.
#include "qmix/effect/effect.h"
#include "qmix/effect/roomreverb.h"
#include "qmix/system.h"
#include <algorithm>
#include <cmath>
#include <cstdio>

namespace qmix {

// Hands its values to RoomReverb without conversion, so their order must be that of RoomValue.
class EffectSfxReverb : public Effect {
public:
    explicit EffectSfxReverb(SystemI * system)
        : Effect(system, &EFFECT_SFX_REVERB), m_reverb(system->settings.rate) {
        // Clear must come second: it makes these settings the previous ones too, so the first
        // block does not ramp from the defaults.
        m_reverb.SetParameters(m_values);
        m_reverb.Clear();
    }
    // Silences the echoes but keeps the parameters. A change still waiting in m_changed is applied
    // by the next Process.
    AudioResult Reset() override {
        const CritSectGuard guard(&m_system->graph.lock);
        m_reverb.Clear();
        return RESULT_OK;
    }
    AudioResult OnGetParameter(u32 index, f32 * value, char text[32]) override {
        // These levels are rounded in OnChange, so they are shown without decimals. ROOM_DRY is
        // not rounded and keeps them.
        const bool isInteger = index == ROOM_LEVEL || index == ROOM_HF || index == ROOM_REFLECTIONS ||
                               index == ROOM_REVERB || index == ROOM_LF;
        *value = m_values[index];
        std::snprintf(text, 32, isInteger ? "%.0f" : "%f", f64{*value});
        return RESULT_OK;
    }
    void Process(const DSPBlock & in, const DSPBlock & out) override {
        if (m_changed) m_reverb.SetParameters(m_values);
        m_changed = false;
        m_reverb.Process(in.samples, out.samples, in.frames, in.channels);
    }

protected:
    void OnChange(u32 index) override {
        if (index == ROOM_LEVEL || index == ROOM_HF || index == ROOM_REFLECTIONS || index == ROOM_REVERB ||
            index == ROOM_LF)
            m_values[index] = std::round(m_values[index]);
        m_changed = true;  // applied once per block, as parameters usually change together
    }

private:
    RoomReverb m_reverb;
    bool m_changed = false;
};

// Parallel comb filters, followed by all-pass filters in series. Those of the right side are slightly longer.
class EffectReverb : public Effect {
public:
    // The buffers start as silence, and their sizes are the delays in frames whatever the sample
    // rate. The first comb has 1116 frames on the left and 1139 on the right, which makes the two
    // sides differ.
    explicit EffectReverb(SystemI * system) : Effect(system, &EFFECT_REVERB) {
        for (u32 side = 0; side < 2; ++side) {
            for (u32 i = 0; i < COMBS; ++i)
                m_sides[side].combs[i].buffer.resize(COMB_LENGTHS[i] + side * RIGHT_EXTRA_SAMPLES);
            for (u32 i = 0; i < ALL_PASSES; ++i)
                m_sides[side].allPasses[i].buffer.resize(ALL_PASS_LENGTHS[i] + side * RIGHT_EXTRA_SAMPLES);
        }
    }
    AudioResult OnGetParameter(u32 index, f32 * value, char text[32]) override {
        Effect::OnGetParameter(index, value, text);
        if (index == MODE) std::snprintf(text, 32, *value >= 0.5f ? "FREEZE" : "NORMAL");
        return RESULT_OK;
    }
    void Process(const DSPBlock & in, const DSPBlock & out) override;

protected:
    // Stores exactly 0 or 1: 0.4 becomes 0, and 0.5 becomes 1.
    void OnChange(u32 index) override {
        if (index == MODE) m_values[MODE] = m_values[MODE] >= 0.5f;
    }

private:
    enum Value : u32 {
        ROOM_SIZE,
        DAMP,
        WET,
        DRY,
        WIDTH,
        MODE
    };
    static constexpr u32 COMBS = 8, ALL_PASSES = 4, RIGHT_EXTRA_SAMPLES = 23;
    // Unequal lengths keep the echoes of the combs from falling together.
    static constexpr u32 COMB_LENGTHS[COMBS] = {1116, 1188, 1277, 1356, 1422, 1491, 1557, 1617};
    static constexpr u32 ALL_PASS_LENGTHS[ALL_PASSES] = {556, 441, 341, 225};

    struct Comb {
        std::vector<f32> buffer;
        u32 position = 0;
        // State of the lowpass inside the feedback loop, which makes high frequencies fade sooner.
        f32 filtered = 0;
    };
    struct AllPass {
        std::vector<f32> buffer;
        u32 position = 0;
    };
    struct Side {
        Comb combs[COMBS];
        AllPass allPasses[ALL_PASSES];
        f32 ProcessSample(f32 in, f32 feedback, f32 damping);
    };
    Side m_sides[2];
};

// A decaying tail would otherwise reach denormal numbers, which are slow on many processors.
static f32 FlushDenormal(f32 value) { return std::abs(value) < 1e-30f ? 0 : value; }

// Adds up the combs, then sends the sum through the all-passes, which blur the echoes. The
// position in each buffer is both the oldest sample and the place for the new one, so it is read
// before it is written.
f32 EffectReverb::Side::ProcessSample(f32 in, f32 feedback, f32 damping) {
    constexpr f32 ALL_PASS_FEEDBACK = 0.5f;
    f32 sum = 0;
    for (Comb & comb : combs) {
        const f32 delayed = FlushDenormal(comb.buffer[comb.position]);
        // With the default values, damping is 0.2 and feedback 0.84. A delayed 1 and a previous
        // 0.5 give 0.9, and 0.756 plus the input is stored.
        comb.filtered = FlushDenormal(delayed * (1 - damping) + comb.filtered * damping);
        comb.buffer[comb.position] = in + comb.filtered * feedback;
        comb.position = comb.position + 1 == comb.buffer.size() ? 0 : comb.position + 1;
        // Takes the delayed sample, not the input, so the wet signal starts only after the
        // shortest comb.
        sum += delayed;
    }
    for (AllPass & allPass : allPasses) {
        const f32 delayed = FlushDenormal(allPass.buffer[allPass.position]);
        // Uses sum before it is replaced below. A single 1 comes out as -1, then as 1, 0.5, 0.25
        // and so on, one buffer length apart.
        allPass.buffer[allPass.position] = sum + delayed * ALL_PASS_FEEDBACK;
        allPass.position = allPass.position + 1 == allPass.buffer.size() ? 0 : allPass.position + 1;
        sum = delayed - sum;
    }
    return sum;
}

// Feeds one mono input to both sides, whose different lengths turn it into stereo, then mixes
// their outputs by the width.
void EffectReverb::Process(const DSPBlock & in, const DSPBlock & out) {
    const bool isFrozen = m_values[MODE] >= 0.5f;  // sustains the current reverb, without new input
    // From 0.7 to 0.98 for room sizes from 0 to 1, so the echoes fade. Exactly 1 when frozen,
    // which together with no damping repeats the comb contents without loss.
    const f32 feedback = isFrozen ? 1 : m_values[ROOM_SIZE] * 0.28f + 0.7f;
    // The input is scaled down because the combs build it up: at a feedback of 0.84, a constant
    // input grows to 6.25 times its value in each of the eight.
    const f32 damping = isFrozen ? 0 : m_values[DAMP] * 0.4f, gain = isFrozen ? 0 : 0.015f;
    const f32 wet = m_values[WET] * 3, dry = m_values[DRY] * 2;
    // Width 1 gives each side its own reverb alone. Width 0 gives both sides half of each, so the
    // wet part is mono. The two factors add up to wet.
    const f32 sameSide = wet * (m_values[WIDTH] / 2 + 0.5f), otherSide = wet * (1 - m_values[WIDTH]) / 2;
    // Channels after the second keep their input. The loop then overwrites the first two.
    if (in.channels > 2) std::copy_n(in.samples, in.frames * in.channels, out.samples);
    const u32 rightOffset = in.channels > 1;  // 0: a mono input is used for both sides
    for (u32 sampleIndex = 0; sampleIndex < in.frames * in.channels; sampleIndex += in.channels) {
        const f32 leftIn = in.samples[sampleIndex], rightIn = in.samples[sampleIndex + rightOffset],
                  input = (leftIn + rightIn) * gain;
        const f32 leftWet = m_sides[0].ProcessSample(input, feedback, damping),
                  rightWet = m_sides[1].ProcessSample(input, feedback, damping);
        out.samples[sampleIndex] = leftIn * dry + leftWet * sameSide + rightWet * otherSide;
        if (rightOffset)
            out.samples[sampleIndex + 1] = rightIn * dry + rightWet * sameSide + leftWet * otherSide;
    }
}

// clang-format off
static constexpr DSPParameter SFX_REVERB[] = {
    {-10000, 0, 0, "Dry Level", "mB", "Dry Level"},
    {-10000, 0, -10000, "Room", "mB", "Room"},
    {-10000, 0, 0, "Room HF", "mB", "Room HF"},
    {0, 10, 0, "Room Rolloff", "", "Room Rolloff Factor"},
    {0.1f, 20, 1, "Decay Time", "s", "Decay Time"},
    {0.1f, 2, 0.5f, "Decay HF Ratio", "", "Decay HF Ratio"},
    {-10000, 1000, -10000, "Reflections", "mB", "Reflections"},
    {0, 0.3f, 0.02f, "Reflect Delay", "", "Reflections Delay"},
    {-10000, 2000, 0, "Reverb", "mB", "Reverb"},
    {0, 0.1f, 0.04f, "Reverb Delay", "s", "Reverb Delay"},
    {0, 100, 100, "Diffusion", "%", "Diffusion"},
    {0, 100, 100, "Density", "%", "Density"},
    {20, 20000, 5000, "HF Reference", "Hz", "HF Reference"},
    {-10000, 0, 0, "Room LF", "mB", "Room LF"},
    {20, 1000, 250, "LF Reference", "Hz", "LF Reference"}};
// In the order of EffectReverb::Value.
static constexpr DSPParameter REVERB[] = {
    {0, 1, 0.5f, "Roomsize", "", "Roomsize.  0.0 to 1.0.  Default = 0.5"},
    {0, 1, 0.5f, "Damp", "", "Damp.  0.0 to 1.0.  Default = 0.5"},
    {0, 1, 0.33f, "Wet", "", "Wet mix.  0.0 to 1.0.  Default = 0.33"},
    {0, 1, 0.66f, "Dry", "", "Dry mix.  0.0 to 1.0.  Default = 0.66"},
    {0, 1, 1, "Width", "", "Width.  0.0 to 1.0.  Default = 1.0"},
    {0, 1, 0, "Mode", "", "Mode.  0, 1.  Default = 0"}};

// In the order of RoomValue, which RoomReverb::SetParameters relies on.
const DSPDescription EFFECT_SFX_REVERB = {"SFX Reverb", DSP_SFX_REVERB, 0, SFX_REVERB, ArrayLength(SFX_REVERB), [](SystemI * s) -> DSPI * { return new EffectSfxReverb(s); }};
const DSPDescription EFFECT_REVERB = {"QMIX Reverb", DSP_REVERB, 0, REVERB, ArrayLength(REVERB), [](SystemI * s) -> DSPI * { return new EffectReverb(s); }};
// clang-format on

}  // namespace qmix
