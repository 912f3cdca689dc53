// mapinfo.h - tells about a place on the world's map, and lets the player choose how to travel there: to which district,
// or from a ship's landing to which port.
#pragma once
#include "engine/frame/frame.h"
#include "qv/ui/controls/menu/uidistrict.h"

struct MapInfoParam {
    u32 map;
    Coord2f anchor;  // the place, in the parent
};
void MapInfoProc(const FrameMsg & msg);  // createParam: a const MapInfoParam *

struct MapInfoGetTarget {
    static constexpr u32 ID = 70;
    UiDistrict target;
};
constexpr u32 MAP_INFO_NOTIFY_TRAVEL = FRAME_NOTIFY_EX;
