// polygon.h - polygons on the map, given by their corners in order.
#pragma once
#include "host/types.h"

bool MathPointInPolygon(const Coord2f & point, u32 count, const Coord2f * corners);

struct BoundingCircle {
    Coord2f centre;  // the mean of the corners
    f32 radiusSq;    // square of the largest distance to a corner
};
BoundingCircle MathPolygonCentre(u32 count, const Coord2f * corners);  // zero without corners
