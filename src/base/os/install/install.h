// install.h - installs and uninstalls the program.
//
// Installing writes the executable, its menu entries and its registry keys: for all users if started by an
// administrator, otherwise for the current user. If a step fails, all previous steps are reverted, which also
// restores an older installation. Uninstalling deletes everything that was installed, and the files that the program
// has written next to it.
//
// Start-up must call InInitialize first, with the texts in the user's language.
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
    IN_TEXT_LOW_SPACE,  // format string with two "%u"
    IN_TEXT_UNINSTALLED,
    IN_TEXTS,
};

enum InScope : u32 {
    IN_SCOPE_NONE = 0,
    IN_SCOPE_ALL_USERS = 1,
    IN_SCOPE_CURRENT_USER = 2,
};

// Call it once. The strings must stay valid as long as the process runs.
void InInitialize(const char * const (&texts)[IN_TEXTS]);

const char * InStrGet(u32 index);
char16_t * InStrGetW(u32 index, u32 chars, char16_t * dest);
const char16_t * IInStrGetLocalizedGameName();

// Reads a string from the registry; the user's value takes precedence. Returns where it was found; IN_SCOPE_NONE:
// `dest` is empty.
InScope InRegReadString(u32 chars, char16_t * dest, const char16_t * keyName, const char16_t * valueName);

// Data of an existing installation.
bool InGetInstallPath(u32 chars, char16_t * dest);  // returns the path of the executable
void InGetCdPath(char16_t * dest, u32 chars);
i32 InGetTerritory();  // -1: not set
void InSetTerritory(u32 territory);
void InSetChapterInstalled(u32 chapter);
// Folder for logs and screenshots; empty if there is none.
void InGetUserDataPath(char16_t * dest, u32 chars);

// Installs the executable at `target` and starts it; then the caller must exit. False: nothing was changed.
bool InInstall(const void * executable, u32 bytes, const char16_t * target, bool passImageArg);
void InUninstall();
