// exegather.h - small writes that lie one behind the other reach the disk as one.
//
// The system takes few large writes in half the time of many small ones. So the small streams and the tables of
// an archive, which follow each other in the file, gather in a piece of memory. Before the file is flushed, or one
// of them read, what has gathered is posted. The order of the writes does not matter until then: no two of them
// touch.
//
// The same few pieces go round, since fresh memory costs more than the writing. Who fills them faster than the disk
// takes them is held back, and memory stays level however much he has to write.
//
// Needs the manager lock.
#pragma once
#include "base/archive/exeio.h"

class ExeGather {
public:
    static constexpr u32 BYTES_EACH = 64 << 10;  // a larger write is better off by itself

    explicit ExeGather(ExeFileBase * file) : m_file(file) {}
    ~ExeGather();
    ExeGather(const ExeGather &) = delete;

    // Each write owns the whole blocks that it touches.
    void Write(u64 offset, const void * data, u32 bytes, u32 blockSize);
    void Post();
    void Drop() { m_bytes = 0; }  // what has gathered is not written any more
    bool IsEmpty() const { return !m_bytes; }
    // Behind a write: when that filled the last free piece, waits for another. Leaves the lock meanwhile.
    void KeepPace();

private:
    void Append(const u8 * data, u64 bytes);  // null: zeros
    void PostFullPiece();

    ExeFileBase * m_file;
    ExeBuffer * m_piece = nullptr;
    u32 m_bytes = 0;               // gathered in it
    u64 m_end = 0;                 // of them, in the file
    TArray<ExeBuffer *> m_posted;  // full pieces, the oldest first
    bool m_hasFilled = false;      // one of them, since KeepPace
};
