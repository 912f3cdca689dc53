#include "base/os/system/appinfo.h"
#include "base/os/system/path.h"
#include "base/rtl/str.h"

static u32 s_flags;
static char16_t s_dataFolder[MAX_PATH];

void OsSetAppInfo(u32 flags) { s_flags = flags; }
u32 OsGetAppFlags() { return s_flags; }

void OsSetDataFolder(const char16_t * path) {
    if (*s_dataFolder) return;  // the first call determines the folder
    StrCopy(s_dataFolder, path, MAX_PATH);
    PathCreateDirectory(s_dataFolder, PATH_CREATE_ALL);
}

void OsGetDataFolder(char16_t * dest, u32 chars) {
    if (!*s_dataFolder) {
        char16_t folder[MAX_PATH];
        PathGetProgramDir(folder, MAX_PATH);
        OsSetDataFolder(folder);
    }
    StrCopy(dest, s_dataFolder, chars);
}
