// imgflip.h - mirrors all levels of an image in place.
//
// Block formats are mirrored without loss, by swapping blocks and their indices. Only levels with an incomplete last
// block (a side of 6 pixels, for example) are decoded and encoded again.
#pragma once
#include "engine/gr/img/imgfmt.h"

void ImgFlip(u8 * const levels[], GrFormat format, Coord2u dims, u32 levelCount, bool flipX, bool flipY);
