// profile.h - configuration files with sections and keys, similar to INI files.
//
//     ; the wind of each region
//     [Desert]
//     Speed = 3.5
//     Sounds = dry, far, "one, two"    ; three values
//
// Names of sections and keys ignore ASCII case. Keys before the first section belong to an unnamed section. A ';'
// starts a comment only after whitespace. In quotes, a value can contain commas, leading and trailing spaces, and
// line breaks, but no double quotes.
//
// A profile can be read from several files. Later files add to earlier ones, and override them value by value. Files
// are parsed at the first query, so that several can load in parallel.
//
// Returned strings are valid until their value is replaced. Not thread-safe. Release profiles and enumerators with
// HandleClose.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/handle.h"

HANDLE_TYPE(HProfile);
HANDLE_TYPE(HProfSectionEnum);
HANDLE_TYPE(HProfKeyEnum);

HProfile ProfileCreate();
bool ProfileAddFile(HProfile profile, const char16_t * path);  // false: the file cannot be opened
bool ProfileSave(HProfile profile, const char16_t * path);

// Parse and format text in memory. It must begin with U+FEFF, like the result of FileLockText.
void ProfileParse(HProfile profile, const char16_t * text, u32 chars);
void ProfileFormat(HProfile profile, TArray<char16_t> * text);  // appends to `text`, without a terminator

// Enumerate names in the order in which they were added. Null after the last one.
HProfSectionEnum ProfileEnumSections(HProfile profile);  // returns null for a null profile
const char16_t * ProfileEnumNext(HProfSectionEnum enumerator);
HProfKeyEnum ProfileEnumKeys(HProfile profile, const char16_t * section);
const char16_t * ProfileKeyEnumNext(HProfKeyEnum enumerator);

// Return the default if the value is missing or empty. For numbers also if the text is not a number, which is logged.
// Integers may be hexadecimal (0x10) or octal (010).
const char16_t * ProfileGetString(HProfile profile, const char16_t * section, const char16_t * key,
                                  const char16_t * defaultValue, u32 index = 0);
i32 ProfileGetInt(HProfile profile, const char16_t * section, const char16_t * key, i32 defaultValue,
                  u32 index = 0);
u32 ProfileGetUnsigned(HProfile profile, const char16_t * section, const char16_t * key, u32 defaultValue,
                       u32 index = 0);
f32 ProfileGetFloat(HProfile profile, const char16_t * section, const char16_t * key, f32 defaultValue,
                    u32 index = 0);

void ProfileSetString(HProfile profile, const char16_t * section, const char16_t * key,
                      const char16_t * value, u32 index = 0);
void ProfileSetUnsigned(HProfile profile, const char16_t * section, const char16_t * key, u32 value,
                        u32 index = 0);
