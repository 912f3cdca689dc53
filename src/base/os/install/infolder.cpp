/*
 * Finds, checks and lets the player choose the folder to install to. A folder is judged by trying
 * it: CFolderProbe creates it, opens a file in it and reverts the folder when destroyed. The
 * default is the first candidate that passes such a probe, unless an existing location is found.
 * The dialog closes with OK only after InFolderValidate has accepted the path, which
 * InFolderDialog then copies to the caller.
 */
#include "base/os/install/infolder.h"
#include "base/os/dialog/osdialog.h"
#include "base/os/install/install.h"
#include "base/os/install/installstep.h"
#include "base/os/system/path.h"
#include "base/os/system/registry.h"
#include "base/os/system/sysinfo.h"
#include "base/rtl/owner.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "host/system/disk.h"
#include "host/system/file.h"
#include "host/system/folder.h"

// --- validation ---

static constexpr u64 MEGABYTE = 1'000'000;

// Creates the folder and tests whether it is writable. The destructor deletes all folders that were created for that.
class CFolderProbe {
public:
    explicit CFolderProbe(const char16_t * path) : m_folder(path) {
        if (!m_folder.Apply()) {
            // The creation is tried again through PathCreateDirectory, whose result becomes the
            // error to report.
            m_error = PathCreateDirectory(path, PATH_CREATE_ALL | PATH_CREATE_OS_ERROR);
            return;
        }
        char16_t file[MAX_PATH];
        PathCombine(file, path, u"_temp$.dat", MAX_PATH);
        // An existing folder may still refuse new files, which only opening one for writing
        // reveals. The file is deleted when it is closed.
        const HostFileOwner probeFile = HostFileOpen(
            file, HOST_FILE_WRITE | HOST_FILE_CREATE | HOST_FILE_TRUNCATE | HOST_FILE_DELETE_ON_CLOSE);
        if (!probeFile) m_error = HostError();
    }
    // Also runs after a failed Apply or a failed file test, so a rejected folder is reverted too.
    ~CFolderProbe() { m_folder.Revert(); }
    u32 GetError() const { return m_error; }

private:
    CInFolder m_folder;
    u32 m_error = 0;
};

// An empty reason means success. Only then is path replaced by the full path; on failure it keeps
// what was entered. An empty path is reported as not found, the initial value of error.
void InFolderTest(u32 chars, char16_t * path, char * reason, u32 reasonBytes) {
    char16_t fullPath[MAX_PATH];
    u32 error = HOST_ERROR_PATH_NOT_FOUND;
    *reason = 0;
    if (*path && !PathFromString(fullPath, path, MAX_PATH))
        error = HOST_ERROR_INVALID_NAME;
    else if (*path) {
        // Must live until the free space has been read, since the folder may exist only as long as
        // the probe does.
        const CFolderProbe folder(fullPath);
        error = folder.GetError();
        // Rounds down: 2,999,999 bytes count as 2 megabytes.
        const u64 megabytes = OsGetDiskFree(fullPath) / MEGABYTE;
        // Lack of space is reported only if the folder itself is usable, so reason is written
        // once.
        if (!error && megabytes < PRODUCT_INSTALL_MEGABYTES)
            StrPrintfRawA(reason, reasonBytes, InStrGet(IN_TEXT_LOW_SPACE), PRODUCT_INSTALL_MEGABYTES,
                          static_cast<u32>(megabytes));
    }
    if (error) {
        char16_t text[256];
        OsGetErrorText(error, ArrayLength(text), text);
        StrPrintfA(
            reason, reasonBytes, "%s %S (%lu)",
            InStrGet(error == HOST_ERROR_PATH_NOT_FOUND ? IN_TEXT_INVALID_FOLDER : IN_TEXT_CREATE_ERROR),
            text, error);
    }
    if (!*reason) StrCopy(path, fullPath, chars);
}

// Shows a message box on failure, so it suits paths that the player has entered. The search for a
// default uses the probe directly and stays silent.
bool InFolderValidate(u32 chars, char16_t * path) {
    char reason[1024];
    InFolderTest(chars, path, reason, sizeof(reason));
    if (*reason) OsMessageBox(InStrGet(IN_TEXT_INVALID_FOLDER), reason);
    return !*reason;
}

// --- default folder ---

static bool ProposeSubfolder(const char16_t * folder, u32 chars, char16_t * dest) {
    // Without a folder, the result would be a bare name, relative to wherever the program runs.
    // When a candidate fails, dest may already be overwritten, so callers must try another or fill
    // it themselves.
    if (!*folder) return false;
    PathCombine(dest, folder, IInStrGetLocalizedGameName(), chars);
    // The probe is a temporary that ends with this statement, so a proposal does not leave its
    // folder behind. Free space is not considered.
    return !CFolderProbe(dest).GetError();
}

// The folder of the installer itself is not a suggestion: players start it from anywhere.
static bool IsInstaller(const char16_t * program) {
    const char16_t * name = PathGetFileName(program);
    return !StrCmp(name, u"QvSetup.exe") || !StrCmp(name, u"QvSetupFull.exe");
}

void InFolderGetDefault(u32 chars, char16_t * dest) {
    ASSERT(chars);
    ASSERT(dest);
    ASSERT(*IInStrGetLocalizedGameName());
    char16_t program[MAX_PATH];
    // An existing installation comes first, then the folder of the running program. Both are taken
    // without a probe, and both calls fill the same buffer.
    if (InGetInstallPath(MAX_PATH, program) ||
        (PathGetModuleFile(program, MAX_PATH) && !IsInstaller(program))) {
        PathGetDir(dest, program, chars);
        return;
    }
    char16_t folder[MAX_PATH];
    for (const HostKnownFolder knownFolder :
         {HOST_FOLDER_COMMON_DATA, HOST_FOLDER_DATA, HOST_FOLDER_DOCUMENTS})
        if (HostFolderGetKnown(knownFolder, folder, MAX_PATH) && ProposeSubfolder(folder, chars, dest))
            return;
    // The default folder for programs, as set by the computer's administrator.
    OsRegGetProgramString(u"Microsoft\\Windows\\CurrentVersion", u"ProgramFilesDir", folder, MAX_PATH);
    if (ProposeSubfolder(folder, chars, dest)) return;
    // The last resort is not probed, so dest receives a path even if every candidate failed.
    PathCombine(dest, u"C:\\", IInStrGetLocalizedGameName(), chars);
}

// --- folder dialog ---

namespace {

enum : u16 {
    LOCATION_LABEL = 101,
    FOLDERS_LABEL = 102,
    LOCATION_EDIT = 103,
    FOLDERS_TREE = 104,
};
constexpr Coord2u WINDOW_SIZE = {313, 178};
constexpr DialogControl CONTROLS[] = {
    {LOCATION_LABEL, DIALOG_LABEL, 0, 6, 6, 244, 8}, {LOCATION_EDIT, DIALOG_EDIT, 0, 6, 17, 244, 14},
    {FOLDERS_LABEL, DIALOG_LABEL, 0, 6, 36, 244, 8}, {FOLDERS_TREE, DIALOG_TREE, 0, 6, 47, 244, 127},
    {DIALOG_OK, DIALOG_BUTTON, 0, 257, 4, 50, 14},   {DIALOG_CANCEL, DIALOG_BUTTON, 0, 257, 22, 50, 14},
};
struct TextRow {
    u16 control;
    InText text;
};
constexpr TextRow TEXTS[] = {
    {LOCATION_LABEL, IN_TEXT_LOCATION},
    {FOLDERS_LABEL, IN_TEXT_FOLDERS},
    {DIALOG_OK, IN_TEXT_OK},
    {DIALOG_CANCEL, IN_TEXT_CANCEL},
};

// Replaces a leading "~" by the user's home folder. False: the result is too long.
bool ExpandHome(char16_t (&path)[MAX_PATH]) {
    // Only "~" itself and "~/..." are expanded; a name such as "~abc" stays as it is and counts as
    // success.
    if (path[0] != '~' || (path[1] && path[1] != '/')) return true;
    // Copied first, because the home folder is written into the same buffer.
    const std::u16string remainder = path + 1;
    const u32 length = HostFolderGetKnown(HOST_FOLDER_HOME, path, MAX_PATH);
    StrAppend(path, remainder.c_str(), MAX_PATH);
    // Detects a shortened result, as the sum must leave room for the terminator: "/home/me" and
    // "/games" need 8 + 6 units plus one. A length of 0 means that there is no home folder.
    return length && length + remainder.size() < MAX_PATH;
}

bool HasFolders(const char16_t * path) {
    bool hasFolder = false;
    // The lambda captures nothing, so the result travels through param. It returns false at the
    // first visible folder, as one is enough for the answer.
    const HostFolderProc findFolder = [](const HostFileInfo & entry, void * param) {
        const bool isFolder = (entry.kind & (HOST_KIND_FOLDER | HOST_KIND_HIDDEN)) == HOST_KIND_FOLDER;
        *static_cast<bool *>(param) |= isFolder;
        return !isFolder;
    };
    HostFolderList(path, findFolder, &hasFolder);
    return hasFolder;
}

class CFolderDialog final : public OsDialog {
public:
    // Keeps the pointer, not a copy, so the caller's path must stay unchanged while the dialog
    // runs.
    explicit CFolderDialog(const char16_t * path) : m_initialPath(path) {
        Create(InStrGet(IN_TEXT_SELECT_FOLDER), WINDOW_SIZE, CONTROLS, ArrayLength(CONTROLS));
        for (const TextRow & row : TEXTS) SetText(row.control, InStrGet(row.text));
        SetMaxChars(LOCATION_EDIT, MAX_PATH - 1);
        SetText(LOCATION_EDIT, PathGetNative(path).Data());
        FocusControl(LOCATION_EDIT);

        char16_t computer[64];
        OsGetComputerName(ArrayLength(computer), computer);
        Expand(FOLDERS_TREE, AddItem(FOLDERS_TREE, nullptr, computer));
    }

    void OnCommand(u32 id) override {
        if (id == DIALOG_CANCEL) return End();
        GetText(LOCATION_EDIT, path, MAX_PATH);
        // An emptied path makes InFolderValidate report an invalid folder, and the dialog stays
        // open.
        if (!ExpandHome(path)) *path = 0;
        if (InFolderValidate(MAX_PATH, path)) End(DIALOG_OK);
    }

    // The computer's own entry has no path, and restores the initial one.
    void OnSelect(u32, uptr pathNumber) override {
        char16_t chosenPath[MAX_PATH];
        // The game's name is appended, so choosing "/home/me" proposes a subfolder of it, not the
        // folder itself.
        if (pathNumber) PathCombine(chosenPath, GetPath(pathNumber), IInStrGetLocalizedGameName(), MAX_PATH);
        SetText(LOCATION_EDIT, PathGetNative(pathNumber ? chosenPath : m_initialPath).Data());
    }

    void OnExpand(u32, DialogTreeItem * item, uptr value) override {
        // Folders are read only when their parent is expanded, which avoids walking the whole disk
        // at the start.
        value ? AddSubfolders(GetPath(value), item) : AddRootFolders(item);
    }

    char16_t path[MAX_PATH];

private:
    // The value must not be 0, which stands for the computer's entry.
    const char16_t * GetPath(uptr value) const { return m_paths[value - 1].c_str(); }

    DialogTreeItem * AddFolder(DialogTreeItem * parent, const char16_t * folder, const char16_t * name,
                               bool hasFolders = true) {
        // Added before the item, so that the new size is its number: the first folder gets 1 and
        // is stored at index 0.
        m_paths.emplace_back(folder);
        return AddItem(FOLDERS_TREE, parent, name, m_paths.size(), hasFolders);
    }

    void AddRootFolders(DialogTreeItem * computer) {
        char16_t home[MAX_PATH];
        if (HostFolderGetKnown(HOST_FOLDER_HOME, home, MAX_PATH))
            AddFolder(computer, home, PathGetNative(home).Data());
        Expand(FOLDERS_TREE, AddFolder(computer, u"C:\\", u"/"));
    }

    void AddSubfolders(const char16_t * folder, DialogTreeItem * item) {
        char16_t pattern[MAX_PATH];
        // The folder may point into m_paths, whose strings can move when AddFolder grows it. It is
        // therefore used only here, before the first folder is added.
        PathCombine(pattern, folder, u"*", MAX_PATH);
        TArray<PathFindResult> subfolders;
        PathFindFiles(&subfolders, pattern, PATH_FIND_FOLDERS);
        std::sort(
            subfolders.begin(), subfolders.end(),
            [](const PathFindResult & a, const PathFindResult & b) { return StrCmpI(a.path, b.path) < 0; });
        // Folders that are not on a fixed disk are left out. HasFolders looks one level deeper to
        // tell whether an entry can be expanded.
        for (const PathFindResult & entry : subfolders)
            if (HostDiskIsFixed(entry.path))
                AddFolder(item, entry.path, PathGetFileName(entry.path), HasFolders(entry.path));
    }

    const char16_t * m_initialPath;
    std::vector<std::u16string> m_paths;  // values of the tree items are indices into it, plus 1
};

}  // namespace

// The path is both the initial value and the result; cancelling leaves it unchanged.
bool InFolderDialog(u32 chars, char16_t * path) {
    CFolderDialog dialog(path);
    if (!dialog.Run()) return false;
    StrCopy(path, dialog.path, chars);
    return true;
}
