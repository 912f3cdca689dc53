// The order of start-up and shutdown, for each switch and each failure. Each run needs a process of its own, so it is
// a child of the test.
#include "base/os/exe/exethread.h"
#include "base/os/exe/ops.h"
#include "base/os/input/osinput.h"
#include "base/os/system/registry.h"
#include "base/rtl/str.h"
#include "engine/event/event.h"
#include "fakes.h"
#include "host/system/file.h"
#include "qv/main/maincli.h"
#include "qv/param/param.h"
#include "qv/pref/prapi.h"
#include "testlib/path.h"
#include "testlib/test.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <functional>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

// The program's path, as readlink returns it; empty: the real one.
static std::u16string s_program;

extern "C" ssize_t readlink(const char * path, char * dest, usize bytes) noexcept {
    char program[4 * HOST_PATH_CHARS];
    if (s_program.empty() || StrCmpA(path, "/proc/self/exe")) return readlinkat(AT_FDCWD, path, dest, bytes);
    HostPathToSystem(program, sizeof(program), s_program.c_str());
    return static_cast<ssize_t>(std::string(program).copy(dest, bytes));
}

class StartupTest : public testing::Test {
protected:
    StartupTest() {
        for (const char * name :
             {"XDG_CONFIG_HOME", "XDG_CONFIG_DIRS", "XDG_DATA_HOME", "XDG_RUNTIME_DIR", "HOME"})
            setenv(name, m_folder.Path().c_str(), 1);
        ParamParse();
    }

    static void InChild(const std::function<void()> & run) {
        fflush(stdout);
        const pid_t child = fork();
        if (!child) {
            run();
            ExeIoShutdown();
            fflush(stdout);
            _exit(HasFailure());
        }
        int status;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        EXPECT_EQ(status, 0);
    }

    // Runs the program from start to end. `actions` runs once start-up is complete; then the player quits.
    static Calls RunProgram(void (*actions)() = [] {}) {
        MainStartup();
        std::thread player([actions] {
            while (!g_fakes.isReady && !ExeIsQuitRequested()) ExeSleep(1);
            actions();
            EventQuit();
        });
        ExeRun();
        player.join();
        MainShutdown();
        return g_fakes.calls;
    }

    std::u16string PathOf(const char * name) const { return ToProgramPath(m_folder.File(name)); }

    TestFolder m_folder;
};

static Calls Join(std::initializer_list<Calls> parts) {
    Calls joined;
    for (const Calls & part : parts) joined.insert(joined.end(), part.begin(), part.end());
    return joined;
}

static const Calls OPENING = {"DnSetEnabled 1", "DnOpen"};
static const Calls CREATING = {"ModelSetCacheRetain 1"};
static const Calls CONNECTING = {"CpsInitialize", "GcInitialize 6112"};
static const Calls SOUND = {"SndLoadCategories 175192", "SndLoadEnvironments 175191", "SndInit 0",
                            "SndSetAppActive 0"};
static const Calls ENDING = {"UiShutdown",    "AgentRemoveAll", "GcShutdown", "CpsShutdown",
                             "ModelShutdown", "SndDestroy",     "DnShutdown"};

struct ExpectedCalls {  // the calls of a complete run, with those that depend on switches
    Calls first = {};
    std::string download = "DnStart 1 0 0 0";
    Calls output = {};
    Calls detail = {};
    Calls playing = {};

    operator Calls() const {
        return Join({first,
                     OPENING,
                     CREATING,
                     {download},
                     CONNECTING,
                     {"TopicsRegister"},
                     {"UiInitialize"},
                     output,
                     SOUND,
                     {"UiCreateRoot"},
                     detail,
                     {"DnCloseSplash"},
                     playing,
                     ENDING});
    }
};

static std::string SetVar(u32 key) { return "SndSetGlobalVar " + std::to_string(key) + " 1"; }

TEST_F(StartupTest, SwitchesReachTheirSubsystems) {
    const struct {
        std::vector<u32> flags;
        Calls expected;
    } cases[] = {
        {{}, ExpectedCalls{}},
        {{PARAM_FLAG_EXIT, PARAM_FLAG_DIAG}, {}},
        {{PARAM_FLAG_DIAG}, {"NetDiagRun NetworkDiag.log"}},
        {{PARAM_FLAG_UNINSTALL}, ExpectedCalls{}},  // the game is not installed
        {{PARAM_FLAG_IMAGE}, ExpectedCalls{.download = "DnStart 1 1 0 0"}},
        {{PARAM_FLAG_UPDATE}, ExpectedCalls{.download = "DnStart 1 0 1 0"}},
        {{PARAM_FLAG_REPAIR}, ExpectedCalls{.download = "DnStart 1 0 1 0"}},
        {{PARAM_FLAG_FQDN}, ExpectedCalls{.download = "DnStart 1 0 0 1"}},
        {{PARAM_FLAG_LOD_FULL},
         ExpectedCalls{.detail = {"ModelSuppressAnimLod 1", "ModelSuppressImpostors 1"}}},
        // Each sound switch has priority over the next one.
        {{PARAM_FLAG_NO_SOUND, PARAM_FLAG_MUTE}, ExpectedCalls{.output = {"SndSetDeviceType 4"}}},
        {{PARAM_FLAG_MUTE, PARAM_FLAG_DSOUND}, ExpectedCalls{.output = {"SndSetDeviceType 3"}}},
        {{PARAM_FLAG_DSOUND, PARAM_FLAG_SND_ASIO}, ExpectedCalls{.output = {"SndSetDeviceType 2"}}},
        {{PARAM_FLAG_SND_ASIO, PARAM_FLAG_SND_WINMM},
         ExpectedCalls{.output = {SetVar(0x30027BEA), "SndSetDeviceType 1"}}},
        {{PARAM_FLAG_SND_WINMM, PARAM_FLAG_SND_FAST_BUF},
         ExpectedCalls{.output = {SetVar(0x30311CD0), "SndSetDeviceType 1"}}},
        {{PARAM_FLAG_SND_FAST_BUF}, ExpectedCalls{.output = {SetVar(0x636FFF0F)}}},
    };
    for (const auto & test : cases)
        InChild([&] {
            for (const u32 flag : test.flags) ParamSetFlag(flag, 1);
            EXPECT_EQ(RunProgram(), test.expected) << testing::PrintToString(test.flags);
        });
}

TEST_F(StartupTest, LoginReceivesCommandLineData) {
    ParamSetString(PARAM_STRING_AUTH_SRV, u"127.0.0.1");
    ParamSetString(PARAM_STRING_EMAIL, u"player@example.invalid");
    ParamSetString(PARAM_STRING_PASSWORD, u"secret");
    ParamSetString(PARAM_STRING_CHARACTER, u"A name that is far longer than allowed");
    EXPECT_EQ(RunProgram(), Calls(ExpectedCalls{.first = {"GcSetAuthServer 127.0.0.1"}}));
    EXPECT_EQ(std::u16string(g_fakes.record.email), u"player@example.invalid");
    EXPECT_EQ(std::u16string(g_fakes.record.password), u"secret");
    EXPECT_EQ(std::u16string(g_fakes.record.character), u"A name that is far ");

    StartRecord record;  // written to recorded sessions, so it must not contain data from the stack
    std::memset(&record, 0xAA, sizeof(record));
    MainFillStartRecord(&record);
    EXPECT_EQ(std::memchr(&record, 0xAA, sizeof(record)), nullptr);
}

TEST_F(StartupTest, FailedStartEndsCleanly) {
    const Calls downloading = Join({OPENING, CREATING, {ExpectedCalls{}.download}});
    const std::pair<const char *, Calls> cases[] = {
        {"DnOpen", Join({OPENING, {"DnShutdown"}})},
        {"DnStart", Join({downloading, ENDING})},
        {"GcInitialize", Join({downloading, CONNECTING, ENDING})},
        {"UiInitialize", Join({downloading, CONNECTING, {"TopicsRegister", "UiInitialize"}, ENDING})},
    };
    for (const auto & test : cases)
        InChild([&] {
            g_fakes.failingCall = test.first;
            EXPECT_EQ(RunProgram(), test.second) << test.first;
        });
}

TEST_F(StartupTest, OffersInstallationOnlyOutsideInstallFolder) {
    for (const char * folder : {"installed", "copy", "stray"})
        std::filesystem::create_directory(m_folder.File(folder));
    TestWriteFile(m_folder.File("copy/Qv.dat"), "", 0);
    const HRegKey key = OsRegCreateKey(REG_CURRENT_USER, u"Software\\Velloran\\Thalvenar");
    ASSERT_TRUE(OsRegSetString(key, u"Path", PathOf("installed/Qv.exe").c_str()));
    OsRegCloseKey(key);

    const std::string dialogCall = "DnInstallDialog Qv.exe 0 0";
    const ExpectedCalls installedCalls = {.download = "DnStart 0 0 0 0"};
    const struct {
        const char * program;
        bool uninstall;
        DnInstallAnswer answer;
        Calls expected;
    } cases[] = {
        {"installed/QV.EXE", false, DN_INSTALL_QUIT, installedCalls},
        {"copy/Qv.exe", false, DN_INSTALL_QUIT, installedCalls},
        {"stray/Qv.tmp", true, DN_INSTALL_QUIT, ExpectedCalls{}},  // a patch in progress
        {"stray/Qv.exe", false, DN_INSTALL_CONTINUE, ExpectedCalls{.first = {dialogCall}}},
        {"stray/Qv.exe", false, DN_INSTALL_USE_INSTALLED,
         ExpectedCalls{.first = {dialogCall}}},  // the installed copy does not exist
        {"stray/Qv.exe", false, DN_INSTALL_QUIT, {dialogCall}},
        {"installed/Qv.exe", true, DN_INSTALL_QUIT, {"DnInstallDialog Qv.exe 1 0"}},
    };
    for (const auto & test : cases)
        InChild([&] {
            s_program = PathOf(test.program);
            g_fakes.installAnswer = test.answer;
            ParamSetFlag(PARAM_FLAG_UNINSTALL, test.uninstall);
            EXPECT_EQ(RunProgram(), test.expected) << test.program << " " << test.answer;
        });
}

TEST_F(StartupTest, SoundAndFrameRateFollowFocus) {
    g_fakes.onUiInitialized = [] {
        for (const auto type : {OS_INPUT_FOCUS_GAINED, OS_INPUT_FOCUS_GAINED, OS_INPUT_FOCUS_LOST})
            OsInputPostEvent({.type = type});
        EventSetHandler(EVENT_FOCUS_LOST, [](const EventHdr *, const void *) { EventQuit(); }, -1);
    };
    const auto watch = [] {
        while (!ExeIsQuitRequested()) ExeSleep(1);
    };
    const Calls playing = {"SndSetAppActive 1", "UiSetFrameRateLimit 0", "SndSetAppActive 0",
                           "UiSetFrameRateLimit 60"};
    EXPECT_EQ(RunProgram(watch), Calls(ExpectedCalls{.playing = playing}));
}

// Changes just before the end are saved locally, and sent to the servers before the connection closes.
TEST_F(StartupTest, PreferencesSurviveRestart) {
    g_fakes.archivePath = PathOf("Qv.dat");
    InChild([] {
        g_fakes.onUiInitialized = [] {
            PrefSetValue(PREF_VALUE_VOL_MUSIC, 12);
            PrefSetString(PREF_STRING_EMAIL, u"player@example.invalid");
            PrefSetChatFilter(2);
        };
        const Calls calls = RunProgram();
        const auto indexOf = [&](const char * call) {
            return std::find(calls.begin(), calls.end(), call) - calls.begin();
        };
        EXPECT_LT(indexOf("GcSendAccountPrefs"), indexOf("GcShutdown"));
    });
    InChild([] {
        RunProgram();
        EXPECT_EQ(g_fakes.record.volMusic, 12u);
        EXPECT_EQ(std::u16string(g_fakes.record.email), u"player@example.invalid");
    });
    InChild([] {
        ParamSetFlag(PARAM_FLAG_PREF_RESET_LOCAL, 1);
        RunProgram();
        EXPECT_EQ(g_fakes.record.volMusic, 75u);
        EXPECT_EQ(std::u16string(g_fakes.record.email), u"");
    });
}
