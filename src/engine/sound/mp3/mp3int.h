// mp3int.h - the steps of a frame, in their order: mp3api.cpp finds it and calls the others.
//
//   mp3spectrum.cpp  main data -> scale factors and quantised values -> the spectrum of each channel
//   mp3stereo.cpp    joint stereo -> left and right
//   mp3synth.cpp     short blocks in order, aliases taken out, spectrum -> subbands -> samples
#pragma once
#include "engine/sound/mp3/mp3api.h"
#include "engine/sound/mp3/mp3tables.h"
#include <cstring>

constexpr u32 MP3_SHORT = 2;             // the block type with three short windows
constexpr u32 MP3_MIXED_LINES = 36;      // a mixed block begins with as many lines of a long one
constexpr u32 MP3_FIRST_MIXED_BAND = 3;  // and its short bands with this

// Reads the highest bits first. Whoever uses it sees to it that eight bytes can be read at the position.
struct Mp3Bits {
    const u8 * data;
    u32 position;

    u64 Peek() const {  // 57 bits at least, from the highest down
        u64 bytes;
        std::memcpy(&bytes, data + position / 8, sizeof(bytes));
        return __builtin_bswap64(bytes) << (position & 7);
    }
    u32 Read(u32 bits) {  // 0 to 32
        const u64 window = Peek();
        position += bits;
        return static_cast<u32>(window >> 1 >> (63 - bits));
    }
    bool ReadFlag() { return Read(1) != 0; }
};

inline u32 Mp3Version(const Mp3Header & header) { return header.mpeg1 ? 0 : header.mpeg25 ? 2 : 1; }
inline const Mp3Bands & Mp3GetBands(const Mp3Header & header) {
    return MP3_BANDS[Mp3Version(header)][header.rateIndex];
}

void Mp3SpectrumStartup();
// Fills the whole spectrum, a short block band by band with its windows one behind the other. Gives the
// number of lines in front of the zeros at its end.
u32 Mp3ReadSpectrum(Mp3Stream * stream, u32 granule, u32 channel, Mp3Bits * bits, f32 spectrum[MP3_LINES]);

void Mp3Stereo(const Mp3Stream & stream, u32 granule, f32 left[MP3_LINES], f32 right[MP3_LINES]);

void Mp3SynthStartup();
void Mp3SynthUseSimd(bool use);  // else the plain form, with the same samples
// Uses the spectrum up as it goes. lines: those in front of the zeros at its end.
void Mp3Synthesize(Mp3Stream * stream, u32 granule, u32 channel, f32 spectrum[MP3_LINES], u32 lines,
                   i16 samples[MP3_LINES]);
