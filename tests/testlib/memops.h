// memops.h - a disk in memory that replaces the program's file operations (ExeOps).
//
//     MemOps disk;                                   // replaces the operations until it is destroyed
//     HFile  file = FileOpen(u"C:\\a.txt", ...);
//     disk.Run();                                    // performs queued operations, as do IoWait and ExeSleep
//
// All operations run on the test's thread, in the order in which they were queued, so each run is identical. The disk
// logs all changes; MemCrash derives from them the states that a power failure could leave. Any read, write or flush can
// be made to fail. Files are sparse, so offsets can exceed the machine's memory.
#pragma once
#include "base/os/exe/ops.h"
#include "testlib/test.h"
#include <array>
#include <map>
#include <memory>

class MemFile {
public:
    u64 Size() const { return m_size; }
    void Read(u64 offset, void * data, usize bytes) const;  // zeros after the end and in holes
    void Write(u64 offset, const void * data, usize bytes);
    void SetSize(u64 size);
    std::vector<u8> Content() const;
    void SetContent(const void * data, usize bytes);

private:
    static constexpr usize PAGE = 4096;
    using Page = std::array<u8, PAGE>;
    u64 m_size = 0;
    std::map<u64, std::shared_ptr<Page>> m_pages;  // copies of the file share them until one is written to
};

struct MemDiskOp {  // a change that reached the disk
    enum Kind {
        WRITE,
        RESIZE,
        FLUSH,
    };
    Kind kind;
    std::u16string path;
    u64 offset;  // resize: the new size
    std::vector<u8> data;
};

using MemDisk = std::map<std::u16string, MemFile>;  // paths in lower case

class MemOps {
public:
    explicit MemOps(const MemDisk & disk = {});
    ~MemOps();  // fails the test if a request is still queued
    MemOps(const MemOps &) = delete;

    MemFile & File(const std::u16string & path);  // created if it does not exist
    bool Exists(const std::u16string & path) const;
    void Run();  // until the queue is empty

    // Lets `count` reads, writes and flushes fail, from number `operation` on (the first is 1). They have no effect, except
    // that a failed read fills its buffer with zeros. 0: none fails.
    void FailFrom(u32 operation, u32 count = 1);

    MemDisk disk;
    std::vector<MemDiskOp> log;
    u32 operations = 0;
    u32 failedChanges = 0;  // failed writes and flushes
    u32 openFiles = 0;

private:
    u32 m_failFrom = 0;
    u32 m_failEnd = 0;
    u32 m_cachedReads = 0;  // every other read with IO_ONLY_IF_CACHED succeeds
    friend struct MemOpsTable;
};

// Simulates a power failure after each logged operation. All writes before the last finished flush are on the disk. Later
// ones are there, missing, or torn at a sector boundary.
class MemCrash {
public:
    MemCrash(const MemDisk & start, const std::vector<MemDiskOp> & log) : m_durable(start), m_log(log) {}
    bool Next();  // advances by one operation; false after the last
    MemDisk MakeDisk(TestRandom * random) const;
    usize OperationsDone() const { return m_operationsDone; }

private:
    MemDisk m_durable;
    const std::vector<MemDiskOp> & m_log;
    usize m_operationsDone = 0;
    std::vector<usize> m_unflushed;  // log indices of operations since the last flush
};
