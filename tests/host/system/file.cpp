#include "host/system/file.h"
#include "testlib/path.h"
#include "testlib/test.h"
#include <csignal>
#include <string>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

struct HostFiles : testing::Test {
    TestFolder folder;

    std::u16string Path(const char * name) const { return ToProgramPath(folder.File(name)); }
    void Write(const char * name, const std::string & text = "x") const {
        TestWriteFile(folder.File(name), text.data(), text.size());
    }
};

TEST_F(HostFiles, SharingRulesHoldBetweenProcesses) {
    Write("shared");
    const std::u16string path = Path("shared");
    static constexpr u32 ACCESS = HOST_FILE_READ | HOST_FILE_WRITE;
    const auto allows = [](u32 first, u32 second) { return !((second & ACCESS) & ~(first >> 2)); };
    for (u32 first = 1; first < 16; ++first) {
        if (!(first & ACCESS)) continue;
        HostFile * const file = HostFileOpen(path.c_str(), first);
        ASSERT_TRUE(file);
        const pid_t child = fork();
        if (!child) {
            u32 wrong = 0;
            for (u32 second = 1; second < 16; ++second) {
                if (!(second & ACCESS)) continue;
                HostFile * const other = HostFileOpen(path.c_str(), second);
                const bool expected = allows(first, second) && allows(second, first);
                wrong +=
                    (other != nullptr) != expected || (!other && HostError() != HOST_ERROR_SHARING_VIOLATION);
                if (other) HostFileClose(other);
            }
            _exit(static_cast<int>(wrong));
        }
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0) << "opened first with " << first;
        HostFileClose(file);
    }
    // The locks of a killed process are released.
    const pid_t child = fork();
    if (!child) {
        HostFileOpen(path.c_str(), ACCESS);
        raise(SIGKILL);
    }
    waitpid(child, nullptr, 0);
    HostFile * const file = HostFileOpen(path.c_str(), ACCESS);
    ASSERT_TRUE(file);
    // So are those of closed files while another process is starting, which inherits all open files until its exec.
    const pid_t started = fork();
    if (!started) pause();
    HostFileClose(file);
    HostFile * const again = HostFileOpen(path.c_str(), ACCESS);
    EXPECT_TRUE(again);
    if (again) HostFileClose(again);
    kill(started, SIGKILL);
    waitpid(started, nullptr, 0);
}

TEST_F(HostFiles, PathsIgnoreCase) {
    mkdir(folder.File("Data").c_str(), 0755);
    mkdir(folder.File("Data/\u00C4rger").c_str(), 0755);
    Write("Data/\u00C4rger/Qv.Dat", "found");
    HostFileInfo info;
    for (const char * name :
         {"Data/\u00C4rger/Qv.Dat", "data/\u00E4rger/qv.dat", "DATA//\u00C4RGER/QV.DAT"}) {
        ASSERT_TRUE(HostPathGetInfo(Path(name).c_str(), &info)) << name;
        EXPECT_EQ(info.bytes, 5u);
        EXPECT_EQ(std::u16string(info.name), u"Qv.Dat");
    }
    // New files are created in the existing folder, also if the path has different case.
    HostFile * const file = HostFileOpen(Path("DATA/new").c_str(), HOST_FILE_WRITE | HOST_FILE_CREATE);
    ASSERT_TRUE(file);
    HostFileClose(file);
    EXPECT_EQ(access(folder.File("Data/new").c_str(), F_OK), 0);
}

TEST_F(HostFiles, FailuresHaveDocumentedCodes) {
    Write("file");
    Write("locked");
    mkdir(folder.File("folder").c_str(), 0755);
    Write("folder/inside");
    ASSERT_TRUE(HostPathSetReadOnly(Path("locked").c_str(), true));
    const std::u16string file = Path("file");
    const std::u16string dir = Path("folder");
    const std::u16string missing = Path("missing");
    struct {
        const char * what;
        bool result;
        u32 error;
    } const cases[] = {
        {"missing file", HostFileOpen(missing.c_str(), HOST_FILE_READ) != nullptr, HostError()},
        {"missing folder", HostFileOpen(Path("no/file").c_str(), HOST_FILE_READ) != nullptr, HostError()},
        {"other drive", HostFileOpen(u"D:\\file", HOST_FILE_READ) != nullptr, HostError()},
        {"read-only file", HostFileOpen(Path("locked").c_str(), HOST_FILE_WRITE) != nullptr, HostError()},
        {"folder as file", HostFileOpen(dir.c_str(), HOST_FILE_READ) != nullptr, HostError()},
        {"file that must be new",
         HostFileOpen(file.c_str(), HOST_FILE_WRITE | HOST_FILE_CREATE | HOST_FILE_FAIL_IF_EXISTS) != nullptr,
         HostError()},
        {"existing folder", HostFolderCreate(dir.c_str()), HostError()},
        {"folder without parent", HostFolderCreate(Path("no/folder").c_str()), HostError()},
        {"full folder", HostFolderRemove(dir.c_str()), HostError()},
        {"move onto a file", HostPathMove(Path("locked").c_str(), file.c_str(), HOST_KEEP_EXISTING),
         HostError()},
    };
    const u32 expected[] = {2, 3, 3, 5, 5, 80, 183, 3, 145, 183};
    for (u32 i = 0; i < ArrayLength(cases); ++i) {
        EXPECT_FALSE(cases[i].result) << cases[i].what;
        EXPECT_EQ(cases[i].error, expected[i]) << cases[i].what;
    }
}

static bool s_supportsRenameFlags = true;  // of the simulated file system
extern "C" int renameat2(int fromFolder, const char * from, int toFolder, const char * to, unsigned flags) {
    if (s_supportsRenameFlags || !flags)
        return static_cast<int>(syscall(SYS_renameat2, fromFolder, from, toFolder, to, flags));
    errno = EINVAL;
    return -1;
}

TEST_F(HostFiles, MovesFilesOnNetworkFileSystems) {
    Write("a", "a");
    Write("b", "b");
    s_supportsRenameFlags = false;
    EXPECT_FALSE(HostPathMove(Path("a").c_str(), Path("b").c_str(), HOST_KEEP_EXISTING));
    EXPECT_EQ(HostError(), HOST_ERROR_ALREADY_EXISTS);
    EXPECT_TRUE(HostPathMove(Path("a").c_str(), Path("c").c_str(), HOST_KEEP_EXISTING));
    s_supportsRenameFlags = true;
    EXPECT_NE(access(folder.File("a").c_str(), F_OK), 0);
    EXPECT_EQ(access(folder.File("c").c_str(), F_OK), 0);
}

TEST_F(HostFiles, FailedWriteIsReported) {
    const pid_t child = fork();
    if (!child) {
        signal(SIGXFSZ, SIG_IGN);
        const rlimit limit = {1000, 1000};
        setrlimit(RLIMIT_FSIZE, &limit);
        HostFile * const file = HostFileOpen(Path("small").c_str(), HOST_FILE_WRITE | HOST_FILE_CREATE);
        const u8 data[600] = {};
        const bool first = HostFileWrite(file, 0, data, sizeof(data));
        const bool second = HostFileWrite(file, 600, data, sizeof(data));  // 400 bytes fit
        _exit(first && !second && HostError() == HOST_ERROR_FILE_TOO_LARGE ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}
