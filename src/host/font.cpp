#include "host/font.h"
#include "host/text.h"
#include <algorithm>
#include <ft2build.h>
#include FT_FREETYPE_H
#include <mutex>

// The files themselves lie in the program, so that text needs no font of the machine.
#define FONT_FILE(name, file)                                                                                \
    asm(".section .rodata\n"                                                                                 \
        ".balign 16\n" name ": .incbin \"/usr/share/fonts/truetype/dejavu/" file ".ttf\"\n" name "End:\n"    \
        ".previous\n")
FONT_FILE("hostFontSans", "DejaVuSans");
FONT_FILE("hostFontSansBold", "DejaVuSans-Bold");
FONT_FILE("hostFontMono", "DejaVuSansMono");
extern "C" const u8 hostFontSans[], hostFontSansEnd[];
extern "C" const u8 hostFontSansBold[], hostFontSansBoldEnd[];
extern "C" const u8 hostFontMono[], hostFontMonoEnd[];

namespace {

struct FontFile {
    const u8 * begin;
    const u8 * end;
};

struct Advance {  // of a character in a font; long texts are measured often
    u32 key;
    u32 width;
};

struct Fonts {
    std::mutex lock;
    FT_Face    faces[HOST_FONT_FACES] = {};
    u32        sizes[HOST_FONT_FACES] = {};
    Advance    advances[1024] = {};

    Fonts() {
        const FontFile files[HOST_FONT_FACES] = {{hostFontSans, hostFontSansEnd},
                                                 {hostFontSansBold, hostFontSansBoldEnd},
                                                 {hostFontMono, hostFontMonoEnd}};
        FT_Library     library = nullptr;
        if (FT_Init_FreeType(&library)) return;
        for (u32 i = 0; i < HOST_FONT_FACES; ++i)
            FT_New_Memory_Face(library, files[i].begin, files[i].end - files[i].begin, 0, &faces[i]);
    }
};

Fonts & TheFonts() {  // never destroyed: a report may be drawn while the process ends
    static Fonts & s_fonts = *new Fonts;
    return s_fonts;
}

// Under the lock. Null when the font cannot be used.
FT_Face Select(Fonts & fonts, const HostFont & font) {
    const FT_Face face = font.face < HOST_FONT_FACES ? fonts.faces[font.face] : nullptr;
    if (!face || !font.size) return nullptr;
    if (fonts.sizes[font.face] != font.size && FT_Set_Pixel_Sizes(face, 0, font.size)) return nullptr;
    fonts.sizes[font.face] = font.size;
    return face;
}

constexpr i32 ToPixels(FT_Pos position) { return static_cast<i32>((position + 32) >> 6); }

u32 AdvanceOf(Fonts & fonts, FT_Face face, const HostFont & font, char32_t character) {
    const u32 key = (static_cast<u32>(character) << 11 | font.size << 2 | font.face) + 1;
    Advance & known = fonts.advances[(key * 0x9E3779B1u) >> 22];
    if (known.key != key && !FT_Load_Char(face, character, FT_LOAD_DEFAULT))
        known = {key, static_cast<u32>(ToPixels(face->glyph->advance.x))};
    return known.key == key ? known.width : 0;
}

// The part of a glyph that lies inside the field.
void DrawGlyph(const FT_Bitmap & glyph, i32 left, i32 top, const HostFontField & field) {
    const i32 rows = std::min(static_cast<i32>(glyph.rows), static_cast<i32>(field.height) - top);
    const i32 columns = std::min(static_cast<i32>(glyph.width), static_cast<i32>(field.width) - left);
    for (i32 y = std::max(0, -top); y < rows; y++) {
        u8 * const row = field.coverage + static_cast<usize>(top + y) * field.pitch;
        for (i32 x = std::max(0, -left); x < columns; x++)
            row[left + x] = std::max(row[left + x], glyph.buffer[y * glyph.pitch + x]);
    }
}

}  // namespace

HostFont HostFontForLine(HostFontFace face, u32 height) {
    Fonts &               fonts = TheFonts();
    const std::lock_guard guard(fonts.lock);
    const FT_Face         file = face < HOST_FONT_FACES ? fonts.faces[face] : nullptr;
    if (!file) return {face, 0};
    const u32 lineUnits = static_cast<u32>(file->ascender - file->descender);
    return {face, std::max(1u, height * file->units_per_EM / lineUnits)};
}

HostFontLine HostFontGetLine(const HostFont & font) {
    Fonts &               fonts = TheFonts();
    const std::lock_guard guard(fonts.lock);
    const FT_Face         face = Select(fonts, font);
    if (!face) return {};
    const i32 size = static_cast<i32>(font.size), em = face->units_per_EM;
    const i32 ascent = (size * face->ascender + em / 2) / em;
    return {ascent, ascent + (size * -face->descender + em / 2) / em};
}

u32 HostFontGetWidth(const HostFont & font, const char16_t * text, u32 chars) {
    Fonts &               fonts = TheFonts();
    const std::lock_guard guard(fonts.lock);
    const FT_Face         face = Select(fonts, font);
    const char16_t *      end = text + chars;
    u32                   width = 0;
    while (face && text < end) width += AdvanceOf(fonts, face, font, TextNext(&text, end));
    return width;
}

void HostFontDraw(const HostFont & font, const char16_t * text, u32 chars, i32 x, i32 baseline,
                  const HostFontField & field) {
    Fonts &               fonts = TheFonts();
    const std::lock_guard guard(fonts.lock);
    const FT_Face         face = Select(fonts, font);
    const char16_t *      end = text + chars;
    const i32             reach = -2 * static_cast<i32>(font.size);  // a letter there does not show any more
    while (face && text < end && x < static_cast<i32>(field.width)) {
        const char32_t character = TextNext(&text, end);
        if (x > reach && !FT_Load_Char(face, character, FT_LOAD_RENDER)) {
            const FT_GlyphSlot glyph = face->glyph;
            DrawGlyph(glyph->bitmap, x + glyph->bitmap_left, baseline - glyph->bitmap_top, field);
        }
        x += static_cast<i32>(AdvanceOf(fonts, face, font, character));
    }
}

void HostTextDraw(const char16_t * text, u32 height, u8 * coverage, u32 width, u32 pitch) {
    const HostFont font = HostFontForLine(HOST_FONT_SANS, height);
    HostFontDraw(font, text, static_cast<u32>(TextLength(text)), 0, HostFontGetLine(font).ascent,
                 {coverage, width, height, pitch});
}
