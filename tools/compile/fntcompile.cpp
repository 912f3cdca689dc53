#include "tools/compile/fntcompile.h"
#include "engine/gr/fnt/fntgeo.h"
#include "engine/gr/fnt/fntrle.h"
#include "host/media/typeface.h"

namespace {

struct Picture {  // of a glyph in its cell
    i32 top;
    i32 width;
    i32 height;
    u8 pixels[FONT_GLYPH_MAX_SIDE * FONT_GLYPH_MAX_SIDE];
};

}  // namespace

// Fonts that measure themselves take white for highlights, and what is most frequent below it for the text.
static constexpr u8 INK = 0xF7;  // the code's last grey before white

// What the cell has no room for is cut.
static Picture Draw(const HostGlyph & glyph, i32 baseLine, i32 cellHeight, bool isLetter) {
    static constexpr i32 MAX_WIDTH = FONT_GLYPH_MAX_SIDE;
    const i32 columns = static_cast<i32>(glyph.width), rows = static_cast<i32>(glyph.height);
    const i32 left = isLetter ? 0 : std::max(0, glyph.left);
    const i32 cut = std::max(0, glyph.above - baseLine);  // rows above the cell
    Picture picture = {};
    picture.top = std::clamp(baseLine - glyph.above, 0, cellHeight - 1);
    picture.width = std::clamp(std::max(left + columns, isLetter ? 0 : glyph.advance), 1, MAX_WIDTH);
    picture.height = std::clamp(rows - cut, 1, cellHeight - picture.top);
    for (i32 y = 0; y < std::min(picture.height, rows - cut); ++y) {
        const u8 * row = glyph.pixels + (y + cut) * static_cast<i32>(glyph.pitch);
        std::transform(row, row + std::min(columns, picture.width - left),
                       picture.pixels + y * picture.width + left,
                       [](u8 grey) { return std::min(grey, INK); });
    }
    return picture;
}

bool FontCompile(const FontCompileRange & range, FontCompiled * compiled) {
    if (!range.cellHeight || range.cellHeight > FONT_GLYPH_MAX_SIDE) return false;
    const u32 baseLine = FontBaseLine(range.cellHeight);
    const auto part = [&](u32 rows) { return (rows * range.percent + 50) / 100; };
    HostTypeface * face = HostTypefaceOpen(range.typeface, part(baseLine), part(range.cellHeight - baseLine));
    if (!face) return false;
    *compiled = {};
    for (u32 c = range.first; c < range.term; ++c) {
        HostGlyph glyph = {};
        const bool isThere = HostTypefaceGetGlyph(face, c, &glyph);
        if (!isThere) glyph.advance = FontSpaceWidth(range.cellHeight);
        const Picture picture = Draw(glyph, static_cast<i32>(baseLine), static_cast<i32>(range.cellHeight),
                                     isThere && FontIsLetter(c));
        FontRleEncode(static_cast<u32>(picture.top), static_cast<u32>(picture.width),
                      static_cast<u32>(picture.height), picture.pixels, &compiled->data);
        compiled->glyphs += isThere;
        compiled->widest = std::max(compiled->widest, static_cast<u32>(picture.width));
    }
    HostTypefaceClose(face);
    return true;
}
