// appinfo.h - data for crash reports: the application's flags, and the folder for report files.
#pragma once
#include "host/types.h"

void OsSetAppInfo(u32 flags);
u32 OsGetAppFlags();  // 0 until OsSetAppInfo

// The folder for the log and the crash dump. The first call to either function selects it, and creates it if
// necessary: `path`, or by default the program's folder.
void OsSetDataFolder(const char16_t * path);
void OsGetDataFolder(char16_t * dest, u32 chars);
