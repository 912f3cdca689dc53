// fnthist.h - how often each grey occurs in the glyphs of a font.
//
// A font that finds its own measures asks where most of the ink lies.
#pragma once
#include "host/types.h"

struct FontHistogram {
    u32 counts[256] = {};

    void Add(const u8 * pixels, u32 count);

    u64 Sum(u32 first, u32 last) const;

    // The first grey of first..last at which more than `percent` of the pixels in there are counted: `first`
    // when there are none, `last` when no grey gets there.
    u32 Percentile(u32 percent, u32 first, u32 last) const;
    u32 Mode(u32 first, u32 last) const;  // the most frequent, the darkest of equal ones
};
