// zones.h - trees, rocks and grass: what grows on the ground of a map.
//
// The file knows areas, and what grows in each how densely. Where each tree stands follows from that, always the same:
// around the camera while one plays, on the whole map while its paths are prepared.
#pragma once
#include "engine/map/mapint.h"

constexpr u32 ZONE_LEVEL_COUNT = 5;  // 0 grass, 4 what is seen from farthest away

ZonesLayer * ZonesCreate(const Rect2f & mapRect, u32 mapFlags);
ZonesLayer * ZonesCreateFromData(const Rect2f & mapRect, u32 mapFlags, MsReader data,
                                 const MapFileNames & names);
void ZonesDestroy(ZonesLayer * zones);
void ZonesGetModelFiles(const ZonesLayer * zones, TArray<u32> * files);  // of what one runs into; appends

void ZonesSetTerrain(ZonesLayer * zones, TerrainRecord * terrain);  // on which it grows
void ZonesSetViewFade(ZonesLayer * zones, bool isOn);  // trees fade before what the camera looks at
void ZonesSetDetail(u32 detail);                       // of all maps made from now on; 0 means 1

void ZonesUpdate(ZonesLayer * zones, const Coord3f & eye, const Coord3f & target);
void ZonesRender(ZonesLayer * zones, MapView view, f32 seconds, f32 wind, u32 frame,
                 TArray<HGrModel> * models);

struct ZonePlacement {
    const char16_t * file;
    Coord3f position;
    Coord3f forward;
    Coord3f up;
    f32 radius;  // of what one runs into
    f32 scale;
};
// Of the whole map, appended: those of a level or above; hasRadius: only what one runs into.
void ZonesGetPlacements(ZonesLayer * zones, u32 lowestLevel, bool hasRadius,
                        TArray<ZonePlacement> * placements);
