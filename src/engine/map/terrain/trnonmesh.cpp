// Questions about the ground as it is drawn: what lies on it follows the mesh that one sees. Where nothing is drawn,
// all tiles count.
#include "base/rtl/hash.h"
#include "engine/gr/model/grgeo.h"
#include "engine/map/terrain/trnint.h"
#include <cmath>
#include <limits>

// Commit uses 16383 of these, as 16384 is not a multiple of 3 and the last triangle would lack
// corners.
constexpr u32 MOST_CORNERS = 16 * 1024;  // that a geometry set takes

// The triangles of all boxes that reach into a rectangle of the world, as they lie there: visit(a, b, c). Of a
// large rectangle a filter may take some boxes alone: by their middle, and how far they reach from there.
struct AllBoxes {
    bool operator()(const Coord2f &, f32) const { return true; }
};
// Works in two stages: TrnFindTiles limits the tiles, then boxes are tested against that range and
// the filter. What reaches visit is therefore a superset of the triangles in rect, never clipped
// to it.
template <class F, class Filter = AllBoxes>
static void VisitTriangles(const TerrainRecord & terrain, const Rect2f & rect, const F & visit,
                           const Filter & takes = {}) {
    // The fully cut mesh is the same for any chunk, because its corners are relative to the chunk.
    // One constant copy can thus serve all places where nothing is drawn.
    static const TrnMesh s_allTiles = [] {
        TrnMesh mesh;
        mesh.CutAll();
        return mesh;
    }();
    GrRectu tiles;
    if (!TrnFindTiles(terrain, rect, &tiles)) return;
    for (u32 chunkY = tiles.y0 / MAP_CHUNK_TILES; chunkY * MAP_CHUNK_TILES < tiles.y1; ++chunkY) {
        for (u32 chunkX = tiles.x0 / MAP_CHUNK_TILES; chunkX * MAP_CHUNK_TILES < tiles.x1; ++chunkX) {
            const u32 x0 = chunkX * MAP_CHUNK_TILES, y0 = chunkY * MAP_CHUNK_TILES;
            const TrnChunk * chunk = terrain.view ? terrain.view->Find(chunkX, chunkY) : nullptr;
            // Turns a corner of the chunk into a place in the world by adding the chunk's first
            // tile. Without x0 and y0 all chunks would land on the first one.
            const auto place = [&](const TrnCornerCoord & corner) {
                const Coord2f at = terrain.CornerPosition(x0 + corner.x, y0 + corner.y);
                return Coord3f{at.x, at.y, terrain.data.heights.At(x0 + corner.x, y0 + corner.y)};
            };
            // A chunk may exist without a model. Its mesh is then not what one sees, so it is
            // treated like a chunk that was not found.
            TrnVisitTriangles(
                chunk && chunk->model ? chunk->mesh : s_allTiles,
                [&](u32 x, u32 y, u32 size) {
                    // size counts tiles along a side, so half is half a side in world units. The
                    // reach must not fall below 1.41 times that, or a filter could refuse a box
                    // whose corner it should take.
                    const f32 half = MAP_TILE_SIZE / 2 * static_cast<f32>(size);
                    const Coord2f corner = terrain.CornerPosition(x0 + x, y0 + y);
                    return x0 + x < tiles.x1 && x0 + x + size > tiles.x0 && y0 + y < tiles.y1 &&
                           y0 + y + size > tiles.y0 && takes({corner.x + half, corner.y - half}, half * 1.5f);
                },
                [&](const TrnCornerCoord & a, const TrnCornerCoord & b, const TrnCornerCoord & c) {
                    visit(place(a), place(b), place(c));
                });
        }
    }
}

// Encloses the circle, so its corners hold ground that the circle does not reach;
// TrnTriangleCircle sorts that out later.
static Rect2f Around(const Circle2f & circle) {
    const auto [x, y] = circle.centre;
    return {x - circle.radius, y - circle.radius, x + circle.radius, y + circle.radius};
}
static Coord3f From(const Coord2f & centre, const Coord3f & point) {
    return {point.x - centre.x, point.y - centre.y, point.z};
}

// The radius is raised to at least 1, so a query for a single point still covers some ground.
// Without terrain or a triangle under the circle it returns false and leaves 0.
bool TrnQueryMeshAltitude(const TerrainRecord * terrain, const Circle2f & circle, f32 * altitude) {
    *altitude = 0;
    if (!VERIFY(terrain)) return false;
    const Circle2f area = {circle.centre, std::max(circle.radius, 1.0f)};
    // Every triangle can only lower this value, as smaller z is higher. Any real altitude replaces
    // infinity.
    f32 highest = std::numeric_limits<f32>::infinity();
    bool isFound = false;
    VisitTriangles(*terrain, Around(area), [&](const Coord3f & a, const Coord3f & b, const Coord3f & c) {
        isFound |= TrnTriangleCircle(From(area.centre, a), From(area.centre, b), From(area.centre, c),
                                     area.radius, &highest, nullptr);
    });
    // On flooded maps nothing lies deeper than the water at 0: ground at 7 gives 0, ground at -3
    // stays -3.
    if (isFound) *altitude = terrain->flags & MAP_FLAG_FLOODED ? std::min(highest, 0.0f) : highest;
    return isFound;
}

// --- Areas ------------------------------------------------------------------------------------------

// Makes the set anew when the corners are others than before.
static bool Commit(const TArray<Coord3f> & corners, HGrGeoset * geoset, u32 * key) {
    const u32 count = std::min(corners.Count(), MOST_CORNERS / 3 * 3);
    // 0 means no corners, so a set with corners gets at least 1. The count is mixed in as well.
    const u32 found = count ? std::max(1u, HashBytes(corners.Data(), count * sizeof(Coord3f)) ^ count) : 0;
    // Both empty counts as unchanged. Corners with a null geoset do not, so a set that could not
    // be made is attempted again on the next call.
    if (found == *key && (*geoset || !count)) return false;
    *key = found;
    HandleCloseSafe(std::exchange(*geoset, nullptr));
    // The old set is already closed here, so an area without ground leaves a null handle, and that
    // counts as a change.
    if (!count) return true;
    // Each corner is used once, so the indices are 0, 1, 2 and so on. At most 16383 are needed,
    // which fits u16.
    static thread_local TArray<u16> indices;  // always the same
    while (indices.Count() < count) indices.Add(static_cast<u16>(indices.Count()));
    *geoset = GrGeosetCreate({count, GR_FVF_POSITION, corners.Data(), count, indices.Data()}, 0);
    return true;
}

bool TrnQueryGeometryCircle(const TerrainRecord * terrain, const Circle2f & circle, HGrGeoset * geoset,
                            u32 * key) {
    static thread_local TArray<Coord3f> corners;  // people who walk ask for it in every frame
    corners.Clear();
    // A radius of 0 or less skips the search, but Commit still runs and takes away what was there
    // before.
    if (VERIFY(terrain) && circle.radius > 0)
        VisitTriangles(*terrain, Around(circle),
                       [&](const Coord3f & a, const Coord3f & b, const Coord3f & c) {
                           const Coord3f triangle[] = {a, b, c};
                           // Without an altitude or a normal to fill in, this is a plain test of
                           // whether triangle and circle meet. Whole triangles are kept, so the
                           // set can reach beyond the circle.
                           if (TrnTriangleCircle(From(circle.centre, a), From(circle.centre, b),
                                                 From(circle.centre, c), circle.radius, nullptr, nullptr))
                               corners.AddArray(triangle, 3);
                       });
    return Commit(corners, geoset, key);
}

// Two convex areas lie apart when an edge of one has all of the other beyond it.
template <usize A, usize B>
static bool IsApart(const Coord2f (&a)[A], const Coord2f (&b)[B]) {
    for (u32 i = 0; i < A; ++i) {
        const Coord2f & from = a[i];
        const Coord2f & to = a[(i + 1) % A];
        const auto side = [&](const Coord2f & p) {
            return (to.x - from.x) * (p.y - from.y) - (to.y - from.y) * (p.x - from.x);
        };
        // Makes the test independent of the winding: the other shape must lie strictly on the side
        // opposite to a's own next corner. A shared edge or corner gives 0 and counts as meeting.
        const f32 inside = side(a[(i + 2) % A]);
        if (std::all_of(b, b + B, [&](const Coord2f & p) { return inside > 0 ? side(p) < 0 : side(p) > 0; }))
            return true;
    }
    return false;
}

bool TrnQueryGeometryQuad(const TerrainRecord * terrain, const Coord2f (&corners)[4], HGrGeoset * geoset,
                          u32 * key) {
    // Starts at a real corner, not at 0, or the rectangle would always stretch to the origin of
    // the world.
    Rect2f rect = {corners[0].x, corners[0].y, corners[0].x, corners[0].y};
    for (const Coord2f & corner : corners)
        rect = {std::min(rect.x0, corner.x), std::min(rect.y0, corner.y), std::max(rect.x1, corner.x),
                std::max(rect.y1, corner.y)};
    static thread_local TArray<Coord3f> found;
    found.Clear();
    if (VERIFY(terrain))
        VisitTriangles(*terrain, rect, [&](const Coord3f & a, const Coord3f & b, const Coord3f & c) {
            const Coord3f triangle[] = {a, b, c};
            const Coord2f flat[] = {{a.x, a.y}, {b.x, b.y}, {c.x, c.y}};
            if (!IsApart(corners, flat) && !IsApart(flat, corners)) found.AddArray(triangle, 3);
        });
    return Commit(found, geoset, key);
}

// --- Under a line -----------------------------------------------------------------------------------

namespace {
struct LinePoint {
    f64 t;  // of the line
    f32 z;
};

// Where a line enters and leaves a triangle, seen from above.
void CrossTriangle(const Coord2f & from, const Coord2f & way, const Coord3f (&p)[3],
                   TArray<LinePoint> * points) {
    // enters only rises and leaves only falls; if they pass each other, the line misses the
    // triangle.
    f64 enters = 0, leaves = 1;
    for (u32 i = 0; i < 3; ++i) {
        const Coord3f & a = p[i];
        const Coord3f & b = p[(i + 1) % 3];
        // Above 0: outside of this edge, as the triangle lies to its right.
        const f64 edgeX = b.x - a.x, edgeY = b.y - a.y;
        // first is how far the start is outside an edge, change how much that grows along the
        // whole line, both scaled by the edge's length. With first 2 and change -8 the line comes
        // in at 2 / 8 = 0.25.
        const f64 first = edgeX * (from.y - a.y) - edgeY * (from.x - a.x),
                  change = edgeX * way.y - edgeY * way.x;
        // A line parallel to an edge never crosses it, so its start decides alone. This also keeps
        // the divisions below away from 0.
        if (!change && first > 0) return;
        if (change > 0) leaves = std::min(leaves, -first / change);
        if (change < 0) enters = std::max(enters, -first / change);
    }
    if (!(enters <= leaves)) return;
    // Solves the plane through p[0] for z at both points. The length of the normal cancels out in
    // the division.
    const Coord3f normal = MathVecCross(MathSub3(p[2], p[1]), MathSub3(p[0], p[1]));
    for (const f64 t : {enters, leaves}) {
        const f64 x = from.x + way.x * t - p[0].x, y = from.y + way.y * t - p[0].y;
        points->Add({t, static_cast<f32>(p[0].z - (normal.x * x + normal.y * y) / normal.z)});
    }
}
}  // namespace

// The result runs from the first point over the ground to `to`. If `from` lies beside the ground,
// the profile does not begin there.
bool TrnQueryLine(const TerrainRecord * terrain, const Coord2f & from, const Coord2f & to,
                  TArray<Coord3f> * points) {
    constexpr f32 SAME = 0.1f;
    const Coord2f way = {to.x - from.x, to.y - from.y};
    static thread_local TArray<LinePoint> found;
    found.Clear();
    // Widened by 1 on each side, because a line straight along x or y would otherwise span no
    // tiles.
    const Rect2f rect = {std::min(from.x, to.x) - 1, std::min(from.y, to.y) - 1, std::max(from.x, to.x) + 1,
                         std::max(from.y, to.y) + 1};
    if (VERIFY(terrain) && std::isfinite(way.x) && std::isfinite(way.y))
        VisitTriangles(
            *terrain, rect,
            [&](const Coord3f & a, const Coord3f & b, const Coord3f & c) {
                CrossTriangle(from, way, {a, b, c}, &found);
            },
            [&](const Coord2f & middle, f32 reach) {
                // Keeps long diagonal lines from visiting the whole rectangle. For way (10, 0) and
                // a middle 3 beside the line, aside is 30 in size, so a box needs 900 <= reach *
                // reach * 100, that is a reach of 3.
                const f32 aside = (middle.x - from.x) * way.y - (middle.y - from.y) * way.x;
                return aside * aside <= reach * reach * (way.x * way.x + way.y * way.y);
            });
    points->Clear();
    // Callers always get two points to work with, here at altitude 0, and false tells that no
    // ground was met.
    if (found.IsEmpty()) {
        points->Add({from.x, from.y, 0});
        points->Add({to.x, to.y, 0});
        return false;
    }
    // Needed before the points are merged and before found.Top() can stand for the last altitude
    // on the ground.
    std::sort(found.begin(), found.end(), [](const LinePoint & a, const LinePoint & b) { return a.t < b.t; });
    const auto place = [&](const LinePoint & point) {
        return Coord3f{static_cast<f32>(from.x + way.x * point.t), static_cast<f32>(from.y + way.y * point.t),
                       point.z};
    };
    points->Add(place(found[0]));
    for (const LinePoint & point : found) {
        // Compares all three axes with the last point that was kept. The first round compares
        // found[0] with itself and so adds nothing.
        const Coord3f at = place(point), step = MathSub3(at, points->Top());
        if (std::max({std::abs(step.x), std::abs(step.y), std::abs(step.z)}) > SAME) points->Add(at);
    }
    // It ends where it was asked to, also when that lies beside the ground or on the last point.
    const Coord3f end = {to.x, to.y, found.Top().z};
    // Replacing a sole point would lose the start, so then the end is added even if it lies on the
    // start.
    if (points->Count() > 1 && std::abs(points->Top().x - to.x) <= SAME &&
        std::abs(points->Top().y - to.y) <= SAME)
        points->Top() = end;
    else
        points->Add(end);
    return true;
}
