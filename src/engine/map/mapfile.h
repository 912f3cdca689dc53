// mapfile.h - a map's file becomes a map, and a downloaded one a prepared one.
//
// Both walk the same list of layers. What a file lacks is made empty, but for what no map can do without. A chunk that
// cannot be read spoils the whole map; the log names it.
#pragma once
#include "engine/map/mapint.h"

// The name is that of the file; its check words are hidden by it. Null: damaged.
MapRecord * MapDataLoad(const char16_t * name, u32 bytes, const void * data, MapProgress * progress);
MapRecord * MapDataCreate(const Coord2f & dims, MapProgress * progress);  // whole chunks
void MapDataFree(MapRecord * map);

// Appends the prepared file. Needs no device.
bool MapDataBloat(const char16_t * name, u32 bytes, const void * data, MapProgress * progress,
                  TArray<u8> * output);
// False: a prepared file that would be another one now. Walls, floors and sight come from models, which may have come or
// changed since, and from what this program makes of them.
bool MapDataIsCurrent(u32 bytes, const void * data);

// The list of a layer's files.
bool MapFileNamesRead(MsReader data, MapFileNames * names);
void MapFileNamesWrite(const MapFileNames & names, TArray<u8> * output);

// --- Chunks that belong to the map itself ---

bool MapParamsRead(const char16_t * name, MsReader data, MapParams * params);
void MapParamsWrite(const char16_t * name, const MapParams & params, TArray<u8> * output);
void MapHeaderWrite(TArray<u8> * output);
bool MapMissionRead(MsReader data, MapMission * mission);
