// trnblend.h - determines which tile types are blended on each tile.
//
// Each corner of a tile has a type. The type with the lowest priority covers the whole tile, each higher
// one covers its own corners. Types beyond the third are dropped. Random variants are seeded by the
// chunk, so they are always the same.
#pragma once
#include "engine/map/terrain/data/trndata.h"
#include "engine/map/terrain/tex/trnblock.h"

struct TrnTileBlend {
    struct Layer {
        u8 type;
        u8 cornerMask;  // a bit per TrnCorner
    };
    Layer layers[TRN_BLOCK_LAYERS];  // lowest first
    u8 layerCount;
    u8 variant;  // 0 to 3: quadrant of the tile image that covers the tile
};
using TrnChunkBlend = TrnTileBlend[MAP_CHUNK_TILES * MAP_CHUNK_TILES];  // row by row

void TrnCalcChunkBlend(const TrnData & terrain, Coord2u chunk, TrnChunkBlend * blend);
