// imgpal.h - finds the nearest palette entry for any colour.
//
// An inverse palette has the nearest entry for each RGB 565 colour, and one for transparent pixels. Conversions into
// P 8 use it. The last one is cached and shared by all users of the same palette, so that many small blits into one
// image only build it once.
#pragma once
#include "engine/gr/img/img.h"

struct ImgInversePalette {
    u8 entries[65536];  // indexed by RGB 565 colour: the nearest entry with alpha of at least 128
    u8 transparent;     // index of the entry with the smallest alpha
};

const ImgInversePalette * ImgPalCreateInverse(const u32 palette[IMG_PALETTE_ENTRIES]);
void ImgPalDestroyInverse(const ImgInversePalette * inverse);

bool ImgPalHasAlpha(const u32 palette[IMG_PALETTE_ENTRIES]);  // true if any entry is not opaque
