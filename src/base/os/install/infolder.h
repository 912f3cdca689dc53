// infolder.h - selects and validates the installation folder.
//
// A folder is tested by creating it and writing a file there. Everything that the test has created is deleted again.
// Its messages are declared in install.h.
#pragma once
#include "host/types.h"

void InFolderGetDefault(u32 chars, char16_t * dest);

// Shows a folder selection dialog. False: cancelled; the path is unchanged.
bool InFolderDialog(u32 chars, char16_t * path);

// True: `path` is now a full path. False: a message box has shown the reason.
bool InFolderValidate(u32 chars, char16_t * path);

// Like InFolderValidate, but returns the reason as text; empty: the folder is valid.
void InFolderTest(u32 chars, char16_t * path, char * reason, u32 reasonBytes);
