// sight.h - whether things stand between two points.
//
// Models have convex solids; a map keeps those of all that stands on it in a tree. It is built while the map is
// prepared. Needs no device.
#pragma once
#include "engine/map/mapint.h"

StSight * SightCreate();
StSight * SightLoad(MsReader data);  // null: damaged
void SightDestroy(StSight * sight);
bool SightBloat(const MapBloatState & state, MsReader data, TArray<u8> * output);

// mask: MODEL_SOLID_BLOCKS_SIGHT, MODEL_SOLID_BLOCKS_SHOTS. True: something is hit, first at this fraction of the line.
bool SightQueryLine(const StSight * sight, const Coord3f & from, const Coord3f & to, u32 mask, f32 * fraction,
                    f32 radius);
void SightSetPlacementState(StSight * sight, u32 prop, u32 state);  // by the prop's id: 1 closed, 2 open
