// imgsimd.h - pixel conversions with AVX2 and AVX-512. Internal to the image module.
//
// Each function converts the first pixels of a row and returns their number: 0 if the CPU lacks AVX2. The caller
// converts the remaining pixels one by one, with identical results.
#pragma once
#include "engine/gr/img/imgfmt.h"

u32 ImgSimdArgbTo565(u8 * dest, const u8 * source, u32 width);
u32 ImgSimdArgbTo1555(u8 * dest, const u8 * source, u32 width);
u32 ImgSimdArgbTo4444(u8 * dest, const u8 * source, u32 width);
u32 ImgSimdArgbTo888(u8 * dest, const u8 * source, u32 width);
u32 ImgSimd565ToArgb(u8 * dest, const u8 * source, u32 width);
u32 ImgSimd1555ToArgb(u8 * dest, const u8 * source, u32 width);
u32 ImgSimd4444ToArgb(u8 * dest, const u8 * source, u32 width);
u32 ImgSimd888ToArgb(u8 * dest, const u8 * source, u32 width);
u32 ImgSimdBlendArgb(u8 * dest, const u8 * source, u32 width);

// Builds a row of the next mip level from two rows. width: of the new row.
u32 ImgSimdHalveArgb(u8 * dest, const u8 * upper, const u8 * lower, u32 width);

// Decodes a row of blocks into four rows of ARGB 8888. Returns false without decoding if the CPU lacks AVX2, or if
// the format is not DXT1, DXT3 or DXT5.
bool ImgSimdDecodeDxt(GrFormat format, u8 * dest, usize pitch, const u8 * blocks, u32 count);

// Swaps two runs of blocks or pixels, and mirrors each of them. Returns how many of `count` were swapped. When
// mirroring in x, the first one of a run is swapped with the last one of the other. The Find functions return null if
// the CPU lacks AVX2.
using ImgSwapProc = usize (*)(u8 * first, u8 * last, usize count);
ImgSwapProc ImgSimdFindBlockSwap(GrFormat format, bool flipX, bool flipY);
ImgSwapProc ImgSimdFindPixelSwap(u32 bytes);          // mirrors in x
usize ImgSimdSwapBytes(u8 * a, u8 * b, usize count);  // swaps two rows without mirroring them

template <GrFormat DEST, GrFormat SOURCE>
u32 ImgSimdConvert(u8 * dest, const u8 * source, u32 width) {
    if constexpr (SOURCE == GR_FORMAT_ARGB8888) {
        if constexpr (DEST == GR_FORMAT_RGB565) return ImgSimdArgbTo565(dest, source, width);
        if constexpr (DEST == GR_FORMAT_ARGB1555) return ImgSimdArgbTo1555(dest, source, width);
        if constexpr (DEST == GR_FORMAT_ARGB4444) return ImgSimdArgbTo4444(dest, source, width);
        if constexpr (DEST == GR_FORMAT_RGB888) return ImgSimdArgbTo888(dest, source, width);
    }
    if constexpr (DEST == GR_FORMAT_ARGB8888) {
        if constexpr (SOURCE == GR_FORMAT_RGB565) return ImgSimd565ToArgb(dest, source, width);
        if constexpr (SOURCE == GR_FORMAT_ARGB1555) return ImgSimd1555ToArgb(dest, source, width);
        if constexpr (SOURCE == GR_FORMAT_ARGB4444) return ImgSimd4444ToArgb(dest, source, width);
        if constexpr (SOURCE == GR_FORMAT_RGB888) return ImgSimd888ToArgb(dest, source, width);
    }
    return 0;
}

template <GrFormat DEST, GrFormat SOURCE>
u32 ImgSimdBlend(u8 * dest, const u8 * source, u32 width) {
    if constexpr (DEST == GR_FORMAT_ARGB8888 && SOURCE == GR_FORMAT_ARGB8888)
        return ImgSimdBlendArgb(dest, source, width);
    return 0;
}
