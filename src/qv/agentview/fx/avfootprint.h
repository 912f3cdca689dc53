// avfootprint.h - what feet leave behind: prints in soft ground, and the player's way on the map.
//
// Prints lie in cells of the map, each one set of vertices; when a cell is full, its oldest prints make room. They
// follow the ground triangle by triangle. Of the player's way one point is kept in each square of 1152 units.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/map/map.h"

void AvFootprintInit();  // for the current map
void AvFootprintShutdown();

enum AvStepFoot : u32 {  // also which half of the texture has the sole
    AV_STEP_WOMAN_LEFT,
    AV_STEP_WOMAN_RIGHT,
    AV_STEP_MAN_LEFT,
    AV_STEP_MAN_RIGHT,
};
void AvFootprintAdd(const MapPos & pos, const Coord3f & position, const Coord2f & facing, f32 scale,
                    AvStepFoot foot);
void AvFootprintGather(const Coord3f & eye, TArray<HGrModel> * renderables);  // those around it

// 0, or 0x8000 with the place in the square in 63rds: x in the low six bits, y in the next six.
void AvFootprintMarkExplored(const Coord2f & position);
