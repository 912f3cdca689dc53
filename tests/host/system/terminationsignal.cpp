#include "host/system/terminationsignal.h"
#include "host/system/thread.h"
#include "testlib/test.h"
#include <chrono>
#include <csignal>
#include <sys/wait.h>
#include <unistd.h>

// Repeated signals leave time for an orderly shutdown. If that hangs, a later signal ends the process.
TEST(HostTerminationSignals, LateSecondSignalEndsHangingProgram) {
    HostBlockTerminationSignals();
    const auto start = std::chrono::steady_clock::now();
    const pid_t child = fork();
    if (!child) {
        HostWatchTerminationSignals([] {});
        HostSleep(HOST_INFINITE);
    }
    int status;
    for (; !waitpid(child, &status, WNOHANG); HostSleep(50)) kill(child, SIGTERM);
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 1) << status;
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
}
