#include "host/font.h"
#include <algorithm>
#include <ft2build.h>
#include FT_FREETYPE_H

// The file itself lies in the program, so that text needs no font of the machine.
asm(".section .rodata\n"
    ".balign 16\n"
    "hostFontSans: .incbin \"/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf\"\n"
    "hostFontSansEnd:\n"
    ".previous\n");
extern "C" const u8 hostFontSans[], hostFontSansEnd[];

static FT_Face OpenFace() {
    FT_Library library = nullptr;
    FT_Face    face = nullptr;
    if (FT_Init_FreeType(&library)) return nullptr;
    FT_New_Memory_Face(library, hostFontSans, hostFontSansEnd - hostFontSans, 0, &face);
    return face;
}

// The part of a glyph that lies inside the line.
static void DrawGlyph(const FT_Bitmap & glyph, i32 left, i32 top, u8 * coverage, i32 width, i32 height,
                      u32 pitch) {
    const i32 rows = static_cast<i32>(glyph.rows), columns = static_cast<i32>(glyph.width);
    for (i32 y = std::max(0, -top); y < std::min(rows, height - top); y++) {
        for (i32 x = std::max(0, -left); x < std::min(columns, width - left); x++) {
            u8 & pixel = coverage[static_cast<usize>(top + y) * pitch + static_cast<usize>(left + x)];
            pixel = std::max(pixel, glyph.buffer[y * glyph.pitch + x]);
        }
    }
}

void HostTextDraw(const char16_t * text, u32 height, u8 * coverage, u32 width, u32 pitch) {
    static const FT_Face s_face = OpenFace();
    if (!s_face) return;
    const i32 lineUnits = s_face->ascender - s_face->descender;
    FT_Set_Pixel_Sizes(s_face, 0, height * s_face->units_per_EM / static_cast<u32>(lineUnits));
    const i32 baseline = static_cast<i32>(height) * s_face->ascender / lineUnits;
    i32       pen = 0;  // in 64ths
    for (; *text && pen >> 6 < static_cast<i32>(width); text++) {
        if (FT_Load_Char(s_face, *text, FT_LOAD_RENDER)) continue;
        const FT_GlyphSlot slot = s_face->glyph;
        DrawGlyph(slot->bitmap, (pen >> 6) + slot->bitmap_left, baseline - slot->bitmap_top, coverage,
                  static_cast<i32>(width), static_cast<i32>(height), pitch);
        pen += slot->advance.x;
    }
}
