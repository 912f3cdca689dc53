// Queries on the drawn mesh, for objects that must lie exactly on the visible surface. Chunks that are not drawn are
// queried in full detail.
#include "base/rtl/hash.h"
#include "engine/gr/model/grgeo.h"
#include "engine/map/terrain/trnint.h"
#include <cmath>
#include <limits>

// This counts vertices, not triangles. UpdateGeoset rounds it down to 16383, the nearest multiple
// of 3, so that the limit never cuts a triangle apart.
constexpr u32 MAX_VERTICES = 16 * 1024;  // limit of a geoset

// Calls visit(a, b, c) with the world positions of all triangles whose boxes overlap rect. For large rectangles,
// includes(centre, radius) can exclude boxes.
struct AllBoxes {
    bool operator()(const Coord2f &, f32) const { return true; }
};
// Picks one mesh for each chunk, then lets the first lambda below choose boxes and the second
// convert their triangles. A triangle of an accepted box can still lie outside rect, so callers
// that need an exact answer test each triangle themselves.
template <class F, class Filter = AllBoxes>
static void VisitMeshTriangles(const TerrainRecord & terrain, const Rect2f & rect, const F & visit,
                               const Filter & includes = {}) {
    // Built on first use and constant afterwards, so a chunk without a drawn mesh does not cost a
    // new split in every query.
    static const TrnMesh s_allTiles = [] {
        TrnMesh mesh;
        mesh.SplitAll();
        return mesh;
    }();
    GrRectu tiles;
    if (!TrnFindTiles(terrain, rect, &tiles)) return;
    // The division rounds down to the chunk that holds the first tile, and the end is exclusive.
    // If a chunk had 16 tiles, tiles 20 to 40 would visit chunks 1 and 2, since 3 * 16 is past 40.
    for (u32 chunkY = tiles.y0 / MAP_CHUNK_TILES; chunkY * MAP_CHUNK_TILES < tiles.y1; ++chunkY) {
        for (u32 chunkX = tiles.x0 / MAP_CHUNK_TILES; chunkX * MAP_CHUNK_TILES < tiles.x1; ++chunkX) {
            const u32 x0 = chunkX * MAP_CHUNK_TILES, y0 = chunkY * MAP_CHUNK_TILES;
            const TrnChunk * chunk = terrain.view ? terrain.view->FindChunk(chunkX, chunkY) : nullptr;
            // Mesh corners count from the chunk's own first corner, so x0 and y0 make them
            // terrain-wide. Heights come from the height field for both kinds of mesh.
            const auto toWorld = [&](const TrnCornerCoord & corner) {
                const Coord2f position = terrain.CornerPosition(x0 + corner.x, y0 + corner.y);
                return Coord3f{position.x, position.y, terrain.data.heights.At(x0 + corner.x, y0 + corner.y)};
            };
            TrnVisitTriangles(
                chunk ? chunk->mesh : s_allTiles,
                [&](u32 x, u32 y, u32 size) {
                    // Rows run towards smaller y, hence corner.y - half for the centre. A box's
                    // corners are about 1.41 half sides from its centre, so a radius of 1.5 half
                    // sides encloses the whole box.
                    const f32 half = MAP_TILE_SIZE / 2 * static_cast<f32>(size);
                    const Coord2f corner = terrain.CornerPosition(x0 + x, y0 + y);
                    // Both ranges exclude their ends, so boxes that merely touch are refused: for
                    // tiles from 4 on, a box at 0 with size 4 fails because 0 + 4 > 4 is false.
                    return x0 + x < tiles.x1 && x0 + x + size > tiles.x0 && y0 + y < tiles.y1 &&
                           y0 + y + size > tiles.y0 &&
                           includes({corner.x + half, corner.y - half}, half * 1.5f);
                },
                [&](const TrnCornerCoord & a, const TrnCornerCoord & b, const TrnCornerCoord & c) {
                    visit(toWorld(a), toWorld(b), toWorld(c));
                });
        }
    }
}

static Rect2f GetBoundingRect(const Circle2f & circle) {
    const auto [x, y] = circle.centre;
    return {x - circle.radius, y - circle.radius, x + circle.radius, y + circle.radius};
}
// TrnTriangleCircle expects the circle around the origin. Only x and y are shifted, so the
// altitudes it reports remain world altitudes.
static Coord3f RelativeTo(const Coord2f & centre, const Coord3f & point) {
    return {point.x - centre.x, point.y - centre.y, point.z};
}

// Up is negative z, so the highest ground is the smallest value. On failure *altitude is 0, which
// is also a valid altitude: callers must look at the result.
bool TrnQueryMeshAltitude(const TerrainRecord * terrain, const Circle2f & circle, f32 * altitude) {
    *altitude = 0;
    if (!VERIFY(terrain)) return false;
    const Circle2f area = {circle.centre, std::max(circle.radius, 1.0f)};
    f32 highest = std::numeric_limits<f32>::infinity();
    bool isFound = false;
    VisitMeshTriangles(
        *terrain, GetBoundingRect(area), [&](const Coord3f & a, const Coord3f & b, const Coord3f & c) {
            // The call stands on the right of |= so that it runs for every triangle. A
            // short-circuiting || would stop lowering `highest` after the first hit.
            isFound |= TrnTriangleCircle(RelativeTo(area.centre, a), RelativeTo(area.centre, b),
                                         RelativeTo(area.centre, c), area.radius, &highest);
        });
    // The water surface is at 0 and hides lower ground: an altitude of 12 becomes 0, while -5
    // stays -5.
    if (isFound) *altitude = terrain->flags & MAP_FLAG_FLOODED ? std::min(highest, 0.0f) : highest;
    return isFound;
}

// --- Areas ------------------------------------------------------------------------------------------

// Replaces the geoset if the triangles changed. storedHash: of the current triangles; 0: none.
static bool UpdateGeoset(const TArray<Coord3f> & vertices, HGrGeoset * geoset, u32 * storedHash) {
    const u32 count = std::min(vertices.Count(), MAX_VERTICES / 3 * 3);
    // 0 is reserved for "no triangles", so a hash that happens to be 0 is raised to 1.
    const u32 newHash = count ? std::max(1u, HashBytes(vertices.Data(), count * sizeof(Coord3f)) ^ count) : 0;
    // An equal hash is not enough if there are triangles but no geoset: then creation is tried
    // again.
    if (newHash == *storedHash && (*geoset || !count)) return false;
    *storedHash = newHash;
    // The caller's handle is cleared before the old geoset is closed, so it never refers to a
    // closed one, even when the function returns early.
    HandleCloseSafe(std::exchange(*geoset, nullptr));
    if (!count) return true;
    // Triangles do not share vertices, so index i is simply i. The list only grows, and the geoset
    // takes the first count entries.
    static thread_local TArray<u16> indices;  // the same for all geosets
    while (indices.Count() < count) indices.Add(static_cast<u16>(indices.Count()));
    *geoset = GrGeosetCreate({count, GR_FVF_POSITION, vertices.Data(), count, indices.Data()});
    return true;
}

bool TrnQueryGeometryCircle(const TerrainRecord * terrain, const Circle2f & circle, HGrGeoset * geoset,
                            u32 * geosetHash) {
    static thread_local TArray<Coord3f> vertices;  // reused, because walking agents call this every frame
    vertices.Clear();
    // With no terrain or no positive radius the list stays empty, and UpdateGeoset then removes
    // the previous geoset.
    if (VERIFY(terrain) && circle.radius > 0)
        VisitMeshTriangles(
            *terrain, GetBoundingRect(circle), [&](const Coord3f & a, const Coord3f & b, const Coord3f & c) {
                const Coord3f triangle[] = {a, b, c};
                // The test uses shifted corners, but the stored triangle keeps its world
                // positions.
                if (TrnTriangleCircle(RelativeTo(circle.centre, a), RelativeTo(circle.centre, b),
                                      RelativeTo(circle.centre, c), circle.radius))
                    vertices.AddArray(triangle, 3);
            });
    return UpdateGeoset(vertices, geoset, geosetHash);
}

// Two convex polygons are disjoint if all of one lies beyond an edge of the other.
template <usize A, usize B>
static bool HasSeparatingEdge(const Coord2f (&a)[A], const Coord2f (&b)[B]) {
    for (u32 i = 0; i < A; ++i) {
        const Coord2f & from = a[i];
        const Coord2f & to = a[(i + 1) % A];
        const auto side = [&](const Coord2f & point) {
            return (to.x - from.x) * (point.y - from.y) - (to.y - from.y) * (point.x - from.x);
        };
        // The corner after the edge shows on which side a lies, so either winding works. For the
        // edge (0,0) to (2,0) and the corner (2,2) it is 4, and a point (1,-1) gives -2, which is
        // beyond the edge. Touching points give 0 and do not separate.
        const f32 interiorSide = side(a[(i + 2) % A]);
        if (std::all_of(b, b + B, [&](const Coord2f & point) {
                return interiorSide > 0 ? side(point) < 0 : side(point) > 0;
            }))
            return true;
    }
    return false;
}

bool TrnQueryGeometryQuad(const TerrainRecord * terrain, const Coord2f (&corners)[4], HGrGeoset * geoset,
                          u32 * geosetHash) {
    Rect2f rect = {corners[0].x, corners[0].y, corners[0].x, corners[0].y};
    for (const Coord2f & corner : corners)
        rect = {std::min(rect.x0, corner.x), std::min(rect.y0, corner.y), std::max(rect.x1, corner.x),
                std::max(rect.y1, corner.y)};
    static thread_local TArray<Coord3f> vertices;
    vertices.Clear();
    if (VERIFY(terrain))
        VisitMeshTriangles(*terrain, rect, [&](const Coord3f & a, const Coord3f & b, const Coord3f & c) {
            const Coord3f triangle[] = {a, b, c};
            const Coord2f flat[] = {{a.x, a.y}, {b.x, b.y}, {c.x, c.y}};
            if (!HasSeparatingEdge(corners, flat) && !HasSeparatingEdge(flat, corners))
                vertices.AddArray(triangle, 3);
        });
    return UpdateGeoset(vertices, geoset, geosetHash);
}

// --- Profile along a line ---------------------------------------------------------------------------

namespace {
struct LinePoint {
    f64 t;  // fraction of the line
    f32 z;
};

// Adds the points where a line enters and leaves a triangle, seen from above.
void ClipLineToTriangle(const Coord2f & from, const Coord2f & delta, const Coord3f (&corners)[3],
                        TArray<LinePoint> * points) {
    // The range starts as the whole line and each edge can only narrow it, so the points never
    // leave the segment.
    f64 entry = 0, exit = 1;
    for (u32 i = 0; i < 3; ++i) {
        const Coord3f & a = corners[i];
        const Coord3f & b = corners[(i + 1) % 3];
        // Positive values are outside: the triangle is clockwise.
        const f64 edgeX = b.x - a.x, edgeY = b.y - a.y;
        // The distance at fraction t is distance + t * deltaDistance, so it is zero at -distance /
        // deltaDistance. With -4 and 8 the line leaves at 0.5.
        const f64 distance = edgeX * (from.y - a.y) - edgeY * (from.x - a.x),
                  deltaDistance = edgeX * delta.y - edgeY * delta.x;
        if (!deltaDistance && distance > 0) return;
        if (deltaDistance > 0) exit = std::min(exit, -distance / deltaDistance);
        if (deltaDistance < 0) entry = std::max(entry, -distance / deltaDistance);
    }
    if (!(entry <= exit)) return;
    // Only the ratios of the normal are used, so it need not be normalized. With corner z 5,
    // normal (2, 0, -4) and x 10, the altitude is 5 - 20 / -4 = 10.
    const Coord3f normal = MathVecCross(MathSub3(corners[2], corners[1]), MathSub3(corners[0], corners[1]));
    for (const f64 t : {entry, exit}) {
        const f64 x = from.x + delta.x * t - corners[0].x, y = from.y + delta.y * t - corners[0].y;
        points->Add({t, static_cast<f32>(corners[0].z - (normal.x * x + normal.y * y) / normal.z)});
    }
}
}  // namespace

bool TrnQueryLine(const TerrainRecord * terrain, const Coord2f & from, const Coord2f & to,
                  TArray<Coord3f> * points) {
    constexpr f32 MERGE_DISTANCE = 0.1f;
    const Coord2f delta = {to.x - from.x, to.y - from.y};
    static thread_local TArray<LinePoint> found;
    found.Clear();
    // The margin of 1 gives a line parallel to an axis a rectangle with an area. TrnFindTiles
    // rejects one without width or height.
    const Rect2f rect = {std::min(from.x, to.x) - 1, std::min(from.y, to.y) - 1, std::max(from.x, to.x) + 1,
                         std::max(from.y, to.y) + 1};
    if (VERIFY(terrain) && std::isfinite(delta.x) && std::isfinite(delta.y))
        VisitMeshTriangles(
            *terrain, rect,
            [&](const Coord3f & a, const Coord3f & b, const Coord3f & c) {
                ClipLineToTriangle(from, delta, {a, b, c}, &found);
            },
            [&](const Coord2f & centre, f32 radius) {
                // |cross| is the distance of the centre from the line times the line's length.
                // Comparing squares avoids a root and a division by zero when both ends coincide.
                const f32 cross = (centre.x - from.x) * delta.y - (centre.y - from.y) * delta.x;
                return cross * cross <= radius * radius * (delta.x * delta.x + delta.y * delta.y);
            });
    points->Clear();
    if (found.IsEmpty()) {
        points->Add({from.x, from.y, 0});
        points->Add({to.x, to.y, 0});
        return false;
    }
    // Triangles arrive chunk by chunk, not in the order of the line.
    std::sort(found.begin(), found.end(), [](const LinePoint & a, const LinePoint & b) { return a.t < b.t; });
    const auto toWorld = [&](const LinePoint & point) {
        return Coord3f{static_cast<f32>(from.x + delta.x * point.t),
                       static_cast<f32>(from.y + delta.y * point.t), point.z};
    };
    points->Add(toWorld(found[0]));
    for (const LinePoint & point : found) {
        // Neighbouring triangles both report their shared edge, and this drops the duplicate. The
        // comparison is with the last kept point, so small steps add up: after two steps of 0.06
        // the second point is kept.
        const Coord3f position = toWorld(point), step = MathSub3(position, points->Top());
        if (std::max({std::abs(step.x), std::abs(step.y), std::abs(step.z)}) > MERGE_DISTANCE)
            points->Add(position);
    }
    // The profile always ends at `to`, even outside the terrain. A previous point at the same position is replaced.
    const Coord3f end = {to.x, to.y, found.Top().z};
    // The count check protects the first point, so the profile has at least two points even for a
    // very short line.
    if (points->Count() > 1 && std::abs(points->Top().x - to.x) <= MERGE_DISTANCE &&
        std::abs(points->Top().y - to.y) <= MERGE_DISTANCE)
        points->Top() = end;
    else
        points->Add(end);
    return true;
}
