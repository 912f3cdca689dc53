#include "base/os/install/patch.h"
#include "base/os/system/namedlock.h"
#include "base/os/system/path.h"
#include "base/rtl/array.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "base/rtl/str.h"
#include "host/system/relaunch.h"
#include "host/system/thread.h"

static HNamedLock s_lock;

static void OsPatchLock() {
    if (!s_lock) s_lock = NamedLockEnter(u"VL-Mutex-OsPatch", HOST_INFINITE);
}

static bool WriteExecutable(const char16_t * path, const void * data, u32 bytes) {
    const HostFileOwner file = HostFileOpen(path, HOST_FILE_WRITE | HOST_FILE_CREATE | HOST_FILE_TRUNCATE);
    if (!file) return false;
    const bool isWritten = HostFileWrite(file, HOST_FILE_START, data, bytes) && HostFileFlush(file);
    if (!isWritten) LogMsg(LOG_ERROR, "OsPatch: write failed [%u]", HostError());
    return isWritten && HostMakeExecutable(path);
}

bool OsPatchWrite(const char16_t * path, const void * data, u32 bytes) {
    char16_t newPath[MAX_PATH];
    PathSetExt(newPath, path, u".new", MAX_PATH);
    if (WriteExecutable(newPath, data, bytes) && HostPathMove(newPath, path, HOST_REPLACE_EXISTING))
        return true;
    const u32 error = HostError();
    HostPathDelete(newPath);
    HostSetError(error);
    return false;
}

bool OsRelaunch(const char16_t * program, bool passImageArg) {
    if (HostProcessRelaunch(program, passImageArg ? "-image" : nullptr)) return true;
    // Without the arguments, which may contain a password.
    LogMsgW(LOG_ERROR, u"CreateProcess(%s) failed [%u]", program, HostError());
    return false;
}

[[noreturn]] static void FailPatch(const char * format, const char16_t * path) {
    char text[MAX_PATH * 3 + 64];
    StrPrintfRawA(text, sizeof(text), format, path);
    AssertFail(text, __FILE__, __LINE__);
}

// Images and leftover files are numbered: ".000", ".001" and so on.
static void SetNumberedExt(char16_t * path, u32 number) {
    char16_t ext[8];
    StrPrintf(ext, ArrayLength(ext), u".%03u", number);
    PathSetExt(path, path, ext, MAX_PATH);
}

// Writes the executable next to `path`, under the first name that is writable, and changes `path` to that name.
static void WriteTemporaryProgram(char16_t * path, const void * executable, u32 bytes) {
    constexpr u32 MAX_TEMPORARY_PROGRAMS = 1000;
    PathSetExt(path, path, u".tmp", MAX_PATH);
    for (u32 i = 0; !OsPatchWrite(path, executable, bytes); ++i) {
        if (i == MAX_TEMPORARY_PROGRAMS || !PathIsFile(path))
            FailPatch("Unable to write patch file '%S'", path);
        SetNumberedExt(path, i);
    }
}

bool OsPatchAndRelaunch(const void * executable, u32 bytes, const char16_t * target, bool passImageArg) {
    if (bytes && !HostIsExecutable(executable, bytes)) {
        LogMsg(LOG_ERROR, "OsPatch: the image is not an executable for this system");
        return false;
    }
    OsPatchLock();
    char16_t path[MAX_PATH];
    if (target && PathIsFile(target))
        StrCopy(path, target, MAX_PATH);
    else
        PathGetModuleFile(path, MAX_PATH);
    if (bytes) WriteTemporaryProgram(path, executable, bytes);
    if (!OsRelaunch(path, passImageArg)) FailPatch("Unable to execute patch file '%S'", path);
    return true;
}

bool OsPatchCanRun(const void * executable, u32 bytes) {
    constexpr u64 COPY_COUNT = 2;  // the executable, and the copy that replaces the program
    char16_t path[MAX_PATH], folder[MAX_PATH];
    PathGetModuleFile(path, MAX_PATH);
    PathGetDir(folder, path, MAX_PATH);
    const u64 freeBytes = OsGetDiskFree(folder);
    const char * reason = nullptr;
    PathSetExt(path, path, u".try", MAX_PATH);
    if (!HostIsExecutable(executable, bytes))
        reason = "is not an executable for this system";
    else if (freeBytes && freeBytes < COPY_COUNT * bytes)
        reason = "does not fit on the disk";
    else if (!OsPatchWrite(path, executable, bytes) || !HostExecutableTestRun(path, "-exit"))
        reason = "does not run on this system";
    PathDeleteFile(path);
    if (reason) LogMsg(LOG_ERROR, "OsPatch: the new version %s; keeping the current one", reason);
    return !reason;
}

bool OsPatchRead(const char16_t * path, TArray<u8> * data) {
    const HostFileOwner file = HostFileOpen(path, HOST_FILE_READ | HOST_FILE_SHARE_READ);
    if (!file) return false;
    u64 bytes = 0;
    const bool isSizeValid = HostFileGetSize(file, &bytes) && bytes < MAX_ALLOC;
    if (isSizeValid) data->SetCount(static_cast<u32>(bytes));
    return isSizeValid && HostFileRead(file, HOST_FILE_START, data->Data(), bytes) == bytes;
}

static bool ReplaceProgram(const char16_t * temporaryProgram) {
    char16_t program[MAX_PATH];
    PathSetExt(program, temporaryProgram, u".exe", MAX_PATH);
    TArray<u8> data;
    if (!OsPatchRead(temporaryProgram, &data)) return false;
    // Another start of the previous program has already cleared this file. That program is running, and will download
    // the update again.
    if (!HostIsExecutable(data.Data(), data.Count())) return true;
    return OsPatchWrite(program, data.Data(), data.Count()) && OsRelaunch(program);
}

static void DeleteTemporaryPrograms(const char16_t * program) {
    constexpr u32 MAX_TEMPORARY_PROGRAMS = 100;
    char16_t path[MAX_PATH];
    PathSetExt(path, program, u".tmp", MAX_PATH);
    OsPatchWrite(path, nullptr, 0);  // leaves an empty file
    for (u32 i = 0; i < MAX_TEMPORARY_PROGRAMS; ++i) {
        SetNumberedExt(path, i);
        if (!PathDeleteFile(path)) break;
    }
}

bool OsPatchApply() {
    OsPatchLock();
    char16_t program[MAX_PATH];
    PathGetModuleFile(program, MAX_PATH);
    if (StrCmpI(PathGetExt(program), u".exe")) {
        // Keeps the lock until this process has ended: the program that starts next waits for it.
        if (ReplaceProgram(program)) return false;
    } else {
        DeleteTemporaryPrograms(program);
    }
    if (s_lock) NamedLockLeave(s_lock);
    s_lock = nullptr;
    return true;
}

bool OsPatchRelaunchIfReplaced() {
    char16_t program[MAX_PATH];
    PathGetModuleFile(program, MAX_PATH);
    return HostExecutableIsReplaced(program) && OsRelaunch(program);
}
