/*
 * Lays out one line of text as a list of positioned glyphs and draws such a list into a grey
 * image. GrFontLayout records an x position in font pixels for each visible glyph. GrFontDrawLine
 * then walks the list, fetches decoded pixels through a small cache, scales them if the font's
 * size differs from the stored one, and merges them into the image by maximum. The cache and the
 * work buffers are static, so two threads must not draw at once, and a glyph's pixels have to be
 * used before the next glyph is fetched.
 */
#include "engine/gr/fnt/grfontint.h"
#include <smmintrin.h>

// --- Layout ------------------------------------------------------------------------------------------

static GrFontExtent LayOutLine(GrFont * font, const char16_t * text, u32 count, i32 maxWidth, u32 flags,
                               TArray<GrFontItem> * items) {
    const i32 boldness = flags & GR_FONT_BOLD ? 1 : 0;
    const i32 spacing = font->Spacing() + boldness;
    FontCursor cursor;
    bool canKern = true;             // the previous character is a letter or a blank
    bool isAfterUnderscore = false;  // the previous character is an accelerator mark
    bool hasAccelerator = false;     // only the first accelerator is underlined
    GrFontExtent extent = {0, 0};
    for (u32 i = 0; i < count && text[i]; ++i) {
        // A mark takes no width but counts as a consumed character. Directly after a mark, a
        // second '_' falls through and is drawn as a glyph: "a__b" appears as "a_b" without an
        // accelerator.
        if (text[i] == '_' && flags & GR_FONT_ACCELERATOR && !isAfterUnderscore) {
            isAfterUnderscore = true;
            extent.chars = i + 1;
            continue;
        }
        const GrGlyph * glyph = font->FindGlyph(text[i]);
        i32 x, end;
        if (glyph) {
            const bool isLetter = glyph->profile.isLetter;
            // A letter adds its spacing behind itself in AdvancePast, and another glyph adds only
            // the boldness there. So a letter that follows such a glyph needs the spacing in
            // front; at the start of the line or after a blank it gets none.
            x = cursor.PlaceGlyph(glyph->profile, isLetter && !canKern ? spacing : 0, canKern);
            end = cursor.AdvancePast(glyph->profile, isLetter ? spacing : boldness);
            canKern = isLetter;
        } else {
            x = cursor.AddBlank(font->SpaceWidth());
            end = x + font->SpaceWidth();
            canKern = true;
        }
        // Leaves before the character is recorded, so the extent still describes the last one that
        // fitted. If the very first character is too wide, the result is {0, 0}.
        if (end > maxWidth) break;
        const bool isAccelerator = glyph && isAfterUnderscore && text[i] != '_' && !hasAccelerator;
        hasAccelerator |= isAccelerator;
        if (items && glyph) items->Add({glyph, x, isAccelerator});
        extent = {i + 1, end};
        isAfterUnderscore = false;
    }
    return extent;
}

// Repeats the layout if it has loaded glyphs, because these may change the thresholds and profiles.
GrFontExtent GrFontLayout(GrFont * font, const char16_t * text, u32 count, i32 maxWidth, u32 flags,
                          TArray<GrFontItem> * items) {
    GrFontExtent extent;
    do {
        font->UpdateProfiles();
        // A repeated pass would otherwise append every glyph a second time.
        if (items) items->Clear();
        extent = LayOutLine(font, text, count, std::min(maxWidth, GR_FONT_MAX_WIDTH), flags, items);
    } while (font->IsDirty());
    return extent;
}

// --- Drawing -----------------------------------------------------------------------------------------

static constexpr i32 BLOCK_PIXELS = 16;  // pixels processed at once

// Takes the brighter one of two pixels. Reads and writes complete blocks, but only changes `count` pixels.
static void BlendMax(u8 * dest, const u8 * source, i32 count) {
    // A block that begins n bytes before the middle selects the first n pixels.
    alignas(BLOCK_PIXELS) static constexpr u8 s_masks[2 * BLOCK_PIXELS] = {
        255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255};
    for (; count > 0; count -= BLOCK_PIXELS, dest += BLOCK_PIXELS, source += BLOCK_PIXELS) {
        const auto load = [](const u8 * pixels) {
            return _mm_loadu_si128(reinterpret_cast<const __m128i *>(pixels));
        };
        // For a count of 5, the load starts 5 bytes before the middle and yields 5 bytes of 255
        // and 11 zeros. The zeros clear the source, so the maximum keeps the destination there.
        // Both buffers must have up to 15 accessible bytes after the last pixel.
        const __m128i mask = load(s_masks + BLOCK_PIXELS - std::min(BLOCK_PIXELS, count));
        _mm_storeu_si128(reinterpret_cast<__m128i *>(dest),
                         _mm_max_epu8(load(dest), _mm_and_si128(load(source), mask)));
    }
}

// Cache of recently drawn glyphs, since texts use few different letters. The key is derived from the address of the
// encoded glyph.
namespace {

struct CachedGlyph {
    static constexpr u32 MAX_PIXELS = 24 * 24;
    // 0 marks an empty entry.
    uptr key;
    u8 pixels[MAX_PIXELS + FONT_GLYPH_SLACK];
};
CachedGlyph s_glyphCache[128];

}  // namespace

// Must be called when encoded glyph data is released or moved: another glyph stored later at the
// same address would have the same key and get the old pixels.
void GrFontClearPixelCache() {
    for (CachedGlyph & glyph : s_glyphCache) glyph.key = 0;
}

static const u8 * GetGlyphPixels(const u8 * encodedPixels, const FontGlyph & glyph) {
    static u8 s_pixels[FONT_GLYPH_MAX_SIDE * FONT_GLYPH_MAX_SIDE + FONT_GLYPH_SLACK];
    // A glyph too large for a cache entry is decoded again on each call, into a buffer that the
    // next large glyph overwrites.
    if (u32{glyph.width} * glyph.height > CachedGlyph::MAX_PIXELS) {
        FontRleDecode(encodedPixels, glyph, s_pixels);
        return s_pixels;
    }
    constexpr u64 HASH_FACTOR = 0x9E3779B97F4A7C15;
    const uptr key = reinterpret_cast<uptr>(encodedPixels) * 2 + glyph.firstNibble;  // two nibbles per byte
    // Each key has exactly one possible entry, so a colliding glyph simply replaces the previous
    // one. The mask needs a power of two as the cache size.
    CachedGlyph & cached = s_glyphCache[key * HASH_FACTOR >> 32 & (ArrayLength(s_glyphCache) - 1)];
    if (cached.key != key) {
        cached.key = key;
        FontRleDecode(encodedPixels, glyph, cached.pixels);
    }
    return cached.pixels;
}

// Scales a glyph with bilinear filtering.
static const u8 * ScaleGlyph(const u8 * pixels, const FontGlyph & from, const FontGlyph & to) {
    // Separate from the buffer in GetGlyphPixels, because that one can hold the source of the
    // scaling.
    static u8 s_pixels[FONT_GLYPH_MAX_SIDE * FONT_GLYPH_MAX_SIDE + FONT_GLYPH_SLACK];
    constexpr i32 SUBPIXELS = 256;
    // In 1/SUBPIXELS of a pixel.
    const auto toSourcePosition = [](i32 index, i32 destSize, i32 sourceSize) {
        // Maps pixel centres to pixel centres. From 4 to 2 pixels, index 0 gives 4 * 128 / 2 - 128
        // = 128, halfway between source pixels 0 and 1. When enlarging, the outer positions would
        // lie outside the source and are clamped to its edge pixels.
        return std::clamp((2 * index + 1) * sourceSize * (SUBPIXELS / 2) / destSize - SUBPIXELS / 2, 0,
                          (sourceSize - 1) * SUBPIXELS);
    };
    for (i32 y = 0; y < to.height; ++y) {
        const i32 row = toSourcePosition(y, to.height, from.height), rowFraction = row % SUBPIXELS;
        const u8 * upper = pixels + row / SUBPIXELS * from.width;
        // The last source row has fraction 0 because of the clamping, so no row after the glyph is
        // read. `right` does the same for columns.
        const u8 * lower = rowFraction ? upper + from.width : upper;
        for (i32 x = 0; x < to.width; ++x) {
            const i32 column = toSourcePosition(x, to.width, from.width), left = column / SUBPIXELS,
                      right = left + !!(column % SUBPIXELS);
            const auto interpolate = [](i32 a, i32 b, i32 weight) {
                return a * (SUBPIXELS - weight) + b * weight;
            };
            s_pixels[y * to.width + x] = static_cast<u8>(
                interpolate(interpolate(upper[left], upper[right], column % SUBPIXELS),
                            interpolate(lower[left], lower[right], column % SUBPIXELS), rowFraction) /
                (SUBPIXELS * SUBPIXELS));
        }
    }
    return s_pixels;
}

static void DrawGlyph(const u8 * pixels, const FontGlyph & glyph, i32 x, const FontRect & drawnRect,
                      FontGreyImage * greys) {
    // x and drawnRect are in line coordinates, while the image has its origin at the rectangle's
    // top left corner. An empty overlap gives a count of 0 or less, for which BlendMax does
    // nothing.
    const i32 left = std::max(x, drawnRect.left), right = std::min(x + glyph.width, drawnRect.right);
    const i32 top = std::max<i32>(glyph.top, drawnRect.top);
    const i32 bottom = std::min(glyph.top + glyph.height, drawnRect.bottom);
    for (i32 y = top; y < bottom; ++y)
        BlendMax(greys->At(left - drawnRect.left, y - drawnRect.top),
                 pixels + (y - glyph.top) * glyph.width + left - x, right - left);
}

// Unlike `from` and `to`, `row` is already relative to the image.
static void DrawHorizontalLine(i32 from, i32 to, i32 row, const FontRect & drawnRect, FontGreyImage * greys) {
    from = std::max(from, drawnRect.left);
    to = std::min(to, drawnRect.right);
    if (from < to) MemSet(greys->At(from - drawnRect.left, row), 0xFF, static_cast<usize>(to - from));
}

void GrFontDrawLine(const GrFont & font, const TArray<GrFontItem> & items, u32 flags,
                    const FontRect & drawnRect, FontGreyImage * greys) {
    const i32 rows = drawnRect.bottom - drawnRect.top;
    if (!rows) return;
    for (const GrFontItem & item : items) {
        const FontGlyph & storedGlyph = item.glyph->encoded;
        const FontGlyph glyph = font.GetScaledGlyph(*item.glyph);
        if (item.x + glyph.width <= drawnRect.left) continue;
        // Relies on the items being ordered by x, as the layout adds them from left to right.
        if (item.x >= drawnRect.right) break;
        const u8 * pixels = GetGlyphPixels(font.Data(*item.glyph), storedGlyph);
        const bool isScaled = glyph.width != storedGlyph.width || glyph.height != storedGlyph.height;
        DrawGlyph(isScaled ? ScaleGlyph(pixels, storedGlyph, glyph) : pixels, glyph, item.x, drawnRect,
                  greys);
        // With GR_FONT_UNDERLINE, the line below the whole text already covers this row.
        if (item.isAccelerator && !(flags & GR_FONT_UNDERLINE))
            DrawHorizontalLine(item.x, item.x + glyph.width, rows - 1, drawnRect, greys);
    }
    if (flags & GR_FONT_UNDERLINE)
        DrawHorizontalLine(drawnRect.left, drawnRect.right, rows - 1, drawnRect, greys);
    if (flags & GR_FONT_STRIKE)
        DrawHorizontalLine(drawnRect.left, drawnRect.right, rows / 2, drawnRect, greys);
}
