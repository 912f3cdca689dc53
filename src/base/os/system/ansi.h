// ansi.h - between the program's UTF-16 and the narrow text of the system, which is UTF-8.
//
// The bounds count elements of the destination, the terminator's place included. Too long a text is cut
// at a whole character. Halves of surrogate pairs and bytes that are no UTF-8 become U+FFFD.
#pragma once
#include "host/types.h"

template <class T>
class TArray;

u32 StrWideToAnsi(char * dest, const char16_t * source, u32 destChars);  // gives the length written
u32 StrAnsiToWide(char16_t * dest, const char * source, u32 destChars);
TArray<char16_t> StrAnsiToWide(const char * source);  // whole, with its terminator

// The text of an 8-bit file, which has no terminator: UTF-8, or Windows-1252 when it is no valid UTF-8.
// A mark at its start is left out. At most `bytes` + 1 characters are needed.
u32 StrFileToWide(char16_t * dest, const void * text, u32 bytes, u32 destChars);
