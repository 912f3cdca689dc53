// mapsound.h - ambient sounds and music of a map, depending on the listener's position.
#pragma once
#include "engine/map/mapint.h"

MapSoundLayer * MapSoundCreate();
MapSoundLayer * MapSoundImport(MsReader data, const MapFileNames & names);  // null: damaged
void MapSoundDestroy(MapSoundLayer * sound);

void MapSoundUpdate(MapSoundLayer * sound, const Coord3f & listener);
// exclusive: only the nearest sound plays, like music. Blended: all sounds nearby play together.
void MapSoundEnable(MapSoundLayer * sound, bool enablesExclusive, bool enablesBlended = true);
