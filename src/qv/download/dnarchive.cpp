// Opens and closes the data archive, and draws the progress window.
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

// Has to be called again and again while the work runs, since this is also what repaints the
// window and handles its messages. A window that is not closable always yields true; a closable
// one yields false only if it was open before and its handle is gone.
bool DnWindow::ShowProgress(f32 progress) {
    constexpr u32 DELAY_MS = 500;
    // The delay counts from the first call, not from the construction. Unless m_data is set, a
    // call 499 ms after the first still shows nothing, and one after 500 ms opens the window.
    if (!m_hasStarted) m_startMs = ExeTimeGetMs();
    m_hasStarted = true;
    m_progress = progress;
    // Short operations show no window.
    if (!m_data && !m_isShown && ExeTimeDiff(ExeTimeGetMs(), m_startMs) < i32{DELAY_MS}) return true;
    if (!m_isShown)
        OsWindowCreate(this, ConstTextEmbGet(CONST_TEXT_INSTALL_FIRST), WIDTH, HEIGHT, m_isClosable);
    m_isShown = true;
    // The window is created only once, so a missing handle means that it either never opened or
    // was closed since; m_wasEverOpen tells the two apart.
    if (!OsWindowGetHandle(this)) return !m_isClosable || !m_wasEverOpen;  // no window without a screen
    m_wasEverOpen = true;
    OsWindowRedraw(this);
    // Handling messages can close the window, so the handle is tested once more after this loop.
    while (HostMessageIsPending() && OsWindowPump(OS_PUMP_POLL)) {
    }
    return !m_isClosable || OsWindowGetHandle(this);  // false: the user has closed the window
}

void DnWindow::OnPaint(u8 * bits, u32 width) {
    constexpr i32 MARGIN = 16, LINE_HEIGHT = 16, BORDER = 2;
    constexpr u32 FONT = 0, NO_FLAGS = 0;
    constexpr u32 TEXT_COLOR = 0x1B1B1B, FRAME_COLOR = 0xB4B4B4, BAR_COLOR = 0x2A66B0;
    const OsBitmap bitmap = {bits, width, {0, 0, WIDTH, HEIGHT}};
    const HostRect barFrame = {MARGIN, MARGIN + 3 * LINE_HEIGHT / 2, WIDTH - MARGIN, HEIGHT - MARGIN};
    HostRect bar = RectInset(barFrame, BORDER);
    // The frame spans 16 to 304 and the full bar 18 to 302, which is 284 wide. A progress of 0.5
    // gives right = 18 + 142 = 160. Nothing is clamped here, so m_progress has to stay within 0 to
    // 1.
    bar.right = bar.left + static_cast<i32>(static_cast<f32>(bar.Width()) * m_progress);
    if (!m_hasFont) OsWindowAddFont(this, LINE_HEIGHT);
    m_hasFont = true;
    OsWindowDrawText(this, FONT, TEXT_COLOR, {MARGIN, MARGIN, WIDTH - MARGIN, MARGIN + LINE_HEIGHT}, NO_FLAGS,
                     m_text, nullptr);
    OsDrawOutline(bitmap, barFrame, FRAME_COLOR);
    OsDrawFill(bitmap, bar, BAR_COLOR);
}

static HArchive s_archive;
static bool s_wasArchiveEmpty;
static bool s_deleteOnClose;

bool DnArchiveWasEmpty() { return s_wasArchiveEmpty; }

static const char * GetErrorText(u32 error) {
    switch (error) {
    case FILE_ERROR_ACCESS: return "You have no permission to write to this file or its folder.";
    case FILE_ERROR_SHARING: return "Another program is using it.";
    case FILE_ERROR_BAD_CONTENT: return "The file is damaged. Please delete it, and start the game again.";
    default: return "The file does not exist, and cannot be created.";
    }
}

static void ShowOpenError(const char16_t * path, u32 error) {
    // text is MAX_PATH bytes larger than systemPath, which leaves room for the sentences around a
    // long path.
    char systemPath[4 * MAX_PATH], text[5 * MAX_PATH];
    if (!HostPathToSystem(systemPath, sizeof(systemPath), path))
        StrWideToAnsi(systemPath, path, sizeof(systemPath));
    LogMsg(LOG_ERROR, "Unable to open archive '%S' (%u)", path, error);
    StrPrintfA(text, sizeof(text), "The game's content cannot be opened:\n%s\n%s",
               static_cast<const char *>(systemPath), GetErrorText(error));
    AlertStartupError(text);
}

// The progress callback captures nothing and gets only two counts, so it reaches the window
// through this pointer. The window is a local variable of OpenAndRepair, so the pointer is valid
// only while that function runs.
static DnWindow * s_repairWindow;

static HArchive OpenAndRepair(const char16_t * path, u32 * error) {
    DnWindow window("Repairing the game's content ...");
    s_repairWindow = &window;
    return FileOpenArchive(
        path, FILE_OPEN_READ | FILE_OPEN_WRITE | FILE_OPEN_PRIVATE, error, [](u32 doneCount, u32 totalCount) {
            // Both counts are converted before the division: as integers, 30 of 120 would give 0
            // instead of 0.25.
            s_repairWindow->ShowProgress(static_cast<f32>(doneCount) / static_cast<f32>(totalCount));
        });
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
    s_archive = OpenAndRepair(path, &error);
    if (!s_archive) {
        ShowOpenError(path, error);
        return false;
    }
    FileSetDefaultArchive(s_archive);
    TArray<DirRecord> fileRecords;
    ExeArchiveListIds(FileGetObject(s_archive), &fileRecords);
    s_wasArchiveEmpty = fileRecords.Count() <= 1;  // it may contain the settings
    return true;
}

bool DnOpen() {
    const char * const title = ConstTextEmbGet(CONST_TEXT_INSTALL_FIRST);
    if (!OsPatchApply()) return false;
    switch (OsSingleInstance(ProductGetName())) {
    // If a patched copy was started, the && skips OpenArchive, so this process does not take hold
    // of the archive that the new copy needs.
    case OS_INSTANCE_FIRST: return !OsPatchRelaunchIfReplaced() && OpenArchive();
    case OS_INSTANCE_SHOWN: HostProcessWriteError(PRODUCT_NAME " is already running."); break;
    case OS_INSTANCE_OTHER_DESKTOP:
        OsMessageBox(title, PRODUCT_NAME " is already running on another desktop.");
        break;
    case OS_INSTANCE_HANGS: OsMessageBox(title, ConstTextEmbGet(CONST_TEXT_STILL_RUNNING)); break;
    }
    return false;
}

void DnArchiveDiscard() { s_deleteOnClose = true; }

// A second call does nothing, because std::exchange has cleared s_archive. The default archive is
// reset before the handle closes, so that it never refers to a closed one, and the file is deleted
// last, when this handle no longer keeps it open.
void DnArchiveClose() {
    char16_t path[MAX_PATH];
    if (!s_archive) return;
    FileSetDefaultArchive(nullptr);
    HandleClose(std::exchange(s_archive, nullptr));
    GetArchivePath(path);
    if (s_deleteOnClose) PathDeleteFile(path);
}
