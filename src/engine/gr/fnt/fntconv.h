// fntconv.h - drawn greys become coloured pixels, with their effects.
//
// An effect says for each pixel which entry of the colour ramp (fntcolor.h) it takes, from the pixel's own grey
// and those around it. Effects are the GR_FONT_... flags of grfont.h, one at a time: for several at once, and
// for pixels of another size than an effect knows, the text is converted plainly.
#pragma once
#include "host/types.h"

// Converts `levels` images, each half as large as the one before, into a page of pixels at an offset.
// destWidth: of the page, in pixels; not less than the image.
void FontConvert(u8 * const * pageLevels, Coord2u offset, u32 destWidth, const u8 * const * greyLevels,
                 Coord2u dims, u32 levels, u32 flags, const u32 * ramp, u32 bytesPerPixel);
