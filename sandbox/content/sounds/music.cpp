// Music. No piece is a loop: scripts choose what to play next.
#include "sandbox/content/sounds/score.h"
#include "sandbox/content/sounds/sounds.h"
#include <algorithm>

static Wave Lute(f32 hertz, f32 seconds) {
    return WavePluck(hertz, seconds + 1.2f, 0.35f, static_cast<u32>(hertz));
}
static Wave Harp(f32 hertz, f32 seconds) {
    return WavePluck(hertz, seconds + 1.6f, 0.12f, static_cast<u32>(hertz) + 5);
}
static Wave Bells(f32 hertz, f32 seconds) { return WaveBell(hertz * 2, seconds + 1.8f); }
static Wave Flute(f32 hertz, f32 seconds) {
    return WaveSustained({{1, 0.28f, 0.10f, 0.03f}, 0.07f, 0.16f, 0.005f, 0, 0.05f}, hertz, seconds);
}
static Wave Strings(f32 hertz, f32 seconds) {
    return WaveSustained({{1, 0.5f, 0.34f, 0.2f, 0.14f, 0.08f, 0.05f}, 0.7f, 1.1f, 0.003f, 0.0025f, 0}, hertz,
                         seconds);
}
static Wave Cello(f32 hertz, f32 seconds) {
    return WaveSustained({{1, 0.7f, 0.45f, 0.3f, 0.2f, 0.1f}, 0.04f, 0.12f, 0.004f, 0.002f, 0}, hertz / 2,
                         seconds);
}
static Wave Horn(f32 hertz, f32 seconds) {
    return WaveSustained({{1, 0.8f, 0.5f, 0.25f, 0.1f}, 0.09f, 0.25f, 0.004f, 0.0015f, 0}, hertz, seconds);
}
static Wave Drum(f32 hertz, f32 seconds) {
    Wave drum = WaveSweep(hertz * 1.7f, hertz, 0.35f), strike = WaveNoise(0.09f, 11);
    WaveLowPass(&strike, 900);
    WaveDecay(&strike, 0.09f);
    WaveAdd(&drum, strike, 0, 0.5f);
    WaveFadeInOut(&drum, 0.001f, std::min(seconds, 0.1f));
    return drum;
}

static Mix RenderPiece(f32 seconds, f32 reverbVolume, f32 volume, const std::function<void(Mix *)> & play) {
    Mix mix(seconds);
    play(&mix);
    mix.AddReverb(reverbVolume, 2.4f);
    WaveFadeInOut(&mix.left, 0.01f, 1.5f);
    WaveFadeInOut(&mix.right, 0.01f, 1.5f);
    mix.Normalize(volume);
    return mix;
}

// Login: a harp in D minor, joined by a flute.
static void WriteLoginMusic() {
    constexpr f32 SECONDS = 53, REVERB_VOLUME = 0.22f, VOLUME = 0.5f;
    constexpr const char * CHORDS = "Dm Bb F C  Dm Bb Gm A  F C Dm Bb  Gm Dm A Dm";
    constexpr const char * MELODY =
        "A4:2 D5 | F5:3 E5:1 | D5:2 Bb4 | C#5:3 A4:1 | C5:2 F5 | G5:2 E5:1 C5 | F5:2 E5:1 D5 |"
        "D5:4 | Bb4:1 C5 D5:2 | A4:2 F5 | E5:2 C#5 | D5:4";
    SoundWrite(SOUND_MUSIC + MUSIC_LOGIN, RenderPiece(SECONDS, REVERB_VOLUME, VOLUME, [&](Mix * mix) {
                   const Score score = {.mix = mix, .beatSeconds = 60.0f / 76, .beatsPerBar = 4};
                   // Digits: notes of the chord. Numbers: volume, pan, then note length or a melody's first beat.
                   score.PlayChords(Harp, CHORDS, "02345643", 0.30f, -0.25f, 1.2f);
                   score.HoldChords(Strings, CHORDS, 0.055f);
                   score.PlayMelody(Flute, MELODY, 0.13f, 0.2f, 16);
                   score.PlayMelody(Bells, "A4:4 | D5 | C5 | E5", 0.05f, 0.5f, 0);
                   score.PlayMelody(Bells, "A4:4 | G4 | A4 | F4 | D5 | D5 | E5 | D5", 0.04f, 0.5f, 32);
               }));
}

// Character creation: three moods.
static void WriteCreationMusic(u32 moodIndex) {
    constexpr f32 REVERB_VOLUME = 0.2f, VOLUME = 0.48f;
    static constexpr struct {
        const char * chords;
        const char * melody;
        const char * steps;
        f32 beatsPerMinute;
    } MOODS[CREATION_MOODS] = {
        {"F C Dm Bb  F Am Bb C  Dm Bb C F",
         "-:4 | A4:3 C5:1 | F5:2 E5:1 D5 | D5:2 C5 | A4:3 F4:1 | C5:2 E5 | D5:2 F5 | E5:3 C5:1 | D5:2 F5 | "
         "G5:1 F5 D5:2 | E5:2 G5 | F5:4",
         "02354365", 84},
        {"Em D C G  Em Bm C D  Em C D Em",
         "-:4 | B4:2 E5 | G5:3 F#5:1 | D5:4 | B4:2 G4 | F#4:2 B4 | E5:2 G5 | F#5:2 D5 | E5:3 B4:1 | C5:2 E5 "
         "| F#5:2 A5 | G5:1 F#5 E5:2",
         "02.43.54", 92},
        {"A E F#m D  A C#m D E  F#m D E A",
         "-:4 | E5:2 C#5 | A4:2 F#5 | E5:2 D5:1 C#5 | E5:3 A4:1 | G#4:2 E5 | F#5:2 A5 | G#5:2 E5 | C#5:3 "
         "E5:1 | F#5:2 D5 | B4:2 E5 | A4:4",
         "0.345643", 78},
    };
    const auto & mood = MOODS[moodIndex];
    // 12 bars of 4 beats, and 4 seconds until the last notes have faded
    SoundWrite(SOUND_MUSIC + MUSIC_CREATION + moodIndex,
               RenderPiece(12 * 4 * 60 / mood.beatsPerMinute + 4, REVERB_VOLUME, VOLUME, [&](Mix * mix) {
                   const Score score = {
                       .mix = mix, .beatSeconds = 60 / mood.beatsPerMinute, .beatsPerBar = 4};
                   // Digits: notes of the chord. Numbers: volume, pan, then note length or a melody's first beat.
                   score.PlayChords(moodIndex == 1 ? Lute : Harp, mood.chords, mood.steps, 0.28f, -0.2f, 1);
                   score.HoldChords(Strings, mood.chords, 0.05f);
                   score.PlayMelody(moodIndex == 2 ? Bells : Flute, mood.melody,
                                    moodIndex == 2 ? 0.08f : 0.12f, 0.25f);
               }));
}

// Town: a slow waltz for lute, flute and harp.
static void WriteTownMusic() {
    constexpr f32 SECONDS = 61, REVERB_VOLUME = 0.15f, VOLUME = 0.55f;
    constexpr const char * CHORDS = "G D Em C  G C D G  Em Bm C G  Am C D G";
    constexpr const char * MELODY =
        "B4:2 D5:1 | A4:2 F#4:1 | G4 A4 B4 | C5:2 B4:1 | B4 G4 D5 | E5:2 C5:1 | A4 B4 C5 | B4:3 |"
        "E5:2 B4:1 | D5:2 F#4:1 | E5 D5 C5 | B4:2 G4:1 | C5 B4 A4 | E5:2 C5:1 | D5 C5 A4 | G4:3";
    const std::string repeatedChords = std::string(CHORDS) + " " + CHORDS;
    SoundWrite(SOUND_MUSIC + MUSIC_TOWN, RenderPiece(SECONDS, REVERB_VOLUME, VOLUME, [&](Mix * mix) {
                   const Score score = {.mix = mix, .beatSeconds = 60.0f / 102, .beatsPerBar = 3};
                   // Digits: notes of the chord. Numbers: volume, pan, then note length or a melody's first beat.
                   score.PlayChords(Lute, repeatedChords.c_str(), "0.4354", 0.26f, -0.3f, 0.7f);
                   score.PlayMelody(Lute, MELODY, 0.30f, 0.15f);
                   score.PlayMelody(Flute, MELODY, 0.11f, 0.25f, 48);
                   score.PlayMelody(Harp, MELODY, 0.14f, -0.1f, 48);
                   score.HoldChords(Strings, repeatedChords.c_str(), 0.022f);
               }));
}

// Wilds: long notes and sparse melodies.
static void WriteWildsMusic() {
    constexpr f32 SECONDS = 53, REVERB_VOLUME = 0.35f, VOLUME = 0.42f;
    constexpr const char * CHORDS = "Am F C G  Am F Dm Em  F G Am Am";
    SoundWrite(SOUND_MUSIC + MUSIC_WILDS, RenderPiece(SECONDS, REVERB_VOLUME, VOLUME, [&](Mix * mix) {
                   const Score score = {.mix = mix, .beatSeconds = 60.0f / 58, .beatsPerBar = 4};
                   // Digits: notes of the chord. Numbers: volume, pan, then note length or a melody's first beat.
                   score.HoldChords(Strings, CHORDS, 0.10f);
                   score.PlayChords(Harp, CHORDS, "0..4..6.", 0.16f, -0.3f, 2);
                   score.PlayMelody(Flute,
                                    "E5:3 D5:1 | C5:4 | - | B4:3 D5:1 | C5:2 E5 | F5:3 E5:1 | D5:4 | B4:4",
                                    0.13f, 0.35f, 8);
                   score.PlayMelody(Bells, "E5:8 | G5 | C5 | B4 | A4 | E5", 0.04f, -0.5f, 4);
               }));
}

// Combat: quieter than the others, so that hits remain audible.
static void WriteFightMusic() {
    constexpr f32 SECONDS = 31, REVERB_VOLUME = 0.12f, VOLUME = 0.42f;
    constexpr const char * CHORDS = "Em Em C D  Em Em C Bm  Em G C D  Am C D Em";
    SoundWrite(SOUND_MUSIC + MUSIC_FIGHT, RenderPiece(SECONDS, REVERB_VOLUME, VOLUME, [&](Mix * mix) {
                   const Score score = {.mix = mix, .beatSeconds = 60.0f / 132, .beatsPerBar = 4};
                   // Digits: notes of the chord. Numbers: volume, pan, then note length or a melody's first beat.
                   score.PlayChords(Cello, CHORDS, "22422423", 0.20f, -0.15f, 0.16f);
                   score.PlayChords(Drum, CHORDS, "0..0.00.", 0.34f, 0, 0.3f);
                   score.PlayChords(Drum, CHORDS, "....1...", 0.28f, 0.3f, 0.3f);
                   score.HoldChords(Strings, CHORDS, 0.05f);
                   score.PlayMelody(
                       Horn,
                       "E4:3 G4:1 | B4:4 | C5:2 B4:1 G4 | F#4:4 | E4:3 G4:1 | B4:2 E5 | E5:2 D5:1 C5 | B4:4 |"
                       "E5:2 D5:1 B4 | G4:2 B4 | C5:3 E5:1 | D5:4 | C5:2 A4 | G4:2 C5 | F#4:2 A4 | E4:4",
                       0.16f, 0.2f);
               }));
}

void WriteMusic() {
    ContentSetDownloadTime(DOWNLOAD_AT_START);
    WriteLoginMusic();
    ContentSetDownloadTime(DOWNLOAD_IN_BACKGROUND);
    for (u32 i = 0; i < CREATION_MOODS; ++i) WriteCreationMusic(i);
    WriteTownMusic(), WriteWildsMusic(), WriteFightMusic();
}
