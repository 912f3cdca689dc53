// tokentable.h - a hash table that finds the keyword at the start of a text.
//
// For parsers that look up a few keywords often, such as that of marked-up text. Case is ignored. A built table is
// read-only and thread-safe. The strings of the keywords must outlive it.
#pragma once
#include "base/rtl/array.h"

struct Token {
    const char16_t * text;
    i32 value;
};

struct TokenTable {
    struct Slot {
        const char16_t * text;  // null: free slot
        i32 value;
        u32 hash;
        u32 length;
    };
    TArray<Slot> textSlots;    // a power of two; at least half of them are free
    TArray<Token> valueSlots;  // a second hash table, by value, of the same size
    u32 hashLength = 0;        // number of characters that are hashed: the length of the shortest keyword
};

void TokenTableBuild(TokenTable * table, u32 count, const Token * tokens);

// Finds the keyword at the cursor and moves the cursor after it; the text may continue without a separator. False,
// with a value of -1: there is none. If two keywords match and have the same first hashLength characters, the one
// that was added first is found.
bool TokenTableMatch(const TokenTable & table, const char16_t ** cursor, i32 * value);
// Matches complete words only.
bool TokenTableFind(const TokenTable & table, const char16_t * word, i32 * value);

// Returns the keyword with this value, or null; if there are several, the one that was added first.
const char16_t * TokenTableFindText(const TokenTable & table, i32 value);
