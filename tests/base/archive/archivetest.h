// archivetest.h - helpers for tests of archives on a simulated disk in memory.
#pragma once
#include "base/archive/exearchive.h"
#include "base/os/exe/ops.h"
#include "testlib/memops.h"

using Bytes = std::vector<u8>;
using StreamKey = std::pair<u32, u32>;  // file id, stream
using Contents = std::map<StreamKey, Bytes>;

constexpr const char16_t * ARCHIVE_PATH = u"C:\\game\\Test.dat";

class TestArchive {  // closes the archive when destroyed
public:
    explicit TestArchive(u32 flags = FILE_OPEN_READ | FILE_OPEN_WRITE, const char16_t * path = ARCHIVE_PATH)
        : m_archive(ExeArchiveOpen(path, flags, &m_error, nullptr)) {}
    ~TestArchive() { Close(); }
    void Close() {
        if (m_archive) ExeArchiveRelease(std::exchange(m_archive, nullptr));
    }
    operator ExeArchive *() const { return m_archive; }
    u32 Error() const { return m_error; }

private:
    u32 m_error = 0;
    ExeArchive * m_archive;
};

Bytes RandomContent(TestRandom * random, u32 maxBytes);  // sometimes compressible, sometimes empty

bool WriteStream(ExeArchive * archive, u32 fileId, u32 stream, const Bytes & content, u32 flags = 0);
bool ReadStream(ExeArchive * archive, u32 fileId, u32 stream, Bytes * content);  // false: absent

// Returns all streams of the files with ids from 1 to `ids`.
Contents ReadState(ExeArchive * archive, u32 ids);
std::string Describe(const Contents & state);
std::string DescribeFile(const Contents & state, u32 fileId);  // equal for all ids of a file

// A simple model of an archive, which tests compare with the real one.
class ArchiveModel {
public:
    void Write(u32 fileId, u32 stream, const Bytes & content);
    bool Link(u32 linkId, u32 fileId);
    bool Delete(u32 fileId) { return m_ids.erase(fileId); }
    Contents State() const;

private:
    using File = std::map<u32, Bytes>;
    std::map<u32, u32> m_ids;  // file id to key in m_files
    std::map<u32, File> m_files;
};

constexpr u32 RANDOM_IDS = 10;
constexpr u32 RANDOM_STREAMS = 3;
// Applies the same random change to both. Returns true if the archive accepted it.
bool ChangeAtRandom(ExeArchive * archive, ArchiveModel * model, TestRandom * random, u32 maxBytes);

// The archive's tables as stored on disk, so that tests can damage them.
struct StoredTable {
    ArchiveHeader header;
    std::vector<MftEntry> entries;  // empty if the header refers to no table inside the file
    std::vector<DirRecord> directory;
};
StoredTable LoadTable(const MemFile & file);
void StoreTable(MemFile * file, StoredTable table);  // replaces the tables and corrects their checksums

u32 CountRepairs();  // since the program started
