// archivetest.h - archives on a disk in memory, and what should be in them.
#pragma once
#include "base/archive/exearchive.h"
#include "base/os/exe/ops.h"
#include "testlib/memops.h"

using Bytes = std::vector<u8>;
using StreamKey = std::pair<u32, u32>;  // file id, stream
using Contents = std::map<StreamKey, Bytes>;

constexpr const char16_t * ARCHIVE_PATH = u"C:\\game\\Test.dat";

class TestArchive {  // open until it goes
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

Bytes RandomContent(TestRandom * random, u32 most);  // some of it compresses, some is empty

bool WriteStream(ExeArchive * archive, u32 fileId, u32 stream, const Bytes & content, u32 flags = 0);
bool ReadStream(ExeArchive * archive, u32 fileId, u32 stream, Bytes * content);  // false: absent

// Everything that the archive lists, by every id in [1, ids].
Contents ReadState(ExeArchive * archive, u32 ids);
std::string Describe(const Contents & state);
std::string DescribeFile(const Contents & state, u32 fileId);  // the same for every id of the file

// What an archive should hold after the same changes.
class ArchiveModel {
public:
    void Write(u32 fileId, u32 stream, const Bytes & content);
    bool Link(u32 linkId, u32 fileId);
    bool Delete(u32 fileId) { return m_ids.erase(fileId); }
    Contents State() const;

private:
    using File = std::map<u32, Bytes>;
    std::map<u32, u32> m_ids;  // the file of each
    std::map<u32, File> m_files;
};

// One random change to both; true when the archive took it.
constexpr u32 RANDOM_IDS = 10;
constexpr u32 RANDOM_STREAMS = 3;
bool ChangeAtRandom(ExeArchive * archive, ArchiveModel * model, TestRandom * random, u32 most);

// The tables as they lie on disk, to be changed behind the archive's back.
struct StoredTable {
    ArchiveHeader header;
    std::vector<MftEntry> entries;  // empty when the header names none inside the file
    std::vector<DirRecord> directory;
};
StoredTable LoadTable(const MemFile & file);
void StoreTable(MemFile * file, StoredTable table);  // where it was, with checksums that fit

u32 CountRepairs();  // since the program began
