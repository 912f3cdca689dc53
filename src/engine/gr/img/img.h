// img.h - image blocks: all mip levels of an image in one heap block.
//
// An image is represented by its level table: image[0] points to the largest level, image[1] to the next one, and a
// null pointer ends the table. The same heap block continues with the palette (P 8 only) and the pixels, smallest
// level first, so that a larger level can be added or dropped without moving the others. Rows run from top to bottom
// without padding; levels in DXT formats are rows of blocks.
//
// The owner frees an image with MemFree(image). No two threads may use an image at the same time.
#pragma once
#include "engine/gr/img/imgfmt.h"

using ImgBits = u8 **;          // image[level]: pixels of each mip level, in one heap block
using ImgCubeBits = ImgBits *;  // cube[face][level]: six faces in one heap block

constexpr u32 IMG_PALETTE_ENTRIES = 256;  // palette entries are ARGB 8888 colours
constexpr u32 IMG_CUBE_FACES = 6;
constexpr u32 MAX_LEVEL_COUNT = 16;  // length of the longest mip chain

// Length of the full mip chain: the larger side's logarithm, rounded to the nearest, plus one. So a side of 3 pixels
// has the levels 3, 1 and 1; only powers of two halve evenly.
u32 ImgCalcLevelCount(Coord2u dims);
Coord2u ImgCalcLevelDims(Coord2u dims, u32 level);
u64 ImgCalcLevelSize(u32 bitCount, Coord2u blockSize, Coord2u dims, u32 level);  // returns bytes
u64 ImgCalcFormatLevelSize(GrFormat format, Coord2u dims, u32 level = 0);
u64 ImgCalcChainSize(GrFormat format, Coord2u dims, u32 levelCount);

// In the functions below, larger level counts are clamped to the full chain.
constexpr u32 IMG_ALL_LEVELS = 0;
u32 ImgClampLevelCount(Coord2u dims, u32 levelCount);

// Pixels are only cleared with MEM_FLAG_ZERO. For P 8, a palette is allocated if `palette` is not null, and returned
// there. Returns null if the image exceeds the heap's limit.
constexpr std::nullptr_t IMG_NO_PALETTE = nullptr;  // for the functions of img.h and grimage.h
ImgBits ImgAlloc(GrFormat format, Coord2u dims, u32 levelCount, u32 ** palette = nullptr, u32 memFlags = 0);
ImgCubeBits ImgAllocCube(GrFormat format, Coord2u dims, u32 levelCount, u32 memFlags = 0);  // no P 8

// Adds or drops the largest levels. `dims` are the size of the new level 0. The old pointer becomes invalid. Added
// levels are not cleared.
ImgBits ImgRealloc(ImgBits image, GrFormat format, Coord2u dims, u32 levelCount);

// Whether a heap block is an image of exactly this layout. Called before taking ownership of a caller's block.
bool ImgValidate(ImgBits image, GrFormat format, Coord2u dims, u32 levelCount, bool hasPalette = false);
bool ImgValidateCube(ImgCubeBits cube, GrFormat format, Coord2u dims, u32 levelCount);
