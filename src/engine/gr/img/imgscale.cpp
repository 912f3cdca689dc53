/*
 * Resamples ARGB 8888 images with a cubic filter, and works on the alpha channel of textures.
 * ImgScale creates a Scaler, which prepares the horizontal weights once, and asks it for the
 * destination rows from top to bottom. In this order the cached source rows can be reused.
 * ImgSampleAlpha reads the alpha of one pixel directly from a DXT5 block. ImgUnpack extracts one
 * of two masks that share the alpha channel, in place and for each mip level.
 */
#include "engine/gr/img/imgscale.h"
#include "base/rtl/mem.h"
#include "engine/gr/img/img.h"
#include "engine/gr/img/imgdxt.h"
#include <algorithm>
#include <cmath>
#include <smmintrin.h>

namespace {

// --- Scaling -----------------------------------------------------------------------------------------

constexpr i64 TAP_COUNT = 4;

// The source pixels of a destination pixel in one dimension, with their weights.
struct Taps {
    i64 first;  // may be outside of the image, which wraps around
    f32 weights[TAP_COUNT];
};

Taps MakeTaps(u32 destIndex, u32 destSide, u32 sourceSide, f32 sharpness) {
    // Maps the middle of the destination pixel to the source. Shrinking 4 pixels to 2 puts index 0
    // at 0.5 * 4 / 2 - 0.5 = 0.5, halfway between pixels 0 and 1.
    f32 center =
        (static_cast<f32>(destIndex) + 0.5f) * static_cast<f32>(sourceSide) / static_cast<f32>(destSide) -
        0.5f;
    f32 basePosition = std::floor(center);
    f32 t = center - basePosition;
    // The weights are those of a cubic convolution.
    f32 t2 = t * t;
    f32 t3 = t2 * t;
    // The taps lie at distances 1 + t, t, 1 - t and 2 - t from the centre. Their weights add up to
    // 1 for any sharpness, so flat areas keep their value. With t = 0.5 and a sharpness of 0.5
    // they are -0.0625, 0.5625, 0.5625 and -0.0625.
    return {static_cast<i64>(basePosition) - 1,
            {-sharpness * t3 + 2 * sharpness * t2 - sharpness * t,
             (2 - sharpness) * t3 + (sharpness - 3) * t2 + 1,
             (sharpness - 2) * t3 + (3 - 2 * sharpness) * t2 + sharpness * t,
             sharpness * t3 - sharpness * t2}};
}

u32 Wrap(i64 position, u32 side) {
    // The remainder has the sign of the position: -2 in a side of 64 gives -2, which becomes 62.
    i64 remainder = position % side;
    return static_cast<u32>(remainder < 0 ? remainder + side : remainder);
}

// Sums of blue, green, red and alpha; and of the same channels multiplied by alpha.
struct Sums {
    __m128 channels, premultiplied;
};

__m128 Broadcast(f32 value) { return _mm_set1_ps(value); }
__m128 MultiplyAdd(__m128 sum, __m128 value, __m128 factor) {
    return _mm_add_ps(sum, _mm_mul_ps(value, factor));
}

u32 ToPixel(const Sums & sums) {
    __m128 maxChannel = Broadcast(255);
    // Takes alpha from the highest lane. It has to be limited because negative weights can push
    // sums below 0 or above 255.
    __m128 alpha = _mm_min_ps(
        _mm_max_ps(_mm_shuffle_ps(sums.channels, sums.channels, 0xFF), _mm_setzero_ps()), maxChannel);
    i32 roundedAlpha = _mm_cvtss_si32(alpha);
    // Dividing by alpha weights colours by their opacity, so transparent pixels do not tint the
    // edges. Half opaque red 255 and half transparent black give 32512.5 / 127.5 = 255, not 127.5.
    // An alpha that rounds to 0 would be a useless divisor, so the plain sums are used.
    __m128 colors =
        roundedAlpha == 0 || roundedAlpha == 255 ? sums.channels : _mm_div_ps(sums.premultiplied, alpha);
    colors = _mm_min_ps(_mm_max_ps(colors, _mm_setzero_ps()), maxChannel);
    __m128i channels = _mm_cvtps_epi32(colors);
    channels = _mm_packus_epi16(_mm_packs_epi32(channels, channels), channels);
    // The fourth channel of the colours may have been divided too, so it is replaced by the
    // rounded alpha.
    return (static_cast<u32>(_mm_cvtsi128_si32(channels)) & 0xFFFFFF) | static_cast<u32>(roundedAlpha) << 24;
}

// Filters horizontally first, then vertically. Each source row is filtered once; the last four are cached.
class Scaler {
public:
    // Keeps the source pointer without copying the pixels, so they must stay valid as long as the
    // scaler.
    Scaler(const u32 * source, Coord2u sourceDims, Coord2u destDims, f32 sharpness)
        : m_source(source), m_sourceDims(sourceDims), m_width(destDims.x) {
        // Room for four filtered rows. Sums contains __m128, so the memory must be aligned to 16
        // bytes.
        m_rows = static_cast<Sums *>(MemAlloc(TAP_COUNT * m_width * sizeof(Sums)));
        m_horizontalTaps = static_cast<HorizontalTaps *>(MemAlloc(m_width * sizeof(HorizontalTaps)));
        for (u32 x = 0; x < m_width; x++) {
            Taps taps = MakeTaps(x, m_width, sourceDims.x, sharpness);
            for (u32 i = 0; i < TAP_COUNT; i++) {
                // Wrapping is done here once for each column, so that filtering a row needs no
                // divisions per pixel.
                m_horizontalTaps[x].source[i] = Wrap(taps.first + i, sourceDims.x);
                m_horizontalTaps[x].weights[i] = taps.weights[i];
            }
        }
    }
    ~Scaler() {
        MemFree(m_rows);
        MemFree(m_horizontalTaps);
    }
    // A copy would free the same buffers a second time.
    Scaler(const Scaler &) = delete;
    Scaler & operator=(const Scaler &) = delete;

    void ScaleRow(u32 * dest, const Taps & taps) {
        const Sums * rows[TAP_COUNT];
        // Four consecutive rows fall into four different slots, so fetching one does not overwrite
        // another that is still needed.
        for (u32 i = 0; i < TAP_COUNT; i++) rows[i] = GetFilteredRow(taps.first + i);
        for (u32 x = 0; x < m_width; x++) {
            Sums sums = {_mm_setzero_ps(), _mm_setzero_ps()};
            for (u32 i = 0; i < TAP_COUNT; i++) {
                __m128 weight = Broadcast(taps.weights[i]);
                sums.channels = MultiplyAdd(sums.channels, rows[i][x].channels, weight);
                sums.premultiplied = MultiplyAdd(sums.premultiplied, rows[i][x].premultiplied, weight);
            }
            dest[x] = ToPixel(sums);
        }
    }

private:
    struct HorizontalTaps {
        u32 source[TAP_COUNT];
        f32 weights[TAP_COUNT];
    };

    const Sums * GetFilteredRow(i64 row) {
        // Also works for negative rows: -2 and -1 use slots 2 and 3, followed by 0 and 1.
        u32 slot = static_cast<u32>(row & (TAP_COUNT - 1));
        Sums * filteredRow = m_rows + usize{slot} * m_width;
        if (m_cachedRows[slot] == row) return filteredRow;
        // The slot remembers the row before wrapping. Wrapping applies just to the address in the
        // source, which keeps neighbouring rows in separate slots at the image's edge.
        m_cachedRows[slot] = row;
        const u32 * source = m_source + usize{Wrap(row, m_sourceDims.y)} * m_sourceDims.x;
        for (u32 x = 0; x < m_width; x++) {
            Sums sums = {_mm_setzero_ps(), _mm_setzero_ps()};
            for (u32 i = 0; i < TAP_COUNT; i++) {
                __m128i bytes = _mm_cvtsi32_si128(static_cast<i32>(source[m_horizontalTaps[x].source[i]]));
                // Widens the four bytes to one lane each, with blue lowest and alpha highest.
                __m128 pixel = _mm_cvtepi32_ps(_mm_cvtepu8_epi32(bytes));
                __m128 weighted = _mm_mul_ps(pixel, Broadcast(m_horizontalTaps[x].weights[i]));
                sums.channels = _mm_add_ps(sums.channels, weighted);
                // Alpha is multiplied in before the sum, pixel by pixel. Afterwards the share of
                // each pixel could no longer be told.
                sums.premultiplied =
                    MultiplyAdd(sums.premultiplied, weighted, _mm_shuffle_ps(pixel, pixel, 0xFF));
            }
            filteredRow[x] = sums;
        }
        return filteredRow;
    }

    // Must differ from every row that can be requested, or an empty slot would count as filled.
    static constexpr i64 NO_ROW = -1000;  // valid rows start at -2

    const u32 * m_source;
    Coord2u m_sourceDims;
    u32 m_width;
    Sums * m_rows;
    HorizontalTaps * m_horizontalTaps;
    i64 m_cachedRows[TAP_COUNT] = {NO_ROW, NO_ROW, NO_ROW, NO_ROW};
};

// --- Unpacking ---------------------------------------------------------------------------------------

u32 StretchAlpha(u32 pixel, bool isLowerMask) {
    // The alpha channel holds two masks: one in values up to 127, one above.
    u32 alpha = pixel >> 24;
    // For the lower mask 64 becomes 128, and everything from 128 up becomes 255. For the upper
    // mask values below 128 become 0, 192 becomes 128 and 255 becomes 254.
    u32 stretchedAlpha = isLowerMask ? std::min(2 * alpha, 255u) : alpha < 128 ? 0 : 2 * (alpha - 128);
    return (pixel & 0xFFFFFF) | stretchedAlpha << 24;
}

void UnpackArgb8888(u8 * bits, Coord2u dims, bool isLowerMask) {
    u8 * end = bits + usize{dims.x} * dims.y * sizeof(u32);
    for (; bits < end; bits += sizeof(u32)) MemStore(bits, StretchAlpha(MemLoad<u32>(bits), isLowerMask));
}

void UnpackDxt5(u8 * bits, Coord2u dims, bool isLowerMask) {
    constexpr u32 BLOCK_BYTES = 16;
    // Partial blocks at the edges count as whole ones: 5 x 5 pixels take 2 * 2 blocks.
    usize blockCount = usize{(dims.x + 3) / 4} * ((dims.y + 3) / 4);
    for (usize i = 0; i < blockCount; i++, bits += BLOCK_BYTES) {
        // The first 8 bytes of a block hold the alpha. The colours behind them are not touched.
        u64 alphaHalf = MemLoad<u64>(bits);
        if (alphaHalf == 0) continue;  // completely transparent: no change
        u32 pixels[16] = {};
        ImgDxtDecodeAlpha8(pixels, alphaHalf);
        // Each pixel is stretched by itself, because the limits at 0 and 255 make the mapping
        // nonlinear. Scaling the block's two end values would give other results in between.
        for (u32 & pixel : pixels) pixel = StretchAlpha(pixel, isLowerMask);
        MemStore(bits, ImgDxtEncodeAlpha8(pixels));
    }
}

}  // namespace

// Both images are stored without padding. They must not overlap, as source rows are still read
// after the first destination rows are written.
void ImgScale(u32 * dest, Coord2u destDims, const u32 * source, Coord2u sourceDims, f32 sharpness) {
    // Sides of 0 would lead to divisions by zero.
    if (!VERIFY(destDims.x && destDims.y) || !VERIFY(sourceDims.x && sourceDims.y)) return;
    Scaler scaler(source, sourceDims, destDims, sharpness);
    for (u32 y = 0; y < destDims.y; y++)
        scaler.ScaleRow(dest + usize{y} * destDims.x, MakeTaps(y, destDims.y, sourceDims.y, sharpness));
}

u32 ImgSampleAlpha(const u8 * bits, GrFormat format, Coord2u dims, Coord2f uv) {
    // Invalid arguments count as opaque. The range test also rejects NaN.
    if (!VERIFY(bits) || !VERIFY(format == GR_FORMAT_DXT5) || !VERIFY(dims.x && dims.y) ||
        !VERIFY(uv.x >= 0 && uv.x <= 1 && uv.y >= 0 && uv.y <= 1))
        return 255;
    // A coordinate of 1 gives the last pixel, not one beyond it. The fraction is dropped: 0.5 in a
    // width of 64 gives 31.
    u32 x = static_cast<u32>(uv.x * static_cast<f32>(dims.x - 1));
    u32 y = static_cast<u32>(uv.y * static_cast<f32>(dims.y - 1));
    usize block = usize{y / 4} * ((dims.x + 3) / 4) + x / 4;
    u64 alphaHalf = MemLoad<u64>(bits + block * 16);
    u32 alpha0 = alphaHalf & 0xFF;
    u32 alpha1 = alphaHalf >> 8 & 0xFF;
    // The indices follow the two end values, with 3 bits per pixel, row by row. Column 2 of row 1
    // is pixel 6, at bit 16 + 18 = 34.
    u32 index = alphaHalf >> (16 + 3 * (y % 4 * 4 + x % 4)) & 7;
    // With end values 0 and 2, index 2 gives (0 + 2 + 3) / 5 = 1, where rounding with 2 would give
    // 0.
    if (alpha0 <= alpha1 && index > 1 && index < 6)  // rounds with 3, unlike the block decoder, which uses 2
        return ((6 - index) * alpha0 + (index - 1) * alpha1 + 3) / 5;
    u8 palette[8];
    ImgDxtGetAlphaPalette(palette, alpha0, alpha1);
    return palette[index];
}

// Overwrites the levels, which loses the other mask. A second call would stretch the result again,
// so call it once for each copy of the image.
void ImgUnpack(u8 * const levels[], GrFormat format, Coord2u dims, u32 levelCount, bool isLowerMask) {
    if (!VERIFY(format == GR_FORMAT_ARGB8888 || format == GR_FORMAT_DXT5)) return;
    auto unpack = format == GR_FORMAT_DXT5 ? UnpackDxt5 : UnpackArgb8888;
    // The dimensions are those of the largest level; the smaller ones are derived from them.
    for (u32 level = 0; level < levelCount; level++)
        unpack(levels[level], ImgCalcLevelDims(dims, level), isLowerMask);
}
