// infolder.h - where the program is to be installed: a proposal, the user's choice, and whether it will do.
//
// A folder is tried by making it and writing a file there. Whatever the test has made goes again, and nothing
// else does. The texts are those of install.h.
#pragma once
#include "host/types.h"

void InFolderGetDefault(u32 chars, char16_t * dest);

// Shows the machine's folders. False: the user has cancelled, and the path is as it was.
bool InFolderDialog(u32 chars, char16_t * path);

// True: the path is now a full one. False: a box has told the user why not.
bool InFolderValidate(u32 chars, char16_t * path);

// The same without a box: the reason, or an empty text.
void InFolderTest(u32 chars, char16_t * path, char * reason, u32 reasonBytes);
