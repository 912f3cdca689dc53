// Voices: cries of pain of people and monsters, in four intensities, and dialogue in an invented language.
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/sound/wave.h"
#include "sandbox/content/sounds/sounds.h"
#include <algorithm>

constexpr u32 PAIN_LEVELS = 4;

struct VoiceParams {
    f32 pitchHertz;
    f32 formants[3];
    f32 breath;
    f32 seconds;
    f32 cutoffHertz;  // cutoff of the low-pass filter, hertz
    f32 volume;
};

static Wave MakePainSound(const VoiceParams & voice, u32 painLevel, u32 seed) {
    const f32 strength = static_cast<f32>(painLevel) / PAIN_LEVELS,
              seconds = voice.seconds * (0.7f + 0.6f * strength);
    const f32 fromHertz = voice.pitchHertz * (1.12f + 0.3f * strength), toHertz = voice.pitchHertz * 0.82f;
    Wave cry = WaveVoice(fromHertz, toHertz, seconds, voice.formants, voice.breath, seed);
    WaveLowPass(&cry, voice.cutoffHertz);
    WaveNormalize(&cry, voice.volume * (0.7f + 0.3f * strength));
    return cry;
}

// Speaks a syllable per vowel, with a pause for each blank. Instead of a real language, consonants are noise.
static Wave MakeSpeech(const char * vowels, f32 pitchHertz) {
    static constexpr struct {
        char letter;
        f32 formants[3];
    } VOWELS[] = {{'a', {730, 1090, 2440}},
                  {'e', {530, 1840, 2480}},
                  {'i', {300, 2200, 2950}},
                  {'o', {570, 840, 2410}},
                  {'u', {320, 870, 2240}}};
    constexpr f32 SYLLABLE_SECONDS = 0.19f, PAUSE_SECONDS = 0.11f;
    Wave line;
    f32 seconds = 0;
    u32 syllable = 0;
    for (const char * c = vowels; *c; ++c) {
        if (*c == ' ') {
            seconds += PAUSE_SECONDS;
            continue;
        }
        const auto & vowel = *std::find_if(std::begin(VOWELS), std::end(VOWELS) - 1,
                                           [&](const auto & each) { return each.letter == *c; });
        const f32 syllablePitch = pitchHertz * (1.08f - 0.14f * seconds / 3 +
                                                0.05f * static_cast<f32>((syllable * 3) % 4)),
                  syllableSeconds = SYLLABLE_SECONDS + 0.03f * static_cast<f32>(syllable % 3);
        Wave consonant = WaveNoise(0.05f, ++syllable + 60);
        WaveBandPass(&consonant, 2200 + 600 * static_cast<f32>(syllable % 4), 0.9f);
        WaveFadeInOut(&consonant, 0.02f, 0.03f);
        WaveAdd(&line, consonant, seconds, 0.25f);
        WaveAdd(&line,
                WaveVoice(syllablePitch, syllablePitch * 0.94f, syllableSeconds + 0.05f, vowel.formants,
                          0.06f, syllable),
                seconds + 0.025f);
        seconds += syllableSeconds;
    }
    WaveLowPass(&line, 3800);
    WaveNormalize(&line, 0.42f);
    return line;
}

void WriteVoiceSounds() {
    constexpr u32 FILES_PER_VOICE = 10;
    static constexpr VoiceParams MAN = {118, {560, 1080, 2450}, 0.10f, 0.20f, 2600, 0.34f};
    static constexpr VoiceParams WOMAN = {215, {650, 1350, 2800}, 0.10f, 0.19f, 3200, 0.30f};
    static constexpr VoiceParams MONSTERS[] = {
        {96, {430, 1000, 2100}, 0.35f, 0.36f, 1900, 0.40f},    // a wolf
        {640, {1700, 3100, 4800}, 1.60f, 0.24f, 6500, 0.24f},  // a spider
        {64, {340, 720, 1700}, 0.30f, 0.42f, 1300, 0.44f},     // a brute
        {150, {800, 1900, 3300}, 1.20f, 0.30f, 3600, 0.26f},   // bones
    };
    for (u32 painLevel = 0; painLevel < PAIN_LEVELS; ++painLevel) {
        SoundWrite(AV_FILE_PAIN_SOUNDS + painLevel, MakePainSound(MAN, painLevel, painLevel + 3));
        SoundWrite(AV_FILE_PAIN_SOUNDS + FILES_PER_VOICE + painLevel,
                   MakePainSound(WOMAN, painLevel, painLevel + 13));
    }
    SoundWrite(SOUND_LINES, MakeSpeech("ea e a aeeo ei e", 122));
    SoundWrite(SOUND_LINES + 1, MakeSpeech("e u i i oei u aeo", 208));
    u32 firstFile = AV_FILE_MONSTER_SOUNDS;
    for (const VoiceParams & voice : MONSTERS) {
        for (u32 painLevel = 0; painLevel < PAIN_LEVELS; ++painLevel)
            SoundWrite(firstFile + painLevel, MakePainSound(voice, painLevel, firstFile + painLevel));
        Wave bite = WaveNoise(0.07f, firstFile);  // a bite and a short growl
        WaveBandPass(&bite, voice.formants[1], 0.9f);
        WaveDecay(&bite, 0.07f);
        WaveNormalize(&bite, 0.8f);
        WaveAdd(&bite, MakePainSound(voice, 0, firstFile + 6), 0.015f, 1.5f);
        WaveNormalize(&bite, voice.volume);
        SoundWrite(firstFile + PAIN_LEVELS, bite);
        firstFile += FILES_PER_VOICE;
    }
}
