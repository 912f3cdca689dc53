// envrecord.h - the weather of a map as a whole.
#pragma once
#include "engine/map/environment/envfireworks.h"
#include "engine/map/environment/envlight.h"
#include "engine/map/environment/envplane.h"
#include "engine/map/environment/envsky.h"
#include "engine/services/partition.h"
#include <memory>
#include <vector>

struct EnvRegion {  // a place with its own weather
    EnvSettings settings;
    u32 groups = 0;  // ENV_GROUP_...: what is its own; the rest is as everywhere
    Coord2f centre = {};
    f32 innerRadiusSq = 0;  // radius of full weight; of an area with corners: how far its edge fades
    f32 outerRadiusSq = 0;
    std::vector<Coord2f> corners;  // none: a circle
    bool isDisabled = false;       // no place, but a weather that the game can call
    PartitionEntry entry;
};

constexpr u32 ENV_EVERYWHERE = ~0u;
struct EnvTag {  // the game's name for a setting
    u32 id;
    u32 region;  // or ENV_EVERYWHERE
};

struct Environment {
    Environment(const Rect2f & rect, const EnvSettings & settings)
        : mapRect(rect), global(settings), everywhere(settings), current(settings), light(rect, settings) {}

    Rect2f mapRect;
    MapFileNames names;  // settings point at them
    EnvSettings global;
    EnvSettings everywhere;  // the same, but for a night with fireworks
    EnvSettings current;     // the mix of the last update
    std::vector<std::unique_ptr<EnvRegion>> regions;
    std::vector<EnvTag> tags;
    Partition partition;

    f32 distanceScale = 1;  // as the fog has it
    Coord3f windDirection = {1, 0, 0};
    f64 windClock = 0;
    u32 waterState = 0;

    EnvLight light;
    EnvSky sky;
    EnvPlane plane;
    std::unique_ptr<EnvFireworks> fireworks;
    MapFileName nightSky = {};
};

struct EnvData {  // what a file says
    MapFileNames names;
    EnvSettings global;
    std::vector<std::unique_ptr<EnvRegion>> regions;
    std::vector<EnvTag> tags;
};
bool EnvRead(MsReader data, const MapFileNames & names, EnvData * out);
