// mapvisdebug.h - displays the visibility grid, for MAP_PREF_VIS_DEBUG.
//
// The top and bottom of each cell near the eye are drawn in the world: green if visible. An image in the corner of
// the screen shows the grid from above; hidden cells are dark.
#pragma once
#include "engine/map/mapint.h"

void MapVisAddDebugBoxes(TArray<HGrModel> * models);  // in the world
void MapVisAddDebugImage(TArray<HGrModel> * models);  // on the screen
void MapVisFreeDebug();

// --- Access to mapvis.cpp: cells are 0 to MAP_VIS_CELLS - 1 ---

struct MapVisCell;
Coord2i MapVisGetEyeCell();
const MapVisCell & MapVisGetCell(i32 x, i32 y);
