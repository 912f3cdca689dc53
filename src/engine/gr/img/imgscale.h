// imgscale.h - scales images smoothly, and works on alpha channels that hold more than transparency.
//
// ImgScale takes any two sizes; the chains of composed and downloaded textures are made by it. Its
// filter is a cubic over 4 x 4 pixels, and the image counts as a tile: what leaves on the right comes
// back on the left.
#pragma once
#include "engine/gr/img/imgfmt.h"

// ARGB 8888, rows without padding. Sharpness 0 blurs, 1 is crisp.
void ImgScale(u32 * dest, Coord2u destDims, const u32 * source, Coord2u sourceDims, f32 sharpness);

// The alpha at a place of a DXT5 image, uv from 0 to 1; 255 if the question is wrong.
u32 ImgSampleAlpha(const u8 * bits, GrFormat format, Coord2u dims, Coord2f uv);

// Some alpha channels hold two masks, one in the lower half of the values and one in the upper half. This
// stretches one of them over the whole range, in place. ARGB 8888 and DXT5.
void ImgUnpack(u8 * const levels[], GrFormat format, Coord2u dims, u32 levelCount, bool lower);
