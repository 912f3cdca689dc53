// The program itself, started and ended over and over.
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

static std::string Built(const char * name) {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / name;
}

// Runs side by side are strangers to each other: each has a home of its own.
static std::vector<std::string> Home(const TestFolder & home) {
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
        for (const char * mark : {"SUDO_UID", "PKEXEC_UID"}) unsetenv(mark);  // he would be sent away
        std::filesystem::copy_file(Built("Qv.exe"), folder.File("Qv.exe"));
        std::filesystem::copy_file(Built("sandbox.dat"), folder.File("Qv.dat"));
    }
    TestProcess Start(const std::string & arguments = "") const {
        return TestProcess(Exec(folder.File("Qv.exe")) + arguments, Home(folder));
    }
};

static bool HasReport(const Installation & installation) {
    const std::filesystem::recursive_directory_iterator files(installation.folder.Path());
    return std::any_of(begin(files), end(files),
                       [](const auto & file) { return file.path().filename() == "Velloran.log"; });
}

// Whether the signal would wait for the program to take it. While the system loads it, none does.
static bool Holds(const TestProcess & process, int signal) {
    std::ifstream status("/proc/" + std::to_string(process.Id()) + "/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("SigBlk:")) return std::stoull(line.substr(7), nullptr, 16) >> (signal - 1) & 1;
    return false;
}

// Whatever it is doing when it is asked to end, from its first step on, it ends in order. END_RUNS asks for more
// runs than two hundred.
TEST(Program, EndsCleanlyAtAnyTime) {
    constexpr u32 WORKERS = 8, LATEST_MS = 500;
    const char * const wanted = std::getenv("END_RUNS");
    std::atomic<i32> runsLeft = wanted ? std::atoi(wanted) : 200;
    const u64 seed = TestSeed();
    // All programs are written before the first one starts: a file that is open for writing cannot run.
    const Installation installations[WORKERS];
    std::vector<std::thread> workers;
    for (u32 worker = 0; worker < WORKERS; ++worker)
        workers.emplace_back([&runsLeft, &installation = installations[worker], seed, worker] {
            TestRandom random(seed + worker);
            while (runsLeft-- > 0) {
                TestProcess program = installation.Start();
                const u32 ms = random.Below(LATEST_MS) >> random.Below(4);  // most happens early
                EXPECT_TRUE(TestUntil([&] { return Holds(program, SIGTERM); }));
                std::this_thread::sleep_for(std::chrono::milliseconds(ms));
                program.Signal(SIGTERM);
                if (random.OneIn(2)) program.Signal(SIGHUP);  // as a session that closes
                EXPECT_EQ(program.Wait(), 0) << "asked after " << ms << " ms\n" << program.Output();
            }
        });
    for (std::thread & worker : workers) worker.join();
}

// The system drops a signal that is turned off, unless the program holds it.
TEST(Program, IgnoredHangUpSignalStaysIgnored) {
    const Installation installation;
    signal(SIGHUP, SIG_IGN);
    TestProcess program = installation.Start();
    EXPECT_TRUE(TestUntil([&] { return Holds(program, SIGTERM) && !Holds(program, SIGHUP); }));
    program.Signal(SIGTERM);
    EXPECT_EQ(program.Wait(), 0);
}

TEST(Program, ReportsTooLongPath) {
    const TestFolder home;
    const std::string folder = home.Path() + "/" + std::string(250, 'x');
    TestUseOffscreenDriver();
    std::filesystem::create_directory(folder);
    std::filesystem::copy_file(Built("Qv.exe"), folder + "/Qv.exe");
    std::filesystem::current_path(home.Path());
    EXPECT_EQ(TestProcess(Exec(folder + "/Qv.exe"), Home(home)).Wait(), 1);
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

// He would be told to check his connection.
TEST(Program, ReportsInvalidServerAddress) {
    const Installation installation;
    TestProcess program = installation.Start(" -authsrv localhost:6112");
    EXPECT_EQ(program.Wait(), 1);
    EXPECT_TRUE(program.HasPrinted("an address in numbers")) << program.Output();
}

// What kills other programs without a word leaves a report, and nobody hangs.
TEST(Program, CrashWritesReportAndExitsWithOne) {
    const Installation installation;
    for (const int signal : {SIGSEGV, SIGABRT}) {
        TestProcess program = installation.Start();
        // Start-up writes this one, by which the program is seen running.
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

// A process that nobody here has started; 0 when none runs that program.
static pid_t FindProcess(const std::string & program) {
    for (const auto & entry : std::filesystem::directory_iterator("/proc")) {
        std::error_code error;
        const pid_t process = std::atoi(entry.path().filename().c_str());
        if (process && std::filesystem::read_symlink(entry.path() / "exe", error) == program) return process;
    }
    return 0;
}

// The process that failed is gone by then: a second one shows the report.
TEST(Program, CrashReportIsShown) {
    const Installation installation;
    const TestScreen screen;
    ASSERT_TRUE(screen.IsRunning());
    TestProcess crashing = installation.Start();
    ASSERT_TRUE(TestUntil([&] { return std::filesystem::exists(installation.folder.File("Qv.tmp")); }));
    crashing.Signal(SIGSEGV);
    EXPECT_EQ(crashing.Wait(), 1);
    screen.WaitForActiveWindow("Qv.exe");
    const std::string program = installation.folder.File("Qv.exe");
    const pid_t reporter = FindProcess(program);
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
    const auto files = [&] {
        std::set<std::string> all;
        for (const auto & entry : std::filesystem::recursive_directory_iterator(home.Path()))
            if (entry.path().string().find(home.File("run"))) all.insert(entry.path());
        return all;
    };
    for (const char * folder : {"games", "Documents", "Desktop", "applications"})
        std::filesystem::create_directories(home.File(folder));
    for (const std::string & variable : Home(home)) {
        const usize value = variable.find('=') + 1;
        setenv(variable.substr(0, value - 1).c_str(), variable.c_str() + value, 1);
    }
    TestUseOffscreenDriver();
    InInitialize(texts);
    const auto before = files();

    const std::string program = home.File("games/Thalvenar/Qv.exe");
    const std::vector<u8> image = TestReadFile(Built("Qv.exe"));
    // The program that it starts waits for its end.
    TestProcess installer([&] {
        return !InInstall(image.data(), static_cast<u32>(image.size()), ToProgramPath(program).c_str(),
                          false);
    });
    EXPECT_EQ(installer.Wait(), 0);

    ASSERT_TRUE(TestUntil([&] { return std::filesystem::exists(home.File("games/Thalvenar/Qv.dat")); }));
    // It finds no content yet, says so and ends.
    EXPECT_TRUE(TestUntil([&] { return !FindProcess(program); }));
    EXPECT_EQ(TestProcess(Exec(program) + " -uninstall", Home(home)).Wait(), 0);
    EXPECT_EQ(files(), before);
}

// A repair has lost the very file that is read first, or all of them on who plays on servers of his own: neither has come to
// install the game. Here nobody brings them again.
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
        TestProcess asking = installation.Start(arguments);
        ASSERT_NE(screen.WaitForActiveWindow("Thalvenar"), "") << asking.Output();
        EXPECT_TRUE(TestUntil([&] {  // a slow disk has another window first, which takes no key
            screen.RunXdotool("key Escape");
            return asking.HasEnded();
        }));
        EXPECT_EQ(asking.Wait(), 1);
        EXPECT_TRUE(std::filesystem::exists(content));
        std::filesystem::resize_file(content, 0);
    }
}

// Who starts another copy, in a folder without the game, is offered the one that is installed.
TEST(Program, OffersInstalledGame) {
    const TestFolder home;
    const TestScreen screen;
    const std::string installed = home.File("games/Qv.exe"), stray = home.File("found/Qv.exe");
    ASSERT_TRUE(screen.IsRunning());
    for (const std::string & program : {installed, stray}) {
        std::filesystem::create_directories(std::filesystem::path(program).parent_path());
        std::filesystem::copy_file(Built("Qv.exe"), program);
    }
    for (const std::string & variable : Home(home)) {
        const usize value = variable.find('=') + 1;
        setenv(variable.substr(0, value - 1).c_str(), variable.c_str() + value, 1);
    }
    const HRegKey key = OsRegCreateKey(REG_CURRENT_USER, u"Software\\Velloran\\Thalvenar");
    ASSERT_TRUE(OsRegSetString(key, u"Path", ToProgramPath(installed).c_str()));
    OsRegCloseKey(key);

    TestProcess asking(Exec(stray), Home(home));
    ASSERT_NE(screen.WaitForActiveWindow("Thalvenar"), "") << asking.Output();
    screen.RunXdotool("key Return");
    pid_t started = 0;
    EXPECT_TRUE(TestUntil([&] { return (started = FindProcess(installed)) != 0; })) << asking.Output();
    if (started) kill(started, SIGKILL);
    EXPECT_EQ(asking.Wait(), 0);
}
