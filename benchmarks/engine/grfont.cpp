#include "engine/gr/fnt/grfont.h"
#include "base/rtl/prop.h"
#include "bench.h"
#include <algorithm>
#include <chrono>
#include <ft2build.h>
#include <vector>
#include FT_FREETYPE_H
#include FT_GLYPH_H

static constexpr char16_t TEXT[] = u"The quick brown fox jumps over the lazy dog; so it was told.";
static constexpr u32 CHARS = 60;
static_assert(sizeof(TEXT) == (CHARS + 1) * sizeof(char16_t));
static constexpr i32 WIDTH = 1024, HEIGHT = 21;

static void BlendGlyph(const FT_BitmapGlyph glyph, i32 pen, std::vector<u8> & line) {
    const FT_Bitmap & bitmap = glyph->bitmap;
    for (i32 y = 0; y < static_cast<i32>(bitmap.rows); ++y) {
        const i32 row = 16 - glyph->top + y;
        if (row < 0 || row >= HEIGHT) continue;
        u8 * dest = &line[static_cast<usize>(row * WIDTH + pen + 1 + glyph->left)];
        const u8 * source = bitmap.buffer + y * bitmap.pitch;
        for (u32 x = 0; x < bitmap.width; ++x) dest[x] = std::max(dest[x], source[x]);
    }
}

// A line as a model, its pixels in a texture, beside the same letters of FreeType, drawn once and blended each time.
BENCH(TextLine) {
    if (!PropIsInteractive()) PropContextSet(PropContextCreate(PROP_CONTEXT_INTERACTIVE));
    const HGrFont font = GrFontCreateDefault();
    const auto build = [&] {
        HandleClose(GrFontBuildModel(font, TEXT, CHARS, HEIGHT, {0, 0, 0.5f}, {0, 0, WIDTH, HEIGHT},
                                     0xFFFFFFFF, GR_FONT_SHADOW));
    };

    FT_Library library;
    FT_Face face;
    if (FT_Init_FreeType(&library) ||
        FT_New_Face(library, "/usr/share/fonts/truetype/dejavu/DejaVuSerif.ttf", 0, &face))
        return;
    FT_Set_Pixel_Sizes(face, 0, 17);
    std::vector<u8> line(WIDTH * HEIGHT);
    std::vector<FT_BitmapGlyph> glyphs;
    for (const char16_t c : TEXT) {
        FT_Glyph glyph;
        if (c && !FT_Load_Char(face, c, FT_LOAD_RENDER) && !FT_Get_Glyph(face->glyph, &glyph))
            glyphs.push_back(reinterpret_cast<FT_BitmapGlyph>(glyph));
    }
    BenchCompare("text_line_60", 5, build, [&] {
        std::fill(line.begin(), line.end(), 0);
        i32 pen = 0;
        for (const FT_BitmapGlyph glyph : glyphs) {
            BlendGlyph(glyph, pen >> 16, line);
            pen += static_cast<i32>(glyph->root.advance.x);
        }
        BenchKeep(line);
    });
    for (const FT_BitmapGlyph glyph : glyphs) FT_Done_Glyph(&glyph->root);
    FT_Done_FreeType(library);

    static constexpr f64 WANTED = 1 / 20e-6;
    f64 best = 1e9;
    for (u32 i = 0; i < 2000; ++i) {
        const auto start = std::chrono::steady_clock::now();
        build();
        best = std::min(best, std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
    }
    BenchReport("text_lines_per_second", 1 / best, WANTED, 1);
    HandleClose(font);
}
