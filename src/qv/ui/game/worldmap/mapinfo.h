// mapinfo.h - tells about a place on the world's map, and lets the player choose how to travel there: to which district,
// or from a ship's landing to which port.
#pragma once
#include "engine/frame/frame.h"
#include "qv/ui/controls/menu/uidistrict.h"

struct MapInfoParam {
    u32 map;
    Coord2f anchor;  // the place, in the parent
};
struct TravelWanted {
    UiDistrict target;
};
void MapInfoProc(const FrameMsg & msg);  // createParam: a const MapInfoParam *
