// collision.h - outlines drawn on a map by hand: what one cannot walk through although nothing stands there.
//
// They matter while a map is prepared; later they are in its paths, and the layer is empty.
#pragma once
#include "engine/map/mapint.h"
#include "engine/map/path/pathpoint.h"

CollisionLayer * CollisionCreate();
CollisionLayer * CollisionLoad(MsReader data);  // null: damaged
void CollisionDestroy(CollisionLayer * collision);

// Appends; nothing for null. Lines are pairs of points that cut the ground at an edge.
void CollisionToSegments(const CollisionLayer * collision, TArray<PathPoint> * outlines,
                         TArray<Coord2f> * lines);
