// tokentable.h - finds out which keyword a text starts with.
//
// For parsers that meet few keywords often, like that of marked-up text. Case does not count. A table is
// built once and then only read, from any thread; the keywords' texts outlive it.
#pragma once
#include "base/rtl/array.h"

struct Token {
    const char16_t * text;
    i32 value;
};

struct TokenTable {
    struct Slot {
        const char16_t * text;  // null: empty
        i32 value;
        u32 hash;
        u32 length;
    };
    TArray<Slot> slots;     // a power of two, half of them empty at least
    TArray<Token> byValue;  // as many
    u32 hashLength = 0;     // how many characters the hash is made of: those of the shortest keyword
};

void TokenTableBuild(TokenTable * table, u32 count, const Token * tokens);

// Moves the cursor behind the keyword that it stands on; the keyword may go on as a longer word. False,
// and a value of -1, when it stands on none. Of two keywords that both match, the one built in first
// wins, if they share their first hashLength characters.
bool TokenTableMatch(const TokenTable & table, const char16_t ** cursor, i32 * value);
bool TokenTableFind(const TokenTable & table, const char16_t * word, i32 * value);  // the whole word

// The keyword of a value, the first built in of several; null when there is none.
const char16_t * TokenTableFindText(const TokenTable & table, i32 value);
