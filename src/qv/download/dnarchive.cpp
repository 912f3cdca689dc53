// The data archive, from the program's start to its end; and the small windows of who waits for it.
#include "base/archive/arformat.h"
#include "base/archive/exearchive.h"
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
#include "host/system/process.h"
#include "qv/alert/alert.h"
#include "qv/const/constemb.h"
#include "qv/download/dn.h"
#include "qv/download/dnint.h"
#include <utility>

bool DnWindow::Show(f32 part) {
    constexpr u32 PATIENCE_MS = 500;
    if (!m_isBegun) m_startMs = ExeTimeGetMs();
    m_isBegun = true;
    m_part = part;
    if (!m_data && !m_isShown && ExeTimeDiff(ExeTimeGetMs(), m_startMs) < i32{PATIENCE_MS}) return true;
    if (!m_isShown)
        OsWindowCreate(this, ConstTextEmbGet(CONST_TEXT_INSTALL_FIRST), WIDTH, HEIGHT, m_isClosable);
    m_isShown = true;
    if (!OsWindowGetHandle(this)) return !m_isClosable || !m_wasOpen;  // without a screen there is none
    m_wasOpen = true;
    OsWindowRedraw(this);
    while (HostMessageIsPending() && OsWindowPump(false)) {
    }
    return !m_isClosable || OsWindowGetHandle(this);
}

void DnWindow::OnPaint(u8 * bits, u32 width) {
    constexpr i32 MARGIN = 16, LINE = 16;
    constexpr u32 TEXT = 0x1B1B1B, FRAME = 0xB4B4B4, BAR = 0x2A66B0;
    const OsBitmap picture = {bits, width, {0, 0, WIDTH, HEIGHT}};
    const HostRect frame = {MARGIN, MARGIN + 3 * LINE / 2, WIDTH - MARGIN, HEIGHT - MARGIN};
    HostRect bar = RectInset(frame, 2);
    bar.right = bar.left + static_cast<i32>(static_cast<f32>(bar.Width()) * m_part);
    if (!m_hasFont) OsWindowAddFont(this, LINE, false, false);
    m_hasFont = true;
    OsWindowDrawText(this, 0, TEXT, {MARGIN, MARGIN, WIDTH - MARGIN, MARGIN + LINE}, 0, m_text, nullptr);
    OsDrawFrame(picture, frame, FRAME);
    OsDrawFill(picture, bar, BAR);
}

static HArchive s_archive;
static bool s_wasEmpty;
static bool s_isUnwanted;

bool DnArchiveWasEmpty() { return s_wasEmpty; }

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
    AlertStartupError(text);
}

static DnWindow * s_repair;

static HArchive OpenRepaired(const char16_t * path, u32 * error) {
    DnWindow window("Repairing the game's content ...");
    s_repair = &window;
    return FileOpenArchive(
        path, FILE_OPEN_READ | FILE_OPEN_WRITE | FILE_OPEN_PRIVATE, error,
        [](u32 done, u32 all) { s_repair->Show(static_cast<f32>(done) / static_cast<f32>(all)); });
}

static void GetArchivePath(char16_t (&path)[MAX_PATH]) {
    PathGetProgramDir(path, ArrayLength(path));
    StrAppend(path, ProductGetShortName(), ArrayLength(path));
    StrAppend(path, u".dat", ArrayLength(path));
}

static bool OpenArchive() {
    char16_t path[MAX_PATH];
    u32 error;
    GetArchivePath(path);
    s_archive = OpenRepaired(path, &error);
    if (!s_archive) {
        SayNoArchive(path, error);
        return false;
    }
    FileSetDefaultArchive(s_archive);
    TArray<DirRecord> ids;
    ExeArchiveListIds(FileGetObject(s_archive), &ids);
    s_wasEmpty = ids.Count() <= 1;  // the settings at most
    return true;
}

bool DnOpen() {
    const char * const title = ConstTextEmbGet(CONST_TEXT_INSTALL_FIRST);
    if (!OsPatchApply()) return false;
    switch (OsSingleInstance(ProductGetName())) {
    case OS_INSTANCE_FIRST: return !OsPatchRelaunchIfReplaced() && OpenArchive();
    case OS_INSTANCE_SHOWN: HostProcessWriteError(PRODUCT_NAME " runs already."); break;
    case OS_INSTANCE_OTHER_DESKTOP:
        OsMessageBox(title, PRODUCT_NAME " runs already, on another desktop.");
        break;
    case OS_INSTANCE_HANGS: OsMessageBox(title, ConstTextEmbGet(CONST_TEXT_STILL_RUNNING)); break;
    }
    return false;
}

void DnArchiveDiscard() { s_isUnwanted = true; }

void DnArchiveClose() {
    char16_t path[MAX_PATH];
    if (!s_archive) return;
    FileSetDefaultArchive(nullptr);
    HandleClose(std::exchange(s_archive, nullptr));
    GetArchivePath(path);
    if (s_isUnwanted) PathDeleteFile(path);
}
