// trnblock.h - lays compressed pictures over each other: types of ground into the texture of a chunk.
//
// Pictures are blocks of 4 x 4 texels. The types of ground have alpha (DXT3), what comes out has none (DXT1) and no
// transparent texel. A block is taken apart, blended and put together again without ever leaving the registers.
#pragma once
#include "host/types.h"

struct TrnColorBlock {  // DXT1
    u16 colors[2];      // 5:6:5
    u32 codes;          // two bits a texel, row by row
};
struct TrnAlphaBlock {  // DXT3
    u64 alpha;          // four bits a texel
    TrnColorBlock color;
};

constexpr u32 TRN_BLOCK_LAYERS = 3;
extern const TrnAlphaBlock g_trnClearBlock;  // for a layer that is not there

// The lowest layer counts as opaque.
TrnColorBlock TrnBlockCompose(const TrnAlphaBlock * const (&layers)[TRN_BLOCK_LAYERS]);
// The next smaller level of two blocks and the two below them.
TrnColorBlock TrnBlockReduce(const TrnColorBlock (&upper)[2], const TrnColorBlock (&lower)[2]);
