// profile.h - settings in sections and keys, as people write them in text files.
//
//     ; the wind of each region
//     [Desert]
//     Speed = 3.5
//     Sounds = dry, far, "one, two"    ; three values
//
// Section and key names are compared without ASCII case; the keys before the first section belong to the
// one without a name. A ';' begins a comment only behind a blank. Quotes keep commas, blanks and line
// ends in a value; the quote itself cannot be written.
//
// Several files can be read into one profile. A later one adds to and overrides the earlier ones, value by
// value. Files are read when the first question is asked, so that many can load side by side.
//
// What the questions give lies in the profile until that value is replaced. One thread at a time;
// HandleClose releases profiles and enumerators.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/handle.h"

HANDLE_TYPE(HProfile);
HANDLE_TYPE(HProfSectionEnum);
HANDLE_TYPE(HProfKeyEnum);

HProfile ProfileCreate();
bool ProfileAddFile(HProfile profile, const char16_t * path);  // false: it cannot be opened
bool ProfileSave(HProfile profile, const char16_t * path);

// The same for text in memory. It begins with U+FEFF, as FileLockText gives it.
void ProfileParse(HProfile profile, const char16_t * text, u32 chars);
void ProfileFormat(HProfile profile, TArray<char16_t> * text);  // appends; no terminator

// Names in the order in which they came; null behind the last.
HProfSectionEnum ProfileEnumSections(HProfile profile);  // null for a null profile
const char16_t * ProfileEnumNext(HProfSectionEnum enumerator);
HProfKeyEnum ProfileEnumKeys(HProfile profile, const char16_t * section);
const char16_t * ProfileKeyEnumNext(HProfKeyEnum enumerator);

// A missing or empty value gives the default. So does text that is no number, with a line in the log.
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
