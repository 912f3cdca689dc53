// textfixuprule.h - the grammar rules and marks of all languages.
//
// Sentences contain names like "[the]" or "[s]" where the text depends on the language: articles, endings, particles.
// The meaning of a name depends on the language, and on whether it directly follows a word. Rules are found by the
// hash of their names (StrHashI). Those that end in a quote, as in ["geese"], contain their own text.
#pragma once
#include "host/types.h"

enum TextFixupKind : u8 {
    TEXT_FIXUP_BREAK,  // separates the marks before it from the rules after it, and vice versa
    TEXT_FIXUP_ESCAPE,
    TEXT_FIXUP_GENDER,
    TEXT_FIXUP_PLURAL,
    TEXT_FIXUP_MARKER,  // information for other rules
    TEXT_FIXUP_ARTICLE,
    TEXT_FIXUP_PARTICLE,
};

enum TextFixupPosition : u8 {
    TEXT_FIXUP_ATTACHED,    // directly after a word
    TEXT_FIXUP_STANDALONE,  // all other positions
    TEXT_FIXUP_EITHER,
};

enum TextFixupToken : u8 {  // named after the text in brackets, or its meaning
    FIX_B,
    FIX_LBRACKET,
    FIX_RBRACKET,
    FIX_SEPARATOR,
    FIX_NULL,
    FIX_F_QUOTE,
    FIX_QUOTE,
    FIX_PL_QUOTE,
    FIX_MASCULINE,
    FIX_FEMININE,
    FIX_NEUTER,
    FIX_PLURAL_MASCULINE,  // in the order of the three above
    FIX_PLURAL_FEMININE,
    FIX_PLURAL_NEUTER,
    FIX_PLURAL,
    FIX_NUMBER_PLURAL,
    FIX_NUMBER_SINGULAR,
    FIX_NO_ARTICLE,
    FIX_PROPER_NAME,
    FIX_NO_SEPARATORS,
    FIX_SUBJECT_MALE,
    FIX_SUBJECT_FEMALE,
    FIX_S,
    FIX_ES,
    FIX_X,
    FIX_AL,
    FIX_E,
    FIX_EN,
    FIX_ER,
    FIX_N_ENDING,
    FIX_A,
    FIX_I,
    FIX_HI,
    FIX_CUT,  // "[_]"
    FIX_AN,
    FIX_THE,
    FIX_UN,
    FIX_LE,
    FIX_IL,
    FIX_EL,
    FIX_DER,
    FIX_DEN,
    FIX_DEM,
    FIX_DES,
    FIX_EIN,  // in the order of the four above
    FIX_EINEN,
    FIX_EINEM,
    FIX_EINES,
    FIX_I_GA,
    FIX_EUN_NEUN,
    FIX_EUL_REUL,
    FIX_GWA_WA,
    FIX_EURO_RO,
};

constexpr u8 TEXT_FIXUP_ANY_LANGUAGE = 18;

struct TextFixupRule {
    u32 nameHash;
    u8 language;
    TextFixupKind kind;
    TextFixupPosition position;
    TextFixupToken token;
};

const TextFixupRule * TextFixupFindRule(u32 nameHash, u32 language, u32 position);  // null: none
