// str.h - strings.
//
// Text is UTF-16 in zero-terminated arrays of char16_t. Names of source files, log formats and some network texts are
// narrow (char); the functions for those end in A. A character here is one array element, not a code point.
//
// Limits (`chars`, `bytes`) count elements. For a destination they include the terminator: text that does not fit is
// cut off, and the result is always terminated, except with a limit of 0, which writes nothing. Comparing and
// searching stops at the terminator or the limit, whichever comes first.
//
// A growable string is a TArray of characters. It is either empty, or its count includes the terminator.
//
// "Folding" converts A to Z to lower case and leaves all other characters unchanged.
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

// Free the result with MemFree.
char16_t * StrDup(const char16_t * text, const char * file = __builtin_FILE(), u32 line = __builtin_LINE());
char * StrDupA(const char * text, const char * file = __builtin_FILE(), u32 line = __builtin_LINE());

// Source and destination must not overlap.
void StrCopy(char16_t * dest, const char16_t * source, u32 chars);
void StrCopyA(char * dest, const char * source, u32 bytes);
u32 StrCopyLen(char16_t * dest, const char16_t * source, u32 chars);  // returns the length copied
void StrAppend(char16_t * dest, const char16_t * source, u32 chars);  // chars: size of the whole destination
void StrAppendA(char * dest, const char * source, u32 bytes);
void StrLower(char16_t * text, u32 chars = STR_UNBOUND);  // folds in place
// Folds the copy, and returns a pointer to its terminator.
char16_t * StrLowerCopy(char16_t * dest, const char16_t * source, u32 chars);

// Return -1, 0 or 1. char16_t compares as unsigned, char as signed: 0x80 to 0xFF come before ASCII.
i32 StrCmp(const char16_t * a, const char16_t * b, u32 chars = STR_UNBOUND);
i32 StrCmpA(const char * a, const char * b, u32 bytes = STR_UNBOUND);
i32 StrCmpI(const char16_t * a, const char16_t * b, u32 chars = STR_UNBOUND);  // folds
i32 StrCmpIA(const char * a, const char * b, u32 bytes = STR_UNBOUND);

// Return null if nothing is found. StrChr can also find the terminator, StrRChr cannot.
const char16_t * StrChr(const char16_t * text, char16_t character, u32 chars = STR_UNBOUND);
const char * StrChrA(const char * text, char character, u32 bytes = STR_UNBOUND);
const char16_t * StrRChr(const char16_t * text, char16_t character);
const char * StrRChrA(const char * text, char character);
const char16_t * StrStr(const char16_t * text, const char16_t * part);
const char * StrStrA(const char * text, const char * part);
const char16_t * StrStrI(const char16_t * text, const char16_t * part);  // folds
const char * StrStrIA(const char * text, const char * part);

// ASCII text has the same hash as char and as char16_t. The values are stored in files and sent over the network, so
// they must not change. StrHashI ignores case, like StrCmpI.
u32 StrHash(const char16_t * text, u32 chars = STR_UNBOUND);
u32 StrHashA(const char * text, u32 bytes = STR_UNBOUND);
u32 StrHashI(const char16_t * text, u32 chars = STR_UNBOUND);

// Formats are described in strformat.h. Functions with a limit return the length written.
u32 StrVPrintf(char16_t * dest, u32 chars, const char16_t * format, va_list args);
u32 StrVPrintfA(char * dest, u32 bytes, const char * format, va_list args);
// Narrow format and "%s", wide result.
u32 StrVPrintfWiden(char16_t * dest, u32 chars, const char * format, va_list args);
// The format is not checked at compile time.
u32 StrPrintfRaw(char16_t * dest, u32 chars, const char16_t * format, ...);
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

// Reads the next token and moves the cursor behind it. False: only separators were left. If the separators include
// the double quote, a quoted token may contain the other separators, or be empty. A null destination skips the token.
// The destination array must be empty.
bool StrToken(const char16_t ** cursor, char16_t * dest, u32 chars, const char16_t * separators);
bool StrTokenArray(const char16_t ** cursor, TArray<char16_t> * dest, const char16_t * separators);

// UTF-8 as in stored files and on the network: each UTF-16 unit is encoded separately, so a surrogate pair takes six
// bytes. For file names and texts of the operating system use base/os/system/ansi.h.
u32 StrToUtf8(char * dest, const char16_t * source, u32 bytes);      // returns the bytes written
u32 StrUtf8Bytes(const char16_t * source, u32 chars = STR_UNBOUND);  // including the terminator
u32 StrFromUtf8(char16_t * dest, const char * source, u32 chars);    // returns the length written

constexpr u32 STR_BASE_FROM_PREFIX = 0;  // "0x" or "0" before a number selects its base
// Parse numbers like strtol, strtoul and strtod; values out of range are clamped to 32 bits. `end` (may be null)
// receives where parsing stopped. Without a number, that is the start, and the result is 0.
i32 StrToInt(const char16_t * text, const char16_t ** end = nullptr, u32 base = 10);
i32 StrToIntA(const char * text, const char ** end = nullptr, u32 base = 10);
u32 StrToUnsigned(const char16_t * text, const char16_t ** end = nullptr, u32 base = 10);
u32 StrToUnsignedA(const char * text, const char ** end = nullptr, u32 base = 10);
f32 StrToFloat(const char16_t * text, const char16_t ** end = nullptr);
// Does not accept "0x1p3", "inf" or "nan".
f32 StrToDecimal(const char16_t * text, const char16_t ** end = nullptr);

char16_t StrHexDigit(u32 value);  // upper case; uses the low 4 bits

// Iterates over consecutive zero-terminated texts: returns the text at the cursor and advances, or returns null if
// there is no terminator before `end`.
const char16_t * StrNextInBlock(const char16_t ** cursor, const char16_t * end);

// Character classes.
char16_t CharToLower(char16_t character);  // ASCII and Latin-1, except the letters O with stroke and thorn
inline char16_t CharToLowerAscii(char16_t character) {
    return character >= 'A' && character <= 'Z' ? static_cast<char16_t>(character + 32) : character;
}
inline char16_t CharToUpperAscii(char16_t character) {
    return character >= 'a' && character <= 'z' ? static_cast<char16_t>(character - 32) : character;
}
bool CharIsLetter(char16_t character);
// Index of the supported character range, which names and fonts use; -1: unsupported.
i32 CharRangeIndex(char16_t character);

// Overloads for text that is not const.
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
