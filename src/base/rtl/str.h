// str.h - all work on text.
//
// Text is UTF-16 in zero-terminated arrays of char16_t. What names a source file, a log format or a
// word on the network is narrow: zero-terminated bytes, with the same functions under a name that
// ends in A. A character is one element of either, never a whole code point.
//
// A bound counts elements, the terminator's place included. Whoever writes text is given the bound of
// the destination, writes never past it, cuts what is too long and always terminates; a bound of 0
// writes nothing. The comparing and searching functions stop at the terminator or the bound,
// whichever comes first.
//
// A growable string is a TArray of characters: empty, or with its terminator inside the count.
//
// "ASCII folding" treats A to Z like a to z and leaves every other character as it is.
#pragma once
#include "base/rtl/strformat.h"
#include <cstdarg>

template <class T>
class TArray;

constexpr u32 STR_UNBOUND = 0xFFFFFFFF;

// Length and duplicates.
u32 StrLen(const char16_t * text);  // without the terminator
u32 StrLenA(const char * text);
u32 StrBytes(const char16_t * text);  // with the terminator
u32 StrBytesA(const char * text);

// Released with MemFree.
char16_t * StrDup(const char16_t * text, const char * file = __builtin_FILE(), u32 line = __builtin_LINE());
char * StrDupA(const char * text, const char * file = __builtin_FILE(), u32 line = __builtin_LINE());

// Copies. The source must not lie in the destination.
void StrCopy(char16_t * dest, const char16_t * source, u32 chars);
void StrCopyA(char * dest, const char * source, u32 bytes);
u32 StrCopyLen(char16_t * dest, const char16_t * source, u32 chars);  // gives the length copied
void StrAppend(char16_t * dest, const char16_t * source, u32 chars);  // chars: of the whole destination
void StrAppendA(char * dest, const char * source, u32 bytes);
void StrLower(char16_t * text, u32 chars = STR_UNBOUND);  // folds in place
// Folds, and gives the place of the terminator it wrote.
char16_t * StrLowerCopy(char16_t * dest, const char16_t * source, u32 chars);

// Order: -1, 0 or 1. Wide characters are unsigned, narrow ones signed: there 0x80 to 0xFF come first.
i32 StrCmp(const char16_t * a, const char16_t * b, u32 chars = STR_UNBOUND);
i32 StrCmpA(const char * a, const char * b, u32 bytes = STR_UNBOUND);
i32 StrCmpI(const char16_t * a, const char16_t * b, u32 chars = STR_UNBOUND);  // folds
i32 StrCmpIA(const char * a, const char * b, u32 bytes = STR_UNBOUND);

// Searches; null when there is none. StrChr finds the terminator too, StrRChr does not.
const char16_t * StrChr(const char16_t * text, char16_t character, u32 chars = STR_UNBOUND);
const char * StrChrA(const char * text, char character, u32 bytes = STR_UNBOUND);
const char16_t * StrRChr(const char16_t * text, char16_t character);
const char * StrRChrA(const char * text, char character);
const char16_t * StrStr(const char16_t * text, const char16_t * part);
const char * StrStrA(const char * text, const char * part);
const char16_t * StrStrI(const char16_t * text, const char16_t * part);  // folds
const char * StrStrIA(const char * text, const char * part);

// Equal text hashes alike, wide or narrow, as long as it is ASCII. Stored files and the network hold
// these values. StrHashI folds; it goes with StrCmpI.
u32 StrHash(const char16_t * text, u32 chars = STR_UNBOUND);
u32 StrHashA(const char * text, u32 bytes = STR_UNBOUND);
u32 StrHashI(const char16_t * text, u32 chars = STR_UNBOUND);

// Formatting, after the rules of strformat.h. The bounded forms give the length written.
u32 StrVPrintf(char16_t * dest, u32 chars, const char16_t * format, va_list args);
u32 StrVPrintfA(char * dest, u32 bytes, const char * format, va_list args);
u32 StrVPrintfWiden(char16_t * dest, u32 chars, const char * format, va_list args);  // narrow "%s" too
u32 StrPrintfRaw(char16_t * dest, u32 chars, const char16_t * format, ...);          // unchecked
u32 StrPrintfRawA(char * dest, u32 bytes, const char * format, ...);
void StrArrayVPrintfA(TArray<char> * dest, const char * format, va_list args);  // appends
void StrArrayPrintfRaw(TArray<char16_t> * dest, const char16_t * format, ...);
void StrArrayPrintfRawA(TArray<char> * dest, const char * format, ...);

template <class... Args>
u32 StrPrintf(char16_t * dest, u32 chars, StrFormat<Args...> format, Args... args) {
    return StrPrintfRaw(dest, chars, format.text, args...);
}
template <class... Args>
u32 StrPrintfA(char * dest, u32 bytes, StrFormatA<Args...> format, Args... args) {
    return StrPrintfRawA(dest, bytes, format.text, args...);
}
template <class... Args>
void StrArrayPrintf(TArray<char16_t> * dest, StrFormat<Args...> format, Args... args) {
    StrArrayPrintfRaw(dest, format.text, args...);
}
template <class... Args>
void StrArrayPrintfA(TArray<char> * dest, StrFormatA<Args...> format, Args... args) {
    StrArrayPrintfRawA(dest, format.text, args...);
}

// Takes the next token and moves the cursor behind it; false when only separators are left. With the
// double quote among the separators, a quoted token may hold the others, or nothing. A null
// destination skips the token. The growable destination must be empty.
bool StrToken(const char16_t ** cursor, char16_t * dest, u32 chars, const char16_t * separators);
bool StrTokenArray(const char16_t ** cursor, TArray<char16_t> * dest, const char16_t * separators);

// The UTF-8 of stored files and the network: each UTF-16 unit for itself, so surrogates become two
// three-byte forms. For names and texts of the system there is base/os/system/ansi.h.
u32 StrToUtf8(char * dest, const char16_t * source, u32 bytes);      // gives the bytes written
u32 StrUtf8Bytes(const char16_t * source, u32 chars = STR_UNBOUND);  // with the terminator
u32 StrFromUtf8(char16_t * dest, const char * source, u32 chars);    // gives the length written

// Numbers, after the rules of strtol, strtoul and strtod; out of range they saturate at 32 bits. The
// end (may be null) is where reading stopped: the start when there was no number, which gives 0.
i32 StrToInt(const char16_t * text, const char16_t ** end = nullptr, u32 base = 10);
i32 StrToIntA(const char * text, const char ** end = nullptr, u32 base = 10);
u32 StrToUnsigned(const char16_t * text, const char16_t ** end = nullptr, u32 base = 10);
u32 StrToUnsignedA(const char * text, const char ** end = nullptr, u32 base = 10);
f32 StrToFloat(const char16_t * text, const char16_t ** end = nullptr);
f32 StrToDecimal(const char16_t * text, const char16_t ** end = nullptr);  // not "0x1p3", "inf" or "nan"

char16_t StrHexDigit(u32 value);  // upper case, of the low 4 bits

// Walks texts packed one behind the other: gives the one at the cursor and moves on, or null when no
// terminator lies before the end.
const char16_t * StrNextInBlock(const char16_t ** cursor, const char16_t * end);

// Characters of the scripts that players write in.
char16_t CharToLower(char16_t character);  // Latin-1, except O with stroke and thorn
inline char16_t CharToLowerAscii(char16_t character) {
    return character >= 'A' && character <= 'Z' ? static_cast<char16_t>(character + 32) : character;
}
inline char16_t CharToUpperAscii(char16_t character) {
    return character >= 'a' && character <= 'z' ? static_cast<char16_t>(character - 32) : character;
}
bool CharIsLetter(char16_t character);
i32 CharRangeIndex(char16_t character);  // of the ranges that names and fonts know; -1: none

// A search in text that may be changed gives text that may be changed.
inline char16_t * StrChr(char16_t * text, char16_t character, u32 chars = STR_UNBOUND) {
    return const_cast<char16_t *>(StrChr(const_cast<const char16_t *>(text), character, chars));
}
inline char * StrChrA(char * text, char character, u32 bytes = STR_UNBOUND) {
    return const_cast<char *>(StrChrA(const_cast<const char *>(text), character, bytes));
}
inline char16_t * StrRChr(char16_t * text, char16_t character) {
    return const_cast<char16_t *>(StrRChr(const_cast<const char16_t *>(text), character));
}
inline char * StrRChrA(char * text, char character) {
    return const_cast<char *>(StrRChrA(const_cast<const char *>(text), character));
}
