// memops.h - a disk in memory, behind the program's table of operations.
//
//     MemOps disk;                                   // the table of this test until it goes
//     HFile  file = FileOpen(u"C:\\a.txt", ...);
//     disk.Run();                                    // performs what is queued; IoWait and ExeSleep do too
//
// All runs on the test's own thread, in the order in which it was posted: a run repeats exactly. The disk
// keeps a log of what reached it, from which MemCrash makes the disks that a power cut could leave. It can
// fail any read, write or flush. Files are sparse: offsets may lie far beyond the machine's memory.
#pragma once
#include "base/os/exe/ops.h"
#include "testlib/test.h"
#include <array>
#include <map>
#include <memory>

class MemFile {
public:
    u64 Size() const { return m_size; }
    void Read(u64 offset, void * data, usize bytes) const;  // zeros behind the end and in holes
    void Write(u64 offset, const void * data, usize bytes);
    void SetSize(u64 size);
    std::vector<u8> Content() const;
    void SetContent(const void * data, usize bytes);

private:
    static constexpr usize PAGE = 4096;
    using Page = std::array<u8, PAGE>;
    u64 m_size = 0;
    std::map<u64, std::shared_ptr<Page>> m_pages;  // shared by copies of the file until one writes
};

struct MemDiskOp {  // what reached the disk
    enum Kind {
        WRITE,
        RESIZE,
        FLUSH,
    };
    Kind kind;
    std::u16string path;
    u64 offset;  // write: where; resize: the new size
    std::vector<u8> data;
};

using MemDisk = std::map<std::u16string, MemFile>;  // paths in lower case

class MemOps {
public:
    explicit MemOps(const MemDisk & disk = {});
    ~MemOps();  // no request is left
    MemOps(const MemOps &) = delete;

    MemFile & File(const std::u16string & path);  // made when missing
    bool Exists(const std::u16string & path) const;
    void Run();  // until nothing is queued

    // Reads, writes and flushes count from 1. The failing one has no effect, but for zeros where a read would
    // put its bytes. 0: none fails.
    void FailFrom(u32 operation, u32 count = 1);

    MemDisk disk;
    std::vector<MemDiskOp> log;
    u32 operations = 0;
    u32 failedChanges = 0;  // writes and flushes
    u32 openFiles = 0;

private:
    u32 m_failFrom = 0;
    u32 m_failEnd = 0;
    u32 m_cachedReads = 0;  // every other one finds its bytes in memory
    friend struct MemOpsTable;
};

// The disks that a power cut can leave behind, one instant after the other: every write before the last
// finished flush is there, of the later ones any part, torn where sectors end.
class MemCrash {
public:
    MemCrash(const MemDisk & start, const std::vector<MemDiskOp> & log) : m_durable(start), m_log(log) {}
    bool Next();  // false behind the last instant
    MemDisk Cut(TestRandom * random) const;
    usize At() const { return m_at; }

private:
    MemDisk m_durable;
    const std::vector<MemDiskOp> & m_log;
    usize m_at = 0;                // operations done
    std::vector<usize> m_pending;  // those that no flush covers
};
