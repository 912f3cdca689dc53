#include "base/compress/cmpdecode.h"
#include "base/compress/cmpformat.h"
#include "base/compress/cmphuff.h"
#include <algorithm>
#include <array>

// Decoder values of the symbols. Literals set the top bit, so that a sign test detects them. For offsets the value is
// the offset code.
static constexpr u32 VALUE_LITERAL = 0x8000;
static constexpr u32 VALUE_DELTA = 0x4000;
static constexpr u32 VALUE_LENGTH = 0x3FFF;

static constexpr auto SYMBOL_ENTRIES = [] {
    std::array<u32, CMP_SYMBOLS> entries = {};
    for (u32 byte = 0; byte < 256; ++byte) entries[byte] = HuffMakeEntry(VALUE_LITERAL | byte);
    for (u32 code = 0; code < CMP_LENGTH_CODES; ++code) {
        entries[CMP_FIRST_WINDOW_SYMBOL + code] =
            HuffMakeEntry(CMP_LENGTH_BASE[code], CMP_LENGTH_EXTRA_BITS[code]);
        entries[CMP_FIRST_DELTA_SYMBOL + code] =
            HuffMakeEntry(VALUE_DELTA | CMP_LENGTH_BASE[code], CMP_LENGTH_EXTRA_BITS[code]);
    }
    return entries;
}();
static constexpr auto DISTANCE_ENTRIES = [] {
    std::array<u32, CMP_DISTANCE_CODES> entries = {};
    for (u32 code = 0; code < CMP_DISTANCE_CODES; ++code)
        entries[code] = HuffMakeEntry(CmpDistanceBase(code), CmpDistanceExtraBits(code));
    return entries;
}();
static constexpr auto OFFSET_ENTRIES = [] {
    std::array<u32, CMP_OFFSET_CODES> entries = {};
    // An offset code is 2 * DISTANCE_CODE + SIGN.
    for (u32 code = 0; code < CMP_OFFSET_CODES; ++code)
        entries[code] = HuffMakeEntry(code, CmpDistanceExtraBits(code / 2));
    return entries;
}();

struct DecodeTables {
    HuffDecodeTable symbols;
    HuffDecodeTable distances;
    HuffDecodeTable offsets;
};

namespace {
struct Output {
    u8 * start;
    u8 * cursor;
    u8 * end;
};
}  // namespace

struct DeltaSource {
    const u8 * data;
    u32 bytes;
    u32 minLength;  // minimum length of a delta match
    CmpDeltaTrack track;
};

// Skips the code and its extra bits, and returns the extra bits.
static inline u32 ReadExtraBits(CmpBitReader * reader, u32 entry) {
    const u32 extraBits = HuffExtraBits(entry);
    u32 skipBits = entry & HUFF_SKIP_MASK;
    if (skipBits > 32) [[unlikely]] {  // Refill guarantees only 32 bits
        reader->Skip(skipBits - extraBits);
        reader->Refill();
        skipBits = extraBits;
    }
    // Two shifts to the right, because a single one by 64 bits would be undefined.
    const u64 extra = (reader->Peek() << (skipBits - extraBits)) >> 1 >> (63 - extraBits);
    reader->Skip(skipBits);
    return static_cast<u32>(extra);
}

static constexpr u32 COPY_SLACK = 16;

// Copies from `distance` bytes back in the output. If there is enough space after the match, it copies whole words,
// and may write past its end: later output overwrites that.
static inline void CopyFromWindow(u8 * dest, u32 distance, u32 length, u8 * outputEnd) {
    const u8 * source = dest - distance;
    u8 * const copyEnd = dest + length;
    if (static_cast<usize>(outputEnd - copyEnd) < COPY_SLACK) {  // the faster loops write beyond copyEnd
        while (dest != copyEnd) *dest++ = *source++;
        return;
    }
    if (distance >= 16) {
        do {
            std::memcpy(dest, source, 16);
            dest += 16, source += 16;
        } while (dest < copyEnd);
    } else if (distance == 1) {
        std::memset(dest, *source, length);
    } else {
        // Each word contains at least `distance` correct bytes; the next word starts after them.
        const u32 step = std::min(distance, 8u);
        do {
            u64 word;
            std::memcpy(&word, source, 8);
            std::memcpy(dest, &word, 8);
            dest += step, source += step;
        } while (dest < copyEnd);
    }
}

static bool CopyFromOldData(DeltaSource * source, u8 * dest, u32 length, u32 offsetCode, u32 extra) {
    const u32 magnitude = CmpDistanceBase(offsetCode / 2) + extra;
    // Odd codes: before the expected position.
    const u32 position = source->track.expected + (offsetCode % 2 ? 0 - magnitude : magnitude);
    if (u64{position} + length > source->bytes) return false;
    std::memcpy(dest, source->data + position, length);
    source->track.Match(position, length, source->minLength + CMP_LENGTH_MAX);
    return true;
}

// Decodes up to maxSymbols symbols, or fewer if the output is full.
template <CmpMethod METHOD>
static bool DecodeBlock(const DecodeTables & tables, CmpBitReader * input, Output * output,
                        DeltaSource * deltaSource, u32 minWindowLength, u32 maxSymbols) {
    CmpBitReader reader = *input;  // local copies, which the compiler can keep in registers
    u8 * dest = output->cursor;
    u8 * const end = output->end;
    for (; maxSymbols && dest != end; --maxSymbols) {
        reader.Refill();
        u32 entry = HuffDecodeSymbol(tables.symbols, reader.Peek());
        if (static_cast<i32>(entry) < 0) {
            reader.Skip(entry & HUFF_SKIP_MASK);
            *dest++ = static_cast<u8>(HuffValue(entry));
            if constexpr (METHOD == CMP_METHOD_DELTA) deltaSource->track.Advance(1);
            continue;
        }
        if (entry == HUFF_NO_CODE) return false;

        const bool isDelta = METHOD == CMP_METHOD_DELTA && HuffValue(entry) & VALUE_DELTA;
        const u32 length = (HuffValue(entry) & VALUE_LENGTH) + ReadExtraBits(&reader, entry) +
                           (isDelta ? deltaSource->minLength : minWindowLength);
        if (length > static_cast<usize>(end - dest)) return false;

        reader.Refill();
        entry = HuffDecodeSymbol(isDelta ? tables.offsets : tables.distances, reader.Peek());
        if (entry == HUFF_NO_CODE) return false;
        const u32 extra = ReadExtraBits(&reader, entry);
        if (isDelta) {
            if (!CopyFromOldData(deltaSource, dest, length, HuffValue(entry), extra)) return false;
        } else {
            const u32 distance = HuffValue(entry) + extra + 1;
            if (distance > static_cast<usize>(dest - output->start)) return false;
            CopyFromWindow(dest, distance, length, end);
            if constexpr (METHOD == CMP_METHOD_DELTA) deltaSource->track.Advance(length);
        }
        dest += length;
    }
    *input = reader;
    output->cursor = dest;
    return true;
}

template <CmpMethod METHOD>
static bool DecodeBlocks(CmpBitReader reader, Output output, const u8 * oldData, u32 oldBytes) {
    DecodeTables tables;
    const u32 minWindowLength = reader.Read(CMP_HEADER_FIELD_BITS) + 1;
    DeltaSource deltaSource = {
        oldData, oldBytes, METHOD == CMP_METHOD_DELTA ? reader.Read(CMP_HEADER_FIELD_BITS) + 1 : 0, {}};
    while (output.cursor != output.end) {
        const u32 symbolCount = METHOD == CMP_METHOD_DELTA ? CMP_SYMBOLS : CMP_FIRST_DELTA_SYMBOL;
        if (!HuffReadTable(&tables.symbols, &reader, SYMBOL_ENTRIES.data(), symbolCount) ||
            !HuffReadTable(&tables.distances, &reader, DISTANCE_ENTRIES.data(), CMP_DISTANCE_CODES))
            return false;
        if (METHOD == CMP_METHOD_DELTA &&
            !HuffReadTable(&tables.offsets, &reader, OFFSET_ENTRIES.data(), CMP_OFFSET_CODES))
            return false;
        const u32 blockSymbolCount = (reader.Read(CMP_HEADER_FIELD_BITS) + 1) * CMP_BLOCK_UNIT;
        if (!DecodeBlock<METHOD>(tables, &reader, &output, &deltaSource, minWindowLength, blockSymbolCount))
            return false;
        if (reader.IsOverrun()) return false;
    }
    return true;
}

bool CmpDecodeDict(CmpBitReader reader, u8 * start, u8 * end) {
    return DecodeBlocks<CMP_METHOD_DICT>(reader, {start, start, end}, nullptr, 0);
}

bool CmpDecodeDelta(CmpBitReader reader, u8 * start, u8 * end, const u8 * oldData, u32 oldBytes) {
    return DecodeBlocks<CMP_METHOD_DELTA>(reader, {start, start, end}, oldData, oldBytes);
}
