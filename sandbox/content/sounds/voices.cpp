// Voices: what hurts people and beasts, from a twinge to a howl. No words.
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/sound/wave.h"
#include "sandbox/content/sounds/sounds.h"
#include <algorithm>

constexpr u32 PAINS = 4;

struct Throat {
    f32 pitch;
    f32 formants[3];
    f32 breath;
    f32 length;
    f32 dull;  // hertz
    f32 loudness;
};

static Wave Cry(const Throat & throat, u32 pain, u32 seed) {
    const f32 strength = static_cast<f32>(pain) / PAINS, length = throat.length * (0.7f + 0.6f * strength);
    const f32 from = throat.pitch * (1.12f + 0.3f * strength), to = throat.pitch * 0.82f;
    Wave cry = WaveVoice(from, to, length, throat.formants, throat.breath, seed);
    WaveLowPass(&cry, throat.dull);
    WaveNormalize(&cry, throat.loudness * (0.7f + 0.3f * strength));
    return cry;
}

// A line in a tongue that nobody here knows: a vowel for each syllable, and a breath where there is a blank.
static Wave Speak(const char * vowels, f32 pitch) {
    static constexpr struct {
        char letter;
        f32 formants[3];
    } VOWELS[] = {{'a', {730, 1090, 2440}},
                  {'e', {530, 1840, 2480}},
                  {'i', {300, 2200, 2950}},
                  {'o', {570, 840, 2410}},
                  {'u', {320, 870, 2240}}};
    constexpr f32 SYLLABLE = 0.19f, PAUSE = 0.11f;
    Wave line;
    f32 at = 0;
    u32 number = 0;
    for (const char * c = vowels; *c; ++c) {
        if (*c == ' ') {
            at += PAUSE;
            continue;
        }
        const auto & vowel = *std::find_if(std::begin(VOWELS), std::end(VOWELS) - 1,
                                           [&](const auto & each) { return each.letter == *c; });
        const f32 tune = pitch * (1.08f - 0.14f * at / 3 + 0.05f * static_cast<f32>((number * 3) % 4)),
                  length = SYLLABLE + 0.03f * static_cast<f32>(number % 3);
        Wave consonant = WaveNoise(0.05f, ++number + 60);
        WaveBandPass(&consonant, 2200 + 600 * static_cast<f32>(number % 4), 0.9f);
        WaveFade(&consonant, 0.02f, 0.03f);
        WaveAdd(&line, consonant, at, 0.25f);
        WaveAdd(&line, WaveVoice(tune, tune * 0.94f, length + 0.05f, vowel.formants, 0.06f, number),
                at + 0.025f);
        at += length;
    }
    WaveLowPass(&line, 3800);
    WaveNormalize(&line, 0.42f);
    return line;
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
    SoundWrite(SOUND_LINES, Speak("ea e a aeeo ei e", 122));
    SoundWrite(SOUND_LINES + 1, Speak("e u i i oei u aeo", 208));
    u32 first = AV_FILE_MONSTER_SOUNDS;
    for (const Throat & throat : BEASTS) {
        for (u32 pain = 0; pain < PAINS; ++pain) SoundWrite(first + pain, Cry(throat, pain, first + pain));
        Wave bite = WaveNoise(0.07f, first);  // teeth, and a short growl
        WaveBandPass(&bite, throat.formants[1], 0.9f);
        WaveDecay(&bite, 0.07f);
        WaveNormalize(&bite, 0.8f);
        WaveAdd(&bite, Cry(throat, 0, first + 6), 0.015f, 1.5f);
        WaveNormalize(&bite, throat.loudness);
        SoundWrite(first + PAINS, bite);
        first += 10;
    }
}
