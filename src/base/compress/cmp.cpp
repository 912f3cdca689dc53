/*
 * Encodes data by one of two methods and decodes it again, keeping a raw copy where encoding gains
 * too little. The first field of an encoded stream names the method, and the chosen encoder or
 * decoder carries on in the same bit stream. Raw data has no such field: its only mark is that
 * both sizes are equal.
 */
#include "base/compress/cmp.h"
#include "base/compress/cmpdecode.h"
#include "base/compress/cmpdict.h"
#include "base/compress/cmpformat.h"
#include "base/rtl/log.h"

// Ranges that merely touch count as disjoint, and so does a null b of 0 bytes.
static bool AreDisjoint(const void * a, u32 aBytes, const void * b, u32 bBytes) {
    const uptr aStart = reinterpret_cast<uptr>(a), bStart = reinterpret_cast<uptr>(b);
    return aStart + aBytes <= bStart || bStart + bBytes <= aStart;
}

void CmpCompress(void * output, u32 * outputBytes, const void * source, u32 sourceBytes, const void * oldData,
                 u32 oldBytes, u32 flags) {
    ASSERT(!flags);
    ASSERT(AreDisjoint(output, sourceBytes, source, sourceBytes));
    ASSERT(!oldData || AreDisjoint(output, sourceBytes, oldData, oldBytes));

    const u8 * sourceData = static_cast<const u8 *>(source);
    CmpBitWriter writer(output, sourceBytes);
    // Old data of a very different size would not help.
    if (oldData && 2 * u64{oldBytes} >= sourceBytes && 2 * u64{sourceBytes} >= oldBytes) {
        // For 1000 source bytes, old copies of 500 to 2000 bytes get here.
        writer.Write(CMP_METHOD_DELTA, CMP_HEADER_FIELD_BITS);
        CmpEncodeDelta(&writer, sourceData, sourceBytes, static_cast<const u8 *>(oldData), oldBytes);
    } else {
        writer.Write(CMP_METHOD_DICT, CMP_HEADER_FIELD_BITS);
        CmpEncodeDict(&writer, sourceData, sourceBytes);
    }
    *outputBytes = writer.Finish();
    // Of 100 source bytes, a result of 96 is kept, but 97 is replaced by a raw copy. An empty
    // source also ends up raw, with size 0.
    constexpr u32 MIN_SAVED_BYTES = 4;
    // Compression saves too little, or the output buffer is full.
    if (u64{*outputBytes} + MIN_SAVED_BYTES > sourceBytes) {
        if (sourceBytes) std::memcpy(output, source, sourceBytes);
        *outputBytes = sourceBytes;
    }
}

// The reader is passed on by value after the method is read, so the decoder starts at the field
// behind it.
static bool DecodeByMethod(CmpBitReader reader, u8 * output, u8 * outputEnd, const u8 * oldData,
                           u32 oldBytes) {
    switch (reader.Read(CMP_HEADER_FIELD_BITS)) {
    case CMP_METHOD_DICT: return CmpDecodeDict(reader, output, outputEnd);
    case CMP_METHOD_DELTA: return CmpDecodeDelta(reader, output, outputEnd, oldData, oldBytes);
    }
    return false;
}

bool CmpDecompress(void * output, u32 outputBytes, const void * compressed, u32 compressedBytes,
                   const void * oldData, u32 oldBytes) {
    ASSERT(compressedBytes <= outputBytes);
    ASSERT(oldData || !oldBytes);
    ASSERT(AreDisjoint(output, outputBytes, compressed, compressedBytes));
    ASSERT(AreDisjoint(output, outputBytes, oldData, oldBytes));
    // Must come before any header is read, since raw data has none.
    if (compressedBytes == outputBytes) {
        if (outputBytes) std::memcpy(output, compressed, outputBytes);
        return true;
    }
    u8 * start = static_cast<u8 *>(output);
    if (DecodeByMethod(CmpBitReader(compressed, compressedBytes), start, start + outputBytes,
                       static_cast<const u8 *>(oldData), oldBytes))
        return true;
    LogMsg(LOG_ERROR, "CmpDecompress(): corrupt data");
    return false;
}
