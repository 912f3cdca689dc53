// exegather.h - small writes that lie one behind the other reach the disk as one.
//
// The system takes few large writes in half the time of many small ones. So the small streams and the tables of
// an archive, which follow each other in the file, gather in a buffer. Before the file is flushed or read, what
// has gathered is posted. The order of the writes does not matter until then: no two of them touch.
//
// Needs the manager lock.
#pragma once
#include "base/archive/exeio.h"

class ExeGather {
public:
    static constexpr u32 BYTES_EACH = 64 << 10;  // a larger write is better off by itself

    explicit ExeGather(ExeFileBase * file) : m_file(file) {}
    ~ExeGather() { BufferRelease(m_buffer); }  // the disk failed, and nobody wants it
    ExeGather(const ExeGather &) = delete;

    // Each write owns the whole blocks that it touches.
    void Write(u64 offset, const void * data, u32 bytes, u32 blockSize);
    void Post();
    bool IsEmpty() const { return !m_buffer; }

private:
    void Append(const u8 * data, u64 bytes);  // null: zeros

    ExeFileBase * m_file;
    ExeBuffer *   m_buffer = nullptr;
    u64           m_end = 0;  // in the file
};
