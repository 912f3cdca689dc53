// zonedata.h - what a map's file says of its plants: areas, and what grows in each.
//
// Nothing is computed when a map is prepared: the file is read as it was downloaded.
#pragma once
#include "engine/map/services/viewfade.h"
#include "engine/map/zones/zones.h"

constexpr u32 ZONE_PATTERNS = 5;

// How the ground must be, and how a plant stands on it.
constexpr u32 ZONE_AT_ANY_HEIGHT = 0x1;
constexpr u32 ZONE_NO_OBSTACLE = 0x2;     // neither paths nor sight know it
constexpr u32 ZONE_ALIGN_TO_SLOPE = 0x4;  // stands upright on a slope
constexpr u32 ZONE_ON_CLIFFS = 0x8;       // grows out of steep slopes
constexpr u32 ZONE_ON_FLAT = 0x10;
constexpr u32 ZONE_LEAN_TO_SLOPE = 0x20;     // a little towards the slope
constexpr u32 ZONE_AFLOAT = 0x40;            // at the height of the area: on the water
constexpr u32 ZONE_BELOW = 0x80;             // below that height
constexpr u32 ZONE_DEEP = 0x100;             // well below it
constexpr u32 ZONE_ON_BARE = 0x200;          // also on ground where nothing else grows
constexpr u32 ZONE_ON_PLANTED = 0x400;       // only on ground of that kind
constexpr u32 ZONE_SCALE_DOWN_ONLY = 0x800;  // its size varies downward alone

struct ZoneModel {
    MapFileName name;
    u32 fileId;
    u32 sizeCode;  // of its texture, for ground cover
    f32 radius;    // of what one runs into; known after ZoneModelRead
    bool isRead;
    ViewOccluder body;
};
struct ZoneEntry {  // one of the models of a layer
    f32 chance;     // that it is this one or one before
    u32 flags;      // ZONE_...
    u32 model;
};
struct ZoneLayer {  // plants of one size
    u32 level;
    u32 band;  // how far it stays fully visible
    f32 radius;
    f32 clearance;  // how far smaller ones keep away
    f32 density;
    f32 spread;  // of sizes, around 1
    u32 pattern;
    u32 firstEntry;
    u32 entryCount;
};
struct ZoneArea {
    u32 firstLayer;
    u32 layerCount;
    u32 seed;
    f32 altitude;  // z of its water
    Rect2f bounds;
    u32 firstCorner;
    u32 cornerCount;
};

struct ZoneData {
    TArray<ZoneModel> models;  // each file once
    TArray<ZoneEntry> entries;
    TArray<ZoneLayer> layers;
    TArray<ZoneArea> areas;
    TArray<Coord2f> corners;
};

bool ZoneDataRead(MsReader data, const MapFileNames & names, ZoneData * zones);  // false: damaged
void ZoneModelRead(ZoneModel * model);                                           // its size, from its file

enum ZoneCoverage : u32 {
    ZONE_OUTSIDE,
    ZONE_PARTLY,
    ZONE_INSIDE,
};
ZoneCoverage ZoneAreaGetCoverage(const ZoneData & zones, const ZoneArea & area, const Rect2f & rect);
bool ZoneAreaContains(const ZoneData & zones, const ZoneArea & area, const Circle2f & circle);
