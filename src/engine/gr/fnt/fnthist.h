// fnthist.h - histogram of the grey levels in a font's glyphs.
//
// Fonts that calculate their own thresholds use it to find where most of the ink is.
#pragma once
#include "host/types.h"

struct FontHistogram {
    u32 counts[256] = {};

    void Add(const u8 * pixels, u32 count);

    u64 Sum(u32 first, u32 last) const;

    // The grey level below which `percent` of the pixels in first..last are. Returns `first` if there are none.
    u32 Percentile(u32 percent, u32 first, u32 last) const;
    u32 Mode(u32 first, u32 last) const;  // most frequent grey; the darkest one of several
};
