#include "engine/gr/fnt/fntconv.h"
#include "base/rtl/log.h"
#include "engine/gr/fnt/fntcolor.h"
#include "engine/gr/grfont.h"
#include <algorithm>
#include <smmintrin.h>

namespace {

constexpr u32 MAX_WIDTH = 256;  // of an image
constexpr u32 EFFECTS =
    GR_FONT_BOLD | GR_FONT_INVERSE | GR_FONT_OUTLINE | GR_FONT_SHADOW | GR_FONT_SHADOW_ABOVE | GR_FONT_GLOW;

struct Image {
    const u8 * greys;
    i32        width;
    i32        height;

    const u8 * Row(i32 y) const { return greys + y * width; }
};

// Writes the index into the ramp of each pixel of a row.
using EffectProc = void (*)(const Image & image, i32 y, u16 * indices);

}  // namespace

// --- Effects ----------------------------------------------------------------------------------------

static void Plain(const Image & image, i32 y, u16 * indices) {
    std::copy_n(image.Row(y), image.width, indices);
}

static void Inverse(const Image & image, i32 y, u16 * indices) {
    const u8 * row = image.Row(y);
    for (i32 x = 0; x < image.width; ++x) indices[x] = 255 - row[x];
}

static void Bold(const Image & image, i32 y, u16 * indices) {  // each pixel reaches one to the right
    const u8 * row = image.Row(y);
    indices[0] = row[0];
    for (i32 x = 1; x < image.width; ++x) indices[x] = std::max(row[x - 1], row[x]);
}

static u16 OverBlack(u32 grey, u32 black) {  // black: how strong, below 256
    return static_cast<u16>((black ? 1 + black / 16 : 0) * FONT_RAMP_GREYS + grey);
}

static void Shadow(const Image & image, i32 y, i32 fromY, i32 fromX, u16 * indices) {
    const u8 * row = image.Row(y);
    const u8 * shadow = fromY >= 0 && fromY < image.height ? image.Row(fromY) : nullptr;
    for (i32 x = 0; x < image.width; ++x) {
        const i32 from = x + fromX;
        indices[x] = OverBlack(row[x], shadow && from >= 0 && from < image.width ? shadow[from] : 0);
    }
}
static void ShadowBelow(const Image & image, i32 y, u16 * indices) { Shadow(image, y, y - 1, -1, indices); }
static void ShadowAbove(const Image & image, i32 y, u16 * indices) { Shadow(image, y, y + 1, +1, indices); }

// Black all around, as strong as the sum of the greys near the pixel, divided.
template <i32 REACH, u32 DIVISOR>
static void Halo(const Image & image, i32 y, u16 * indices) {
    u32 columns[MAX_WIDTH + 2 * REACH] = {};  // with a border of nothing
    for (i32 from = std::max(0, y - REACH); from <= std::min(image.height - 1, y + REACH); ++from) {
        const u8 * row = image.Row(from);
        for (i32 x = 0; x < image.width; ++x) columns[x + REACH] += row[x];
    }
    const u8 * row = image.Row(y);
    for (i32 x = 0; x < image.width; ++x) {
        u32 sum = 0;
        for (i32 i = 0; i <= 2 * REACH; ++i) sum += columns[x + i];
        indices[x] = OverBlack(row[x], std::min(255u, sum / DIVISOR));
    }
}

static constexpr struct {
    u32        flags;
    u32        bytesPerPixel;  // bits: which sizes of a pixel it knows
    EffectProc proc;
} s_effects[] = {
    {0, 1 | 2 | 4, Plain},
    {GR_FONT_BOLD, 2, Bold},
    {GR_FONT_INVERSE, 1 | 2 | 4, Inverse},
    {GR_FONT_OUTLINE, 2, Halo<1, 2>},
    {GR_FONT_SHADOW, 1 | 2 | 4, ShadowBelow},
    {GR_FONT_SHADOW_ABOVE, 2, ShadowAbove},
    {GR_FONT_GLOW, 2, Halo<2, 12>},
};

static EffectProc FindEffect(u32 flags, u32 bytesPerPixel) {
    for (const auto & effect : s_effects) {
        if (effect.flags == flags && effect.bytesPerPixel & bytesPerPixel) return effect.proc;
    }
    return nullptr;
}

// --- Pixels -----------------------------------------------------------------------------------------

// Most of a line is empty: blocks without any grey are filled at once.
template <class Pixel>
static void WriteRow(const u16 * indices, i32 width, const u32 * ramp, Pixel * dest) {
    static constexpr i32 BLOCK = 16;
    const Pixel          empty = static_cast<Pixel>(ramp[FONT_RAMP_NORMAL]);
    i32                  x = 0;
    for (; x + BLOCK <= width; x += BLOCK) {
        const auto *  block = reinterpret_cast<const __m128i *>(indices + x);
        const __m128i any = _mm_or_si128(_mm_loadu_si128(block), _mm_loadu_si128(block + 1));
        if (_mm_testz_si128(any, any)) {
            std::fill_n(dest + x, BLOCK, empty);
        } else {
            for (i32 i = 0; i < BLOCK; ++i) dest[x + i] = static_cast<Pixel>(ramp[indices[x + i]]);
        }
    }
    for (; x < width; ++x) dest[x] = static_cast<Pixel>(ramp[indices[x]]);
}

static void ConvertImage(const Image & image, EffectProc effect, const u32 * ramp, u32 bytesPerPixel,
                         u8 * dest, u32 destWidth) {
    u16 indices[MAX_WIDTH];
    for (i32 y = 0; y < image.height; ++y, dest += usize{destWidth} * bytesPerPixel) {
        effect(image, y, indices);
        if (bytesPerPixel == 1) WriteRow(indices, image.width, ramp, dest);
        if (bytesPerPixel == 2) WriteRow(indices, image.width, ramp, reinterpret_cast<u16 *>(dest));
        if (bytesPerPixel == 4) WriteRow(indices, image.width, ramp, reinterpret_cast<u32 *>(dest));
    }
}

void FontConvert(u8 * const * pageLevels, Coord2u offset, u32 destWidth, const u8 * const * greyLevels,
                 Coord2u dims, u32 levels, u32 flags, const u32 * ramp, u32 bytesPerPixel) {
    if (!VERIFY(destWidth >= dims.x) || !VERIFY(dims.x <= MAX_WIDTH)) return;
    EffectProc effect = FindEffect(flags & EFFECTS, bytesPerPixel);
    if (!effect) {
        LogMsgAtW(LOG_ERROR, __FILE__, __LINE__, u"FontConvert(): No converter available for effects 0x%x",
                  flags & EFFECTS);
        effect = FindEffect(0, bytesPerPixel);
        if (!VERIFY(effect)) return;
    }
    for (u32 i = 0; i < levels; ++i) {
        const auto half = [=](u32 side) { return static_cast<i32>(std::max(1u, side >> i)); };
        const u32  width = std::max(1u, destWidth >> i);
        const u32  at = (offset.y >> i) * width + (offset.x >> i);
        ConvertImage({greyLevels[i], half(dims.x), half(dims.y)}, effect, ramp, bytesPerPixel,
                     pageLevels[i] + usize{at} * bytesPerPixel, width);
    }
}
