// consttext.h - which files of the archive hold the interface's texts and letters, and the styles of its text.
//
// The interface's start hands these rows to the text system and to the frames; whoever makes content writes the
// files that they name.
#pragma once
#include "host/types.h"

// --- texts: TEXTS_PER_FILE to a file, the same number in each language

constexpr u32 CONST_TEXTS = 100298;  // ids end below it
constexpr u32 CONST_TEXTS_PER_FILE = 1024;
constexpr u32 CONST_TEXT_FILES = 99;  // of a language
constexpr u32 CONST_LANGUAGES = 18;

constexpr u32 ConstTextFileId(u32 language, u32 file) { return 1000000 + 100 * language + file; }

const u32 * ConstTextFileIds(u32 language);  // CONST_TEXT_FILES of them; all 0 where a language has no texts

// A byte for each language whose texts are whole: players choose among them. Without this file they choose among all.
constexpr u32 CONST_COMPLETE_LANGUAGES_FILE = 1002000;

// Names that a server reveals: stored enciphered, each with its own key, which comes with the text's id.
constexpr u32 CONST_TEXT_SECURE_FIRST = 97 * CONST_TEXTS_PER_FILE,
              CONST_TEXT_SECURE_TERM = CONST_TEXT_SECURE_FIRST + 64;

const u32 * ConstTextGetStringTable();  // a bit for each text: whether it is enciphered

// --- letters

constexpr u32 CONST_FONTS = 8;
constexpr u32 CONST_FONT_SIZE_OPTIONS = 3;  // sizes that a player has;
constexpr u32 CONST_FONT_SCALES = 8;        // on a large screen the next ones
constexpr u32 CONST_FONT_SETS = 5;          // of languages
constexpr u32 CONST_FONT_SLOTS = 13;        // ranges of characters, a file each
constexpr u32 CONST_FONT_OWN_SLOTS = 5;     // these each font has for itself

constexpr u32 ConstFontFileId(u32 scale, u32 font, u32 slot) {
    return 2000000 + 1000 * scale + 100 * font + slot;
}

// East Asian letters are many: all fonts of one height share them. Higher ones draw those of this height larger.
constexpr u32 CONST_FONT_SHARED_HEIGHT = 30;
constexpr u32 ConstFontSharedFileId(u32 height, u32 slot) { return 2010000 + 100 * height + slot; }

struct ConstFontRange {  // both included
    u32 first;
    u32 last;
};
struct ConstFont {
    u32 set;  // the language, or 0 for all that have no set of their own
    u32 scale;
    u32 font;
    u32 flags;
    Coord2u cell;
    u32 files[CONST_FONT_SLOTS];  // 0: none
};

const ConstFont * ConstFontGet(u32 index);  // below CONST_FONTS * CONST_FONT_SCALES * CONST_FONT_SETS
const ConstFontRange * ConstFontRanges();   // CONST_FONT_SLOTS of them
u32 ConstFontHeight(u32 font, u32 scale);

// --- styles

enum ConstTextStyleId : u32 {
    CONST_STYLE_BODY,
    CONST_STYLE_EMPHASIS,
    CONST_STYLE_DEEMPHASIS,
    CONST_STYLE_LABEL,  // the next three show a hot key
    CONST_STYLE_LABEL_DISABLED,
    CONST_STYLE_LABEL_HOVERED,
    CONST_STYLE_TITLE,
    CONST_STYLE_HEADER_1,
    CONST_STYLE_HEADER_2,
    CONST_STYLE_BANNER_SUB,
    CONST_STYLE_BANNER,
    CONST_STYLE_CINEMATIC,
    CONST_STYLE_PAGE,  // these three are dark, for light pages
    CONST_STYLE_PAGE_HEADER_1,
    CONST_STYLE_PAGE_HEADER_2,
    CONST_STYLES,
};
struct ConstTextStyle {
    u32 font;
    u32 flags;  // GR_FONT_...
    u8 red;
    u8 green;
    u8 blue;
    const char16_t * tag;  // by which marked-up text chooses it, or null
};
const ConstTextStyle * ConstTextStyleGet(u32 style);
