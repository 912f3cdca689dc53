/*
 * Packs bit fields into bytes and back through a 64-bit buffer: the reader fetches a byte only
 * when a field needs it, and the writer appends bytes once they are complete, so BitWriterFlush
 * must follow the last field.
 */
#include "base/rtl/bitio.h"

static constexpr u32 MAX_BITS = 32;

static u64 GetLowBits(u32 bitCount) { return (u64{1} << bitCount) - 1; }

void BitReaderInit(BitReader * reader, const void * data, u32 bytes) {
    const u8 * start = static_cast<const u8 *>(data);
    *reader = {.cursor = start, .start = start, .end = start + bytes};
}

u32 BitReaderRead(BitReader * reader, u32 bitCount) {
    ASSERT(bitCount <= MAX_BITS);
    for (; reader->bufferedBitCount < bitCount; reader->bufferedBitCount += 8) {
        if (reader->cursor == reader->end) {
            // Bits still buffered become the low part of the value. Raising the count to bitCount
            // keeps the subtraction below from wrapping.
            reader->error = 1;
            reader->bufferedBitCount = bitCount;  // the missing bits are 0
            break;
        }
        reader->bufferedBits |= u64{*reader->cursor++} << reader->bufferedBitCount;
    }
    const u32 value = static_cast<u32>(reader->bufferedBits & GetLowBits(bitCount));
    reader->bufferedBits >>= bitCount;
    reader->bufferedBitCount -= bitCount;
    return value;
}

void BitWriterWrite(BitWriter * writer, u32 bitCount, u32 value) {
    ASSERT(writer->target);
    ASSERT(bitCount <= MAX_BITS);
    ASSERT(!(value & ~GetLowBits(bitCount)));
    writer->bufferedBits |= u64{value} << writer->bufferedBitCount;
    writer->bufferedBitCount += bitCount;
    // Leaves at most 7 bits, so the next call buffers no more than 7 + 32 = 39.
    for (; writer->bufferedBitCount >= 8; writer->bufferedBitCount -= 8, writer->bufferedBits >>= 8)
        writer->target->Add(static_cast<u8>(writer->bufferedBits));
}

void BitWriterFlush(BitWriter * writer) {
    ASSERT(writer->target);
    // With 3 bits pending, 5 zeros complete the byte; at a byte boundary nothing is added.
    if (writer->bufferedBitCount) BitWriterWrite(writer, 8 - writer->bufferedBitCount, 0);
}
