#include "sandbox/builder/sound/wave.h"
#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

static constexpr f32 TURN = 2 * std::numbers::pi_v<f32>;

// The same numbers on every machine.
struct Hiss {
    u32 state;
    f32 Next() {  // -1 to 1
        state = state * 1664525 + 1013904223;
        return static_cast<f32>(static_cast<i32>(state)) / 2147483648.0f;
    }
};

// --- Sources ------------------------------------------------------------------------------------------

// One turn of the tone, to be read at any pace.
static std::vector<f32> MakeTable(const std::vector<f32> & partials, f32 hertz) {
    constexpr usize SIZE = 2048;
    std::vector<f32> table(SIZE + 1);
    f32 sum = 0;
    for (usize k = 0; k < partials.size(); ++k) {
        const f32 multiple = static_cast<f32>(k + 1);
        if (multiple * hertz > WAVE_RATE * 0.4f) break;
        sum += partials[k];
        for (usize i = 0; i <= SIZE; ++i)
            table[i] += partials[k] * std::sin(TURN * multiple * static_cast<f32>(i) / SIZE);
    }
    for (f32 & each : table) each /= std::max(sum, 0.001f);
    return table;
}

Wave WaveSustained(const WaveTone & tone, f32 hertz, f32 seconds) {
    constexpr f32 VIBRATO_HERTZ = 4.8f, VIBRATO_AFTER = 0.35f;
    const std::vector<f32> table = MakeTable(tone.partials, hertz);
    const u32 players = tone.spread > 0 ? 3 : 1;
    Wave wave(WaveSamples(seconds + tone.release));
    for (u32 player = 0; player < players; ++player) {
        const f32 detune = 1 + tone.spread * (static_cast<f32>(player) - static_cast<f32>(players / 2));
        f32 phase = 0.31f * static_cast<f32>(player);
        for (usize i = 0; i < wave.size(); ++i) {
            const f32 time = static_cast<f32>(i) / WAVE_RATE;
            const f32 depth = tone.vibrato * std::clamp((time - VIBRATO_AFTER) * 2, 0.0f, 1.0f);
            const f32 bend = depth > 0 ? 1 + depth * std::sin(TURN * VIBRATO_HERTZ * time) : 1;
            phase += hertz * detune * bend / WAVE_RATE;
            phase -= std::floor(phase);
            const f32 at = phase * static_cast<f32>(table.size() - 1);
            const usize index = std::min(static_cast<usize>(at), table.size() - 2);
            const f32 share = at - static_cast<f32>(index);
            wave[i] += (table[index] + (table[index + 1] - table[index]) * share) / static_cast<f32>(players);
        }
    }
    if (tone.breath > 0) {
        Wave breath = WaveNoise(seconds + tone.release, 7);
        WaveBandPass(&breath, hertz * 2, 0.8f);
        WaveAdd(&wave, breath, 0, tone.breath);
    }
    WaveFade(&wave, tone.attack, tone.release);
    return wave;
}

// A burst of noise runs round a string, and loses its highest tones on the way.
Wave WavePluck(f32 hertz, f32 seconds, f32 brightness, u32 seed) {
    Wave wave(WaveSamples(seconds));
    const f32 period = WAVE_RATE / hertz - 0.5f;
    const usize length = static_cast<usize>(period - 0.3f);  // the rest lies between 0.3 and 1.3 samples
    const f32 rest = period - static_cast<f32>(length), tune = (1 - rest) / (1 + rest);
    std::vector<f32> string(length);
    Hiss hiss = {seed * 2654435761u};
    f32 smooth = 0, mean = 0;
    for (f32 & each : string) mean += each = smooth += (hiss.Next() - smooth) * (0.15f + 0.75f * brightness);
    for (f32 & each : string) each -= mean / static_cast<f32>(length);
    const f32 keep = std::pow(0.001f, 1 / (hertz * (0.8f + 2.2f * std::sqrt(220 / hertz))));
    f32 previous = 0, formerIn = 0, formerOut = 0;
    for (usize i = 0, at = 0; i < wave.size(); ++i, at = at + 1 == length ? 0 : at + 1) {
        const f32 now = wave[i] = string[at];
        const f32 in = keep * (now + previous) / 2;
        previous = now;
        formerOut = string[at] = tune * in + formerIn - tune * formerOut;
        formerIn = in;
    }
    WaveNormalize(&wave, 1);
    WaveFade(&wave, 0.002f, std::min(0.3f, seconds / 2));
    return wave;
}

Wave WaveStruck(const std::vector<f32> & hertz, f32 seconds) {
    Wave wave(WaveSamples(seconds));
    for (usize k = 0; k < hertz.size(); ++k) {
        const f32 life = seconds / (1 + 0.7f * static_cast<f32>(k)),
                  loudness = 1 / (1 + 0.8f * static_cast<f32>(k));
        for (usize i = 0; i < wave.size(); ++i) {
            const f32 time = static_cast<f32>(i) / WAVE_RATE;
            wave[i] += loudness * std::exp(-6.9f * time / life) * std::sin(TURN * hertz[k] * time);
        }
    }
    WaveNormalize(&wave, 1);
    WaveFade(&wave, 0.001f, seconds / 4);
    return wave;
}
Wave WaveBell(f32 hertz, f32 seconds) {
    return WaveStruck({hertz, hertz * 2.004f, hertz * 3.01f, hertz * 4.17f, hertz * 5.43f}, seconds);
}

Wave WaveGlide(f32 fromHertz, f32 toHertz, f32 seconds) {
    Wave wave(WaveSamples(seconds));
    f32 phase = 0;
    for (usize i = 0; i < wave.size(); ++i) {
        const f32 share = static_cast<f32>(i) / static_cast<f32>(wave.size());
        wave[i] = std::sin(TURN * phase) * std::exp(-5 * share);
        phase += fromHertz * std::pow(toHertz / fromHertz, std::sqrt(share)) / WAVE_RATE;
        phase -= std::floor(phase);
    }
    WaveFade(&wave, 0.002f, seconds / 4);
    return wave;
}

Wave WaveNoise(f32 seconds, u32 seed) {
    Wave wave(WaveSamples(seconds));
    Hiss hiss = {seed * 2654435761u + 1};
    for (f32 & each : wave) each = hiss.Next();
    return wave;
}

// A throat: pulses of the voice in three hollows.
Wave WaveVoice(f32 fromHertz, f32 toHertz, f32 seconds, const f32 (&formants)[3], f32 breath, u32 seed) {
    constexpr f32 LOUDNESS[3] = {1, 0.5f, 0.2f}, WIDTH[3] = {0.16f, 0.12f, 0.1f};
    Wave throat(WaveSamples(seconds)), wave(throat.size());
    Hiss hiss = {seed * 40503u + 3};
    f32 phase = 0, pitch = 1;
    for (usize i = 0; i < throat.size(); ++i) {
        const f32 share = static_cast<f32>(i) / static_cast<f32>(throat.size());
        pitch += (1 + 0.03f * hiss.Next() - pitch) * 0.01f;  // nobody is quite steady
        phase += (fromHertz + (toHertz - fromHertz) * share) * pitch / WAVE_RATE;
        phase -= std::floor(phase);
        const f32 pulse = phase < 0.6f ? std::sin(phase / 0.6f * TURN / 2) : 0;
        throat[i] = pulse * pulse - 0.3f + breath * hiss.Next();
    }
    for (u32 k = 0; k < 3; ++k) {
        Wave hollow = throat;
        WaveBandPass(&hollow, formants[k], WIDTH[k]);
        WaveNormalize(&hollow, LOUDNESS[k]);
        WaveAdd(&wave, hollow);
    }
    WaveFade(&wave, seconds * 0.12f, seconds * 0.5f);
    WaveNormalize(&wave, 1);
    return wave;
}

// --- What is done to a wave ---------------------------------------------------------------------------

struct Biquad {  // normalised
    f32 b0, b1, b2, a1, a2;

    void Run(Wave * wave) const {
        f32 x1 = 0, x2 = 0, y1 = 0, y2 = 0;
        for (f32 & each : *wave) {
            const f32 y = b0 * each + b1 * x1 + b2 * x2 - a1 * y1 - a2 * y2;
            x2 = std::exchange(x1, each);
            y2 = std::exchange(y1, y);
            each = y;
        }
    }
};
struct Angle {
    f32 sine, cosine;
    explicit Angle(f32 hertz) {
        const f32 angle = TURN * std::min(hertz, WAVE_RATE * 0.45f) / WAVE_RATE;
        sine = std::sin(angle);
        cosine = std::cos(angle);
    }
};

void WaveLowPass(Wave * wave, f32 hertz) {
    const Angle w(hertz);
    const f32 alpha = w.sine * 0.7071f, a0 = 1 + alpha, b = (1 - w.cosine) / a0;
    Biquad{b / 2, b, b / 2, -2 * w.cosine / a0, (1 - alpha) / a0}.Run(wave);
}
void WaveBandPass(Wave * wave, f32 hertz, f32 width) {
    const Angle w(hertz);
    const f32 alpha = w.sine * width / 2, a0 = 1 + alpha;
    Biquad{alpha / a0, 0, -alpha / a0, -2 * w.cosine / a0, (1 - alpha) / a0}.Run(wave);
}

void WaveFade(Wave * wave, f32 in, f32 out) {
    const usize first = std::min(WaveSamples(in), wave->size()),
                last = std::min(WaveSamples(out), wave->size());
    const auto soft = [](usize i, usize count) {
        const f32 share = (static_cast<f32>(i) + 0.5f) / static_cast<f32>(count);
        return share * share * (3 - 2 * share);
    };
    for (usize i = 0; i < first; ++i) (*wave)[i] *= soft(i, first);
    for (usize i = 0; i < last; ++i) (*wave)[wave->size() - 1 - i] *= soft(i, last);
}

void WaveDecay(Wave * wave, f32 seconds) {
    const f32 step = std::pow(0.001f, 1 / (seconds * WAVE_RATE));
    f32 loudness = 1;
    for (f32 & each : *wave) each *= loudness, loudness *= step;
}

static f32 Loudest(const Wave & wave) {
    f32 loudest = 0;
    for (const f32 each : wave) loudest = std::max(loudest, std::abs(each));
    return loudest;
}
void WaveNormalize(Wave * wave, f32 loudness) {
    const f32 factor = loudness / std::max(Loudest(*wave), 1e-6f);
    for (f32 & each : *wave) each *= factor;
}

void WaveAdd(Wave * to, const Wave & wave, f32 seconds, f32 loudness) {
    const usize start = WaveSamples(seconds);
    if (to->size() < start + wave.size()) to->resize(start + wave.size());
    for (usize i = 0; i < wave.size(); ++i) (*to)[start + i] += loudness * wave[i];
}

void WaveLoop(Wave * wave, f32 overlap) {
    const usize count = WaveSamples(overlap), end = wave->size() - count;
    for (usize i = 0; i < count; ++i) {
        const f32 share = static_cast<f32>(i) / static_cast<f32>(count);
        (*wave)[i] = (*wave)[i] * std::sqrt(share) + (*wave)[end + i] * std::sqrt(1 - share);
    }
    wave->resize(end);
}

// --- Mixes --------------------------------------------------------------------------------------------

void Mix::Add(const Wave & wave, f32 seconds, f32 loudness, f32 pan) {
    const f32 angle = (pan + 1) * TURN / 8, toLeft = loudness * std::cos(angle) * std::numbers::sqrt2_v<f32>,
              toRight = loudness * std::sin(angle) * std::numbers::sqrt2_v<f32>;
    const usize start = WaveSamples(seconds);
    for (usize i = 0; i < wave.size() && start + i < left.size(); ++i) {
        left[start + i] += toLeft * wave[i];
        right[start + i] += toRight * wave[i];
    }
}

// Four ways of different length, which run into each other; the highs get lost on them.
void Mix::AddReverb(f32 loudness, f32 seconds) {
    constexpr u32 LENGTHS[4] = {1687, 2053, 2389, 2851};
    constexpr f32 DULL = 0.35f;
    std::vector<f32> ways[4];
    f32 keep[4], smooth[4] = {};
    usize at[4] = {};
    for (u32 k = 0; k < 4; ++k) {
        ways[k].resize(LENGTHS[k]);
        keep[k] = std::pow(0.001f, static_cast<f32>(LENGTHS[k]) / (seconds * WAVE_RATE)) / 2;
    }
    for (usize i = 0; i < left.size(); ++i) {
        f32 out[4];
        for (u32 k = 0; k < 4; ++k) out[k] = smooth[k] += (ways[k][at[k]] - smooth[k]) * (1 - DULL);
        const f32 sums[4] = {out[0] + out[1] + out[2] + out[3], out[0] - out[1] + out[2] - out[3],
                             out[0] + out[1] - out[2] - out[3], out[0] - out[1] - out[2] + out[3]};
        for (u32 k = 0; k < 4; ++k) {
            ways[k][at[k]] = (k & 1 ? right[i] : left[i]) + keep[k] * sums[k];
            if (++at[k] == LENGTHS[k]) at[k] = 0;
        }
        left[i] += loudness * (out[0] + out[2]);
        right[i] += loudness * (out[1] + out[3]);
    }
}

void Mix::Scale(f32 loudness) {
    const f32 factor = loudness / std::max({Loudest(left), Loudest(right), 1e-6f});
    for (f32 & each : left) each *= factor;
    for (f32 & each : right) each *= factor;
}
