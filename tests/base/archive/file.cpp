#include "base/archive/file.h"
#include "archivetest.h"
#include "base/archive/exeio.h"
#include "base/rtl/str.h"
#include <cstring>

// --- ids in paths ---

TEST(File, IdsRoundTripAsPaths) {
    const struct {
        u32 fileId, stream;
        std::u16string path;
    } CASES[] = {
        {1, 0, {256, 256}},
        {65280, 0, {65535, 256}},
        {65281, 0, {256, 257}},
        {1, 2, {256, 256, 258}},
        {FILE_ID_MAX, 255, {65535, 65535, 511}},
    };
    for (const auto & row : CASES) {
        char16_t path[FILE_ID_MAX_PATH];
        u32 stream;
        FileIdStreamToPath(row.fileId, row.stream, path);
        EXPECT_EQ(path, row.path);
        EXPECT_EQ(ExtractArchiveFileId(path, &stream), row.fileId);
        EXPECT_EQ(stream, row.stream);
    }
    for (const char16_t * ordinary :
         {u"", u"a", u"C:\\a", u"\u0416", u"\u0416\u0416a", u"\u0416\u0416\u0416\u0416"})
        EXPECT_EQ(ExtractArchiveFileId(ordinary), 0u);
    char16_t name[16];
    FileRefGetName(u"\u0100\u0100", name, 16);
    EXPECT_EQ(std::u16string(name), u"0x000001");
}

// --- files in archives ---

struct DefaultArchive {
    HArchive archive = FileOpenArchive(ARCHIVE_PATH, FILE_OPEN_READ | FILE_OPEN_WRITE);
    DefaultArchive() { FileSetDefaultArchive(archive); }
    ~DefaultArchive() { HandleClose(archive); }
};

static void Put(u32 fileId, const Bytes & content) {
    HFile file = FileOpenId(fileId, FILE_OPEN_WRITE);
    EXPECT_TRUE(FileWrite(file, content.data(), static_cast<u32>(content.size())));
    HandleClose(file);
}

static Bytes Get(HFile file) {
    u32 bytes;
    const u8 * data = static_cast<const u8 *>(FileLock(file, &bytes));
    Bytes content(data, data + bytes);
    FileUnlock(file, data);
    return content;
}

TEST(File, OpensContentByIdAndByPath) {
    static u32 s_missed;
    MemOps disk;
    u32 error;
    EXPECT_EQ(FileOpen(u"\u0100\u0100", FILE_OPEN_READ, &error), nullptr);
    EXPECT_EQ(error, FILE_ERROR_NO_ARCHIVE);

    DefaultArchive archive;
    FileSetAbsentProc([](u32 fileId, FileAbsence) { s_missed = s_missed * 100 + fileId; });
    EXPECT_EQ(FileOpen(u"\u0100\u0100", FILE_OPEN_READ, &error), nullptr);
    EXPECT_EQ(error, FILE_ERROR_NOT_FOUND);
    EXPECT_EQ(FileOpenArchiveId(nullptr, 2, 1, FILE_OPEN_READ),
              nullptr);  // only missing streams 0 are reported
    FileSetAbsentProc(nullptr);
    EXPECT_EQ(s_missed, 1u);
    Put(1, Bytes(1000, 'x'));
    EXPECT_TRUE(FileExists(nullptr, 1));
    EXPECT_FALSE(FileExists(nullptr, 1, 1));
    EXPECT_TRUE(FileExistsPath(nullptr, u"\u0100\u0100"));
    EXPECT_FALSE(FileExistsPath(nullptr, u"\u0100\u0100\u0101"));
    u32 lowest, highest;
    EXPECT_FALSE(FileGetIdRange(nullptr, 9, &lowest, &highest));
    ExeArchiveLink(FileGetObject(nullptr), 9, 1);
    EXPECT_TRUE(FileGetIdRange(nullptr, 9, &lowest, &highest));
    EXPECT_EQ(std::pair(lowest, highest), std::pair(1u, 9u));
    HFile file = FileOpen(u"\u0100\u0100", FILE_OPEN_READ, &error);
    EXPECT_EQ(Get(file), Bytes(1000, 'x'));
    EXPECT_ASSERT(FileWrite(file, "", 0));
    HandleClose(file);
    EXPECT_TRUE(FileDeletePath(u"\u0100\u0100", &error));
    EXPECT_FALSE(FileDeletePath(u"\u0100\u0100", &error));
    EXPECT_EQ(error, FILE_ERROR_NOT_FOUND);
    EXPECT_FALSE(FileDeletePath(nullptr, &error));
    EXPECT_EQ(error, FILE_ERROR_NO_ARCHIVE);
}

// Callers that must not wait check FileIsLoaded first. The throttle makes a caller wait if too many bytes are
// pending.
TEST(File, LoadsLargeContentInBackground) {
    constexpr u32 LARGE = 2 << 20;
    MemOps disk;
    DefaultArchive archive;
    for (const u32 fileId : {1, 2})
        WriteStream(FileGetObject(nullptr), fileId, 0, Bytes(LARGE, 'a'), EXE_WRITE_RAW);
    disk.Run();
    const HFile first = FileOpenId(1, FILE_OPEN_READ);
    EXPECT_FALSE(FileIsLoaded(first));
    ExeSetThrottle(LARGE);
    const HFile second = FileOpenId(2, FILE_OPEN_READ);
    ExeSetThrottle(0);
    EXPECT_TRUE(FileIsLoaded(first));
    EXPECT_FALSE(FileIsLoaded(second));
    for (HFile file : {first, second}) HandleClose(file);
}

// The next new file reuses the entry of a deleted one. A reader of the deleted file must not see the new file, and a
// reader of the new file must not see the old content.
TEST(File, OpenFileOutlivesDeletion) {
    MemOps disk;
    DefaultArchive archive;
    Put(1, Bytes(600, 'a'));
    HFile reader = FileOpenId(1, FILE_OPEN_READ);
    HFile writer = FileOpenId(1, FILE_OPEN_READ | FILE_OPEN_WRITE);
    EXPECT_TRUE(FileDelete(nullptr, 1));
    Put(2, Bytes(700, 'b'));
    HFile second = FileOpenId(2, FILE_OPEN_READ);
    EXPECT_EQ(Get(reader), Bytes(600, 'a'));
    EXPECT_EQ(Get(second), Bytes(700, 'b'));

    EXPECT_TRUE(FileWrite(writer, "new", 3));  // the id now refers to a new file
    EXPECT_EQ(Get(writer), (Bytes{'n', 'e', 'w'}));
    EXPECT_EQ(Get(reader), Bytes(600, 'a'));
    EXPECT_EQ(Get(second), Bytes(700, 'b'));
    for (HFile file : {reader, writer, second}) HandleClose(file);
}

TEST(File, LockedContentIsStableDuringWrites) {
    MemOps disk;
    DefaultArchive archive;
    Put(1, Bytes(5000, 'a'));
    HFile file = FileOpenId(1, FILE_OPEN_READ | FILE_OPEN_WRITE);
    u32 bytes;
    const u8 * data = static_cast<const u8 *>(FileLock(file, &bytes));
    EXPECT_TRUE(FileWrite(file, "b", 1));
    EXPECT_EQ(Bytes(data, data + bytes), Bytes(5000, 'a'));
    EXPECT_EQ(Get(file), Bytes{'b'});
    FileUnlock(file, data);
    HandleClose(file);
}

// --- stored format ---

static Bytes Trailer(std::initializer_list<u16> words, usize payload) {
    Bytes stored(payload, 'p');
    for (const u16 word : words) {
        stored.push_back(static_cast<u8>(word));
        stored.push_back(static_cast<u8>(word >> 8));
    }
    return stored;
}

// Returns the content that is read from a stream with this trailer; empty if the trailer is invalid. Then the next
// opening deletes the stream, and the one after that has nothing to repair.
static Bytes ReadStored(const Bytes & stored, u32 extraBytes) {
    MemOps disk;
    {
        TestArchive archive;
        WriteStream(archive, 1, 0, stored, EXE_WRITE_RAW);
        ExeArchiveCommit(archive);
    }
    disk.Run();
    MemFile & file = disk.File(ARCHIVE_PATH);
    StoredTable table = LoadTable(file);
    table.entries[INDEX_FIRST_FILE].extraBytes = static_cast<u16>(extraBytes);
    StoreTable(&file, table);
    Bytes content;
    EXPECT_TRUE(ReadStream(TestArchive(), 1, 0, &content));
    disk.Run();
    EXPECT_EQ(ExeArchiveStreamExists(TestArchive(), 1, 0), !content.empty());
    disk.Run();
    const u32 repairs = CountRepairs();
    TestArchive();
    EXPECT_EQ(CountRepairs(), repairs);
    return content;
}

TEST(File, InterpretsTrailers) {
    const Bytes payload(20, 'p');
    EXPECT_EQ(ReadStored(Trailer({}, 20), 0), payload);
    EXPECT_EQ(ReadStored(Trailer({6, 0x12, 0xABCD}, 20), 6),
              payload);  // an optional record, which is skipped
    const struct {
        std::initializer_list<u16> words;
        u32 extraBytes;
    } CORRUPT[] = {
        {{4, 0x8002}, 4},                  // an unknown required record
        {{6, 0x12, 0}, 4},                 // starts inside a record
        {{0, 0x12}, 4},                    // would cause an endless loop
        {{200, 0x12}, 4},                  // exceeds the trailer
        {{8, 0x8001, 3, 0}, 8},            // the decompressed size is below the compressed size
        {{8, 0x8001, 0xFFFF, 0xFFFF}, 8},  // the decompressed size exceeds the limit
        {{6, 0x8001, 20}, 6},
        {{8, 0x8001, 100, 0}, 8},  // the payload cannot be decompressed
    };
    for (const auto & row : CORRUPT) EXPECT_EQ(ReadStored(Trailer(row.words, 20), row.extraBytes), Bytes{});
}

// --- ordinary files ---

constexpr const char16_t * TEXT_PATH = u"C:\\game\\Text.ini";

static void PutText(const Bytes & content, u32 flags) {
    HFile file = FileOpen(TEXT_PATH, FILE_OPEN_WRITE | flags);
    EXPECT_TRUE(FileWrite(file, content.data(), static_cast<u32>(content.size())));
    EXPECT_TRUE(FileFlush(file));
    HandleClose(file);
}

// Returns the operations that have reached the disk. "w10+5": 5 bytes written at offset 10; "s10": size set to 10;
// "f": flush.
static std::string DiskLog(MemOps * disk) {
    disk->Run();
    std::string text;
    for (const MemDiskOp & op : std::exchange(disk->log, {})) {
        if (op.kind == MemDiskOp::WRITE)
            text += "w" + std::to_string(op.offset) + "+" + std::to_string(op.data.size()) + " ";
        if (op.kind == MemDiskOp::RESIZE) text += "s" + std::to_string(op.offset) + " ";
        if (op.kind == MemDiskOp::FLUSH) text += "f ";
    }
    return text;
}

TEST(File, OrderedWriteNeverLosesTail) {
    MemOps disk;
    PutText(Bytes(10, 'a'), FILE_OPEN_ORDERED_WRITE);
    EXPECT_EQ(DiskLog(&disk), "w0+10 f ");
    PutText(Bytes(20, 'b'), FILE_OPEN_ORDERED_WRITE);
    EXPECT_EQ(DiskLog(&disk), "w10+10 s20 f w0+10 f ");
    PutText(Bytes(12, 'c'), FILE_OPEN_ORDERED_WRITE);
    EXPECT_EQ(DiskLog(&disk), "w0+12 s12 f f ");
    PutText(Bytes(5, 'd'), 0);
    EXPECT_EQ(DiskLog(&disk), "w0+5 s5 f ");

    HFile file = FileOpen(TEXT_PATH, FILE_OPEN_WRITE);
    EXPECT_TRUE(FileWrite(file, "abc", 3));
    EXPECT_EQ(DiskLog(&disk), "w0+3 ");  // without ordered writes or a flush, closing cuts off the old tail
    HandleClose(file);
    EXPECT_EQ(DiskLog(&disk), "s3 ");
    EXPECT_EQ(disk.File(TEXT_PATH).Content(), (Bytes{'a', 'b', 'c'}));
}

TEST(File, ReadsTextInAnyEncoding) {
    const struct {
        std::string content;
        std::u16string text;
    } CASES[] = {
        {"hello", u"\uFEFFhello"},
        {"", u"\uFEFF"},
        {"\xC3\xA9t\xC3\xA9", u"\uFEFF\u00E9t\u00E9"},
        {"\xE9t\xE9", u"\uFEFF\u00E9t\u00E9"},  // not UTF-8: Windows-1252
        {std::string("\xFF\xFEh\0i\0", 6), u"\uFEFFhi"},
        {std::string("\xFF\xFEh\0i", 5), u"\uFEFFh"},  // an incomplete last character is dropped
        {std::string("\xFE\xFF\0h\0i", 6), u"\uFEFFhi"},
        {std::string("\xFE\xFF\0h\x41", 5), u"\uFEFFh"},
    };
    MemOps disk;
    for (const auto & row : CASES) {
        disk.File(TEXT_PATH).SetContent(row.content.data(), row.content.size());
        HFile file = FileOpen(TEXT_PATH, FILE_OPEN_READ);
        u32 bytes;
        const char16_t * text = FileLockText(file, &bytes);
        EXPECT_EQ(text, row.text);  // terminated
        EXPECT_EQ(bytes, row.text.size() * 2);
        FileUnlock(file, text);
        HandleClose(file);
    }
}

TEST(File, ReportsErrorsOfOrdinaryFiles) {
    MemOps disk;
    u32 error;
    EXPECT_EQ(FileOpen(TEXT_PATH, FILE_OPEN_READ, &error), nullptr);
    EXPECT_EQ(error, FILE_ERROR_NOT_FOUND);
    PutText(Bytes(10, 'a'), 0);

    HFile file = FileOpen(TEXT_PATH, FILE_OPEN_READ);
    EXPECT_EQ(FileOpenArchive(u"c:\\GAME\\text.INI", FILE_OPEN_READ, &error),
              nullptr);  // the same file, opened as an archive
    EXPECT_EQ(error, FILE_ERROR_SHARING);
    EXPECT_FALSE(FileDeletePath(TEXT_PATH, &error));
    EXPECT_EQ(error, FILE_ERROR_SHARING);
    EXPECT_EQ(Get(file), Bytes(10, 'a'));
    HandleClose(file);

    EXPECT_EQ(FileOpenArchive(TEXT_PATH, FILE_OPEN_READ, &error), nullptr);
    EXPECT_EQ(error, FILE_ERROR_BAD_CONTENT);
    EXPECT_EQ(disk.File(TEXT_PATH).Content(), Bytes(10, 'a'));

    disk.FailFrom(disk.operations + 1, 2);  // a read, then a write
    file = FileOpen(TEXT_PATH, FILE_OPEN_READ | FILE_OPEN_WRITE);
    EXPECT_EQ(Get(file), Bytes{});
    EXPECT_TRUE(FileWrite(file, "b", 1));
    EXPECT_FALSE(FileFlush(file));
    EXPECT_FALSE(FileWrite(file, "b", 1));
    HandleClose(file);

    disk.File(TEXT_PATH).SetSize(u64{5} << 30);
    EXPECT_EQ(FileOpen(TEXT_PATH, FILE_OPEN_READ, &error), nullptr);
    EXPECT_EQ(error, FILE_ERROR_BAD_CONTENT);
}
