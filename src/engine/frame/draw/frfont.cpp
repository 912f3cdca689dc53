// A text asks for a font by number alone: the language chooses the set, the player's text size the scale. What is
// missing never leaves a text without a font.
#include "engine/frame/frameint.h"
#include "engine/gr/fnt/grfont.h"
#include <algorithm>
#include <string>
#include <utility>
#include <vector>

namespace {

struct FontFile {
    FrameCharRange range;
    std::u16string filename;
};
struct FontRecord {
    u32 fontFlags = 0;
    Coord2u cell = {};  // no height: not registered
    std::vector<FontFile> files;
};
using FontRecords = std::vector<FontRecord>;
using FontSizes = std::vector<FontRecords>;

struct MadeFont {
    HGrFont handle = nullptr;
    u32 pixels = 0;  // the height of a line
    u32 fontFlags = 0;
};

struct Fonts {
    std::vector<FontSizes> languages;
    std::vector<MadeFont> made;  // for the current language and size
    u32 language = 0;
    i32 sizeClass = 0;
};
Fonts s_fonts;

constexpr u32 MOST_NUMBERS = 256;  // of languages, sizes and fonts: anything larger is a mistake

}  // namespace

void FrameFontFlush() {
    for (const MadeFont & font : s_fonts.made) HandleCloseSafe(font.handle);
    s_fonts.made.clear();
}

void FrameFontSetLanguageSet(u32 language) {
    s_fonts.language = language;
    FrameFontFlush();
}

void FrameFontSetScale(i32 sizeClass) {
    constexpr i32 LEAST = -9;  // a tenth of the usual size
    if (!VERIFY(sizeClass >= LEAST)) return;
    s_fonts.sizeClass = sizeClass;
    FrameFontFlush();
}

i32 FrameFontGetSizeClass() { return s_fonts.sizeClass; }

template <class T>
static T & At(std::vector<T> & list, u32 index) {
    if (index >= list.size()) list.resize(index + 1);
    return list[index];
}

void FrameFontRegister(const FrameFontDesc & desc) {
    if (!VERIFY(desc.cell.y) || !VERIFY(!desc.fileCount || (desc.filenames && desc.ranges)) ||
        !VERIFY(std::max({desc.language, desc.sizeClass, desc.font}) < MOST_NUMBERS))
        return;
    FontRecord & record = At(At(At(s_fonts.languages, desc.language), desc.sizeClass), desc.font);
    if (!VERIFY(!record.cell.y)) return;
    record = {desc.flags, desc.cell, {}};
    for (u32 i = 0; i < desc.fileCount; ++i) {
        const char16_t * filename = desc.filenames[i];
        if (filename && *filename) record.files.push_back({desc.ranges[i], filename});
    }
    FrameFontFlush();
}

// --- choosing -----------------------------------------------------------------------------------------

static const FontRecords & FindRecords(u32 language, i32 sizeClass) {
    static const FontRecords s_none;
    if (s_fonts.languages.empty()) return s_none;
    const bool isOwn = language < s_fonts.languages.size() && !s_fonts.languages[language].empty();
    const FontSizes & sizes = s_fonts.languages[isOwn ? language : 0];
    if (sizes.empty()) return s_none;
    return sizes[static_cast<u32>(std::clamp(sizeClass, 0, static_cast<i32>(sizes.size()) - 1))];
}

// The font of that number, or the nearest one below. Null: there is none.
static const FontRecord * FindNearest(const FontRecords & records, u32 font) {
    for (usize i = std::min(records.size(), usize{font} + 1); i--;) {
        if (records[i].cell.y) return &records[i];
    }
    return nullptr;
}

static MadeFont Make(const FontRecord & record) {
    if (record.files.empty()) return {GrFontCreateDefault(), record.cell.y, record.fontFlags};
    const HGrFont font = GrFontCreate(false, record.cell);
    for (const FontFile & file : record.files)
        GrFontAddRange(font, file.range.first, file.range.last + 1, file.filename.c_str(),
                       file.range.lineHeight);
    return {font, GrFontGetMetrics(font).y, record.fontFlags};
}

static const MadeFont & Get(u32 font) {
    constexpr u32 DEFAULT_HEIGHT = 14;
    if (font < s_fonts.made.size() && s_fonts.made[font].handle) return s_fonts.made[font];
    const FontRecords & records = FindRecords(s_fonts.language, s_fonts.sizeClass);
    const FontRecord * record = FindNearest(records, font);
    const u32 nearest = record ? static_cast<u32>(record - records.data()) : 0;
    MadeFont & made = At(s_fonts.made, nearest);
    if (!made.handle) made = record ? Make(*record) : MadeFont{GrFontCreateDefault(), DEFAULT_HEIGHT, 0};
    if (nearest == font || font >= MOST_NUMBERS) return made;
    const MadeFont stand = {HandleDuplicate(made.handle), made.pixels, 0};
    return At(s_fonts.made, font) = stand;
}

FrameFont FrameFontGet(u32 font) {
    const MadeFont & made = Get(font);
    return {made.handle, static_cast<f32>(made.pixels) * FrameGetPixelSize(), made.fontFlags};
}

f32 FrameFontGetScale() {
    constexpr f32 STEP = 0.1f;
    if (s_fonts.sizeClass < 0) return 1 + STEP * static_cast<f32>(s_fonts.sizeClass);
    const FontRecord * current = FindNearest(FindRecords(s_fonts.language, s_fonts.sizeClass), 0);
    const FontRecord * base = FindNearest(FindRecords(0, 0), 0);
    if (!current || !base) return 1;
    return static_cast<f32>(current->cell.y) / static_cast<f32>(base->cell.y);
}
