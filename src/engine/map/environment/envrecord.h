// envrecord.h - the environment of a map, with all its parts.
#pragma once
#include "engine/map/environment/envfireworks.h"
#include "engine/map/environment/envlight.h"
#include "engine/map/environment/envplane.h"
#include "engine/map/environment/envsky.h"
#include "engine/services/partition.h"
#include <memory>
#include <vector>

struct EnvRegion {  // an area with its own settings
    EnvSettings settings;
    u32 overrides = 0;  // ENV_GROUP_...; other groups use the global settings
    Coord2f centre = {};
    // Circle: radius within which the weight is 1. Polygon: width of the fade at its edge.
    f32 innerRadiusSq = 0;
    f32 outerRadiusSq = 0;
    std::vector<Coord2f> corners;  // empty: a circle
    bool isDisabled = false;       // not blended: only used as a source for EnvFade
    PartitionEntry entry;
};

constexpr u32 ENV_GLOBAL = ~0u;
struct EnvTag {  // a setting's id in the game
    u32 id;
    u32 region;  // index, or ENV_GLOBAL
};

struct Environment {
    Environment(const Rect2f & rect, const EnvSettings & settings)
        : mapRect(rect), global(settings), effectiveGlobal(settings), current(settings),
          light(rect, settings) {}

    Rect2f mapRect;
    MapFileNames names;  // referenced by the settings
    EnvSettings global;
    EnvSettings effectiveGlobal;  // global, or night during fireworks
    EnvSettings current;          // blended settings of the last update
    std::vector<std::unique_ptr<EnvRegion>> regions;
    std::vector<EnvTag> tags;
    Partition partition;

    f32 distanceScale = 1;  // last value applied to the fog
    Coord3f windDirection = {1, 0, 0};
    f64 windClock = 0;
    u32 waterState = 0;

    EnvLight light;
    EnvSky sky;
    EnvPlane plane;
    std::unique_ptr<EnvFireworks> fireworks;
    MapFileName nightSky = {};
};

struct EnvData {  // contents of the map file
    MapFileNames names;
    EnvSettings global;
    std::vector<std::unique_ptr<EnvRegion>> regions;
    std::vector<EnvTag> tags;
};
bool EnvRead(MsReader data, const MapFileNames & names, EnvData * envData);
