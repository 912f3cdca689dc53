// locations.h - positions with a direction, stored in a map file.
#pragma once
#include "engine/map/mapint.h"

struct MapLocation {  // layout of the file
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
