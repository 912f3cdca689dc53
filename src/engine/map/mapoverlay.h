// mapoverlay.h - updates the overlays of a map; see map.h.
#pragma once
#include "engine/map/mapint.h"

// Updates all visible overlays, and appends their models.
void MapOverlaysUpdate(MapRecord * map, f32 seconds, TArray<HGrModel> * models);
void MapOverlaysInvalidate(MapRecord * map);  // call it when the terrain's mesh or the camera has changed
void MapOverlaysDestroy(MapRecord * map);     // overlays with open handles are only unlinked
