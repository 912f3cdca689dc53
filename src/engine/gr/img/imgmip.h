// imgmip.h - builds the smaller mip levels of an image from the larger ones, each half the size.
//
// Every format is filtered in its own bits: the rounded mean of 2 x 2 pixels, or the mean weighted by
// alpha where their alphas differ, so that the colour of transparent pixels does not bleed. Block
// formats are decoded, filtered and encoded one block at a time. P 8, R 32F, VU 88 and DXTN have no
// filter.
//
// Sides halve evenly only where they are powers of two; callers scale other images first. A softer
// filter that takes any size is ImgScale.
#pragma once
#include "engine/gr/img/imgfmt.h"

bool ImgMipHasFilter(GrFormat format);

// Fills the levels from levelsProvided to levelsRequested - 1. A pitch (one a level; null: rows without
// padding) counts the bytes from one row of blocks to the next.
void ImgMipGenerate(u8 * const levels[], GrFormat format, Coord2u dims, const u32 * pitches,
                    u32 levelsProvided, u32 levelsRequested);
