// text.h - conversion between UTF-16 and UTF-8.
//
// The program uses UTF-16, the system UTF-8. Invalid sequences (half surrogate pairs, malformed or truncated UTF-8)
// read as U+FFFD, so that no text can hide a character from a check.
#pragma once
#include "host/types.h"

constexpr char32_t TEXT_INVALID = 0xFFFD;

// Reads the code point at the cursor, and advances the cursor, which must be before the end.
inline char32_t TextReadCodePoint(const char16_t ** cursor, const char16_t * end) {
    const char32_t unit = *(*cursor)++;
    if ((unit & 0xF800) != 0xD800) return unit;
    if (unit >= 0xDC00 || *cursor == end || (**cursor & 0xFC00) != 0xDC00) return TEXT_INVALID;
    return 0x10000 + ((unit & 0x3FF) << 10) + (*(*cursor)++ & 0x3FF);
}

char32_t TextReadMultiByte(const char ** cursor, const char * end);  // reads a sequence of several bytes

inline char32_t TextReadCodePoint(const char ** cursor, const char * end) {
    if (static_cast<u8>(**cursor) < 0x80) return static_cast<u8>(*(*cursor)++);
    return TextReadMultiByte(cursor, end);
}

// Writes a code point, and returns the number of elements written: up to 2 in UTF-16, up to 4 in UTF-8.
inline u32 TextWriteCodePoint(char16_t * dest, char32_t codePoint) {
    if (codePoint < 0x10000) {
        dest[0] = static_cast<char16_t>(codePoint);
        return 1;
    }
    dest[0] = static_cast<char16_t>(0xD7C0 + (codePoint >> 10));
    dest[1] = static_cast<char16_t>(0xDC00 + (codePoint & 0x3FF));
    return 2;
}
u32 TextWriteCodePoint(char * dest, char32_t codePoint);

// The lower-case letter, for all scripts. Returns the letter itself if its lower case has another length in UTF-8.
char32_t TextToLower(char32_t codePoint);

// Compares ignoring case, as file names are compared.
template <class Char>
bool TextEqualsIgnoreCase(const Char * a, usize aChars, const Char * b, usize bChars) {
    const Char * const aEnd = a + aChars;
    const Char * const bEnd = b + bChars;
    while (a != aEnd && b != bEnd) {
        const char32_t one = TextReadCodePoint(&a, aEnd), other = TextReadCodePoint(&b, bEnd);
        if (one != other && TextToLower(one) != TextToLower(other)) return false;
    }
    return a == aEnd && b == bEnd;
}

usize TextLength(const char16_t * text);  // length without the terminator

// Convert terminated texts. The result is always terminated, and never cut within a character. Return the length
// written.
u32 TextToUtf8(char * dest, u32 bytes, const char16_t * source);
u32 TextFromUtf8(char16_t * dest, u32 chars, const char * source);
