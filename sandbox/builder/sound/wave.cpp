#include "sandbox/builder/sound/wave.h"
#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

static constexpr f32 TWO_PI = 2 * std::numbers::pi_v<f32>;

// Deterministic white noise.
struct NoiseSource {
    u32 state;
    f32 Next() {  // -1 to 1
        state = state * 1664525 + 1013904223;
        return static_cast<f32>(static_cast<i32>(state)) / 2147483648.0f;
    }
};

// --- sources

// Returns one period of the tone, without harmonics that would alias.
static std::vector<f32> MakeWavetable(const std::vector<f32> & partials, f32 hertz) {
    constexpr usize SIZE = 2048;
    std::vector<f32> wavetable(SIZE + 1);
    f32 sum = 0;
    for (usize k = 0; k < partials.size(); ++k) {
        const f32 multiple = static_cast<f32>(k + 1);
        if (multiple * hertz > WAVE_RATE * 0.4f) break;
        sum += partials[k];
        for (usize i = 0; i <= SIZE; ++i)
            wavetable[i] += partials[k] * std::sin(TWO_PI * multiple * static_cast<f32>(i) / SIZE);
    }
    for (f32 & sample : wavetable) sample /= std::max(sum, 0.001f);
    return wavetable;
}

Wave WaveSustained(const WaveTone & tone, f32 hertz, f32 seconds) {
    constexpr f32 VIBRATO_HERTZ = 4.8f, VIBRATO_DELAY_SECONDS = 0.35f;
    const std::vector<f32> wavetable = MakeWavetable(tone.partials, hertz);
    const u32 voices = tone.unisonDetune > 0 ? 3 : 1;
    Wave wave(WaveSamples(seconds + tone.release));
    for (u32 voice = 0; voice < voices; ++voice) {
        const f32 detune = 1 + tone.unisonDetune * (static_cast<f32>(voice) - static_cast<f32>(voices / 2));
        f32 phase = 0.31f * static_cast<f32>(voice);
        for (usize i = 0; i < wave.size(); ++i) {
            const f32 elapsedSeconds = static_cast<f32>(i) / WAVE_RATE;
            const f32 depth =
                tone.vibrato * std::clamp((elapsedSeconds - VIBRATO_DELAY_SECONDS) * 2, 0.0f, 1.0f);
            const f32 bend = depth > 0 ? 1 + depth * std::sin(TWO_PI * VIBRATO_HERTZ * elapsedSeconds) : 1;
            phase += hertz * detune * bend / WAVE_RATE;
            phase -= std::floor(phase);
            const f32 tablePosition = phase * static_cast<f32>(wavetable.size() - 1);
            const usize index = std::min(static_cast<usize>(tablePosition), wavetable.size() - 2);
            const f32 fraction = tablePosition - static_cast<f32>(index);
            wave[i] += (wavetable[index] + (wavetable[index + 1] - wavetable[index]) * fraction) /
                       static_cast<f32>(voices);
        }
    }
    if (tone.breath > 0) {
        Wave breath = WaveNoise(seconds + tone.release, 7);
        WaveBandPass(&breath, hertz * 2, 0.8f);
        WaveAdd(&wave, breath, 0, tone.breath);
    }
    WaveFadeInOut(&wave, tone.attack, tone.release);
    return wave;
}

// Karplus-Strong synthesis: a burst of noise circulates in a delay line, and loses its high frequencies.
Wave WavePluck(f32 hertz, f32 seconds, f32 brightness, u32 seed) {
    Wave wave(WaveSamples(seconds));
    // Karplus-Strong synthesis: a filtered delay line of one period, filled with noise.
    const f32 period = WAVE_RATE / hertz - 0.5f;
    // the all-pass filter below adds the remaining 0.3 to 1.3 samples
    const usize length = static_cast<usize>(period - 0.3f);
    const f32 fractionalDelay = period - static_cast<f32>(length),
              allPass = (1 - fractionalDelay) / (1 + fractionalDelay);
    std::vector<f32> delayLine(length);
    NoiseSource noise = {seed * 2654435761u};
    f32 smoothed = 0, mean = 0;
    for (f32 & sample : delayLine)
        mean += sample = smoothed += (noise.Next() - smoothed) * (0.15f + 0.75f * brightness);
    for (f32 & sample : delayLine) sample -= mean / static_cast<f32>(length);
    const f32 decay = std::pow(0.001f, 1 / (hertz * (0.8f + 2.2f * std::sqrt(220 / hertz))));
    f32 previous = 0, previousIn = 0, previousOut = 0;
    for (usize i = 0, readIndex = 0; i < wave.size();
         ++i, readIndex = readIndex + 1 == length ? 0 : readIndex + 1) {
        const f32 current = wave[i] = delayLine[readIndex];
        const f32 input = decay * (current + previous) / 2;
        previous = current;
        previousOut = delayLine[readIndex] = allPass * input + previousIn - allPass * previousOut;
        previousIn = input;
    }
    WaveNormalize(&wave, 1);
    WaveFadeInOut(&wave, 0.002f, std::min(0.3f, seconds / 2));
    return wave;
}

Wave WaveImpact(const std::vector<f32> & hertz, f32 seconds) {
    Wave wave(WaveSamples(seconds));
    for (usize k = 0; k < hertz.size(); ++k) {
        const f32 decaySeconds = seconds / (1 + 0.7f * static_cast<f32>(k)),
                  volume = 1 / (1 + 0.8f * static_cast<f32>(k));
        for (usize i = 0; i < wave.size(); ++i) {
            const f32 elapsedSeconds = static_cast<f32>(i) / WAVE_RATE;
            wave[i] += volume * std::exp(-6.9f * elapsedSeconds / decaySeconds) *
                       std::sin(TWO_PI * hertz[k] * elapsedSeconds);
        }
    }
    WaveNormalize(&wave, 1);
    WaveFadeInOut(&wave, 0.001f, seconds / 4);
    return wave;
}
Wave WaveBell(f32 hertz, f32 seconds) {
    return WaveImpact({hertz, hertz * 2.004f, hertz * 3.01f, hertz * 4.17f, hertz * 5.43f}, seconds);
}

Wave WaveSweep(f32 fromHertz, f32 toHertz, f32 seconds) {
    Wave wave(WaveSamples(seconds));
    f32 phase = 0;
    for (usize i = 0; i < wave.size(); ++i) {
        const f32 fraction = static_cast<f32>(i) / static_cast<f32>(wave.size());
        wave[i] = std::sin(TWO_PI * phase) * std::exp(-5 * fraction);
        phase += fromHertz * std::pow(toHertz / fromHertz, std::sqrt(fraction)) / WAVE_RATE;
        phase -= std::floor(phase);
    }
    WaveFadeInOut(&wave, 0.002f, seconds / 4);
    return wave;
}

Wave WaveNoise(f32 seconds, u32 seed) {
    Wave wave(WaveSamples(seconds));
    NoiseSource noise = {seed * 2654435761u + 1};
    for (f32 & sample : wave) sample = noise.Next();
    return wave;
}

// Pulses of the vocal cords, filtered by three formants.
Wave WaveVoice(f32 fromHertz, f32 toHertz, f32 seconds, const f32 (&formants)[3], f32 breath, u32 seed) {
    constexpr f32 LOUDNESS[3] = {1, 0.5f, 0.2f}, RELATIVE_WIDTHS[3] = {0.16f, 0.12f, 0.1f};
    Wave source(WaveSamples(seconds)), wave(source.size());
    NoiseSource noise = {seed * 40503u + 3};
    f32 phase = 0, pitch = 1;
    for (usize i = 0; i < source.size(); ++i) {
        const f32 fraction = static_cast<f32>(i) / static_cast<f32>(source.size());
        pitch += (1 + 0.03f * noise.Next() - pitch) * 0.01f;  // slight random variation of the pitch
        phase += (fromHertz + (toHertz - fromHertz) * fraction) * pitch / WAVE_RATE;
        phase -= std::floor(phase);
        const f32 pulse = phase < 0.6f ? std::sin(phase / 0.6f * TWO_PI / 2) : 0;
        source[i] = pulse * pulse - 0.3f + breath * noise.Next();
    }
    for (u32 k = 0; k < 3; ++k) {
        Wave formant = source;
        WaveBandPass(&formant, formants[k], RELATIVE_WIDTHS[k]);
        WaveNormalize(&formant, LOUDNESS[k]);
        WaveAdd(&wave, formant);
    }
    WaveFadeInOut(&wave, seconds * 0.12f, seconds * 0.5f);
    WaveNormalize(&wave, 1);
    return wave;
}

// --- effects

struct Biquad {  // normalised coefficients
    f32 b0, b1, b2, a1, a2;

    void Filter(Wave * wave) const {
        f32 x1 = 0, x2 = 0, y1 = 0, y2 = 0;
        for (f32 & sample : *wave) {
            const f32 y = b0 * sample + b1 * x1 + b2 * x2 - a1 * y1 - a2 * y2;
            x2 = std::exchange(x1, sample);
            y2 = std::exchange(y1, y);
            sample = y;
        }
    }
};
struct FilterAngle {
    f32 sine, cosine;
    explicit FilterAngle(f32 hertz) {
        const f32 angle = TWO_PI * std::min(hertz, WAVE_RATE * 0.45f) / WAVE_RATE;
        sine = std::sin(angle);
        cosine = std::cos(angle);
    }
};

void WaveLowPass(Wave * wave, f32 cutoffHertz) {
    const FilterAngle angle(cutoffHertz);
    // Without resonance: Q = 0.7071. Filter coefficients: b0, b1, b2, a1, a2.
    const f32 alpha = angle.sine * 0.7071f, a0 = 1 + alpha, b = (1 - angle.cosine) / a0;
    Biquad{b / 2, b, b / 2, -2 * angle.cosine / a0, (1 - alpha) / a0}.Filter(wave);
}
void WaveBandPass(Wave * wave, f32 centreHertz, f32 relativeWidth) {
    const FilterAngle angle(centreHertz);
    const f32 alpha = angle.sine * relativeWidth / 2, a0 = 1 + alpha;  // then b0, b1, b2, a1, a2
    Biquad{alpha / a0, 0, -alpha / a0, -2 * angle.cosine / a0, (1 - alpha) / a0}.Filter(wave);
}

void WaveFadeInOut(Wave * wave, f32 inSeconds, f32 outSeconds) {
    const usize fadeInSamples = std::min(WaveSamples(inSeconds), wave->size()),
                fadeOutSamples = std::min(WaveSamples(outSeconds), wave->size());
    const auto fadeVolume = [](usize i, usize count) {
        const f32 fraction = (static_cast<f32>(i) + 0.5f) / static_cast<f32>(count);
        return fraction * fraction * (3 - 2 * fraction);
    };
    for (usize i = 0; i < fadeInSamples; ++i) (*wave)[i] *= fadeVolume(i, fadeInSamples);
    for (usize i = 0; i < fadeOutSamples; ++i) (*wave)[wave->size() - 1 - i] *= fadeVolume(i, fadeOutSamples);
}

void WaveDecay(Wave * wave, f32 seconds) {
    const f32 decayPerSample = std::pow(0.001f, 1 / (seconds * WAVE_RATE));  // by 60 dB in total
    f32 volume = 1;
    for (f32 & sample : *wave) sample *= volume, volume *= decayPerSample;
}

static f32 PeakVolume(const Wave & wave) {
    f32 peak = 0;
    for (const f32 sample : wave) peak = std::max(peak, std::abs(sample));
    return peak;
}
void WaveNormalize(Wave * wave, f32 volume) {
    const f32 factor = volume / std::max(PeakVolume(*wave), 1e-6f);
    for (f32 & sample : *wave) sample *= factor;
}

void WaveAdd(Wave * target, const Wave & wave, f32 startSeconds, f32 volume) {
    const usize start = WaveSamples(startSeconds);
    if (target->size() < start + wave.size()) target->resize(start + wave.size());
    for (usize i = 0; i < wave.size(); ++i) (*target)[start + i] += volume * wave[i];
}

void WaveMakeLoop(Wave * wave, f32 overlapSeconds) {
    const usize overlapSamples = WaveSamples(overlapSeconds), end = wave->size() - overlapSamples;
    for (usize i = 0; i < overlapSamples; ++i) {
        const f32 fraction = static_cast<f32>(i) / static_cast<f32>(overlapSamples);
        (*wave)[i] = (*wave)[i] * std::sqrt(fraction) + (*wave)[end + i] * std::sqrt(1 - fraction);
    }
    wave->resize(end);
}

// --- mixes

void Mix::Add(const Wave & wave, f32 startSeconds, f32 volume, f32 pan) {
    const f32 angle = (pan + 1) * TWO_PI / 8,
              leftVolume = volume * std::cos(angle) * std::numbers::sqrt2_v<f32>,
              rightVolume = volume * std::sin(angle) * std::numbers::sqrt2_v<f32>;
    const usize start = WaveSamples(startSeconds);
    for (usize i = 0; i < wave.size() && start + i < left.size(); ++i) {
        left[start + i] += leftVolume * wave[i];
        right[start + i] += rightVolume * wave[i];
    }
}

// A feedback delay network of four lines with a low-pass filter each.
void Mix::AddReverb(f32 volume, f32 decaySeconds) {
    // Four delay lines feed each other through a Hadamard matrix.
    constexpr u32 DELAY_SAMPLES[4] = {1687, 2053, 2389, 2851};
    constexpr f32 DAMPING = 0.35f;
    std::vector<f32> delayLines[4];
    f32 decay[4], smoothed[4] = {};
    usize readIndices[4] = {};
    for (u32 k = 0; k < 4; ++k) {
        delayLines[k].resize(DELAY_SAMPLES[k]);
        decay[k] = std::pow(0.001f, static_cast<f32>(DELAY_SAMPLES[k]) / (decaySeconds * WAVE_RATE)) / 2;
    }
    for (usize i = 0; i < left.size(); ++i) {
        f32 out[4];
        for (u32 k = 0; k < 4; ++k)
            out[k] = smoothed[k] += (delayLines[k][readIndices[k]] - smoothed[k]) * (1 - DAMPING);
        const f32 sums[4] = {out[0] + out[1] + out[2] + out[3], out[0] - out[1] + out[2] - out[3],
                             out[0] + out[1] - out[2] - out[3], out[0] - out[1] - out[2] + out[3]};
        for (u32 k = 0; k < 4; ++k) {
            delayLines[k][readIndices[k]] = (k & 1 ? right[i] : left[i]) + decay[k] * sums[k];
            if (++readIndices[k] == DELAY_SAMPLES[k]) readIndices[k] = 0;
        }
        left[i] += volume * (out[0] + out[2]);
        right[i] += volume * (out[1] + out[3]);
    }
}

void Mix::Normalize(f32 volume) {
    const f32 factor = volume / std::max({PeakVolume(left), PeakVolume(right), 1e-6f});
    for (f32 & sample : left) sample *= factor;
    for (f32 & sample : right) sample *= factor;
}
