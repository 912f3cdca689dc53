// The program itself, started and ended over and over.
#include "base/os/install/install.h"
#include "host/system/file.h"
#include "testlib/path.h"
#include "testlib/screen.h"
#include <algorithm>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <set>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

static std::string Built(const char * name) {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / name;
}

// Runs side by side are strangers to each other: each has a home of its own.
static void UseHome(const TestFolder & home) {
    for (const char * name : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CONFIG_DIRS", "XDG_DATA_DIRS"})
        setenv(name, home.Path().c_str(), 1);
    setenv("XDG_RUNTIME_DIR", home.File("run").c_str(), 1);
    setenv("SDL_AUDIODRIVER", "dummy", 1);
}

// No fork: beside other threads, a child that allocates may wait for the sanitizer's heap for good.
static pid_t Start(const TestFolder & home, const std::string & program, const char * argument = nullptr) {
    static std::mutex     s_environment;
    const std::lock_guard guard(s_environment);
    UseHome(home);
    const char * const arguments[] = {"Qv.exe", argument, nullptr};
    pid_t              child;
    if (posix_spawn(&child, program.c_str(), nullptr, nullptr, const_cast<char * const *>(arguments),
                    environ))
        std::abort();
    return child;
}

struct Installation {
    TestFolder folder;
    Installation() {
        TestWithoutScreen();
        std::filesystem::copy_file(Built("Qv.exe"), folder.File("Qv.exe"));
        std::filesystem::copy_file(Built("sandbox.dat"), folder.File("Qv.dat"));
    }
    pid_t Start() const { return ::Start(folder, folder.File("Qv.exe")); }
};

static bool HasReport(const Installation & installation) {
    const std::filesystem::recursive_directory_iterator files(installation.folder.Path());
    return std::any_of(begin(files), end(files),
                       [](const auto & file) { return file.path().filename() == "Velloran.log"; });
}

static i32 WaitFor(pid_t child) {
    int status;
    if (TestUntil([&] { return waitpid(child, &status, WNOHANG) == child; }))
        return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
    kill(child, SIGKILL);
    waitpid(child, &status, 0);
    return -1000;  // it hung
}

// Whether the signal would wait for the program to take it. While the system loads it, none does.
static bool Holds(pid_t process, int signal) {
    std::ifstream status("/proc/" + std::to_string(process) + "/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("SigBlk:")) return std::stoull(line.substr(7), nullptr, 16) >> (signal - 1) & 1;
    return false;
}

// Whatever it is doing when it is asked to end, from its first step on, it ends in order. END_RUNS asks for more
// runs than two hundred.
TEST(Program, EndsEveryTime) {
    constexpr u32      WORKERS = 8, LATEST_MS = 500;
    const char * const wanted = std::getenv("END_RUNS");
    std::atomic<i32>   runsLeft = wanted ? std::atoi(wanted) : 200;
    // All programs are written before the first one starts: a file that is open for writing cannot run.
    const Installation       installations[WORKERS];
    std::vector<std::thread> workers;
    for (u32 worker = 0; worker < WORKERS; ++worker)
        workers.emplace_back([&runsLeft, &installation = installations[worker], worker] {
            TestRandom random(TestSeed() + worker);
            while (runsLeft-- > 0) {
                const pid_t child = installation.Start();
                const u32   ms = random.Below(LATEST_MS) >> random.Below(4);  // most happens early
                EXPECT_TRUE(TestUntil([child] { return Holds(child, SIGTERM); }));
                std::this_thread::sleep_for(std::chrono::milliseconds(ms));
                kill(child, SIGTERM);
                if (random.OneIn(2)) kill(child, SIGHUP);  // as a session that closes
                EXPECT_EQ(WaitFor(child), 0) << "asked after " << ms << " ms";
            }
        });
    for (std::thread & worker : workers) worker.join();
}

// The system drops a signal that is turned off, unless the program holds it.
TEST(Program, AHangUpThatWasTurnedOffStaysSo) {
    const Installation installation;
    signal(SIGHUP, SIG_IGN);
    const pid_t child = installation.Start();
    EXPECT_TRUE(TestUntil([child] { return Holds(child, SIGTERM) && !Holds(child, SIGHUP); }));
    kill(child, SIGTERM);
    EXPECT_EQ(WaitFor(child), 0);
}

TEST(Program, RefusesAFolderThatItCannotName) {
    const TestFolder  home;
    const std::string folder = home.Path() + "/" + std::string(250, 'x');
    TestWithoutScreen();
    std::filesystem::create_directory(folder);
    std::filesystem::copy_file(Built("Qv.exe"), folder + "/Qv.exe");
    std::filesystem::current_path(home.Path());
    EXPECT_EQ(WaitFor(Start(home, folder + "/Qv.exe")), 1);
    EXPECT_FALSE(std::filesystem::exists(home.File("Qv.dat")));
}

TEST(Program, RefusesContentThatItCannotOpen) {
    const Installation installation;
    std::filesystem::remove(installation.folder.File("Qv.dat"));
    std::filesystem::create_directory(installation.folder.File("Qv.dat"));
    EXPECT_EQ(WaitFor(installation.Start()), 1);
    EXPECT_FALSE(HasReport(installation));
}

// What kills other programs without a word leaves a report, and nobody hangs.
TEST(Program, AFaultLeavesAReportAndCodeOne) {
    const Installation installation;
    for (const int signal : {SIGSEGV, SIGABRT}) {
        const pid_t child = installation.Start();
        // Start-up writes this one, by which the program is seen running.
        EXPECT_TRUE(TestUntil([&] { return std::filesystem::exists(installation.folder.File("Qv.tmp")); }));
        kill(child, signal);
        EXPECT_EQ(WaitFor(child), 1);
        std::filesystem::remove(installation.folder.File("Qv.tmp"));
    }
    u32 reports = 0;
    for (const auto & entry : std::filesystem::recursive_directory_iterator(installation.folder.Path()))
        reports += entry.path().filename() == "Velloran.log" || entry.path().filename() == "Crash.dmp";
    EXPECT_EQ(reports, 2u);
}

// A process that nobody here has started; 0 when none runs that program.
static pid_t FindProcess(const std::string & program) {
    for (const auto & entry : std::filesystem::directory_iterator("/proc")) {
        std::error_code error;
        const pid_t     process = std::atoi(entry.path().filename().c_str());
        if (process && std::filesystem::read_symlink(entry.path() / "exe", error) == program) return process;
    }
    return 0;
}

// The process that failed is gone by then: a second one shows the report.
TEST(Program, ThePlayerSeesTheReport) {
    const Installation installation;
    const TestScreen   screen;
    ASSERT_TRUE(screen.Works());
    const pid_t child = installation.Start();
    ASSERT_TRUE(TestUntil([&] { return std::filesystem::exists(installation.folder.File("Qv.tmp")); }));
    kill(child, SIGSEGV);
    EXPECT_EQ(WaitFor(child), 1);
    screen.AwaitActive("Qv.exe");
    const std::string program = installation.folder.File("Qv.exe");
    const pid_t       reporter = FindProcess(program);
    ASSERT_NE(reporter, 0);
    kill(reporter, SIGTERM);
    EXPECT_TRUE(TestUntil([&] { return !FindProcess(program); }));
}

// The installer writes the program and starts it. What installing, running and uninstalling have written goes
// again; the player's own folders do not.
TEST(Program, InstallsRunsAndUninstalls) {
    const char * texts[IN_TEXTS];
    std::fill(std::begin(texts), std::end(texts), "");
    texts[IN_TEXT_PRODUCT] = "Thalvenar";
    texts[IN_TEXT_WEB_NAME] = "Thalvenar Web Site";
    texts[IN_TEXT_SUPPORT_NAME] = "Thalvenar Support Web Site";
    const TestFolder home;
    const auto       files = [&] {
        std::set<std::string> all;
        for (const auto & entry : std::filesystem::recursive_directory_iterator(home.Path()))
            if (entry.path().string().find(home.File("run"))) all.insert(entry.path());
        return all;
    };
    for (const char * folder : {"games", "Documents", "Desktop", "applications"})
        std::filesystem::create_directories(home.File(folder));
    UseHome(home);
    TestWithoutScreen();
    InInitialize(texts);
    const auto before = files();

    const std::string     program = home.File("games/Thalvenar/Qv.exe");
    const std::vector<u8> image = TestReadFile(Built("Qv.exe"));
    const pid_t           installer = fork();  // the program that it starts waits for its end
    if (!installer)
        _exit(!InInstall(image.data(), static_cast<u32>(image.size()), Inside(program).c_str(), false));
    EXPECT_EQ(WaitFor(installer), 0);

    ASSERT_TRUE(TestUntil([&] { return std::filesystem::exists(home.File("games/Thalvenar/Qv.dat")); }));
    // It finds no content yet, says so and ends.
    EXPECT_TRUE(TestUntil([&] { return !FindProcess(program); }));
    EXPECT_EQ(WaitFor(Start(home, program, "-uninstall")), 0);
    EXPECT_EQ(files(), before);
}
