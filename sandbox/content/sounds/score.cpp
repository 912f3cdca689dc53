#include "sandbox/content/sounds/score.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <sstream>

// Half tones above C, by letter from A on; a sharp or flat moves behind it.
static i32 ReadTone(const char ** text) {
    static constexpr i32 TONES[] = {9, 11, 0, 2, 4, 5, 7};
    i32 tone = TONES[*(*text)++ - 'A'];
    for (; **text == '#' || **text == 'b'; ++*text) tone += **text == '#' ? 1 : -1;
    return tone;
}
static f32 Hertz(i32 tone, i32 octave) {
    constexpr i32 A4 = 9 + 4 * 12;
    return 440 * std::exp2(static_cast<f32>(tone + octave * 12 - A4) / 12);
}

void Score::PlayLine(const Instrument & instrument, const char * notes, f32 loudness, f32 pan,
                     f32 firstBeat) const {
    std::string text = notes;
    std::replace(text.begin(), text.end(), '|', ' ');
    std::istringstream words(text);
    f32 at = firstBeat, beats = 1;
    for (std::string word; words >> word; at += beats) {
        if (const usize colon = word.find(':'); colon != word.npos)
            beats = std::strtof(word.c_str() + colon + 1, nullptr);
        if (word[0] == '-') continue;
        const char * name = word.c_str();
        const i32 tone = ReadTone(&name);
        // The first beat of a bar leads.
        const bool isFirst = std::fmod(at, static_cast<f32>(beatsPerBar)) < 0.01f;
        mix->Add(instrument(Hertz(tone, *name - '0'), beats * beat), at * beat,
                 loudness * (isFirst ? 1.0f : 0.85f), pan);
    }
}

struct Chord {
    i32 tones[3];
    explicit Chord(const std::string & name) {
        const char * text = name.c_str();
        const i32 root = ReadTone(&text);
        const bool isMinor = *text == 'm';
        tones[0] = root;
        tones[1] = root + (isMinor ? 3 : 4);
        tones[2] = root + 7;
    }
    f32 Step(u32 step) const {  // as in PlayChords
        constexpr i32 OCTAVE = 3;
        if (step < 2) return Hertz(tones[step * 2], OCTAVE - 1);
        return Hertz(tones[(step - 2) % 3], OCTAVE + static_cast<i32>((step - 2) / 3));
    }
};

void Score::PlayChords(const Instrument & instrument, const char * chords, const char * steps, f32 loudness,
                       f32 pan, f32 ring) const {
    std::istringstream words(chords);
    const usize count = std::strlen(steps);
    const f32 bar = beat * static_cast<f32>(beatsPerBar);
    u32 number = 0;
    for (std::string word; words >> word; ++number) {
        const Chord chord(word);
        for (usize i = 0; i < count; ++i) {
            if (steps[i] == '.') continue;
            const f32 at = static_cast<f32>(number) + static_cast<f32>(i) / static_cast<f32>(count);
            const f32 touch = i == 0 ? 1.0f : 0.7f + 0.06f * static_cast<f32>((number * 7 + i * 3) % 5);
            const f32 hand = 0.004f * static_cast<f32>((number * 5 + i * 11) % 4);  // no two are quite even
            mix->Add(instrument(chord.Step(static_cast<u32>(steps[i] - '0')), ring), at * bar + hand,
                     loudness * touch, pan);
        }
    }
}

void Score::HoldChords(const Instrument & instrument, const char * chords, f32 loudness) const {
    std::istringstream words(chords);
    const f32 bar = beat * static_cast<f32>(beatsPerBar);
    u32 number = 0;
    for (std::string word; words >> word; ++number) {
        const Chord chord(word);
        for (const u32 step : {2u, 4u, 6u})
            mix->Add(instrument(chord.Step(step), bar), static_cast<f32>(number) * bar, loudness,
                     0.3f * (static_cast<f32>(step) - 4));
    }
}
