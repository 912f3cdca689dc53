// img.h - image blocks: every mip level of an image in one piece of memory.
//
// An image is known by its level table: image[0] is the first byte of the largest level, image[1] of
// the next one, and a null pointer ends the table. Behind the table lie, in the same heap block, the
// palette of a P 8 image and then the pixels, smallest level first, so that a level can be added on
// top or dropped without moving the others. Rows run from the top without padding; DXT levels are
// rows of whole blocks.
//
// The owner frees an image with MemFree(image). Two threads never work on one image at once.
#pragma once
#include "engine/gr/img/imgfmt.h"

using ImgBits = u8 **;          // image[level]; frees as one block
using ImgCubeBits = ImgBits *;  // cube[face][level], six faces; frees as one block

constexpr u32 IMG_PALETTE_ENTRIES = 256;  // ARGB 8888
constexpr u32 IMG_CUBE_FACES = 6;
constexpr u32 MAX_LEVEL_COUNT = 16;  // no chain is longer

// Levels of the full chain: the larger side's logarithm rounded to the nearest, plus one. So a side
// of 3 pixels has the levels 3, 1 and 1, and only sides that are powers of two halve evenly.
u32 ImgCalcLevelCount(Coord2u dims);
Coord2u ImgCalcLevelDims(Coord2u dims, u32 level);
u64 ImgCalcLevelSize(u32 bitCount, Coord2u blockSize, Coord2u dims, u32 level);  // bytes
u64 ImgCalcFormatLevelSize(GrFormat format, Coord2u dims, u32 level);
u64 ImgCalcChainSize(GrFormat format, Coord2u dims, u32 levels);  // of the first so many levels

// In all that follow, 0 levels stand for the full chain, and more than that are cut to it.
u32 ImgCutLevels(Coord2u dims, u32 levels);

// The pixels are cleared with MEM_FLAG_ZERO alone. The palette of a P 8 image is made if asked for, and
// given back there; other formats give null. Null if the image were larger than the heap allows.
ImgBits ImgAlloc(GrFormat format, Coord2u dims, u32 levels, u32 ** palette, u32 memFlags = 0);
ImgCubeBits ImgAllocCube(GrFormat format, Coord2u dims, u32 levels, u32 memFlags = 0);  // no P 8

// The same image with more or fewer levels; `dims` are those of its new level 0, and the levels that
// it has stay the smallest ones. The old block is gone. Levels added on top are not cleared.
ImgBits ImgRealloc(ImgBits image, GrFormat format, Coord2u dims, u32 levels);

// Whether a heap block is an image of exactly this kind: asked before taking over a caller's block.
bool ImgValidate(ImgBits image, GrFormat format, Coord2u dims, u32 levels, bool palette);
bool ImgValidateCube(ImgCubeBits cube, GrFormat format, Coord2u dims, u32 levels);
