/*
 * Takes the program from process start to its exit code. MainRun installs crash and termination
 * handling, lets MainStartup prepare the services and hand a StartRecord to the event loop, waits
 * in ExeRun, and then closes what remains. The record reaches MainCreateHandler as the data of the
 * first event and goes on to the user interface. A failed step requests a quit instead of exiting,
 * so cleanup still runs. It has two stages: MainOnShutdownEvent for what the first event started,
 * then MainShutdown for the content download and the log queue.
 */
#include "qv/main/maincli.h"
#include "base/archive/file.h"
#include "base/os/dialog/crashsend.h"
#include "base/os/dialog/osdialog.h"
#include "base/os/exe/error.h"
#include "base/os/exe/exethread.h"
#include "base/os/exe/ops.h"
#include "base/os/input/osinput.h"
#include "base/os/install/install.h"
#include "base/os/system/ansi.h"
#include "base/os/system/appinfo.h"
#include "base/os/system/path.h"
#include "base/os/system/sysinfo.h"
#include "base/rtl/hash.h"
#include "base/rtl/log.h"
#include "base/rtl/memreport.h"
#include "base/rtl/product.h"
#include "base/rtl/prop.h"
#include "base/rtl/random.h"
#include "base/rtl/space.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "base/services/url.h"
#include "engine/agent/agent.h"
#include "engine/event/event.h"
#include "engine/gr/core/grdev.h"
#include "engine/model/model.h"
#include "engine/sound/sound.h"
#include "engine/text/text.h"
#include "host/system/process.h"
#include "host/system/relaunch.h"
#include "host/system/terminationsignal.h"
#include "host/window/programname.h"
#include "host/window/window.h"
#include "net/diaglib/netdiag.h"
#include "qv/alert/alert.h"
#include "qv/char/chcli.h"
#include "qv/composite/cps.h"
#include "qv/const/constemb.h"
#include "qv/const/consttext.h"
#include "qv/download/dn.h"
#include "qv/net/cli/gc.h"
#include "qv/param/param.h"
#include "qv/pref/prapi.h"
#include "qv/state/topic.h"
#include "qv/ui/uiapi.h"

static constexpr u32 FPS_INACTIVE = 60;
static constexpr u32 FPS_UNLIMITED = 0;  // limited by the settings only
static constexpr u32 TERRITORIES = 7;
static constexpr u32 SOUND_CATEGORIES_FILE = 175192;
static constexpr u32 SOUND_ENVIRONMENTS_FILE = 175191;

static LogReader * s_logQueue;
// True from just before DnOpen until MainShutdown; it decides whether DnShutdown is due.
static bool s_downloadStarted;
// Starts as false, which matches the FPS_INACTIVE limit that MainCreateHandler sets, so the first
// activation is a real change and lifts the limit.
static bool s_appActive;

// --- application events -------------------------------------------------------------------------------

static void MainSetActive(bool isActive) {
    // Several events can report the same state, such as a focus event and EVENT_ACTIVATE_APP in
    // full screen, so a repeated state is ignored here.
    if (isActive == s_appActive) return;
    s_appActive = isActive;
    SndSetAppActive(isActive);
    UiSetFrameRateLimit(isActive ? FPS_UNLIMITED : FPS_INACTIVE);
}

static void MainOnActivate(const EventHdr *, const void *) { MainSetActive(true); }
static void MainOnDeactivate(const EventHdr *, const void *) { MainSetActive(false); }

// In full screen, the program counts as active while any of its windows has the focus. In window mode, the focus
// events above decide.
static void MainOnActivateChange(const EventHdr *, const void * data) {
    if (GrDeviceIsCreated() && GrDeviceGetMode(GR_DEFAULT_DEVICE) == GR_MODE_FULL_SCREEN)
        MainSetActive(*static_cast<const u32 *>(data));
}

// Sets the limit again although the state is unchanged. MainSetActive could not do this, because
// it returns early in that case.
static void MainOnFrameRateRefresh(const EventHdr *, const void *) {
    UiSetFrameRateLimit(s_appActive ? FPS_UNLIMITED : FPS_INACTIVE);
}

static void MainOnShutdownEvent(const EventHdr *, const void *) {
    // PrefInit was given GcSendAccountPrefs and CharSendPrefs, so the flush has to come before
    // GcShutdown.
    PrefFlushNow();
    // Hide the window immediately: if the player restarts the game during shutdown, the new instance waits for this
    // one to end.
    if (GrDeviceIsCreated()) HostWindowShow(GrDeviceGetWindow(GR_DEFAULT_DEVICE), false);
    // The user interface closes before the agents, connection, composites and models beneath it.
    // This handler is set before those are started, so after an early quit it may also meet
    // services that never ran.
    UiShutdown();
    AgentRemoveAll();
    GcShutdown();
    CpsShutdown();
    ModelShutdown();
    SndDestroy();
}

// --- the first event ----------------------------------------------------------------------------------

static void MainSeedRandom() {
    // Mixes both halves of the time with a shifted copy, then hashes each seed so that close start
    // times give unlike seeds. For time 0x100000002, low is 2 and high is 1, so secondSeed is
    // 0xFFFFFFFC and firstSeed is 0x400000 ^ 0xFFFFFFFD = 0xFFBFFFFD.
    const u64 time = TimeGetRealTime();
    const u32 low = static_cast<u32>(time), high = static_cast<u32>(time >> 32);
    const u32 secondSeed = ~high ^ low;
    const u32 firstSeed = static_cast<u32>(time >> 10) ^ ~low;
    RandomSeed(HashBytes(&firstSeed, sizeof(firstSeed)), HashBytes(&secondSeed, sizeof(secondSeed)));
}

// The first switch found in table order wins: with PARAM_FLAG_MUTE and PARAM_FLAG_DSOUND both
// given, the device is SND_DEVICE_MUTE. Without a switch, nothing is set. PARAM_FLAG_SND_FAST_BUF
// sets its variable but leaves the device type alone.
static void MainSetSoundDevice() {
    static constexpr struct {
        u32 flag;
        u32 globalVariable;    // 0: sets no variable
        SndDeviceType device;  // SND_DEVICE_AUTO: stays as it is
    } OUTPUTS[] = {
        {PARAM_FLAG_NO_SOUND, 0, SND_DEVICE_NONE},
        {PARAM_FLAG_MUTE, 0, SND_DEVICE_MUTE},
        {PARAM_FLAG_DSOUND, 0, SND_DEVICE_DSOUND},
        {PARAM_FLAG_SND_ASIO, SND_VAR_ASIO, SND_DEVICE_MIXER},
        {PARAM_FLAG_SND_WINMM, SND_VAR_WINMM, SND_DEVICE_MIXER},
        {PARAM_FLAG_SND_FAST_BUF, SND_VAR_FAST_BUFFER, SND_DEVICE_AUTO},
    };
    for (const auto & output : OUTPUTS) {
        if (!ParamGetFlag(output.flag)) continue;
        if (output.globalVariable) SndSetGlobalVar(output.globalVariable, 1);
        if (output.device != SND_DEVICE_AUTO) SndSetDeviceType(output.device);
        return;
    }
}

static void MainStartSound() {
    char16_t path[FILE_ID_MAX_PATH];
    // The output device, categories and environments are all set before SndInit.
    MainSetSoundDevice();
    FileIdToPath(SOUND_CATEGORIES_FILE, path);
    SndLoadCategories(path);
    FileIdToPath(SOUND_ENVIRONMENTS_FILE, path);
    SndLoadEnvironments(path);
    constexpr u32 RANDOM_SEED = 0;
    SndInit(RANDOM_SEED);
    SndSetAppActive(s_appActive);  // a window that opens in the background gets no focus event
}

static bool MainStartDownload() {
    // Both switches lead to the same repair mode. MainIsInstalled has its answer by now, because
    // MainInstallCheck ran in MainInitialize, before the event loop was created.
    const bool isRepairing = ParamGetFlag(PARAM_FLAG_UPDATE) || ParamGetFlag(PARAM_FLAG_REPAIR);
    return DnStart(!MainIsInstalled(), ParamGetFlag(PARAM_FLAG_IMAGE), isRepairing,
                   ParamGetFlag(PARAM_FLAG_FQDN));
}

static void MainCreateHandler(const EventHdr *, const void * data) {
    const auto * create = static_cast<const EventCreate *>(data);
    StartRecord record = {};
    // The start data follow the event header directly. The smaller size is copied, so shorter data
    // leave the remaining fields zero, and longer data cannot write past the record.
    MemCopy(&record, create + 1, std::min<usize>(create->bytes, sizeof(record)));

    // The handlers are set before the first step that can call EventQuit, so that
    // MainOnShutdownEvent is in place to handle it.
    EventSetHandler(EVENT_QUIT, MainOnShutdownEvent);
    EventSetHandler(EVENT_ACTIVATE_APP, MainOnActivateChange);
    EventSetHandler(EVENT_FOCUS_GAINED, MainOnActivate);
    EventSetHandler(EVENT_FOCUS_LOST, MainOnDeactivate);
    EventSetHandler(EVENT_TIME, MainOnFrameRateRefresh);
    EventSetFrameRateLimit(FPS_INACTIVE);
    MainSeedRandom();
    TextSetSecurity(CONST_TEXTS, ConstTextGetStringTable());
    ModelSetCacheRetain(true);
    // The cast turns negative numbers into large ones, so one comparison finds both kinds of
    // invalid territory: -1 becomes 4294967295, which is not below 7, and the preference replaces
    // it.
    if (static_cast<u32>(InGetTerritory()) >= TERRITORIES) InSetTerritory(PrefGetValue(PREF_VALUE_TERRITORY));

    // EventQuit only requests the end, so the return is needed to keep the later steps from
    // running.
    if (!MainStartDownload()) return EventQuit();
    CpsInitialize();
    if (!GcInitialize(FcGetClientPort())) return EventQuit();
    TopicsRegister();
    const bool isShown = UiInitialize(record);
    MemWipe(record.password, sizeof record.password);  // otherwise a crash report might contain it
    if (!isShown) return;                              // it has reported the error, and ends the program
    MainStartSound();
    UiCreateRoot();
    if (ParamGetFlag(PARAM_FLAG_LOD_FULL)) {
        ModelSuppressAnimLod(true);
        ModelSuppressImpostors(true);
    }
    // Comes last, so the splash stays up until the root of the user interface has been created.
    DnCloseSplash();
}

// --- start-up -----------------------------------------------------------------------------------------

void MainFillStartRecord(StartRecord * record) {
    *record = {};  // clears the rest of the text buffers, too: the record may be written to a file
    const char16_t *const email = ParamGetString(PARAM_STRING_EMAIL),
                          *const character = ParamGetString(PARAM_STRING_CHARACTER),
                          *const saved = PrefGetString(PREF_STRING_EMAIL);
    // An address from the command line takes precedence over the saved one.
    StrCopy(record->email, *email ? email : saved, ArrayLength(record->email));
    StrCopy(record->password, ParamGetString(PARAM_STRING_PASSWORD), ArrayLength(record->password));
    // Without an email switch, the record holds the saved address and this is true. With a switch
    // for another account and no character switch, it is false, and the character stays empty
    // instead of naming one of the saved account. Upper and lower case count as equal.
    const bool isSavedAccount =
        !StrCmpI(record->email, saved);  // the saved character belongs to the saved account
    StrCopy(record->character,
            *character || !isSavedAccount ? character : PrefGetString(PREF_STRING_SECURITY_CHARACTER_NAME),
            ArrayLength(record->character));
    record->postProcess = PrefGetFlag(PREF_FLAG_POST_PROCESS);
    record->reflections = static_cast<u32>(PrefGetEnum(PREF_ENUM_REFLECTIONS));
    record->shadowQuality = static_cast<u32>(PrefGetEnum(PREF_ENUM_SHADOW_QUALITY));
    record->terrainQuality = static_cast<u32>(PrefGetEnum(PREF_ENUM_TERRAIN_QUALITY));
    record->textureLod = PrefGetValue(PREF_VALUE_TEXTURE_LOD);
    record->noLod = PrefGetFlag(PREF_FLAG_NO_LOD);
    record->volMaster = PrefGetValue(PREF_VALUE_VOL_MASTER);
    record->volMusic = PrefGetValue(PREF_VALUE_VOL_MUSIC);
    record->volBackground = PrefGetValue(PREF_VALUE_VOL_BACKGROUND);
    record->volEffect = PrefGetValue(PREF_VALUE_VOL_EFFECT);
    record->volDialog = PrefGetValue(PREF_VALUE_VOL_DIALOG);
    record->volUi = PrefGetValue(PREF_VALUE_VOL_UI);
    record->soundQuality = PrefGetValue(PREF_VALUE_SOUND_QUALITY);
    record->soundEax = PrefGetFlag(PREF_FLAG_SOUND_EAX);
    record->soundGlobalFocus = PrefGetFlag(PREF_FLAG_SOUND_GLOBAL_FOCUS);
    record->soundHardware3d = PrefGetFlag(PREF_FLAG_SOUND_HARDWARE_3D);
    record->soundOptimizeStereo = PrefGetFlag(PREF_FLAG_SOUND_OPTIMIZE_STEREO);
    // Sampled once: the three keys must be held down together at the moment the record is filled.
    record->displayReset = OsIsKeyDown(OS_KEY_ALT) && OsIsKeyDown(OS_KEY_CTRL) && OsIsKeyDown(OS_KEY_SHIFT);
}

static void MainHidePassword(void * startData, u32 bytes) {
    // Shorter data cannot hold a whole StartRecord, so the password's offset could lie outside
    // them.
    if (bytes < sizeof(StartRecord)) return;
    MemZero(static_cast<u8 *>(startData) + offsetof(StartRecord, password), sizeof(StartRecord::password));
}

static void MainSetInstallTexts() {
    const char * texts[IN_TEXTS];
    // Installer text i is the constant CONST_TEXT_INSTALL_FIRST + i, so these constants must stay
    // consecutive and in the installer's order.
    for (u32 i = 0; i < IN_TEXTS; ++i) texts[i] = ConstTextEmbGet(CONST_TEXT_INSTALL_FIRST + i);
    InInitialize(texts);
}

static void MainRunDiagnostics(const char16_t * dataFolder) {
    char16_t path[MAX_PATH];
    PathCombine(path, dataFolder, NetDiagGetLogName(), ArrayLength(path));
    NetDiagRun(path, ParamGetString(PARAM_STRING_AUTH_SRV));
}

// Other users of this machine can read the arguments of a process.
static void MainHidePasswordArgument() {
    // HostProcessHideArg takes narrow text, which needs a second copy of the password; that copy
    // is wiped below. An empty password means there is no argument to hide.
    char password[1024];
    StrWideToAnsi(password, ParamGetString(PARAM_STRING_PASSWORD), ArrayLength(password));
    if (password[0]) HostProcessHideArg(password);
    MemWipe(password, sizeof password);
}

// Without its own path, the program would search and create its files in the current folder.
static bool MainCheckPath() {
    char16_t modulePath[MAX_PATH];
    if (PathGetModuleFile(modulePath, ArrayLength(modulePath))) return true;
    AlertStartupError("The path of the game's folder is too long. Please move the game to a shorter one.");
    return false;
}

static bool MainSetAuthServer() {
    const char16_t * const address = ParamGetString(PARAM_STRING_AUTH_SRV);
    // Without the switch the address is empty, which counts as success and leaves the server
    // setting untouched.
    if (!address[0] || GcSetAuthServer(address)) return true;
    AlertStartupError("-authsrv takes an address in numbers, such as 127.0.0.1:6112.");
    return false;
}

// All steps before the event loop. False: quit.
static bool MainInitialize() {
    PathSetCurrentToProgramDir();
    UrlSetLanguage(static_cast<i32>(OsGetUserLanguage()));
    constexpr u32 NO_FLAGS = 0;
    s_logQueue = LogQueueOpen(NO_FLAGS);
    ExeWatchdogStart(WATCHDOG_HOTKEY, NO_FLAGS);
    ParamParse();
    // Follows ParamParse directly, because it needs the parsed password, and precedes every early
    // return, so the argument is hidden in those cases too.
    MainHidePasswordArgument();
    if (ParamGetFlag(PARAM_FLAG_EXIT) || !MainCheckPath()) return false;

    char16_t dataFolder[MAX_PATH];
    MainSetInstallTexts();
    InGetUserDataPath(dataFolder, ArrayLength(dataFolder));
    OsSetDataFolder(dataFolder);
    if (ParamGetFlag(PARAM_FLAG_DIAG)) {
        MainRunDiagnostics(dataFolder);
        return false;
    }
    // Must precede the opening of the content, because it may start another copy of the program
    // and end this one.
    if (!MainInstallCheck()) return false;
    if (!MainSetAuthServer()) return false;
    // Set before DnOpen, so that MainShutdown also calls DnShutdown after a failed open.
    s_downloadStarted = true;
    DnSetEnabled(true);
    if (!DnOpen()) return false;
    // The preferences must be ready before this function returns true, because MainStartup then
    // fills the start record from them.
    PrefInit({GcSendAccountPrefs, CharSendPrefs, GcGetAccountTerritory});
    return true;
}

void MainStartup() {
    if (!MainInitialize()) return EventQuit();
    StartRecord record;
    MainFillStartRecord(&record);
    // The record becomes the data that MainCreateHandler reads behind its EventCreate header.
    // MainHidePassword goes along as the function that blanks the password in such data.
    EventContextCreateInteractive(MainCreateHandler, sizeof(record), &record, nullptr, MainHidePassword);
    // The user interface has its own copy, and wipes it after use.
    ParamSetString(PARAM_STRING_PASSWORD, u"");
    MemWipe(record.password, sizeof record.password);
}

// Closes only what MainInitialize got as far as opening. The flag and the pointer are reset, so a
// second call does nothing.
void MainShutdown() {
    if (s_downloadStarted) {
        s_downloadStarted = false;
        DnShutdown();
    }
    if (s_logQueue) {
        LogQueueClose(s_logQueue);
        s_logQueue = nullptr;
    }
}

static void MainEnableCrashReports() {
    // The system data are collected now, while the program still runs normally, and handed to the
    // error handler in advance.
    SystemInfoRecord system;
    OsGetSystemInfo(&system);
    ErrorInstall(system, CrashSend);
}

// Prints errors to the terminal, where they are easy to find. Control characters are replaced, because a log line may
// contain text from other players or servers, which a terminal would execute as commands.
static void MainWriteError(u32 severity, const char16_t * text) {
    // A single unit takes up to 3 bytes. A surrogate pair takes 4 bytes for its two units, which
    // is below the 6 reserved for them.
    constexpr u32 MAX_CHAR_BYTES = 3;  // maximum UTF-8 size of a UTF-16 unit
    char16_t printableText[LOG_CHARS];
    char utf8[LOG_CHARS * MAX_CHAR_BYTES];
    if (severity < LOG_ERROR) return;
    StrCopy(printableText, text, ArrayLength(printableText));
    // Replaces 0x01 to 0x1F and 0x7F to 0x9F. Line breaks are among them, so a log entry cannot
    // spread over several lines.
    for (char16_t * c = printableText; *c; ++c)
        if (*c < ' ' || (*c >= 0x7F && *c < 0xA0)) *c = ' ';
    StrToUtf8(utf8, printableText, ArrayLength(utf8));
    HostProcessWriteError(utf8);
}

i32 MainRun() {
    HostProgramSetName(PRODUCT_NAME);
    MainEnableCrashReports();
    HostWatchTerminationSignals([] {
        OsDialogEndAll();  // the event thread may be waiting for a dialog
        EventQuit();
    });
    // A process started just to send a crash report ends here, before the game's own start-up.
    if (CrashSendRunIfRequested()) return 0;
    VerifySetHook(LogVerify);
    LogAddHandler(MainWriteError);
    MainStartup();
    // Waits until a quit is requested, which MainStartup may already have done.
    ExeRun();
    MainShutdown();
    ExeIoShutdown();
    PropDestroyDefault();
    SpaceShutdown();
    // Comes after the shutdown calls, so that memory they release is not reported as leaked.
    MemReportLeaks([](const char * line) { return OsConfirmBox("Memory error", line, "OK", "Cancel"); });
    return AlertGetExitCode();
}
