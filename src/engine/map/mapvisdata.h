// mapvisdata.h - heights of tall objects, for the visibility grid.
//
// The grid assumes that objects are up to MAP_VIS_MARGIN high. Without this data, taller ones would
// disappear behind hills.
#pragma once
#include "engine/map/mapint.h"

struct MapVisCell {  // z: the top is the smaller value
    f32 top;
    f32 bottom;
};
constexpr u32 MAP_VIS_CHUNK_CELLS = MAP_CHUNK_TILES / MAP_VIS_CELL_TILES;  // per side

MapVisData * MapVisDataLoad(const Rect2f & mapRect, MsReader data);  // null: damaged; maps work without it
void MapVisDataDestroy(MapVisData * visData);
// Raises the top of the chunk's cells, where objects are higher.
void MapVisDataApply(const MapVisData * visData, Coord2u chunk,
                     MapVisCell (&cells)[MAP_VIS_CHUNK_CELLS * MAP_VIS_CHUNK_CELLS]);
