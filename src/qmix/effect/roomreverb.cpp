#include "qmix/effect/roomreverb.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

namespace qmix {

constexpr f32 PI = std::numbers::pi_v<f32>;
constexpr f32 REFLECTIONS_MOST = 0.4f;                      // seconds until the tail begins
constexpr f32 LATE_STEP = 0.0187f, LATE_RATIO = 1.29f;      // where the lines tap the room
constexpr f32 EARLY_STEP = 0.005f, EARLY_RATIO = 1.59f;     // the first echoes
constexpr f32 LINE_STEP = 0.061f, LINE_RATIO = 1.32f;       // the lines of the tail
constexpr f32 OUTPUT_STEP = 0.0015f, OUTPUT_RATIO = 1.47f;  // where they are heard
constexpr f32 DIFFUSER_SECONDS[] = {0.0059f, 0.0077f}, DIFFUSER_GAIN = 0.63f;
constexpr f32 LINE_SHARE = 0.35355339f;  // of eight lines, by power
constexpr f32 FLOOR = 1e-15f;            // keeps numbers from becoming slow ones

static f32 FromDecibels(f32 decibels) { return std::pow(10.0f, decibels * 0.05f); }

void ToRoomValues(const ReverbProperties & p, f32 values[ROOM_VALUE_COUNT]) {
    const f32 made[] = {static_cast<f32>(p.room),
                        static_cast<f32>(p.roomHf),
                        p.roomRolloffFactor,
                        p.decayTime,
                        p.decayHfRatio,
                        static_cast<f32>(p.reflections),
                        p.reflectionsDelay,
                        static_cast<f32>(p.reverb),
                        p.reverbDelay,
                        p.diffusion,
                        p.density,
                        p.hfReference,
                        static_cast<f32>(p.roomLf),
                        p.lfReference};
    static_assert(std::size(made) == ROOM_VALUE_COUNT - 1);
    std::copy_n(made, std::size(made), values + 1);
}

void RoomReverb::Line::Create(u32 frames) {
    const u32 size = std::bit_ceil(frames + 2);
    data.assign(size, 0);
    mask = size - 1;
}

RoomReverb::RoomReverb(u32 rate) : m_rate(static_cast<f32>(rate)) {
    const auto toFrames = [&](f32 seconds) { return static_cast<u32>(seconds * m_rate); };
    m_main.Create(toFrames(REFLECTIONS_MOST + LATE_STEP * std::pow(LATE_RATIO, 6.0f)) + 1);
    for (u32 i = 0; i < 2; ++i) {
        m_diffuserLengths[i] = toFrames(DIFFUSER_SECONDS[i]);
        m_diffusers[i].Create(m_diffuserLengths[i]);
    }
    for (u32 i = 0; i < TAPS; ++i)
        m_earlyTaps[i] = toFrames(EARLY_STEP * std::pow(EARLY_RATIO, static_cast<f32>(i)));
    m_early.Create(m_earlyTaps[TAPS - 1]);
    for (u32 i = 0; i < LINES; ++i) {
        const f32 power = static_cast<f32>(i);
        m_lines[i].Create(toFrames(LINE_STEP * std::pow(LINE_RATIO, power)) + 1);
        m_outputTaps[i] = std::max(toFrames(OUTPUT_STEP * std::pow(OUTPUT_RATIO, power) + 0.5f / m_rate), 1u);
    }
}

void RoomReverb::Clear() {
    for (Line * const line : {&m_main, &m_diffusers[0], &m_diffusers[1], &m_early})
        std::ranges::fill(line->data, 0.0f);
    for (Line & line : m_lines) std::ranges::fill(line.data, 0.0f);
    std::ranges::fill(m_damped, 0.0f);
    m_inputs[0] = m_inputs[1] = m_shelfMemory[0] = m_shelfMemory[1] = 0;
    m_previous = m_settings;
    m_changed = false;
}

f32 LowpassPole(f32 gain, f32 hertz, f32 rate) {
    if (gain >= 1) return 0;
    const f32 cosine = std::cos(2 * PI * hertz / rate), square = gain * gain;
    const f32 b = 2 * (1 - cosine * square), h = square - 1;
    return std::clamp((std::sqrt(std::max(b * b - 4 * h * h, 0.0f)) - b) / (2 * h), 0.0f, 0.99f);
}

void RoomReverb::SetShelf(f32 decibels, f32 hertz) {
    m_hasShelf = decibels != 0;
    const f32 k = std::tan(PI * hertz / m_rate), e = k / std::pow(10.0f, decibels / 40);
    const f32 root = std::numbers::sqrt2_v<f32>, g = 1 / (e * e + root * e + 1);
    m_shelf[0] = g * (k * k + root * k + 1);
    m_shelf[1] = 2 * g * (k * k - 1);
    m_shelf[2] = g * (k * k - root * k + 1);
    m_shelf[3] = -2 * g * (e * e - 1);
    m_shelf[4] = -g * (e * e - root * e + 1);
}

// Longer lines must lose less on each way round, so that all die away together.
void RoomReverb::SetLines(const f32 values[ROOM_VALUE_COUNT], Settings * to) const {
    const f32 density = std::pow(values[ROOM_DENSITY] * 0.01f, 3.0f) * 0.9f + 0.1f;
    const f32 decay = values[ROOM_DECAY_TIME];
    f32 power = 0;
    for (u32 i = 0; i < LINES; ++i) {
        const f32 seconds = LINE_STEP * density * std::pow(LINE_RATIO, static_cast<f32>(i));
        const f32 loss = -60 / decay * seconds;
        const f32 high = -60 / (decay * values[ROOM_DECAY_HF_RATIO]) * seconds - loss;
        to->lengths[i] = std::max(static_cast<u32>(m_rate * seconds + 0.5f), 1u);
        to->feedback[i] = FromDecibels(loss);
        to->damping[i] = 1 - GetPole(FromDecibels(high), values[ROOM_HF_REFERENCE]);
        power += to->feedback[i] * to->feedback[i] / LINES;
    }
    // A long tail adds up: it is as loud as asked for all together.
    to->late = LINE_SHARE * FromDecibels((values[ROOM_LEVEL] + values[ROOM_REVERB]) * 0.01f) *
               (power < 1 ? std::sqrt(1 - power) : 1);
}

void RoomReverb::Set(const f32 values[ROOM_VALUE_COUNT]) {
    Settings & s = m_settings;
    s.dry = values[ROOM_DRY] <= -10000 ? 0 : FromDecibels(values[ROOM_DRY] * 0.01f);
    s.input = 1 - GetPole(FromDecibels(values[ROOM_HF] * 0.005f), values[ROOM_HF_REFERENCE]);
    s.reflections = LINE_SHARE * FromDecibels((values[ROOM_LEVEL] + values[ROOM_REFLECTIONS]) * 0.01f);
    s.reflectionsTap = std::max(static_cast<u32>(values[ROOM_REFLECTIONS_DELAY] * m_rate), 1u) - 1;
    const f32 start = values[ROOM_REFLECTIONS_DELAY] + values[ROOM_REVERB_DELAY];
    for (u32 i = 0; i < LINES; ++i) {
        const f32 behind = i ? LATE_STEP * std::pow(LATE_RATIO, static_cast<f32>(i - 1)) : 0;
        s.lateTaps[i] = std::max(static_cast<u32>((start + behind) * m_rate), 1u) - 1;
    }
    const f32 turn = values[ROOM_DIFFUSION] * 0.01f * PI / 4;
    s.rotation = std::tan(turn);
    s.normal = std::pow(std::cos(turn), 3.0f);
    SetLines(values, &s);
    SetShelf(values[ROOM_LF] * 0.01f, values[ROOM_LF_REFERENCE]);
    m_changed = true;
}

template <bool SLIDES>
void RoomReverb::Run(const f32 * in, f32 * out, u32 frames, u32 channels) {
    const Settings & s = m_settings;
    const Settings & b = m_previous;
    const u32 parts = LINES / channels;  // of the echoes in each channel
    const f32 step = 1 / static_cast<f32>(frames);
    for (u32 frame = 0; frame < frames; ++frame, in += channels, out += channels) {
        const f32 along = static_cast<f32>(frame) * step;
        const auto slide = [&](f32 from, f32 to) { return SLIDES ? from + (to - from) * along : to; };
        const auto tap = [&](const Line & line, u32 from, u32 to) {
            return SLIDES && from != to ? slide(line.Get(from), line.Get(to)) : line.Get(to);
        };
        const f32 floor = frame & 1 ? -FLOOR : FLOOR;
        f32 input = floor;
        for (u32 i = 0; i < channels; ++i) input += in[i];
        const f32 share = slide(b.input, s.input);
        m_inputs[0] += share * (input - m_inputs[0]);
        m_inputs[1] += share * (m_inputs[0] - m_inputs[1]);
        input = m_inputs[1];
        if (m_hasShelf) {
            const f32 shelved = m_shelf[0] * input + m_shelfMemory[0];
            m_shelfMemory[0] = m_shelf[1] * input + m_shelf[3] * shelved + m_shelfMemory[1];
            m_shelfMemory[1] = m_shelf[2] * input + m_shelf[4] * shelved;
            input = shelved;
        }
        m_main.Push(input);

        f32 early[LINES];
        f32 echo = slide(b.reflections, s.reflections) * tap(m_main, b.reflectionsTap, s.reflectionsTap);
        for (u32 i = 0; i < 2; ++i) {
            const f32 old = m_diffusers[i].Get(m_diffuserLengths[i] - 1), into = old - DIFFUSER_GAIN * echo;
            m_diffusers[i].Push(echo + DIFFUSER_GAIN * into);
            echo = into;
        }
        m_early.Push(echo);
        early[0] = echo;
        for (u32 i = 0; i < TAPS; ++i) early[i + 1] = m_early.Get(m_earlyTaps[i]);

        const f32 late = slide(b.late, s.late), normal = slide(b.normal, s.normal);
        f32 z[LINES];
        for (u32 i = 0; i < LINES; ++i) {
            const f32 back =
                tap(m_lines[i], b.lengths[i] - 1, s.lengths[i] - 1) * slide(b.feedback[i], s.feedback[i]);
            const f32 value = normal * (tap(m_main, b.lateTaps[i], s.lateTaps[i]) * late + back);
            m_damped[i] += slide(b.damping[i], s.damping[i]) * (value - m_damped[i]);
            z[i] = m_damped[i];
        }
        const f32 a = slide(b.rotation, s.rotation);
        for (u32 distance = 1; distance < LINES; distance *= 2) {
            f32 turned[LINES];
            for (u32 i = 0; i < LINES; ++i) turned[i] = z[i] + (i & distance ? -a : a) * z[i ^ distance];
            std::copy_n(turned, LINES, z);
        }
        for (u32 i = 0; i < LINES; ++i) m_lines[i].Push(z[(i + 1) % LINES]);

        const f32 dry = slide(b.dry, s.dry);
        for (u32 channel = 0; channel < channels; ++channel) {
            f32 sum = dry * (in[channel] + floor);
            for (u32 i = 0, line = channel; i < parts; ++i, line += channels)
                sum += early[line] + m_lines[line].Get(m_outputTaps[line]);
            out[channel] = sum;
        }
    }
}

void RoomReverb::Process(const f32 * in, f32 * out, u32 frames, u32 channels) {
    if (!frames || !channels) return;
    if (m_changed)
        Run<true>(in, out, frames, channels);
    else
        Run<false>(in, out, frames, channels);
    m_previous = m_settings;
    m_changed = false;
}

}  // namespace qmix
