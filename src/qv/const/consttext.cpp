/*
 * Builds the tables of text files, encrypted texts, fonts and styles at compile time, and hands
 * out pointers into them that stay valid while the program runs. The getters that take an index
 * check it with VERIFY and fall back to a valid entry, so they never return null. A style refers
 * to a font by its row in HEIGHTS, and the font list combines each such row with every scale and
 * language set.
 */
#include "qv/const/consttext.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/text/text.h"
#include <algorithm>
#include <array>

// --- texts ---

static constexpr bool HasTexts(u32 language) {
    return language <= TEXT_RUSSIAN || language == TEXT_LANGUAGE_17;
}

static constexpr auto TEXT_FILES = [] {
    std::array<std::array<u32, CONST_TEXT_FILES>, CONST_LANGUAGES> files = {};
    // A language without texts never enters the inner loop, so its row stays 0. Language 2, file 5
    // gets id 1000205; with more than 100 files, the ids would run into those of the next
    // language.
    for (u32 language = 0; language < CONST_LANGUAGES; ++language)
        for (u32 file = 0; HasTexts(language) && file < CONST_TEXT_FILES; ++file)
            files[language][file] = ConstTextFileId(language, file);
    return files;
}();

const u32 * ConstTextFileIds(u32 language) {
    if (!VERIFY(language < CONST_LANGUAGES)) language = 0;
    return TEXT_FILES[language].data();
}

// Text t is bit t % 32 of word t / 32. The 64 encrypted texts start at 99328, so they fill words
// 3104 and 3105.
static constexpr auto SECURE_TEXTS = [] {
    std::array<u32, (CONST_TEXTS + 31) / 32> bits = {};
    for (u32 text = CONST_TEXT_SECURE_FIRST; text < CONST_TEXT_SECURE_END; ++text)
        bits[text / 32] |= 1u << text % 32;
    return bits;
}();

const u32 * ConstTextGetStringTable() { return SECURE_TEXTS.data(); }

// --- fonts ---

static constexpr u32 FONT_SETS[CONST_FONT_SETS] = {0, 1, 6, 7, 8};

// The height of font 0 determines the interface scale, so it must not depend on the language.
static constexpr u8 HEIGHTS[CONST_FONTS][CONST_FONT_SCALES] = {
    {15, 17, 19, 21, 24, 27, 30, 34},  // body, controls
    {15, 17, 19, 21, 24, 27, 30, 34},  // emphasis, titles of windows
    {17, 19, 22, 24, 27, 30, 34, 38},  // title bar
    {19, 22, 24, 27, 30, 34, 38, 43},  // first header
    {21, 24, 27, 30, 34, 38, 42, 48},  // second header, the larger one
    {21, 24, 27, 30, 34, 38, 42, 48},  // subtitles of cinematics
    {24, 27, 30, 34, 38, 43, 48, 54},  // second line of banners
    {36, 41, 46, 50, 58, 65, 72, 82},  // banners
};

// The nesting of the loops defines the index: (position in FONT_SETS * 8 + scale) * 8 + font. The
// third set with scale 1 and font 3 is entry 139. Sets differ only in `set`; heights and files are
// the same.
static constexpr auto FONTS = [] {
    std::array<ConstFont, CONST_FONT_SETS * CONST_FONT_SCALES * CONST_FONTS> fonts = {};
    ConstFont * next = fonts.data();
    for (const u32 set : FONT_SETS)
        for (u32 scale = 0; scale < CONST_FONT_SCALES; ++scale)
            for (u32 font = 0; font < CONST_FONTS; ++font, ++next) {
                const u32 height = HEIGHTS[font][scale];
                *next = {.set = set,
                         .scale = scale,
                         .font = font,
                         .flags = 0,
                         .cell = {height, height},
                         .files = {}};
                // Shared files depend on the height alone. Font 7 at scale 0 is 36 high, is
                // limited to 30, and so uses the same files as font 0 at scale 6.
                for (u32 rangeIndex = 0; rangeIndex < CONST_FONT_RANGES; ++rangeIndex)
                    next->files[rangeIndex] =
                        rangeIndex < CONST_FONT_OWN_RANGES
                            ? ConstFontFileId(scale, font, rangeIndex)
                            : ConstFontSharedFileId(std::min(height, CONST_FONT_SHARED_HEIGHT), rangeIndex);
            }
    return fonts;
}();

const ConstFont * ConstFontGet(u32 index) { return VERIFY(index < FONTS.size()) ? &FONTS[index] : &FONTS[0]; }

// The font comes first here, but the scale does in ConstFontFileId. Both limits are 8, so VERIFY
// does not notice swapped arguments.
u32 ConstFontHeight(u32 font, u32 scale) {
    return VERIFY(font < CONST_FONTS && scale < CONST_FONT_SCALES) ? HEIGHTS[font][scale] : HEIGHTS[0][0];
}

// The position of a range is part of its file ids, and the first five belong to each font, so
// reordering them would assign other files. The ranges are not sorted by character.
static constexpr ConstFontRange RANGES[CONST_FONT_RANGES] = {
    {0x0021, 0x007F}, {0x00A1, 0x00FF}, {0x0100, 0x0180}, {0x0391, 0x0460}, {0x2010, 0x266B},
    {0x3000, 0x3020}, {0x3041, 0x3100}, {0x3105, 0x312A}, {0x3131, 0x318F}, {0xAC00, 0xD7A4},
    {0x4E00, 0x9FA6}, {0xF900, 0xFA6B}, {0xFF01, 0xFFE7},
};

const ConstFontRange * ConstFontRanges() { return RANGES; }

// --- styles ---

static constexpr ConstTextStyle STYLES[CONST_STYLES] = {
    {0, 0, 240, 240, 240, u"Body"},
    {1, 0, 255, 255, 255, u"Emphasis"},
    {0, 0, 180, 180, 180, u"Deemphasis"},
    {0, GR_FONT_ACCELERATOR | GR_FONT_GLOW, 255, 234, 184, nullptr},
    {0, GR_FONT_ACCELERATOR | GR_FONT_GLOW, 160, 160, 160, nullptr},
    {0, GR_FONT_ACCELERATOR | GR_FONT_GLOW, 255, 245, 223, nullptr},
    {2, GR_FONT_GLOW, 255, 241, 215, nullptr},
    {3, GR_FONT_GLOW, 255, 245, 223, u"Header1"},
    {4, GR_FONT_GLOW, 255, 234, 184, u"Header2"},
    {6, GR_FONT_SHADOW, 235, 215, 160, u"BannerSub"},
    {7, GR_FONT_SHADOW, 255, 235, 180, nullptr},
    {5, GR_FONT_GLOW, 240, 240, 240, nullptr},
    {0, 0, 15, 15, 15, nullptr},
    {3, 0, 0, 10, 32, nullptr},
    {4, 0, 0, 21, 71, nullptr},
};

// STYLES is indexed by ConstTextStyleId, so its rows must keep the order of the enum. A missing
// last row would be zeroed: black text without a tag.
const ConstTextStyle * ConstTextStyleGet(u32 style) {
    return VERIFY(style < CONST_STYLES) ? &STYLES[style] : &STYLES[CONST_STYLE_BODY];
}
