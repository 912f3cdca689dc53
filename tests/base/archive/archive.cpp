#include "archivetest.h"
#include "base/os/system/exetime.h"
#include "base/rtl/crc.h"
#include "host/system/clock.h"
#include "testlib/fuzz.h"
#include <algorithm>
#include <cstring>
#include <functional>
#include <set>

// --- disk format ---

template <class T>
static T Load(const MemFile & file, u64 offset) {
    T value;
    file.Read(offset, &value, sizeof(value));
    return value;
}

static MftEntry Entry(const MemFile & file, u32 index) {
    return Load<MftEntry>(file, Load<ArchiveHeader>(file, 0).mftOffset + index * sizeof(MftEntry));
}

TEST(Archive, WritesExpectedDiskFormat) {
    MemOps disk;
    TestArchive archive;
    const MemFile & file = disk.File(ARCHIVE_PATH);
    disk.Run();
    const u8 MAGIC[] = {'3', 'V', 'L', 0x1A, 32, 0, 0, 0, 0, 2, 0, 0};
    EXPECT_EQ(std::memcmp(file.Content().data(), MAGIC, sizeof(MAGIC)), 0);
    ArchiveHeader header = Load<ArchiveHeader>(file, 0);
    EXPECT_EQ(header.mftOffset, 512u);
    EXPECT_EQ(header.mftSize, 384u);
    EXPECT_EQ(header.flags, 0u);
    EXPECT_EQ(file.Size(), 896u);
    EXPECT_EQ(Load<MftDescriptor>(file, 512).commitCounter, 1u);
    EXPECT_EQ(Entry(file, INDEX_DIRECTORY).size, 0u);

    ASSERT_TRUE(WriteStream(archive, 1, 0, Bytes(100, 7), EXE_WRITE_RAW));
    disk.Run();
    header = Load<ArchiveHeader>(file, 0);
    EXPECT_EQ(Entry(file, INDEX_FIRST_FILE).offset, 1024u);
    EXPECT_EQ(Entry(file, INDEX_FIRST_FILE).flags, FLAG_ENTRY_USED | FLAG_FIRST_STREAM);
    EXPECT_EQ(Entry(file, INDEX_DIRECTORY).offset, 1536u);
    EXPECT_EQ(header.mftOffset, 2048u);
    EXPECT_EQ(header.mftSize, 408u);

    // The block of the first table is free again, so the directory is written there.
    ASSERT_TRUE(WriteStream(archive, 1, 2, {}));
    disk.Run();
    EXPECT_EQ(Entry(file, INDEX_DIRECTORY).offset, 512u);
    EXPECT_EQ(Entry(file, INDEX_FIRST_FILE).nextStream, INDEX_FIRST_FILE + 1u);
    EXPECT_EQ(Entry(file, INDEX_FIRST_FILE + 1).offset, 0u);
}

// --- content ---

// Large streams are written directly, small ones in batches. Tests need both.
static u32 RandomMaxBytes(TestRandom * random) { return random->OneIn(12) ? 150000 : 3000; }

TEST(Archive, MatchesModelAfterRandomChanges) {
    const u32 repairs = CountRepairs();
    TestRandom random;
    MemOps disk;
    ArchiveModel model;
    for (u32 session = 0; session < 40; ++session) {
        TestArchive archive;
        ASSERT_TRUE(archive);
        ASSERT_EQ(Describe(ReadState(archive, RANDOM_IDS)), Describe(model.State())) << "session " << session;
        if (random.OneIn(3)) ExeArchiveSetAutoCommit(archive, false);
        for (u32 i = 0; i < 30; ++i) {
            ChangeAtRandom(archive, &model, &random, RandomMaxBytes(&random));
            if (random.OneIn(4)) disk.Run();
        }
        ASSERT_EQ(Describe(ReadState(archive, RANDOM_IDS)), Describe(model.State())) << "session " << session;
        if (random.OneIn(2)) EXPECT_TRUE(ExeArchiveCommit(archive));
        archive.Close();  // closing also commits pending changes
        disk.Run();
        ASSERT_EQ(disk.openFiles, 0u);
    }
    EXPECT_EQ(CountRepairs(), repairs);
    EXPECT_LT(disk.File(ARCHIVE_PATH).Size(), RANDOM_IDS * RANDOM_STREAMS * 50000);  // free space is reused
}

// A write batch pads the last block of the stream before it. By then, that block may already belong to another
// stream, if the tables are too large for a batch.
TEST(Archive, PaddingKeepsOtherStreamsIntact) {
    constexpr u32 LARGE = 66000, PRECEDING = 1, SMALL = 2, FOLLOWING = 3, END = 4, FILES = 9000;
    MemOps disk;
    TestArchive archive;
    const auto commit = [&] {
        ASSERT_TRUE(ExeArchiveCommit(archive));
        ExeArchiveSetAutoCommit(archive, false);
    };
    commit();
    for (u32 id = END + 1; id <= FILES; ++id) WriteStream(archive, id, 0, {});
    commit();
    WriteStream(archive, PRECEDING, 0, Bytes(80000, 1), EXE_WRITE_RAW);
    WriteStream(archive, SMALL, 0, Bytes(1100, 1), EXE_WRITE_RAW);
    WriteStream(archive, FOLLOWING, 0, Bytes(LARGE, 1), EXE_WRITE_RAW);
    WriteStream(archive, END, 0, Bytes(LARGE, 1), EXE_WRITE_RAW);
    commit();
    for (const u32 id : {PRECEDING, SMALL, FOLLOWING}) ExeArchiveDelete(archive, id);
    commit();
    const Bytes content(512 + 80384 + 1536, 2);  // ends where the deleted small stream ended
    WriteStream(archive, PRECEDING, 0, content, EXE_WRITE_RAW);
    WriteStream(archive, SMALL, 0, Bytes(5000, 3), EXE_WRITE_RAW);
    commit();
    archive.Close();
    disk.Run();
    Bytes stored;
    EXPECT_TRUE(ReadStream(TestArchive(), PRECEDING, 0, &stored));
    EXPECT_EQ(stored, content);
}

// The simulated disk only writes while a caller waits for it, so the writer has waited for all data on the disk.
TEST(Archive, FastWriterWaitsForDisk) {
    constexpr u32 FILES = 1000, BYTES = 20000, MAX_BYTES_AHEAD = 5 << 20;
    MemOps disk;
    TestArchive archive;
    ExeArchiveSetAutoCommit(archive, false);
    for (u32 id = 1; id <= FILES; ++id) {
        WriteStream(archive, id, 0, Bytes(BYTES, static_cast<u8>(id)), EXE_WRITE_RAW);
        ASSERT_LE(id * BYTES, disk.File(ARCHIVE_PATH).Size() + MAX_BYTES_AHEAD);
    }
    for (const auto & [key, content] : ReadState(archive, FILES))
        ASSERT_EQ(content, Bytes(BYTES, static_cast<u8>(key.first)));
}

// All records that end with their own CRC have the same CRC as a whole. If such a stream is rewritten at its previous
// offset, the old content on disk looks valid until the new one has been written.
TEST(Archive, ReadsLatestContentDespiteEqualChecksums) {
    MemOps disk;
    TestArchive archive;
    for (const u32 bytes : {100, 100000})
        for (u8 version = 0; version < 12; ++version) {
            Bytes record(bytes, version);
            MemStore(&record[bytes - sizeof(u32)], Crc32(0, record.data(), bytes - sizeof(u32)));
            WriteStream(archive, 1, 0, record, EXE_WRITE_RAW);
            for (u32 reading = 0; reading <= version % 2u; ++reading) {  // once or twice
                Bytes content;
                ASSERT_TRUE(ReadStream(archive, 1, 0, &content));
                ASSERT_EQ(content[0], version);
            }
            disk.Run();
        }
}

// After a power cut at any time, the archive opens without a repair, in the last state known to be on disk, or in a
// later one that was being written.
TEST(Archive, SurvivesPowerCutAtAnyTime) {
    const u32 repairs = CountRepairs();
    TestRandom random;
    MemDisk start;
    {
        MemOps disk;
        TestArchive().Close();
        disk.Run();
        start = disk.disk;
    }
    std::vector<Contents> states = {{}};
    std::vector<usize> durable = {
        0};  // per state: length of the disk log when the state was known to be on disk
    std::vector<usize> issued = {0};  // per state: length of the disk log when the state was created
    std::vector<MemDiskOp> log;
    {
        MemOps disk(start);
        ArchiveModel model;
        for (u32 session = 0; session < 2; ++session) {
            TestArchive archive;
            for (u32 i = 0; i < 30; ++i) {
                issued.push_back(disk.log.size());
                if (random.OneIn(6)) ExeArchiveSetAutoCommit(archive, random.OneIn(2));
                ChangeAtRandom(archive, &model, &random, RandomMaxBytes(&random));
                states.push_back(model.State());
                durable.push_back(~usize{0});
                if (!random.OneIn(3)) disk.Run();
                if (!random.OneIn(4)) continue;
                ASSERT_TRUE(ExeArchiveCommit(archive));
                durable.back() = disk.log.size();
            }
            ASSERT_TRUE(ExeArchiveCommit(archive));
            durable.back() = disk.log.size();
            archive.Close();
            disk.Run();
        }
        log = disk.log;
    }
    MemCrash crash(start, log);
    do {
        for (u32 cut = 0; cut < 3; ++cut) {
            MemOps disk(crash.MakeDisk(&random));
            TestArchive archive;
            ASSERT_TRUE(archive);
            const Contents state = ReadState(archive, RANDOM_IDS);
            usize first = states.size() - 1;
            while (durable[first] > crash.OperationsDone()) --first;
            bool isKnown = false;
            for (usize i = first; i < states.size() && issued[i] <= crash.OperationsDone(); ++i)
                isKnown |= state == states[i];
            ASSERT_TRUE(isKnown) << "cut after operation " << crash.OperationsDone() << ": "
                                 << Describe(state) << "\nlast: " << Describe(states[first]);
        }
    } while (crash.Next());
    EXPECT_EQ(CountRepairs(), repairs);
}

struct ManualClock {  // an archive accesses a failed disk again after a delay
    ManualClock() {
        static constexpr ExeTimeSource CLOCK = {[] { return s_ms; }, HostClockUtc, HostCounter,
                                                HOST_COUNTER_FREQUENCY};
        ExeTimeSetSource(&CLOCK);
    }
    ~ManualClock() { ExeTimeSetSource(nullptr); }
    static inline u32 s_ms;
};

// For every n, the n-th read, write or flush fails, either alone or with all later ones.
TEST(Archive, ReportsEveryDiskError) {
    const ManualClock clock;
    const u32 repairs = CountRepairs();
    TestRandom random;
    ArchiveModel start;
    MemDisk startDisk;
    {
        MemOps disk;
        TestArchive archive;
        for (u32 i = 0; i < 12; ++i) ChangeAtRandom(archive, &start, &random, 1000);
        ASSERT_TRUE(ExeArchiveCommit(archive));
        archive.Close();
        disk.Run();
        startDisk = disk.disk;
    }
    const u64 changes = random.Next();  // seed of the changes, the same in each round
    for (const u32 failures : {1u, 1000000u}) {
        for (u32 failing = 1, operations = 1; failing <= operations; ++failing) {
            SCOPED_TRACE("operation " + std::to_string(failing) + ", " + std::to_string(failures) +
                         " failures");
            ArchiveModel model = start;
            std::vector<Contents> states = {start.State()};
            bool committed = false;
            MemOps disk(startDisk);
            disk.FailFrom(failing, failures);
            {
                TestArchive archive;
                TestRandom session(changes);
                for (u32 i = 0; archive && i < 12; ++i) {
                    ChangeAtRandom(archive, &model, &session, 1000);
                    states.push_back(model.State());
                    if (i % 2) disk.Run();
                    for (const auto & [key, content] : ReadState(archive, RANDOM_IDS))
                        ASSERT_TRUE(content.empty() || content == states.back()[key]);
                }
                committed = archive && ExeArchiveCommit(archive);
                ASSERT_FALSE(committed &&
                             disk.failedChanges);  // a later flush may succeed without the lost changes
            }
            disk.Run();
            operations = std::max(operations, disk.operations + 1);  // in the last round nothing fails
            disk.FailFrom(0);
            TestArchive archive;
            const Contents state = ReadState(archive, RANDOM_IDS);
            if (committed) ASSERT_EQ(Describe(state), Describe(states.back()));
            if (std::find(states.begin(), states.end(), state) != states.end()) continue;
            std::string knownStates;
            for (const Contents & one : states) knownStates += Describe(one) + "\n";
            FAIL() << Describe(state) << "is none of\n" << knownStates;
        }
    }
    EXPECT_EQ(CountRepairs(), repairs);
}

// The disk fails for some time. When it works again, the archive continues from a state that was on disk, and loses
// no later change. After a power cut in between, it opens in a known state.
TEST(Archive, ContinuesWhenDiskRecovers) {
    constexpr u32 CHANGES = 12, RETRY_DELAY_MS = 5000, CRASHES = 25;
    const ManualClock clock;
    const u32 repairs = CountRepairs();
    TestRandom random;
    MemDisk startDisk;
    {
        MemOps disk;
        TestArchive().Close();
        disk.Run();
        startDisk = disk.disk;
    }
    for (u32 failing = 3, operations = 3; failing <= operations; ++failing) {
        SCOPED_TRACE("from operation " + std::to_string(failing));
        std::vector<Contents> states = {{}};
        std::vector<MemDiskOp> log;
        {
            MemOps disk(startDisk);
            disk.FailFrom(failing, ~0u - failing);
            std::vector<ArchiveModel> models(1);
            std::vector<ExeStream *> held;
            TestArchive archive;
            ASSERT_TRUE(archive);
            u32 knownCount = 0;
            for (u32 i = 0; i < 2 * CHANGES; ++i) {
                if (i == CHANGES) {
                    disk.Run();
                    operations = std::max(operations, disk.operations);
                    disk.FailFrom(0);
                    ManualClock::s_ms += RETRY_DELAY_MS;
                }
                ASSERT_TRUE(!ExeArchiveIsWriteBlocked(archive) || i < CHANGES);
                const u32 rollbacks = ExeArchiveGetRollbackCount(archive);
                if (std::exchange(knownCount, rollbacks) != rollbacks) {
                    const auto state =
                        std::find(states.begin(), states.end(), ReadState(archive, RANDOM_IDS));
                    ASSERT_TRUE(state != states.end());
                    models.push_back(ArchiveModel(models[static_cast<usize>(state - states.begin())]));
                    states.push_back(models.back().State());
                }
                models.push_back(ArchiveModel(models.back()));
                ChangeAtRandom(archive, &models.back(), &random, RandomMaxBytes(&random));
                states.push_back(models.back().State());
                if (random.OneIn(2)) disk.Run();
                held.push_back(nullptr);  // streams stay open for reading
                ExeArchiveOpenStream(archive, 1 + random.Below(RANDOM_IDS), 0, FILE_OPEN_READ, &held.back());
            }
            ASSERT_EQ(Describe(ReadState(archive, RANDOM_IDS)), Describe(states.back()));
            ASSERT_TRUE(ExeArchiveCommit(archive));
            for (ExeStream *& stream : held) ExeArchiveCloseStream(&stream);
            archive.Close();
            disk.Run();
            ASSERT_EQ(Describe(ReadState(TestArchive(), RANDOM_IDS)), Describe(states.back()));
            disk.Run();
            log = disk.log;
        }
        MemCrash crash(startDisk, log);
        while (failing % CRASHES == CRASHES / 2 && crash.Next()) {
            MemOps disk(crash.MakeDisk(&random));
            const Contents state = ReadState(TestArchive(), RANDOM_IDS);
            ASSERT_TRUE(std::find(states.begin(), states.end(), state) != states.end())
                << "cut after operation " << crash.OperationsDone() << ": " << Describe(state);
        }
    }
    EXPECT_EQ(CountRepairs(), repairs);
}

// Data that cannot be read may still be intact. So a repair with read errors must not create a new archive: a later
// repair still finds everything.
TEST(Archive, RepairWithReadErrorsLosesNothing) {
    TestRandom random;
    ArchiveModel model;
    MemDisk damaged;
    {
        MemOps disk;
        TestArchive archive;
        for (u32 i = 0; i < 12; ++i) ChangeAtRandom(archive, &model, &random, 1000);
        archive.Close();
        disk.Run();
        disk.File(ARCHIVE_PATH).Write(0, "?", 1);
        damaged = disk.disk;
    }
    for (u32 failing = 1, operations = 1; failing <= operations; ++failing) {
        MemOps disk(damaged);
        disk.FailFrom(failing);
        TestArchive().Close();
        disk.Run();
        operations = std::max(operations, disk.operations + 1);
        disk.FailFrom(0);
        ASSERT_EQ(Describe(ReadState(TestArchive(), RANDOM_IDS)), Describe(model.State())) << failing;
    }
}

// --- a large archive ---

struct CountedDisk {  // counts commits and delays, stores nothing
    u32 commits = 0;
    u32 delays = 0;
};

static const ArchiveCallbacks COUNTED = {
    .flush = [](void *) {},
    .marker = [](void * user) { ++static_cast<CountedDisk *>(user)->commits; },
    .write = [](void *, u64, const void *, u32) {},
    .delayCommits = [](void * user) { ++static_cast<CountedDisk *>(user)->delays; },
    .readNow = [](void *, u64, void *, u32) { return false; },
    .writeNow = [](void *, u64, const void *, u32) { return true; },
};

static void FinishCommit(ArchiveStore * store) {
    while (store->state != STATE_READY) {
        while (store->pendingFlushes) ArchiveOnIoComplete(store, ARCHIVE_IO_FLUSH, true);
        if (store->isMarkerPending) ArchiveOnIoComplete(store, ARCHIVE_IO_MARKER, true);
    }
}

// Small changes to a large archive do not write its tables each time. They are committed after a delay, with a change
// that is larger than the tables, or on request.
TEST(Archive, LargeArchiveDelaysSmallCommits) {
    CountedDisk disk;
    ArchiveStore * store = ArchiveStoreOpen(0, true, COUNTED, &disk);
    const Bytes content(1 << 20);
    const auto write = [&](u32 fileId, u32 bytes) {
        ArchiveWriteStream(store, fileId, 0, content.data(), bytes, 0, 0);
        FinishCommit(store);
    };
    FinishCommit(store);
    write(1, 100);
    write(2, 100);
    EXPECT_EQ(disk.commits, 3u);
    EXPECT_EQ(disk.delays, 0u);

    ArchiveSetAutoCommit(store, false);
    for (u32 id = 3; id < 10000; ++id) write(id, 100);
    ArchiveSetAutoCommit(store, true);
    FinishCommit(store);
    disk = {};
    ArchiveOnCommitDelayEnd(store);
    for (u32 id = 1; id < 50; ++id) write(id, 1000);
    EXPECT_EQ(disk.commits, 1u);
    EXPECT_EQ(disk.delays, 1u);
    ArchiveOnCommitDelayEnd(store);
    FinishCommit(store);
    EXPECT_EQ(disk.commits, 2u);
    EXPECT_FALSE(store->dirty);

    write(1, 100);
    EXPECT_TRUE(store->dirty);
    write(2, 1 << 20);
    EXPECT_FALSE(store->dirty);
    write(1, 100);
    ArchiveSetAutoCommit(store, true);
    FinishCommit(store);
    EXPECT_FALSE(store->dirty);
    ArchiveStoreClose(store);
}

// --- damage ---

static void Flip(MemFile * file, u64 byteOffset, TestRandom * random) {
    const u8 flipped = Load<u8>(*file, byteOffset) ^ (1 + random->Below(255));
    file->Write(byteOffset, &flipped, 1);
}

struct Damage {
    const char * name;
    u32 filesLost;  // maximum; RANDOM_IDS: any number
    void (*apply)(MemFile * file, const StoredTable & table, TestRandom * random);
};

static const Damage DAMAGES[] = {
    {"header", 0,
     [](MemFile * file, const StoredTable &, TestRandom * random) {
         Flip(file, random->Below(HEADER_SIZE), random);
     }},
    {"stream", 1,
     [](MemFile * file, const StoredTable & table, TestRandom * random) {
         const MftEntry * entry;
         do entry = &table.entries[INDEX_FIRST_FILE + random->Below(table.entries.size() - INDEX_FIRST_FILE)];
         while (!entry->size);
         Flip(file, entry->offset + random->Below(entry->size), random);
     }},
    {"table", RANDOM_IDS,
     [](MemFile * file, const StoredTable & table, TestRandom *) {
         file->Write(table.header.mftOffset, Bytes(table.header.mftSize).data(), table.header.mftSize);
     }},
    {"tail", RANDOM_IDS,
     [](MemFile * file, const StoredTable &, TestRandom * random) {
         file->SetSize(random->Below(file->Size()));
     }},
};

TEST(Archive, DamageLosesOnlyAffectedFiles) {
    TestRandom random;
    std::map<StreamKey, std::vector<Bytes>>
        versions;  // every version of each stream, since an older table may be restored
    Contents lastState;
    MemDisk start;
    {
        MemOps disk;
        TestArchive archive;
        ArchiveModel model;
        for (u32 i = 0; i < 40; ++i) {
            ChangeAtRandom(archive, &model, &random, 3000);
            if (random.OneIn(2)) disk.Run();
            lastState = model.State();
            for (const auto & [key, content] : lastState) versions[key].push_back(content);
        }
        archive.Close();
        disk.Run();
        start = disk.disk;
    }
    const StoredTable table = LoadTable(start.begin()->second);
    for (u32 i = 0; i < 160; ++i) {
        const Damage & damage = DAMAGES[i % ArrayLength(DAMAGES)];
        SCOPED_TRACE(damage.name + std::to_string(i));
        MemOps disk(start);
        damage.apply(&disk.File(ARCHIVE_PATH), table, &random);
        {
            TestArchive archive;  // damage found here is repaired at the next opening
            ASSERT_TRUE(archive);
            ReadState(archive, RANDOM_IDS);
        }
        disk.Run();
        TestArchive archive;
        const Contents remainingState = ReadState(archive, RANDOM_IDS);
        for (const auto & [key, content] : remainingState)
            ASSERT_TRUE(std::count(versions[key].begin(), versions[key].end(), content));
        std::set<std::string> lost;  // files, identified by their content
        for (const auto & [key, content] : lastState)
            if (!remainingState.contains(key)) lost.insert(DescribeFile(lastState, key.first));
        ASSERT_LE(lost.size(), damage.filesLost);
        ASSERT_TRUE(WriteStream(archive, 3, 1, Bytes(5000, 1)));
        ASSERT_TRUE(ExeArchiveCommit(archive));
    }
}

// --- inconsistent tables ---

TEST(Archive, RepairsTablesWithSharedSpace) {
    MemDisk start;
    {
        MemOps disk;
        TestArchive archive;
        for (u32 id = 1; id <= 3; ++id)
            for (u32 stream = 0; stream < 3; ++stream) WriteStream(archive, id, stream, Bytes(600, 1));
        ExeArchiveCommit(archive);
        archive.Close();
        disk.Run();
        start = disk.disk;
    }
    constexpr u32 A = INDEX_FIRST_FILE, B = A + 3;  // first entries of two files
    const std::function<void(std::vector<MftEntry> &)> CASES[] = {
        [](auto & entries) { entries[A + 1].nextStream = A + 2; },       // a cycle
        [](auto & entries) { entries[A + 1].nextStream = B + 1; },       // a stream shared by two files
        [](auto & entries) { entries[A + 1].nextStream = B; },           // the first stream of another file
        [](auto & entries) { entries[A + 1].nextStream = 3; },           // a reserved entry
        [](auto & entries) { entries[A + 1].nextStream = 0x80000000; },  // no such entry
        [](auto & entries) { entries[A].offset = entries[B].offset; },   // one extent for two streams
        [](auto & entries) { entries[A].offset = ~u64{0} - 511; },       // the end overflows
        [](auto & entries) { entries[A].offset += 1; },                  // not aligned to blocks
        [](auto & entries) { entries[A].size = 0xFFFFFFFF; },
    };
    const u32 repairs = CountRepairs();
    u32 triedCount = 0;
    for (const auto & damage : CASES) {
        MemOps disk(start);
        StoredTable table = LoadTable(disk.File(ARCHIVE_PATH));
        damage(table.entries);
        StoreTable(&disk.File(ARCHIVE_PATH), table);
        TestArchive archive;
        EXPECT_TRUE(archive);
        EXPECT_EQ(CountRepairs(), repairs + ++triedCount);
    }
}

// Removes ids without a file and files without an id. Invalid indexes in the directory must not cause large
// allocations.
TEST(Archive, RepairsDirectory) {
    MemOps disk;
    {
        TestArchive archive;
        for (u32 id = 1; id <= 5; ++id) WriteStream(archive, id, 0, Bytes(600, static_cast<u8>(id)));
        WriteStream(archive, 5, 1, {});
        ExeArchiveCommit(archive);
    }
    disk.Run();
    StoredTable table = LoadTable(disk.File(ARCHIVE_PATH));
    table.directory[0].mftIndex = 0x7FFFFFFF;
    table.directory[1].mftIndex = 5;
    table.directory[2].mftIndex = 0x80000000;
    table.directory[4].mftIndex +=
        1;  // the second stream, in the last table entry; it is deleted with the file
    StoreTable(&disk.File(ARCHIVE_PATH), table);
    for (u32 round = 0; round < 2; ++round) {
        TestArchive archive;
        EXPECT_EQ(Describe(ReadState(archive, 10)), Describe({{{4, 0}, Bytes(600, 4)}}));
        for (const u32 id : {1, 2, 3, 5}) EXPECT_FALSE(ExeArchiveStreamExists(archive, id, 0));
        EXPECT_TRUE(ExeArchiveCommit(archive));
    }
}

// Streams beyond 4 and 8 GiB, with more than 4 GiB free between them.
TEST(Archive, SupportsMoreThanFourGigabytes) {
    MemOps disk;
    {
        TestArchive archive;
        for (u32 id = 1; id <= 3; ++id)
            WriteStream(archive, id, 0, Bytes(5000, static_cast<u8>(id)), EXE_WRITE_RAW);
        ExeArchiveCommit(archive);
    }
    disk.Run();
    MemFile & file = disk.File(ARCHIVE_PATH);
    StoredTable table = LoadTable(file);
    constexpr u64 FAR = u64{9} << 30;
    for (const auto & [index, offset] : {std::pair{16u, u64{4} << 30}, {18u, FAR}}) {
        file.Write(offset, Bytes(5000, static_cast<u8>(index - 15)).data(), 5000);
        table.entries[index].offset = offset;
    }
    StoreTable(&file, table);
    Contents expected;
    for (u32 id = 1; id <= 40; ++id) expected[{id, 0}] = Bytes(5000, static_cast<u8>(id));
    {
        TestArchive archive;
        for (u32 id = 4; id <= 40; ++id) WriteStream(archive, id, 0, expected[{id, 0}], EXE_WRITE_RAW);
        ExeArchiveCommit(archive);
        EXPECT_LT(file.Size(), FAR + 5001);  // new streams are stored in the gaps
    }
    disk.Run();
    {
        TestArchive archive;
        EXPECT_EQ(Describe(ReadState(archive, 40)), Describe(expected));
        EXPECT_TRUE(ExeArchiveDelete(archive, 3));
    }
    disk.Run();
    EXPECT_LT(file.Size(), FAR);
}

// The checksums are corrected, so that the tables themselves are tested. In files of odd length the checksum of the
// entry table is wrong, so that the archive must be salvaged.
FUZZ_TARGET(ArchiveOpen) {
    MemOps disk;
    MemFile & file = disk.File(ARCHIVE_PATH);
    file.SetContent(data, bytes);
    if (bytes >= HEADER_SIZE) StoreTable(&file, LoadTable(file));
    if (const StoredTable table = LoadTable(file); bytes % 2 && !table.entries.empty()) {
        const u32 wrong = ~table.entries[INDEX_MFT].crc;
        file.Write(table.header.mftOffset + INDEX_MFT * sizeof(MftEntry) + offsetof(MftEntry, crc), &wrong,
                   sizeof(wrong));
    }
    {
        TestArchive archive;
        ReadState(archive, 1000);
        for (u32 id = 1; id <= 3; ++id) ExeArchiveDelete(archive, id);
        WriteStream(archive, 2, 0, Bytes(700, 2), EXE_WRITE_RAW);
        WriteStream(archive, 3, 0, Bytes(900, 3), EXE_WRITE_RAW);
        ExeArchiveCommit(archive);
    }
    disk.Run();
    TestArchive archive;
    Bytes content;
    EXPECT_TRUE(ReadStream(archive, 2, 0, &content) && content == Bytes(700, 2));
    EXPECT_TRUE(ReadStream(archive, 3, 0, &content) && content == Bytes(900, 3));
}
