// Fonts are requested by number only. The language selects a set of fonts, and the player's text size a size class. A
// font that is not registered is replaced, so every text can be displayed.
#include "engine/frame/frameint.h"
#include "engine/gr/fnt/grfont.h"
#include <algorithm>
#include <string>
#include <utility>
#include <vector>

namespace {

struct FontFile {
    // Both ends are included; LoadFont adds 1 to the last character for GrFontAddRange.
    FrameCharRange range;
    std::u16string filename;
};
struct RegisteredFont {
    u32 fontFlags = 0;
    Coord2u cellSize = {};  // glyph cell in pixels; y = 0: this font index is not registered
    // If empty, LoadFont uses the default font with the line height cellSize.y.
    std::vector<FontFile> files;
};
using FontsByIndex = std::vector<RegisteredFont>;
using FontsBySize = std::vector<FontsByIndex>;

struct LoadedFont {
    // Null until the font is first requested. Each element owns its handle.
    HGrFont handle = nullptr;
    u32 lineHeight = 0;  // line height in pixels
    u32 fontFlags = 0;
};

struct Fonts {
    // Indexed by language, then size class, then font. Gaps are filled with unregistered fonts.
    std::vector<FontsBySize> languages;
    std::vector<LoadedFont> loadedFonts;  // by font index, for the current language and size class
    u32 language = 0;
    i32 sizeClass = 0;
};
Fonts s_fonts;

constexpr u32 MAX_INDEX = 256;  // limit for languages, size classes and fonts; larger values are errors

}  // namespace

// Invalidates the handles that FrameFontGet has returned. Registrations are kept, and fonts are
// loaded again on request.
void FrameFontFlush() {
    for (const LoadedFont & font : s_fonts.loadedFonts) HandleCloseSafe(font.handle);
    s_fonts.loadedFonts.clear();
}

// The loaded fonts are indexed by font alone, so they must go when the language or the size class
// changes.
void FrameFontSetLanguageSet(u32 language) {
    s_fonts.language = language;
    FrameFontFlush();
}

void FrameFontSetScale(i32 sizeClass) {
    constexpr i32 MIN_SIZE_CLASS = -9;  // a tenth of the default size
    if (!VERIFY(sizeClass >= MIN_SIZE_CLASS)) return;
    s_fonts.sizeClass = sizeClass;
    FrameFontFlush();
}

i32 FrameFontGetSizeClass() { return s_fonts.sizeClass; }

// Growing may move the elements: references into the same list become invalid.
template <class T>
static T & GetOrAddElement(std::vector<T> & list, u32 index) {
    if (index >= list.size()) list.resize(index + 1);
    return list[index];
}

void FrameFontRegister(const FrameFontDesc & desc) {
    if (!VERIFY(desc.cell.y) || !VERIFY(!desc.fileCount || (desc.filenames && desc.ranges)) ||
        !VERIFY(std::max({desc.language, desc.sizeClass, desc.font}) < MAX_INDEX))
        return;
    RegisteredFont & registeredFont = GetOrAddElement(
        GetOrAddElement(GetOrAddElement(s_fonts.languages, desc.language), desc.sizeClass), desc.font);
    // The first registration of a font stays; a second one is refused.
    if (!VERIFY(!registeredFont.cellSize.y)) return;
    registeredFont = {.fontFlags = desc.flags, .cellSize = desc.cell, .files = {}};
    for (u32 i = 0; i < desc.fileCount; ++i) {
        const char16_t * filename = desc.filenames[i];
        if (filename && *filename) registeredFont.files.push_back({desc.ranges[i], filename});
    }
    // A replacement may already be loaded under this index and would hide the new font.
    FrameFontFlush();
}

// --- choosing -----------------------------------------------------------------------------------------

static constexpr u32 DEFAULT_LANGUAGE = 0;

// A language without fonts uses those of the default language. The size class is limited to the
// registered ones: with 3 sizes, 7 becomes 2 and -3 becomes 0.
static const FontsByIndex & FindFontsOfSize(u32 language, i32 sizeClass) {
    static const FontsByIndex s_noFonts;
    if (s_fonts.languages.empty()) return s_noFonts;
    const bool hasOwnFonts = language < s_fonts.languages.size() && !s_fonts.languages[language].empty();
    const FontsBySize & sizes = s_fonts.languages[hasOwnFonts ? language : DEFAULT_LANGUAGE];
    if (sizes.empty()) return s_noFonts;
    return sizes[static_cast<u32>(std::clamp(sizeClass, 0, static_cast<i32>(sizes.size()) - 1))];
}

// Returns the font with this index, or with the next lower one, or null.
static const RegisteredFont * FindFontOrNextLower(const FontsByIndex & registeredFonts, u32 fontIndex) {
    // Counts down from the requested index, or from the end of the list. If 0 and 2 are
    // registered, 1 gives font 0 and 5 gives font 2.
    for (usize i = std::min(registeredFonts.size(), usize{fontIndex} + 1); i--;) {
        if (registeredFonts[i].cellSize.y) return &registeredFonts[i];
    }
    return nullptr;
}

static LoadedFont LoadFont(const RegisteredFont & registeredFont) {
    if (registeredFont.files.empty())
        return {GrFontCreateDefault(), registeredFont.cellSize.y, registeredFont.fontFlags};
    const HGrFont font = GrFontCreate(GR_FONT_LINEAR, registeredFont.cellSize);
    for (const FontFile & file : registeredFont.files)
        GrFontAddRange(font, file.range.first, file.range.last + 1, file.filename.c_str(),
                       file.range.lineHeight);
    // The metrics are read after all ranges have been added.
    return {font, GrFontGetMetrics(font).y, registeredFont.fontFlags};
}

// A replacement is loaded under its own index and then shared: if 5 is requested and 2 is the next
// lower font, element 2 loads it and element 5 gets a duplicate handle. The reference is valid
// until the list grows or is flushed.
static const LoadedFont & GetLoadedFont(u32 fontIndex) {
    constexpr u32 DEFAULT_HEIGHT = 14;
    if (fontIndex < s_fonts.loadedFonts.size() && s_fonts.loadedFonts[fontIndex].handle)
        return s_fonts.loadedFonts[fontIndex];
    const FontsByIndex & registeredFonts = FindFontsOfSize(s_fonts.language, s_fonts.sizeClass);
    const RegisteredFont * registeredFont = FindFontOrNextLower(registeredFonts, fontIndex);
    const u32 registeredIndex =
        registeredFont ? static_cast<u32>(registeredFont - registeredFonts.data()) : 0;
    // If nothing is registered, element 0 holds the default font.
    LoadedFont & loaded = GetOrAddElement(s_fonts.loadedFonts, registeredIndex);
    if (!loaded.handle)
        loaded =
            registeredFont
                ? LoadFont(*registeredFont)
                : LoadedFont{.handle = GrFontCreateDefault(), .lineHeight = DEFAULT_HEIGHT, .fontFlags = 0};
    // Indexes from MAX_INDEX on are not stored, which limits the size of the list.
    if (registeredIndex == fontIndex || fontIndex >= MAX_INDEX) return loaded;
    // Must be complete before the list grows below, since that can invalidate the loaded
    // reference. The duplicate lets FrameFontFlush close each element separately.
    const LoadedFont sharedFont = {
        .handle = HandleDuplicate(loaded.handle), .lineHeight = loaded.lineHeight, .fontFlags = 0};
    return GetOrAddElement(s_fonts.loadedFonts, fontIndex) = sharedFont;
}

// The handle still belongs to the cache. The line height is converted from pixels with the current
// pixel size.
FrameFont FrameFontGet(u32 font) {
    const LoadedFont & loaded = GetLoadedFont(font);
    return {loaded.handle, static_cast<f32>(loaded.lineHeight) * FrameGetPixelSize(), loaded.fontFlags};
}

// Size class -3 gives 0.7. From 0 on, the scale is the ratio of the cell heights of font 0: 18
// pixels against a default of 12 give 1.5. If either font is not registered, the result is 1.
f32 FrameFontGetScale() {
    constexpr f32 SCALE_STEP = 0.1f;
    constexpr u32 FIRST_FONT = 0;
    constexpr i32 DEFAULT_SIZE_CLASS = 0;
    // Each class below 0 reduces the default size by a tenth.
    if (s_fonts.sizeClass < 0) return 1 + SCALE_STEP * static_cast<f32>(s_fonts.sizeClass);
    const RegisteredFont * currentFont =
        FindFontOrNextLower(FindFontsOfSize(s_fonts.language, s_fonts.sizeClass), FIRST_FONT);
    const RegisteredFont * defaultFont =
        FindFontOrNextLower(FindFontsOfSize(DEFAULT_LANGUAGE, DEFAULT_SIZE_CLASS), FIRST_FONT);
    if (!currentFont || !defaultFont) return 1;
    return static_cast<f32>(currentFont->cellSize.y) / static_cast<f32>(defaultFont->cellSize.y);
}
