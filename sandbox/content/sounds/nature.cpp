// Ambient sounds: loops for the background, and single sounds such as gulls.
#include "sandbox/builder/sound/wave.h"
#include "sandbox/content/sounds/sounds.h"
#include <algorithm>
#include <cmath>

static constexpr f32 TWO_PI = 6.2831853f;

// Noise with waves of varying volume. A whole number of waves fits into the duration, so that the loop has no jump.
static Wave MakeSurgingNoise(f32 seconds, f32 waveCount, f32 centreHertz, f32 relativeWidth, f32 depth,
                             u32 seed) {
    Wave wave = WaveNoise(seconds, seed);
    WaveBandPass(&wave, centreHertz, relativeWidth);
    for (usize i = 0; i < wave.size(); ++i) {
        const f32 wavePosition = static_cast<f32>(i) / static_cast<f32>(wave.size()) * waveCount;
        const f32 swell = 0.5f + 0.5f * std::sin(TWO_PI * wavePosition) *
                                     std::cos(TWO_PI * wavePosition * 0.5f + static_cast<f32>(seed));
        wave[i] *= 1 - depth + depth * swell * swell * 1.6f;
    }
    WaveNormalize(&wave, 1);
    return wave;
}

static void WriteLoop(NatureSound sound, f32 volume, const Wave & left, const Wave & right) {
    Mix mix(0);
    mix.left = left;
    mix.right = right;
    WaveMakeLoop(&mix.left, 1.5f);
    WaveMakeLoop(&mix.right, 1.5f);
    mix.Normalize(volume);
    SoundWriteLoop(SOUND_NATURE + sound, mix);
}

static Wave MakeSea(u32 seed) {
    // seconds, waves, centre frequency, relative bandwidth, depth of the swell
    Wave sea = MakeSurgingNoise(18, 4, 260, 1.6f, 0.75f, seed),
         foam = MakeSurgingNoise(18, 4, 2600, 1.2f, 0.95f, seed);
    WaveAdd(&sea, foam, 0, 0.16f);
    return sea;
}
static Wave MakeWind(u32 seed) {
    // seconds, gusts, centre frequency, relative bandwidth, depth of the swell
    Wave wind = MakeSurgingNoise(18, 2, 240, 1.1f, 0.7f, seed),
         leaves = MakeSurgingNoise(18, 4, 3400, 0.9f, 0.9f, seed + 1);
    WaveAdd(&wind, MakeSurgingNoise(18, 3, 520, 0.35f, 0.95f, seed + 2), 0, 0.18f);
    WaveAdd(&wind, leaves, 0, 0.07f);
    return wind;
}
static Wave MakeSurf(u32 seed) {
    // seconds, waves, centre frequency, relative bandwidth, depth of the swell
    Wave surf = MakeSurgingNoise(16, 4, 900, 1.8f, 0.95f, seed);
    WaveAdd(&surf, MakeSurgingNoise(16, 8, 3800, 1, 0.98f, seed + 1), 0, 0.25f);
    return surf;
}
static Wave MakeFire(u32 seed) {
    // seconds, waves, centre frequency, relative bandwidth, depth of the swell
    Wave fire = MakeSurgingNoise(12, 6, 180, 1.5f, 0.5f, seed);
    Wave randomness = WaveNoise(12, seed + 5);
    for (usize i = 0; i + 20000 < randomness.size(); i += 1900) {  // crackles at irregular intervals
        if (std::abs(randomness[i]) < 0.45f) continue;
        Wave crackle = WaveNoise(0.02f, static_cast<u32>(i));
        WaveBandPass(&crackle, 1800 + 1500 * std::abs(randomness[i + 1]), 0.8f);
        WaveDecay(&crackle, 0.018f);
        WaveAdd(&fire, crackle, static_cast<f32>(i) / WAVE_RATE + 0.02f * std::abs(randomness[i + 2]),
                0.9f * std::abs(randomness[i + 3]));
    }
    return fire;
}
// Distant chatter without intelligible words.
static Wave MakeCrowd(u32 seed) {
    Wave crowd(WaveSamples(16));
    const Wave randomness = WaveNoise(1, seed);
    for (u32 i = 0; i < 90; ++i) {
        const auto random = [&](u32 k) { return std::abs(randomness[i * 7 + k]); };
        const f32 pitch = random(0) > 0.5f ? 115 + 40 * random(1) : 190 + 60 * random(1);
        const f32 formants[3] = {350 + 450 * random(2), 900 + 900 * random(3), 2500};
        const Wave word = WaveVoice(pitch, pitch * (0.85f + 0.25f * random(4)), 0.18f + 0.3f * random(5),
                                    formants, 0.1f, i + seed);
        WaveAdd(&crowd, word, 14.5f * random(6), 0.25f + 0.5f * random(2));
    }
    WaveLowPass(&crowd, 1400);
    crowd.resize(WaveSamples(16));
    WaveNormalize(&crowd, 1);
    return crowd;
}
static Wave MakeCrickets(f32 hertz, f32 chirpsPerSecond) {
    Wave crickets(WaveSamples(14));
    for (usize i = 0; i < crickets.size(); ++i) {
        const f32 time = static_cast<f32>(i) / WAVE_RATE;
        const f32 song = std::max(std::sin(TWO_PI * time * chirpsPerSecond / 6), 0.0f),
                  pulse = std::max(std::sin(TWO_PI * time * chirpsPerSecond * 4), 0.0f);
        crickets[i] = std::sin(TWO_PI * hertz * time) * song * song * pulse * pulse;
    }
    return crickets;
}

static void WriteVariants(NatureSound sound, f32 volume, Wave (*make)(f32 variation)) {
    for (u32 i = 0; i < 3; ++i) {
        Wave wave = make(static_cast<f32>(i) / 2);
        WaveNormalize(&wave, volume);
        SoundWrite(SOUND_NATURE + sound + i, wave);
    }
}

static Wave MakeGull(f32 variation) {
    Wave gull;  // voices: first and last pitch, seconds, formants, breathiness, seed
    for (u32 i = 0; i < 3 + static_cast<u32>(variation * 2); ++i) {
        const f32 pitch = 780 + 120 * variation - 30 * static_cast<f32>(i);
        Wave call = WaveVoice(pitch * 1.25f, pitch * 0.8f, 0.32f, {1150, 2300, 3600}, 0.03f, i);
        WaveAdd(&gull, call, 0.42f * static_cast<f32>(i) + 0.1f * variation, 1 - 0.2f * static_cast<f32>(i));
    }
    WaveLowPass(&gull, 3200);
    return gull;
}
static Wave MakeBird(f32 variation) {
    Wave bird;
    for (u32 i = 0; i < 4; ++i) {
        const f32 pitch = 2600 + 700 * variation + 240 * static_cast<f32>((i * 2) % 3);
        Wave note = WaveSweep(pitch, pitch * (i % 2 ? 0.82f : 1.18f), 0.13f + 0.05f * variation);
        WaveFadeInOut(&note, 0.015f, 0.05f);
        WaveAdd(&bird, note, (0.16f + 0.03f * variation) * static_cast<f32>(i));
    }
    return bird;
}
static Wave MakeCreak(f32 variation) {  // a boat's ropes and planks
    // first and last pitch, seconds, formants, breathiness, seed
    Wave creak = WaveVoice(64 + 20 * variation, 92 + 10 * variation, 0.7f + 0.3f * variation,
                           {420, 1150, 2200}, 0.25f, 3);
    WaveLowPass(&creak, 1500);
    return creak;
}
static Wave MakeHammer(f32 variation) {
    Wave hammer;
    for (u32 i = 0; i < 3; ++i)
        WaveAdd(&hammer, WaveImpact({1240 + 30 * variation, 2710, 4390, 5980}, 0.5f),
                (0.44f + 0.04f * variation) * static_cast<f32>(i), i == 0 ? 1.0f : 0.7f);
    WaveLowPass(&hammer, 4200);
    return hammer;
}
static Wave MakeFrog(f32 variation) {
    Wave frog;  // voices: first and last pitch, seconds, formants, breathiness, seed
    for (u32 i = 0; i < 2 + static_cast<u32>(variation * 2); ++i)
        WaveAdd(&frog,
                WaveVoice(88 + 16 * variation, 120 + 20 * variation, 0.16f, {520, 1300, 2100}, 0.05f, i),
                0.3f * static_cast<f32>(i));
    return frog;
}
static Wave MakeHarbourBell(f32 variation) {
    Wave bell = WaveBell(392, 3.2f);
    WaveAdd(&bell, WaveBell(392, 3.2f), 1.1f + variation * 0.2f, 0.6f);
    return bell;
}

void WriteNatureSounds() {
    // Volume, then the left and the right channel, which differ by their seeds or frequencies.
    WriteLoop(NATURE_SEA, 0.30f, MakeSea(21), MakeSea(24));
    WriteLoop(NATURE_WIND, 0.28f, MakeWind(31), MakeWind(37));
    WriteLoop(NATURE_SURF, 0.34f, MakeSurf(41), MakeSurf(44));
    WriteLoop(NATURE_FIRE, 0.34f, MakeFire(51), MakeFire(52));
    WriteLoop(NATURE_CROWD, 0.26f, MakeCrowd(61), MakeCrowd(62));
    WriteLoop(NATURE_CRICKETS, 0.09f, MakeCrickets(4150, 6), MakeCrickets(3870, 6.857143f));
    WriteVariants(NATURE_GULL, 0.30f, MakeGull);
    WriteVariants(NATURE_BIRD, 0.22f, MakeBird);
    WriteVariants(NATURE_CREAK, 0.28f, MakeCreak);
    WriteVariants(NATURE_HAMMER, 0.34f, MakeHammer);
    WriteVariants(NATURE_FROG, 0.24f, MakeFrog);
    WriteVariants(NATURE_BELL, 0.22f, MakeHarbourBell);
}
