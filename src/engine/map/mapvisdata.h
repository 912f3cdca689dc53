// mapvisdata.h - how high things reach above the ground, where they are higher than MAP_VIS_MARGIN.
//
// Without it, what is taller than a house vanishes behind hills.
#pragma once
#include "engine/map/mapint.h"

struct MapVisCell {  // heights are z: the top is the smaller one
    f32 top;
    f32 bottom;
};
constexpr u32 MAP_VIS_CHUNK_CELLS = MAP_CHUNK_TILES / MAP_VIS_CELL_TILES;  // on each side

MapVisData * MapVisDataLoad(const Rect2f & mapRect, MsReader data);  // null: damaged; the map does without
void MapVisDataDestroy(MapVisData * visData);
// Raises the cells of a chunk, row by row.
void MapVisDataApply(const MapVisData * visData, Coord2u chunk,
                     MapVisCell (&cells)[MAP_VIS_CHUNK_CELLS * MAP_VIS_CHUNK_CELLS]);
