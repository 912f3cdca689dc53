// textwords.h - the format of coded strings, which consist of 16-bit words.
//
//     string:   segment, more segments, WORD_END
//     segment:  [WORD_JOIN] id [key] parameters      a sentence; the key deciphers a protected one
//               WORD_LITERAL characters WORD_CLOSE   plain text; never the first
//     parameter: 0x100 + its type, then by type a value, or characters and WORD_CLOSE, or a whole string that ends in
//                WORD_CLOSE in place of WORD_END
//
// A value is written in base 0x7F00, the most significant digit first. Its digits are words from VALUE_BASE on; all
// except the last one have VALUE_CONTINUES. So a value never contains a control word. In literal text, '\\' escapes a
// following '[', ']' or '\\'.
//
// Servers send such strings: only use these functions after TextWordsAreValid has accepted them.
#pragma once
#include "host/types.h"

constexpr char16_t WORD_END = 0;
constexpr char16_t WORD_CLOSE = 1;
constexpr char16_t WORD_JOIN = 2;
constexpr char16_t WORD_LITERAL = 3;
constexpr char16_t WORD_FIRST_CHAR = 0x000A;  // the lowest character in literal text
constexpr char16_t VALUE_BASE = 0x0100;
constexpr char16_t VALUE_CONTINUES = 0x8000;
constexpr u32 VALUE_RADIX = 0x7F00;

constexpr u32 TEXT_MAX_WORDS = 65535;  // limit of a coded string, and of its decoded text
constexpr u32 TEXT_MAX_DEPTH = 32;     // limit of nested strings

enum TextParamKind : u8 {
    TEXT_PARAM_NONE,
    TEXT_PARAM_NUMBER,
    TEXT_PARAM_STRING,
    TEXT_PARAM_CODED,
};
constexpr TextParamKind TextParamGetKind(u32 type) {  // type: TextNumber, TextString or TextCoded
    constexpr u32 FIRST_TYPE = 1, TYPES = 15, FIRST_STRING = 7, FIRST_CODED = 10, TYPES_PER_TEXT_KIND = 3;
    if (type - FIRST_STRING < TYPES_PER_TEXT_KIND) return TEXT_PARAM_STRING;
    if (type - FIRST_CODED < TYPES_PER_TEXT_KIND) return TEXT_PARAM_CODED;
    return type - FIRST_TYPE < TYPES ? TEXT_PARAM_NUMBER : TEXT_PARAM_NONE;
}

// Checks a complete string: it is zero-terminated, starts with a sentence, and is within both limits.
bool TextWordsAreValid(const char16_t * words);

// Only for valid strings. Both functions advance the cursor.
inline u64 TextReadValue(const char16_t ** cursor) {
    u64 value = 0;
    for (;; value *= VALUE_RADIX) {
        const char16_t word = *(*cursor)++;
        value += (word & ~VALUE_CONTINUES) - u32{VALUE_BASE};
        if (!(word & VALUE_CONTINUES)) return value;
    }
}
// Returns the end of the text; the cursor is after WORD_CLOSE.
inline const char16_t * TextReadLiteral(const char16_t ** cursor) {
    const char16_t * literalEnd = *cursor;
    while (*literalEnd != WORD_CLOSE) ++literalEnd;
    *cursor = literalEnd + 1;
    return literalEnd;
}
