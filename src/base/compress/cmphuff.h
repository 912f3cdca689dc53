// cmphuff.h - canonical prefix codes for the alphabets of the compression.
//
// A code is fixed by the length that each symbol's code has, so only the lengths are stored. The
// shortest codes have the highest values, and of two codes of one length the lower symbol has the
// higher value: sorted by length and symbol, the codes go down from "all ones" without a gap.
//
// A symbol that is the only one of its alphabet needs no bits at all.
#pragma once
#include "base/compress/cmpio.h"

static constexpr u32 HUFF_MAX_BITS = 31;
static constexpr u32 HUFF_MAX_SYMBOLS = 320;  // the largest alphabet has 314

// --- Writing

struct HuffCode {
    u32 bitCount;
    u32 value;
};

struct HuffEncodeTable {
    HuffCode codes[HUFF_MAX_SYMBOLS];  // of symbols that occur
};

// Makes the best code for how often each symbol occurs, and stores it in the stream.
void HuffBuild(HuffEncodeTable * table, const u32 * frequencies, u32 symbols, CmpBitWriter * writer);

inline void HuffWriteSymbol(const HuffEncodeTable & table, CmpBitWriter * writer, u32 symbol) {
    writer->Write(table.codes[symbol].value, table.codes[symbol].bitCount);
}

// --- Reading
//
// What a symbol means is a word of the caller's, so that one look into the table gives all that a
// decoder wants to know: the extra bits that follow the code, and the value that they are added to.
// An entry is the word plus the length of the code, so that its lowest field becomes the number of
// bits to skip for both.

static constexpr u32 HUFF_SKIP_MASK = 63;
static constexpr u32 HuffWord(u32 value, u32 extraBits) { return value << 16 | extraBits << 6 | extraBits; }
inline u32 HuffValue(u32 entry) { return entry >> 16; }
inline u32 HuffExtraBits(u32 entry) { return entry >> 6 & 31; }

static constexpr u32 HUFF_NO_CODE = HUFF_SKIP_MASK;  // the entry of bits that no code begins with

struct HuffDecodeTable {
    static constexpr u32 DIRECT_BITS = 10;
    struct LongCodes {  // those of one length beyond DIRECT_BITS
        u32 lowest;     // the lowest code, its first bit on top
        u32 last;       // where its entry stands in longEntries
        u32 bitCount;
    };
    u32 direct[1 << DIRECT_BITS];                          // by the next bits of the stream
    LongCodes longCodes[HUFF_MAX_BITS - DIRECT_BITS + 1];  // by length; behind the last, bitCount is 0
    u32 longEntries[HUFF_MAX_SYMBOLS];
};

// Reads the code of an alphabet with a word for each of its symbols. False when it is none.
bool HuffReadTable(HuffDecodeTable * table, CmpBitReader * reader, const u32 * words, u32 symbols);

u32 HuffFindLong(const HuffDecodeTable & table, u32 bits);

// The entry of the next symbol; the caller skips the code.
inline u32 HuffDecodeSymbol(const HuffDecodeTable & table, u64 bits) {
    const u32 entry = table.direct[bits >> (64 - HuffDecodeTable::DIRECT_BITS)];
    return entry != HUFF_NO_CODE ? entry : HuffFindLong(table, static_cast<u32>(bits >> 32));
}
