// mapsound.h - what one hears at a place: wind, surf, birds.
#pragma once
#include "engine/map/mapint.h"

MapSoundLayer * MapSoundCreate();
MapSoundLayer * MapSoundImport(MsReader data, const MapFileNames & names);  // null: damaged
void MapSoundDestroy(MapSoundLayer * sound);

void MapSoundUpdate(MapSoundLayer * sound, const Coord3f & listener);
// Of places of which only the nearest one is heard, and of those that mix.
void MapSoundEnable(MapSoundLayer * sound, bool isExclusiveOn, bool isBlendedOn);
