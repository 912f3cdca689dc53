// textwords.h - the words that a coded string is made of.
//
//     string:   segment, more segments, WORD_END
//     segment:  [WORD_JOIN] id [key] parameters      a sentence; the key deciphers a protected one
//               WORD_LITERAL characters WORD_CLOSE   plain text; never the first
//     parameter: 0x100 + its type, then by type a value, or characters and WORD_CLOSE, or a whole string that ends in
//                WORD_CLOSE in place of WORD_END
//
// A value is written in base 0x7F00, the highest digit first, as words from VALUE_BASE on; all but the last have
// VALUE_MORE. So no value contains a word that ends or joins anything. In literal text '\' takes the meaning from
// the '[', ']' or '\' behind it.
//
// Servers send such strings: they are walked by these functions after TextWordsAreSound alone.
#pragma once
#include "host/types.h"

constexpr char16_t WORD_END = 0;
constexpr char16_t WORD_CLOSE = 1;
constexpr char16_t WORD_JOIN = 2;
constexpr char16_t WORD_LITERAL = 3;
constexpr char16_t WORD_FIRST_CHAR = 0x000A;  // of literal text
constexpr char16_t VALUE_BASE = 0x0100;
constexpr char16_t VALUE_MORE = 0x8000;
constexpr u32 VALUE_RADIX = 0x7F00;

constexpr u32 TEXT_MAX_WORDS = 65535;  // of a coded string, and of what it reads as
constexpr u32 TEXT_MAX_DEPTH = 32;     // strings within strings

enum TextParamKind : u8 {
    TEXT_PARAM_NONE,
    TEXT_PARAM_NUMBER,
    TEXT_PARAM_STRING,
    TEXT_PARAM_CODED,
};
constexpr TextParamKind TextParamGetKind(u32 type) {
    if (type - 7 < 3) return TEXT_PARAM_STRING;
    if (type - 10 < 3) return TEXT_PARAM_CODED;
    return type - 1 < 15 ? TEXT_PARAM_NUMBER : TEXT_PARAM_NONE;
}

// A whole string: zero-terminated, within both limits, begun by a sentence.
bool TextWordsAreSound(const char16_t * words);

// In a sound string; each moves the cursor on.
inline u64 TextReadValue(const char16_t ** cursor) {
    u64 value = 0;
    for (;; value *= VALUE_RADIX) {
        const char16_t word = *(*cursor)++;
        value += (word & ~VALUE_MORE) - u32{VALUE_BASE};
        if (!(word & VALUE_MORE)) return value;
    }
}
inline const char16_t *
TextReadLiteral(const char16_t ** cursor) {  // gives its end; the cursor is behind WORD_CLOSE
    const char16_t * at = *cursor;
    while (*at != WORD_CLOSE) ++at;
    *cursor = at + 1;
    return at;
}
