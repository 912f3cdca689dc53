// imgwide.h - converters of many pixels at once, for processors that have AVX2.
//
// Inside the image module. Each converts the start of a row and returns how many pixels it did: 0
// without AVX2 or for pairs that have no wide form. The caller does the rest pixel by pixel, and gets
// the same bits from either.
#pragma once
#include "engine/gr/img/imgfmt.h"

u32 ImgWideArgbTo565(u8 * dest, const u8 * source, u32 width);
u32 ImgWideArgbTo1555(u8 * dest, const u8 * source, u32 width);
u32 ImgWideArgbTo4444(u8 * dest, const u8 * source, u32 width);
u32 ImgWideArgbTo888(u8 * dest, const u8 * source, u32 width);
u32 ImgWide565ToArgb(u8 * dest, const u8 * source, u32 width);
u32 ImgWide1555ToArgb(u8 * dest, const u8 * source, u32 width);
u32 ImgWide4444ToArgb(u8 * dest, const u8 * source, u32 width);
u32 ImgWide888ToArgb(u8 * dest, const u8 * source, u32 width);
u32 ImgWideBlendArgb(u8 * dest, const u8 * source, u32 width);

// One row of the next mip level from two rows; `width` is that of the next level.
u32 ImgWideHalveArgb(u8 * dest, const u8 * upper, const u8 * lower, u32 width);

// A row of whole blocks into four rows of ARGB 8888. False, and nothing done, without AVX2 and for formats
// other than DXT1, DXT3 and DXT5.
bool ImgWideDecodeDxt(GrFormat format, u8 * dest, usize pitch, const u8 * blocks, u32 count);

// Exchanges two runs of blocks or pixels, each mirrored, and returns how many of `count` it did. To mirror in
// x, the first of one run takes the place of the last of the other. Null without AVX2.
using ImgExchangeProc = usize (*)(u8 * first, u8 * last, usize count);
ImgExchangeProc ImgWideFindBlockExchange(GrFormat format, bool flipX, bool flipY);
ImgExchangeProc ImgWideFindPixelExchange(u32 bytes);      // in x
usize ImgWideExchangeBytes(u8 * a, u8 * b, usize count);  // as they are

template <GrFormat DEST, GrFormat SOURCE>
u32 ImgWideConvert(u8 * dest, const u8 * source, u32 width) {
    if constexpr (SOURCE == GR_FORMAT_ARGB8888) {
        if constexpr (DEST == GR_FORMAT_RGB565) return ImgWideArgbTo565(dest, source, width);
        if constexpr (DEST == GR_FORMAT_ARGB1555) return ImgWideArgbTo1555(dest, source, width);
        if constexpr (DEST == GR_FORMAT_ARGB4444) return ImgWideArgbTo4444(dest, source, width);
        if constexpr (DEST == GR_FORMAT_RGB888) return ImgWideArgbTo888(dest, source, width);
    }
    if constexpr (DEST == GR_FORMAT_ARGB8888) {
        if constexpr (SOURCE == GR_FORMAT_RGB565) return ImgWide565ToArgb(dest, source, width);
        if constexpr (SOURCE == GR_FORMAT_ARGB1555) return ImgWide1555ToArgb(dest, source, width);
        if constexpr (SOURCE == GR_FORMAT_ARGB4444) return ImgWide4444ToArgb(dest, source, width);
        if constexpr (SOURCE == GR_FORMAT_RGB888) return ImgWide888ToArgb(dest, source, width);
    }
    return 0;
}

template <GrFormat DEST, GrFormat SOURCE>
u32 ImgWideBlend(u8 * dest, const u8 * source, u32 width) {
    if constexpr (DEST == GR_FORMAT_ARGB8888 && SOURCE == GR_FORMAT_ARGB8888)
        return ImgWideBlendArgb(dest, source, width);
    return 0;
}
