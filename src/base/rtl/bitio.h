// bitio.h - bit streams: fields of up to 32 bits, packed without gaps.
//
// Used for template codes, stored preferences and the saved state of the user interface. Bytes and values begin with
// their lowest bit. (Compressed data uses its own bit stream, base/compress/cmpio.h.)
//
// A reader never reads past the end of its data: missing bits are zero, and `error` is set and stays set. So read a
// complete record first, and check `error` once afterwards.
#pragma once
#include "base/rtl/array.h"

struct BitReader {
    u32 error = 0;
    u32 bufferedBitCount = 0;
    u64 bufferedBits = 0;  // bits taken from the data but not read yet; the next one is the lowest
    const u8 * cursor = nullptr;
    const u8 * start = nullptr;
    const u8 * end = nullptr;
};

void BitReaderInit(BitReader * reader, const void * data, u32 bytes);
inline void BitReaderInitArray(BitReader * reader, const TArray<u8> & data) {
    BitReaderInit(reader, data.Data(), data.Count());
}
inline void BitReaderClear(BitReader * reader) { *reader = {}; }

u32 BitReaderRead(BitReader * reader, u32 bitCount);       // bitCount: 0 to 32
inline u32 BitReaderBytesRead(const BitReader & reader) {  // counts a partly read byte
    return static_cast<u32>(reader.cursor - reader.start);
}
inline bool BitReaderAtEnd(const BitReader & reader) {
    return !reader.bufferedBitCount && reader.cursor == reader.end;
}

struct BitWriter {
    u32 bufferedBitCount = 0;
    u64 bufferedBits = 0;  // the bits of the incomplete byte
    TArray<u8> * target = nullptr;
};

inline void BitWriterInitArray(BitWriter * writer, TArray<u8> * target) {  // the writer appends
    *writer = {0, 0, target};
}
inline void BitWriterClear(BitWriter * writer) { *writer = {}; }

void BitWriterWrite(BitWriter * writer, u32 bitCount, u32 value);  // value must fit in bitCount bits
void BitWriterFlush(BitWriter * writer);                           // pads the last byte with zeros
