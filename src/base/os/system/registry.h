// registry.h - settings that the installed program stores outside its own folder.
//
// Keys form a tree with two roots, one for the computer and one for the user. Each key has named values, which are
// strings or numbers. Names ignore case. Each root is a text file in the settings folder, which is replaced
// atomically: readers see either the old or the new content, even after a power cut. Several processes can change a
// root at the same time. Changing the computer's root needs administrator rights.
//
// Missing values are read as empty or 0, and calls with a null key do nothing.
#pragma once
#include "host/types.h"
#include <string>
#include <vector>

using HRegKey = struct RegKey *;

extern const HRegKey REG_LOCAL_MACHINE;
extern const HRegKey REG_CURRENT_USER;

enum RegAccess : u32 {
    REG_READ,
    REG_WRITE,
};

// Returns null if the key does not exist, or is not writable.
HRegKey OsRegOpenKey(HRegKey key, const char16_t * name, RegAccess access);
HRegKey OsRegCreateKey(HRegKey key, const char16_t * name);  // opens the key for writing if it already exists
void OsRegCloseKey(HRegKey key);

// Returns the names of the direct subkeys, in the order in which they were created.
std::vector<std::u16string> OsRegEnumKeys(HRegKey key);

bool OsRegDeleteKey(HRegKey key, const char16_t * name);  // also deletes its values; false: it has subkeys
void OsRegDeleteValue(HRegKey key, const char16_t * valueName);

// The result is empty if the value does not fit, or is a number.
void OsRegGetString(HRegKey key, const char16_t * valueName, u32 chars, char16_t * dest);
bool OsRegGetDword(HRegKey key, const char16_t * valueName, u32 * result);
bool OsRegSetString(HRegKey key, const char16_t * valueName, const char16_t * text);
bool OsRegSetDword(HRegKey key, const char16_t * valueName, u32 number);

// Reads a value from the key "Software\NAME" of another program. The computer's key takes precedence over the user's.
void OsRegGetProgramString(const char16_t * program, const char16_t * valueName, char16_t * dest, u32 chars);
