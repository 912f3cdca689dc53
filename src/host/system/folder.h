// folder.h - the standard folders of the user and the machine, and for temporary files.
//
// They follow the XDG variables and the user's own choice of folders. Paths have no separator at the end.
#pragma once
#include "host/types.h"

enum HostKnownFolder : u32 {
    HOST_FOLDER_HOME,
    HOST_FOLDER_DOCUMENTS,
    HOST_FOLDER_DESKTOP,
    HOST_FOLDER_MENU,         // menu entries of the user
    HOST_FOLDER_DATA,         // programs and data of the user
    HOST_FOLDER_SETTINGS,     // settings of the user
    HOST_FOLDER_COMMON_MENU,  // menu entries for all users; only administrators can write here
    HOST_FOLDER_COMMON_DATA,
    HOST_FOLDER_COMMON_SETTINGS,
    HOST_FOLDER_RUNTIME,  // sockets and locks of this login session
    HOST_FOLDER_TEMP,
};

// Returns the length written, or 0 if the folder is unknown or does not fit.
u32 HostFolderGetKnown(HostKnownFolder folder, char16_t * dest, u32 chars);
