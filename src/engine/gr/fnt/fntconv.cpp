#include "engine/gr/fnt/fntconv.h"
#include "base/rtl/log.h"
#include "engine/gr/fnt/fntcolor.h"
#include "engine/gr/fnt/grfont.h"
#include <algorithm>
#include <smmintrin.h>
#include <utility>

FontGreyImage::FontGreyImage(i32 width, i32 height) : m_pitch(width + 2 * BORDER), m_height(height) {
    m_data.SetCountZero(static_cast<u32>(m_pitch * (height + 2 * BORDER)) + SLACK);
}

// --- Effects -----------------------------------------------------------------------------------------

// Effects process eight pixels at once, with 16 bits each, and return their indices into the colour ramp.
static constexpr i32 BLOCK_PIXELS = 8;

static __m128i LoadGreys(const u8 * greys) {
    return _mm_cvtepu8_epi16(_mm_loadl_epi64(reinterpret_cast<const __m128i *>(greys)));
}

static __m128i ApplyPlain(const u8 * greys, i32) { return LoadGreys(greys); }
static __m128i ApplyInverse(const u8 * greys, i32) {
    return _mm_sub_epi16(_mm_set1_epi16(255), LoadGreys(greys));
}
static __m128i ApplyBold(const u8 * greys, i32) {
    return _mm_max_epi16(LoadGreys(greys), LoadGreys(greys - 1));
}

// Returns ramp indices: the grey in the low byte, above it the level for this strength of black. That is 0 for none,
// otherwise 1 + black / 16.
static __m128i AddBlackLevel(__m128i greys, __m128i black) {
    const __m128i level = _mm_add_epi16(_mm_srli_epi16(black, 4), _mm_set1_epi16(1));
    const __m128i isBlack = _mm_cmpgt_epi16(black, _mm_setzero_si128());
    static_assert(FONT_RAMP_GREYS == 1 << 8);
    return _mm_or_si128(greys, _mm_slli_epi16(_mm_and_si128(level, isBlack), 8));
}

static __m128i ApplyShadow(const u8 * greys, i32 pitch) {
    return AddBlackLevel(LoadGreys(greys), LoadGreys(greys - pitch - 1));
}
static __m128i ApplyShadowAbove(const u8 * greys, i32 pitch) {
    return AddBlackLevel(LoadGreys(greys), LoadGreys(greys + pitch + 1));
}

// Surrounds the text with black, whose strength is derived from the sum of the neighbouring greys.
template <i32 RADIUS, i32 DIVISOR>
static __m128i ApplyHalo(const u8 * greys, i32 pitch) {
    static_assert(RADIUS <= FontGreyImage::BORDER);
    __m128i sum = _mm_setzero_si128();
    for (i32 y = -RADIUS; y <= RADIUS; ++y) {
        for (i32 x = -RADIUS; x <= RADIUS; ++x) sum = _mm_add_epi16(sum, LoadGreys(greys + y * pitch + x));
    }
    // The upper half of a product with 65536 / DIVISOR is the quotient.
    const __m128i average = _mm_mulhi_epu16(sum, _mm_set1_epi16(static_cast<i16>(65536 / DIVISOR + 1)));
    return AddBlackLevel(LoadGreys(greys), _mm_min_epi16(average, _mm_set1_epi16(255)));
}

// --- Conversion --------------------------------------------------------------------------------------

namespace {

struct ConvertJob {
    const FontGreyImage & greys;
    i32 left;
    i32 columns;
    const u32 * ramp;
    u8 * dest;
    u32 destPitch;
};
using ConvertProc = void (*)(const ConvertJob & job);

}  // namespace

// Optimised for 2-byte pixels, which all texts use: they remain in registers.
template <i32... LANE>
static __m128i LookUpPixels(__m128i indices, const u32 * ramp, std::integer_sequence<i32, LANE...>) {
    return _mm_setr_epi16(static_cast<i16>(ramp[_mm_extract_epi16(indices, LANE)])...);
}

template <class Pixel>
static void WriteBlock(__m128i packedIndices, const u32 * ramp, Pixel * dest) {
    if constexpr (sizeof(Pixel) == sizeof(u16))
        return MemStore(dest,
                        LookUpPixels(packedIndices, ramp, std::make_integer_sequence<i32, BLOCK_PIXELS>()));
    alignas(16) u16 indices[BLOCK_PIXELS];
    _mm_store_si128(reinterpret_cast<__m128i *>(indices), packedIndices);
    for (i32 i = 0; i < BLOCK_PIXELS; ++i) dest[i] = static_cast<Pixel>(ramp[indices[i]]);
}

template <auto EFFECT, class Pixel>
static void ConvertGreys(const ConvertJob & job) {
    Pixel * row = reinterpret_cast<Pixel *>(job.dest);
    for (i32 y = 0; y < job.greys.Height(); ++y, row += job.destPitch) {
        const u8 * greys = job.greys.At(job.left, y);
        i32 x = 0;
        for (; x + BLOCK_PIXELS <= job.columns; x += BLOCK_PIXELS)
            WriteBlock(EFFECT(greys + x, job.greys.Pitch()), job.ramp, row + x);
        if (x == job.columns) continue;
        Pixel lastPixels[BLOCK_PIXELS];
        WriteBlock(EFFECT(greys + x, job.greys.Pitch()), job.ramp, lastPixels);
        std::copy_n(lastPixels, job.columns - x, row + x);
    }
}

static constexpr struct {
    u32 effect;
    u32 bytesPerPixel;
    ConvertProc convert;
} s_converters[] = {
    {0, 1, ConvertGreys<ApplyPlain, u8>},
    {0, 2, ConvertGreys<ApplyPlain, u16>},
    {0, 4, ConvertGreys<ApplyPlain, u32>},
    {GR_FONT_BOLD, 2, ConvertGreys<ApplyBold, u16>},
    {GR_FONT_INVERSE, 1, ConvertGreys<ApplyInverse, u8>},
    {GR_FONT_INVERSE, 2, ConvertGreys<ApplyInverse, u16>},
    {GR_FONT_INVERSE, 4, ConvertGreys<ApplyInverse, u32>},
    {GR_FONT_OUTLINE, 2, ConvertGreys<ApplyHalo<1, 2>, u16>},
    {GR_FONT_SHADOW, 1, ConvertGreys<ApplyShadow, u8>},
    {GR_FONT_SHADOW, 2, ConvertGreys<ApplyShadow, u16>},
    {GR_FONT_SHADOW, 4, ConvertGreys<ApplyShadow, u32>},
    {GR_FONT_SHADOW_ABOVE, 2, ConvertGreys<ApplyShadowAbove, u16>},
    {GR_FONT_GLOW, 2, ConvertGreys<ApplyHalo<2, 12>, u16>},
};

static ConvertProc FindConverter(u32 effect, u32 bytesPerPixel) {
    for (const auto & converter : s_converters) {
        if (converter.effect == effect && converter.bytesPerPixel == bytesPerPixel) return converter.convert;
    }
    return nullptr;
}

void FontConvert(const FontGreyImage * greyLevels, i32 sourceColumn, i32 columnCount, u32 flags,
                 const u32 * ramp, const FontPage & page, Coord2u position) {
    static constexpr u32 EFFECTS = GR_FONT_BOLD | GR_FONT_INVERSE | GR_FONT_OUTLINE | GR_FONT_SHADOW |
                                   GR_FONT_SHADOW_ABOVE | GR_FONT_GLOW;
    const u32 effect = flags & EFFECTS;
    ConvertProc convert = FindConverter(effect, page.bytesPerPixel);
    if (!convert) {
        LogMsgAtW(LOG_ERROR, __FILE__, __LINE__, u"FontConvert(): No converter available for effects 0x%x",
                  effect);
        constexpr u32 NO_EFFECT = 0;
        convert = FindConverter(NO_EFFECT, page.bytesPerPixel);
    }
    if (!VERIFY(convert)) return;
    for (u32 i = 0; i < page.levelCount; ++i) {
        const i32 levelColumn = sourceColumn >> i, levelColumnCount = std::max(1, columnCount >> i);
        const u32 destWidth = std::max(1u, page.width >> i), destColumn = position.x >> i;
        if (!VERIFY(levelColumn >= 0 && levelColumn + levelColumnCount <= greyLevels[i].Width()) ||
            !VERIFY(destColumn + static_cast<u32>(levelColumnCount) <= destWidth))
            return;
        u8 * dest = page.levels[i] + (usize{position.y >> i} * destWidth + destColumn) * page.bytesPerPixel;
        convert({greyLevels[i], levelColumn, levelColumnCount, ramp, dest, destWidth});
    }
}
