// zonedata.h - the vegetation data in a map file: areas, and the plants of each.
//
// The file needs no conversion: the client reads the downloaded form.
#pragma once
#include "engine/map/services/viewfade.h"
#include "engine/map/zones/zones.h"

constexpr u32 ZONE_PATTERNS = 5;

// Placement rules of a model.
constexpr u32 ZONE_AT_ANY_HEIGHT = 0x1;
constexpr u32 ZONE_NO_OBSTACLE = 0x2;     // blocks neither agents nor line of sight
constexpr u32 ZONE_ALIGN_TO_SLOPE = 0x4;  // perpendicular to the slope
constexpr u32 ZONE_ON_CLIFFS = 0x8;       // requires a steep slope, and grows out of it
constexpr u32 ZONE_ON_FLAT = 0x10;
constexpr u32 ZONE_LEAN_TO_SLOPE = 0x20;     // slightly tilted toward the slope's normal
constexpr u32 ZONE_AFLOAT = 0x40;            // floats at the water level of the area
constexpr u32 ZONE_BELOW = 0x80;             // below the water level
constexpr u32 ZONE_DEEP = 0x100;             // well below the water level
constexpr u32 ZONE_ON_BARE = 0x200;          // also on ground that is marked as bare
constexpr u32 ZONE_ON_PLANTED = 0x400;       // only on ground that is marked as planted
constexpr u32 ZONE_SCALE_DOWN_ONLY = 0x800;  // scale is at most 1

struct ZoneModel {
    MapFileName name;
    u32 fileId;
    u32 textureSizeCode;  // ground cover: size of its texture, see zonegrass.cpp
    f32 radius;           // of its trunk; set by ZoneModelRead
    bool isRead;
    ViewOccluder occluder;
};
struct ZoneEntry {         // one of the models of a layer
    f32 cumulativeChance;  // probability of this or an earlier model of the layer
    u32 flags;             // ZONE_...
    u32 model;
};
struct ZoneLayer {  // plants of similar size
    u32 level;
    u32 band;  // index of the distance over which far plants fade
    f32 radius;
    f32 clearance;  // minimum distance to plants of lower levels
    f32 density;
    f32 scaleVariation;  // maximum deviation of the scale from 1
    u32 pattern;
    u32 firstEntry;
    u32 entryCount;
};
struct ZoneArea {
    u32 firstLayer;
    u32 layerCount;
    u32 seed;
    f32 waterZ;
    Rect2f bounds;
    u32 firstCorner;
    u32 cornerCount;
};

struct ZoneData {
    TArray<ZoneModel> models;  // one per file
    TArray<ZoneEntry> entries;
    TArray<ZoneLayer> layers;
    TArray<ZoneArea> areas;
    TArray<Coord2f> corners;
};

bool ZoneDataRead(MsReader data, const MapFileNames & names, ZoneData * zones);  // false: damaged
void ZoneModelRead(ZoneModel * model);  // reads the trunk radius from the model's file

enum ZoneCoverage : u32 {
    ZONE_OUTSIDE,
    ZONE_PARTLY,
    ZONE_INSIDE,
};
ZoneCoverage ZoneAreaGetCoverage(const ZoneData & zones, const ZoneArea & area, const Rect2f & rect);
bool ZoneAreaContains(const ZoneData & zones, const ZoneArea & area, const Circle2f & circle);
