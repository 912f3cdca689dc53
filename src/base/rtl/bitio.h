// bitio.h - fields of any width up to 32 bits, packed without gaps into bytes.
//
// Template codes, preference records and the user interface's saved data are written so: the first
// bit is the lowest of the first byte, and a value begins with its lowest bit. (The compression has
// a stream of its own, base/compress/cmpio.h.)
//
// A reader never reads past its data: what is missing reads as zeros and sets `error`, which stays.
// So a whole record is read first and `error` is looked at once.
#pragma once
#include "base/rtl/array.h"

struct BitReader {
    u32 error = 0;
    u32 rackBitCount = 0;
    u64 rackData = 0;  // bits taken from the data and not yet read, the next one lowest
    const u8 * cursor = nullptr;
    const u8 * start = nullptr;
    const u8 * end = nullptr;
};

void BitReaderInit(BitReader * reader, const void * data, u32 bytes);
inline void BitReaderInitArray(BitReader * reader, const TArray<u8> & data) {
    BitReaderInit(reader, data.Data(), data.Count());
}
inline void BitReaderClear(BitReader * reader) { *reader = {}; }

u32 BitReaderRead(BitReader * reader, u32 bitCount);       // 0 to 32
inline u32 BitReaderBytesRead(const BitReader & reader) {  // a byte counts with its first bit
    return static_cast<u32>(reader.cursor - reader.start);
}
inline bool BitReaderAtEnd(const BitReader & reader) {
    return !reader.rackBitCount && reader.cursor == reader.end;
}

struct BitWriter {
    u32 rackBitCount = 0;
    u64 rackData = 0;  // the bits of the byte that is not full yet
    TArray<u8> * target = nullptr;
};

inline void BitWriterInitArray(BitWriter * writer, TArray<u8> * target) {
    *writer = {0, 0, target};
}  // appends
inline void BitWriterClear(BitWriter * writer) { *writer = {}; }

void BitWriterWrite(BitWriter * writer, u32 bitCount, u32 value);  // the value fits in its bits
void BitWriterFlush(BitWriter * writer);                           // completes the last byte with zeros
