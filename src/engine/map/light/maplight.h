// maplight.h - local lights of a map, such as lamps and fires.
#pragma once
#include "engine/map/mapint.h"

struct MapLightRecord {
    Coord3f position;
    u32 color;      // ARGB
    f32 intensity;  // negative: darkens
    f32 rangeStart;
    f32 rangeEnd;
};

MapLightLayer * MapLightCreate();
void MapLightDestroy(MapLightLayer * layer);
bool MapLightLoad(MapLightLayer * layer, MsReader data);
u32 MapLightAdd(MapLightLayer * layer, const MapLightRecord & light);  // returns its index
