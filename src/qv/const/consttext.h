// consttext.h - the archive files with the interface's texts and fonts, and the text styles.
//
// At start-up, these tables are passed to the text system and to the frames. The content builder uses them to write
// the files.
#pragma once
#include "host/types.h"

// --- texts: CONST_TEXTS_PER_FILE per file, with the same ids in all languages ---

constexpr u32 CONST_TEXTS = 100298;  // upper limit of text ids
constexpr u32 CONST_TEXTS_PER_FILE = 1024;
constexpr u32 CONST_TEXT_FILES = 99;  // per language
constexpr u32 CONST_LANGUAGES = 18;

constexpr u32 ConstTextFileId(u32 language, u32 file) { return 1000000 + 100 * language + file; }

const u32 * ConstTextFileIds(u32 language);  // CONST_TEXT_FILES ids; all 0 for a language without texts

// One byte for each language with a complete translation: players can choose these. Without this file, all languages
// can be chosen.
constexpr u32 CONST_COMPLETE_LANGUAGES_FILE = 1002000;

// Names that the server reveals. They are stored encrypted, each with its own key, which is sent with the text's id.
constexpr u32 CONST_TEXT_SECURE_FIRST = 97 * CONST_TEXTS_PER_FILE,
              CONST_TEXT_SECURE_END = CONST_TEXT_SECURE_FIRST + 64;

const u32 * ConstTextGetStringTable();  // one bit per text: whether it is encrypted

// --- fonts ---

constexpr u32 CONST_FONTS = 8;
constexpr u32 CONST_FONT_SIZE_OPTIONS = 3;  // that the player can choose from
constexpr u32 CONST_FONT_SCALES = 8;        // includes larger ones for large screens
constexpr u32 CONST_FONT_SETS = 5;          // groups of languages
constexpr u32 CONST_FONT_RANGES = 13;       // character ranges, with one file each
constexpr u32 CONST_FONT_OWN_RANGES = 5;    // the first ranges, which each font has for itself

constexpr u32 ConstFontFileId(u32 scale, u32 font, u32 rangeIndex) {
    return 2000000 + 1000 * scale + 100 * font + rangeIndex;
}

// East Asian characters are shared by all fonts of the same height, because there are many. Above this height, the
// font is scaled.
constexpr u32 CONST_FONT_SHARED_HEIGHT = 30;
constexpr u32 ConstFontSharedFileId(u32 height, u32 rangeIndex) {
    return 2010000 + 100 * height + rangeIndex;
}

struct ConstFontRange {  // both inclusive
    u32 first;
    u32 last;
};
struct ConstFont {
    u32 set;  // a language, or 0 for all languages without a set of their own
    u32 scale;
    u32 font;
    u32 flags;
    Coord2u cell;
    u32 files[CONST_FONT_RANGES];  // 0: none
};

// Index: below CONST_FONTS * CONST_FONT_SCALES * CONST_FONT_SETS.
const ConstFont * ConstFontGet(u32 index);
const ConstFontRange * ConstFontRanges();  // CONST_FONT_RANGES ranges
u32 ConstFontHeight(u32 font, u32 scale);

// --- styles ---

enum ConstTextStyleId : u32 {
    CONST_STYLE_BODY,
    CONST_STYLE_EMPHASIS,
    CONST_STYLE_DEEMPHASIS,
    // Labels of buttons with an access key.
    CONST_STYLE_LABEL,
    CONST_STYLE_LABEL_DISABLED,
    CONST_STYLE_LABEL_HOVERED,
    CONST_STYLE_TITLE,
    CONST_STYLE_HEADER_1,
    CONST_STYLE_HEADER_2,
    CONST_STYLE_BANNER_SUB,
    CONST_STYLE_BANNER,
    CONST_STYLE_CINEMATIC,
    // Dark text for bright pages.
    CONST_STYLE_PAGE,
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
    const char16_t * tag;  // the tag that selects this style in marked-up text, or null
};
const ConstTextStyle * ConstTextStyleGet(u32 style);
