// trnint.h - the internal record of a terrain. Everything in it derives from TrnData, the content of the map file.
#pragma once
#include "engine/map/terrain/data/trndata.h"
#include "engine/map/terrain/terrain.h"
#include "engine/map/terrain/trnview.h"
#include <memory>

struct TrnHeightRange {  // z, which points down: highest is the smallest
    f32 highest;
    f32 lowest;
};

struct TerrainRecord {
    MapPurpose purpose = MAP_FOR_VIEW;
    u32 flags = 0;     // MAP_FLAG_...
    Rect2f rect = {};  // bounds
    TrnData data;
    TArray<TrnHeightRange> ranges;  // per chunk, including its border vertices
    std::unique_ptr<TrnView> view;  // null: not drawn

    Coord2f CornerPosition(u32 x, u32 y) const {
        return {rect.x0 + MAP_TILE_SIZE * static_cast<f32>(x), rect.y1 - MAP_TILE_SIZE * static_cast<f32>(y)};
    }
};

// z at the corners of a tile.
struct TrnTile {
    f32 upperLeft;
    f32 upperRight;
    f32 lowerLeft;
    f32 lowerRight;
};
inline TrnTile TrnGetTileHeights(const TrnGrid<f32> & heights, u32 x, u32 y) {
    return {heights.At(x, y), heights.At(x + 1, y), heights.At(x, y + 1), heights.At(x + 1, y + 1)};
}

// Finds the tiles that a rectangle in world coordinates overlaps. Returns false if there are none.
bool TrnFindTiles(const TerrainRecord & terrain, const Rect2f & rect, GrRectu * tiles);

// Tests a triangle against a circle around the origin; its vertices are clockwise from above. Lowers *altitude to the
// highest common point (smallest z), and adds the triangle's normal to *normalSum; either may be null. Returns false
// if they do not overlap.
bool TrnTriangleCircle(const Coord3f & a, const Coord3f & b, const Coord3f & c, f32 radius,
                       f32 * altitude = nullptr, Coord3f * normalSum = nullptr);
