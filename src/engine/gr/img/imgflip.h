// imgflip.h - mirrors an image in place, with all its levels.
//
// Blocks change places and mirror their indices, without loss. Only a level of more than one block
// whose edge cuts through the last one (a side of 6 pixels, say) is decoded and encoded again.
#pragma once
#include "engine/gr/img/imgfmt.h"

void ImgFlip(u8 * const levels[], GrFormat format, Coord2u dims, u32 levelCount, bool flipX, bool flipY);
