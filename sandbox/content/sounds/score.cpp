#include "sandbox/content/sounds/score.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <sstream>

// Returns the semitones above C of a note such as "F#", and moves the pointer behind it.
static i32 ReadPitchClass(const char ** text) {
    static constexpr i32 SEMITONES[] = {9, 11, 0, 2, 4, 5, 7};  // of the notes A to G
    i32 semitone = SEMITONES[*(*text)++ - 'A'];
    for (; **text == '#' || **text == 'b'; ++*text) semitone += **text == '#' ? 1 : -1;
    return semitone;
}
static f32 PitchToHertz(i32 semitone, i32 octave) {
    constexpr i32 A4 = 9 + 4 * 12;
    return 440 * std::exp2(static_cast<f32>(semitone + octave * 12 - A4) / 12);
}

void Score::PlayMelody(const Instrument & instrument, const char * notes, f32 volume, f32 pan,
                       f32 firstBeat) const {
    std::string text = notes;
    std::replace(text.begin(), text.end(), '|', ' ');
    std::istringstream words(text);
    f32 positionBeats = firstBeat, beats = 1;
    for (std::string word; words >> word; positionBeats += beats) {
        if (const usize colon = word.find(':'); colon != word.npos)
            beats = std::strtof(word.c_str() + colon + 1, nullptr);
        if (word[0] == '-') continue;
        const char * name = word.c_str();
        const i32 semitone = ReadPitchClass(&name);
        // Accents the first beat of a bar.
        const bool isDownbeat = std::fmod(positionBeats, static_cast<f32>(beatsPerBar)) < 0.01f;
        mix->Add(instrument(PitchToHertz(semitone, *name - '0'), beats * beatSeconds),
                 positionBeats * beatSeconds, volume * (isDownbeat ? 1.0f : 0.85f), pan);
    }
}

struct Chord {
    i32 semitones[3];
    explicit Chord(const std::string & name) {
        const char * text = name.c_str();
        const i32 root = ReadPitchClass(&text);
        const bool isMinor = *text == 'm';
        semitones[0] = root;
        semitones[1] = root + (isMinor ? 3 : 4);
        semitones[2] = root + 7;
    }
    f32 NoteHertz(u32 step) const {
        // Steps 0 and 1 are the root and the fifth an octave lower; 2 and higher ascend through the chord.
        constexpr i32 OCTAVE = 3;
        if (step < 2) return PitchToHertz(semitones[step * 2], OCTAVE - 1);
        return PitchToHertz(semitones[(step - 2) % 3], OCTAVE + static_cast<i32>((step - 2) / 3));
    }
};

void Score::PlayChords(const Instrument & instrument, const char * chords, const char * steps, f32 volume,
                       f32 pan, f32 noteSeconds) const {
    std::istringstream words(chords);
    const usize stepCount = std::strlen(steps);
    const f32 barSeconds = beatSeconds * static_cast<f32>(beatsPerBar);
    u32 barIndex = 0;
    for (std::string word; words >> word; ++barIndex) {
        const Chord chord(word);
        for (usize i = 0; i < stepCount; ++i) {
            if (steps[i] == '.') continue;
            const f32 positionBars =
                static_cast<f32>(barIndex) + static_cast<f32>(i) / static_cast<f32>(stepCount);
            const f32 accent = i == 0 ? 1.0f : 0.7f + 0.06f * static_cast<f32>((barIndex * 7 + i * 3) % 5);
            // slightly uneven timing, as by a human player
            const f32 delaySeconds = 0.004f * static_cast<f32>((barIndex * 5 + i * 11) % 4);
            mix->Add(instrument(chord.NoteHertz(static_cast<u32>(steps[i] - '0')), noteSeconds),
                     positionBars * barSeconds + delaySeconds, volume * accent, pan);
        }
    }
}

void Score::HoldChords(const Instrument & instrument, const char * chords, f32 volume) const {
    std::istringstream words(chords);
    const f32 barSeconds = beatSeconds * static_cast<f32>(beatsPerBar);
    u32 barIndex = 0;
    for (std::string word; words >> word; ++barIndex) {
        const Chord chord(word);
        for (const u32 step : {2u, 4u, 6u})  // root, fifth and the next octave's third, panned apart
            mix->Add(instrument(chord.NoteHertz(step), barSeconds), static_cast<f32>(barIndex) * barSeconds,
                     volume, 0.3f * (static_cast<f32>(step) - 4));
    }
}
