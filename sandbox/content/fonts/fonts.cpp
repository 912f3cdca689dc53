// The fonts of the interface: one file per font, size and range of characters.
#include "qv/const/consttext.h"
#include "sandbox/builder/content.h"
#include "tools/compile/fntcompile.h"
#include <algorithm>
#include <set>

#define DEJAVU "/usr/share/fonts/truetype/dejavu/DejaVu"

struct Typeface {
    const char * file;
    u32 sizePercent = 100;  // size correction
};
static constexpr Typeface SANS = {DEJAVU "Sans.ttf"}, SANS_BOLD = {DEJAVU "Sans-Bold.ttf"},
                          SERIF_BOLD = {"/usr/share/fonts/opentype/linux-libertine/LinLibertine_RB.otf", 112},
                          EAST_ASIAN = {"/usr/share/fonts/truetype/wqy/wqy-microhei.ttc"};

static constexpr Typeface TYPEFACES[CONST_FONTS] = {
    SANS,        // body, controls
    SANS_BOLD,   // emphasis, window titles
    SERIF_BOLD,  // title bar
    SERIF_BOLD,  // first header
    SERIF_BOLD,  // second header
    SANS,        // subtitles of cinematics
    SERIF_BOLD,  // second line of banners
    SERIF_BOLD,  // banners
};

static void WriteFont(u32 fileId, const Typeface & typeface, u32 height, u32 rangeIndex) {
    const ConstFontRange range = ConstFontRanges()[rangeIndex];
    FontCompiled glyphs;
    if (!FontCompile({typeface.file, height, range.first, range.last + 1, typeface.sizePercent}, &glyphs))
        ContentFail(typeface.file, 0, "cannot be read");
    ContentWrite(fileId, glyphs.data.Data(), glyphs.data.Count());
}

// All clients have the Latin letters. Characters that only large screens or some names need are downloaded on first
// use.
void ContentWriteAll() {
    constexpr u32 LATIN_RANGE = 0;
    std::set<u32> sharedHeights;  // of fonts for East Asian characters
    for (u32 scale = 0; scale < CONST_FONT_SCALES; ++scale)
        for (u32 font = 0; font < CONST_FONTS; ++font) {
            const u32 height = ConstFontHeight(font, scale);
            sharedHeights.insert(std::min(height, CONST_FONT_SHARED_HEIGHT));
            for (u32 rangeIndex = 0; rangeIndex < CONST_FONT_OWN_RANGES; ++rangeIndex) {
                ContentSetDownloadTime(scale < CONST_FONT_SIZE_OPTIONS || rangeIndex == LATIN_RANGE
                                           ? DOWNLOAD_AT_START
                                           : DOWNLOAD_ON_DEMAND);
                WriteFont(ConstFontFileId(scale, font, rangeIndex), TYPEFACES[font], height, rangeIndex);
            }
        }
    ContentSetDownloadTime(DOWNLOAD_ON_DEMAND);
    for (const u32 height : sharedHeights)
        for (u32 rangeIndex = CONST_FONT_OWN_RANGES; rangeIndex < CONST_FONT_RANGES; ++rangeIndex)
            WriteFont(ConstFontSharedFileId(height, rangeIndex), EAST_ASIAN, height, rangeIndex);
}
