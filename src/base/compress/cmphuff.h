// cmphuff.h - canonical Huffman codes for the alphabets of the compression.
//
// The code lengths determine the codes, so only the lengths are stored. Shorter codes have higher values, and among
// codes of the same length the lower symbol has the higher value. Sorted by length and symbol, the codes descend from
// "all ones" without a gap.
//
// If only one symbol of an alphabet occurs, its code has no bits.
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
    HuffCode codes[HUFF_MAX_SYMBOLS];  // valid for symbols that occur
};

// Builds the optimal code for the given frequencies, and writes its table to the stream.
void HuffBuild(HuffEncodeTable * table, const u32 * frequencies, u32 symbolCount, CmpBitWriter * writer);

inline void HuffWriteSymbol(const HuffEncodeTable & table, CmpBitWriter * writer, u32 symbol) {
    writer->Write(table.codes[symbol].value, table.codes[symbol].bitCount);
}

// --- Reading
//
// The caller assigns an entry to each symbol, so that one table lookup returns all that a decoder needs: the number
// of extra bits after the code, and the value to which they are added. The decode table adds the length of the code,
// so the lowest field of its entries is the number of bits of code and extra bits together.

static constexpr u32 HUFF_SKIP_MASK = 63;
static constexpr u32 HuffMakeEntry(u32 value, u32 extraBits = 0) {
    return value << 16 | extraBits << 6 | extraBits;
}
inline u32 HuffValue(u32 entry) { return entry >> 16; }
inline u32 HuffExtraBits(u32 entry) { return entry >> 6 & 31; }

static constexpr u32 HUFF_NO_CODE = HUFF_SKIP_MASK;  // entry for bits that are not the start of any code

struct HuffDecodeTable {
    static constexpr u32 DIRECT_BITS = 10;
    struct LongCodes {  // codes longer than DIRECT_BITS, one record per length
        u32 lowest;     // the lowest code, aligned to the top bit
        u32 last;       // index of its entry in longEntries
        u32 bitCount;
    };
    u32 direct[1 << DIRECT_BITS];                          // by the next DIRECT_BITS bits of the stream
    LongCodes longCodes[HUFF_MAX_BITS - DIRECT_BITS + 1];  // ends with bitCount 0
    u32 longEntries[HUFF_MAX_SYMBOLS];
};

// Reads the code table of an alphabet. `entries` has the caller's entry for each symbol. False: invalid data.
bool HuffReadTable(HuffDecodeTable * table, CmpBitReader * reader, const u32 * entries, u32 symbolCount);

u32 HuffFindLongCode(const HuffDecodeTable & table, u32 bits);

// Returns the entry of the next symbol, without skipping its code.
inline u32 HuffDecodeSymbol(const HuffDecodeTable & table, u64 bits) {
    const u32 entry = table.direct[bits >> (64 - HuffDecodeTable::DIRECT_BITS)];
    return entry != HUFF_NO_CODE ? entry : HuffFindLongCode(table, static_cast<u32>(bits >> 32));
}
