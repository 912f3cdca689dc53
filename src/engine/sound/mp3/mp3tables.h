// mp3tables.h - tables that the MP3 format defines.
#pragma once
#include "host/types.h"

// A Huffman code for pairs of values (x << 4 | y) or for quadruples of bits (v << 3 | w << 2 | x << 1 | y).
struct Mp3Code {
    u8 value;
    u8 bitCount;
    u32 bitPattern;
};
struct Mp3CodeBook {
    const Mp3Code * codes;
    u32 count;
};
enum : u32 {
    MP3_BOOK_QUADRUPLES = 15,
    MP3_BOOKS
};

extern const i32 MP3_WINDOW[512];  // synthesis window, multiplied by 65536
extern const Mp3CodeBook MP3_CODE_BOOKS[MP3_BOOKS];

constexpr u8 MP3_NO_BOOK = 0xFF;  // all values are 0

struct Mp3PairTable {  // a frame selects one for each region
    u8 book;
    u8 extraBits;  // number of bits after a value of 15
};
extern const Mp3PairTable MP3_PAIR_TABLES[32];

struct Mp3Bands {  // start of each scale factor band
    u16 longBandStarts[23];
    u16 shortBandStarts[14];  // counted in lines of one window
};
extern const Mp3Bands MP3_BANDS[3][3];  // MPEG-1, MPEG-2, MPEG-2.5; by rate

extern const u16 MP3_RATES[3][3];
extern const u16 MP3_BITRATES[2][15];  // kbit/s; MPEG-2, MPEG-1
extern const u8 MP3_SCALE_BITS[16][2];
extern const u8 MP3_PREEMPHASIS[22];
// Number of scale factors in the four groups of an MPEG-2 granule. Index: layout; long, short or mixed block; group.
extern const u8 MP3_SCALE_COUNTS[6][3][4];
