// imgblt.h - copies pixels between images of any two formats.
//
// Textures are filled, updated and read back through these functions. If there is a converter for the formats and
// flags, it is used directly, otherwise two are chained through ARGB 8888. R 32F is not supported as a destination.
// Flags other than GR_BLT_ALPHA_BLEND are only supported for block formats.
//
// Both functions return the number of converters per level (1 or 2), so that callers can report slow conversions, or
// 0 if nothing was copied. Source and destination must not overlap.
#pragma once
#include "engine/gr/grtypes.h"
#include "engine/gr/img/img.h"

constexpr u32 GR_BLT_ALPHA_BLEND = 1;          // blends colours by the source's alpha
constexpr u32 GR_BLT_PRESERVE_DEST_ALPHA = 2;  // writes colour only
constexpr u32 GR_BLT_PRESERVE_DEST_RGB = 4;    // writes alpha only

struct ImgBltDest {
    u8 * const * bits;              // one pointer per level, as in the level table of an image
    const u32 * palette = nullptr;  // P 8 only: pixels are converted to the nearest entry
    GrFormat format;
    const u32 * pitches = nullptr;  // bytes between rows of blocks, one per level; null: no padding
};

struct ImgBltSource {
    const u8 * const * bits;
    const u32 * palette = nullptr;
    GrFormat format;
    const u32 * pitches = nullptr;
};

// Copies complete levels, by default only the largest. Both images have this size.
u32 ImgBlt(const ImgBltDest & dest, const ImgBltSource & source, Coord2u dims, u32 levelCount = 1,
           u32 bltFlags = 0);

// Copies a rectangle of level 0 to destPos, and the corresponding part of the smaller levels. Blocks that cannot be
// copied exactly, and levels that the source lacks (a null ends its table), are filtered from the next larger level.
// All image sides must be powers of two, all edges multiples of both formats' block sizes. The rectangle is clipped
// to the destination.
u32 ImgBltRect(const ImgBltDest & dest, Coord2u destPos, Coord2u destDims, const ImgBltSource & source,
               const GrRectu & sourceRect, Coord2u sourceDims, u32 levelCount = 1, u32 bltFlags = 0);

void ImgBltCalcLevelPitches(GrFormat format, u32 width, u32 levelCount, u32 pitches[]);
