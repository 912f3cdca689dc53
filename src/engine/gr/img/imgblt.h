// imgblt.h - moves pixels between images of any two formats.
//
// Textures are filled, updated and read back through here. One converter does the work if there is
// one for the formats and flags, else two by way of ARGB 8888. Nothing converts into R 32F, and flags
// other than GR_BLT_ALPHA_BLEND reach block formats alone.
//
// Both functions return how many converters each level went through, 1 or 2, so that callers can
// complain about slow ones; 0 if nothing was done. Source and destination never overlap.
#pragma once
#include "engine/gr/grtypes.h"
#include "engine/gr/img/img.h"

constexpr u32 GR_BLT_ALPHA_BLEND = 1;          // source over destination, by the source's alpha
constexpr u32 GR_BLT_PRESERVE_DEST_ALPHA = 2;  // writes colour only
constexpr u32 GR_BLT_PRESERVE_DEST_RGB = 4;    // writes alpha only

struct ImgBltDest {
    u8 * const * bits;    // one pointer a level, as in the level table of an image
    const u32 * palette;  // of a P 8 image, else null; the pixels become the nearest entries
    GrFormat format;
    const u32 * pitches;  // one a level: bytes from one row of blocks to the next; null: no padding
};

struct ImgBltSource {
    const u8 * const * bits;
    const u32 * palette;
    GrFormat format;
    const u32 * pitches;
};

// Whole levels; both images have these dims.
u32 ImgBlt(const ImgBltDest & dest, const ImgBltSource & source, Coord2u dims, u32 levels, u32 bltFlags);

// A rectangle of a level 0 to a place in another one, and what it covers of the smaller levels. What cannot be
// copied there exactly, or what the source has no level for (a null ends its table), is filtered from the level
// above. All sides are powers of two, all edges lie on the blocks of both formats, and what does not fit at
// `destPos` is left out.
u32 ImgBltRect(const ImgBltDest & dest, Coord2u destPos, Coord2u destDims, const ImgBltSource & source,
               const GrRectu & sourceRect, Coord2u sourceDims, u32 levels, u32 bltFlags);

void ImgBltCalcLevelPitches(GrFormat format, u32 width, u32 levels, u32 pitches[]);
