#include "engine/services/polygon.h"
#include <algorithm>

// Counts the edges to the right of the point. Each edge includes its lower end, but not its upper one, so that a
// corner is not counted twice.
bool MathPointInPolygon(const Coord2f & point, u32 count, const Coord2f * corners) {
    bool isInside = false;
    for (u32 i = 0, previous = count - 1; i < count; previous = i++) {
        const Coord2f & from = corners[previous];
        const Coord2f & to = corners[i];
        if ((from.y > point.y) == (to.y > point.y)) continue;
        const f32 crossingX = from.x + (point.y - from.y) * (to.x - from.x) / (to.y - from.y);
        if (point.x < crossingX) isInside = !isInside;
    }
    return isInside;
}

BoundingCircle MathPolygonCentre(u32 count, const Coord2f * corners) {
    BoundingCircle circle = {};
    if (!count) return circle;
    for (u32 i = 0; i < count; ++i)
        circle.centre = {circle.centre.x + corners[i].x, circle.centre.y + corners[i].y};
    circle.centre = {circle.centre.x / static_cast<f32>(count), circle.centre.y / static_cast<f32>(count)};
    for (u32 i = 0; i < count; ++i) {
        const f32 x = corners[i].x - circle.centre.x, y = corners[i].y - circle.centre.y;
        circle.radiusSq = std::max(circle.radiusSq, x * x + y * y);
    }
    return circle;
}
