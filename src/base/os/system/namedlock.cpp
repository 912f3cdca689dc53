#include "base/os/system/namedlock.h"
#include "base/os/system/path.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "host/system/file.h"
#include "host/system/folder.h"
#include "host/system/thread.h"
#include <algorithm>

void NamedLockGetPath(const char16_t * name, const char16_t * ext, char16_t (&path)[MAX_PATH]) {
    char16_t folder[MAX_PATH];
    char16_t file[MAX_PATH];
    HostFolderGetKnown(HOST_FOLDER_RUNTIME, folder, MAX_PATH);
    PathCombine(folder, folder, ProductGetShortName(), MAX_PATH);
    StrCopy(file, name, MAX_PATH);
    StrAppend(file, ext, MAX_PATH);
    for (char16_t * cursor = file; *cursor; ++cursor)
        if (*cursor == '\\' || *cursor == '/') *cursor = '_';
    PathCombine(path, folder, file, MAX_PATH);
}

HNamedLock NamedLockEnter(const char16_t * name, u32 waitMs) {
    constexpr u32 POLL_INTERVAL_MS = 20;
    char16_t path[MAX_PATH];
    NamedLockGetPath(name, u".lock", path);
    PathCreateDirectory(path, PATH_CREATE_ALL | PATH_NAMES_FILE);
    for (;;) {
        if (HostFile * file = HostFileOpen(path, HOST_FILE_WRITE | HOST_FILE_CREATE)) return file;
        if (HostError() != HOST_ERROR_SHARING_VIOLATION || !waitMs) return nullptr;
        const u32 pauseMs = std::min(waitMs, POLL_INTERVAL_MS);
        HostSleep(pauseMs);
        if (waitMs != HOST_INFINITE) waitMs -= pauseMs;
    }
}

void NamedLockLeave(HNamedLock lock) { HostFileClose(lock); }
