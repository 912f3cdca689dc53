// shore.h - surf: animated waves along the shores of a map.
#pragma once
#include "engine/map/mapint.h"

ShoreLayer * ShoreCreate(const Rect2f & mapRect);
ShoreLayer * ShoreImport(const Rect2f & mapRect, MsReader data, const MapFileNames & names);  // null: damaged
void ShoreDestroy(ShoreLayer * shore);

void ShoreUpdate(ShoreLayer * shore, f32 seconds, f32 waterZ, const Coord3f & eye);
void ShoreSetLight(ShoreLayer * shore, const Coord3f & sunDirection, const MapEnvLight & light);
void ShoreRender(ShoreLayer * shore, TArray<HGrModel> * models);
