// cmpformat.h - what a compressed stream is made of.
//
//     method           4 bits: 0 dictionary, 1 delta
//     window minimum   4 bits: the shortest window match, less 1
//     delta minimum    4 bits: the shortest delta match, less 1; only with method 1
//     blocks           until the output is full; there is no end mark
//
// A block is the codes of its alphabets (cmphuff.h), its size in 4 bits, and as many symbols as that
// says, or fewer at the end of the output:
//
//     symbols  0..255    a byte of the output
//              256..284  a window match: length code, extra bits, distance code, extra bits
//              285..313  a delta match: length code, extra bits, offset code, extra bits
//
// A window match repeats what the output holds some bytes back, and may run into itself. A delta
// match copies from the older copy. Its offset counts from the place in the older copy that
// corresponds to the current end of the output (CmpDeltaTrack), so an unchanged rest costs nothing.
#pragma once
#include "host/types.h"

enum CmpMethod : u32 {
    CMP_METHOD_DICT,
    CMP_METHOD_DELTA,
};

static constexpr u32 CMP_FIRST_WINDOW_SYMBOL = 256;
static constexpr u32 CMP_FIRST_DELTA_SYMBOL = 285;
static constexpr u32 CMP_SYMBOLS = 314;
static constexpr u32 CMP_BLOCK_UNIT = 4096;  // a block's size counts in these, less 1

static constexpr u32 CMP_LENGTH_CODES = 29;
static constexpr u32 CMP_LENGTH_MAX = 255;  // beyond the minimum
static constexpr u32 CMP_LENGTH_BASE[CMP_LENGTH_CODES] = {0,  1,  2,  3,   4,   5,   6,   7,   8,  10,
                                                          12, 14, 16, 20,  24,  28,  32,  40,  48, 56,
                                                          64, 80, 96, 112, 128, 160, 192, 224, 255};
static constexpr u32 CMP_LENGTH_EXTRA_BITS[CMP_LENGTH_CODES] = {0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2,
                                                                2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 0};

// Distances and offsets share one series of codes: 0 to 3, then two for each power of two. A window
// match lies its value + 1 bytes back. An offset code is twice the magnitude's, plus 1 when the
// offset is not positive.
static constexpr u32 CMP_WINDOW_SIZE = 32768;
static constexpr u32 CMP_DISTANCE_CODES = 30;
static constexpr u32 CMP_OFFSET_CODES = 124;

static constexpr u32 CmpDistanceExtraBits(u32 code) { return code < 4 ? 0 : code / 2 - 1; }
static constexpr u32 CmpDistanceBase(u32 code) { return code < 4 ? code : (2 + code % 2) << (code / 2 - 1); }

// Where the older copy goes on for the current end of the output. It moves along with the output,
// and jumps behind a delta match that lies close to the one before: that is where the files differ
// by an insertion, while a match from far away is only a find.
struct CmpDeltaTrack {
    u32 expected = 0;
    u32 lastMatch = 0;

    void Advance(u32 bytes) { expected += bytes; }
    u32 After(u32 position, u32 length, u32 longest) const {  // expected, once that match is made
        const u32 ahead = position - lastMatch, behind = lastMatch - position;
        return ahead <= longest || behind <= longest ? position + length : expected + length;
    }
    void Match(u32 position, u32 length, u32 longest) {
        expected = After(position, length, longest);
        lastMatch = position;
    }
};
