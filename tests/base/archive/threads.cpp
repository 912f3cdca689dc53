// Threads that share an archive, with real files and worker threads.
#include "archivetest.h"
#include "base/rtl/crc.h"
#include "testlib/path.h"
#include <cstdlib>
#include <cstring>
#include <optional>
#include <thread>

constexpr u32 READERS = 8;
constexpr u32 WRITERS = 2;
constexpr u32 VISITORS = 3;
// Divisible by both WRITERS and VISITORS: each of the 2 writers gets 6 ids, and each of the 3
// visitors gets 4. `Write` depends on this, since a remainder of IDS / WRITERS would leave ids
// that nobody writes.
constexpr u32 IDS = 12;  // writer w owns the ids with id % WRITERS == w

struct Head {  // detects incomplete content, and content of another file
    u32 crc;
    u32 fileId;
};

// The content is 8 to 30007 bytes long, and in half of the cases it is one repeated byte instead
// of noise. The head goes in last, because its checksum covers the final bytes behind it. The file
// id enters the checksum as well as the head.
static Bytes MakeContent(TestRandom * random, u32 fileId) {
    Bytes content(sizeof(Head) + random->Below(30000));
    random->Fill(content.data(), content.size());
    if (random->OneIn(2)) std::memset(content.data(), 'z', content.size());
    const Head head = {Crc32(fileId, content.data() + sizeof(Head), content.size() - sizeof(Head)), fileId};
    std::memcpy(content.data(), &head, sizeof(head));
    return content;
}

static bool IsIntact(const u8 * content, u32 bytes, u32 fileId) {
    Head head;
    // Without this check a short file would be read past its end, and the unsigned subtraction
    // below would wrap around to a huge size.
    if (bytes < sizeof(head)) return false;
    std::memcpy(&head, content, sizeof(head));
    return head.fileId == fileId && head.crc == Crc32(fileId, content + sizeof(head), bytes - sizeof(head));
}

// Makes 300 random changes to the ids of one writer and notes each in `contents`, which thereby
// holds what the archive must contain at the end. The map needs no lock: each writer has its own,
// and the test reads it after joining the threads.
static void Write(HArchive archive, u32 writer, std::map<u32, Bytes> * contents) {
    TestRandom random(TestSeed() + writer);
    for (u32 i = 0; i < 300; ++i) {
        // Writer 0 gets the ids 1, 3, ... 11 and writer 1 gets 2, 4, ... 12. If two writers shared
        // an id, neither map could tell which content came last.
        const u32 fileId = 1 + writer + WRITERS * random.Below(IDS / WRITERS);
        if (random.OneIn(5)) {
            // Deletion must succeed exactly when this writer has the file in its map, so deleting
            // a missing id is tested too.
            EXPECT_EQ(FileDelete(archive, fileId), contents->erase(fileId) == 1);
            continue;
        }
        const Bytes content = (*contents)[fileId] = MakeContent(&random, fileId);
        const HFile file = FileOpenArchiveId(archive, fileId, 0, FILE_OPEN_WRITE);
        EXPECT_TRUE(FileWrite(file, content.data(), static_cast<u32>(content.size())));
        HandleClose(file);
    }
}

// Opens random ids until the writers are done, but at least 100 times, so that a reader that
// starts late still does some work. It cannot know which version is current, so it just checks
// that the content fits its own head and the id.
static void Read(HArchive archive, u32 reader, const std::atomic<bool> * isEnding) {
    TestRandom random(TestSeed() + 100 + reader);
    for (u32 i = 0; i < 100 || !*isEnding; ++i) {
        const u32 fileId = 1 + random.Below(IDS);
        const HFile file = FileOpenArchiveId(archive, fileId, 0, FILE_OPEN_READ);
        // The id may not be written yet, or its writer has just deleted it.
        if (!file) continue;
        u32 bytes;
        const u8 * content = static_cast<const u8 *>(FileLock(file, &bytes));
        EXPECT_TRUE(IsIntact(content, bytes, fileId));
        FileUnlock(file, content);
        HandleClose(file);
    }
}

TEST(ArchiveThreads, ReadersGetCompleteContentDuringWrites) {
    const u32 repairs = CountRepairs();
    const TestFolder folder;
    const std::u16string path = ToProgramPath(folder.File("Threads.dat"));
    std::map<u32, Bytes> contents[WRITERS];
    HArchive archive = FileOpenArchive(path.c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);
    ASSERT_TRUE(archive);
    {
        // The readers hold its address, so it must outlive them. It is atomic because this thread
        // sets it while they poll it.
        std::atomic<bool> isEnding = false;
        std::vector<std::thread> writers, readers;
        for (u32 i = 0; i < WRITERS; ++i) writers.emplace_back(Write, archive, i, &contents[i]);
        for (u32 i = 0; i < READERS; ++i) readers.emplace_back(Read, archive, i, &isEnding);
        // The order matters: the readers go on until all writes are done, and joining them before
        // the flag is set would wait forever.
        for (std::thread & thread : writers) thread.join();
        isEnding = true;
        for (std::thread & thread : readers) thread.join();
    }
    // Commits while the archive is still open, so that a failure shows here and not just as a
    // difference in the comparison below.
    EXPECT_TRUE(ExeArchiveCommit(FileGetObject(archive)));
    HandleClose(archive);

    Contents expected;
    // The writers own disjoint ids, so merging their maps overwrites nothing. A deleted file is
    // absent from the maps and must be absent from the archive too.
    for (const auto & part : contents)
        for (const auto & [fileId, content] : part) expected[{fileId, 0}] = content;
    TestArchive reopened(FILE_OPEN_READ, path.c_str());
    EXPECT_EQ(Describe(ReadState(reopened, IDS)), Describe(expected));
    EXPECT_EQ(CountRepairs(), repairs);
}

// Opens and closes the archive repeatedly. The last visitor closes the file on disk while the next one opens it
// again.
static void Visit(const char16_t * path, u32 visitor, std::map<u32, Bytes> * contents) {
    TestRandom random(TestSeed() + 200 + visitor);
    for (u32 visit = 0; visit < 60; ++visit) {
        u32 error;
        const HArchive archive = FileOpenArchive(path, FILE_OPEN_READ | FILE_OPEN_WRITE, &error);
        // A failed ASSERT leaves just this function, which ends this thread while the other
        // visitors go on.
        ASSERT_TRUE(archive) << error;
        // Visitor 0 gets the ids 1, 4, 7 and 10. The visitors share the file on disk but no ids,
        // so each can check against its own map.
        for (u32 fileId = 1 + visitor; fileId <= IDS; fileId += VISITORS) {
            const HFile file = FileOpenArchiveId(archive, fileId, 0, FILE_OPEN_READ);
            // What the previous visit left must be here now. In the first visit the map is empty,
            // so no file may exist.
            ASSERT_EQ(file != nullptr, contents->contains(fileId));
            if (file) {
                u32 bytes;
                const u8 * content = static_cast<const u8 *>(FileLock(file, &bytes));
                EXPECT_EQ(Bytes(content, content + bytes), (*contents)[fileId]);
                FileUnlock(file, content);
                HandleClose(file);
            }
            // The two draws are independent: in 3 of 8 cases the file stays as it is, in 1 of 8 it
            // is just deleted, and in half of them it is written, with or without a deletion right
            // before.
            if (random.OneIn(4)) EXPECT_EQ(FileDelete(archive, fileId), contents->erase(fileId) == 1);
            if (random.OneIn(2)) continue;
            const Bytes content = (*contents)[fileId] = MakeContent(&random, fileId);
            EXPECT_TRUE(WriteStream(FileGetObject(archive), fileId, 0, content));
        }
        // There is no explicit commit. The next visit shows whether the changes survived.
        HandleClose(archive);
    }
}

TEST(ArchiveThreads, NothingIsLostWhenReopened) {
    const u32 repairs = CountRepairs();
    const TestFolder folder;
    const std::u16string path = ToProgramPath(folder.File("Visits.dat"));
    std::map<u32, Bytes> contents[VISITORS];
    std::vector<std::thread> visitors;
    // The threads use `path` and the maps through pointers, so both must live until the joins.
    for (u32 i = 0; i < VISITORS; ++i) visitors.emplace_back(Visit, path.c_str(), i, &contents[i]);
    for (std::thread & thread : visitors) thread.join();
    EXPECT_EQ(CountRepairs(), repairs);
}

constexpr u32 SMALL_FILES = 6000;  // enough for an archive to delay its commits

// Automatic commits are still off on return, and the callers choose the setting before their own
// write. Opening an existing archive again rewrites the same 6000 ids and leaves id 6001 alone.
static HArchive OpenLarge(const char16_t * path) {  // without automatic commits
    const HArchive archive = FileOpenArchive(path, FILE_OPEN_READ | FILE_OPEN_WRITE);
    FileSetAutoCommit(archive, false);
    for (u32 id = 1; id <= SMALL_FILES; ++id) WriteStream(FileGetObject(archive), id, 0, {});
    return archive;
}

// Without further writes and without closing, the end of the delay alone commits a change.
TEST(ArchiveThreads, DelayEndCommitsChanges) {
    const TestFolder folder;
    const std::u16string copy = ToProgramPath(folder.File("Copy.dat"));
    const HArchive archive = OpenLarge(ToProgramPath(folder.File("Large.dat")).c_str());
    // Shows what a restart after a power cut would find at this moment. It opens a copy, so the
    // check does not touch the archive that is in use, and a copy that cannot be opened counts as
    // not committed yet.
    const auto isOnDisk = [&](u32 fileId) {
        const Bytes bytes = TestReadFile(folder.File("Large.dat"));
        TestWriteFile(folder.File("Copy.dat"), bytes.data(), bytes.size());
        const TestArchive afterPowerCut(FILE_OPEN_READ, copy.c_str());
        return afterPowerCut && ExeArchiveStreamExists(afterPowerCut, fileId, 0);
    };
    FileSetAutoCommit(archive, true);
    for (const u32 fileId : {SMALL_FILES + 1, SMALL_FILES + 2}) {  // each commit starts another delay
        WriteStream(FileGetObject(archive), fileId, 0, {1});
        while (!isOnDisk(fileId)) ExeSleep(50);
    }
    HandleClose(archive);
}

enum class Ending {
    EXIT,               // with the archive open
    SHUTDOWN,           // the same, but the program stops its threads first
    CLOSE_AND_SHUTDOWN  // the commit delay timer is still running
};

// Runs in a child process and does not return. `std::exit` runs exit handlers and destroys static
// objects, but not the locals of this function, so the change must reach the file through the
// close, the shutdown or the exit itself.
static void WriteAndEnd(const char16_t * path, bool autoCommit, const Bytes & lastContent, Ending ending) {
    static HArchive s_archive;
    s_archive = OpenLarge(path);
    FileSetAutoCommit(s_archive, autoCommit);
    WriteStream(FileGetObject(s_archive), SMALL_FILES + 1, 0, lastContent);
    if (ending == Ending::CLOSE_AND_SHUTDOWN) HandleClose(s_archive);
    // CLOSE_AND_SHUTDOWN takes both steps, SHUTDOWN just this one and EXIT neither.
    if (ending != Ending::EXIT) ExeIoShutdown();
    std::exit(0);
}

TEST(ArchiveThreads, ProcessExitCommitsDelayedChanges) {
    // This style starts the test program anew for each `EXPECT_EXIT`. A plain fork would copy just
    // the calling thread, without any worker threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // Each child process runs this test again up to its own exit, in the folder of its parent.
    const bool isParent = !std::getenv("TEST_ARCHIVE");
    std::optional<TestFolder> folder;
    // The environment passes the path on to the child, and its presence tells a child from the
    // parent. In the child `folder` stays empty.
    if (isParent) setenv("TEST_ARCHIVE", folder.emplace().File("Left.dat").c_str(), 1);
    const std::u16string path = ToProgramPath(std::getenv("TEST_ARCHIVE"));
    for (const Ending ending : {Ending::EXIT, Ending::SHUTDOWN, Ending::CLOSE_AND_SHUTDOWN})
        for (const bool autoCommit : {true, false}) {
            // Differs in each of the 6 combinations, for instance {1, 0} for SHUTDOWN without
            // automatic commits. All of them use the same file, so equal contents would hide that
            // a child lost its write.
            const Bytes lastContent = {static_cast<u8>(ending), autoCommit};
            EXPECT_EXIT(WriteAndEnd(path.c_str(), autoCommit, lastContent, ending),
                        testing::ExitedWithCode(0), "");
            // A child gets here for the combinations before its own, whose statements it skips.
            // Checking the file is left to the parent.
            if (!isParent) continue;
            TestArchive reopened(FILE_OPEN_READ, path.c_str());
            Bytes content;
            EXPECT_TRUE(ReadStream(reopened, SMALL_FILES + 1, 0, &content));
            EXPECT_EQ(content, lastContent);
        }
}

// Ordinary files and archive streams report the time of the file on disk. Readers with shared access exclude writers.
TEST(ArchiveThreads, FileTimesSharingAndDeletion) {
    // In units of 100 ns since the start of 1601: 400 years are 146097 days of 86400 seconds,
    // times 10000000.
    constexpr u64 NEW_YEAR_2001 = 126227808000000000;
    const TestFolder folder;
    const std::u16string path = ToProgramPath(folder.File("Dated.dat"));
    WriteStream(TestArchive(FILE_OPEN_READ | FILE_OPEN_WRITE, path.c_str()), 1, 0, {1});
    ExeIoShutdown();  // now the file is closed
    u32 error;
    // The time is set while the archive is closed, and this handle is closed again before the
    // archive opens the file.
    IoFile * const dated =
        ExeOpsGet().fileOpenAs(path.c_str(), nullptr, &error, HOST_FILE_WRITE, nullptr, nullptr, nullptr);
    EXPECT_TRUE(ExeOpsGet().fileSetTime(dated, NEW_YEAR_2001));
    IoFileClose(dated);

    const HArchive archive = FileOpenArchive(path.c_str(), FILE_OPEN_READ | FILE_OPEN_SHARED_READ);
    const HFile stream = FileOpenArchiveId(archive, 1, 0, FILE_OPEN_READ);
    EXPECT_EQ(FileGetTime(stream), NEW_YEAR_2001);
    // While the archive holds the file with shared access, a second reader gets in. A writer does
    // not, even though it would let others read.
    HostFile * const reader = HostFileOpen(path.c_str(), HOST_FILE_READ | HOST_FILE_SHARE_READ);
    EXPECT_TRUE(reader);
    HostFileClose(reader);
    EXPECT_FALSE(HostFileOpen(path.c_str(), HOST_FILE_WRITE | HOST_FILE_SHARE_READ));
    HandleClose(stream);
    HandleClose(archive);
    ExeIoShutdown();

    const HFile ordinary = FileOpen(path.c_str(), FILE_OPEN_READ);
    // The time is queried before the wait for loading, so it must be available without the loaded
    // content.
    EXPECT_EQ(FileGetTime(ordinary), NEW_YEAR_2001);
    while (!FileIsLoaded(ordinary)) ExeSleep(1);
    HandleClose(ordinary);
    ExeIoShutdown();
    // The first deletion removes the file, so the second finds none and must report an error.
    EXPECT_TRUE(FileDeletePath(path.c_str()));
    EXPECT_FALSE(FileDeletePath(path.c_str(), &error));
    EXPECT_EQ(error, FILE_ERROR_ACCESS);
}
