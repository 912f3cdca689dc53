// grclothray.h - finds cloth along a ray. GrModelIntersectRay ignores it.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

// Whether a ray hits the box around any of the model's cloths within the distance.
bool GrClothIntersectRay(HGrModel model, const Coord3f & origin, const Coord3f & unitDirection, f32 distance);
