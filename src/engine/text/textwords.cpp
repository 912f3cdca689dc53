#include "engine/text/textwords.h"

// The functions never move past a zero, so they cannot leave a zero-terminated string.

static bool SkipValue(const char16_t ** cursor) {
    for (;;) {
        const char16_t word = **cursor;
        if ((word & ~VALUE_CONTINUES) < VALUE_BASE) return false;
        ++*cursor;
        if (!(word & VALUE_CONTINUES)) return true;
    }
}

static bool SkipLiteral(const char16_t ** cursor) {
    while (**cursor >= WORD_FIRST_CHAR) ++*cursor;
    return *(*cursor)++ == WORD_CLOSE;
}

static bool SkipString(const char16_t ** cursor, char16_t endWord, u32 remainingDepth);

static bool SkipParams(const char16_t ** cursor, u32 remainingDepth) {
    while (**cursor > WORD_LITERAL) {
        bool isValid = false;
        switch (TextParamGetKind(u32{*(*cursor)++} - VALUE_BASE)) {
        case TEXT_PARAM_NONE: break;
        case TEXT_PARAM_NUMBER: isValid = SkipValue(cursor); break;
        case TEXT_PARAM_STRING: isValid = SkipLiteral(cursor); break;
        case TEXT_PARAM_CODED:
            isValid = remainingDepth && SkipString(cursor, WORD_CLOSE, remainingDepth - 1);
            break;
        }
        if (!isValid) return false;
    }
    return true;
}

static bool SkipString(const char16_t ** cursor, char16_t endWord, u32 remainingDepth) {
    while (**cursor != endWord) {
        if (**cursor == WORD_LITERAL) {
            ++*cursor;
            if (!SkipLiteral(cursor)) return false;
            continue;
        }
        if (**cursor == WORD_JOIN) ++*cursor;
        if (!SkipValue(cursor)) return false;  // the sentence's id
        // A protected sentence also has a key. Its first word has this flag, unlike a parameter's type.
        if (**cursor & VALUE_CONTINUES && !SkipValue(cursor)) return false;
        if (!SkipParams(cursor, remainingDepth)) return false;
    }
    ++*cursor;
    return true;
}

bool TextWordsAreValid(const char16_t * words) {
    // The first word must belong to the id of a sentence.
    if (!words || (*words & ~VALUE_CONTINUES) < VALUE_BASE) return false;
    const char16_t * cursor = words;
    return SkipString(&cursor, WORD_END, TEXT_MAX_DEPTH) && cursor - words <= TEXT_MAX_WORDS;
}
