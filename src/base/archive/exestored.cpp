#include "base/archive/exestored.h"
#include "base/compress/cmp.h"

constexpr u32 TRAILER_COMPRESSED = 0x8001;  // u32: the unpacked size
constexpr u32 TRAILER_REQUIRED = 0x8000;    // who does not know the record cannot read the stream

struct TrailerRecord {
    u16 length;  // of the whole record
    u16 type;
};

struct CompressedRecord {
    TrailerRecord head;
    u32 contentBytes;
};
static_assert(sizeof(CompressedRecord) == 8);

// False: the trailer is damaged, or holds what we cannot read. *contentBytes stays when nothing is compressed.
static bool ParseTrailer(const u8 * trailer, u32 bytes, bool * compressed, u32 * contentBytes) {
    for (u32 at = 0; at < bytes;) {
        if (bytes - at < sizeof(TrailerRecord)) return false;
        const auto record = MemLoad<TrailerRecord>(trailer + at);
        if (record.length < sizeof(TrailerRecord) || record.length > bytes - at) return false;
        if (record.type == TRAILER_COMPRESSED) {
            if (record.length != sizeof(CompressedRecord)) return false;
            *contentBytes = MemLoad<CompressedRecord>(trailer + at).contentBytes;
            *compressed = true;
        } else if (record.type & TRAILER_REQUIRED) {
            return false;
        }
        at += record.length;
    }
    return true;
}

ExeBuffer * StoredCorrupt() {
    ExeBuffer * buffer = BufferCreate(0);
    buffer->content = Content::CORRUPT;
    return buffer;
}

ExeBuffer * StoredUnpack(ExeBuffer * stored) {
    if (stored->extraBytes > stored->bytes) return StoredCorrupt();
    const u32 payload = stored->bytes - stored->extraBytes;
    u32 contentBytes = payload;
    bool compressed = false;
    if (!ParseTrailer(stored->Data() + payload, stored->extraBytes, &compressed, &contentBytes) ||
        contentBytes < payload || contentBytes > BUFFER_BYTES_MAX)
        return StoredCorrupt();
    if (!compressed) return BufferCopy(stored->Data(), payload);
    ExeBuffer * content = BufferCreate(contentBytes);
    if (CmpDecompress(content->Data(), contentBytes, stored->Data(), payload)) return content;
    BufferRelease(content);
    return StoredCorrupt();
}

ExeBuffer * StoredPack(const void * data, u32 bytes) {
    ExeBuffer * buffer = BufferCreate(bytes);
    u32 packed = bytes;
    if (bytes) CmpCompress(buffer->Data(), &packed, data, bytes);
    if (packed + sizeof(CompressedRecord) > bytes) {
        MemCopy(buffer->Data(), data, bytes);
        return buffer;
    }
    MemStore(buffer->Data() + packed,
             CompressedRecord{{sizeof(CompressedRecord), TRAILER_COMPRESSED}, bytes});
    buffer->bytes = packed + sizeof(CompressedRecord);
    buffer->extraBytes = sizeof(CompressedRecord);
    return buffer;
}
