// The letters of the interface: a file for each font, size class and range of characters.
#include "qv/const/consttext.h"
#include "sandbox/builder/content.h"
#include "tools/compile/fntcompile.h"
#include <algorithm>
#include <set>

#define DEJAVU "/usr/share/fonts/truetype/dejavu/DejaVu"

struct Face {
    const char * file;
    u32 percent = 100;  // of the size that surely fits
};
static constexpr Face SANS = {DEJAVU "Sans.ttf"}, SANS_BOLD = {DEJAVU "Sans-Bold.ttf"},
                      SERIF_BOLD = {"/usr/share/fonts/opentype/linux-libertine/LinLibertine_RB.otf", 112},
                      EAST_ASIAN = {"/usr/share/fonts/truetype/wqy/wqy-microhei.ttc"};

static constexpr Face FACES[CONST_FONTS] = {
    SANS,        // body, controls
    SANS_BOLD,   // emphasis, titles of windows
    SERIF_BOLD,  // title bar
    SERIF_BOLD,  // first header
    SERIF_BOLD,  // second header
    SANS,        // captions of films
    SERIF_BOLD,  // second line of banners
    SERIF_BOLD,  // banners
};

static void Make(u32 fileId, const Face & face, u32 height, u32 slot) {
    const ConstFontRange range = ConstFontRanges()[slot];
    FontCompiled glyphs;
    if (!FontCompile({face.file, height, range.first, range.last + 1, face.percent}, &glyphs))
        ContentFail(face.file, 0, "cannot be read");
    ContentWrite(fileId, glyphs.data.Data(), glyphs.data.Count());
}

// Everybody has the Latin letters. What only large screens or some names need comes when it is first drawn.
void ContentMake() {
    std::set<u32> heights;
    for (u32 scale = 0; scale < CONST_FONT_SCALES; ++scale)
        for (u32 font = 0; font < CONST_FONTS; ++font) {
            const u32 height = ConstFontHeight(font, scale);
            heights.insert(std::min(height, CONST_FONT_SHARED_HEIGHT));
            for (u32 slot = 0; slot < CONST_FONT_OWN_SLOTS; ++slot) {
                ContentUseSet(scale < CONST_FONT_SIZE_OPTIONS || !slot ? CONTENT_START : CONTENT_DEMAND);
                Make(ConstFontFileId(scale, font, slot), FACES[font], height, slot);
            }
        }
    ContentUseSet(CONTENT_DEMAND);
    for (const u32 height : heights)
        for (u32 slot = CONST_FONT_OWN_SLOTS; slot < CONST_FONT_SLOTS; ++slot)
            Make(ConstFontSharedFileId(height, slot), EAST_ASIAN, height, slot);
}
