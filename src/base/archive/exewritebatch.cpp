#include "base/archive/exewritebatch.h"

// Also their alignment in the file, which needs the fewest pages of the system's cache.
constexpr u32 CHUNK_BYTES = 256 << 10;
constexpr u32 MAX_POSTED_CHUNKS = 16;

ExeWriteBatch::~ExeWriteBatch() {  // buffered data is left only if the disk has failed
    BufferRelease(m_chunk);
    for (ExeBuffer * chunk : m_postedChunks) BufferRelease(chunk);
}

void ExeWriteBatch::Post() {
    if (!m_bytes) return;
    // A copy, so that a few bytes do not block a whole chunk.
    ExeBuffer * copy = BufferCopy(m_chunk->Data(), m_bytes);
    m_file->Write(copy, m_endOffset - m_bytes, m_bytes);
    BufferRelease(copy);
    m_bytes = 0;
}

void ExeWriteBatch::PostFullChunk() {
    m_file->Write(m_chunk, m_endOffset - CHUNK_BYTES, CHUNK_BYTES);
    m_postedChunks.Add(std::exchange(m_chunk, nullptr));
    m_bytes = 0;
    m_hasFilledChunk = true;
}

static ExeBuffer * TakeFreeChunk(TArray<ExeBuffer *> * posted) {
    if (posted->IsEmpty() || (*posted)[0]->op != BufferOp::READY) return BufferCreate(CHUNK_BYTES);
    ExeBuffer * chunk = (*posted)[0];
    posted->Delete(0);
    return chunk;
}

void ExeWriteBatch::WaitForFreeChunk() {
    if (!std::exchange(m_hasFilledChunk, false) || m_postedChunks.Count() < MAX_POSTED_CHUNKS) return;
    const ExeBuffer * oldest = m_postedChunks[0];
    if (oldest->op != BufferOp::READY) m_file->WaitForRequest(oldest->ioId);
}

void ExeWriteBatch::Append(const u8 * data, u64 bytes) {
    while (bytes) {
        const u32 freeBytes = CHUNK_BYTES - static_cast<u32>(m_endOffset % CHUNK_BYTES);
        const u32 appendBytes = static_cast<u32>(std::min<u64>(bytes, freeBytes));
        if (!m_chunk) m_chunk = TakeFreeChunk(&m_postedChunks);
        u8 * end = m_chunk->Data() + m_bytes;
        if (data)
            MemCopy(end, std::exchange(data, data + appendBytes), appendBytes);
        else
            MemZero(end, appendBytes);
        m_bytes += appendBytes;
        m_endOffset += appendBytes;
        bytes -= appendBytes;
        // No write crosses a multiple of CHUNK_BYTES in the file.
        if (m_bytes == CHUNK_BYTES)
            PostFullChunk();
        else if (appendBytes == freeBytes)
            Post();
    }
}

// Zeros may fill the gap to the end of the previous block only while that block is still in the batch. Later it may
// belong to another stream.
void ExeWriteBatch::Write(u64 offset, const void * data, u32 bytes, u32 blockSize) {
    if (m_bytes && offset >= m_endOffset && offset - m_endOffset < blockSize) {
        Append(nullptr, offset - m_endOffset);  // the unused end of the previous block
    } else {
        Post();
        m_endOffset = offset;
    }
    Append(static_cast<const u8 *>(data), bytes);
}
