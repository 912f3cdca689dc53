// Creates the data archive's fonts from a font file.
#include "content.h"
#include "tools/compile/fntcompile.h"
#include <cstdio>
#include <cstdlib>

// Each range has a file of its own, so that the program reads only the scripts that a text needs.
static constexpr struct {
    u32 first;
    u32 last;  // included
} RANGES[] = {
    {0x0021, 0x007F}, {0x00A1, 0x00FF}, {0x0100, 0x0180}, {0x0391, 0x0460}, {0x2010, 0x266B},
    {0x3000, 0x3020}, {0x3041, 0x3100}, {0x3105, 0x312A}, {0x3131, 0x318F}, {0xAC00, 0xD7A4},
    {0x4E00, 0x9FA6}, {0xF900, 0xFA6B}, {0xFF01, 0xFFE7},
};

CONTENT_COMMAND(font, "TYPEFACE HEIGHT FOLDER",
                "creates a game font from a font file: one file per range of characters") {
    const u32 height = static_cast<u32>(std::strtoul(args[1].c_str(), nullptr, 10));
    if (!height || height > FONT_GLYPH_MAX_SIDE)
        return ContentFail("HEIGHT must be 1 to %u pixels, not '%s'", FONT_GLYPH_MAX_SIDE, args[1].c_str());
    for (const auto & range : RANGES) {
        FontCompiled font;
        if (!FontCompile({args[0].c_str(), height, range.first, range.last + 1}, &font))
            return ContentFail("'%s' is not a font file", args[0].c_str());
        if (!font.glyphs) continue;
        char name[16];
        std::snprintf(name, sizeof(name), "/%04x.glyphs", range.first);
        if (!ContentWriteFile(ContentPath(args[2] + name), font.data.Data(), font.data.Count())) return false;
        std::printf("%04x - %04x: %u of %u characters, %u bytes, up to %u wide\n", range.first, range.last,
                    font.glyphs, range.last + 1 - range.first, font.data.Count(), font.maxWidth);
    }
    return true;
}
