// install.h - the program installs and uninstalls itself.
//
// Installing writes the program file, its entries in the menus, and what the registry remembers of it; for
// every user of the machine when an administrator does it, else for this user alone. A step that fails takes
// back all steps before it: the machine is then as it was, also where an older installation stood.
// Uninstalling takes away what installing has made, and the program's own data beside it.
//
// Start-up calls InInitialize before anything else here, with the texts in the user's language.
#pragma once
#include "host/types.h"

enum InText : u32 {
    IN_TEXT_PRODUCT,
    IN_TEXT_LOCATION,
    IN_TEXT_FOLDERS,
    IN_TEXT_SELECT_FOLDER,
    IN_TEXT_INVALID_FOLDER,
    IN_TEXT_CREATE_ERROR,
    IN_TEXT_OK,
    IN_TEXT_CANCEL,
    IN_TEXT_DEFAULT_FOLDER,
    IN_TEXT_WEB_NAME,
    IN_TEXT_SUPPORT_NAME,
    IN_TEXT_WEB_ADDRESS,
    IN_TEXT_SUPPORT_ADDRESS,
    IN_TEXT_LOW_SPACE,  // a format with two "%u"
    IN_TEXT_UNINSTALLED,
    IN_TEXTS,
};

enum InScope : u32 {
    IN_SCOPE_NONE = 0,
    IN_SCOPE_ALL_USERS = 1,
    IN_SCOPE_CURRENT_USER = 2,
};

// Once. The texts stay the caller's, as long as the process lives.
void InInitialize(const char * const (&texts)[IN_TEXTS]);

const char * InStrGet(u32 index);
char16_t * InStrGetW(u32 index, u32 chars, char16_t * dest);
const char16_t * IInStrGetLocalizedGameName();

// A text of the registry, the user's before the machine's. Gives where it stood; none: it is empty.
InScope InRegReadString(u32 chars, char16_t * dest, const char16_t * key, const char16_t * value);

// What an earlier installation has left there.
bool InGetInstallPath(u32 chars, char16_t * dest);  // the program's file
void InGetCdPath(char16_t * dest, u32 chars);
i32 InGetTerritory();  // -1: none
void InSetTerritory(u32 territory);
void InSetChapterInstalled(u32 chapter);
void InGetUserDataPath(char16_t * dest, u32 chars);  // for logs and pictures; empty when there is none

// Writes the image there, registers it and starts it; the caller then ends. False: nothing was changed.
bool InInstall(const void * image, u32 bytes, const char16_t * target, bool imageFlag);
void InUninstall();
