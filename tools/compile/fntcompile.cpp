#include "tools/compile/fntcompile.h"
#include "engine/gr/fnt/fntgeo.h"
#include "engine/gr/fnt/fntrle.h"
#include "host/media/typeface.h"

namespace {

struct GlyphImage {
    i32 top;  // in the cell
    i32 width;
    i32 height;
    u8 pixels[FONT_GLYPH_MAX_SIDE * FONT_GLYPH_MAX_SIDE];
};

}  // namespace

// White is reserved for highlights, so glyphs use the next darker grey that the format can store.
static constexpr u8 MAX_GREY = 0xF7;

// Clips the glyph to the cell.
static GlyphImage DrawGlyph(const HostGlyph & glyph, i32 baseLine, i32 cellHeight, bool isLetter) {
    static constexpr i32 MAX_WIDTH = FONT_GLYPH_MAX_SIDE;
    const i32 columns = static_cast<i32>(glyph.width), rows = static_cast<i32>(glyph.height);
    const i32 offsetX = isLetter ? 0 : std::max(0, glyph.left);
    const i32 clippedRows = std::max(0, glyph.above - baseLine);  // rows above the cell
    GlyphImage image = {};
    image.top = std::clamp(baseLine - glyph.above, 0, cellHeight - 1);
    image.width = std::clamp(std::max(offsetX + columns, isLetter ? 0 : glyph.advance), 1, MAX_WIDTH);
    image.height = std::clamp(rows - clippedRows, 1, cellHeight - image.top);
    for (i32 y = 0; y < std::min(image.height, rows - clippedRows); ++y) {
        const u8 * row = glyph.pixels + (y + clippedRows) * static_cast<i32>(glyph.pitch);
        std::transform(row, row + std::min(columns, image.width - offsetX),
                       image.pixels + y * image.width + offsetX,
                       [](u8 grey) { return std::min(grey, MAX_GREY); });
    }
    return image;
}

bool FontCompile(const FontCompileRange & range, FontCompiled * compiled) {
    if (!range.cellHeight || range.cellHeight > FONT_GLYPH_MAX_SIDE) return false;
    const u32 baseLine = FontBaseLine(range.cellHeight);
    const auto scaleRows = [&](u32 rows) { return (rows * range.percent + 50) / 100; };
    HostTypeface * face =
        HostTypefaceOpen(range.typeface, scaleRows(baseLine), scaleRows(range.cellHeight - baseLine));
    if (!face) return false;
    *compiled = {};
    for (u32 c = range.first; c < range.term; ++c) {
        HostGlyph glyph = {};
        const bool exists = HostTypefaceGetGlyph(face, c, &glyph);
        if (!exists) glyph.advance = FontSpaceWidth(range.cellHeight);
        const GlyphImage image = DrawGlyph(glyph, static_cast<i32>(baseLine),
                                           static_cast<i32>(range.cellHeight), exists && FontIsLetter(c));
        FontRleEncode(static_cast<u32>(image.top), static_cast<u32>(image.width),
                      static_cast<u32>(image.height), image.pixels, &compiled->data);
        compiled->glyphs += exists;
        compiled->maxWidth = std::max(compiled->maxWidth, static_cast<u32>(image.width));
    }
    HostTypefaceClose(face);
    return true;
}
