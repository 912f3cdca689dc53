#include "base/os/system/ansi.h"
#include "base/os/system/path.h"
#include "base/rtl/array.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "host/system/file.h"
#include "host/system/folder.h"
#include "host/system/relaunch.h"

// --- system folders ---

bool PathGetModuleFile(char16_t * dest, u32 chars) {
    ASSERT(dest && chars);
    if (HostPathGetExecutable(dest, chars)) return true;
    LogMsg(LOG_ERROR, "GetModuleName() failed %#x", HostError());
    *dest = 0;
    return false;
}

TArray<char16_t> PathGetNative(const char16_t * path) {
    char nativePath[4 * MAX_PATH];
    return StrAnsiToWide(HostPathToSystem(nativePath, sizeof(nativePath), path) ? nativePath : "");
}

void PathGetProgramDir(char16_t * dest, u32 chars) {
    char16_t program[MAX_PATH];
    PathGetModuleFile(program, MAX_PATH);
    PathGetDir(dest, program, chars);
}

u32 PathGetPersonalDir(char16_t * dest, u32 chars) {
    ASSERT(dest);
    ASSERT(chars >= MAX_PATH);
    const u32 length = HostFolderGetKnown(HOST_FOLDER_DOCUMENTS, dest, chars);
    if (length && PathCreateDirectory(dest, PATH_CREATE_ALL) == PATH_CREATED) return length;
    LogMsg(LOG_ERROR, "GetPersonalDir() failed %#x", HostError());
    *dest = 0;
    return 0;
}

void PathGetTempDir(char16_t * dest, u32 chars) {
    char16_t folder[MAX_PATH];
    if (!HostFolderGetKnown(HOST_FOLDER_TEMP, folder, MAX_PATH)) StrCopy(folder, u"C:\\temp", MAX_PATH);
    // Without a file name, the path gets a slash at its end.
    PathMake(dest, chars, nullptr, folder, nullptr, nullptr);
}

void PathSetCurrentToProgramDir() {
    char16_t folder[MAX_PATH];
    PathGetProgramDir(folder, MAX_PATH);
    HostFolderSetCurrent(folder);
}

// --- folders and files ---

static bool IsFolder(const char16_t * path) {
    HostFileInfo info;
    return HostPathGetInfo(path, &info) && info.kind & HOST_KIND_FOLDER;
}

bool PathIsFile(const char16_t * path) {
    ASSERT(path);
    HostFileInfo info;
    return HostPathGetInfo(path, &info) && !(info.kind & HOST_KIND_FOLDER);
}

bool PathDeleteFile(const char16_t * path) {
    ASSERT(path);
    return HostPathDelete(path);
}

bool FileSetAttributes(const char16_t * path, u32 attributes) {
    ASSERT(path);
    return HostPathSetReadOnly(path, attributes & FILE_ATTRIBUTE_READONLY);
}

// Removes the last component and the separators before it. False: only the root is left.
static bool RemoveLastComponent(char16_t * path) {
    char16_t drive[MAX_PATH];
    PathSplit(path, drive, nullptr, nullptr, nullptr);  // only the drive is needed
    const u32 rootLength = StrLen(drive) + 1;
    u32 length = StrLen(path);
    while (length > rootLength && path[length - 1] == '\\') --length;
    while (length > rootLength && path[length - 1] != '\\') --length;
    while (length > rootLength && path[length - 1] == '\\') --length;
    path[length] = 0;
    return length > rootLength;
}

static bool CreateFolder(char16_t * path, bool withParents = true) {
    if (HostFolderCreate(path)) return true;
    if (!withParents || HostError() != HOST_ERROR_PATH_NOT_FOUND) return false;
    char16_t parent[MAX_PATH];
    StrCopy(parent, path, MAX_PATH);
    if (!RemoveLastComponent(parent)) return false;
    CreateFolder(parent);
    return HostFolderCreate(path);
}

u32 PathCreateDirectory(const char16_t * path, u32 flags) {
    ASSERT(path);
    const bool returnOsError = flags & PATH_CREATE_OS_ERROR;
    char16_t fullPath[MAX_PATH];
    if (!PathFromString(fullPath, path, MAX_PATH))
        return returnOsError ? u32{HOST_ERROR_INVALID_NAME} : PATH_CREATE_FAILED;
    if (flags & PATH_NAMES_FILE) PathGetDir(fullPath, fullPath, MAX_PATH);
    if (CreateFolder(fullPath, flags & PATH_CREATE_ALL)) return PATH_CREATED;

    const u32 error = HostError();
    const bool alreadyExists = error == HOST_ERROR_ALREADY_EXISTS || error == HOST_ERROR_FILE_EXISTS;
    const bool isFolder = alreadyExists && IsFolder(fullPath);
    if (isFolder && !(flags & PATH_CREATE_NEW)) return PATH_CREATED;
    if (returnOsError) return error;
    if (isFolder) return PATH_CREATE_EXISTS;
    if (alreadyExists) return PATH_CREATE_FILE_IN_WAY;
    return error == HOST_ERROR_ACCESS_DENIED ? PATH_CREATE_DENIED : PATH_CREATE_FAILED;
}

void PathRemoveDirectories(const char16_t * path, u32 flags) {
    ASSERT(path);
    char16_t fullPath[MAX_PATH];
    if (!PathFromString(fullPath, path, MAX_PATH)) return;
    if (flags & PATH_NAMES_FILE) PathGetDir(fullPath, fullPath, MAX_PATH);
    HostFileInfo info;
    do {
        if (!HostPathGetInfo(fullPath, &info)) return;
        if (!(info.kind & HOST_KIND_FOLDER) || info.kind & HOST_KIND_LINK || !HostFolderRemove(fullPath))
            return;
    } while (flags & PATH_REMOVE_PARENTS && RemoveLastComponent(fullPath));
}

// --- searches ---

// '*' matches any text, '?' any character. After a mismatch, the text matched by the last '*' is extended by one
// character.
static bool MatchesPattern(const char16_t * name, const char16_t * pattern) {
    const char16_t * afterStar = nullptr;
    const char16_t * resumeName = nullptr;
    while (*name) {
        if (*pattern == '*') {
            afterStar = ++pattern;
            resumeName = name;
        } else if (*pattern == '?' || (*pattern && !StrCmpI(name, pattern, 1))) {
            ++name;
            ++pattern;
        } else if (afterStar) {
            pattern = afterStar;
            name = ++resumeName;
        } else {
            return false;
        }
    }
    while (*pattern == '*') ++pattern;
    return !*pattern;
}

namespace {
struct Search {
    TArray<PathFindResult> * results;
    TArray<HostFileInfo> * folders;  // receives the subfolders to search next; null: not recursive
    const char16_t * folder;
    const char16_t * pattern;
    u32 flags;
};
}  // namespace

static bool JoinName(char16_t * dest, const char16_t * folder, const char16_t * name) {
    PathCombine(dest, folder, name, MAX_PATH);
    return StrLen(folder) + StrLen(name) + 1 < MAX_PATH;
}

static bool AddMatchingEntry(const HostFileInfo & entry, void * param) {
    const Search * search = static_cast<const Search *>(param);
    const bool isFolder = entry.kind & HOST_KIND_FOLDER;
    const bool isHidden = entry.kind & HOST_KIND_HIDDEN;
    const u32 kind = (isFolder ? PATH_FIND_FOLDERS : PATH_FIND_FILES) | (isHidden ? PATH_FIND_HIDDEN : 0);
    if (isHidden && !(search->flags & PATH_FIND_HIDDEN)) return true;
    if (search->folders && isFolder && !(entry.kind & HOST_KIND_LINK)) search->folders->Add(entry);

    PathFindResult result{kind, entry.bytes, entry.time, {}};
    const u32 kindFlag = isFolder ? PATH_FIND_FOLDERS : PATH_FIND_FILES;
    if (search->flags & kindFlag && MatchesPattern(entry.name, search->pattern) &&
        JoinName(result.path, search->folder, entry.name))
        search->results->Add(result);
    return true;  // continues with the next entry
}

static void SearchFolder(TArray<PathFindResult> * results, const char16_t * folder, const char16_t * pattern,
                         u32 flags) {
    TArray<HostFileInfo> folders;
    Search search{results, flags & PATH_FIND_RECURSE ? &folders : nullptr, folder, pattern, flags};
    if (!HostFolderList(*folder ? folder : u".", AddMatchingEntry, &search)) {
        const u32 error = HostError();
        if (error == HOST_ERROR_FILE_NOT_FOUND || error == HOST_ERROR_PATH_NOT_FOUND) return;
        char16_t searchPath[MAX_PATH];
        JoinName(searchPath, folder, pattern);
        LogMsgW(LOG_ERROR, u"PathFindFiles(%s) failed %#x", searchPath, error);
        HostSetError(error);
    }
    for (const HostFileInfo & entry : folders) {
        char16_t subfolder[MAX_PATH];
        if (JoinName(subfolder, folder, entry.name)) SearchFolder(results, subfolder, pattern, flags);
    }
}

void PathFindFiles(TArray<PathFindResult> * results, const char16_t * pattern, u32 flags) {
    constexpr u32 RESULTS_PER_CHUNK = 64;
    ASSERT(results && pattern);
    char16_t folder[MAX_PATH];
    char16_t name[MAX_PATH];
    PathGetDir(folder, pattern, MAX_PATH);
    PathCopyFileName(name, pattern, MAX_PATH);
    if (StrStr(name, u"**")) flags |= PATH_FIND_RECURSE;
    if (!StrCmp(name, u"*.*")) StrCopy(name, u"*", MAX_PATH);  // matches names without a dot, too
    results->SetChunk(RESULTS_PER_CHUNK);
    SearchFolder(results, folder, name, flags);
}

// --- the system ---

void OsGetErrorText(u32 error, u32 chars, char16_t * dest) {
    ASSERT(chars);
    char text[512];
    HostErrorText(error, text, sizeof(text));
    StrAnsiToWide(dest, text, chars);
    for (; *dest; ++dest)
        if (*dest == '\r' || *dest == '\n') *dest = ' ';
}

u64 OsGetDiskFree(const char16_t * path) {
    ASSERT(path);
    return HostFolderGetFreeBytes(path);
}

// Puts each argument in quotes, to preserve spaces. Quotes inside an argument are dropped, since they cannot be
// escaped.
static void BuildCommandLine(TArray<char16_t> * line) {
    for (u32 i = 0; i < HostProcessArgCount(); ++i) {
        const char * arg = HostProcessArg(i);
        const u32 bytes = StrBytesA(arg);
        TArray<char16_t> text;
        text.SetCount(bytes);
        const u32 length = StrAnsiToWide(text.Data(), arg, bytes);
        if (i) line->Add(' ');
        line->Add('"');
        for (u32 j = 0; j < length; ++j)
            if (text[j] != '"') line->Add(text[j]);
        line->Add('"');
    }
    line->Add(0);
}

const char16_t * OsGetCommandLine() {
    static const char16_t * const s_line = [] {
        TArray<char16_t> line;
        BuildCommandLine(&line);
        return line.Detach();  // never freed
    }();
    return s_line;
}
