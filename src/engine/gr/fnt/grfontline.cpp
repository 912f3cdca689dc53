#include "engine/gr/fnt/grfontint.h"
#include <smmintrin.h>

// --- Setting ----------------------------------------------------------------------------------------

static GrFontExtent Layout(GrFont * font, const char16_t * text, u32 count, i32 maxWidth, u32 flags,
                           TArray<GrFontItem> * items) {
    const i32 boldness = flags & GR_FONT_BOLD ? 1 : 0;
    const i32 spacing = font->Spacing() + boldness;
    FontCursor cursor;
    bool atInk = true;     // behind a letter or a blank
    bool isMark = false;   // the character before was one
    bool hasLine = false;  // only the first accelerator gets one
    GrFontExtent extent = {0, 0};
    for (u32 i = 0; i < count && text[i]; ++i) {
        if (text[i] == '_' && flags & GR_FONT_ACCELERATOR && !isMark) {
            isMark = true;
            extent.chars = i + 1;
            continue;
        }
        const GrGlyph * glyph = font->Find(text[i]);
        i32 x, end;
        if (glyph) {
            const bool isLetter = glyph->profile.isLetter;
            x = cursor.Place(glyph->profile, isLetter && !atInk ? spacing : 0, atInk);
            end = cursor.Commit(glyph->profile, isLetter ? spacing : boldness);
            atInk = isLetter;
        } else {
            x = cursor.Blank(font->SpaceWidth());
            end = x + font->SpaceWidth();
            atInk = true;
        }
        if (end > maxWidth) break;
        const bool isMarked = glyph && isMark && text[i] != '_' && !hasLine;
        hasLine |= isMarked;
        if (items && glyph) items->Add({glyph, x, isMarked});
        extent = {i + 1, end};
        isMark = false;
    }
    return extent;
}

// Glyphs that came on the way may have changed the measures.
GrFontExtent GrFontLayout(GrFont * font, const char16_t * text, u32 count, i32 maxWidth, u32 flags,
                          TArray<GrFontItem> * items) {
    GrFontExtent extent;
    do {
        font->RefreshMeasures();
        if (items) items->Clear();
        extent = Layout(font, text, count, std::min(maxWidth, GR_FONT_MAX_WIDTH), flags, items);
    } while (font->IsDirty());
    return extent;
}

// --- Drawing ----------------------------------------------------------------------------------------

static constexpr i32 BLOCK = 16;  // pixels at a time

// The brighter one of each two pixels. Reads and writes whole blocks, but changes only what counts.
static void Brighten(u8 * dest, const u8 * source, i32 count) {
    alignas(BLOCK) static constexpr u8 s_masks[2 * BLOCK] = {255, 255, 255, 255, 255, 255, 255, 255,
                                                             255, 255, 255, 255, 255, 255, 255, 255};
    for (; count > 0; count -= BLOCK, dest += BLOCK, source += BLOCK) {
        const auto load = [](const u8 * at) {
            return _mm_loadu_si128(reinterpret_cast<const __m128i *>(at));
        };
        const __m128i mask = load(s_masks + BLOCK - std::min(BLOCK, count));
        _mm_storeu_si128(reinterpret_cast<__m128i *>(dest),
                         _mm_max_epu8(load(dest), _mm_and_si128(load(source), mask)));
    }
}

// The letters of texts are few, so the pixels of those drawn last are kept, by the place of their code.
namespace {

struct DrawnGlyph {
    static constexpr u32 MAX_PIXELS = 24 * 24;
    uptr place;
    u8 pixels[MAX_PIXELS + FONT_GLYPH_SLACK];
};
DrawnGlyph s_drawn[128];

}  // namespace

void GrFontForgetPixels() {
    for (DrawnGlyph & glyph : s_drawn) glyph.place = 0;
}

static const u8 * GlyphPixels(const u8 * data, const FontGlyph & glyph) {
    static u8 s_large[FONT_GLYPH_MAX_SIDE * FONT_GLYPH_MAX_SIDE + FONT_GLYPH_SLACK];
    if (u32{glyph.width} * glyph.height > DrawnGlyph::MAX_PIXELS) {
        FontRleDecode(data, glyph, s_large);
        return s_large;
    }
    const uptr place = reinterpret_cast<uptr>(data) * 2 + glyph.pixels;  // there are two units in a byte
    DrawnGlyph & drawn = s_drawn[place * 0x9E3779B97F4A7C15 >> 32 & (ArrayLength(s_drawn) - 1)];
    if (drawn.place != place) {
        drawn.place = place;
        FontRleDecode(data, glyph, drawn.pixels);
    }
    return drawn.pixels;
}

// Between the middles of the pixels on both sides.
static const u8 * Enlarge(const u8 * pixels, const FontGlyph & from, const FontGlyph & to) {
    static u8 s_large[FONT_GLYPH_MAX_SIDE * FONT_GLYPH_MAX_SIDE + FONT_GLYPH_SLACK];
    constexpr i32 ONE = 256;
    const auto place = [](i32 at, i32 count, i32 of) {  // in 1/ONE of a pixel
        return std::clamp((2 * at + 1) * of * (ONE / 2) / count - ONE / 2, 0, (of - 1) * ONE);
    };
    for (i32 y = 0; y < to.height; ++y) {
        const i32 row = place(y, to.height, from.height), down = row % ONE;
        const u8 * upper = pixels + row / ONE * from.width;
        const u8 * lower = down ? upper + from.width : upper;
        for (i32 x = 0; x < to.width; ++x) {
            const i32 column = place(x, to.width, from.width), left = column / ONE,
                      right = left + !!(column % ONE);
            const auto mix = [](i32 a, i32 b, i32 share) { return a * (ONE - share) + b * share; };
            s_large[y * to.width + x] =
                static_cast<u8>(mix(mix(upper[left], upper[right], column % ONE),
                                    mix(lower[left], lower[right], column % ONE), down) /
                                (ONE * ONE));
        }
    }
    return s_large;
}

static void DrawGlyph(const u8 * pixels, const FontGlyph & glyph, i32 x, const FontRect & rect,
                      FontGreyImage * greys) {
    const i32 left = std::max(x, rect.left), right = std::min(x + glyph.width, rect.right);
    const i32 top = std::max<i32>(glyph.top, rect.top);
    const i32 bottom = std::min(glyph.top + glyph.height, rect.bottom);
    for (i32 y = top; y < bottom; ++y)
        Brighten(greys->At(left - rect.left, y - rect.top), pixels + (y - glyph.top) * glyph.width + left - x,
                 right - left);
}

static void DrawRule(i32 from, i32 to, i32 row, const FontRect & rect, FontGreyImage * greys) {
    from = std::max(from, rect.left);
    to = std::min(to, rect.right);
    if (from < to) MemSet(greys->At(from - rect.left, row), 0xFF, static_cast<usize>(to - from));
}

void GrFontDrawLine(const GrFont & font, const TArray<GrFontItem> & items, u32 flags, const FontRect & rect,
                    FontGreyImage * greys) {
    const i32 rows = rect.bottom - rect.top;
    if (!rows) return;
    for (const GrFontItem & item : items) {
        const FontGlyph & stored = item.glyph->code;
        const FontGlyph glyph = font.Drawn(*item.glyph);
        if (item.x + glyph.width <= rect.left) continue;
        if (item.x >= rect.right) break;
        const u8 * pixels = GlyphPixels(font.Data(*item.glyph), stored);
        const bool isGrown = glyph.width != stored.width || glyph.height != stored.height;
        DrawGlyph(isGrown ? Enlarge(pixels, stored, glyph) : pixels, glyph, item.x, rect, greys);
        if (item.isMarked && !(flags & GR_FONT_UNDERLINE))
            DrawRule(item.x, item.x + glyph.width, rows - 1, rect, greys);
    }
    if (flags & GR_FONT_UNDERLINE) DrawRule(rect.left, rect.right, rows - 1, rect, greys);
    if (flags & GR_FONT_STRIKE) DrawRule(rect.left, rect.right, rows / 2, rect, greys);
}
