// imgflip.h - mirrors an image in place, with all its levels.
//
// Blocks are mirrored by moving their indices, without loss. Only a level that is neither made of
// whole blocks nor inside a single one is decoded and encoded again.
#pragma once
#include "engine/gr/img/imgfmt.h"

void ImgFlip(u8 * const levels[], u32 format, Coord2u dims, u32 levelCount, bool flipX, bool flipY);
