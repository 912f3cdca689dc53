// The file client with the sandbox's file server: normal downloads, changed files, failures and attacks.
#include "base/archive/exearchive.h"
#include "base/os/exe/ops.h"
#include "base/os/system/exetime.h"
#include "base/rtl/owner.h"
#include "base/rtl/product.h"
#include "host/system/clock.h"
#include "net/filecli/fileclient.h"
#include "net/services/netconfig.h"
#include "sandbox/peer/server/peer.h"
#include "testlib/logcapture.h"
#include "testlib/path.h"
#include "testlib/slowline.h"
#include "testlib/test.h"
#include <algorithm>
#include <csignal>
#include <fstream>
#include <map>
#include <sys/resource.h>

// A clock that the test can advance.
static std::atomic<u32> s_skippedMs;
static constexpr ExeTimeSource CLOCK = {[] { return s_skippedMs + HostClockMs(); }, HostClockUtc, HostCounter,
                                        HOST_COUNTER_FREQUENCY};

class FileClientTest : public testing::Test {
protected:
    FileClientTest() : m_peer({.keyFolder = "build/check"}) {
        TestWriteFile(m_folder.File("Qv.ini"), m_peer.GetConfig().data(), m_peer.GetConfig().size());
        NetConfigSetPath(ToProgramPath(m_folder.File("Qv.ini")).c_str());
        m_archive =
            FileOpenArchive(ToProgramPath(m_folder.File("Qv.dat")).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);
        FileSetDefaultArchive(m_archive);
        m_param.addr = m_peer.GetAddress();
        EXPECT_TRUE(NetConfigGetReleaseKey(&m_param.releaseKey));
    }
    ~FileClientTest() override {
        FileSetDefaultArchive(nullptr);
        HandleClose(m_archive);
        NetConfigSetPath(u"");
        ExeTimeSetSource(nullptr);
    }

    std::vector<u8> RandomBytes(u32 bytes) {
        std::vector<u8> data(bytes);
        for (u8 & each : data) each = static_cast<u8>(m_random.Below(20));
        return data;
    }
    void Put(u32 id, u32 bytes, FileSet set = FILE_SET_ON_DEMAND) {
        m_published[id] = RandomBytes(bytes);
        m_peer.Run([&] { m_peer.Files().Put(id, m_published[id], set); });
    }
    static std::vector<u8> Read(u32 id, u32 stream = 0) {
        const HandleOwner<HFile> file(FileOpenArchiveId(nullptr, id, stream, FILE_OPEN_READ));
        u32 bytes = 0;
        const auto * data = file ? static_cast<const u8 *>(FileLock(file, &bytes)) : nullptr;
        std::vector<u8> content(data, data + bytes);
        if (data) FileUnlock(file, data);
        return content;
    }
    static void Write(u32 id, const std::vector<u8> & data, u32 stream = 0) {
        const HandleOwner<HFile> file(FileOpenArchiveId(nullptr, id, stream, FILE_OPEN_WRITE));
        EXPECT_TRUE(FileWrite(file, data.data(), static_cast<u32>(data.size())));
    }
    static bool IsFinished(FileClient & client, u32 id) {  // waits until the file is present or unavailable
        return TestUntil([&] { return client.GetStatus(id) != FileStatus::PENDING; });
    }
    u32 TakeSentFileCount() {
        u32 sent = 0;
        m_peer.Run([&] { sent = std::exchange(m_peer.Files().sentFileCount, 0); });
        return sent;
    }

    TestRandom m_random;
    TestFolder m_folder;
    Peer m_peer;
    HArchive m_archive = nullptr;
    FileClientParam m_param;
    std::map<u32, std::vector<u8>> m_published;
};

TEST_F(FileClientTest, DownloadsOnlyMissingAndChangedFiles) {
    for (u32 id = 100; id < 160; ++id)
        Put(id, m_random.Below(60000), id < 120 ? FILE_SET_START : FILE_SET_ON_DEMAND);
    Put(200, 3000000);
    Put(201, 5000, FILE_SET_BASE);
    Write(3, {1, 2, 3});  // belongs to the player
    {
        FileClient client(m_param);
        ASSERT_TRUE(TestUntil([&] { return client.HasIndex() && client.HasSet(FILE_SET_START); }));
        EXPECT_EQ(TakeSentFileCount(), 20u);
        const u32 requested[] = {0, 130, 200, 77777};
        client.Request(4, requested, FILE_PRIORITY_URGENT);
        client.RequestSet(FILE_SET_BASE, FILE_PRIORITY_BACKGROUND);
        for (const u32 id : {130u, 200u, 201u}) {
            ASSERT_TRUE(IsFinished(client, id));
            EXPECT_EQ(Read(id), m_published[id]) << id;
        }
        EXPECT_EQ(client.GetStatus(77777), FileStatus::UNAVAILABLE);
        ASSERT_TRUE(TestUntil([&] { return !client.GetProgress().filesLeft; }));
        ASSERT_TRUE(TestUntil([&] { return FileExists(nullptr, FILE_ID_OF_INDEX); }));
        EXPECT_EQ(TakeSentFileCount(), 3u);
    }
    for (const u32 id : {105u, 130u, 201u}) Write(id, {9}, 1);  // side streams
    Put(105, 30000, FILE_SET_START);
    Put(130, 30000);
    Put(201, 5100, FILE_SET_BASE);
    Put(202, 5000, FILE_SET_BASE);
    m_peer.Run([&] { m_peer.Files().Remove(106); });
    FileClient client(m_param);
    client.RequestSet(FILE_SET_BASE, FILE_PRIORITY_BACKGROUND);  // the index is not known yet
    ASSERT_TRUE(TestUntil([&] { return client.HasIndex() && client.HasSet(FILE_SET_START); }));
    ASSERT_TRUE(TestUntil([&] { return !client.GetProgress().filesLeft && Read(201) == m_published[201]; }));
    EXPECT_EQ(TakeSentFileCount(), 3u);
    for (const u32 id : {105u, 202u}) EXPECT_EQ(Read(id), m_published[id]);
    for (const u32 id : {105u, 130u, 201u}) EXPECT_FALSE(FileExists(nullptr, id, 1)) << id;
    EXPECT_FALSE(FileExists(nullptr, 130)) << "it comes when somebody wants it";
    EXPECT_FALSE(FileExists(nullptr, 106));
    EXPECT_EQ(Read(3), (std::vector<u8>{1, 2, 3}));
}

TEST_F(FileClientTest, KeepsPublishedSideStreams) {
    constexpr u32 SIDE_STREAM = 3;
    const u32 first = FileSideStreamId(100, SIDE_STREAM), alone = FileSideStreamId(101, SIDE_STREAM);
    const auto isPublishedStream = [&] { return Read(100, SIDE_STREAM) == m_published[first]; };
    Put(100, 5000);
    Put(first, 700, FILE_SET_START);
    Put(alone, 800, FILE_SET_START);
    const u32 requested = 100;
    for (u32 round = 0; round < 3; ++round) {
        SCOPED_TRACE(round);
        FileClient client(m_param);
        ASSERT_TRUE(TestUntil([&] { return client.HasIndex() && client.HasSet(FILE_SET_START); }));
        ASSERT_TRUE(TestUntil([&] {
            client.Request(1, &requested, FILE_PRIORITY_DEFAULT);
            return Read(100) == m_published[100];
        }));
        ASSERT_TRUE(TestUntil([&] { return !client.GetProgress().filesLeft && isPublishedStream(); }));
        EXPECT_EQ(Read(101, SIDE_STREAM), m_published[alone]);
        EXPECT_FALSE(FileExists(nullptr, 101));
        ASSERT_TRUE(TestUntil([&] { return FileExists(nullptr, FILE_ID_OF_INDEX); }));
        Put(100, 6000, round ? FILE_SET_BASE : FILE_SET_ON_DEMAND);  // the side stream is unchanged
        if (round) Put(alone, 900, FILE_SET_START);
    }
}

// The first screen needs this file, so it is verified at every start.
TEST_F(FileClientTest, VerifiesStartFileAtEachStart) {
    m_param.startFileId = 100;
    Put(100, 8000, FILE_SET_START);
    for (u32 start = 0; start < 2; ++start) {
        FileClient client(m_param);
        ASSERT_TRUE(TestUntil([&] { return client.GetReadiness() == FileReadiness::READY; }));
        EXPECT_EQ(Read(100), m_published[100]);
        ASSERT_TRUE(TestUntil([&] { return FileExists(nullptr, FILE_ID_OF_INDEX); }));
        Write(100, RandomBytes(8000));
    }
}

// A disk with damaged sectors.
TEST_F(FileClientTest, ReplacesUnreadableFiles) {
    static FileClient * s_client;
    const u32 requested = 100;
    Put(requested, 5000);
    FileClient client(m_param);
    s_client = &client;
    client.Request(1, &requested, FILE_PRIORITY_URGENT);
    ASSERT_TRUE(IsFinished(client, requested));
    ASSERT_TRUE(ExeArchiveCommit(FileGetObject(m_archive)));
    const std::vector<u8> disk = TestReadFile(m_folder.File("Qv.dat")), &content = m_published[requested];
    const auto found = std::search(disk.begin(), disk.end(), content.begin(), content.end());
    ASSERT_NE(found, disk.end());
    std::fstream(m_folder.File("Qv.dat"), std::ios::binary | std::ios::in | std::ios::out)
        .seekp(found - disk.begin())
        .write("damaged", 7);
    FileSetAbsentProc([](u32 fileId, FileAbsence absence) {
        if (absence == FILE_DAMAGED) s_client->ReplaceDamaged(fileId);
    });
    EXPECT_NE(Read(requested), m_published[requested]);
    EXPECT_TRUE(TestUntil([&] { return Read(requested) == m_published[requested]; }));
    FileSetAbsentProc(nullptr);
}

TEST_F(FileClientTest, RejectsFilesThatDifferFromIndex) {
    LogCapture lines;
    for (u32 id = 100; id < 140; ++id) Put(id, 20000);
    Put(3, 10, FILE_SET_START);
    Write(3, {1, 2, 3});
    m_peer.Run([&] {
        for (u32 id = 101; id < 106; ++id) m_peer.Files().Corrupt(id, static_cast<PeerFileFault>(id - 100));
        m_peer.Files().packing = FILE_PACKING_DICTIONARY;
    });
    FileClient client(m_param);
    for (u32 id = 100; id < 140; ++id)
        client.Request(1, &id, m_random.OneIn(2) ? FILE_PRIORITY_DEFAULT : FILE_PRIORITY_URGENT);
    for (u32 id = 100; id < 140; ++id) {
        ASSERT_TRUE(IsFinished(client, id)) << id;
        if (client.GetStatus(id) == FileStatus::PRESENT)
            EXPECT_EQ(Read(id), m_published[id]) << id;
        else
            EXPECT_EQ(id, 100u + PEER_FILE_MISSING);
    }
    EXPECT_EQ(Read(3), (std::vector<u8>{1, 2, 3}));
}

// The connection is lost after half of a file, or becomes silent, as after unplugging a cable.
TEST_F(FileClientTest, ResumesAfterLostOrSilentConnection) {
    constexpr u32 BYTES = 3000000;
    for (const PeerFileFault fault : {PEER_FILE_TRUNCATED, PEER_FILE_STALLED}) {
        Put(100 + fault, BYTES);
        m_peer.Run([&] { m_peer.Files().Corrupt(100 + fault, fault); });
    }
    ExeTimeSetSource(&CLOCK);
    FileClient client(m_param);
    for (const PeerFileFault fault : {PEER_FILE_TRUNCATED, PEER_FILE_STALLED}) {
        const u32 large = 100 + fault;
        const u64 oldBytes = client.GetProgress().bytesReceived;
        client.Request(1, &large, FILE_PRIORITY_URGENT);
        ASSERT_TRUE(TestUntil([&] { return client.GetProgress().bytesReceived - oldBytes >= BYTES / 2; }))
            << "who waits for a large file sees that it comes";
        if (fault == PEER_FILE_STALLED) s_skippedMs += 20000;
        ASSERT_TRUE(TestUntil([&] { return client.GetStatus(large) == FileStatus::PRESENT; }));
        EXPECT_EQ(Read(large), m_published[large]);
    }
}

// The first start waits while data arrives, however slowly, and fails when none does.
TEST_F(FileClientTest, ReadinessFollowsStartFiles) {
    constexpr u32 FIRST = 100, FILES = 500, BYTES = 500, STEP_BYTES = 15000, STEP_MS = 4000, INDEX_STEP = 1;
    for (u32 id = FIRST; id < FIRST + FILES; ++id) Put(id, BYTES, FILE_SET_START);
    SlowLine line(m_peer.GetPort());
    m_param.addr = line.Address();
    m_param.startFileId = FIRST + FILES;
    ExeTimeSetSource(&CLOCK);
    const auto End = [](FileClient & client) {
        EXPECT_TRUE(TestUntil([&] { return client.GetReadiness() != FileReadiness::PENDING; }));
        return client.GetReadiness();
    };
    {
        FileClient client(m_param);
        s_skippedMs += STEP_MS;
        EXPECT_EQ(client.GetReadiness(), FileReadiness::PENDING);
        EXPECT_TRUE(client.MayDownloadMore());
        s_skippedMs += 40000;
        EXPECT_EQ(End(client), FileReadiness::FAILED);
        EXPECT_FALSE(client.MayDownloadMore());
    }
    {
        Write(m_param.startFileId, {1});  // as if the start files were installed with the program
        FileClient client(m_param);
        s_skippedMs += STEP_MS;
        EXPECT_EQ(End(client), FileReadiness::READY_OFFLINE);
        FileDelete(nullptr, m_param.startFileId);
    }
    FileClient client(m_param);
    u32 steps = 0;
    for (; client.GetReadiness() == FileReadiness::PENDING; ++steps) {
        if (steps == INDEX_STEP || steps == 2 * INDEX_STEP + 4) line.Disconnect();
        const u64 oldBytes = client.GetProgress().bytesReceived;
        line.Allow(STEP_BYTES);
        ASSERT_TRUE(TestUntil([&] {
            return client.GetProgress().bytesReceived - oldBytes >= STEP_BYTES / 2 ||
                   client.GetReadiness() != FileReadiness::PENDING;
        }));
        s_skippedMs += STEP_MS;
    }
    EXPECT_GT(steps, FILES * BYTES / STEP_BYTES);
    EXPECT_EQ(client.GetReadiness(), FileReadiness::READY);
    EXPECT_EQ(Read(FIRST + FILES - 1), m_published[FIRST + FILES - 1]);
}

// The start waits for the program update, even after a lost connection.
TEST_F(FileClientTest, UpdatesProgramBeforeStart) {
    constexpr u32 BYTES = 500000;
    m_peer.Run([&] { m_peer.Files().SetProgram(ProductGetBuild() + 1, RandomBytes(BYTES)); });
    SlowLine line(m_peer.GetPort());
    m_param.addr = line.Address();
    FileClient client(m_param);
    line.Allow(BYTES / 2);
    ASSERT_TRUE(TestUntil([&] { return client.GetProgress().bytesReceived >= BYTES / 2; }));
    line.Disconnect();
    line.Allow(2 * BYTES);
    ASSERT_TRUE(TestUntil([&] { return client.GetReadiness() != FileReadiness::PENDING; }));
    bool isPending;
    EXPECT_TRUE(client.GetProgram(&isPending));
}

// A running game requests files before the update: on a slow connection, the update takes minutes.
TEST_F(FileClientTest, RequestedFilesPrecedeProgramInGame) {
    constexpr u32 BYTES = 20000000, BEGINNING = 100000, PIECE = 10000;
    const u32 requested = 100;
    Put(requested, 5000);
    SlowLine line(m_peer.GetPort());
    m_param.addr = line.Address();
    FileClient client(m_param);
    line.Allow(BEGINNING);
    ASSERT_TRUE(TestUntil([&] { return client.HasIndex(); }));
    client.OnGameStarted();
    m_peer.Run([&] { m_peer.Files().SetProgram(ProductGetBuild() + 1, std::vector<u8>(BYTES)); });
    const u64 oldBytes = client.GetProgress().bytesReceived;
    client.RefreshIndex();
    ASSERT_TRUE(TestUntil([&] { return client.GetProgress().bytesReceived - oldBytes >= BEGINNING / 2; }))
        << "nobody wants anything";
    client.Request(1, &requested, FILE_PRIORITY_URGENT);
    ASSERT_TRUE(TestUntil([&] {
        line.Allow(PIECE);
        return client.GetStatus(requested) == FileStatus::PRESENT;
    }));
    bool isPending;
    EXPECT_FALSE(client.GetProgram(&isPending));
    line.Allow(2 * BYTES);
    EXPECT_TRUE(TestUntil([&] { return client.GetProgram(&isPending) != nullptr; }));
}

// Otherwise servers might refuse the outdated client until all background files are complete.
TEST_F(FileClientTest, ProgramPrecedesBackgroundFiles) {
    constexpr u32 FIRST = 100, FILES = 40, BYTES = 100000, PIECE = 10000;
    for (u32 id = FIRST; id < FIRST + FILES; ++id) Put(id, BYTES, FILE_SET_BASE);
    SlowLine line(m_peer.GetPort());
    m_param.addr = line.Address();
    FileClient client(m_param);
    line.Allow(PIECE);
    ASSERT_TRUE(TestUntil([&] { return client.HasIndex(); }));
    client.OnGameStarted();
    client.RequestSet(FILE_SET_BASE, FILE_PRIORITY_BACKGROUND);
    m_peer.Run([&] { m_peer.Files().SetProgram(ProductGetBuild() + 1, std::vector<u8>(BYTES)); });
    client.RefreshIndex();
    bool isPending;
    EXPECT_TRUE(TestUntil([&] {
        line.Allow(PIECE);
        return client.GetProgram(&isPending) != nullptr;
    }));
    EXPECT_NE(client.GetProgress().filesLeft, 0u);
}

TEST_F(FileClientTest, SurvivesRepeatedDisconnects) {
    constexpr u32 BREAKS = 4, NEAR = 100000, FAR = 1500000, BYTES = 2000000;
    Put(100, BYTES);
    SlowLine line(m_peer.GetPort());
    m_param.addr = line.Address();
    ExeTimeSetSource(&CLOCK);
    FileClient client(m_param);
    const u32 requested = 100;
    client.Request(1, &requested, FILE_PRIORITY_URGENT);
    for (u32 i = 0; i <= BREAKS; ++i) {
        const u32 bytes = i == BREAKS ? BYTES : i % 2 ? FAR : NEAR;
        const u64 oldBytes = client.GetProgress().bytesReceived;
        line.Allow(i == BREAKS ? 2 * BYTES : bytes);
        ASSERT_TRUE(TestUntil([&] {
            const u64 received = client.GetProgress().bytesReceived - oldBytes;
            if (!received) s_skippedMs += 10;  // skips the delay before the next connection
            return received >= bytes;
        }));
        if (i < BREAKS) line.Disconnect();
    }
    ASSERT_TRUE(IsFinished(client, 100));
    EXPECT_EQ(Read(100), m_published[100]);
}

// Files that always break the connection are given up, and all others are downloaded.
TEST_F(FileClientTest, GivesUpFilesThatBreakTheConnection) {
    const u32 requested[] = {100, 101, 102};
    for (const u32 id : requested) Put(id, 5000);
    m_peer.Run([&] {
        for (const u32 id : {100u, 102u}) m_peer.Files().Corrupt(id, PEER_FILE_TRUNCATED, ~0u);
    });
    ExeTimeSetSource(&CLOCK);
    FileClient client(m_param);
    client.Request(ArrayLength(requested), requested, FILE_PRIORITY_URGENT);
    ASSERT_TRUE(TestUntil([&] {
        s_skippedMs += 20;  // skips the delay before the next connection
        return std::ranges::none_of(requested,
                                    [&](u32 id) { return client.GetStatus(id) == FileStatus::PENDING; });
    }));
    for (const u32 id : {100u, 102u}) EXPECT_EQ(client.GetStatus(id), FileStatus::UNAVAILABLE);
    EXPECT_EQ(Read(101), m_published[101]);
}

// While a new version is being published, the file may be missing: the old version is kept.
TEST_F(FileClientTest, RetriesMissingFilesAtNextStart) {
    for (const PeerFileFault fault : {PEER_FILE_INTACT, PEER_FILE_MISSING, PEER_FILE_INTACT}) {
        const std::vector<u8> previous = m_published[100];
        if (fault || previous.empty()) Put(100, 2000, FILE_SET_START);
        m_peer.Run([&] { m_peer.Files().Corrupt(100, fault); });
        FileClient client(m_param);
        ASSERT_TRUE(TestUntil([&] { return client.HasIndex() && client.HasSet(FILE_SET_START); }));
        EXPECT_EQ(Read(100), fault ? previous : m_published[100]);
    }
}

// A new start file is not on the servers yet: players who have played before can start without it.
TEST_F(FileClientTest, MissingNewFileDoesNotPreventStart) {
    const auto start = [&] {
        FileClient client(m_param);
        EXPECT_TRUE(
            TestUntil([&] { return client.HasIndex() && client.GetReadiness() != FileReadiness::PENDING; }));
        return client.GetReadiness();
    };
    Put(100, 2000, FILE_SET_START);
    EXPECT_EQ(start(), FileReadiness::READY);
    ASSERT_TRUE(FileExists(nullptr, FILE_ID_OF_INDEX));
    Put(101, 2000, FILE_SET_START);
    m_peer.Run([&] { m_peer.Files().Corrupt(101, PEER_FILE_MISSING, ~0u); });
    for (u32 i = 0; i < 2; ++i) EXPECT_EQ(start(), FileReadiness::READY);
    for (const u32 id : {100u, FILE_ID_OF_INDEX}) FileDelete(nullptr, id);
    for (u32 i = 0; i < 2; ++i) EXPECT_EQ(start(), FileReadiness::FAILED) << "also at the second try";
}

// The server may reply with a file to the question for the current index.
TEST_F(FileClientTest, IgnoresUnexpectedReplies) {
    Put(FILE_ID_OF_INDEX, 0);
    for (const u32 requested : {100u, 101u}) {  // the second client has a saved index
        Put(100, 2000), Put(101, 2000);
        FileClient client(m_param);
        ASSERT_TRUE(TestUntil([&] { return client.HasIndex(); }));
        client.Request(1, &requested, FILE_PRIORITY_URGENT);
        ASSERT_TRUE(IsFinished(client, requested));
        EXPECT_EQ(Read(requested), m_published[requested]);
    }
}

// The publisher reverts a change before all other downloads are complete.
TEST_F(FileClientTest, RestoresRevertedFiles) {
    const auto Start = [&] {
        FileClient client(m_param);
        ASSERT_TRUE(TestUntil([&] { return client.HasIndex() && client.HasSet(FILE_SET_START); }));
        EXPECT_TRUE(TestUntil([&] { return FileExists(nullptr, FILE_ID_OF_INDEX); }));
    };
    for (const u32 id : {100u, 101u}) Put(id, 2000, FILE_SET_START);
    const std::vector<u8> previous = m_published[100];
    Start();
    for (const u32 id : {100u, 101u}) Put(id, 2000, FILE_SET_START);
    m_peer.Run([&] { m_peer.Files().Corrupt(101, PEER_FILE_MISSING); });
    Start();
    EXPECT_EQ(Read(100), m_published[100]);
    m_peer.Run([&] { m_peer.Files().Put(100, previous, FILE_SET_START); });
    Start();
    EXPECT_EQ(Read(100), previous);
}

// In the archive installed with the program, equal files share their streams.
TEST_F(FileClientTest, NewSideStreamLeavesDuplicatesUnchanged) {
    constexpr u32 SIDE_STREAM = 3;
    Put(100, 500);
    m_published[101] = m_published[100];
    m_peer.Run([&] { m_peer.Files().Put(101, m_published[101], FILE_SET_ON_DEMAND); });
    Write(100, m_published[100]);
    Write(100, {7}, SIDE_STREAM);
    ASSERT_TRUE(ExeArchiveLink(FileGetObject(nullptr), 101, 100));
    Put(FileSideStreamId(100, SIDE_STREAM), 700, FILE_SET_START);
    FileClient client(m_param);
    ASSERT_TRUE(TestUntil([&] { return client.HasIndex() && client.HasSet(FILE_SET_START); }));
    EXPECT_EQ(Read(100, SIDE_STREAM), m_published[FileSideStreamId(100, SIDE_STREAM)]);
    EXPECT_EQ(Read(101, SIDE_STREAM), std::vector<u8>{7});
    for (const u32 id : {100u, 101u}) EXPECT_EQ(Read(id), m_published[id]);
}

// A server that sends a second index is disconnected, because the open requests belong to the first.
TEST_F(FileClientTest, DisconnectsOnSecondIndex) {
    constexpr u32 FIRST = 100, FIRST_KEPT = 120, END = 140;
    std::vector<u32> requested;
    for (u32 id = FIRST; id < END; ++id) {
        Put(id, 2000);
        requested.push_back(id);
    }
    FileClient client(m_param);
    ASSERT_TRUE(TestUntil([&] { return client.HasIndex(); }));
    m_peer.Run([&] {
        for (u32 id = FIRST_KEPT; id < END; ++id) m_peer.Files().Remove(id);
        m_peer.Files().Corrupt(FIRST, PEER_FILE_EXTRA_INDEX);
    });
    client.Request(END - FIRST, requested.data(), FILE_PRIORITY_URGENT);
    for (const u32 id : requested) {
        ASSERT_TRUE(IsFinished(client, id)) << id;
        EXPECT_EQ(client.GetStatus(id) == FileStatus::PRESENT, id < FIRST_KEPT) << id;
    }
}

TEST_F(FileClientTest, RejectsForgedIndex) {
    constexpr u32 FIRST = 100, END = 500, HALF = 4000, ALL = 1 << 20, TRY_MS = 5000, TRIES = 12;
    ExeTimeSetSource(&CLOCK);
    for (u32 id = FIRST; id < END; ++id) Put(id, 10);
    Put(FIRST, 10, FILE_SET_START);
    Write(FIRST, {5});
    m_peer.Run([&] { m_peer.Files().CorruptIndex(true); });
    SlowLine line(m_peer.GetPort());
    line.Allow(ALL);
    m_param.addr = line.Address();
    m_param.startFileId = FIRST;
    FileClient client(m_param);
    ASSERT_TRUE(TestUntil([&] { return client.GetReadiness() == FileReadiness::READY_OFFLINE; }));
    EXPECT_FALSE(client.HasIndex());
    EXPECT_EQ(Read(FIRST), std::vector<u8>{5});

    // The client would retry after a minute, but urgent requests make it retry sooner. It gives up although bytes
    // arrive at each attempt.
    const u32 requested = END, since = ExeTimeGetMs();
    const auto until = [&](const std::function<bool()> & condition) {
        return TestUntil([&] {
            client.Request(1, &requested, FILE_PRIORITY_URGENT);
            return condition();
        });
    };
    Put(requested, 10);
    for (u32 i = 0; i < TRIES && !client.IsStalled(since); ++i) {
        const u64 oldBytes = client.GetProgress().bytesReceived;
        line.Block();
        line.Allow(HALF);
        s_skippedMs += TRY_MS;
        ASSERT_TRUE(until([&] { return client.GetProgress().bytesReceived - oldBytes >= HALF; }));
        line.Allow(ALL);
        ASSERT_TRUE(until([&] {
            bool isOver = false;
            m_peer.Run([&] { isOver = m_peer.Listener().Clients().empty(); });
            return isOver;
        }));
    }
    EXPECT_TRUE(client.IsStalled(since));
    m_peer.Run([&] { m_peer.Files().CorruptIndex(false); });
    line.Allow(ALL);
    EXPECT_TRUE(until([&] { return client.GetStatus(requested) == FileStatus::PRESENT; }));
}

// An attacker replays an old index that contains few files.
TEST_F(FileClientTest, RejectsOlderIndex) {
    const auto connect = [&](u64 number) {
        m_peer.Run([&] { m_peer.Files().indexNumber = number; });
        FileClient client(m_param);
        EXPECT_TRUE(TestUntil([&] {
            return client.HasIndex() ? client.HasSet(FILE_SET_START)
                                     : number < 7 && client.GetReadiness() == FileReadiness::READY_OFFLINE;
        }));
        const bool isTaken = client.HasIndex();
        EXPECT_EQ(TestUntil([&] { return !isTaken || FileExists(nullptr, FILE_ID_OF_INDEX); }), true);
        return isTaken;
    };
    for (const u32 id : {100u, 101u}) Put(id, 2000, FILE_SET_START);
    EXPECT_TRUE(connect(7));
    m_peer.Run([&] { m_peer.Files().Remove(101); });
    EXPECT_FALSE(connect(6));
    EXPECT_EQ(Read(101), m_published[101]);
    EXPECT_TRUE(connect(7)) << "the publisher may send the same index again";
    EXPECT_FALSE(FileExists(nullptr, 101));

    const Peer others({});  // another publisher, with index numbers of its own
    NetConfigSetPath(u"");
    TestWriteFile(m_folder.File("Others.ini"), others.GetConfig().data(), others.GetConfig().size());
    NetConfigSetPath(ToProgramPath(m_folder.File("Others.ini")).c_str());
    ASSERT_TRUE(NetConfigGetReleaseKey(&m_param.releaseKey));
    m_param.addr = others.GetAddress();
    FileClient client(m_param);
    EXPECT_TRUE(TestUntil([&] { return client.HasIndex(); }));
}

// The server temporarily lacks the file, or sends another version. A request some seconds later succeeds.
TEST_F(FileClientTest, RetriesUnavailableFilesOnRequest) {
    static std::atomic<u32> s_errors;  // also printed to the terminal
    const LogHandler countErrors = [](u32 severity, const char16_t *) { s_errors += severity == LOG_ERROR; };
    LogAddHandler(countErrors);
    ExeTimeSetSource(&CLOCK);
    for (const PeerFileFault fault : {PEER_FILE_MISSING, PEER_FILE_WRONG_BYTES}) {
        const u32 requested = 100 + fault;
        Put(requested, 5000);
        m_peer.Run([&] { m_peer.Files().Corrupt(requested, fault, 2); });
        FileClient client(m_param);
        const auto isThere = [&] {
            client.Request(1, &requested, FILE_PRIORITY_URGENT);
            return IsFinished(client, requested) && client.GetStatus(requested) == FileStatus::PRESENT;
        };
        EXPECT_FALSE(isThere());
        s_skippedMs += 3000;
        EXPECT_TRUE(isThere() || (s_skippedMs += 3000, isThere()));
        EXPECT_EQ(Read(requested), m_published[requested]);
        EXPECT_EQ(s_errors.exchange(0) != 0, fault == PEER_FILE_MISSING) << "other versions are no error";
    }
    LogRemoveHandler(countErrors);
}

TEST_F(FileClientTest, DownloadsDuplicatesOnce) {
    const std::vector<u8> content = RandomBytes(300000);
    std::vector<u32> requested;
    for (u32 id = 100; id < 110; ++id) {
        requested.push_back(id);
        m_peer.Run([&] { m_peer.Files().Put(id, content, FILE_SET_ON_DEMAND); });
    }
    FileClient client(m_param);
    client.Request(5, requested.data(), FILE_PRIORITY_URGENT);
    for (u32 id = 100; id < 105; ++id) ASSERT_TRUE(IsFinished(client, id));
    client.Request(10, requested.data(), FILE_PRIORITY_DEFAULT);
    for (const u32 id : requested) {
        ASSERT_TRUE(IsFinished(client, id));
        EXPECT_EQ(Read(id), content) << id;
    }
    EXPECT_EQ(TakeSentFileCount(), 1u);
}

// Each commit writes all tables of the archive, and waits for the disk.
TEST_F(FileClientTest, CombinesSlowDownloadsIntoFewCommits) {
    constexpr u32 FIRST = 100, FILES = 20, BYTES = 5000, PAUSE_MS = 300;
    static std::atomic<u32> s_flushes;
    static const ExeOps s_original = ExeOpsGet();
    static ExeOps s_counting = s_original;
    s_counting.fileFlush = [](IoFile * file, u64 size, u32 flags, void * user) {
        ++s_flushes;
        return s_original.fileFlush(file, size, flags, user);
    };
    for (u32 id = FIRST; id < FIRST + FILES; ++id) Put(id, BYTES, FILE_SET_BASE);
    SlowLine line(m_peer.GetPort());
    m_param.addr = line.Address();
    ExeTimeSetSource(&CLOCK);
    {
        FileClient client(m_param);
        line.Allow(BYTES);
        ASSERT_TRUE(TestUntil([&] { return client.HasIndex() && FileExists(nullptr, FILE_ID_OF_INDEX); }));
        ExeArchiveCommit(FileGetObject(nullptr));
        client.SetBackgroundFast(false);  // one file at a time, as during the game
        ExeOpsSet(&s_counting);
        for (u32 left = FILES; left; --left) {
            client.RequestSet(FILE_SET_BASE, FILE_PRIORITY_BACKGROUND);  // makes the client read the clock
            line.Allow(BYTES);
            ASSERT_TRUE(TestUntil([&] {
                line.Allow(100);
                return client.GetProgress().filesLeft < left;
            }));
            s_skippedMs += PAUSE_MS;
        }
        ExeOpsSet(nullptr);
        EXPECT_LT(s_flushes, FILES);
    }
    ExeArchiveCommit(FileGetObject(nullptr));
    // Nothing has changed on the servers, so neither downloads nor disk writes are needed.
    FileClient client(m_param);
    line.Allow(BYTES);
    s_flushes = 0;
    ExeOpsSet(&s_counting);
    ASSERT_TRUE(TestUntil([&] { return client.HasIndex() && client.HasSet(FILE_SET_BASE); }));
    EXPECT_LT(client.GetProgress().bytesReceived, FILES * sizeof(FileIndexEntry));
    client.Stop();
    ExeOpsSet(nullptr);
    EXPECT_EQ(s_flushes, 0u);
}

// A limit on the file size simulates a full disk.
TEST_F(FileClientTest, ContinuesWhenDiskHasSpaceAgain) {
    constexpr u32 BYTES = 2000000, FREE_BYTES = 3000000;
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    signal(SIGXFSZ, SIG_IGN);
    const rlimit less = {FREE_BYTES, limit.rlim_max};
    std::vector<u32> requested;
    for (u32 id = 100; id < 104; ++id) {
        Put(id, BYTES);
        requested.push_back(id);
    }
    ExeTimeSetSource(&CLOCK);
    FileClient client(m_param);
    setrlimit(RLIMIT_FSIZE, &less);
    client.Request(static_cast<u32>(requested.size()), requested.data(), FILE_PRIORITY_URGENT);
    EXPECT_TRUE(TestUntil([&] { return FileIsWriteBlocked(nullptr); }));
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_TRUE(
        // The last writes are rolled back, too, so the files are requested until they are present.
        TestUntil([&] {
            s_skippedMs += 10;
            client.Request(static_cast<u32>(requested.size()), requested.data(), FILE_PRIORITY_URGENT);
            return client.HasIndex() &&
                   std::ranges::all_of(requested, [&](u32 id) { return Read(id) == m_published[id]; });
        }));
}

// The updated program needs files that were published with it. Old ones are used only if no server responds.
TEST_F(FileClientTest, UpdatedProgramWaitsForNewIndex) {
    Put(100, 2000, FILE_SET_START);
    m_peer.Run([&] { m_peer.Files().SetProgram(ProductGetBuild() - 1, RandomBytes(10)); });
    {
        FileClient client(m_param);
        ASSERT_TRUE(TestUntil([&] {
            return client.HasIndex() && client.HasSet(FILE_SET_START) &&
                   FileExists(nullptr, FILE_ID_OF_INDEX);
        }));
    }
    const SlowLine line(m_peer.GetPort());
    m_param.addr = line.Address();
    ExeTimeSetSource(&CLOCK);
    FileClient client(m_param);
    s_skippedMs += 5000;
    EXPECT_EQ(client.GetReadiness(), FileReadiness::PENDING);
    s_skippedMs += 40000;
    EXPECT_TRUE(TestUntil([&] { return client.GetReadiness() == FileReadiness::READY_OFFLINE; }));
}

TEST_F(FileClientTest, AcceptsOnlyNewerIntactPrograms) {
    const std::vector<u8> image = RandomBytes(200000);
    const struct {
        u32 build;
        bool isSpoiled, isExpected;
    } cases[] = {
        {ProductGetBuild() + 1, false, true},
        {ProductGetBuild() + 1, true, false},
        {ProductGetBuild(), false, false},
        {ProductGetBuild() - 1, false, false},
    };
    for (const auto & offer : cases) {
        SCOPED_TRACE(offer.build);
        m_peer.Run([&] {
            m_peer.Files().SetProgram(offer.build, image);
            if (offer.isSpoiled) m_peer.Files().Corrupt(FILE_ID_OF_PROGRAM, PEER_FILE_WRONG_BYTES);
        });
        FileClient client(m_param);
        ASSERT_TRUE(TestUntil([&] {
            bool isPending;
            const bool hasIndex = client.HasIndex();  // queried first, because both change together
            client.GetProgram(&isPending);
            return hasIndex && !isPending;
        }));
        bool isPending;
        const auto program = client.GetProgram(&isPending);
        EXPECT_EQ(program != nullptr, offer.isExpected);
        if (!program) continue;
        EXPECT_EQ(*program, image);
        client.RefreshIndex();
        ASSERT_TRUE(TestUntil([&] { return client.HasIndex(); }));
        EXPECT_EQ(client.GetProgram(&isPending), program) << "it comes once";
    }
}
