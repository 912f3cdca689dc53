// cmpformat.h - the format of compressed streams.
//
//     method           4 bits: 0 dictionary, 1 delta
//     window minimum   4 bits: the minimum length of a window match, minus 1
//     delta minimum    4 bits: the minimum length of a delta match, minus 1; only with method 1
//     blocks           until the output is full; there is no end marker
//
// A block consists of the code tables of its alphabets (cmphuff.h), its size in 4 bits, and that many symbols. The
// last block may have fewer:
//
//     symbols  0..255    a literal byte
//              256..284  a window match: length code, extra bits, distance code, extra bits
//              285..313  a delta match: length code, extra bits, offset code, extra bits
//
// A window match copies earlier output, and may overlap its own result. A delta match copies from the older copy. Its
// offset is relative to the position that corresponds to the current end of the output (CmpDeltaTrack), so unchanged
// data has offset 0.
#pragma once
#include "host/types.h"

enum CmpMethod : u32 {
    CMP_METHOD_DICT,
    CMP_METHOD_DELTA,
};

static constexpr u32 CMP_HEADER_FIELD_BITS = 4;  // size of the method, of the minimums and of the block size
static constexpr u32 CMP_FIRST_WINDOW_SYMBOL = 256;
static constexpr u32 CMP_FIRST_DELTA_SYMBOL = 285;
static constexpr u32 CMP_SYMBOLS = 314;
static constexpr u32 CMP_BLOCK_UNIT = 4096;  // unit of the stored block size

static constexpr u32 CMP_LENGTH_CODES = 29;
static constexpr u32 CMP_LENGTH_MAX = 255;  // excluding the minimum
static constexpr u32 CMP_LENGTH_BASE[CMP_LENGTH_CODES] = {0,  1,  2,  3,   4,   5,   6,   7,   8,  10,
                                                          12, 14, 16, 20,  24,  28,  32,  40,  48, 56,
                                                          64, 80, 96, 112, 128, 160, 192, 224, 255};
static constexpr u32 CMP_LENGTH_EXTRA_BITS[CMP_LENGTH_CODES] = {0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2,
                                                                2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 0};

// Distances and offsets use the same codes: 0 to 3, then two for each power of two. The distance of a window match is
// its value + 1. An offset code is twice the code of its magnitude, plus 1 if the offset is not positive.
static constexpr u32 CMP_WINDOW_SIZE = 32768;
static constexpr u32 CMP_DISTANCE_CODES = 30;
static constexpr u32 CMP_OFFSET_CODES = 124;

static constexpr u32 CmpDistanceExtraBits(u32 code) { return code < 4 ? 0 : code / 2 - 1; }
static constexpr u32 CmpDistanceBase(u32 code) { return code < 4 ? code : (2 + code % 2) << (code / 2 - 1); }

// Tracks which position in the older copy corresponds to the end of the output. It advances with the output. A delta
// match near the previous one moves it to the end of that match, since data was probably inserted or removed there; a
// distant match does not.
struct CmpDeltaTrack {
    u32 expected = 0;
    u32 lastMatch = 0;

    void Advance(u32 bytes) { expected += bytes; }
    // The new value of `expected` after a match.
    u32 ExpectedAfter(u32 position, u32 length, u32 maxLength) const {
        const u32 forwardDistance = position - lastMatch, backwardDistance = lastMatch - position;
        return forwardDistance <= maxLength || backwardDistance <= maxLength ? position + length
                                                                             : expected + length;
    }
    void Match(u32 position, u32 length, u32 maxLength) {
        expected = ExpectedAfter(position, length, maxLength);
        lastMatch = position;
    }
};
