// collision.h - obstacles drawn by map authors, where no prop stands.
//
// The layer is only used while a map is converted. Afterwards its outlines are part of the path planes,
// and the layer is empty.
#pragma once
#include "engine/map/mapint.h"
#include "engine/map/path/pathpoint.h"

CollisionLayer * CollisionCreate();
CollisionLayer * CollisionLoad(MsReader data);  // null: damaged
void CollisionDestroy(CollisionLayer * collision);

// Appends the outlines, and two points for each portal edge. A null layer has none.
void CollisionToSegments(const CollisionLayer * collision, TArray<PathPoint> * outlines,
                         TArray<Coord2f> * portalLines);
