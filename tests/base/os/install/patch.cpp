#include "base/os/install/patch.h"
#include "base/os/system/namedlock.h"
#include "base/os/system/path.h"
#include "host/system/file.h"
#include "host/system/relaunch.h"
#include "host/system/thread.h"
#include "testlib/path.h"
#include "testlib/test.h"
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <sys/ptrace.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

std::string ReadText(const std::string & path) {
    const std::vector<u8> bytes = TestReadFile(path);
    return {bytes.begin(), bytes.end()};
}

// Kills the writer at each of its system calls in turn.
TEST(Patch, KilledWriterLeavesCompleteProgram) {
    const TestFolder folder;
    const std::string file = folder.File("program.exe");
    const std::u16string path = ToProgramPath(file);
    const std::vector<u8> previous(100000, 1);
    const std::vector<u8> next(150000, 2);
    u32 oldVersionCount = 0;
    for (u32 calls = 1;; ++calls) {
        TestWriteFile(file, previous.data(), previous.size());
        const pid_t writer = fork();
        if (!writer) {
            ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
            raise(SIGSTOP);
            _exit(!OsPatchWrite(path.c_str(), next.data(), static_cast<u32>(next.size())));
        }
        int status;
        for (u32 i = 0; waitpid(writer, &status, 0) == writer && WIFSTOPPED(status) && i < calls; ++i)
            ptrace(PTRACE_SYSCALL, writer, nullptr, nullptr);
        if (WIFSTOPPED(status)) {
            kill(writer, SIGKILL);
            waitpid(writer, &status, 0);
        }
        const std::vector<u8> left = TestReadFile(file);
        ASSERT_TRUE(left == previous || left == next) << "killed at call " << calls;
        oldVersionCount += left == previous;
        if (WIFEXITED(status)) {
            EXPECT_EQ(WEXITSTATUS(status), 0);
            EXPECT_EQ(left, next);
            break;
        }
    }
    EXPECT_GT(oldVersionCount, 10u);
    struct stat state;
    ASSERT_EQ(stat(file.c_str(), &state), 0);
    EXPECT_TRUE(state.st_mode & S_IXUSR);
}

TEST(Patch, RejectsInvalidExecutable) {
    const std::string text =
        "#!/bin/sh\nrm -rf everything; that is no program of ours; and it is longer than a header\n";
    EXPECT_FALSE(OsPatchAndRelaunch(text.data(), static_cast<u32>(text.size()), nullptr, false));
    const std::vector<u8> self = TestReadFile("/proc/self/exe");
    EXPECT_TRUE(HostIsExecutable(self.data(), self.size()));
    for (const usize bytes : {64, 4096, 100000}) EXPECT_FALSE(HostIsExecutable(self.data(), bytes)) << "cut";
}

TEST(Patch, ReportsFileThatCannotBeWrittenOrStarted) {
    const TestFolder folder;
    setenv("XDG_RUNTIME_DIR", folder.Path().c_str(), 1);
    const std::u16string target = ToProgramPath(folder.File("program.exe"));
    TestWriteFile(folder.File("program.exe"), "no program", 10);
    mkdir(folder.File("program.tmp").c_str(), 0700);
    const std::vector<u8> image = TestReadFile("/proc/self/exe");
    const auto failure = [&](usize bytes) {
        try {
            OsPatchAndRelaunch(image.data(), static_cast<u32>(bytes), target.c_str(), false);
        } catch (const AssertFailure & failed) {
            return failed.expression;
        }
        return std::string();
    };
    const std::string stem(target.begin(), target.end() - 3);
    EXPECT_EQ(failure(0), "Unable to execute patch file '" + stem + "exe'");
    EXPECT_EQ(failure(image.size()), "Unable to write patch file '" + stem + "tmp'");
    EXPECT_NE(access(folder.File("program.new").c_str(), F_OK), 0);
}

// --- complete updates, with this test program as the game ---

void Note(const std::string & line) {
    const std::string file = std::string(std::getenv("TEST_PATCH_FOLDER")) + "/notes";
    FILE * notes = std::fopen(file.c_str(), "ae");
    std::fputs((line + "\n").c_str(), notes);
    std::fclose(notes);
}

TEST(Patch, Program) {  // runs in each process of an update
    if (!std::getenv("TEST_PATCH_FOLDER")) return;
    const std::string folder = std::getenv("TEST_PATCH_FOLDER");
    char self[4096] = {};
    ASSERT_GT(readlink("/proc/self/exe", self, sizeof(self) - 1), 0);
    const std::string name = self + folder.size() + 1;
    const std::string secret = HostProcessArg(1);
    HostProcessHideArg("secret");
    if (ReadText("/proc/self/cmdline").find("secret") != std::string::npos) Note("the secret is visible");

    const char * variable = std::getenv("TEST_PATCH_START");
    const std::string start = variable ? variable : "";
    if (start == "first" && name == "program.tmp")  // the second start runs before it
        EXPECT_TRUE(TestUntil([&] { return TestReadFile(self).empty(); }));
    if (!OsPatchApply()) return Note(name + " starts the program");
    if (start == "second") return;  // the player closes it at once
    const std::vector<u8> image = TestReadFile(self);
    const bool isNext = image.back() == 'N';
    if (start == "late" &&
        !isNext) {  // the process that it waited for has installed the new version meanwhile
        std::vector<u8> next = image;
        next.push_back('N');
        EXPECT_FALSE(OsPatchRelaunchIfReplaced());
        EXPECT_TRUE(OsPatchWrite(ToProgramPath(self).c_str(), next.data(), static_cast<u32>(next.size())));
        EXPECT_TRUE(OsPatchRelaunchIfReplaced());
        return;
    }
    EXPECT_FALSE(OsPatchRelaunchIfReplaced());
    Note(name + (isNext ? " runs the next one with " : " runs the previous one with ") + secret + " " +
         HostProcessArg(HostProcessArgCount() - 1));
    if (isNext) return;
    std::vector<u8> next = image;
    next.push_back('N');
    EXPECT_TRUE(OsPatchAndRelaunch(next.data(), static_cast<u32>(next.size()), nullptr, true));
    usleep(100000);  // the image waits until this process has ended
    Note(name + " ends");
}

// A folder with the previous version of the program, which updates itself when it is started.
class PatchChain {
public:
    PatchChain() : m_previous(TestReadFile("/proc/self/exe")), m_next(m_previous) {
        m_next.push_back('N');
        TestWriteFile(program, m_previous.data(), m_previous.size());
        chmod(program.c_str(), 0755);
    }
    pid_t Start(bool isTraced = false) const {
        const pid_t child = fork();
        if (child) return child;
        setenv("XDG_RUNTIME_DIR", folder.Path().c_str(), 1);
        setenv("TEST_PATCH_FOLDER", folder.Path().c_str(), 1);
        setenv("GTEST_FILTER", "Patch.Program", 1);
        if (isTraced) setenv("ASAN_OPTIONS", "detect_leaks=0", 1);  // the leak checker uses ptrace, too
        if (isTraced) ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
        // The child of another thread may still have the file open for writing.
        do execl(program.c_str(), program.c_str(), "secret", nullptr);
        while (errno == ETXTBSY && !usleep(1000));
        _exit(127);
    }
    bool HasOldVersion() const { return TestReadFile(program) == m_previous; }
    bool HasNext() const { return TestReadFile(program) == m_next; }

    const TestFolder folder;
    const std::string program = folder.File("program.exe");

private:
    std::vector<u8> m_previous;
    std::vector<u8> m_next;
};

TEST(Patch, ReplacesRunningProgram) {
    const PatchChain chain;
    TestWriteFile(chain.folder.File("program.000"), "left over", 9);
    const pid_t first = chain.Start();
    int status;
    waitpid(first, &status, 0);
    EXPECT_EQ(status, 0);

    static constexpr char EXPECTED[] = "program.exe runs the previous one with secret secret\n"
                                       "program.exe ends\n"
                                       "program.tmp starts the program\n"
                                       "program.exe runs the next one with secret -image\n";
    std::string notes;
    EXPECT_TRUE(TestUntil([&] {
        notes = ReadText(chain.folder.File("notes"));
        return notes.size() >= sizeof(EXPECTED) - 1;
    }));
    EXPECT_EQ(notes, EXPECTED);
    EXPECT_TRUE(chain.HasNext());
    EXPECT_EQ(TestReadFile(chain.folder.File("program.tmp")).size(), 0u);
    EXPECT_NE(access(chain.folder.File("program.000").c_str(), F_OK), 0);
}

TEST(Patch, EarlySecondStartLeavesCompleteProgram) {
    const PatchChain chain;
    std::string notes;
    for (const char * start : {"first", "second"}) {
        setenv("TEST_PATCH_START", start, 1);
        int status;
        waitpid(chain.Start(), &status, 0);
        EXPECT_EQ(status, 0);
    }
    EXPECT_TRUE(TestUntil([&] {
        notes = ReadText(chain.folder.File("notes"));
        return notes.find("program.tmp") != std::string::npos;
    })) << notes;
    EXPECT_TRUE(chain.HasOldVersion());
}

TEST(Patch, WaitingStartRunsNewestProgram) {
    const PatchChain chain;
    setenv("TEST_PATCH_START", "late", 1);
    int status;
    waitpid(chain.Start(), &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_TRUE(TestUntil([&] {
        return ReadText(chain.folder.File("notes")).find("program.exe runs the next one") !=
               std::string::npos;
    }));
}

// Returns true for system calls that change a file or start a program.
bool IsChange(const __ptrace_syscall_info & call) {
    if (call.op != PTRACE_SYSCALL_INFO_ENTRY) return false;
    switch (call.entry.nr) {
    case SYS_openat: return call.entry.args[2] & (O_CREAT | O_TRUNC);
    case SYS_pwrite64:
    case SYS_ftruncate:
    case SYS_fdatasync:
    case SYS_renameat2:
    case SYS_unlink:
    case SYS_chmod:
    case SYS_execve: return true;
    default: return false;
    }
}

// Runs an update, and kills the process that is about to make change number `number`. Returns false if there are
// fewer changes.
bool RunAndKill(const PatchChain & chain, u32 number) {
    constexpr long OPTIONS = PTRACE_O_TRACESYSGOOD | PTRACE_O_TRACEFORK | PTRACE_O_TRACEVFORK |
                             PTRACE_O_TRACECLONE | PTRACE_O_EXITKILL;
    constexpr int SYSCALL_STOP = SIGTRAP | 0x80;
    pid_t process = chain.Start(true);
    int status;
    u32 changes = 0;
    waitpid(process, &status, __WALL);
    ptrace(PTRACE_SETOPTIONS, process, nullptr, OPTIONS);
    ptrace(PTRACE_SYSCALL, process, nullptr, nullptr);
    while ((process = waitpid(-1, &status, __WALL | __WNOTHREAD)) > 0) {
        if (!WIFSTOPPED(status)) continue;
        __ptrace_syscall_info call = {};
        int signal = WSTOPSIG(status);
        if (signal == SYSCALL_STOP) ptrace(PTRACE_GET_SYSCALL_INFO, process, sizeof(call), &call);
        if (IsChange(call) && ++changes == number) kill(process, SIGKILL);
        if (signal == SYSCALL_STOP || signal == SIGTRAP || signal == SIGSTOP) signal = 0;
        ptrace(PTRACE_SYSCALL, process, nullptr, signal);
    }
    return changes >= number;
}

TEST(Patch, KilledUpdateLeavesCompleteProgram) {
    constexpr u32 WORKERS = 3;
    std::atomic<u32> next = 1, previous = 0, killed = 0;
    std::vector<std::thread> workers;
    for (u32 i = 0; i < WORKERS; ++i)
        workers.emplace_back([&] {
            for (;;) {
                const PatchChain chain;
                const u32 number = next++;
                if (!RunAndKill(chain, number)) return;
                const bool isOldVersion = chain.HasOldVersion();
                previous += isOldVersion;
                ++killed;
                EXPECT_TRUE(isOldVersion || chain.HasNext()) << "killed at change " << number;
                EXPECT_EQ(access(chain.program.c_str(), X_OK), 0) << "killed at change " << number;
            }
        });
    for (std::thread & worker : workers) worker.join();
    EXPECT_GT(previous, 0u);
    EXPECT_GT(killed, previous);
}

TEST(NamedLock, EndsWithProcess) {
    const TestFolder folder;
    setenv("XDG_RUNTIME_DIR", folder.Path().c_str(), 1);
    int pipes[2];
    ASSERT_EQ(pipe(pipes), 0);
    const pid_t other = fork();
    if (!other) {
        const HNamedLock lock = NamedLockEnter(u"a name/with a slash", 0);
        const char held = lock != nullptr;
        if (write(pipes[1], &held, 1) == 1) pause();
        _exit(0);
    }
    char held = 0;
    ASSERT_EQ(read(pipes[0], &held, 1), 1);
    EXPECT_TRUE(held);
    EXPECT_EQ(NamedLockEnter(u"a name/with a slash", 30), nullptr);
    EXPECT_EQ(HostError(), HOST_ERROR_SHARING_VIOLATION);
    std::thread killer([&] {
        usleep(50000);
        kill(other, SIGKILL);
        waitpid(other, nullptr, 0);
    });
    const HNamedLock lock = NamedLockEnter(u"a name/with a slash", HOST_INFINITE);
    killer.join();
    ASSERT_NE(lock, nullptr);
    NamedLockLeave(lock);
    close(pipes[0]);
    close(pipes[1]);
}

}  // namespace
