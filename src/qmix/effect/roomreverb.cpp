/*
 * Turns room parameters into gains, tap positions and filter coefficients, and runs the audio
 * through delay lines with them. The constructor sizes the lines for the longest delays, so later
 * changes just move the taps and need no memory. SetParameters fills m_settings, and Process
 * blends from m_previousSettings to it within one block, then makes it the previous one. The
 * coefficients of the shelf filter are the exception: they change at once. Calling Clear after the
 * first SetParameters starts the reverb without that blend.
 */
#include "qmix/effect/roomreverb.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

namespace qmix {

constexpr f32 PI = std::numbers::pi_v<f32>;
// The largest reflections delay of 0.3 plus the largest reverb delay of 0.1. A longer sum could
// exceed the input line, whose index would wrap to newer samples.
constexpr f32 MAX_REFLECTIONS_DELAY = 0.4f;  // seconds
// Taps of the input line that feed the tail.
constexpr f32 FIRST_TAIL_TAP_SECONDS = 0.0187f, TAIL_TAP_RATIO = 1.29f;
// Each delay is the one before times the ratio, so the echoes are spread unevenly: here from 5 to
// about 81 ms.
constexpr f32 FIRST_EARLY_SECONDS = 0.005f, EARLY_RATIO = 1.59f;     // taps of the early reflections
// From 61 to about 426 ms at full density.
constexpr f32 FIRST_LINE_SECONDS = 0.061f, LINE_RATIO = 1.32f;       // lengths of the tail's delay lines
constexpr f32 FIRST_OUTPUT_SECONDS = 0.0015f, OUTPUT_RATIO = 1.47f;  // output taps of these lines
constexpr f32 DIFFUSER_SECONDS[] = {0.0059f, 0.0077f}, DIFFUSER_GAIN = 0.63f;
constexpr f32 LINE_GAIN = 0.35355339f;   // 1 / sqrt(8): eight lines with constant power
constexpr f32 DENORMAL_OFFSET = 1e-15f;  // added to the signal, as denormal numbers are slow

// For amplitudes, so 20 dB are a factor of 10. Callers multiply millibels by 0.01 first.
static f32 DecibelsToGain(f32 decibels) { return std::pow(10.0f, decibels * 0.05f); }

// The list must follow RoomValue from ROOM_LEVEL on. values[ROOM_DRY] is left as it was.
void ToRoomValues(const ReverbProperties & properties, f32 values[ROOM_VALUE_COUNT]) {
    const f32 converted[] = {static_cast<f32>(properties.room),
                             static_cast<f32>(properties.roomHf),
                             properties.roomRolloffFactor,
                             properties.decayTime,
                             properties.decayHfRatio,
                             static_cast<f32>(properties.reflections),
                             properties.reflectionsDelay,
                             static_cast<f32>(properties.reverb),
                             properties.reverbDelay,
                             properties.diffusion,
                             properties.density,
                             properties.hfReference,
                             static_cast<f32>(properties.roomLf),
                             properties.lfReference};
    // Catches a missing entry, but not a wrong order.
    static_assert(std::size(converted) == ROOM_VALUE_COUNT - 1);
    std::copy_n(converted, std::size(converted), values + ROOM_LEVEL);
}

// A power of two lets the mask wrap indices: 1000 frames need 1002, so the size is 1024 and the
// mask 1023.
void RoomReverb::DelayLine::Create(u32 frames) {
    const u32 size = std::bit_ceil(frames + 2);
    data.assign(size, 0);
    mask = size - 1;
}

RoomReverb::RoomReverb(u32 rate) : m_rate(static_cast<f32>(rate)) {
    const auto toFrames = [&](f32 seconds) { return static_cast<u32>(seconds * m_rate); };
    // The last tail tap is the farthest: about 0.486 s with the longest delays, or 23336 frames at
    // 48000 Hz.
    m_inputLine.Create(
        toFrames(MAX_REFLECTIONS_DELAY + FIRST_TAIL_TAP_SECONDS * std::pow(TAIL_TAP_RATIO, f32{LINES - 2})) +
        1);
    for (u32 i = 0; i < 2; ++i) {
        m_diffuserLengths[i] = toFrames(DIFFUSER_SECONDS[i]);
        m_diffusers[i].Create(m_diffuserLengths[i]);
    }
    for (u32 i = 0; i < TAPS; ++i)
        m_earlyTaps[i] = toFrames(FIRST_EARLY_SECONDS * std::pow(EARLY_RATIO, static_cast<f32>(i)));
    m_early.Create(m_earlyTaps[TAPS - 1]);
    for (u32 i = 0; i < LINES; ++i) {
        const f32 exponent = static_cast<f32>(i);
        // SetTailLines rounds to the nearest frame where toFrames cuts off, hence the extra one.
        m_tailLines[i].Create(toFrames(FIRST_LINE_SECONDS * std::pow(LINE_RATIO, exponent)) + 1);
        m_outputTaps[i] =
            std::max(toFrames(FIRST_OUTPUT_SECONDS * std::pow(OUTPUT_RATIO, exponent) + 0.5f / m_rate), 1u);
    }
}

// Empties the lines and filter states but keeps the settings.
void RoomReverb::Clear() {
    for (DelayLine * const line : {&m_inputLine, &m_diffusers[0], &m_diffusers[1], &m_early})
        std::ranges::fill(line->data, 0.0f);
    for (DelayLine & line : m_tailLines) std::ranges::fill(line.data, 0.0f);
    std::ranges::fill(m_dampedOutputs, 0.0f);
    m_inputLowpass[0] = m_inputLowpass[1] = m_shelfState[0] = m_shelfState[1] = 0;
    // Without this, the next block would ramp from settings that belong to the erased sound.
    m_previousSettings = m_settings;
    m_changed = false;
}

// The filter is y = (1 - pole) * x + pole * y. Setting its squared gain at the reference to gain *
// gain gives a quadratic equation whose roots have the product 1, and the smaller one is stable. A
// gain of 0.5 at a quarter of the rate gives a pole of about 0.45.
f32 LowpassPole(f32 gain, f32 referenceHz, f32 rate) {
    // A lowpass cannot amplify, and a gain of 1 would divide by zero below.
    if (gain >= 1) return 0;
    // Solves the quadratic equation for the pole.
    const f32 cosine = std::cos(2 * PI * referenceHz / rate), square = gain * gain;
    const f32 linearTerm = 2 * (1 - cosine * square), squareTerm = square - 1;
    return std::clamp(
        (std::sqrt(std::max(linearTerm * linearTerm - 4 * squareTerm * squareTerm, 0.0f)) - linearTerm) /
            (2 * squareTerm),
        0.0f, 0.99f);
}

// Changes the level below the reference and leaves high frequencies alone. The gain at 0 Hz is the
// square of cutoff / poleCutoff, hence the 40: at -20 dB the ratio is 0.316 and the gain 0.1.
void RoomReverb::SetShelf(f32 decibels, f32 referenceHz) {
    m_hasShelf = decibels != 0;
    const f32 cutoff = std::tan(PI * referenceHz / m_rate),
              poleCutoff = cutoff / std::pow(10.0f, decibels / 40);
    const f32 inverseQ = std::numbers::sqrt2_v<f32>,
              scale = 1 / (poleCutoff * poleCutoff + inverseQ * poleCutoff + 1);
    // The coefficients of a biquad filter: three for its inputs, two for its previous outputs.
    m_shelf[0] = scale * (cutoff * cutoff + inverseQ * cutoff + 1);
    m_shelf[1] = 2 * scale * (cutoff * cutoff - 1);
    m_shelf[2] = scale * (cutoff * cutoff - inverseQ * cutoff + 1);
    // The feedback coefficients are stored negated, so that ApplyShelf can add them.
    m_shelf[3] = -2 * scale * (poleCutoff * poleCutoff - 1);
    m_shelf[4] = -scale * (poleCutoff * poleCutoff - inverseQ * poleCutoff + 1);
}

// Longer lines lose more per pass, so that all of them decay at the same rate.
void RoomReverb::SetTailLines(const f32 values[ROOM_VALUE_COUNT], Settings * settings) const {
    // Shortens the lines: a factor of 1 at 100 %, about 0.21 at 50 % and 0.1 at 0 %.
    const f32 density = std::pow(values[ROOM_DENSITY] * 0.01f, 3.0f) * 0.9f + 0.1f;
    const f32 decaySeconds = values[ROOM_DECAY_TIME];
    f32 power = 0;
    for (u32 i = 0; i < LINES; ++i) {
        const f32 seconds = FIRST_LINE_SECONDS * density * std::pow(LINE_RATIO, static_cast<f32>(i));
        // The tail falls by 60 dB in the decay time. A line of 0.061 s at 1 s loses 3.66 dB per
        // pass, a feedback of about 0.66.
        const f32 lossDb = -60 / decaySeconds * seconds;
        // What high frequencies lose beyond that. For a ratio above 1 this is a gain, for which
        // LowpassPole returns 0, so nothing is damped.
        const f32 extraHfLossDb = -60 / (decaySeconds * values[ROOM_DECAY_HF_RATIO]) * seconds - lossDb;
        // At least 1, because ProcessBlock subtracts 1 from this unsigned value.
        settings->lengths[i] = std::max(static_cast<u32>(m_rate * seconds + 0.5f), 1u);
        settings->feedback[i] = DecibelsToGain(lossDb);
        settings->damping[i] = 1 - GetPole(DecibelsToGain(extraHfLossDb), values[ROOM_HF_REFERENCE]);
        // The average of the squared feedbacks, which is the share of power that stays in the
        // loop.
        power += settings->feedback[i] * settings->feedback[i] / LINES;
    }
    // The echoes of a long tail add up: compensates for that.
    settings->tailGain = LINE_GAIN * DecibelsToGain((values[ROOM_LEVEL] + values[ROOM_REVERB]) * 0.01f) *
                         (power < 1 ? std::sqrt(1 - power) : 1);
}

void RoomReverb::SetParameters(const f32 values[ROOM_VALUE_COUNT]) {
    Settings & settings = m_settings;
    // The lowest level means silence, not the -100 dB that the formula would give.
    settings.dryGain = values[ROOM_DRY] <= -10000 ? 0 : DecibelsToGain(values[ROOM_DRY] * 0.01f);
    // Half the decibels, because two lowpasses follow each other.
    settings.inputWeight = 1 - GetPole(DecibelsToGain(values[ROOM_HF] * 0.005f), values[ROOM_HF_REFERENCE]);
    settings.reflectionsGain =
        LINE_GAIN * DecibelsToGain((values[ROOM_LEVEL] + values[ROOM_REFLECTIONS]) * 0.01f);
    // The maximum keeps the subtraction from wrapping when the delay is 0.
    settings.reflectionsTap = std::max(static_cast<u32>(values[ROOM_REFLECTIONS_DELAY] * m_rate), 1u) - 1;
    // The reverb delay counts from the first reflection, not from the direct sound.
    const f32 tailStart = values[ROOM_REFLECTIONS_DELAY] + values[ROOM_REVERB_DELAY];
    for (u32 i = 0; i < LINES; ++i) {
        const f32 tapDelay =
            i ? FIRST_TAIL_TAP_SECONDS * std::pow(TAIL_TAP_RATIO, static_cast<f32>(i - 1)) : 0;
        settings.tailTaps[i] = std::max(static_cast<u32>((tailStart + tapDelay) * m_rate), 1u) - 1;
    }
    // 0 to 100 % become 0 to 45 degrees. Rotate makes three passes that each amplify by 1 /
    // cos(angle), which the cube of the cosine undoes. At 100 % the rotation is 1 and the
    // normalization about 0.354.
    const f32 angle = values[ROOM_DIFFUSION] * 0.01f * PI / 4;
    settings.rotation = std::tan(angle);
    settings.normalization = std::pow(std::cos(angle), 3.0f);
    SetTailLines(values, &settings);
    SetShelf(values[ROOM_LF] * 0.01f, values[ROOM_LF_REFERENCE]);
    m_changed = true;
}

inline f32 RoomReverb::ApplyShelf(f32 input) {
    const f32 shelved = m_shelf[0] * input + m_shelfState[0];
    // Must read the second state before the next line replaces it.
    m_shelfState[0] = m_shelf[1] * input + m_shelf[3] * shelved + m_shelfState[1];
    m_shelfState[1] = m_shelf[2] * input + m_shelf[4] * shelved;
    return shelved;
}

// Two all-passes in series smear a reflection in time without changing the balance of frequencies.
// A single 1 leaves the first as -0.63 at once, followed by weaker echoes 5.9 ms apart.
inline f32 RoomReverb::Diffuse(f32 reflection) {
    for (u32 i = 0; i < 2; ++i) {
        // One less than the length, because this frame's Push is still to come.
        const f32 old = m_diffusers[i].Get(m_diffuserLengths[i] - 1),
                  diffused = old - DIFFUSER_GAIN * reflection;
        m_diffusers[i].Push(reflection + DIFFUSER_GAIN * diffused);
        reflection = diffused;
    }
    return reflection;
}

// Distributes the output of each tail line among all of them.
inline void RoomReverb::Rotate(f32 (&outputs)[LINES], f32 rotation) {
    // Pairs lines whose numbers differ in one bit: distances 1, 2 and 4. After three passes each
    // output holds a part of all eight. LINES must therefore be a power of two.
    for (u32 distance = 1; distance < LINES; distance *= 2) {
        f32 rotated[LINES];
        for (u32 i = 0; i < LINES; ++i)
            rotated[i] = outputs[i] + (i & distance ? -rotation : rotation) * outputs[i ^ distance];
        std::copy_n(rotated, LINES, outputs);
    }
}

template <bool IS_RAMPING>
void RoomReverb::ProcessBlock(const f32 * in, f32 * out, u32 frames, u32 channels) {
    const Settings & next = m_settings;
    const Settings & previous = m_previousSettings;
    const u32 linesPerChannel = LINES / channels;  // tail lines whose output each channel gets
    const f32 step = 1 / static_cast<f32>(frames);
    for (u32 frame = 0; frame < frames; ++frame, in += channels, out += channels) {
        // Starts at 0 and ends one step before 1. The next block then uses the new settings in
        // full.
        const f32 fraction = static_cast<f32>(frame) * step;
        const auto ramp = [&](f32 from, f32 to) { return IS_RAMPING ? from + (to - from) * fraction : to; };
        // Fades between two fixed positions. Sliding the position instead would bend the pitch.
        const auto tap = [&](const DelayLine & line, u32 from, u32 to) {
            return IS_RAMPING && from != to ? ramp(line.Get(from), line.Get(to)) : line.Get(to);
        };
        // The changing sign keeps the offset from adding up to a constant level.
        const f32 offset = frame & 1 ? -DENORMAL_OFFSET : DENORMAL_OFFSET;
        f32 input = offset;
        for (u32 i = 0; i < channels; ++i) input += in[i];
        const f32 inputWeight = ramp(previous.inputWeight, next.inputWeight);
        m_inputLowpass[0] += inputWeight * (input - m_inputLowpass[0]);
        m_inputLowpass[1] += inputWeight * (m_inputLowpass[0] - m_inputLowpass[1]);
        m_inputLine.Push(m_hasShelf ? ApplyShelf(m_inputLowpass[1]) : m_inputLowpass[1]);

        f32 early[LINES];
        early[0] = Diffuse(ramp(previous.reflectionsGain, next.reflectionsGain) *
                           tap(m_inputLine, previous.reflectionsTap, next.reflectionsTap));
        m_early.Push(early[0]);
        for (u32 i = 0; i < TAPS; ++i) early[i + 1] = m_early.Get(m_earlyTaps[i]);

        const f32 tail = ramp(previous.tailGain, next.tailGain),
                  normalization = ramp(previous.normalization, next.normalization);
        f32 outputs[LINES];
        for (u32 i = 0; i < LINES; ++i) {
            // The new value is pushed after this read, so a full pass takes exactly lengths[i]
            // frames.
            const f32 feedback = tap(m_tailLines[i], previous.lengths[i] - 1, next.lengths[i] - 1) *
                                 ramp(previous.feedback[i], next.feedback[i]);
            const f32 value =
                normalization * (tap(m_inputLine, previous.tailTaps[i], next.tailTaps[i]) * tail + feedback);
            m_dampedOutputs[i] += ramp(previous.damping[i], next.damping[i]) * (value - m_dampedOutputs[i]);
            outputs[i] = m_dampedOutputs[i];
        }
        Rotate(outputs, ramp(previous.rotation, next.rotation));
        // Shifted by one line, so the signal visits all lines even when the rotation is 0. Comes
        // after the loop above so that all lines are read before any is written.
        for (u32 i = 0; i < LINES; ++i) m_tailLines[i].Push(outputs[(i + 1) % LINES]);

        const f32 dry = ramp(previous.dryGain, next.dryGain);
        for (u32 channel = 0; channel < channels; ++channel) {
            f32 sum = dry * (in[channel] + offset);
            for (u32 i = 0, line = channel; i < linesPerChannel; ++i, line += channels)
                sum += early[line] + m_tailLines[line].Get(m_outputTaps[line]);
            out[channel] = sum;
        }
    }
}

void RoomReverb::Process(const f32 * in, f32 * out, u32 frames, u32 channels) {
    // Zero frames or channels would cause a division by zero. Changed settings stay pending for
    // the next block.
    if (!frames || !channels) return;
    if (m_changed)
        ProcessBlock<true>(in, out, frames, channels);
    else
        ProcessBlock<false>(in, out, frames, channels);
    // Several calls of SetParameters between two blocks thus give a single ramp, to the last
    // settings.
    m_previousSettings = m_settings;
    m_changed = false;
}

}  // namespace qmix
