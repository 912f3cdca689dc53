// wave.h - synthesises sounds: tones, noises, filters and mixes.
//
//     Wave bell = WaveBell(880, 2);
//     Mix  mix(3);
//     mix.Add(bell, 0.5f, 0.4f, -0.3f);  // after half a second, quietly, slightly to the left
//     mix.AddReverb(0.3f, 1.5f);
//     SoundWrite(FILE_CHIME, mix);
//
// A volume of 1 is full scale. A Wave is mono, a Mix is stereo. The output is deterministic.
#pragma once
#include "sandbox/builder/content.h"
#include <vector>

constexpr f32 WAVE_RATE = 44100;

using Wave = std::vector<f32>;

inline usize WaveSamples(f32 seconds) { return static_cast<usize>(seconds * WAVE_RATE); }

// --- sources. They fade in and out, so they can be mixed without clicks.

struct WaveTone {                     // a sustained wind or string instrument
    std::vector<f32> partials = {1};  // amplitude of each harmonic
    f32 attack = 0.05f;               // seconds
    f32 release = 0.2f;
    f32 vibrato = 0;       // relative to the pitch
    f32 unisonDetune = 0;  // detuning of three unison voices, relative to the pitch; 0: one voice
    f32 breath = 0;        // volume of added breath noise
};
Wave WaveSustained(const WaveTone & tone, f32 hertz, f32 seconds);
// plucked string; brightness: 0 to 1
Wave WavePluck(f32 hertz, f32 seconds, f32 brightness, u32 seed = 1);
Wave WaveBell(f32 hertz, f32 seconds);
Wave WaveImpact(const std::vector<f32> & hertz, f32 seconds);  // a stiff body with these resonances
Wave WaveSweep(f32 fromHertz, f32 toHertz, f32 seconds);       // fades out
Wave WaveNoise(f32 seconds, u32 seed);
Wave WaveVoice(f32 fromHertz, f32 toHertz, f32 seconds, const f32 (&formants)[3], f32 breath, u32 seed);

// --- effects

void WaveLowPass(Wave * wave, f32 cutoffHertz);
void WaveBandPass(Wave * wave, f32 centreHertz, f32 relativeWidth);  // width relative to the centre frequency
void WaveFadeInOut(Wave * wave, f32 inSeconds, f32 outSeconds);      // seconds
void WaveDecay(Wave * wave, f32 seconds);                            // exponential, to 0.001 after `seconds`
void WaveNormalize(Wave * wave, f32 volume);                         // volume: of the loudest sample
void WaveAdd(Wave * target, const Wave & wave, f32 startSeconds = 0, f32 volume = 1);
// Makes a seamless loop: crossfades the end into the beginning, and shortens the wave by `overlapSeconds`.
void WaveMakeLoop(Wave * wave, f32 overlapSeconds);

class Mix {
public:
    explicit Mix(f32 seconds) : left(WaveSamples(seconds)), right(left.size()) {}

    // cuts off anything beyond the mix's end
    void Add(const Wave & wave, f32 startSeconds, f32 volume, f32 pan = 0);
    void AddReverb(f32 volume, f32 decaySeconds);
    void Normalize(f32 volume);

    Wave left;
    Wave right;
};

// --- files

constexpr u32 SOUND_KBPS = 64, SOUND_MUSIC_KBPS = 112;

void SoundWrite(u32 fileId, const Wave & wave, const SourceLocation & location = SourceLocation::current());
void SoundWrite(u32 fileId, const Mix & mix, const SourceLocation & location = SourceLocation::current());
// Removes the silence that MP3 encoding adds at both ends.
void SoundWriteLoop(u32 fileId, const Mix & mix, const SourceLocation & location = SourceLocation::current());
void SoundWriteScript(u32 fileId, const std::string & text,
                      const SourceLocation & location = SourceLocation::current());
