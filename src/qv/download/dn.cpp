#include "qv/download/dn.h"
#include "base/archive/file.h"
#include "base/os/dialog/osdialog.h"
#include "base/os/dialog/osdraw.h"
#include "base/os/exe/instance.h"
#include "base/os/install/install.h"
#include "base/os/install/patch.h"
#include "base/os/system/ansi.h"
#include "base/os/system/exetime.h"
#include "base/os/system/path.h"
#include "base/rtl/log.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "host/system/file.h"
#include "net/services/netconfig.h"
#include "qv/const/constemb.h"
#include "qv/main/maincli.h"
#include "qv/main/neighbours.h"
#include <algorithm>
#include <utility>
#include <vector>

// --- the archive

static HArchive s_archive;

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

// --- downloads: everything is there already

u16  FcGetClientPort() { return NetConfigGetClientPort(); }
void DnSetEnabled(bool) {}
bool DnStart(bool, bool, bool, bool, bool) { return true; }
void DnCloseSplash() {}
void DnRequestFiles(u32, const u32 *, u32) {}
void DnRequestBaseFiles() {}
void DnCancelAll() {}
// Nothing is fetched yet: a manifest is complete when all of it is in the archive.
struct Manifest {
    DnManifestProc proc;
    void *         user;
    bool           isComplete;
};
static std::vector<Manifest> s_manifests;

void DnRequestManifest(u32 count, const u32 * fileIds, DnManifestProc proc, void * user) {
    const auto exists = [](u32 id) { return !id || FileExists(nullptr, id); };
    s_manifests.push_back({proc, user, std::all_of(fileIds, fileIds + count, exists)});
}
void DnCancelManifest(DnManifestProc proc, void * user) {
    std::erase_if(s_manifests, [=](const Manifest & one) { return one.proc == proc && one.user == user; });
}
void DnSetMode(u32) {}
void DnUpdate() {
    for (const Manifest & manifest : std::exchange(s_manifests, {}))
        manifest.proc(manifest.user, manifest.isComplete);
}
bool DnIsBusy() { return false; }
void DnTrackBegin(u32, u32) {}
void DnTrackEnd() {}
void DnGetProgress(DnProgress * progress) { *progress = {0, 100, DN_STATE_DONE, 0, 0, 0}; }
u32  DnGetBytesLeft() { return 0; }
