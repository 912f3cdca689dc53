// avfootprint.h - footprints on soft ground, and the trail of the area that the player has explored.
//
// Footprints are decals, cut along the triangles of the terrain. Each cell of the map has one vertex set; when it is
// full, its oldest footprints are deleted. The trail has at most one marker per square of 1152 x 1152 units.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/map/map.h"

void AvFootprintInit();  // after the map has been loaded
void AvFootprintShutdown();

enum AvStepFoot : u32 {  // men and women have different soles
    AV_STEP_WOMAN_LEFT,
    AV_STEP_WOMAN_RIGHT,
    AV_STEP_MAN_LEFT,
    AV_STEP_MAN_RIGHT,
};
void AvFootprintAdd(const MapPos & pos, const Coord3f & position, const Coord2f & facing, f32 scale,
                    AvStepFoot foot);
void AvFootprintGather(const Coord3f & eye, TArray<HGrModel> * renderables);

// Adds a marker to the grid that AvGetExploredGrid returns, unless another one is less than 1152 units away. A marker
// is 0x8000 | y << 6 | x, with its position within the square in 63rds of the side. 0: no marker.
void AvFootprintMarkExplored(const Coord2f & position);
