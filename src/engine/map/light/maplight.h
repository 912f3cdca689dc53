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
void MapLightDestroy(MapLightLayer * lights);
bool MapLightLoad(MapLightLayer * lights, MsReader data);
u32 MapLightAdd(MapLightLayer * lights, const MapLightRecord & light);  // returns its index
