// trnint.h - the record of a terrain, shared by the files of this folder.
//
// TrnData is what the map's file says: heights, types, shadows. Everything else is made from it.
#pragma once
#include "engine/map/terrain/data/trndata.h"
#include "engine/map/terrain/terrain.h"
#include "engine/map/terrain/trnview.h"
#include <memory>

struct TrnHeightRange {  // z; the highest is the smallest
    f32 highest;
    f32 lowest;
};

struct TerrainRecord {
    TrnPurpose purpose = TRN_FOR_VIEW;
    u32 flags = 0;     // MAP_FLAG_...
    Rect2f rect = {};  // what the ground covers
    TrnData data;
    TArray<TrnHeightRange> ranges;  // a chunk each, with its last corners
    std::unique_ptr<TrnView> view;  // null: nothing is drawn

    Coord2f CornerPosition(u32 x, u32 y) const {
        return {rect.x0 + MAP_TILE_SIZE * static_cast<f32>(x), rect.y1 - MAP_TILE_SIZE * static_cast<f32>(y)};
    }
};

// Heights at the corners of a tile.
struct TrnTile {
    f32 upperLeft;
    f32 upperRight;
    f32 lowerLeft;
    f32 lowerRight;
};
inline TrnTile TrnGetTileHeights(const TrnGrid<f32> & heights, u32 x, u32 y) {
    return {heights.At(x, y), heights.At(x + 1, y), heights.At(x, y + 1), heights.At(x + 1, y + 1)};
}

// Tiles that reach into a rectangle of the world; false: none.
bool TrnFindTiles(const TerrainRecord & terrain, const Rect2f & rect, GrRectu * tiles);

// A triangle under a circle; its corners are seen from the centre, in the order that makes it face up. Lowers the
// altitude to the highest place that both share, and adds the normal; either may be null. False: they do not touch.
bool TrnTriangleCircle(const Coord3f & a, const Coord3f & b, const Coord3f & c, f32 radius, f32 * altitude,
                       Coord3f * normalSum);
