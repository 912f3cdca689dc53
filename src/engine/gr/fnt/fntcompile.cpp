#include "engine/gr/fnt/fntcompile.h"
#include "engine/gr/fnt/fntgeo.h"
#include "engine/gr/fnt/fntrle.h"
#include "host/typeface.h"

namespace {

struct Picture {  // of a glyph in its cell
    u32 top;
    u32 width;
    u32 height;
    u8  pixels[FONT_GLYPH_MAX_SIDE * FONT_GLYPH_MAX_SIDE];
};

}  // namespace

// What the cell has no room for is cut.
static Picture Draw(const HostGlyph & glyph, i32 ascent, i32 cellHeight, bool isLetter) {
    Picture   picture = {};
    const i32 sides = isLetter ? 0 : std::max(0, glyph.left);
    const i32 columns = static_cast<i32>(glyph.width), rows = static_cast<i32>(glyph.height);
    const i32 top = std::clamp(ascent - glyph.above, 0, cellHeight - 1);
    const i32 skip = std::max(0, glyph.above - ascent);
    const i32 width = std::max({1, columns + sides, isLetter ? 0 : glyph.advance});
    const i32 height = std::max(1, std::min(rows - skip, cellHeight - top));
    picture.top = static_cast<u32>(top);
    picture.width = std::min(static_cast<u32>(width), FONT_GLYPH_MAX_SIDE);
    picture.height = std::min(static_cast<u32>(height), FONT_GLYPH_MAX_SIDE);
    for (u32 y = 0; y < picture.height && static_cast<i32>(y) + skip < rows; ++y) {
        const u8 * row = glyph.pixels + (y + static_cast<u32>(skip)) * glyph.pitch;
        const u32  left = static_cast<u32>(sides);
        for (u32 x = left; x < std::min(picture.width, left + glyph.width); ++x)
            picture.pixels[y * picture.width + x] = row[x - left];
    }
    return picture;
}

bool FontCompile(const FontCompileRange & range, TArray<u8> * data, u32 * widest) {
    const u32      ascent = FontBaseLine(range.cellHeight);
    HostTypeface * face = HostTypefaceOpen(range.typeface, ascent, range.cellHeight - ascent);
    if (!face) return false;
    u32 width = 0;
    for (u32 c = range.first; c < range.term; ++c) {
        HostGlyph glyph = {};
        HostTypefaceGetGlyph(face, c, &glyph);
        const Picture picture =
            Draw(glyph, static_cast<i32>(ascent), static_cast<i32>(range.cellHeight), FontIsLetter(c));
        FontRleEncode(picture.top, picture.width, picture.height, picture.pixels, data);
        width = std::max(width, picture.width);
    }
    HostTypefaceClose(face);
    if (widest) *widest = width;
    return true;
}
