/*
 * Tests copying between two archives on one simulated disk: random content checked against models,
 * interrupted copies, damaged sources, disk errors and a read-only target. CopyAll lists the whole
 * source and hands the list to ExeArchiveCopy, and most results are then read back from the
 * target. Tests that alter stored bytes first call Run on the disk, so that pending writes are
 * done.
 */
#include "archivetest.h"
#include <algorithm>

constexpr const char16_t * SOURCE_PATH = u"C:\\media\\Source.dat";
constexpr u32 ALL_FLAGS = FILE_OPEN_READ | FILE_OPEN_WRITE;

// Cancels at progress report number `cancelAt`; 0: never.
static bool CopyAll(ExeArchive * source, ExeArchive * target, u32 cancelAt = 0) {
    TArray<ArchiveListRecord> list;
    ExeArchiveList(source, &list);
    const auto progress = [](void * left, u64 copiedBytes, u64 total) {
        EXPECT_LE(copiedBytes, total);
        // Counts down in CopyAll's own parameter. With 1 the first report reaches 0 and cancels;
        // with 0 the first decrement wraps to 4294967295, so no realistic number of reports
        // cancels.
        return --*static_cast<u32 *>(left) != 0;
    };
    return ExeArchiveCopy(source, target, &list, progress, &cancelAt);
}

struct Copying {  // a source and a target on one disk
    // Declared first, so it exists before the archives open and is destroyed after they close.
    MemOps disk;
    TestArchive source{ALL_FLAGS, SOURCE_PATH};
    TestArchive target;

    bool Copy(u32 cancelAt = 0) { return CopyAll(source, target, cancelAt); }
};

// Afterwards the target contains all of its previous streams and all readable streams of the source.
TEST(ArchiveCopy, CopiesEveryReadableStream) {
    TestRandom random;
    for (u32 round = 0; round < 60; ++round) {
        SCOPED_TRACE("round " + std::to_string(round));
        Copying copying;
        ArchiveModel sourceModel, targetModel;
        for (u32 i = 0; i < 25; ++i) ChangeAtRandom(copying.source, &sourceModel, &random, 2000);
        for (u32 i = 0; i < random.Below(25); ++i)
            ChangeAtRandom(copying.target, &targetModel, &random, 2000);
        const Contents source = sourceModel.State(), oldContent = targetModel.State();
        // An interrupted copy must not disturb the complete one that follows. Its result is
        // ignored, because the copy may finish before the chosen report.
        if (random.OneIn(2)) copying.Copy(1 + random.Below(10));
        EXPECT_TRUE(copying.Copy());
        EXPECT_TRUE(ExeArchiveCommit(copying.target));
        const Contents newContent = ReadState(copying.target, RANDOM_IDS);
        TArray<ArchiveListRecord> list;
        ExeArchiveList(copying.source, &list);
        for (const ArchiveListRecord & record : list) {
            const StreamKey key = {record.lowestId, record.stream};
            ASSERT_TRUE(newContent.contains(key)) << key.first << "." << key.second;
            // A stream takes the source's content exactly if the target lacked it or already had
            // the same. If the target held "b" and the source holds "a", the target must not end
            // up with "a".
            ASSERT_EQ(newContent.at(key) == source.at(key),
                      !oldContent.contains(key) || oldContent.at(key) == source.at(key));
        }
        // Only presence is checked, because an id can come to refer to a copied file, as id 9 does
        // in KeepsLowestAndHighestId.
        for (const auto & [key, content] : oldContent)
            ASSERT_TRUE(newContent.contains(key)) << key.first << "." << key.second;
        // Unfinished copies are kept under ids with FILE_ID_RESERVED_BIT; a completed copy must
        // leave none behind.
        ExeArchiveList(copying.target, &list);
        for (const ArchiveListRecord & record : list) EXPECT_LT(record.highestId, FILE_ID_RESERVED_BIT);
    }
}

// One damaged stream keeps the whole source file from being copied, including its intact stream,
// yet the copy still reports success.
TEST(ArchiveCopy, DamagedSourceKeepsTargetFile) {
    Copying copying;
    WriteStream(copying.source, 7, 0, Bytes(600, 'a'), EXE_WRITE_RAW);
    WriteStream(copying.source, 7, 1, Bytes(600, 'b'), EXE_WRITE_RAW);
    WriteStream(copying.target, 7, 2, Bytes(600, 'c'));
    copying.disk.Run();
    TArray<ArchiveListRecord> list;
    ExeArchiveList(copying.source, &list);
    copying.disk.File(SOURCE_PATH).Write(list[1].offset, "x", 1);
    EXPECT_TRUE(copying.Copy());
    EXPECT_EQ(Describe(ReadState(copying.target, 10)), Describe({{{7, 2}, Bytes(600, 'c')}}));
}

TEST(ArchiveCopy, FailsOnDiskError) {
    Copying copying;
    WriteStream(copying.source, 7, 0, Bytes(600, 'a'));
    copying.disk.Run();
    // Counted from the current operation, so the test depends on how many reads a copy makes
    // before its first write.
    copying.disk.FailFrom(copying.disk.operations + 3, 1);  // after the reads
    EXPECT_FALSE(copying.Copy());
}

TEST(ArchiveCopy, FailsWithReadOnlyTarget) {
    Copying copying;
    WriteStream(copying.source, 7, 0, Bytes(600, 'a'));
    // The same path is reopened below without write access, so the writable archive must be closed
    // first.
    copying.target.Close();
    copying.disk.Run();
    const TestArchive target(FILE_OPEN_READ | FILE_OPEN_SHARED_READ);
    EXPECT_FALSE(CopyAll(copying.source, target));
}

TEST(ArchiveCopy, SkipsStreamWithInvalidTrailer) {
    Copying copying;
    for (const u32 id : {7, 8}) WriteStream(copying.source, id, 0, Bytes(600, 'a'), EXE_WRITE_RAW);
    copying.source.Close();
    copying.disk.Run();
    StoredTable table = LoadTable(copying.disk.File(SOURCE_PATH));
    // One more than the 600 bytes written, so the trailer would start before the stream. File 7
    // was written first and has the first file entry.
    table.entries[INDEX_FIRST_FILE].extraBytes = 601;
    StoreTable(&copying.disk.File(SOURCE_PATH), table);
    EXPECT_TRUE(CopyAll(TestArchive(FILE_OPEN_READ, SOURCE_PATH), copying.target));
    EXPECT_EQ(Describe(ReadState(copying.target, 10)), Describe({{{8, 0}, Bytes(600, 'a')}}));
}

TEST(ArchiveCopy, KeepsLowestAndHighestId) {
    Copying copying;
    WriteStream(copying.source, 7, 0, Bytes(600, 'a'));
    // An empty stream must be copied as well, not taken for a missing one.
    WriteStream(copying.source, 7, 3, {});
    ExeArchiveLink(copying.source, 8, 7);
    ExeArchiveLink(copying.source, 9, 7);
    WriteStream(copying.target, 9, 0, Bytes(600, 'z'));
    EXPECT_FALSE(copying.Copy(1));
    // After one report either stream may have been copied, so both are accepted. It waits under
    // the highest id, 9, with the reserved bit.
    EXPECT_TRUE(ExeArchiveStreamExists(copying.target, 9 | FILE_ID_RESERVED_BIT, 3) ||
                ExeArchiveStreamExists(copying.target, 9 | FILE_ID_RESERVED_BIT, 0));
    EXPECT_TRUE(copying.Copy());
    const Bytes content(600, 'a');
    // Of ids 7, 8 and 9 only the lowest and highest arrive, and id 9 gives up its old 'z' content
    // for the copied file.
    EXPECT_EQ(Describe(ReadState(copying.target, 10)),
              Describe({{{7, 0}, content}, {{7, 3}, {}}, {{9, 0}, content}, {{9, 3}, {}}}));
}
