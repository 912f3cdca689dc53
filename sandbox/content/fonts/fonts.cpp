// The letters of the interface: a file for each font, size class and range of characters.
#include "qv/const/consttext.h"
#include "sandbox/builder/content.h"
#include "tools/compile/fntcompile.h"

#define DEJAVU "/usr/share/fonts/truetype/dejavu/DejaVu"
static constexpr const char *SANS = DEJAVU "Sans.ttf", *SANS_BOLD = DEJAVU "Sans-Bold.ttf",
                            *SERIF_BOLD = DEJAVU "Serif-Bold.ttf",
                            *EAST_ASIAN = "/usr/share/fonts/truetype/wqy/wqy-microhei.ttc";

static constexpr const char * FACES[CONST_FONTS] = {
    SANS,        // body, controls
    SANS_BOLD,   // emphasis, titles of windows
    SERIF_BOLD,  // title bar
    SERIF_BOLD,  // first header
    SERIF_BOLD,  // second header
    SANS,        // captions of films
    SERIF_BOLD,  // second line of banners
    SERIF_BOLD,  // banners
};

void ContentMake() {
    for (u32 scale = 0; scale < CONST_FONT_SCALES; ++scale)
        for (u32 font = 0; font < CONST_FONTS; ++font)
            for (u32 slot = 0; slot < (font ? CONST_FONT_LATIN_SLOTS : CONST_FONT_SLOTS); ++slot) {
                const char * face = slot < CONST_FONT_LATIN_SLOTS ? FACES[font] : EAST_ASIAN;
                const ConstFontRange range = ConstFontRanges()[slot];
                FontCompiled glyphs;
                if (!FontCompile({face, ConstFontHeight(font, scale), range.first, range.last + 1}, &glyphs))
                    ContentFail(face, 0, "cannot be read");
                ContentWrite(ConstFontFileId(scale, font, slot), glyphs.data.Data(), glyphs.data.Count());
            }
}
