// The built client and a file server: updates of the program, and downloads that are interrupted at any time.
#include "base/archive/file.h"
#include "base/rtl/owner.h"
#include "base/rtl/product.h"
#include "net/filecli/fileclient.h"
#include "net/services/netconfig.h"
#include "qv/download/dn.h"
#include "qv/net/cli/gc.h"
#include "sandbox/peer/server/peer.h"
#include "testlib/path.h"
#include "testlib/process.h"
#include "testlib/slowline.h"
#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <optional>
#include <string_view>

static std::vector<u8> ReadFile(const std::string & path) {
    std::ifstream in(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

static std::vector<pid_t> FindProcesses(const std::string & program) {
    std::vector<pid_t> processes;
    for (const auto & entry : std::filesystem::directory_iterator("/proc")) {
        std::error_code error;
        const pid_t process = std::atoi(entry.path().filename().c_str());
        if (process && std::filesystem::read_symlink(entry.path() / "exe", error) == program)
            processes.push_back(process);
    }
    return processes;
}

static std::vector<std::string> MakeEnvironment(const TestFolder & folder) {
    std::vector<std::string> environment = {"SDL_VIDEODRIVER=offscreen", "SDL_AUDIODRIVER=dummy",
                                            "XDG_RUNTIME_DIR=" + folder.File("run")};
    for (const char * name :
         {"HOME=", "XDG_CONFIG_HOME=", "XDG_DATA_HOME=", "XDG_CONFIG_DIRS=", "XDG_DATA_DIRS="})
        environment.push_back(name + folder.Path());
    return environment;
}

static std::string MakeCommand(const TestFolder & folder, const Peer & peer) {
    return "exec '" + folder.File("Qv.exe") + "' -authsrv 127.0.0.1:" + std::to_string(peer.GetPort());
}

enum class Update {
    VALID,
    DAMAGED,
    MISSING_LIBRARY,  // needs a missing library
    LATE,             // published while the game is running
};
static void TestUpdate(Update update) {
    const TestFolder folder;
    const std::string program = folder.File("Qv.exe"), buildFolder = "build/check/";
    std::filesystem::copy_file(buildFolder + "Qv.exe", program);
    std::filesystem::copy_file(buildFolder + "start.dat", folder.File("Qv.dat"));
    const std::vector<u8> oldProgram = ReadFile(program);
    std::vector<u8> newProgram = oldProgram;
    newProgram.insert(newProgram.end(), 4096, 7);  // appended data: another file that runs in the same way
    if (update == Update::MISSING_LIBRARY) {
        constexpr std::string_view LIBRARY = "libSDL2-2.0.so.0";
        const auto name = std::search(newProgram.begin(), newProgram.end(), LIBRARY.begin(), LIBRARY.end());
        ASSERT_NE(name, newProgram.end());
        name[6] = '9';
    }

    Peer peer({.keyFolder = "build/check"});
    peer.WriteConfig(folder.File("Qv.ini"));
    const auto publish = [&] { peer.Files().SetProgram(ProductGetBuild() + 1, newProgram); };
    peer.Run([&] {
        if (update != Update::LATE) publish();
        if (update == Update::DAMAGED) peer.Files().Corrupt(FILE_ID_OF_PROGRAM, PEER_FILE_WRONG_BYTES);
    });
    TestProcess client(MakeCommand(folder, peer), MakeEnvironment(folder));
    const auto isLoggingIn = [&] {  // the old or the new program
        bool hasClient = false;
        peer.Run([&] {
            for (const PeerClient & peerClient : peer.Listener().Clients())
                hasClient |= peerClient.session && peerClient.wire.Protocol() == MSG_PROTOCOL_LOGIN;
        });
        return hasClient;
    };
    EXPECT_TRUE(TestUntil(isLoggingIn)) << client.Output();
    EXPECT_EQ(ReadFile(program) == newProgram, update == Update::VALID);
    EXPECT_EQ(ReadFile(program) == oldProgram, update != Update::VALID);
    if (update == Update::LATE) {
        constexpr u32 FIRST_ID = 5000000, FILE_COUNT = 400;  // downloaded before the program
        peer.Run([&] {
            publish();
            for (u32 i = 0; i < FILE_COUNT; ++i)  // all different
                peer.Files().Put(FIRST_ID + i, {static_cast<u8>(i), static_cast<u8>(i >> 8)}, FILE_SET_START);
            peer.Files().sentFileCount = 0;
            for (PeerClient & peerClient : peer.Listener().Clients())
                if (peerClient.wire.Protocol() == MSG_PROTOCOL_LOGIN) peerClient.Send(NewsMsg{});
        });
        EXPECT_TRUE(TestUntil([&] {
            bool isReceived = false;
            peer.Run([&] {
                isReceived = peer.Files().sentFileCount > FILE_COUNT && peer.Files().isLastFileReceived;
            });
            return isReceived;
        })) << client.Output();
    }
    for (const pid_t process : FindProcesses(program)) kill(process, SIGTERM);
    EXPECT_TRUE(TestUntil([&] { return FindProcesses(program).empty(); }));
    EXPECT_EQ(ReadFile(program), update == Update::VALID || update == Update::LATE ? newProgram : oldProgram);
}

TEST(ProgramUpdate, ReplacesOldProgram) { TestUpdate(Update::VALID); }
TEST(ProgramUpdate, IsIgnoredWhenDamaged) { TestUpdate(Update::DAMAGED); }
TEST(ProgramUpdate, IsIgnoredWhenItCannotRun) { TestUpdate(Update::MISSING_LIBRARY); }
TEST(ProgramUpdate, RunsAtNextStartWhenLate) { TestUpdate(Update::LATE); }

class SlowDownloadTest : public testing::Test {  // the connection sends nothing at first
protected:
    static constexpr u32 CHANGED_ID = 5000000, MISSING_ID = 5000001;
    static constexpr u32 REQUESTED_IDS[] = {CHANGED_ID, MISSING_ID};

    void TearDown() override {
        DnShutdown();
        FileSetDefaultArchive(nullptr);
        HandleClose(m_archive);
        NetConfigSetPath(u"");
    }
    void Start() {
        constexpr u32 START_FILE_ID = 96337;
        m_peer.WriteConfig(m_folder.File("Qv.ini"));
        NetConfigSetPath(ToProgramPath(m_folder.File("Qv.ini")).c_str());
        FileSetDefaultArchive(m_archive);
        for (const u32 id : {CHANGED_ID, START_FILE_ID}) {
            const HandleOwner<HFile> file(FileOpenId(id, FILE_OPEN_WRITE));
            EXPECT_TRUE(FileWrite(file, "previous", 6));
        }
        const std::string address = "127.0.0.1:" + std::to_string(ntohs(m_slowConnection.Address().port));
        EXPECT_TRUE(GcSetAuthServer(std::u16string(address.begin(), address.end()).c_str()));
        constexpr bool NO_INSTALLATION = false, NOT_IMAGE = false, NOT_REPAIR = false, RELATIVE_NAMES = false;
        ASSERT_TRUE(DnStart(NO_INSTALLATION, NOT_IMAGE, NOT_REPAIR, RELATIVE_NAMES));
    }
    void RequestFiles() {
        DnRequestManifest(
            ArrayLength(REQUESTED_IDS), REQUESTED_IDS,
            [](void * user, bool isComplete) { *static_cast<std::optional<bool> *>(user) = isComplete; },
            &m_isComplete);
    }

    const TestFolder m_folder;
    Peer m_peer{PeerOptions{.keyFolder = "build/check"}};
    SlowLine m_slowConnection{m_peer.GetPort()};
    const HArchive m_archive =
        FileOpenArchive(ToProgramPath(m_folder.File("Qv.dat")).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);
    std::optional<bool> m_isComplete;
};

// Requests get the newest version, even if they were sent before the index was known.
TEST_F(SlowDownloadTest, DeliversNewestVersionOfEarlyRequest) {
    const std::vector<u8> newData(3000, 7);
    m_peer.Run([&] {
        for (const u32 id : REQUESTED_IDS) m_peer.Files().Put(id, newData, FILE_SET_ON_DEMAND);
    });
    Start();
    RequestFiles();
    m_slowConnection.Allow(1 << 20);
    EXPECT_TRUE(TestUntil([&] { return DnUpdate(), m_isComplete.has_value(); }));
    EXPECT_TRUE(m_isComplete.value_or(false));
    const HandleOwner<HFile> file(FileOpenId(CHANGED_ID, FILE_OPEN_READ));
    u32 bytes = 0;
    if (file) FileUnlock(file, FileLock(file, &bytes));
    EXPECT_EQ(bytes, newData.size());
}

// New maps are published while the player is in the game, and the servers send the player there.
TEST_F(SlowDownloadTest, DeliversFilesNewerThanIndex) {
    const auto publish = [&](u32 id) {
        m_peer.Run([&] { m_peer.Files().Put(id, {7}, FILE_SET_ON_DEMAND); });
    };
    publish(CHANGED_ID);
    m_slowConnection.Allow(1 << 20);
    Start();
    for (const bool isPublished : {false, true}) {
        if (isPublished) publish(MISSING_ID);
        m_isComplete.reset();
        RequestFiles();
        EXPECT_TRUE(TestUntil([&] { return DnUpdate(), m_isComplete.has_value(); }));
        EXPECT_EQ(m_isComplete, isPublished);
    }
}

// The progress excludes background downloads, which may take an hour.
TEST_F(SlowDownloadTest, ReportsProgressWhileTravelling) {
    constexpr u32 BASE_FILE_ID = 5000002, BASE_FILE_BYTES = 4 << 20;
    std::vector<u8> randomData(BASE_FILE_BYTES);
    TestRandom random;
    for (u8 & byte : randomData) byte = static_cast<u8>(random.Next());
    m_peer.Run([&] {
        for (const u32 id : REQUESTED_IDS) m_peer.Files().Put(id, {7}, FILE_SET_ON_DEMAND);
        m_peer.Files().Put(BASE_FILE_ID, randomData, FILE_SET_BASE);
    });
    Start();
    const auto getProgress = [] {
        DnProgress progress;
        return DnGetProgress(&progress), progress;
    };
    DnRequestBaseFiles();
    DnTrackBegin();
    m_slowConnection.Allow(BASE_FILE_BYTES / 2);
    EXPECT_TRUE(TestUntil([] { return DnIsBusy(); }));
    EXPECT_EQ(getProgress().state, DN_STATE_IDLE);
    EXPECT_EQ(getProgress().percent, 0u);
    EXPECT_EQ(getProgress().filesLeft, -1);
    RequestFiles();
    m_slowConnection.Allow(BASE_FILE_BYTES);
    EXPECT_TRUE(TestUntil([&] { return DnUpdate(), m_isComplete.has_value(); }));
    EXPECT_EQ(getProgress().state, DN_STATE_DONE) << "also for a downloaded map";
    EXPECT_EQ(getProgress().filesLeft, 0);
}

TEST(Download, CompletesAfterRepeatedKills) {
    constexpr u32 FILE_COUNT = 400, FIRST_ID = 5000000, KILL_COUNT = 5;
    const TestFolder folder;
    TestRandom random;
    std::filesystem::copy_file("build/check/Qv.exe", folder.File("Qv.exe"));
    std::filesystem::copy_file("build/check/start.dat", folder.File("Qv.dat"));
    Peer peer({.keyFolder = "build/check"});
    peer.WriteConfig(folder.File("Qv.ini"));
    std::vector<std::vector<u8>> files(FILE_COUNT);
    for (u32 i = 0; i < KILL_COUNT; ++i) {
        for (auto & file : files) file.assign(random.Below(100000), static_cast<u8>(random.Next()));
        peer.Run([&] {
            for (u32 file = 0; file < FILE_COUNT; ++file) {
                peer.Files().Remove(FIRST_ID + file);
                peer.Files().Put(FIRST_ID + file, files[file], FILE_SET_START);
            }
            peer.Files().sentFileCount = 0;
        });
        TestProcess client(MakeCommand(folder, peer), MakeEnvironment(folder));
        const u32 minSentCount = random.Below(FILE_COUNT);
        EXPECT_TRUE(TestUntil([&] {
            u32 sentCount = 0;
            peer.Run([&] { sentCount = peer.Files().sentFileCount; });
            return sentCount > minSentCount;
        })) << client.Output();
        client.Kill();
    }

    NetConfigSetPath(ToProgramPath(folder.File("Qv.ini")).c_str());
    const HandleOwner<HArchive> archive(
        FileOpenArchive(ToProgramPath(folder.File("Qv.dat")).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE));
    ASSERT_TRUE(archive);
    FileSetDefaultArchive(archive);
    FileClientParam param = {.addr = peer.GetAddress()};
    ASSERT_TRUE(NetConfigGetReleaseKey(&param.releaseKey));
    {
        FileClient client(param);
        EXPECT_TRUE(TestUntil([&] { return client.HasIndex() && client.HasSet(FILE_SET_START); }));
    }
    for (u32 i = 0; i < FILE_COUNT; ++i) {
        const HandleOwner<HFile> file(FileOpenId(FIRST_ID + i, FILE_OPEN_READ));
        ASSERT_TRUE(file) << i;
        u32 bytes;
        const auto * data = static_cast<const u8 *>(FileLock(file, &bytes));
        EXPECT_TRUE(std::equal(data, data + bytes, files[i].begin(), files[i].end())) << i;
        FileUnlock(file, data);
    }
    FileSetDefaultArchive(nullptr);
    NetConfigSetPath(u"");
}
