// trnblock.h - blends compressed images: combines tile types into the colour texture of a chunk.
//
// Images are blocks of 4 x 4 texels. Tile types have alpha (DXT3). The result is opaque (DXT1). Blocks are decoded,
// blended and encoded entirely in SIMD registers.
#pragma once
#include "host/types.h"

struct TrnColorBlock {  // DXT1
    u16 colors[2];      // 5:6:5
    u32 codes;          // two bits per texel, row by row
};
struct TrnAlphaBlock {  // DXT3
    u64 alpha;          // four bits per texel
    TrnColorBlock color;
};

constexpr u32 TRN_BLOCK_LAYERS = 3;
extern const TrnAlphaBlock g_trnClearBlock;  // fully transparent, for missing layers

// The lowest layer is treated as opaque.
TrnColorBlock TrnBlockCompose(const TrnAlphaBlock * const (&layers)[TRN_BLOCK_LAYERS]);
// Returns the next mip level of 2 x 2 blocks.
TrnColorBlock TrnBlockReduce(const TrnColorBlock (&upper)[2], const TrnColorBlock (&lower)[2]);
