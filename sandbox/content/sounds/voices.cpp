// Voices: what hurts people and beasts, from a twinge to the end. No words.
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/sound/wave.h"
#include "sandbox/content/sounds/sounds.h"
#include <algorithm>

constexpr u32 PAINS = 5;  // the last is death

struct Throat {
    f32 pitch;
    f32 formants[3];
    f32 breath;
    f32 length;
    f32 dull;  // hertz
    f32 loudness;
};

static Wave Cry(const Throat & throat, u32 pain, u32 seed) {
    const f32 strength = static_cast<f32>(pain) / (PAINS - 1),
              length = throat.length * (0.7f + strength * (pain == PAINS - 1 ? 2.2f : 0.6f));
    const f32 from = throat.pitch * (1.12f + 0.3f * strength),
              to = throat.pitch * (pain == PAINS - 1 ? 0.6f : 0.82f);
    Wave cry = WaveVoice(from, to, length, throat.formants, throat.breath, seed);
    WaveLowPass(&cry, throat.dull);
    WaveScale(&cry, throat.loudness * (0.7f + 0.3f * strength));
    return cry;
}

void WriteVoices() {
    static constexpr Throat MAN = {118, {560, 1080, 2450}, 0.10f, 0.20f, 2600, 0.34f};
    static constexpr Throat WOMAN = {215, {650, 1350, 2800}, 0.10f, 0.19f, 3200, 0.30f};
    static constexpr Throat BEASTS[] = {
        {96, {430, 1000, 2100}, 0.35f, 0.36f, 1900, 0.40f},    // a wolf
        {640, {1700, 3100, 4800}, 1.60f, 0.24f, 6500, 0.24f},  // a spider
        {64, {340, 720, 1700}, 0.30f, 0.42f, 1300, 0.44f},     // a brute
        {150, {800, 1900, 3300}, 1.20f, 0.30f, 3600, 0.26f},   // bones
    };
    for (u32 pain = 0; pain < PAINS; ++pain) {
        SoundWrite(AV_FILE_PAIN_SOUNDS + pain, Cry(MAN, pain, pain + 3));
        SoundWrite(AV_FILE_PAIN_SOUNDS + 10 + pain, Cry(WOMAN, pain, pain + 13));
    }
    u32 first = AV_FILE_BEAST_SOUNDS;
    for (const Throat & throat : BEASTS) {
        for (u32 pain = 0; pain < PAINS; ++pain) SoundWrite(first + pain, Cry(throat, pain, first + pain));
        Wave bite = WaveNoise(0.07f, first);  // teeth, and a short growl
        WaveBandPass(&bite, throat.formants[1], 0.9f);
        WaveDecay(&bite, 0.07f);
        WaveScale(&bite, 0.8f);
        WaveAdd(&bite, Cry(throat, 0, first + 6), 0.015f, 1.5f);
        WaveScale(&bite, throat.loudness);
        SoundWrite(first + PAINS, bite);
        first += 10;
    }
}
