// textfixup.h - which rule a bracketed name in a localised text stands for.
//
// Texts hold names like "[pl]" that the language decides about: articles, elisions, endings. The rule
// depends on the name, on the language, and on whether the name continues a word or begins one. What a rule
// does is the text system's own matter.
#pragma once
#include "host/types.h"

enum TextFixupPosition : u8 {
    TEXT_FIXUP_ATTACHED,    // it continues a word
    TEXT_FIXUP_STANDALONE,  // nothing but markup stands between it and the start or the last separator
    TEXT_FIXUP_EITHER,
};

constexpr u8 TEXT_FIXUP_ANY_LANGUAGE = 18;

struct TextFixupRule {
    u32               nameHash;
    u8                language;
    u8                rule;  // 0 to 6
    TextFixupPosition position;
};

const TextFixupRule * TextFixupFindRule(u32 nameHash, u32 language, u32 position);  // null: none
