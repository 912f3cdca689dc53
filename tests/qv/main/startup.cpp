// The order of start-up and shut-down, for each switch and each refusal. All neighbours are stand-ins that
// write down that they were called.
#include "base/archive/file.h"
#include "base/os/exethread.h"
#include "base/os/install.h"
#include "base/os/ops.h"
#include "base/os/registry.h"
#include "base/rtl/mem.h"
#include "base/rtl/str.h"
#include "engine/event/event.h"
#include "host/file.h"
#include "qv/main/maincli.h"
#include "qv/main/neighbours.h"
#include "qv/param/param.h"
#include "qv/pref/prapi.h"
#include "testlib/test.h"
#include <atomic>
#include <cstring>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

static std::vector<std::string> s_calls;
static std::string              s_refuses;  // the neighbour that answers no
static StartRecord              s_record;
static std::u16string           s_archivePath;  // empty: there is none
static HArchive                 s_archive;
static void (*s_inUi)();  // what the player does

static std::atomic<bool> s_isUp;  // as far as it comes

static bool Call(const char * name) {
    s_calls.push_back(name);
    const bool isRefused = s_refuses == name;
    if (isRefused || !std::strcmp(name, "DnCloseSplash")) s_isUp = true;
    return !isRefused;
}

const char *     ConstTextEmbGet(u32) { return "text"; }
const void *     ConstTextGetStringTable() { return nullptr; }
void             TextSetStringTable(u32, const void *) { Call("TextSetStringTable"); }
const char16_t * NetDiagGetLogName() { return u"NetworkDiag.log"; }
void             NetDiagRun(const char16_t *) { Call("NetDiagRun"); }
void             DnSetEnabled(bool) { Call("DnSetEnabled"); }
bool             DnOpen() {
                if (!s_archivePath.empty())
        s_archive = FileOpenArchive(s_archivePath.c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);
    if (s_archive) FileSetDefaultArchive(s_archive);
    return Call("DnOpen");
}
bool DnStart(bool, bool, bool, bool, bool) { return Call("DnStart"); }
void DnCloseSplash() { Call("DnCloseSplash"); }
void DnShutdown() {
    if (s_archive) HandleClose(s_archive);
    Call("DnShutdown");
}
DnInstallAnswer DnInstallDialog(const char16_t *, bool, bool) {
    return Call("DnInstallDialog") ? DN_INSTALL_CONTINUE : DN_INSTALL_QUIT;
}
void SndSetOutputMode(SndOutputMode) { Call("SndSetOutputMode"); }
void SndSetGlobalVar(u32, u32) { Call("SndSetGlobalVar"); }
void SndLoadCategories(const char16_t *) { Call("SndLoadCategories"); }
void SndLoadReverbPresets(const char16_t *) { Call("SndLoadReverbPresets"); }
void SndStart(u32) { Call("SndStart"); }
void SndSetAppActive(bool) {}
void SndShutdown() { Call("SndShutdown"); }
void ModelSetCacheRetain(bool) { Call("ModelSetCacheRetain"); }
void ModelSuppressAnimLod(bool) { Call("ModelSuppressAnimLod"); }
void ModelSuppressImpostors(bool) { Call("ModelSuppressImpostors"); }
void ModelShutdown() { Call("ModelShutdown"); }
void CpsInitialize() { Call("CpsInitialize"); }
void CpsShutdown() { Call("CpsShutdown"); }
void AgentsClear(u32) { Call("AgentsClear"); }
void GcSetAuthServer(const char16_t *) { Call("GcSetAuthServer"); }
bool GcInitialize(u16) { return Call("GcInitialize"); }
void GcShutdown() { Call("GcShutdown"); }
u16  FcGetClientPort() { return 6112; }
bool UiInitialize(const StartRecord & record) {
    s_record = record;
    if (s_inUi) s_inUi();
    return Call("UiInitialize");
}
void UiCreateRoot() { Call("UiCreateRoot"); }
void UiShutdown() { Call("UiShutdown"); }
void UiSetFrameRateLimit(u32) {}
void FrameBroadcastMsg(u32, const void *, u32) {}
void FrameSetKeyRemap(u32, const u32 *) {}
void UiPrefGetValueMap(u32, const PrefMapping ** table, u32 * count) {
    static constexpr PrefMapping SAME[] = {{0, 0}};
    *table = SAME;
    *count = 1;
}
u32         GcGetAccountTerritory() { return 0; }
bool        GcSendAccountPrefs(u32, const void *) { return false; }
void        CharSendPrefs(u32, const void *) {}
const u32 * ConstKeyGetDefaultMap() {
    static constexpr u32 UNBOUND[KEYS] = {};
    return UNBOUND;
}
bool LangIsTextLanguage(u32) { return true; }
bool LangIsAudioLanguage(u32) { return true; }
u32  LangDefaultAudioLanguage(u32 language) { return language; }

class Startup : public testing::Test {
protected:
    Startup() {
        for (const char * name : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_RUNTIME_DIR", "HOME"})
            setenv(name, m_folder.Path().c_str(), 1);
        ParamParse();
    }
    // The whole life, with quit asked for as soon as all is up.
    std::vector<std::string> Live() {
        MainStartup();
        std::thread player([] {
            while (!s_isUp && !ExeHasQuit()) ExeSleep(1);
            EventQuit();
        });
        ExeRun();
        player.join();
        MainShutdown();
        return s_calls;
    }
    TestFolder m_folder;
};

using Calls = std::vector<std::string>;

static const Calls OPENING = {"DnSetEnabled", "DnOpen"};
static const Calls CREATING = {"TextSetStringTable", "ModelSetCacheRetain", "DnStart",
                               "CpsInitialize",      "GcInitialize",        "UiInitialize"};
static const Calls SOUND = {"SndLoadCategories", "SndLoadReverbPresets", "SndStart"};
static const Calls ENDING = {"UiShutdown",    "AgentsClear", "GcShutdown", "CpsShutdown",
                             "ModelShutdown", "SndShutdown", "DnShutdown"};

static Calls Join(std::initializer_list<Calls> parts) {
    Calls all;
    for (const Calls & part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
}

TEST_F(Startup, BringsAllUpAndDownInOrder) {
    ParamSetString(PARAM_STRING_EMAIL, u"player@example.invalid");
    ParamSetString(PARAM_STRING_PASSWORD, u"secret");
    ParamSetString(PARAM_STRING_CHARACTER, u"A name that is far longer than allowed");
    EXPECT_EQ(Live(), Join({OPENING, CREATING, SOUND, {"UiCreateRoot", "DnCloseSplash"}, ENDING}));
    EXPECT_EQ(StrCmp(s_record.email, u"player@example.invalid"), 0);
    EXPECT_EQ(StrCmp(s_record.password, u"secret"), 0);
    EXPECT_EQ(StrLen(s_record.character), 19u);
}

TEST_F(Startup, SwitchesChooseSoundDetailAndServer) {
    ParamSetString(PARAM_STRING_AUTH_SRV, u"127.0.0.1");
    ParamSetFlag(PARAM_FLAG_MUTE, 1);
    ParamSetFlag(PARAM_FLAG_SND_ASIO, 1);  // the first match wins
    ParamSetFlag(PARAM_FLAG_LOD_FULL, 1);
    EXPECT_EQ(Live(),
              Join({{"GcSetAuthServer"},
                    OPENING,
                    CREATING,
                    {"SndSetOutputMode"},
                    SOUND,
                    {"UiCreateRoot", "ModelSuppressAnimLod", "ModelSuppressImpostors", "DnCloseSplash"},
                    ENDING}));
}

TEST_F(Startup, ExitSwitchEndsBeforeAnythingOpens) {
    ParamSetFlag(PARAM_FLAG_EXIT, 1);
    EXPECT_EQ(Live(), Calls());
}

TEST_F(Startup, DiagnosticsRunAlone) {
    ParamSetFlag(PARAM_FLAG_DIAG, 1);
    EXPECT_EQ(Live(), Calls{"NetDiagRun"});
}

TEST_F(Startup, AnotherInstanceEndsTheStart) {
    s_refuses = "DnOpen";
    EXPECT_EQ(Live(), Join({OPENING, {"DnShutdown"}}));
}

TEST_F(Startup, RefusedConnectionEndsInOrder) {
    s_refuses = "GcInitialize";
    EXPECT_EQ(Live(), Join({OPENING, Calls(CREATING.begin(), CREATING.end() - 1), ENDING}));
}

TEST_F(Startup, ScreensThatCannotStartStopTheRest) {
    s_refuses = "UiInitialize";
    EXPECT_EQ(Live(), Join({OPENING, CREATING, ENDING}));
}

// What was changed a moment before the end is there at the next start.
TEST_F(Startup, PreferencesSurviveARestart) {
    char16_t path[HOST_PATH_CHARS];
    ASSERT_NE(HostPathFromSystem(path, HOST_PATH_CHARS, m_folder.File("Qv.dat").c_str()), 0u);
    s_archivePath = path;
    const pid_t former = fork();
    if (!former) {
        s_inUi = [] {
            PrefSetValue(PREF_VALUE_VOL_MUSIC, 12);
            PrefSetString(PREF_STRING_EMAIL, u"player@example.invalid");
        };
        Live();
        ExeIoShutdown();
        _exit(0);
    }
    int status;
    ASSERT_EQ(waitpid(former, &status, 0), former);
    EXPECT_EQ(status, 0);
    Live();
    EXPECT_EQ(s_record.volMusic, 12u);
    EXPECT_EQ(StrCmp(s_record.email, u"player@example.invalid"), 0);
}
