#include "engine/gr/fnt/fntconv.h"
#include "base/rtl/log.h"
#include "engine/gr/fnt/fntcolor.h"
#include "engine/gr/grfont.h"
#include <smmintrin.h>

FontGreys::FontGreys(i32 width, i32 height) : m_pitch(width + 2 * BORDER), m_height(height) {
    m_data.SetCountZero(static_cast<u32>(m_pitch * (height + 2 * BORDER)) + SLACK);
}

// --- Effects ----------------------------------------------------------------------------------------

// Each gives the index into the ramp for a grey, which has others around it.

static u32 Plain(const u8 * grey, i32) { return *grey; }
static u32 Inverse(const u8 * grey, i32) { return 255u - *grey; }
static u32 Bold(const u8 * grey, i32) { return std::max(grey[0], grey[-1]); }

static u32 OverBlack(u32 grey, u32 black) { return (black ? 1 + black / 16 : 0) * FONT_RAMP_GREYS + grey; }

static u32 Shadow(const u8 * grey, i32 pitch) { return OverBlack(*grey, grey[-pitch - 1]); }
static u32 ShadowAbove(const u8 * grey, i32 pitch) { return OverBlack(*grey, grey[pitch + 1]); }

// Black all around, as strong as the greys nearby.
template <i32 REACH, u32 DIVISOR>
static u32 Halo(const u8 * grey, i32 pitch) {
    static_assert(REACH <= FontGreys::BORDER);
    u32 sum = 0;
    for (i32 y = -REACH; y <= REACH; ++y) {
        for (i32 x = -REACH; x <= REACH; ++x) sum += grey[y * pitch + x];
    }
    return OverBlack(*grey, std::min(255u, sum / DIVISOR));
}

// --- Conversion -------------------------------------------------------------------------------------

namespace {

struct Job {
    const FontGreys & greys;
    i32               left;
    i32               columns;
    const u32 *       ramp;
    u8 *              dest;
    u32               destPitch;
};
using ConvertProc = void (*)(const Job & job);

}  // namespace

// Most of a line is empty: blocks without any grey nearby are filled at once.
template <auto EFFECT, class Pixel>
static void Convert(const Job & job) {
    static constexpr i32 BLOCK = 16;
    const Pixel          empty = static_cast<Pixel>(job.ramp[FONT_RAMP_NORMAL]);
    Pixel *              row = reinterpret_cast<Pixel *>(job.dest);
    for (i32 y = 0; y < job.greys.Height(); ++y, row += job.destPitch) {
        const u8 * greys = job.greys.At(job.left, y);
        i32        x = 0;
        for (; x + BLOCK <= job.columns; x += BLOCK) {
            alignas(BLOCK) u16 indices[BLOCK];
            for (i32 i = 0; i < BLOCK; ++i)
                indices[i] = static_cast<u16>(EFFECT(greys + x + i, job.greys.Pitch()));
            const auto *  halves = reinterpret_cast<const __m128i *>(indices);
            const __m128i any = _mm_or_si128(halves[0], halves[1]);
            if (_mm_testz_si128(any, any)) {
                std::fill_n(row + x, BLOCK, empty);
            } else {
                for (i32 i = 0; i < BLOCK; ++i) row[x + i] = static_cast<Pixel>(job.ramp[indices[i]]);
            }
        }
        for (; x < job.columns; ++x)
            row[x] = static_cast<Pixel>(job.ramp[EFFECT(greys + x, job.greys.Pitch())]);
    }
}

static constexpr struct {
    u32         effect;
    u32         bytesPerPixel;
    ConvertProc convert;
} s_converters[] = {
    {0, 1, Convert<Plain, u8>},
    {0, 2, Convert<Plain, u16>},
    {0, 4, Convert<Plain, u32>},
    {GR_FONT_BOLD, 2, Convert<Bold, u16>},
    {GR_FONT_INVERSE, 1, Convert<Inverse, u8>},
    {GR_FONT_INVERSE, 2, Convert<Inverse, u16>},
    {GR_FONT_INVERSE, 4, Convert<Inverse, u32>},
    {GR_FONT_OUTLINE, 2, Convert<Halo<1, 2>, u16>},
    {GR_FONT_SHADOW, 1, Convert<Shadow, u8>},
    {GR_FONT_SHADOW, 2, Convert<Shadow, u16>},
    {GR_FONT_SHADOW, 4, Convert<Shadow, u32>},
    {GR_FONT_SHADOW_ABOVE, 2, Convert<ShadowAbove, u16>},
    {GR_FONT_GLOW, 2, Convert<Halo<2, 12>, u16>},
};

static ConvertProc FindConverter(u32 effect, u32 bytesPerPixel) {
    for (const auto & converter : s_converters) {
        if (converter.effect == effect && converter.bytesPerPixel == bytesPerPixel) return converter.convert;
    }
    return nullptr;
}

void FontConvert(const FontGreys & greys, i32 left, i32 columns, u32 flags, const u32 * ramp,
                 u32 bytesPerPixel, u8 * dest, u32 destPitch) {
    static constexpr u32 EFFECTS = GR_FONT_BOLD | GR_FONT_INVERSE | GR_FONT_OUTLINE | GR_FONT_SHADOW |
                                   GR_FONT_SHADOW_ABOVE | GR_FONT_GLOW;
    const u32 effect = flags & EFFECTS;
    if (!VERIFY(left >= 0 && left + columns <= greys.Width()) ||
        !VERIFY(static_cast<i32>(destPitch) >= columns))
        return;
    ConvertProc convert = FindConverter(effect, bytesPerPixel);
    if (!convert) {
        LogMsgAtW(LOG_ERROR, __FILE__, __LINE__, u"FontConvert(): No converter available for effects 0x%x",
                  effect);
        convert = FindConverter(0, bytesPerPixel);
        if (!VERIFY(convert)) return;
    }
    convert({greys, left, columns, ramp, dest, destPitch});
}
