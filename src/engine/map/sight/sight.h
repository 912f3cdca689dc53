// sight.h - line of sight: finds models between two points.
//
// Models contain convex solids. The map stores those of all placed models in a k-d tree, which is built when the map
// is converted. Needs no graphics device.
#pragma once
#include "engine/map/mapint.h"

StSight * SightCreate();
StSight * SightLoad(MsReader data);  // null: damaged
void SightDestroy(StSight * sight);
bool SightBloat(const MapBloatState & state, MsReader data, TArray<u8> * output);

// mask: MODEL_SOLID_BLOCKS_SIGHT and MODEL_SOLID_BLOCKS_SHOTS; 0 means the latter. Returns true on a hit; *fraction
// is its position on the line.
bool SightQueryLine(const StSight * sight, const Coord3f & from, const Coord3f & to, u32 mask, f32 * fraction,
                    f32 radius);
// prop: id of the prop. state: 1 closed, 2 open.
void SightSetPlacementState(StSight * sight, u32 prop, u32 state);
