// imgscale.h - smooth scaling, and tools for alpha channels that store masks.
//
// ImgScale converts between any two sizes. It builds the mip chains of composed and downloaded textures. The filter
// is bicubic and wraps around the edges, because textures are tiled.
#pragma once
#include "engine/gr/img/imgfmt.h"

// ARGB 8888, rows without padding. sharpness: from 0 (blurred) to 1 (sharp).
void ImgScale(u32 * dest, Coord2u destDims, const u32 * source, Coord2u sourceDims, f32 sharpness);

// Alpha of a DXT5 image at uv (0 to 1). 255 if an argument is invalid.
u32 ImgSampleAlpha(const u8 * bits, GrFormat format, Coord2u dims, Coord2f uv);

// Some alpha channels contain two masks, one in the values below 128, one in those above. Expands one of them to the
// full range, in place. Supports ARGB 8888 and DXT5.
void ImgUnpack(u8 * const levels[], GrFormat format, Coord2u dims, u32 levelCount, bool isLowerMask);
