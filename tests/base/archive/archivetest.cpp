/*
 * Gives the archive tests single calls that write or read a whole stream, a model that predicts an
 * archive's content, and access to the tables in the stored bytes. ChangeAtRandom makes the same
 * change in archive and model, after which ReadState and ArchiveModel::State should agree. To
 * damage an archive, a test edits the result of LoadTable and passes it to StoreTable, which
 * renews the checksums so that they do not give the edit away.
 */
#include "archivetest.h"
#include "base/rtl/crc.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include <algorithm>

// Half of the contents keep only the letters a to c, which makes them compressible: byte 200
// becomes 'a' + 2 = 'c'.
Bytes RandomContent(TestRandom * random, u32 maxBytes) {
    Bytes content(random->OneIn(8) ? 0 : random->Below(maxBytes));
    if (!content.empty()) random->Fill(content.data(), content.size());
    if (random->OneIn(2))
        for (u8 & byte : content) byte = 'a' + byte % 3;
    return content;
}

bool WriteStream(ExeArchive * archive, u32 fileId, u32 stream, const Bytes & content, u32 flags) {
    // Starts as null so that the close below never gets an indeterminate pointer if the write
    // fails.
    ExeStream * opened = nullptr;
    const bool written = ExeArchiveWrite(archive, fileId, stream, content.data(),
                                         static_cast<u32>(content.size()), flags, &opened);
    ExeArchiveCloseStream(&opened);
    return written;
}

bool ReadStream(ExeArchive * archive, u32 fileId, u32 stream, Bytes * content) {
    ExeStream * opened = nullptr;
    if (!ExeArchiveOpenStream(archive, fileId, stream, FILE_OPEN_READ, &opened)) return false;
    u32 bytes;
    const u8 * data = static_cast<const u8 *>(ExeArchiveLock(opened, &bytes));
    // The bytes are copied while the lock is held, because the pointer belongs to it. If the
    // stream cannot be opened, `content` stays unchanged.
    content->assign(data, data + bytes);
    ExeBufferUnlock(data);
    ExeArchiveCloseStream(&opened);
    return true;
}

Contents ReadState(ExeArchive * archive, u32 ids) {
    Contents state;
    TArray<ArchiveListRecord> list;
    ExeArchiveList(archive, &list);
    for (const ArchiveListRecord & record : list)
        for (u32 id = record.lowestId; id <= std::min(record.highestId, ids); ++id) {
            u32 lowest, highest;
            // The range of a linked file can enclose ids of others. If one file has ids 2 and 5,
            // id 3 is visited too, but its own lowest id is 3, so it is skipped here.
            if (!ExeArchiveGetFileIdRange(archive, id, &lowest, &highest) || lowest != record.lowestId)
                continue;
            // Indexing creates the entry before the read, so a listed stream that cannot be opened
            // appears as empty.
            ReadStream(archive, id, record.stream, &state[{id, record.stream}]);
        }
    return state;
}

// Leaves out the file id, so that linked ids give equal text. Stream 0 with 600 bytes and a
// checksum ending in 1234 becomes ".0:600/1234 ".
static std::string DescribeStream(u32 stream, const Bytes & content) {
    return "." + std::to_string(stream) + ":" + std::to_string(content.size()) + "/" +
           std::to_string(Crc32(0, content.data(), content.size()) % 10000) + " ";
}

std::string Describe(const Contents & state) {
    std::string text;
    for (const auto & [key, content] : state)
        text += std::to_string(key.first) + DescribeStream(key.second, content);
    return text;
}

std::string DescribeFile(const Contents & state, u32 fileId) {
    std::string text;
    for (const auto & [key, content] : state)
        if (key.first == fileId) text += DescribeStream(key.second, content);
    return text;
}

void ArchiveModel::Write(u32 fileId, u32 stream, const Bytes & content) {
    // An existing id keeps its file number; a new one gets the next. Files are never erased from
    // m_files, even when Delete removes their last id, so a number is not reused and old streams
    // cannot reappear under a recreated id.
    const u32 file = m_ids.emplace(fileId, static_cast<u32>(m_files.size())).first->second;
    m_files[file][stream] = content;
}

bool ArchiveModel::Link(u32 linkId, u32 fileId) {
    const auto file = m_ids.find(fileId);
    if (file == m_ids.end()) return false;
    // Both ids now share one file number, so a later write through either is seen through both. A
    // link id that was in use leaves its former file.
    m_ids[linkId] = file->second;
    return true;
}

Contents ArchiveModel::State() const {
    Contents state;
    for (const auto & [id, file] : m_ids)
        for (const auto & [stream, content] : m_files.at(file)) state[{id, stream}] = content;
    return state;
}

bool ChangeAtRandom(ExeArchive * archive, ArchiveModel * model, TestRandom * random, u32 maxBytes) {
    const u32 fileId = 1 + random->Below(RANDOM_IDS);
    const u32 linkId = 1 + random->Below(RANDOM_IDS);
    // Out of ten values, 0 deletes, 1 links and the other eight write. The model changes only
    // after the archive has accepted the change.
    const u32 choice = random->Below(10);
    if (choice == 0) {
        const bool isDone = ExeArchiveDelete(archive, fileId);
        return isDone && model->Delete(fileId);
    }
    if (choice == 1) {
        const bool isDone = ExeArchiveLink(archive, fileId, linkId);
        return isDone && model->Link(fileId, linkId);
    }
    const u32 stream = random->Below(RANDOM_STREAMS);
    const Bytes content = RandomContent(random, maxBytes);
    if (!WriteStream(archive, fileId, stream, content, random->Below(2))) return false;
    model->Write(fileId, stream, content);
    return true;
}

template <class T>
static void LoadArray(const MemFile & file, u64 offset, u64 bytes, std::vector<T> * array) {
    // Subtracting after the first check avoids overflow in offset + bytes. With a file of 1000
    // bytes, offset 900 and 200 bytes, 900 > 800 leaves the array empty.
    if (bytes > file.Size() || offset > file.Size() - bytes) return;
    array->resize(bytes / sizeof(T));
    if (bytes) file.Read(offset, array->data(), array->size() * sizeof(T));
}

StoredTable LoadTable(const MemFile & file) {
    StoredTable table;
    file.Read(0, &table.header, sizeof(table.header));
    LoadArray(file, table.header.mftOffset, table.header.mftSize, &table.entries);
    // A table this short lacks entries that are needed below, so it counts as absent.
    if (table.entries.size() < INDEX_FIRST_FILE) table.entries.clear();
    if (table.entries.empty()) return table;
    const MftEntry & directory = table.entries[INDEX_DIRECTORY];
    LoadArray(file, directory.offset, directory.size, &table.directory);
    return table;
}

template <class T>
static u32 CrcOf(const T * array, usize count) {
    return Crc32(0, array, count * sizeof(T));
}

// Works on its own copy of the table. Data goes back to the stored offsets, so a caller that adds
// entries must make room for them.
void StoreTable(MemFile * file, StoredTable table) {
    table.header.headerCrc = Crc32(0, &table.header, HEADER_CRC_BYTES);
    file->Write(0, &table.header, sizeof(table.header));
    std::vector<MftEntry> & entries = table.entries;
    if (entries.empty()) return;
    MftEntry & directory = entries[INDEX_DIRECTORY];
    if (!table.directory.empty())
        file->Write(directory.offset, table.directory.data(), table.directory.size() * sizeof(DirRecord));
    // This checksum lies inside the entry table, so it must be set before that table's own
    // checksum is computed.
    directory.crc = CrcOf(table.directory.data(), table.directory.size());
    // The table's checksum is stored in one of its entries, which is therefore left out: the
    // checksum of the entries before it seeds that of the entries after it.
    entries[INDEX_MFT].crc = Crc32(CrcOf(entries.data(), INDEX_MFT), &entries[INDEX_MFT + 1],
                                   (entries.size() - INDEX_MFT - 1) * sizeof(MftEntry));
    file->Write(table.header.mftOffset, entries.data(), entries.size() * sizeof(MftEntry));
}

static std::atomic<u32> s_repairs;

// Registered during static initialization, before main runs the tests. The text must match the log
// message exactly, or repairs go uncounted.
static const bool s_watching = LogAddHandler([](u32, const char16_t * text) {
    if (!StrCmp(text, u"Repairing corrupt archive")) ++s_repairs;
});

// The count is never reset, so tests compare values from before and after an action.
u32 CountRepairs() { return s_watching ? s_repairs.load() : 0; }
