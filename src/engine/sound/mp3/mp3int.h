// mp3int.h - the steps of decoding a frame, in this order. mp3api.cpp finds the frame and calls the other files.
//
//   mp3spectrum.cpp  main data -> scale factors and quantised values -> spectrum of each channel
//   mp3stereo.cpp    joint stereo -> left and right
//   mp3synth.cpp     reorders short blocks, reduces aliases, spectrum -> subbands -> samples
#pragma once
#include "engine/sound/mp3/mp3api.h"
#include "engine/sound/mp3/mp3tables.h"
#include <cstring>

constexpr u32 MP3_START = 1, MP3_STOP = 3;  // the block types before and after short windows
constexpr u32 MP3_SHORT = 2;                // the block type with three short windows
constexpr u32 MP3_MIXED_LINES = 36;         // lines at the start of a mixed block that belong to a long one
constexpr u32 MP3_FIRST_MIXED_BAND = 3;     // first short band of a mixed block

// Reads the highest bits first. Eight bytes must be readable at the position.
struct Mp3Bits {
    const u8 * data;
    u32 position;

    u64 Peek() const {  // at least 57 valid bits, starting at the highest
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

inline u32 Mp3Version(const Mp3Header & header) { return header.isMpeg1 ? 0 : header.isMpeg25 ? 2 : 1; }
inline const Mp3Bands & Mp3GetBands(const Mp3Header & header) {
    return MP3_BANDS[Mp3Version(header)][header.rateIndex];
}

void Mp3SpectrumStartup();
// Fills the whole spectrum. A short block is stored band by band, with its three windows one after the other. Returns
// the number of lines before the zeros at the end.
u32 Mp3ReadSpectrum(Mp3Stream * stream, u32 granule, u32 channel, Mp3Bits * bits, f32 spectrum[MP3_LINES]);

void Mp3Stereo(const Mp3Stream & stream, u32 granule, f32 left[MP3_LINES], f32 right[MP3_LINES]);

void Mp3SynthStartup();
void Mp3SynthUseSimd(bool use);  // false: uses the plain version, which has the same results
// Overwrites the spectrum. lines: number of lines before the zeros at its end.
void Mp3Synthesize(Mp3Stream * stream, u32 granule, u32 channel, f32 spectrum[MP3_LINES], u32 lines,
                   i16 samples[MP3_LINES]);
