// imgmip.h - builds smaller mip levels by halving larger ones.
//
// Each pixel becomes the rounded mean of 2 x 2 pixels of the next larger level. If their alphas differ, the colours
// are weighted by alpha, so that the colour of transparent pixels does not bleed. Block formats are decoded, filtered
// and encoded block by block. P 8, R 32F, VU 88 and DXTN are not supported.
//
// Only sides that are powers of two halve evenly: scale other images first. ImgScale is a softer filter for any size.
#pragma once
#include "engine/gr/img/imgfmt.h"

bool ImgMipHasFilter(GrFormat format);

// Fills the levels from levelsProvided to levelsRequested - 1. pitches: bytes between rows of blocks, one per level;
// null: no padding.
void ImgMipGenerate(u8 * const levels[], GrFormat format, Coord2u dims, u32 levelsProvided,
                    u32 levelsRequested, const u32 * pitches = nullptr);
