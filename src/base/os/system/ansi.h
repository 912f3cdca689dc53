// ansi.h - converts between UTF-16 and the operating system's narrow text, which is UTF-8.
//
// Limits are the size of the destination, including the terminator. Text that does not fit is cut off after a
// complete character. Unpaired surrogates and invalid UTF-8 become U+FFFD.
#pragma once
#include "host/types.h"

template <class T>
class TArray;

u32 StrWideToAnsi(char * dest, const char16_t * source, u32 destChars);  // returns the length written
u32 StrAnsiToWide(char16_t * dest, const char * source, u32 destChars);
TArray<char16_t> StrAnsiToWide(const char * source);  // the complete text, with terminator

// Converts the content of a narrow text file, which has no terminator. It is read as UTF-8, or as Windows-1252 if it
// is not valid UTF-8. A byte-order mark is skipped. `bytes` + 1 characters are always enough.
u32 StrFileToWide(char16_t * dest, const void * text, u32 bytes, u32 destChars);
