#include "host/system/process.h"
#include "host/crash/crash.h"
#include "host/system/thread.h"
#include "testlib/process.h"
#include <cerrno>
#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

TEST(HostProcess, PassesArgumentsUnchanged) {
    TestFolder folder;
    const std::string file = folder.File("a b; $HOME \"c\"");
    const char * const arguments[] = {"touch", file.c_str(), nullptr};
    EXPECT_TRUE(HostProcessStart(arguments));
    while (access(file.c_str(), F_OK) != 0) HostSleep(1);
    const char * const missing[] = {"no-such-program", nullptr};
    EXPECT_FALSE(HostProcessStart(missing));
}

// An inherited pipe, for example from a shell, would otherwise remain open as long as the child runs.
TEST(HostProcess, ChildInheritsNoOpenFiles) {
    TestFolder folder;
    const int savedStderr = dup(STDERR_FILENO);
    const std::string its = "/proc/self/fd/" + std::to_string(savedStderr), file = folder.File("without");
    const char * const arguments[] = {"sh",        "-c",         "[ -e \"$0\" ] || : >\"$1\"",
                                      its.c_str(), file.c_str(), nullptr};
    EXPECT_TRUE(HostProcessStart(arguments));
    EXPECT_TRUE(TestUntil([&] { return !access(file.c_str(), F_OK); }));
    close(savedStderr);
}

TEST(HostProcess, CrashRelaunchLeavesNoZombie) {
    const char * const arguments[] = {"tests", "--help", nullptr};
    EXPECT_TRUE(HostCrashRelaunch(arguments, "", 0));
    EXPECT_TRUE(waitpid(-1, nullptr, WNOHANG) < 0 && errno == ECHILD);
}

// Its reader may have stopped: a paused terminal, or a pager.
TEST(HostProcess, ErrorOutputNeverBlocks) {
    TestProcess program([] {
        int ends[2];
        if (pipe2(ends, O_NONBLOCK)) return 1;
        while (write(ends[1], "x", 1) == 1) {
        }
        fcntl(ends[1], F_SETFL, 0);
        dup2(ends[1], STDERR_FILENO);
        HostProcessWriteError("Nobody reads this.");
        return 0;
    });
    EXPECT_EQ(program.Wait(), 0);
}
