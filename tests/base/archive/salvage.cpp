// Damaged tables in an archive that was written in a single commit, so that no older table can be restored.
#include "archivetest.h"

constexpr u32 FILES = 2000;
constexpr u32 FILES_PER_PAGE = 4096 / sizeof(DirRecord);  // pages of the entry table hold fewer

struct Filled {
    MemDisk disk;
    StoredTable table;
    Contents contents;
};

static Filled Fill() {
    Filled filled;
    TestRandom random;
    MemOps disk;
    {
        TestArchive archive;
        ExeArchiveSetAutoCommit(archive, false);
        for (u32 id = 1; id <= FILES; ++id) {
            const u32 stream = id % 50 ? 0 : 3;  // some files have two streams
            for (const u32 one : {0u, stream}) {
                Bytes content(4 + random.Below(300));
                random.Fill(content.data(), content.size());
                WriteStream(archive, id, one, content, EXE_WRITE_RAW);
                filled.contents[{id, one}] = content;
            }
        }
    }
    disk.Run();
    filled.disk = disk.disk;
    filled.table = LoadTable(disk.File(ARCHIVE_PATH));
    return filled;
}

// Overwrites one page of a table, except the start of the table, which has the location of the directory.
static void DamagePage(MemFile * file, u64 offset, u32 bytes, bool zero, TestRandom * random) {
    constexpr u64 PAGE = 4096;
    const u64 begin = std::max(offset + 512, (offset + random->Below(bytes)) / PAGE * PAGE);
    Bytes page(std::min(begin / PAGE * PAGE + PAGE, offset + bytes) - begin);
    if (!zero) random->Fill(page.data(), page.size());
    file->Write(begin, page.data(), page.size());
}

struct TableDamage {
    const char * name;
    u32 filesLost;  // maximum
    void (*apply)(MemFile * file, u64 offset, u32 bytes, TestRandom * random);
};

static const TableDamage TABLE_DAMAGES[] = {
    {"zeroed page", FILES_PER_PAGE,
     [](MemFile * file, u64 offset, u32 bytes, TestRandom * random) {
         DamagePage(file, offset, bytes, true, random);
     }},
    {"foreign page", FILES_PER_PAGE,
     [](MemFile * file, u64 offset, u32 bytes, TestRandom * random) {
         DamagePage(file, offset, bytes, false, random);
     }},
    {"flipped byte", 2,  // the next stream of one file may become that of another
     [](MemFile * file, u64 offset, u32 bytes, TestRandom * random) {
         u8 byte;
         const u64 at = offset + 512 + random->Below(bytes - 512);
         file->Read(at, &byte, 1);
         byte ^= 1 << random->Below(8);
         file->Write(at, &byte, 1);
     }},
};

TEST(ArchiveSalvage, KeepsIntactEntriesOfDamagedTable) {
    const Filled filled = Fill();
    TestRandom random;
    const u64 mftOffset = filled.table.header.mftOffset;
    const auto & directory = filled.table.entries[INDEX_DIRECTORY];
    for (u32 round = 0; round < 30; ++round) {
        const TableDamage & damage = TABLE_DAMAGES[round % ArrayLength(TABLE_DAMAGES)];
        const bool inDirectory = round % 2;
        SCOPED_TRACE(damage.name + std::string(inDirectory ? " of the directory, " : ", ") +
                     std::to_string(round));
        MemOps disk(filled.disk);
        damage.apply(&disk.File(ARCHIVE_PATH), inDirectory ? directory.offset : mftOffset,
                     inDirectory ? directory.size : filled.table.header.mftSize, &random);
        for (u32 opening = 0; opening < 2; ++opening) {
            TestArchive archive;
            ASSERT_TRUE(archive);
            u32 kept = 0;
            for (const auto & [key, content] : ReadState(archive, FILES)) {
                ASSERT_EQ(content, filled.contents.at(key)) << key.first << "." << key.second;
                kept += !key.second;
            }
            ASSERT_GE(kept + damage.filesLost, FILES);
            WriteStream(archive, 1, 0, filled.contents.at({1, 0}));
        }
    }
}

// After a power cut while the repair is being written, the next repair still finds everything.
TEST(ArchiveSalvage, RepairSurvivesPowerCut) {
    const Filled filled = Fill();
    TestRandom random;
    MemDisk damaged = filled.disk;
    DamagePage(&damaged.begin()->second, filled.table.header.mftOffset, filled.table.header.mftSize, true,
               &random);
    std::vector<MemDiskOp> log;
    std::string repaired;
    {
        MemOps disk(damaged);
        {
            TestArchive archive;
            repaired = Describe(ReadState(archive, FILES));
        }
        disk.Run();
        log = disk.log;
    }
    MemCrash crash(damaged, log);
    do {
        MemOps disk(crash.MakeDisk(&random));
        TestArchive archive;
        ASSERT_EQ(Describe(ReadState(archive, FILES)), repaired)
            << "cut after operation " << crash.OperationsDone();
    } while (crash.Next());
}

// Streams that were added later are in another page of the table. A file that has lost one of its streams is deleted
// completely.
TEST(ArchiveSalvage, DeletesFilesThatLostAStream) {
    constexpr u32 PAIRS = 1200;
    // An entry that crosses the page boundary makes the adjacent page suspect, too.
    constexpr u32 MAX_LOST = 3 * 4096 / sizeof(MftEntry) + 2;
    for (const u32 lost : {PAIRS / 2, PAIRS + PAIRS / 2}) {  // among the first streams, among the second ones
        MemOps disk;
        {
            TestArchive archive;
            ExeArchiveSetAutoCommit(archive, false);
            for (const u32 stream : {0, 1})
                for (u32 id = 1; id <= PAIRS; ++id)
                    WriteStream(archive, id, stream, Bytes(id, 'a'), EXE_WRITE_RAW);
        }
        disk.Run();
        MemFile & file = disk.File(ARCHIVE_PATH);
        const Bytes zeros(4096);
        const u64 entry = LoadTable(file).header.mftOffset + lost * sizeof(MftEntry);
        file.Write(entry / zeros.size() * zeros.size(), zeros.data(), zeros.size());
        const Contents left = ReadState(TestArchive(), PAIRS);
        EXPECT_GE(left.size(), 2 * (PAIRS - MAX_LOST)) << lost;
        EXPECT_LT(left.size(), 2 * PAIRS) << lost;
        for (const auto & [key, content] : left) {
            ASSERT_EQ(content, Bytes(key.first, 'a'));
            ASSERT_TRUE(left.contains({key.first, 1 - key.second})) << key.first;
        }
    }
}

// Temporary read errors during the repair do not mean that the streams are damaged.
TEST(ArchiveSalvage, KeepsStreamsAfterReadErrors) {
    const Filled filled = Fill();
    const auto repaired = [&](u32 failingReads) {
        MemOps disk(filled.disk);
        TestRandom random;
        DamagePage(&disk.File(ARCHIVE_PATH), filled.table.header.mftOffset, filled.table.header.mftSize, true,
                   &random);
        disk.FailFrom(FILES / 2, failingReads);
        const TestArchive archive;
        EXPECT_GT(disk.operations, FILES / 2 + failingReads);
        return Describe(ReadState(archive, FILES));
    };
    EXPECT_EQ(repaired(20), repaired(0));
}

TEST(ArchiveSalvage, KeepsStartOfTruncatedTable) {
    const Filled filled = Fill();
    MemOps disk(filled.disk);
    const u64 mftOffset = filled.table.header.mftOffset;
    disk.File(ARCHIVE_PATH).SetSize(mftOffset + filled.table.header.mftSize / 2);
    TestArchive archive;
    Contents left = ReadState(archive, FILES);
    EXPECT_GT(left.size(), FILES * 2 / 5);
    for (const auto & [key, content] : left) ASSERT_EQ(content, filled.contents.at(key));
}

// A table of a previous archive in the same file must not be restored, even if that archive was committed more often.
TEST(ArchiveSalvage, IgnoresTablesOfPreviousArchive) {
    MemOps disk;
    {
        TestArchive archive;
        for (u32 i = 0; i < 20; ++i) {
            WriteStream(archive, 1 + i, 0, Bytes(5000, 'a'), EXE_WRITE_RAW);
            disk.Run();
        }
    }
    disk.Run();
    MemFile & file = disk.File(ARCHIVE_PATH);
    const Bytes intactFile = file.Content();
    StoredTable table = LoadTable(file);
    const u64 end = table.header.mftOffset;
    file.SetSize(std::min<u64>(end, 60000));  // all remaining tables refer to streams beyond the end
    {
        TestArchive archive;
        WriteStream(archive, 100, 0, Bytes(100, 'b'));
    }
    disk.Run();
    if (file.Size() < intactFile.size())  // the old tables are in the file again
        file.Write(file.Size(), intactFile.data() + file.Size(), intactFile.size() - file.Size());
    file.Write(0, "?", 1);
    TestArchive archive;
    Bytes content;
    EXPECT_TRUE(ReadStream(archive, 100, 0, &content));
}
