// mapfile.h - loads map files, and converts downloaded ones.
//
// Both process the layers in the same order. Optional layers are created empty if the file lacks them. If a chunk is
// damaged, the whole map fails, and the log names the chunk.
#pragma once
#include "engine/map/mapint.h"

// name: of the file; it is the key of the encrypted check words. Returns null if damaged.
MapRecord * MapDataLoad(const char16_t * name, u32 bytes, const void * data, MapProgress * progress);
MapRecord * MapDataCreate(const Coord2f & dims, MapProgress * progress);  // dims: multiples of MAP_CHUNK_SIZE
void MapDataFree(MapRecord * map);

// Appends the converted file. Needs no graphics device.
bool MapDataBloat(const char16_t * name, u32 bytes, const void * data, MapProgress * progress,
                  TArray<u8> * output);
// Returns false if the file must be converted again: collision, paths and lines of sight are computed from models,
// which may have been loaded or updated since, or by an older version of this program.
bool MapDataIsCurrent(u32 bytes, const void * data);

// The list of files that a layer needs.
bool MapFileNamesRead(MsReader data, MapFileNames * names);
void MapFileNamesWrite(const MapFileNames & names, TArray<u8> * output);

// --- Chunks of the map itself ---

bool MapParamsRead(const char16_t * name, MsReader data, MapParams * params);
void MapParamsWrite(const char16_t * name, const MapParams & params, TArray<u8> * output);
void MapHeaderWrite(TArray<u8> * output);
bool MapMissionRead(MsReader data, MapMission * mission);
