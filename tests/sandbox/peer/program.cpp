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

// Runs the built client as a separate process, or its download functions inside the test, against
// a Peer that serves files. TryProgram offers a changed program and compares the program file on
// disk at login and after exit. SlowDownloadTest puts a SlowLine between the download functions
// and the peer, so a test decides when bytes may flow: it calls Start, requests files, allows
// traffic and calls DnUpdate until the result arrives. The last test kills a downloading client
// several times and then completes the same archive with a FileClient. Published files are changed
// inside Peer::Run.
static std::vector<u8> Bytes(const std::string & path) {
    std::ifstream in(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

// Searches by the path of the executable, so a client is found whether or not the test started
// that process itself.
static std::vector<pid_t> FindAll(const std::string & program) {
    std::vector<pid_t> found;
    for (const auto & entry : std::filesystem::directory_iterator("/proc")) {
        std::error_code error;
        const pid_t process = std::atoi(entry.path().filename().c_str());
        // Names in /proc that are not numbers, such as "self", become 0 and are skipped. With the
        // error code, a process that has just ended yields an empty path, which does not match,
        // instead of an exception.
        if (process && std::filesystem::read_symlink(entry.path() / "exe", error) == program)
            found.push_back(process);
    }
    return found;
}

// Settings and data go to the test folder instead of the user's home, and the SDL drivers need
// neither screen nor sound device.
static std::vector<std::string> Home(const TestFolder & folder) {
    std::vector<std::string> home = {"SDL_VIDEODRIVER=offscreen", "SDL_AUDIODRIVER=dummy",
                                     "XDG_RUNTIME_DIR=" + folder.File("run")};
    for (const char * name :
         {"HOME=", "XDG_CONFIG_HOME=", "XDG_DATA_HOME=", "XDG_CONFIG_DIRS=", "XDG_DATA_DIRS="})
        home.push_back(name + folder.Path());
    return home;
}

// With exec the client takes the place of the shell, so a signal to the started process reaches
// the client itself. The quotes allow spaces in the folder's path.
static std::string Command(const TestFolder & folder, const Peer & peer) {
    return "exec '" + folder.File("Qv.exe") + "' -authsrv 127.0.0.1:" + std::to_string(peer.GetPort());
}

// SOUND and LATE must end with the newer program on disk, DAMAGED and FOREIGN with the previous
// one.
enum class Offer {
    SOUND,
    DAMAGED,
    FOREIGN,  // needs a missing library
    LATE,     // published while the game is running
};
static void TryProgram(Offer offer) {
    const TestFolder folder;
    const std::string program = folder.File("Qv.exe"), built = "build/check/";
    std::filesystem::copy_file(built + "Qv.exe", program);
    std::filesystem::copy_file(built + "start.dat", folder.File("Qv.dat"));
    const std::vector<u8> previous = Bytes(program);
    std::vector<u8> newer = previous;
    newer.insert(newer.end(), 4096, 7);  // appended data: another file that runs in the same way
    if (offer == Offer::FOREIGN) {
        constexpr std::string_view LIBRARY = "libSDL2-2.0.so.0";
        const auto name = std::search(newer.begin(), newer.end(), LIBRARY.begin(), LIBRARY.end());
        ASSERT_NE(name, newer.end());
        // Turns "libSDL2" into "libSDL9", a library the loader will not find. The length stays the
        // same, so nothing else in the file moves.
        name[6] = '9';
    }

    Peer peer({.keyFolder = "build/check"});
    peer.WriteConfig(folder.File("Qv.ini"));
    // One above the current build number, so the offer counts as an update.
    const auto publish = [&] { peer.Files().SetProgram(ProductGetBuild() + 1, newer); };
    peer.Run([&] {
        if (offer != Offer::LATE) publish();
        // Comes after publishing, since there must be a program to corrupt.
        if (offer == Offer::DAMAGED) peer.Files().Corrupt(FILE_ID_OF_PROGRAM, PEER_FILE_WRONG_BYTES);
    });
    TestProcess client(Command(folder, peer), Home(folder));
    const auto isLoggingIn = [&] {  // the old or the new program
        bool isThere = false;
        peer.Run([&] {
            for (const PeerClient & peerClient : peer.Listener().Clients())
                isThere |= peerClient.session && peerClient.wire.Protocol() == MSG_PROTOCOL_LOGIN;
        });
        return isThere;
    };
    // Login shows that some program runs in every case, so the files are compared only after it.
    EXPECT_TRUE(TestUntil(isLoggingIn)) << client.Output();
    // A late program is not published yet, so only SOUND has replaced the file by now.
    EXPECT_EQ(Bytes(program) == newer, offer == Offer::SOUND);
    EXPECT_EQ(Bytes(program) == previous, offer != Offer::SOUND);
    if (offer == Offer::LATE) {
        constexpr u32 FIRST = 5000000, FILES = 400;  // downloaded before the program
        peer.Run([&] {
            publish();
            // The two bytes are the low and high half of i: 300 gives 44 and 1.
            for (u32 i = 0; i < FILES; ++i)  // all different
                peer.Files().Put(FIRST + i, {static_cast<u8>(i), static_cast<u8>(i >> 8)}, FILE_SET_START);
            // Files sent before login must not count towards the total below.
            peer.Files().sentFileCount = 0;
            for (PeerClient & peerClient : peer.Listener().Clients())
                if (peerClient.wire.Protocol() == MSG_PROTOCOL_LOGIN) peerClient.Send(NewsMsg{});
        });
        // The 400 files alone cannot exceed FILES, so at least one more must have been sent, and
        // the last one must also have arrived.
        EXPECT_TRUE(TestUntil([&] {
            bool isThere = false;
            peer.Run(
                [&] { isThere = peer.Files().sentFileCount > FILES && peer.Files().isLastFileReceived; });
            return isThere;
        })) << client.Output();
    }
    for (const pid_t process : FindAll(program)) kill(process, SIGTERM);
    // The final comparison waits until no client is left, because a late update is checked after
    // the running program has ended.
    EXPECT_TRUE(TestUntil([&] { return FindAll(program).empty(); }));
    EXPECT_EQ(Bytes(program), offer == Offer::SOUND || offer == Offer::LATE ? newer : previous);
}

TEST(ProgramUpdate, ReplacesOldProgram) { TryProgram(Offer::SOUND); }
TEST(ProgramUpdate, IsIgnoredWhenDamaged) { TryProgram(Offer::DAMAGED); }
TEST(ProgramUpdate, IsIgnoredWhenItCannotRun) { TryProgram(Offer::FOREIGN); }
TEST(ProgramUpdate, RunsAtNextStartWhenLate) { TryProgram(Offer::LATE); }

// CHANGED has an older copy in the local archive, while MISSING has none, so one request covers
// both a replacement and a new file.
class SlowDownloadTest : public testing::Test {  // the connection sends nothing at first
protected:
    static constexpr u32 CHANGED = 5000000, MISSING = 5000001;
    static constexpr u32 WANTED[] = {CHANGED, MISSING};

    // Downloads stop before their archive is detached and closed. The default archive and the
    // config path are global and would otherwise leak into later tests.
    void TearDown() override {
        DnShutdown();
        FileSetDefaultArchive(nullptr);
        HandleClose(m_archive);
        NetConfigSetPath(u"");
    }
    void Start() {
        constexpr u32 FORMS = 96337;  // a file of the start set
        m_peer.WriteConfig(m_folder.File("Qv.ini"));
        NetConfigSetPath(ToProgramPath(m_folder.File("Qv.ini")).c_str());
        FileSetDefaultArchive(m_archive);
        // Six bytes are stored as the outdated content, so the size alone later tells an old file
        // from a new one.
        for (const u32 id : {CHANGED, FORMS}) {
            const HandleOwner<HFile> file(FileOpenId(id, FILE_OPEN_WRITE));
            EXPECT_TRUE(FileWrite(file, "previous", 6));
        }
        // The client gets the address of the slow line, not of the peer. The port is in network
        // byte order, and the plain ASCII text can be widened character by character.
        const std::string address = "127.0.0.1:" + std::to_string(ntohs(m_line.Address().port));
        EXPECT_TRUE(GcSetAuthServer(std::u16string(address.begin(), address.end()).c_str()));
        ASSERT_TRUE(DnStart(false, false, false, false));
    }
    // Only places the request; the caller must keep calling DnUpdate. The callback has no
    // captures, so the result travels through the user pointer: empty means no answer yet, false a
    // failure, true that all files are there.
    void Await() {
        DnRequestManifest(
            ArrayLength(WANTED), WANTED,
            [](void * user, bool isWhole) { *static_cast<std::optional<bool> *>(user) = isWhole; },
            &m_isComplete);
    }

    // Members are built in this order: the line needs the peer's port and the archive needs the
    // folder.
    const TestFolder m_folder;
    Peer m_peer{PeerOptions{.keyFolder = "build/check"}};
    SlowLine m_line{m_peer.GetPort()};
    const HArchive m_archive =
        FileOpenArchive(ToProgramPath(m_folder.File("Qv.dat")).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);
    std::optional<bool> m_isComplete;
};

// Requests get the newest version, even if they were sent before the index was known.
TEST_F(SlowDownloadTest, DeliversNewestVersionOfEarlyRequest) {
    const std::vector<u8> newer(3000, 7);
    m_peer.Run([&] {
        for (const u32 id : WANTED) m_peer.Files().Put(id, newer, FILE_SET_ON_DEMAND);
    });
    Start();
    Await();
    // Nothing may flow until the request is placed, which makes it earlier than the index.
    m_line.Allow(1 << 20);
    EXPECT_TRUE(TestUntil([&] { return DnUpdate(), m_isComplete.has_value(); }));
    EXPECT_TRUE(m_isComplete.value_or(false));
    const HandleOwner<HFile> file(FileOpenId(CHANGED, FILE_OPEN_READ));
    u32 bytes = 0;
    // If the file cannot be opened, bytes stays 0 and the check fails. The old copy would give 6,
    // the new one gives 3000.
    if (file) FileUnlock(file, FileLock(file, &bytes));
    EXPECT_EQ(bytes, newer.size());
}

// New maps are published while the player is in the game, and the servers send the player there.
TEST_F(SlowDownloadTest, DeliversFilesNewerThanIndex) {
    const auto publish = [&](u32 id) {
        m_peer.Run([&] { m_peer.Files().Put(id, {7}, FILE_SET_ON_DEMAND); });
    };
    publish(CHANGED);
    m_line.Allow(1 << 20);
    Start();
    // The first round must fail because MISSING is not published. The second must succeed in the
    // same session, so the earlier failure may not stick.
    for (const bool isPublished : {false, true}) {
        if (isPublished) publish(MISSING);
        // Without this the second wait would end at once with the first round's result.
        m_isComplete.reset();
        Await();
        EXPECT_TRUE(TestUntil([&] { return DnUpdate(), m_isComplete.has_value(); }));
        // An empty optional equals neither true nor false, so a timeout fails in both rounds.
        EXPECT_EQ(m_isComplete, isPublished);
    }
}

// The progress excludes background downloads, which may take an hour.
TEST_F(SlowDownloadTest, ReportsProgressWhileTravelling) {
    constexpr u32 LATER = 5000002, MUCH = 4 << 20;
    std::vector<u8> noise(MUCH);
    TestRandom random;
    // Random bytes do not compress, so the file stays 4 MiB however it is sent.
    for (u8 & byte : noise) byte = static_cast<u8>(random.Next());
    m_peer.Run([&] {
        for (const u32 id : WANTED) m_peer.Files().Put(id, {7}, FILE_SET_ON_DEMAND);
        m_peer.Files().Put(LATER, noise, FILE_SET_BASE);
    });
    Start();
    const auto look = [] {
        DnProgress progress;
        return DnGetProgress(&progress), progress;
    };
    DnRequestBaseFiles();
    DnTrackBegin();
    // Half the size of the background file keeps its download unfinished while the progress is
    // examined.
    m_line.Allow(MUCH / 2);
    EXPECT_TRUE(TestUntil([] { return DnIsBusy(); }));
    // The download is busy, yet nothing has been requested for the journey, so the tracked
    // progress stays idle with -1 files left.
    EXPECT_EQ(look().state, DN_STATE_IDLE);
    EXPECT_EQ(look().percent, 0u);
    EXPECT_EQ(look().filesLeft, -1);
    Await();
    m_line.Allow(MUCH);
    EXPECT_TRUE(TestUntil([&] { return DnUpdate(), m_isComplete.has_value(); }));
    EXPECT_EQ(look().state, DN_STATE_DONE) << "also for a downloaded map";
    EXPECT_EQ(look().filesLeft, 0);
}

// Each round publishes new contents and kills the client at a random point. The archive it leaves
// behind must still open and accept the last round's files.
TEST(Download, CompletesAfterRepeatedKills) {
    constexpr u32 FILES = 400, FIRST = 5000000, KILLS = 5;
    const TestFolder folder;
    TestRandom random;
    std::filesystem::copy_file("build/check/Qv.exe", folder.File("Qv.exe"));
    std::filesystem::copy_file("build/check/start.dat", folder.File("Qv.dat"));
    Peer peer({.keyFolder = "build/check"});
    peer.WriteConfig(folder.File("Qv.ini"));
    std::vector<std::vector<u8>> files(FILES);
    for (u32 i = 0; i < KILLS; ++i) {
        // New contents make files stored in earlier rounds outdated, so only the last round's
        // versions pass the final comparison.
        for (auto & file : files) file.assign(random.Below(100000), static_cast<u8>(random.Next()));
        peer.Run([&] {
            for (u32 file = 0; file < FILES; ++file) {
                peer.Files().Remove(FIRST + file);
                peer.Files().Put(FIRST + file, files[file], FILE_SET_START);
            }
            peer.Files().sentFileCount = 0;
        });
        TestProcess client(Command(folder, peer), Home(folder));
        // At most 399, so waiting for more than this many needs at most 400 sent files, which is
        // how many were replaced.
        const u32 enough = random.Below(FILES);
        EXPECT_TRUE(TestUntil([&] {
            u32 sent = 0;
            peer.Run([&] { sent = peer.Files().sentFileCount; });
            return sent > enough;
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
        // Completes the client's own archive from inside the test. The scope ends the FileClient
        // before the files are read and the default archive is reset.
        FileClient client(param);
        EXPECT_TRUE(TestUntil([&] { return client.HasIndex() && client.HasSet(FILE_SET_START); }));
    }
    for (u32 i = 0; i < FILES; ++i) {
        const HandleOwner<HFile> file(FileOpenId(FIRST + i, FILE_OPEN_READ));
        ASSERT_TRUE(file) << i;
        u32 bytes;
        const auto * data = static_cast<const u8 *>(FileLock(file, &bytes));
        // With both end positions given, a difference in length fails as well as one in content.
        EXPECT_TRUE(std::equal(data, data + bytes, files[i].begin(), files[i].end())) << i;
        FileUnlock(file, data);
    }
    // The archive is closed when its owner leaves the function, so it must stop being the default
    // first.
    FileSetDefaultArchive(nullptr);
    NetConfigSetPath(u"");
}
