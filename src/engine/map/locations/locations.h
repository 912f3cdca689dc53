// locations.h - places with a direction, stored with a map.
#pragma once
#include "engine/map/mapint.h"

struct MapLocation {  // stored as it is
    f32 x;
    f32 y;
    f32 value;
    f32 facing;  // radians
};
struct LocationLayer {
    TArray<MapLocation> lists[2];
};

LocationLayer * LocationsCreate();
LocationLayer * LocationsLoad(MsReader data);  // null: damaged
void LocationsDestroy(LocationLayer * locations);
bool LocationsBloat(MsReader data, TArray<u8> * output);
