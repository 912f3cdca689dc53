// Passwords are never written to files, not even in a crash.
#include "sandbox/peer/server/peer.h"
#include "testlib/path.h"
#include "testlib/process.h"
#include "testlib/screen.h"
#include <csignal>
#include <filesystem>
#include <fstream>
#include <iterator>

// Reads raw bytes, zeros included, so that the searches below also work in binary files. A file
// that cannot be opened gives an empty string.
static std::string Read(const std::filesystem::path & path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator(file), {}};
}

TEST(Password, IsInNoFileAfterCrash) {
    namespace fs = std::filesystem;
    const std::string password = "Quillfeather9";
    std::string wide;
    // The password as UTF-16 with the low byte first: "Qu" becomes 51 00 75 00. Appending a zero
    // byte is only right for ASCII characters.
    for (const char c : password) (wide += c) += '\0';
    // The first parent_path removes the program's name, the second the folder that holds it.
    const fs::path built = fs::read_symlink("/proc/self/exe").parent_path().parent_path();
    const TestFolder home;
    TestUseOffscreenDriver();
    for (const char * file : {"Qv.exe", "sandbox.dat"}) fs::copy_file(built / file, home.File(file));
    fs::rename(home.File("sandbox.dat"), home.File("Qv.dat"));
    Peer peer({.keyFolder = "build/check",
               .contentFolder = "build/release/topics/sandbox",
               .contentList = (built / "sandbox.list").string()});
    peer.WriteConfig(home.File("Qv.ini"));
    peer.Run([&] { peer.Accounts().Find("player@sandbox.invalid")->SetPassword(password); });
    std::vector<std::string> variables = {"SDL_AUDIODRIVER=dummy"};
    // Redirects the usual per-user folders into the test folder, the one that is searched at the
    // end.
    for (const char * name : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_RUNTIME_DIR"})
        variables.push_back(name + ("=" + home.Path()));
    // With exec the client replaces the shell, so the signal below reaches the client itself.
    TestProcess client(
        "exec '" + home.File("Qv.exe") + "' -authsrv 127.0.0.1:" + std::to_string(peer.GetPort()) +
            " -email player@sandbox.invalid -password " + password + " -character 'Sorrel Vane'",
        variables);
    // Also stops when the client ends early. The protocol is compared before the cast, because
    // only a login connection holds a LoginSession.
    EXPECT_TRUE(TestUntil([&] {
        bool isLoggedIn = false;
        peer.Run([&] {
            for (const PeerClient & one : peer.Listener().Clients())
                isLoggedIn |= one.session && one.wire.Protocol() == MSG_PROTOCOL_LOGIN &&
                              static_cast<LoginSession *>(one.session.get())->account;
        });
        return isLoggedIn || client.HasEnded();
    })) << client.Output();
    client.Signal(SIGSEGV);
    // Exit code 1 shows that the client handled the signal and ended by itself.
    EXPECT_EQ(client.Wait(), 1) << client.Output();
    EXPECT_TRUE(fs::exists(home.File("Documents/Thalvenar/Crash.dmp")));
    for (const auto & entry : fs::recursive_directory_iterator(home.Path())) {
        if (!entry.is_regular_file() || entry.path().filename() == "Qv.exe") continue;
        const std::string bytes = Read(entry.path());
        // Text may be in memory, and so in the dump, in either encoding.
        EXPECT_EQ(bytes.find(wide), bytes.npos) << entry.path();
        EXPECT_EQ(bytes.find(password), bytes.npos) << entry.path();
    }
}
