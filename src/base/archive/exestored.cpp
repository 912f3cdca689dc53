#include "base/archive/exestored.h"
#include "base/compress/cmp.h"

constexpr u32 TRAILER_COMPRESSED = 0x8001;  // its data is the unpacked size (u32)
constexpr u32 TRAILER_REQUIRED = 0x8000;    // flag: readers that do not know the type must reject the stream

struct TrailerRecord {
    u16 length;  // bytes, including this header
    u16 type;
};

struct CompressedRecord {
    TrailerRecord header;
    u32 contentBytes;
};
static_assert(sizeof(CompressedRecord) == 8);

// False: the trailer is damaged, or has an unknown required record. contentBytes is unchanged if the stream is not
// compressed.
static bool ParseTrailer(const u8 * trailer, u32 bytes, bool * isCompressed, u32 * contentBytes) {
    for (u32 offset = 0; offset < bytes;) {
        if (bytes - offset < sizeof(TrailerRecord)) return false;
        const auto record = MemLoad<TrailerRecord>(trailer + offset);
        if (record.length < sizeof(TrailerRecord) || record.length > bytes - offset) return false;
        if (record.type == TRAILER_COMPRESSED) {
            if (record.length != sizeof(CompressedRecord)) return false;
            *contentBytes = MemLoad<CompressedRecord>(trailer + offset).contentBytes;
            *isCompressed = true;
        } else if (record.type & TRAILER_REQUIRED) {
            return false;  // an unknown record that must not be ignored
        }
        offset += record.length;
    }
    return true;
}

ExeBuffer * BufferCreateCorrupt() {
    ExeBuffer * buffer = BufferCreate(0);
    buffer->status = BufferStatus::CORRUPT;
    return buffer;
}

ExeBuffer * BufferUnpack(ExeBuffer * stored) {
    // The last `extraBytes` bytes are the trailer, which describes the payload before it.
    if (stored->extraBytes > stored->bytes) return BufferCreateCorrupt();
    const u32 payloadBytes = stored->bytes - stored->extraBytes;
    u32 contentBytes = payloadBytes;
    bool isCompressed = false;
    if (!ParseTrailer(stored->Data() + payloadBytes, stored->extraBytes, &isCompressed, &contentBytes) ||
        contentBytes < payloadBytes || contentBytes > MAX_BUFFER_BYTES)
        return BufferCreateCorrupt();
    if (!isCompressed) return BufferCopy(stored->Data(), payloadBytes);
    ExeBuffer * content = BufferCreate(contentBytes);
    if (CmpDecompress(content->Data(), contentBytes, stored->Data(), payloadBytes)) return content;
    BufferRelease(content);
    return BufferCreateCorrupt();
}

ExeBuffer * BufferPack(const void * data, u32 bytes) {
    ExeBuffer * buffer = BufferCreate(bytes);
    u32 packedBytes = bytes;
    if (bytes) CmpCompress(buffer->Data(), &packedBytes, data, bytes);
    if (packedBytes + sizeof(CompressedRecord) > bytes) {  // compression saves less than its record takes
        MemCopy(buffer->Data(), data, bytes);
        return buffer;
    }
    MemStore(buffer->Data() + packedBytes,
             CompressedRecord{{sizeof(CompressedRecord), TRAILER_COMPRESSED}, bytes});
    buffer->bytes = packedBytes + sizeof(CompressedRecord);
    buffer->extraBytes = sizeof(CompressedRecord);
    return buffer;
}
