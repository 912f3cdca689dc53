// score.h - plays sheet music into a mix.
//
// Notes are written as "D5:2 F#4 -:0.5": a pitch with its octave, and its length in beats; the default is the previous
// note's length. '-' is a rest, and bar lines are ignored. Chords are written as "Dm Bb F C", one per bar.
#pragma once
#include "sandbox/builder/sound/wave.h"
#include <functional>
#include <string>

struct Score {
    using Instrument = std::function<Wave(f32 hertz, f32 seconds)>;

    Mix * mix;
    f32 beatSeconds;
    u32 beatsPerBar;

    void PlayMelody(const Instrument & instrument, const char * notes, f32 volume, f32 pan,
                    f32 firstBeat = 0) const;
    // steps: the pattern of each bar, in equal parts. '0' and '1' are the chord's root and fifth an octave lower, '2'
    // to '8' ascend through its notes, beginning with the root, '.' is a rest. noteSeconds: length of each note
    void PlayChords(const Instrument & instrument, const char * chords, const char * steps, f32 volume,
                    f32 pan, f32 noteSeconds) const;
    void HoldChords(const Instrument & instrument, const char * chords, f32 volume) const;
};
