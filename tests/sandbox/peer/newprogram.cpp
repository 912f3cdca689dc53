// The client that was built here replaces itself by what the maker has published, and by nothing else.
#include "base/rtl/product.h"
#include "sandbox/peer/server/peer.h"
#include "testlib/process.h"
#include <csignal>
#include <filesystem>
#include <fstream>

static std::vector<u8> Bytes(const std::string & path) {
    std::ifstream in(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

static std::vector<pid_t> FindAll(const std::string & program) {
    std::vector<pid_t> found;
    for (const auto & entry : std::filesystem::directory_iterator("/proc")) {
        std::error_code error;
        const pid_t     process = std::atoi(entry.path().filename().c_str());
        if (process && std::filesystem::read_symlink(entry.path() / "exe", error) == program)
            found.push_back(process);
    }
    return found;
}

static void TryProgram(bool isDamaged) {
    const TestFolder  folder;
    const std::string program = folder.File("Qv.exe"), built = "build/check/";
    std::filesystem::copy_file(built + "Qv.exe", program);
    std::filesystem::copy_file(built + "start.dat", folder.File("Qv.dat"));
    const std::vector<u8> former = Bytes(program);
    std::vector<u8>       newer = former;
    newer.insert(newer.end(), 4096, 7);  // behind its end: another file that runs alike

    Peer peer({.keys = "build/check"});
    peer.WriteConfig(folder.File("Qv.ini"));
    peer.Run([&] {
        peer.Files().SetProgram(ProductGetBuild() + 1, newer);
        if (isDamaged) peer.Files().Spoil(FILE_ID_OF_PROGRAM, PEER_FILE_WRONG_BYTES);
    });
    std::vector<std::string> home = {"SDL_VIDEODRIVER=offscreen", "SDL_AUDIODRIVER=dummy",
                                     "XDG_RUNTIME_DIR=" + folder.File("run")};
    for (const char * name :
         {"HOME=", "XDG_CONFIG_HOME=", "XDG_DATA_HOME=", "XDG_CONFIG_DIRS=", "XDG_DATA_DIRS="})
        home.push_back(name + folder.Path());
    TestProcess client("exec '" + program + "' -authsrv 127.0.0.1:" + std::to_string(peer.GetPort()), home);
    const auto  isLoggingIn = [&] {  // whoever it is by now has come to the login server
        bool isThere = false;
        peer.Run([&] {
            for (const PeerClient & each : peer.Listener().Clients())
                isThere |= each.wire.Protocol() == MSG_PROTOCOL_LOGIN;
        });
        return isThere;
    };
    EXPECT_TRUE(TestUntil(isLoggingIn)) << client.Output();
    EXPECT_EQ(Bytes(program) == newer, !isDamaged);
    EXPECT_EQ(Bytes(program) == former, isDamaged);
    for (const pid_t process : FindAll(program)) kill(process, SIGTERM);
    EXPECT_TRUE(TestUntil([&] { return FindAll(program).empty(); }));
}

TEST(NewProgram, StartsInThePlaceOfTheFormerOne) { TryProgram(false); }
TEST(NewProgram, IsLeftAloneWhenItIsDamaged) { TryProgram(true); }
