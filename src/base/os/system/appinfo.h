// appinfo.h - what the program says of itself to its crash reports: a word, and the folder for their files.
#pragma once
#include "host/types.h"

void OsSetAppInfo(u32 flags);
u32 OsGetAppFlags();  // 0 until it is set

// Where the log and the dump go. The first call of either fixes the folder, and makes it: the path given, or
// the program's own folder.
void OsSetDataFolder(const char16_t * path);
void OsGetDataFolder(char16_t * dest, u32 chars);
