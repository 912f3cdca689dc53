// The program itself, started and ended over and over.
#include "testlib/test.h"
#include <csignal>
#include <filesystem>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

// A folder of its own with the program in it, so that runs side by side are strangers to each other.
struct Installation {
    TestFolder folder;
    Installation() {
        const auto program =
            std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / "Qv.exe";
        std::filesystem::copy_file(program, folder.File("Qv.exe"));
    }
    pid_t Start() const {
        const pid_t child = fork();
        if (child) return child;
        for (const char * name : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_RUNTIME_DIR"})
            setenv(name, folder.Path().c_str(), 1);
        setenv("SDL_VIDEODRIVER", "offscreen", 1);
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        execl(folder.File("Qv.exe").c_str(), "Qv.exe", nullptr);
        _exit(127);
    }
};

static i32 WaitFor(pid_t child) {
    int status;
    for (u32 ms = 0; ms < 60000; ms += 10) {
        if (waitpid(child, &status, WNOHANG) == child)
            return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    kill(child, SIGKILL);
    waitpid(child, &status, 0);
    return -1000;  // it hung
}

// Whatever it is doing when it is asked to end, it ends in order.
TEST(Program, EndsEveryTime) {
    constexpr u32    WORKERS = 8, RUNS_EACH = 25;
    std::atomic<u32> failures = 0;
    // All programs are written before the first one starts: a file that is open for writing cannot run.
    const Installation       installations[WORKERS];
    std::vector<std::thread> workers;
    for (u32 worker = 0; worker < WORKERS; ++worker)
        workers.emplace_back([&failures, &installation = installations[worker], worker] {
            TestRandom random(worker + 1);
            for (u32 run = 0; run < RUNS_EACH; ++run) {
                const pid_t child = installation.Start();
                std::this_thread::sleep_for(std::chrono::milliseconds(20 + random.Below(400)));
                kill(child, SIGTERM);
                const i32 result = WaitFor(child);
                // Before the program watches for it, the signal has its usual effect.
                if (result == 0 || result == -SIGTERM) continue;
                ++failures;
                ADD_FAILURE() << "run " << run << " of " << worker << " ended with " << result;
            }
        });
    for (std::thread & worker : workers) worker.join();
    EXPECT_EQ(failures, 0u);
}

// What kills other programs without a word leaves a report, and nobody hangs.
TEST(Program, AFaultLeavesAReportAndCodeOne) {
    const Installation installation;
    for (const int signal : {SIGSEGV, SIGABRT}) {
        const pid_t child = installation.Start();
        while (!std::filesystem::exists(installation.folder.File("Qv.dat"))) std::this_thread::yield();
        kill(child, signal);
        EXPECT_EQ(WaitFor(child), 1);
        std::filesystem::remove(installation.folder.File("Qv.dat"));  // by which the next one is seen running
    }
    u32 reports = 0;
    for (const auto & entry : std::filesystem::recursive_directory_iterator(installation.folder.Path()))
        reports += entry.path().filename() == "Velloran.log" || entry.path().filename() == "Crash.dmp";
    EXPECT_EQ(reports, 2u);
}
