// polygon.h - areas of the map: corners in order, the last one joined to the first.
#pragma once
#include "host/types.h"

bool MathPointInPolygon(const Coord2f & point, u32 count, const Coord2f * corners);

struct PolygonCentre {
    Coord2f centre;  // the mean of the corners
    f32 radiusSq;    // to the farthest one
};
PolygonCentre MathPolygonCentre(u32 count, const Coord2f * corners);  // zero without corners
