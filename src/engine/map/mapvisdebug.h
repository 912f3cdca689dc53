// mapvisdebug.h - shows what the map takes for visible: MAP_PREF_VIS_DEBUG.
//
// Around the eye each cell has a lid and a floor, green where it is visible; a picture in the corner shows the ground from
// above, dark where nothing is.
#pragma once
#include "engine/map/mapint.h"

void MapVisAddDebugBoxes(TArray<HGrModel> * models);    // stand in the world
void MapVisAddDebugPicture(TArray<HGrModel> * models);  // lies on the screen, whatever the camera
void MapVisFreeDebug();

// --- For it alone: the window's cells, 0 to MAP_VIS_CELLS ---

struct MapVisCell;
Coord2i MapVisGetEyeCell();
const MapVisCell & MapVisGetCell(i32 x, i32 y);
