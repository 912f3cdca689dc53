// mapinfo.h - the travel dialog of the world map: describes a location, and lets the player choose a district, or the
// destination of a ship.
#pragma once
#include "engine/frame/frame.h"
#include "qv/ui/controls/menu/uidistrict.h"

struct MapInfoParam {
    u32 map;
    Coord2f anchor;  // position of the location in the parent
};
struct TravelRequested {  // notification
    UiDistrict target;
};
void MapInfoProc(const FrameMsg & msg);  // createParam: const MapInfoParam *
