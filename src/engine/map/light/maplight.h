// maplight.h - lamps and fires of a map.
#pragma once
#include "engine/map/mapint.h"

struct MapLightRecord {
    Coord3f position;
    u32 color;      // ARGB
    f32 intensity;  // below 0 it darkens
    f32 rangeStart;
    f32 rangeEnd;
};

MapLightLayer * MapLightCreate();
void MapLightDestroy(MapLightLayer * lights);
bool MapLightLoad(MapLightLayer * lights, MsReader data);
u32 MapLightAdd(MapLightLayer * lights, const MapLightRecord & light);  // gives its index
