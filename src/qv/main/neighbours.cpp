// Stand-ins, under the neighbours' own names, for what start-up and preferences ask of subsystems that
// have not moved in. Each answers as its owner would on a machine without it.
#include "qv/main/neighbours.h"
#include "base/archive/file.h"
#include "base/os/dialog/osdialog.h"
#include "base/os/dialog/osdraw.h"
#include "base/os/exe/error.h"
#include "base/os/exe/instance.h"
#include "base/os/install/install.h"
#include "base/os/install/patch.h"
#include "base/os/system/ansi.h"
#include "base/os/system/exetime.h"
#include "base/os/system/path.h"
#include "base/os/system/sysinfo.h"
#include "base/rtl/log.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "engine/event/event.h"
#include "engine/gr/core/grdev.h"
#include "host/system/file.h"
#include "qv/main/maincli.h"
#include "qv/param/param.h"
#include "qv/pref/prapi.h"
#include <algorithm>
#include <utility>

// --- Texts

struct ConstTextRow {
    u32          text;
    const char * english;
};

static constexpr ConstTextRow TEXTS[] = {
    {CONST_TEXT_STILL_RUNNING,
     "Thalvenar is still running and does not end. Please end it, or restart the machine."},
    {27, "Thalvenar"},
    {28, "&Location"},
    {29, "&Folders"},
    {30, "Select installation folder"},
    {31, "Invalid folder name"},
    {32, "Error: unable to create folder."},
    {33, "OK"},
    {34, "Cancel"},
    {35, "C:\\Program Files"},
    {36, "Thalvenar Web Site"},
    {37, "Thalvenar Support Web Site"},
    {38, "https://www.thalvenar.invalid/"},
    {39, "https://www.thalvenar.invalid/support/support.html"},
    {40, "The location you've chosen to install Thalvenar is on a disk that doesn't have enough free space.\n"
         "    Required:  %u MB\n    Available: %u MB\n\n"
         "Please choose an alternate location or free additional disk space to proceed with installation."},
    {41, "Uninstall Successful"},
};

const char * ConstTextEmbGet(u32 text) {
    if (text - CONST_TEXT_ERROR_FIRST < ERROR_TEXTS) return ErrorGetText(text - CONST_TEXT_ERROR_FIRST);
    for (const ConstTextRow & row : TEXTS)
        if (row.text == text) return row.english;
    return "";
}

// --- Content and installation

static HArchive s_archive;

const char16_t * NetDiagGetLogName() { return u"NetworkDiag.log"; }
void             NetDiagRun(const char16_t *) {}
void             DnSetEnabled(bool) {}

static const char * WhyNoArchive(u32 error) {
    switch (error) {
    case FILE_ERROR_ACCESS: return "You may not write to it, or to its folder.";
    case FILE_ERROR_SHARING: return "Another program is using it.";
    case FILE_ERROR_BAD_CONTENT: return "It is damaged. Please delete it, and start the game again.";
    default: return "It cannot be found, and cannot be made.";
    }
}

static void SayNoArchive(const char16_t * path, u32 error) {
    char place[4 * MAX_PATH], text[5 * MAX_PATH];
    if (!HostPathToSystem(place, sizeof(place), path)) StrWideToAnsi(place, path, sizeof(place));
    LogMsg(LOG_ERROR, "Unable to open archive '%S' (%u)", path, error);
    StrPrintfA(text, sizeof(text), "The game's content cannot be opened:\n%s\n%s",
               static_cast<const char *>(place), WhyNoArchive(error));
    MainRefuseStart(text);
}

// The repair of damaged content reads all of it. Who waits for that sees how far it is.
class CRepairWindow final : public OsWindow {
public:
    void Show(u32 done, u32 all) {
        constexpr u32 PATIENCE_MS = 500;
        if (!done) m_startMs = ExeTimeGetMs();
        if (!m_data && ExeTimeDiff(ExeTimeGetMs(), m_startMs) < i32{PATIENCE_MS}) return;
        if (!m_data) OsWindowCreate(this, ConstTextEmbGet(CONST_TEXT_INSTALL_FIRST), WIDTH, HEIGHT, false);
        m_part = static_cast<f32>(done) / static_cast<f32>(all);
        OsWindowRedraw(this);
        while (HostMessageWaiting() && OsWindowPump(false)) {
        }
    }

private:
    static constexpr i32 WIDTH = 320, HEIGHT = 72, MARGIN = 16, LINE = 16;

    void OnPaint(u8 * bits, u32 width) override {
        constexpr u32   TEXT = 0x1B1B1B, FRAME = 0xB4B4B4, BAR = 0x2A66B0;
        const OsPicture picture = {bits, width, {0, 0, WIDTH, HEIGHT}};
        const HostRect  frame = {MARGIN, MARGIN + 3 * LINE / 2, WIDTH - MARGIN, HEIGHT - MARGIN};
        HostRect        bar = RectInset(frame, 2);
        bar.right = bar.left + static_cast<i32>(static_cast<f32>(bar.Width()) * m_part);
        if (!m_hasFont) OsWindowAddFont(this, LINE, false, false);
        m_hasFont = true;
        OsWindowDrawText(this, 0, TEXT, {MARGIN, MARGIN, WIDTH - MARGIN, MARGIN + LINE}, 0,
                         "Repairing the game's content ...", nullptr);
        OsDrawFrame(picture, frame, FRAME);
        OsDrawFill(picture, bar, BAR);
    }

    u32  m_startMs = 0;
    f32  m_part = 0;
    bool m_hasFont = false;
};

static CRepairWindow * s_repair;

static HArchive OpenRepaired(const char16_t * path, u32 * error) {
    CRepairWindow window;
    s_repair = &window;
    return FileOpenArchive(path, FILE_OPEN_READ | FILE_OPEN_WRITE, error,
                           [](u32 done, u32 all) { s_repair->Show(done, all); });
}

static bool OpenArchive() {
    char16_t path[MAX_PATH];
    u32      error;
    PathGetProgramDir(path, ArrayLength(path));
    StrAppend(path, ProductGetShortName(), ArrayLength(path));
    StrAppend(path, u".dat", ArrayLength(path));
    s_archive = OpenRepaired(path, &error);
    if (s_archive)
        FileSetDefaultArchive(s_archive);
    else
        SayNoArchive(path, error);
    return s_archive != nullptr;
}

bool DnOpen() {
    bool timedOut = false;
    if (!OsPatchApply()) return false;
    if (!OsSingleInstance(ProductGetName(), &timedOut)) return OpenArchive();
    if (timedOut)
        OsMessageBox(ConstTextEmbGet(CONST_TEXT_INSTALL_FIRST), ConstTextEmbGet(CONST_TEXT_STILL_RUNNING));
    return false;
}

bool DnStart(bool, bool, bool, bool, bool) { return true; }
void DnCloseSplash() {}

void DnShutdown() {
    if (!s_archive) return;
    FileSetDefaultArchive(nullptr);
    HandleClose(std::exchange(s_archive, nullptr));
}

DnInstallAnswer DnInstallDialog(const char16_t *, bool uninstall, bool) {
    if (!uninstall) return DN_INSTALL_CONTINUE;
    const bool isSure =
        OsAskBox(InStrGet(IN_TEXT_PRODUCT), "Remove Thalvenar and its data from this computer?",
                 InStrGet(IN_TEXT_OK), InStrGet(IN_TEXT_CANCEL));
    return isSure ? DN_INSTALL_UNINSTALL : DN_INSTALL_QUIT;
}

// --- Sound, models, agents, looks, servers

void SndSetOutputMode(SndOutputMode) {}
void SndSetGlobalVar(u32, u32) {}
void SndLoadCategories(const char16_t *) {}
void SndLoadReverbPresets(const char16_t *) {}
void SndStart(u32) {}
void SndSetAppActive(bool) {}
void SndShutdown() {}
void CpsInitialize() {}
void CpsShutdown() {}
void AgentsClear(u32) {}
void GcSetAuthServer(const char16_t *) {}
bool GcInitialize(u16) { return true; }
void GcShutdown() {}
u16  FcGetClientPort() { return 6112; }

// --- Interface and preferences

// The settings cap what is asked for. A display that paces the frames itself needs no second clock.
void UiSetFrameRateLimit(u32 framesPerSecond) {
    constexpr u32 BEST = 400, LEAST = 15, USUAL_REFRESH = 60;
    enum {
        LIMIT_30 = 1,
        LIMIT_60,
        LIMIT_REFRESH
    };
    const bool hasDevice = GrDeviceIsCreated();
    const u32  reported = hasDevice ? GrDeviceGetMetric(nullptr, GR_METRIC_REFRESH_RATE) : 0;
    const u32  refresh = reported ? reported : USUAL_REFRESH;
    u32        rate = framesPerSecond ? framesPerSecond : BEST;
    if (const u32 cap = ParamGetValue(PARAM_VALUE_FPS))
        rate = std::min(rate, cap);
    else if (const i32 limit = PrefGetEnum(PREF_ENUM_FPS_LIMIT))
        rate = std::min(rate, limit == LIMIT_30 ? 30 : limit == LIMIT_60 ? 60 : refresh);
    rate = std::clamp(rate, LEAST, BEST);
    const bool isPaced = hasDevice && GrDeviceGetMetric(nullptr, GR_METRIC_VERTICAL_SYNC) &&
                         rate >= refresh && !HostWindowIsMinimized(GrDeviceGetWindow(nullptr));
    EventSetFrameRateLimit(isPaced ? 0 : rate);
}

void UiPrefGetValueMap(u32, const PrefMapping ** table, u32 * count) {
    static constexpr PrefMapping SAME[] = {{0, 0}};
    *table = SAME;
    *count = ArrayLength(SAME);
}

u32  GcGetAccountTerritory() { return 0; }
bool GcSendAccountPrefs(u32, const void *) { return false; }
void CharSendPrefs(u32, const void *) {}

const u32 * ConstKeyGetDefaultMap() {
    static constexpr u32 UNBOUND[KEYS] = {};
    return UNBOUND;
}

bool LangIsTextLanguage(u32 language) { return language != 7; }
bool LangIsAudioLanguage(u32 language) { return language <= 5 || language == 7; }

u32 LangDefaultAudioLanguage(u32 language) {
    if (LangIsAudioLanguage(language)) return language;
    const u32 users = OsGetUserLanguage();
    return LangIsAudioLanguage(users) ? users : 0;
}
