// score.h - plays written music into a mix.
//
// Notes are written as "D5:2 F#4 -:0.5": a tone with its octave, and the beats that it lasts, or as many as the note
// before. Bars are only for the eye. Chords are written as "Dm Bb F C", one a bar.
#pragma once
#include "sandbox/builder/sound/wave.h"
#include <functional>
#include <string>

struct Score {
    using Instrument = std::function<Wave(f32 hertz, f32 seconds)>;

    Mix * mix;
    f32 beat;  // seconds
    u32 beatsPerBar;

    void PlayLine(const Instrument & instrument, const char * notes, f32 loudness, f32 pan,
                  f32 firstBeat = 0) const;
    // One step is an equal part of the bar: '0' and '1' are the chord's root and fifth below, '2' to '8' go up through
    // its notes from the root, '.' is a pause.
    void PlayChords(const Instrument & instrument, const char * chords, const char * steps, f32 loudness,
                    f32 pan, f32 ring) const;
    void HoldChords(const Instrument & instrument, const char * chords, f32 loudness) const;
};
