// occluders.h - large walls for occlusion culling.
#pragma once
#include "engine/map/mapint.h"

OccluderLayer * OccludersCreate();
OccluderLayer * OccludersImport(MsReader data);  // null: damaged
void OccludersDestroy(OccluderLayer * occluders);

u32 OccludersAdd(OccluderLayer * occluders, u32 count, const Coord3f * points);
// Appends four points per occluder near the eye, and returns the number of occluders. Excludes those between the eye
// and its target, because such walls fade out.
u32 OccludersCollect(const OccluderLayer * occluders, const Coord3f & eye, const Coord3f & target,
                     TArray<Coord3f> * points);
