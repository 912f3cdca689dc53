// exewritebatch.h - combines small adjacent writes into large ones.
//
// A few large writes take half the time of many small ones. The small streams and the tables of an archive are
// usually adjacent in the file, so they are collected in a chunk of memory. The batch is posted before the file is
// flushed, or before one of its streams is read. Until then the order of the writes does not matter, since they never
// overlap.
//
// A few chunks are reused, since allocating new memory costs more than the copying. A thread that fills them faster
// than the disk writes them has to wait, which limits the memory in use.
//
// All functions need the manager lock.
#pragma once
#include "base/archive/exeio.h"

class ExeWriteBatch {
public:
    static constexpr u32 MAX_WRITE_BYTES = 64 << 10;  // larger writes are not batched

    explicit ExeWriteBatch(ExeFileBase * file) : m_file(file) {}
    ~ExeWriteBatch();
    ExeWriteBatch(const ExeWriteBatch &) = delete;

    // A write must own all blocks that it touches completely, since gaps are filled with zeros.
    void Write(u64 offset, const void * data, u32 bytes, u32 blockSize);
    void Post();
    void Discard() { m_bytes = 0; }  // discards the data that was not posted yet
    bool IsEmpty() const { return !m_bytes; }
    // Call it after a write. If that has filled the last free chunk, waits for another one. Releases the lock
    // meanwhile.
    void WaitForFreeChunk();

private:
    void Append(const u8 * data, u64 bytes);  // null: zeros
    void PostFullChunk();

    ExeFileBase * m_file;
    ExeBuffer * m_chunk = nullptr;
    u32 m_bytes = 0;                     // number of bytes in m_chunk
    u64 m_endOffset = 0;                 // their end offset in the file
    TArray<ExeBuffer *> m_postedChunks;  // full chunks, oldest first
    bool m_hasFilledChunk = false;       // a chunk was filled since the last WaitForFreeChunk
};
