// mapoverlay.h - the pictures on the ground of a map; map.h tells what they are.
#pragma once
#include "engine/map/mapint.h"

// Moves and appends those that are shown. isForced: the ground under them may look different.
void MapOverlaysUpdate(MapRecord * map, f32 seconds, TArray<HGrModel> * models);
void MapOverlaysInvalidate(MapRecord * map);  // the camera moved: the ground's mesh may be another one
void MapOverlaysDestroy(MapRecord * map);     // overlays that somebody still holds are only let go
