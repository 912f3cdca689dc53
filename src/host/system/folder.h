// folder.h - where this system keeps what belongs to the user, to the machine, and to nobody for long.
//
// The places follow the XDG variables and the user's own choice of folders. Paths are the program's,
// without a separator at the end.
#pragma once
#include "host/types.h"

enum HostKnownFolder : u32 {
    HOST_FOLDER_HOME,
    HOST_FOLDER_DOCUMENTS,
    HOST_FOLDER_DESKTOP,
    HOST_FOLDER_MENU,         // the user's menu entries
    HOST_FOLDER_DATA,         // the user's programs and their data
    HOST_FOLDER_SETTINGS,     // the user's settings
    HOST_FOLDER_COMMON_MENU,  // for every user: writable to an administrator only
    HOST_FOLDER_COMMON_DATA,
    HOST_FOLDER_COMMON_SETTINGS,
    HOST_FOLDER_RUNTIME,  // of this login: sockets and locks
    HOST_FOLDER_TEMP,
};

// Gives the length written, or 0 when there is none or it does not fit.
u32 HostFolderGetKnown(HostKnownFolder folder, char16_t * dest, u32 chars);
