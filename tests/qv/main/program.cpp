// Starts and ends the real program.
#include "base/archive/exearchive.h"
#include "base/archive/file.h"
#include "base/os/install/install.h"
#include "base/os/system/registry.h"
#include "base/rtl/owner.h"
#include "host/system/file.h"
#include "testlib/path.h"
#include "testlib/process.h"
#include "testlib/screen.h"
#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

static std::string GetBuiltFile(const char * name) {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / name;
}

// Environment variables with a separate home folder, so that parallel runs do not affect each other.
static std::vector<std::string> MakeEnvironment(const TestFolder & home) {
    std::vector<std::string> variables = {"XDG_RUNTIME_DIR=" + home.File("run"), "SDL_AUDIODRIVER=dummy"};
    for (const char * name :
         {"HOME=", "XDG_CONFIG_HOME=", "XDG_DATA_HOME=", "XDG_CONFIG_DIRS=", "XDG_DATA_DIRS="})
        variables.push_back(name + home.Path());
    return variables;
}

static std::string Exec(const std::string & program) { return "exec '" + program + "'"; }

struct Installation {
    TestFolder folder;
    Installation() {
        TestUseOffscreenDriver();
        for (const char * variable : {"SUDO_UID", "PKEXEC_UID"})
            unsetenv(variable);  // the installer refuses sudo
        std::filesystem::copy_file(GetBuiltFile("Qv.exe"), folder.File("Qv.exe"));
        std::filesystem::copy_file(GetBuiltFile("sandbox.dat"), folder.File("Qv.dat"));
    }
    TestProcess Start(const std::string & arguments = "") const {
        return TestProcess(Exec(folder.File("Qv.exe")) + arguments, MakeEnvironment(folder));
    }
};

static bool HasReport(const Installation & installation) {
    const std::filesystem::recursive_directory_iterator files(installation.folder.Path());
    return std::any_of(begin(files), end(files),
                       [](const auto & file) { return file.path().filename() == "Velloran.log"; });
}

// Whether the program blocks the signal, so that it stays pending. While the system loads the program, no signal is
// blocked.
static bool IsSignalBlocked(const TestProcess & process, int signal) {
    std::ifstream status("/proc/" + std::to_string(process.Id()) + "/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("SigBlk:")) return std::stoull(line.substr(7), nullptr, 16) >> (signal - 1) & 1;
    return false;
}

// A request to end at any time, from the first step on, ends the program cleanly. END_RUNS sets the number of runs.
TEST(Program, EndsCleanlyAtAnyTime) {
    constexpr u32 WORKERS = 8, MAX_DELAY_MS = 500;
    const char * const runCountText = std::getenv("END_RUNS");
    std::atomic<i32> runsLeft = runCountText ? std::atoi(runCountText) : 200;
    const u64 seed = TestSeed();
    // All programs are written before the first one starts: a file that is open for writing cannot run.
    const Installation installations[WORKERS];
    std::vector<std::thread> workers;
    for (u32 worker = 0; worker < WORKERS; ++worker)
        workers.emplace_back([&runsLeft, &installation = installations[worker], seed, worker] {
            TestRandom random(seed + worker);
            while (runsLeft-- > 0) {
                TestProcess program = installation.Start();
                const u32 delayMs =
                    random.Below(MAX_DELAY_MS) >> random.Below(4);  // more often early, when most happens
                EXPECT_TRUE(TestUntil([&] { return IsSignalBlocked(program, SIGTERM); }));
                std::this_thread::sleep_for(std::chrono::milliseconds(delayMs));
                program.Signal(SIGTERM);
                if (random.OneIn(2)) program.Signal(SIGHUP);  // like the end of a desktop session
                EXPECT_EQ(program.Wait(), 0) << "ended after " << delayMs << " ms\n" << program.Output();
            }
        });
    for (std::thread & worker : workers) worker.join();
}

// The system discards an ignored signal, unless the program blocks it.
TEST(Program, IgnoredHangUpSignalStaysIgnored) {
    const Installation installation;
    signal(SIGHUP, SIG_IGN);
    TestProcess program = installation.Start();
    EXPECT_TRUE(
        TestUntil([&] { return IsSignalBlocked(program, SIGTERM) && !IsSignalBlocked(program, SIGHUP); }));
    program.Signal(SIGTERM);
    EXPECT_EQ(program.Wait(), 0);
}

TEST(Program, ReportsTooLongPath) {
    const TestFolder home;
    const std::string folder = home.Path() + "/" + std::string(250, 'x');
    TestUseOffscreenDriver();
    std::filesystem::create_directory(folder);
    std::filesystem::copy_file(GetBuiltFile("Qv.exe"), folder + "/Qv.exe");
    std::filesystem::current_path(home.Path());
    EXPECT_EQ(TestProcess(Exec(folder + "/Qv.exe"), MakeEnvironment(home)).Wait(), 1);
    EXPECT_FALSE(std::filesystem::exists(home.File("Qv.dat")));
}

TEST(Program, ReportsUnreadableArchive) {
    const Installation installation;
    std::filesystem::remove(installation.folder.File("Qv.dat"));
    std::filesystem::create_directory(installation.folder.File("Qv.dat"));
    TestProcess program = installation.Start();
    EXPECT_EQ(program.Wait(), 1);
    EXPECT_TRUE(program.HasPrinted("Unable to open archive")) << "the log's errors reach the terminal";
    EXPECT_FALSE(HasReport(installation));
}

// Otherwise, the game would report a connection problem.
TEST(Program, ReportsInvalidServerAddress) {
    const Installation installation;
    TestProcess program = installation.Start(" -authsrv localhost:6112");
    EXPECT_EQ(program.Wait(), 1);
    EXPECT_TRUE(program.HasPrinted("an address in numbers")) << program.Output();
}

// Each crash writes a report, and ends the process.
TEST(Program, CrashWritesReportAndExitsWithOne) {
    const Installation installation;
    for (const int signal : {SIGSEGV, SIGABRT}) {
        TestProcess program = installation.Start();
        // Start-up writes this file.
        EXPECT_TRUE(TestUntil([&] { return std::filesystem::exists(installation.folder.File("Qv.tmp")); }));
        program.Signal(signal);
        EXPECT_EQ(program.Wait(), 1);
        std::filesystem::remove(installation.folder.File("Qv.tmp"));
    }
    u32 reports = 0;
    for (const auto & entry : std::filesystem::recursive_directory_iterator(installation.folder.Path()))
        reports += entry.path().filename() == "Velloran.log" || entry.path().filename() == "Crash.dmp";
    EXPECT_EQ(reports, 2u);
}

// Finds a process that runs this program; 0: none.
static pid_t FindProcess(const std::string & program) {
    for (const auto & entry : std::filesystem::directory_iterator("/proc")) {
        std::error_code error;
        const pid_t process = std::atoi(entry.path().filename().c_str());
        if (process && std::filesystem::read_symlink(entry.path() / "exe", error) == program) return process;
    }
    return 0;
}

// A second process shows the report after the first one has ended.
TEST(Program, CrashReportIsShown) {
    const Installation installation;
    const TestScreen screen;
    ASSERT_TRUE(screen.IsRunning());
    TestProcess crashingProcess = installation.Start();
    ASSERT_TRUE(TestUntil([&] { return std::filesystem::exists(installation.folder.File("Qv.tmp")); }));
    crashingProcess.Signal(SIGSEGV);
    EXPECT_EQ(crashingProcess.Wait(), 1);
    screen.WaitForActiveWindow("Qv.exe");
    const std::string program = installation.folder.File("Qv.exe");
    const pid_t reporter = FindProcess(program);
    ASSERT_NE(reporter, 0);
    kill(reporter, SIGTERM);
    EXPECT_TRUE(TestUntil([&] { return !FindProcess(program); }));
}

// The installer writes the program and starts it. Uninstalling removes all files that it, the program and the
// installer have written, but keeps the player's own folders.
TEST(Program, InstallsRunsAndUninstalls) {
    const char * texts[IN_TEXTS];
    std::fill(std::begin(texts), std::end(texts), "");
    texts[IN_TEXT_PRODUCT] = "Thalvenar";
    texts[IN_TEXT_WEB_NAME] = "Thalvenar Web Site";
    texts[IN_TEXT_SUPPORT_NAME] = "Thalvenar Support Web Site";
    const TestFolder home;
    const auto listFiles = [&] {
        std::set<std::string> paths;
        for (const auto & entry : std::filesystem::recursive_directory_iterator(home.Path()))
            if (entry.path().string().find(home.File("run"))) paths.insert(entry.path());
        return paths;
    };
    for (const char * folder : {"games", "Documents", "Desktop", "applications"})
        std::filesystem::create_directories(home.File(folder));
    for (const std::string & variable : MakeEnvironment(home)) {
        const usize value = variable.find('=') + 1;
        setenv(variable.substr(0, value - 1).c_str(), variable.c_str() + value, 1);
    }
    TestUseOffscreenDriver();
    InInitialize(texts);
    const auto oldFiles = listFiles();

    const std::string program = home.File("games/Thalvenar/Qv.exe");
    const std::vector<u8> image = TestReadFile(GetBuiltFile("Qv.exe"));
    // The installed program waits for the end of the installer.
    TestProcess installer([&] {
        return !InInstall(image.data(), static_cast<u32>(image.size()), ToProgramPath(program).c_str(),
                          false);
    });
    EXPECT_EQ(installer.Wait(), 0);

    ASSERT_TRUE(TestUntil([&] { return std::filesystem::exists(home.File("games/Thalvenar/Qv.dat")); }));
    // It finds no content, reports that, and ends.
    EXPECT_TRUE(TestUntil([&] { return !FindProcess(program); }));
    EXPECT_EQ(TestProcess(Exec(program) + " -uninstall", MakeEnvironment(home)).Wait(), 0);
    EXPECT_EQ(listFiles(), oldFiles);
}

// The first file is missing after a repair, or all files with a custom server: the game must report that, not start
// the installer. Here, no server can replace the files.
TEST(Program, MissingFilesDoNotStartInstaller) {
    constexpr u32 FORMS = 96337;
    const Installation installation;
    const TestScreen screen;
    ASSERT_TRUE(screen.IsRunning());
    const std::string content = installation.folder.File("Qv.dat");
    {
        const HandleOwner<HArchive> archive(
            FileOpenArchive(ToProgramPath(content).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE));
        ASSERT_TRUE(archive);
        EXPECT_TRUE(FileDelete(archive, FORMS));
        EXPECT_TRUE(ExeArchiveCommit(FileGetObject(archive)));
    }
    for (const char * arguments : {"", " -authsrv 127.0.0.1:1"}) {
        TestProcess dialogProcess = installation.Start(arguments);
        ASSERT_NE(screen.WaitForActiveWindow("Thalvenar"), "") << dialogProcess.Output();
        EXPECT_TRUE(TestUntil([&] {  // on a slow disk, another window appears first and ignores keys
            screen.RunXdotool("key Escape");
            return dialogProcess.HasEnded();
        }));
        EXPECT_EQ(dialogProcess.Wait(), 1);
        EXPECT_TRUE(std::filesystem::exists(content));
        std::filesystem::resize_file(content, 0);
    }
}

// A copy in a folder without content offers to start the installed game.
TEST(Program, OffersInstalledGame) {
    const TestFolder home;
    const TestScreen screen;
    const std::string installed = home.File("games/Qv.exe"), otherCopy = home.File("found/Qv.exe");
    ASSERT_TRUE(screen.IsRunning());
    for (const std::string & program : {installed, otherCopy}) {
        std::filesystem::create_directories(std::filesystem::path(program).parent_path());
        std::filesystem::copy_file(GetBuiltFile("Qv.exe"), program);
    }
    for (const std::string & variable : MakeEnvironment(home)) {
        const usize value = variable.find('=') + 1;
        setenv(variable.substr(0, value - 1).c_str(), variable.c_str() + value, 1);
    }
    const HRegKey key = OsRegCreateKey(REG_CURRENT_USER, u"Software\\Velloran\\Thalvenar");
    ASSERT_TRUE(OsRegSetString(key, u"Path", ToProgramPath(installed).c_str()));
    OsRegCloseKey(key);

    TestProcess dialogProcess(Exec(otherCopy), MakeEnvironment(home));
    ASSERT_NE(screen.WaitForActiveWindow("Thalvenar"), "") << dialogProcess.Output();
    screen.RunXdotool("key Return");
    pid_t started = 0;
    EXPECT_TRUE(TestUntil([&] { return (started = FindProcess(installed)) != 0; })) << dialogProcess.Output();
    if (started) kill(started, SIGKILL);
    EXPECT_EQ(dialogProcess.Wait(), 0);
}
