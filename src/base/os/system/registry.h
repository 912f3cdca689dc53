// registry.h - what the installed program remembers outside its own folder.
//
// Keys form a tree below two roots, one for the machine and one for the user; each holds named values,
// texts and numbers. Names are compared without case. Each root is one text file in the settings folder,
// which every change replaces as a whole: whoever reads sees all of a change or nothing of it, also after a
// power cut. Several processes may change a root at the same time. Only an administrator may write to the
// machine's root.
//
// Nothing here fails loudly: a missing value reads as empty or 0, and a null key does nothing.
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

// Null when the key does not exist, or may not be written.
HRegKey OsRegOpenKey(HRegKey key, const char16_t * name, RegAccess access);
HRegKey OsRegCreateKey(HRegKey key, const char16_t * name);  // opens it for writing when it exists
void OsRegCloseKey(HRegKey key);

// The names of those just below, in the order they were made.
std::vector<std::u16string> OsRegEnumKeys(HRegKey key);

bool OsRegDeleteKey(HRegKey key, const char16_t * name);  // with its values; not while it has keys of its own
void OsRegDeleteValue(HRegKey key, const char16_t * value);

// A text that is too long for the destination reads as empty, like a number.
void OsRegGetString(HRegKey key, const char16_t * value, u32 chars, char16_t * dest);
bool OsRegGetDword(HRegKey key, const char16_t * value, u32 * result);
bool OsRegSetString(HRegKey key, const char16_t * value, const char16_t * text);
bool OsRegSetDword(HRegKey key, const char16_t * value, u32 number);

// A value of another program's key "Software\NAME", the machine's before the user's.
void OsRegGetProgramString(const char16_t * program, const char16_t * value, char16_t * dest, u32 chars);
