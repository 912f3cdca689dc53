/*
 * Parses a block of chunks into a table by id, and writes such a table back to a block. Opened
 * chunks are not copied one by one: their data pointers lead into the block, or into the one copy
 * that the container owns. Written chunks have their own array, which becomes their content only
 * when writing ends. Each RiffWriteChunkBegin needs its RiffWriteChunkEnd before the chunk can be
 * read or the container saved, and each successful lock needs an unlock before the chunk can be
 * rewritten. A chunk with zero bytes counts as absent for readers and when saving.
 */
#include "base/services/riff.h"
#include "base/rtl/hash.h"
#include "base/rtl/log.h"

#pragma pack(push, 1)
// Packed to 5 bytes, so the chunk headers that follow are generally unaligned and are read with
// MemLoad.
struct FileHdr {
    u32 signature;
    u8 type;
};
struct ChunkHdr {
    u32 id;
    u32 bytes;
};
#pragma pack(pop)
static_assert(sizeof(FileHdr) == 5 && sizeof(ChunkHdr) == 8);

// In little-endian order, the block begins with the characters f, f, l, v.
static constexpr u32 RIFF_SIGNATURE = 'f' | 'f' << 8 | 'l' << 16 | 'v' << 24;

namespace {
struct Chunk {
    u32 id;
    u32 readLock = 0;
    bool writeLock = false;
    u32 bytes = 0;
    const void * data = nullptr;  // points into the opened block, or to writtenData
    TArray<u8> writtenData;
    THashLink link;
};

class CRiff : public CHandleObject {
public:
    CRiff(u32 type, u32 flags) : m_type(type), m_flags(flags) {}
    ~CRiff() override {
        for (Chunk * chunk : m_chunks) {
            m_chunks.Remove(chunk);
            delete chunk;
        }
        MemFree(m_ownedCopy);
    }
    void Parse(const u8 * data, u32 bytes);
    void SetOwnedCopy(u8 * data) { m_ownedCopy = data; }

    Chunk * Find(u32 id) const { return m_chunks.Find(id); }
    Chunk * FindOrCreateChunk(u32 id) {
        Chunk * chunk = Find(id);
        // A new chunk has no bytes, so it stays invisible to readers until data is assigned.
        if (!chunk) m_chunks.Add(chunk = new Chunk{id});
        return chunk;
    }
    bool CanWrite() const { return m_flags & (RIFF_CREATE_WRITE | RIFF_CREATE_APPEND); }
    // The append flag takes precedence if both write flags are set.
    bool CanReplace() const { return !(m_flags & RIFF_CREATE_APPEND); }
    void Save(TArray<u8> * output) const;

private:
    u32 m_type;
    u32 m_flags;
    u8 * m_ownedCopy = nullptr;                       // copy of the opened block; null with RIFF_OPEN_NO_COPY
    THash<Chunk, &Chunk::link, &Chunk::id> m_chunks;  // in the order in which they were added
};

// Ignores an incomplete chunk at the end; all chunks before it are intact.
void CRiff::Parse(const u8 * data, u32 bytes) {
    // `offset` never exceeds `bytes`, so the unsigned difference cannot wrap.
    for (u32 offset = 0; bytes - offset >= sizeof(ChunkHdr);) {
        const auto header = MemLoad<ChunkHdr>(data + offset);
        offset += sizeof(ChunkHdr);
        // Compares with the remaining bytes instead of adding to the offset, which could overflow
        // with a large count. With 20 bytes and a 4-byte chunk first, the second header ends at
        // 20, and any count above 0 is rejected.
        if (header.bytes > bytes - offset) return;
        if (header.bytes) {
            // If an id occurs twice, the later data wins, but the chunk keeps its first position.
            Chunk * chunk = FindOrCreateChunk(header.id);
            chunk->data = data + offset;
            chunk->bytes = header.bytes;
        } else {
            LogMsgW(LOG_NOTICE, u"Riff: Discarding zero byte chunk %u", header.id);
        }
        offset += header.bytes;
    }
}

void CRiff::Save(TArray<u8> * output) const {
    const auto appendData = [&](const void * data, u32 bytes) {
        output->AddArray(static_cast<const u8 *>(data), bytes);
    };
    // Summed in 64 bits so that the assertion below sees the true size. One chunk of 10 bytes
    // gives 5 + 8 + 10 = 23.
    u64 totalBytes = sizeof(FileHdr);
    for (const Chunk * chunk : m_chunks) {
        // During writing, `data` may still point to the former content of an array that is being
        // refilled.
        ASSERT(!chunk->writeLock);
        if (chunk->bytes) totalBytes += sizeof(ChunkHdr) + chunk->bytes;
    }
    ASSERT(output->Count() + totalBytes < MAX_ALLOC);
    output->Reserve(output->Count() + static_cast<u32>(totalBytes));

    const FileHdr file = {RIFF_SIGNATURE, static_cast<u8>(m_type)};
    appendData(&file, sizeof(file));
    for (const Chunk * chunk : m_chunks) {
        if (!chunk->bytes) continue;
        const ChunkHdr header = {chunk->id, chunk->bytes};
        appendData(&header, sizeof(header));
        appendData(chunk->data, chunk->bytes);
    }
}
}  // namespace

static CRiff * GetRiff(HRiff riff) {
    auto * object = HandleGetObject<CRiff>(riff, HANDLE_KEY_ANY);
    ASSERT(object);
    return object;
}

u32 RiffGetType(u32 bytes, const void * data) {
    if (!data || bytes < sizeof(FileHdr)) return RIFF_TYPE_INVALID;
    const auto header = MemLoad<FileHdr>(data);
    // Type 0 passes the comparison but equals RIFF_TYPE_INVALID, so it is rejected as well.
    return header.signature == RIFF_SIGNATURE && header.type < RIFF_TYPES ? header.type : RIFF_TYPE_INVALID;
}

HRiff RiffOpen(u32 flags, u32 bytes, const void * data) {
    const u32 type = RiffGetType(bytes, data);
    if (type == RIFF_TYPE_INVALID) return nullptr;
    auto * riff = new CRiff(type, flags);
    const u8 * block = static_cast<const u8 *>(data);
    if (!(flags & RIFF_OPEN_NO_COPY)) {
        u8 * copy = static_cast<u8 *>(MemDup(data, bytes));
        // The container frees the copy, and the caller may release its own block after this call.
        riff->SetOwnedCopy(copy);
        block = copy;
    }
    // The type check has ensured that there are at least sizeof(FileHdr) bytes, so the subtraction
    // cannot wrap.
    riff->Parse(block + sizeof(FileHdr), bytes - sizeof(FileHdr));
    return HandleCreate<HRiff>(riff, HANDLE_KEY_ANY);
}

HRiff RiffCreate(u32 type) {
    ASSERT(type != RIFF_TYPE_INVALID && type < RIFF_TYPES);
    return HandleCreate<HRiff>(new CRiff(type, RIFF_CREATE_WRITE), HANDLE_KEY_ANY);
}

const void * RiffLockChunk(HRiff riff, u32 id, u32 * bytes) {
    Chunk * chunk = GetRiff(riff)->Find(id);
    const bool isReadable = chunk && chunk->bytes && !chunk->writeLock;
    if (bytes) *bytes = isReadable ? chunk->bytes : 0;
    if (!isReadable) return nullptr;
    // Counted only on success: after a null result, there must be no unlock.
    ++chunk->readLock;
    return chunk->data;
}

void RiffUnlockChunk(HRiff riff, u32 id) {
    Chunk * chunk = GetRiff(riff)->Find(id);
    ASSERT(chunk);
    ASSERT(chunk->readLock);
    --chunk->readLock;
}

TArray<u8> * RiffWriteChunkBegin(HRiff riff, u32 id) {
    CRiff * object = GetRiff(riff);
    ASSERT(object->CanWrite());
    // In append mode, a chunk counts as written as soon as it exists, even if nothing was put into
    // it.
    ASSERT(object->CanReplace() || !object->Find(id));
    Chunk * chunk = object->FindOrCreateChunk(id);
    ASSERT(!chunk->writeLock);
    ASSERT(!chunk->readLock);
    // Hides the chunk from RiffLockChunk, since clearing the array can invalidate the data
    // pointer.
    chunk->writeLock = true;
    chunk->writtenData.Clear();
    return &chunk->writtenData;
}

void RiffWriteChunkEnd(HRiff riff, u32 id) {
    Chunk * chunk = GetRiff(riff)->Find(id);
    ASSERT(chunk);
    ASSERT(chunk->writeLock);
    chunk->writeLock = false;
    // Taken only now, because the array can move while the caller fills it. The caller must not
    // change it afterwards.
    chunk->data = chunk->writtenData.Data();
    chunk->bytes = chunk->writtenData.Count();
}

void RiffSave(HRiff riff, TArray<u8> * output) { GetRiff(riff)->Save(output); }

const char * StrNextInBlockA(const char ** cursor, const char * end) {
    const char * text = *cursor;
    const void * terminator = text < end ? std::memchr(text, 0, static_cast<usize>(end - text)) : nullptr;
    // The cursor stays where it is, so unterminated text at the end can still be found there. For
    // the bytes a, b, 0, c, the first call returns "ab" and the second returns null.
    if (!terminator) return nullptr;
    *cursor = static_cast<const char *>(terminator) + 1;
    return text;
}
