/*
 * Opens a font file with FreeType at one fixed pixel size and renders single characters from it.
 * Each HostTypeface owns a FreeType library together with its face, so closing it frees both. A
 * glyph's pixels stay in the face's glyph slot, which the next rendering overwrites.
 */
#include "host/media/typeface.h"
#include <algorithm>
#include <ft2build.h>
#include FT_FREETYPE_H

struct HostTypeface {
    FT_Library library = nullptr;
    FT_Face face = nullptr;
};

HostTypeface * HostTypefaceOpen(const char * path, u32 rowsAboveBaseline, u32 rowsBelowBaseline) {
    constexpr FT_Long FIRST_FACE = 0;
    constexpr FT_UInt SAME_AS_HEIGHT = 0;
    auto * typeface = new HostTypeface;
    if (FT_Init_FreeType(&typeface->library) ||
        FT_New_Face(typeface->library, path, FIRST_FACE, &typeface->face) ||
        !FT_IS_SCALABLE(typeface->face)) {
        // Copes with each stage of failure, as a library that was not created is still null.
        HostTypefaceClose(typeface);
        return nullptr;
    }
    const FT_Face face = typeface->face;
    const auto getFittingSize = [=](u32 rows, i32 fontUnits) {
        // With 2048 units per em and an ascender of 1901, 20 rows give 40960 / 1901 = 21 pixels.
        // The 1 prevents a division by zero.
        return rows * face->units_per_EM / static_cast<u32>(std::max(1, fontUnits));
    };
    FT_Set_Pixel_Sizes(face, SAME_AS_HEIGHT,
                       std::min(getFittingSize(rowsAboveBaseline, face->ascender),
                                getFittingSize(rowsBelowBaseline, -face->descender)));
    return typeface;
}

void HostTypefaceClose(HostTypeface * typeface) {
    if (typeface->library) FT_Done_FreeType(typeface->library);  // also destroys its faces
    delete typeface;
}

// Hinting aligns stems to whole pixels: glyphs are rendered once, and always drawn at whole pixels.
bool HostTypefaceGetGlyph(HostTypeface * typeface, u32 character, HostGlyph * glyph) {
    const FT_Face face = typeface->face;
    const FT_UInt index = FT_Get_Char_Index(face, character);
    // Index 0 means that the font has no glyph for the character.
    if (!index || FT_Load_Glyph(face, index, FT_LOAD_RENDER | FT_LOAD_FORCE_AUTOHINT)) return false;
    const FT_GlyphSlot slot = face->glyph;
    // Advances have 6 fractional bits, and are rounded to pixels.
    *glyph = {.left = slot->bitmap_left,
              .above = slot->bitmap_top,
              .advance = static_cast<i32>((slot->advance.x + 32) >> 6),
              .width = slot->bitmap.width,
              .height = slot->bitmap.rows,
              .pitch = static_cast<u32>(slot->bitmap.pitch),
              .pixels = slot->bitmap.buffer};
    return true;
}
