// trnlook.h - which types of ground meet at a tile, and which lies on which.
//
// A tile has a type at each corner. The one of lowest priority fills the tile; each higher one covers its own corners.
// At most two may lie on top: further ones are left out. The choice between looks of one type is the same each time.
#pragma once
#include "engine/map/terrain/data/trndata.h"
#include "engine/map/terrain/tex/trnblock.h"

struct TrnTileBlend {
    struct Layer {
        u8 type;
        u8 corners;  // a bit each, see TrnCorner
    };
    Layer layers[TRN_BLOCK_LAYERS];  // from the lowest
    u8 layerCount;
    u8 variant;  // 0 to 3: the quarter of the picture that fills the tile
};
using TrnChunkBlend = TrnTileBlend[MAP_CHUNK_TILES * MAP_CHUNK_TILES];  // row by row

void TrnCalcChunkBlend(const TrnData & ground, Coord2u chunk, TrnChunkBlend * look);
