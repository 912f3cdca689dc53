#include "host/media/builtinfont.h"
#include "host/system/text.h"
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <ft2build.h>
#include FT_FREETYPE_H
#include <mutex>
#include <string>
#include <vector>

// Embeds the font files, so that text can be drawn without installed fonts.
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

struct Advance {  // cached width of a character in a font, because long texts are measured often
    u32 key;
    u32 width;
};

struct Fonts {
    std::mutex lock;
    FT_Library library = nullptr;
    FT_Face faces[HOST_FONT_FACES] = {};
    Advance advances[1024] = {};

    // Fonts of the machine, for characters that the built-in fonts lack.
    std::vector<FT_Face> systemFaces;
    std::vector<char32_t> missingBlocks;  // blocks of characters that are in no font

    Fonts() {
        const FontFile files[HOST_FONT_FACES] = {{hostFontSans, hostFontSansEnd},
                                                 {hostFontSansBold, hostFontSansBoldEnd},
                                                 {hostFontMono, hostFontMonoEnd}};
        if (FT_Init_FreeType(&library)) return;
        for (u32 i = 0; i < HOST_FONT_FACES; ++i)
            FT_New_Memory_Face(library, files[i].begin, files[i].end - files[i].begin, 0, &faces[i]);
    }
};

Fonts & GetFonts() {  // never destroyed: error reports may be drawn while the process ends
    static Fonts & s_fonts = *new Fonts;
    return s_fonts;
}

// All font files of the machine, regular styles first.
std::vector<std::string> ListSystemFonts() {
    const char * home = std::getenv("HOME");
    const char * xdgDataHome = std::getenv("XDG_DATA_HOME");
    const std::string userDataFolder =
        xdgDataHome && *xdgDataHome == '/' ? xdgDataHome : std::string(home ? home : "") + "/.local/share";
    std::vector<std::string> files;
    for (const std::string & folder : {userDataFolder + "/fonts", std::string("/usr/local/share/fonts"),
                                       std::string("/usr/share/fonts")}) {
        std::error_code error;
        for (std::filesystem::recursive_directory_iterator entry(folder, error), end; !error && entry != end;
             entry.increment(error))
            files.push_back(entry->path().string());
    }
    const auto isStyled = [](const std::string & file) {
        for (const char * word : {"Bold", "Italic", "Oblique", "Light", "Thin", "Black"})
            if (file.find(word) != file.npos) return true;
        return false;
    };
    std::stable_partition(files.begin(), files.end(),
                          [&](const std::string & file) { return !isStyled(file); });
    return files;
}

// Setting the size is slow, so the current size of a face is stored in it.
bool SetFaceSize(FT_Face face, u32 size) {
    // FreeType leaves `generic` to its users: it stores the current size here.
    void * const sizeTag = reinterpret_cast<void *>(uptr{size});
    if (face->generic.data != sizeTag && FT_Set_Pixel_Sizes(face, 0, size)) return false;
    face->generic.data = sizeTag;
    return true;
}

// Characters are searched per block: a font that lacks one character of a large script usually lacks all of them.
char32_t GetBlock(char32_t character) {
    constexpr char32_t FIRST_EAST_ASIAN = 0x2E80;
    return character < FIRST_EAST_ASIAN ? character >> 8 : FIRST_EAST_ASIAN + (character >> 13);
}

FT_Face FindSystemFont(Fonts & fonts, char32_t character, u32 size) {
    constexpr usize MAX_FAILED_SEARCHES = 16;  // each search opens all font files
    const char32_t block = GetBlock(character);
    const auto & missingBlocks = fonts.missingBlocks;
    if (missingBlocks.size() >= MAX_FAILED_SEARCHES ||
        std::find(missingBlocks.begin(), missingBlocks.end(), block) != missingBlocks.end())
        return nullptr;
    for (const std::string & file : ListSystemFonts()) {
        FT_Face face;
        if (FT_New_Face(fonts.library, file.c_str(), 0, &face)) continue;
        if (FT_IS_SCALABLE(face) && FT_Get_Char_Index(face, character) && SetFaceSize(face, size)) {
            fonts.systemFaces.push_back(face);
            return face;
        }
        FT_Done_Face(face);
    }
    fonts.missingBlocks.push_back(block);
    return nullptr;
}

bool IsUsable(const Fonts & fonts, const HostFont & font) {
    return font.face < HOST_FONT_FACES && fonts.faces[font.face] && font.size;
}

// Returns a face that has the character, set to the font's size. The lock must be held.
FT_Face FindFace(Fonts & fonts, const HostFont & font, char32_t character) {
    const auto hasCharacter = [&](FT_Face face) {
        return face && FT_Get_Char_Index(face, character) && SetFaceSize(face, font.size);
    };
    const FT_Face builtIn = fonts.faces[font.face];
    if (hasCharacter(builtIn)) return builtIn;
    if (hasCharacter(fonts.faces[HOST_FONT_SANS])) return fonts.faces[HOST_FONT_SANS];
    for (const FT_Face face : fonts.systemFaces)
        if (hasCharacter(face)) return face;
    if (const FT_Face systemFont = FindSystemFont(fonts, character, font.size)) return systemFont;
    SetFaceSize(builtIn, font.size);
    return builtIn;  // draws a placeholder box
}

constexpr i32 RoundToPixels(FT_Pos position) { return static_cast<i32>((position + 32) >> 6); }

u32 GetAdvance(Fonts & fonts, const HostFont & font, char32_t character) {
    // Never 0, which marks an unused entry of the cache.
    const u32 key = (static_cast<u32>(character) << 11 | font.size << 2 | font.face) + 1;
    // Multiplicative hashing: the upper 10 bits select one of 1024 entries.
    Advance & cached = fonts.advances[(key * 0x9E3779B1u) >> 22];
    if (cached.key == key) return cached.width;
    const FT_Face face = FindFace(fonts, font, character);
    if (FT_Load_Char(face, character, FT_LOAD_NO_BITMAP)) return 0;
    cached = {key, static_cast<u32>(RoundToPixels(face->glyph->advance.x))};
    return cached.width;
}

// Draws a glyph, clipped to the field.
void DrawGlyph(const FT_Bitmap & glyph, i32 left, i32 top, const HostCoverageImage & image) {
    if (glyph.pixel_mode != FT_PIXEL_MODE_GRAY) return;
    const i32 rows = std::min(static_cast<i32>(glyph.rows), static_cast<i32>(image.height) - top);
    const i32 columns = std::min(static_cast<i32>(glyph.width), static_cast<i32>(image.width) - left);
    for (i32 y = std::max(0, -top); y < rows; y++) {
        u8 * const row = image.coverage + static_cast<usize>(top + y) * image.pitch;
        for (i32 x = std::max(0, -left); x < columns; x++)
            row[left + x] = std::max(row[left + x], glyph.buffer[y * glyph.pitch + x]);
    }
}

}  // namespace

HostFont HostFontForLine(HostFontFace face, u32 height) {
    const FT_Face typeface = face < HOST_FONT_FACES ? GetFonts().faces[face] : nullptr;
    if (!typeface) return {face, 0};
    const u32 lineUnits = static_cast<u32>(typeface->ascender - typeface->descender);
    return {face, std::max(1u, height * typeface->units_per_EM / lineUnits)};
}

HostLineMetrics HostFontGetLineMetrics(const HostFont & font) {
    const Fonts & fonts = GetFonts();
    if (!IsUsable(fonts, font)) return {};
    const FT_Face face = fonts.faces[font.face];
    const i32 size = static_cast<i32>(font.size), em = face->units_per_EM;
    const i32 ascent = (size * face->ascender + em / 2) / em;
    return {ascent, ascent + (size * -face->descender + em / 2) / em};
}

u32 HostFontGetWidth(const HostFont & font, const char16_t * text, u32 chars) {
    Fonts & fonts = GetFonts();
    const std::lock_guard guard(fonts.lock);
    const char16_t * end = text + chars;
    u32 width = 0;
    while (IsUsable(fonts, font) && text < end)
        width += GetAdvance(fonts, font, TextReadCodePoint(&text, end));
    return width;
}

void HostFontDraw(const HostFont & font, const char16_t * text, u32 chars, i32 x, i32 baseline,
                  const HostCoverageImage & image) {
    Fonts & fonts = GetFonts();
    const std::lock_guard guard(fonts.lock);
    const char16_t * end = text + chars;
    const i32 minX = -2 * static_cast<i32>(font.size);  // characters further left are not visible
    while (IsUsable(fonts, font) && text < end && x < static_cast<i32>(image.width)) {
        const char32_t character = TextReadCodePoint(&text, end);
        const FT_Face face = FindFace(fonts, font, character);
        if (x > minX && !FT_Load_Char(face, character, FT_LOAD_RENDER | FT_LOAD_NO_BITMAP)) {
            const FT_GlyphSlot glyph = face->glyph;
            DrawGlyph(glyph->bitmap, x + glyph->bitmap_left, baseline - glyph->bitmap_top, image);
        }
        x += static_cast<i32>(GetAdvance(fonts, font, character));
    }
}

void HostTextDraw(const char16_t * text, u32 height, u8 * coverage, u32 width, u32 pitch) {
    const HostFont font = HostFontForLine(HOST_FONT_SANS, height);
    HostFontDraw(font, text, static_cast<u32>(TextLength(text)), 0, HostFontGetLineMetrics(font).ascent,
                 {coverage, width, height, pitch});
}
