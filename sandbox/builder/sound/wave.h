// wave.h - sounds made of numbers: tones of instruments, noises, and what is done to them.
//
//     Wave bell = WaveBell(880, 2);
//     Mix  mix(3);
//     mix.Add(bell, 0.5f, 0.4f, -0.3f);  // after half a second, quietly, a little to the left
//     mix.AddReverb(0.3f, 1.5f);
//     SoundWrite(FILE_CHIME, mix);
//
// Loudness: 1 is full scale. A wave has one channel, a mix has two. Everything gives the same samples each time.
#pragma once
#include "sandbox/builder/content.h"
#include <vector>

constexpr f32 WAVE_RATE = 44100;

using Wave = std::vector<f32>;

inline usize WaveSamples(f32 seconds) { return static_cast<usize>(seconds * WAVE_RATE); }

// --- Sources. They begin softly and have faded at their end.

struct WaveTone {                     // a wind or string instrument that holds its notes
    std::vector<f32> partials = {1};  // loudness of each multiple of the pitch
    f32 attack = 0.05f;               // seconds
    f32 release = 0.2f;
    f32 vibrato = 0;  // share of the pitch
    f32 spread = 0;   // more than one player, so far out of tune
    f32 breath = 0;   // noise with it
};
Wave WaveSustained(const WaveTone & tone, f32 hertz, f32 seconds);
Wave WavePluck(f32 hertz, f32 seconds, f32 brightness, u32 seed = 1);  // a string; brightness 0 to 1
Wave WaveBell(f32 hertz, f32 seconds);
Wave WaveStruck(const std::vector<f32> & hertz, f32 seconds);  // something stiff, with these tones of its own
Wave WaveGlide(f32 fromHertz, f32 toHertz, f32 seconds);       // dies away on the way
Wave WaveNoise(f32 seconds, u32 seed);
Wave WaveVoice(f32 fromHertz, f32 toHertz, f32 seconds, const f32 (&formants)[3], f32 breath, u32 seed);

// --- What is done to a wave

void WaveLowPass(Wave * wave, f32 hertz);
void WaveBandPass(Wave * wave, f32 hertz, f32 width);  // width: share of the pitch
void WaveFade(Wave * wave, f32 in, f32 out);           // seconds
void WaveDecay(Wave * wave, f32 seconds);              // to a thousandth
void WaveNormalize(Wave * wave, f32 loudness);         // of its loudest sample
void WaveAdd(Wave * to, const Wave & wave, f32 seconds = 0, f32 loudness = 1);
void WaveLoop(Wave * wave, f32 overlap);  // its end runs into its beginning; it gets shorter by that

class Mix {
public:
    explicit Mix(f32 seconds) : left(WaveSamples(seconds)), right(left.size()) {}

    void Add(const Wave & wave, f32 seconds, f32 loudness, f32 pan = 0);  // what stands over is cut
    void AddReverb(f32 loudness, f32 seconds);                            // that rings so long
    void Scale(f32 loudness);

    Wave left;
    Wave right;
};

// --- Files

constexpr u32 SOUND_KBITS = 64, SOUND_MUSIC_KBITS = 112;

void SoundWrite(u32 fileId, const Wave & wave, const SourceLocation & place = SourceLocation::current());
void SoundWrite(u32 fileId, const Mix & mix, const SourceLocation & place = SourceLocation::current());
// Without the gap that the encoding puts before and behind a sound.
void SoundWriteLoop(u32 fileId, const Mix & mix, const SourceLocation & place = SourceLocation::current());
void SoundWriteScript(u32 fileId, const std::string & text,
                      const SourceLocation & place = SourceLocation::current());
