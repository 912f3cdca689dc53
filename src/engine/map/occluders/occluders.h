// occluders.h - large walls that the renderer need not look behind.
#pragma once
#include "engine/map/mapint.h"

OccluderLayer * OccludersCreate();
OccluderLayer * OccludersImport(MsReader data);  // null: damaged
void OccludersDestroy(OccluderLayer * occluders);

u32 OccludersAdd(OccluderLayer * occluders, u32 count, const Coord3f * points);
// Four points each, appended. Gives their number. Those between the eye and what it looks at are left out: such walls fade.
u32 OccludersCollect(const OccluderLayer * occluders, const Coord3f & eye, const Coord3f & target,
                     TArray<Coord3f> * points);
