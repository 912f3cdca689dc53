// zones.h - the vegetation of a map: trees, rocks and ground cover.
//
// The file defines areas, with the types and density of their plants. The positions are generated from that, and are
// always the same: around the camera during the game, on the whole map while its path planes are computed.
#pragma once
#include "engine/map/mapint.h"

// Level 0 is ground cover; higher levels have larger plants and a larger view distance.
constexpr u32 ZONE_LEVEL_COUNT = 5;

ZonesLayer * ZonesCreate(const Rect2f & mapRect, u32 mapFlags);
ZonesLayer * ZonesCreateFromData(const Rect2f & mapRect, u32 mapFlags, MsReader data,
                                 const MapFileNames & names);
void ZonesDestroy(ZonesLayer * zones);
// Appends the model files of plants that can block agents.
void ZonesGetModelFiles(const ZonesLayer * zones, TArray<u32> * files);

void ZonesSetTerrain(ZonesLayer * zones, TerrainRecord * terrain);  // the terrain on which the plants grow
void ZonesSetViewFade(ZonesLayer * zones, bool isOn);  // fades out trees between the camera and its target
void ZonesSetDetail(u32 detail);  // multiplies the view distance on maps created from now on; 0 means 1

void ZonesUpdate(ZonesLayer * zones, const Coord3f & eye, const Coord3f & target);
void ZonesRender(ZonesLayer * zones, MapView view, f32 seconds, f32 wind, u32 frame,
                 TArray<HGrModel> * models);

struct ZonePlacement {
    const char16_t * file;
    Coord3f position;
    Coord3f forward;
    Coord3f up;
    f32 radius;  // of the trunk, which blocks agents
    f32 scale;
};
enum ZonePlantFilter : bool {
    ZONES_ALL_PLANTS,
    ZONES_ONLY_OBSTACLES,  // only plants that block agents
};
// Appends the plants of the whole map from a level on.
void ZonesGetPlacements(ZonesLayer * zones, u32 lowestLevel, ZonePlantFilter filter,
                        TArray<ZonePlacement> * placements);
