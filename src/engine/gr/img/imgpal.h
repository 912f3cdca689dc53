// imgpal.h - finds the nearest entry of a palette for any colour.
//
// An inverse palette answers for every RGB 565 colour at once, and for transparent pixels. Conversions
// into P 8 ask for it; the last one made is kept and shared by those that use the same palette, so that
// many small blits into one image cost one search.
#pragma once
#include "engine/gr/img/img.h"

struct ImgInversePalette {
    u8 entries[65536];  // by RGB 565 code: the nearest entry whose alpha is at least 128
    u8 transparent;     // the entry with the smallest alpha
};

const ImgInversePalette * ImgPalCreateInverse(const u32 palette[IMG_PALETTE_ENTRIES]);
void ImgPalDestroyInverse(const ImgInversePalette * inverse);

bool ImgPalHasAlpha(const u32 palette[IMG_PALETTE_ENTRIES]);  // some entry is not opaque
