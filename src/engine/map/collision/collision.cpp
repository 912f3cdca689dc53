/*
 * Reads closed polygons from map data and turns them into outlines for the path planes.
 * CollisionLoad fills a layer with one flat list of points and a point count per polygon, or
 * returns null and frees the partial layer. CollisionToSegments walks both lists in step and turns
 * one-way edges into numbered portals.
 */
#include "engine/map/collision/collision.h"

struct CollisionPoint {
    Coord2f position;
    u8 flags;  // of the edge to the next point
};
constexpr u8 COLLISION_ONE_WAY = 0x1;
constexpr u8 COLLISION_ONE_WAY_REVERSE = 0x2;

struct CollisionLayer {
    TArray<u32> pointCounts;  // per polygon
    TArray<CollisionPoint> points;
};

CollisionLayer * CollisionCreate() { return new CollisionLayer; }
void CollisionDestroy(CollisionLayer * collision) { delete collision; }

static bool LoadPolygons(MsReader data, CollisionLayer * collision) {
    constexpr u32 MAGIC = 0xFA9A8550, VERSION = 0;
    if (data.Get<u32>() != MAGIC || data.Get<u8>() != VERSION) return false;
    const u32 polygonCount = data.Get<u16>(), totalPointCount = data.Get<u16>();
    for (u32 i = 0; i < polygonCount && data.IsGood(); ++i) {
        const u32 pointCount = data.Get<u8>();
        collision->pointCounts.Add(pointCount);
        for (u32 pointIndex = 0; pointIndex < pointCount && data.IsGood(); ++pointIndex) {
            // Declarators are evaluated from left to right, so x is read before y, as the data
            // requires.
            const f32 x = static_cast<f32>(data.Get<i32>()), y = static_cast<f32>(data.Get<i32>());
            collision->points.Add({{x, y}, data.Get<u8>()});
        }
    }
    // The total in the header is an upper limit: fewer points are accepted, more are not.
    return data.IsGood() && collision->points.Count() <= totalPointCount;
}

CollisionLayer * CollisionLoad(MsReader data) {
    CollisionLayer * collision = CollisionCreate();
    if (LoadPolygons(data, collision)) return collision;
    CollisionDestroy(collision);
    return nullptr;
}

void CollisionToSegments(const CollisionLayer * collision, TArray<PathPoint> * outlines,
                         TArray<Coord2f> * portalLines) {
    constexpr u32 FIRST_PORTAL = 0x8000;  // portals of props count from 0
    if (!collision) return;
    u32 nextPortal = FIRST_PORTAL;
    for (u32 i = 0, polygon = 0; polygon < collision->pointCounts.Count(); ++polygon) {
        // i is not reset between polygons. With counts 3 and 4, the first covers points 0 to 2 and
        // the second 3 to 6.
        for (const u32 end = i + collision->pointCounts[polygon]; i < end; ++i) {
            const CollisionPoint & source = collision->points[i];
            PathPoint point = {.x = source.position.x, .y = source.position.y};
            // The last point only closes the loop and never starts a portal, since points[i + 1]
            // would belong to the next polygon or lie past the end.
            if (i + 1 == end) {
                point.flags = PATH_POINT_LOOP_END;
            } else if (source.flags & (COLLISION_ONE_WAY | COLLISION_ONE_WAY_REVERSE)) {
                // If both bits are set, reverse wins.
                const u32 direction = source.flags & COLLISION_ONE_WAY_REVERSE ? PATH_POINT_ONE_WAY_REVERSE
                                                                               : PATH_POINT_ONE_WAY;
                point.flags = PATH_POINT_PORTAL | direction;
                point.portal = static_cast<u16>(nextPortal++);
                // Portals and lines are added together: if the list was empty at the start, portal
                // 0x8001 has its ends at indices 2 and 3.
                portalLines->Add(source.position);
                portalLines->Add(collision->points[i + 1].position);
            }
            outlines->Add(point);
        }
    }
}
