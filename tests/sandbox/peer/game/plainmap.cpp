// Replaces all maps by a plain, where agents can walk everywhere.
#include "engine/map/map.h"
#include <cmath>

bool MapIsOnPath(const MapPos &) { return true; }
void MapQueryPathDir(const MapPos & from, const Coord2f & delta, MapWallMode, u32, u32 * count,
                     MapPos * points) {
    *count = 1;
    points[0] = {from.x + delta.x, from.y + delta.y, from.plane};
}

f32 MapQueryPathObstacle(const MapPos &, const Coord2f &, f32, const Rect2f &, Coord2f *, f32 *) {
    return INFINITY;
}
