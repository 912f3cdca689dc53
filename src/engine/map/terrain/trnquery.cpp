// Altitude, normal and line queries on the full height field, independent of the drawn mesh.
#include "engine/map/terrain/trnint.h"
#include "engine/services/gridwalk.h"
#include <cmath>
#include <limits>

// Stands for "no altitude yet": smaller z is higher, so the search for the highest point is a
// search for the minimum.
constexpr f32 INF = std::numeric_limits<f32>::infinity();
// Up is negative z, and the normals computed in this file point that way as well.
constexpr Coord3f UP = {0, 0, -1};
constexpr f32 MIN_RADIUS = 1;
constexpr f32 MAX_RAY_LENGTH = 40000;

// --- Altitude ---------------------------------------------------------------------------------------

bool TrnFindTiles(const TerrainRecord & terrain, const Rect2f & rect, GrRectu * tiles) {
    const Rect2f & bounds = terrain.rect;
    const Coord2u & dims = terrain.data.dims;
    const f32 x0 = std::max(rect.x0, bounds.x0), x1 = std::min(rect.x1, bounds.x1);
    const f32 y0 = std::max(rect.y0, bounds.y0), y1 = std::min(rect.y1, bounds.y1);
    // Negated so that NaN coordinates fail too. A rectangle without width or height is also
    // refused.
    if (!(x0 < x1 && y0 < y1)) return false;
    // The limit to the last tile guards against rounding at the far edge. It also keeps the lower
    // bound of the clamp below from exceeding dims, which std::clamp requires.
    tiles->x0 = std::min(MathFloorToUnsigned((x0 - bounds.x0) / MAP_TILE_SIZE), dims.x - 1);
    tiles->y0 = std::min(MathFloorToUnsigned((bounds.y1 - y1) / MAP_TILE_SIZE), dims.y - 1);
    // At least one tile results. If tiles were 100 wide, a span of 250 to 420 would give 2 and 5,
    // that is tiles 2, 3 and 4.
    tiles->x1 = std::clamp(MathCeilToUnsigned((x1 - bounds.x0) / MAP_TILE_SIZE), tiles->x0 + 1, dims.x);
    tiles->y1 = std::clamp(MathCeilToUnsigned((bounds.y1 - y0) / MAP_TILE_SIZE), tiles->y0 + 1, dims.y);
    return true;
}

// Tests an edge against a circle around the origin. Lowers *altitude to the highest candidate: both ends if they are
// inside the circle, else the points on its rim.
static bool IntersectEdgeCircle(const Coord3f & a, const Coord3f & b, f32 radiusSq, f32 * altitude) {
    const f32 aSq = a.x * a.x + a.y * a.y, bSq = b.x * b.x + b.y * b.y;
    if (aSq < radiusSq && bSq < radiusSq) {
        *altitude = std::min({*altitude, a.z, b.z});
        return true;
    }
    const Coord3f delta = MathSub3(b, a);
    const f32 lengthSq = delta.x * delta.x + delta.y * delta.y,
              twiceDot = 2 * (a.x * delta.x + a.y * delta.y);
    // From |a + t * delta|² = radiusSq, a quadratic equation in t. For a (-5,0), b (5,0) and
    // radius 3 it is 10000 - 4 * 100 * 16 = 3600, so t is 0.2 and 0.8.
    const f32 discriminant = twiceDot * twiceDot - 4 * lengthSq * (aSq - radiusSq);
    if (!(discriminant >= 0 && lengthSq > 0)) return false;
    const f32 root = std::sqrt(discriminant);
    bool isCrossed = false;
    for (const f32 t : {(-twiceDot + root) / (2 * lengthSq), (-twiceDot - root) / (2 * lengthSq)}) {
        // The equation describes an endless line, so crossings beyond either end of the edge are
        // dropped.
        if (!(t >= 0 && t <= 1)) continue;
        *altitude = std::min(*altitude, a.z + t * delta.z);
        isCrossed = true;
    }
    return isCrossed;
}

// Whether a point is to the right of an edge seen from above, which is the inner side of clockwise triangles.
static bool IsInside(const Coord3f & a, const Coord3f & b, const Coord2f & point) {
    return (b.x - a.x) * (point.y - a.y) - (b.y - a.y) * (point.x - a.x) <= 0;
}
static bool IsInside(const Coord3f & a, const Coord3f & b, const Coord3f & c, const Coord2f & point) {
    return IsInside(a, b, point) && IsInside(b, c, point) && IsInside(c, a, point);
}

// The order of the factors makes clockwise triangles yield a normal with negative z, that is
// upwards.
static Coord3f TriangleNormal(const Coord3f & a, const Coord3f & b, const Coord3f & c) {
    return MathNormalizeCopy(MathVecCross(MathSub3(c, b), MathSub3(a, b)));
}

// The circle lies around the origin, so callers shift the corners first. *altitude is only lowered
// and *normalSum only added to, so one pair can collect many triangles if it starts at infinity
// and zero. Either may be null.
bool TrnTriangleCircle(const Coord3f & a, const Coord3f & b, const Coord3f & c, f32 radius, f32 * altitude,
                       Coord3f * normalSum) {
    const f32 radiusSq = radius * radius;
    f32 edgeAltitude = INF;
    // All three edges are tested even after a hit, as each may lower edgeAltitude.
    bool isCrossed = IntersectEdgeCircle(a, b, radiusSq, &edgeAltitude);
    isCrossed |= IntersectEdgeCircle(b, c, radiusSq, &edgeAltitude);
    isCrossed |= IntersectEdgeCircle(c, a, radiusSq, &edgeAltitude);
    // Without a crossing the circle is either wholly inside the triangle or wholly apart, and its
    // centre tells which.
    if (!isCrossed && !IsInside(a, b, c, {0, 0})) return false;

    const Coord3f normal = TriangleNormal(a, b, c);
    if (normalSum) *normalSum = {normalSum->x + normal.x, normalSum->y + normal.y, normalSum->z + normal.z};
    if (!altitude) return true;
    *altitude = std::min(*altitude, edgeAltitude);
    const f32 slope = std::sqrt(normal.x * normal.x + normal.y * normal.y);
    // A level triangle has the same altitude everywhere. Returning here also avoids dividing by a
    // slope of 0.
    if (!slope) {
        *altitude = std::min(*altitude, a.z);
        return true;
    }
    // The highest point of the triangle's plane on the circle's rim: the normal leans the other way.
    const Coord2f rimPoint = {-normal.x / slope * radius, -normal.y / slope * radius};
    // An uncrossed circle is wholly inside, so the rim point needs no test. Otherwise it counts
    // only if it lies on this triangle and not just on its plane.
    if (!isCrossed || IsInside(a, b, c, rimPoint))
        *altitude = std::min(
            *altitude, a.z - (normal.x * (rimPoint.x - a.x) + normal.y * (rimPoint.y - a.y)) / normal.z);
    return true;
}

// Tests both triangles of each tile in reach. Failure leaves altitude 0 and a zero normal.
bool TrnQueryAltitude(const TerrainRecord * terrain, const Circle2f & circle, f32 * altitude,
                      Coord3f * normal) {
    if (altitude) *altitude = 0;
    if (normal) *normal = {};
    if (!VERIFY(terrain)) return false;
    const Coord2f & centre = circle.centre;
    // A radius of 0 would give a rectangle without area, which TrnFindTiles rejects.
    const f32 radius = std::max(circle.radius, MIN_RADIUS);
    GrRectu tiles;
    if (!TrnFindTiles(*terrain, {centre.x - radius, centre.y - radius, centre.x + radius, centre.y + radius},
                      &tiles))
        return false;

    f32 highest = INF;
    Coord3f normalSum = {};
    f32 * z = altitude ? &highest : nullptr;
    Coord3f * sum = normal ? &normalSum : nullptr;
    bool isFound = false;
    for (u32 y = tiles.y0; y < tiles.y1; ++y) {
        for (u32 x = tiles.x0; x < tiles.x1; ++x) {
            const Coord2f corner = terrain->CornerPosition(x, y);
            const TrnTile tile = TrnGetTileHeights(terrain->data.heights, x, y);
            const f32 x0 = corner.x - centre.x, y1 = corner.y - centre.y;
            const f32 x1 = x0 + MAP_TILE_SIZE, y0 = y1 - MAP_TILE_SIZE;
            const Coord3f upperRight = {x1, y1, tile.upperRight}, lowerLeft = {x0, y0, tile.lowerLeft};
            // The diagonal runs from upper right to lower left. Both corner orders are clockwise,
            // as IsInside requires.
            isFound |= TrnTriangleCircle({x0, y1, tile.upperLeft}, upperRight, lowerLeft, radius, z, sum);
            isFound |= TrnTriangleCircle(upperRight, {x1, y0, tile.lowerRight}, lowerLeft, radius, z, sum);
        }
    }
    // Ground below the water, or no triangle at all, yields the surface: *altitude is already 0. A
    // caller that asks for the normal alone gets that of the ground.
    if (altitude && highest > 0 && terrain->flags & MAP_FLAG_FLOODED) {
        if (normal) *normal = UP;
        return true;
    }
    if (!isFound) return false;
    if (altitude) *altitude = highest;
    if (normal) *normal = MathNormalizeCopy(normalSum);
    return true;
}

// --- Normals ----------------------------------------------------------------------------------------

Coord3f TrnQueryPointNormal(const TerrainRecord * terrain, const Coord2f & point) {
    if (!VERIFY(terrain)) return UP;
    const auto toTile = [](f32 distance, u32 tiles, f32 * offset) {
        // A point on the far edge would fall into a tile past the end, so the last tile is used
        // and the offset becomes a full tile.
        const u32 tile = std::min(MathFloorToUnsigned(distance / MAP_TILE_SIZE), tiles - 1);
        *offset = distance - MAP_TILE_SIZE * static_cast<f32>(tile);
        return tile;
    };
    f32 offsetX, offsetY;
    const u32 x = toTile(point.x - terrain->rect.x0, terrain->data.dims.x, &offsetX);
    const u32 y = toTile(terrain->rect.y1 - point.y, terrain->data.dims.y, &offsetY);
    const TrnTile tile = TrnGetTileHeights(terrain->data.heights, x, y);
    // The offsets run right and down from the upper left corner; their sum is one tile size on the
    // diagonal, and more in the lower right triangle.
    if (offsetX + offsetY > MAP_TILE_SIZE)
        return MathNormalizeCopy(
            {tile.lowerRight - tile.lowerLeft, tile.upperRight - tile.lowerRight, -MAP_TILE_SIZE});
    // Holds the height change to the right and upwards over one tile. If z falls by a tile size to
    // the right, the normal is (-1, 0, -1) before normalizing: it leans left, away from the climb.
    return MathNormalizeCopy(
        {tile.upperRight - tile.upperLeft, tile.upperLeft - tile.lowerLeft, -MAP_TILE_SIZE});
}

// The mean of the vertex normals within the circle, weighted by their distance from its centre.
Coord3f TrnQueryNormal(const TerrainRecord * terrain, const Circle2f & circle) {
    if (!VERIFY(terrain)) return UP;
    const Coord2f & centre = circle.centre;
    const f32 radius = circle.radius;
    GrRectu vertexRect;
    // A smaller circle may contain no vertex at all, so the triangle under the centre serves
    // instead.
    if (!(radius >= MAP_TILE_SIZE) ||
        !TrnFindTiles(*terrain, {centre.x - radius, centre.y - radius, centre.x + radius, centre.y + radius},
                      &vertexRect))
        return TrnQueryPointNormal(terrain, centre);

    // Vertices on the edge of the terrain lack neighbours.
    const Coord2u & dims = terrain->data.dims;
    const auto & heights = terrain->data.heights;
    Coord3f sum = {};
    // Starting at 1 keeps x - 1 and y - 1 from wrapping around, as they are unsigned.
    for (u32 y = std::max(vertexRect.y0, 1u); y < std::min(vertexRect.y1, dims.y - 1); ++y) {
        for (u32 x = std::max(vertexRect.x0, 1u); x < std::min(vertexRect.x1, dims.x - 1); ++x) {
            const Coord2f vertex = terrain->CornerPosition(x, y);
            const f32 distanceSq =
                (vertex.x - centre.x) * (vertex.x - centre.x) + (vertex.y - centre.y) * (vertex.y - centre.y);
            // Falls with the squared distance: 1 at the centre, 0.75 at half the radius, 0 on the
            // rim.
            const f32 weight = 1 - distanceSq / (radius * radius);
            if (!(weight > 0)) continue;
            // The height differences span two tiles, from one neighbour to the other, hence twice
            // the tile size in z.
            const Coord3f normal =
                MathNormalizeCopy({heights.At(x + 1, y) - heights.At(x - 1, y),
                                   heights.At(x, y - 1) - heights.At(x, y + 1), -2 * MAP_TILE_SIZE});
            sum = {sum.x + weight * normal.x, sum.y + weight * normal.y, sum.z + weight * normal.z};
        }
    }
    // Each added normal has a negative z, so a sum of 0 means that no vertex counted.
    return sum.z < 0 ? MathNormalizeCopy(sum) : TrnQueryPointNormal(terrain, centre);
}

// --- Lines ------------------------------------------------------------------------------------------

namespace {
// Positions are fractions t of the whole line, from 0 to 1, in both the chunk walk and the tile
// walk, so their results can be compared directly.
struct Line {
    Coord3f from;
    Coord3f delta;
    f64 length;  // horizontal

    f64 X(f64 t) const { return from.x + delta.x * t; }
    f64 Y(f64 t) const { return from.y + delta.y * t; }
    f64 Z(f64 t) const { return from.z + delta.z * t; }
    // The nearest of the next column, the next row and the end of the walk. A vertical line has no
    // horizontal length and stays in one cell for all of t.
    f64 CellExit(const GridWalk & walk) const {  // fraction of the line where it leaves the current cell
        return length ? std::min({walk.nextDistances[0], walk.nextDistances[1], walk.endDistance}) / length
                      : 1;
    }
    // With a length of 200 and 150 remaining, the cell begins at 0.25.
    f64 CellEntry(const GridWalk & walk) const { return length ? 1 - f64{walk.remainingLength} / length : 0; }
};

// Tracks how far a line is above the terrain, and finds the point where it first goes below. Parts that start below
// the terrain do not count until the line has left it.
class CrossingFinder {
public:
    // Calls must come with rising t, and the clearance must be linear between them, as the
    // crossing is interpolated from the last two values.
    bool AdvanceTo(f64 t, f64 clearance) {  // returns true if the line went below the terrain before t
        if (clearance >= 0 || !(m_clearance >= 0)) {
            m_t = t;
            m_clearance = clearance;
            return false;
        }
        // With clearance 3 at 0.2 and -1 at 0.4 the crossing is 0.2 + 0.2 * 3 / 4 = 0.35. The
        // divisor is positive, as the old clearance is at least 0 and the new one below 0.
        m_t += (t - m_t) * m_clearance / (m_clearance - clearance);
        return true;
    }
    void Skip(f64 t) { m_t = t, m_clearance = -1; }  // the line is below the terrain until t
    f64 Crossing() const { return m_t; }

private:
    f64 m_t = 0;
    // Negative at first, so a line that starts underground is not reported until it has come out.
    f64 m_clearance = -1;
};

// Positive above the terrain, since smaller z is higher. Each triangle is a plane, so its altitude
// follows from one corner and the slopes along the two sides that meet there.
f64 GetClearance(const TrnTile & tile, const Coord2f & corner, const Line & line, f64 t, bool isLowerRight) {
    const f64 xFraction = (line.X(t) - corner.x) / MAP_TILE_SIZE,
              yFraction = (corner.y - line.Y(t)) / MAP_TILE_SIZE;
    const f64 z = isLowerRight ? tile.lowerRight + (tile.lowerLeft - tile.lowerRight) * (1 - xFraction) +
                                     (tile.upperRight - tile.lowerRight) * (1 - yFraction)
                               : tile.upperLeft + (tile.upperRight - tile.upperLeft) * xFraction +
                                     (tile.lowerLeft - tile.upperLeft) * yFraction;
    return z - line.Z(t);
}

// Measures at the entry, the diagonal and the exit, because the terrain is linear only within one
// triangle.
bool FindCrossingInTile(const TerrainRecord & terrain, u32 x, u32 y, const Line & line, f64 entry, f64 exit,
                        CrossingFinder * finder) {
    const TrnTile tile = TrnGetTileHeights(terrain.data.heights, x, y);
    const Coord2f corner = terrain.CornerPosition(x, y);
    // Positive in the lower right triangle. It changes linearly, so its zero is where the line crosses the diagonal.
    const auto diagonalSide = [&](f64 t) {
        return line.X(t) - corner.x + corner.y - line.Y(t) - MAP_TILE_SIZE;
    };
    const f64 entrySide = diagonalSide(entry), exitSide = diagonalSide(exit);
    const bool crossesDiagonal = (entrySide > 0) != (exitSide > 0) && entrySide != exitSide;
    if (finder->AdvanceTo(entry, GetClearance(tile, corner, line, entry, entrySide > 0))) return true;
    if (crossesDiagonal) {
        // With sides of -30 at the entry and 10 at the exit, the diagonal is three quarters of the
        // way. Both triangles agree there, so either formula would do.
        const f64 t = entry + (exit - entry) * entrySide / (entrySide - exitSide);
        if (finder->AdvanceTo(t, GetClearance(tile, corner, line, t, exitSide > 0))) return true;
    }
    return finder->AdvanceTo(exit, GetClearance(tile, corner, line, exit, exitSide > 0));
}
}  // namespace

// Walks the tiles of one chunk with the whole line, so the fractions stay those of the full line.
// The finder carries its state in from the chunk before.
static bool FindCrossingInTiles(const TerrainRecord & terrain, const GridWalk & chunk, const Line & line,
                                CrossingFinder * finder) {
    GridWalk tiles;
    GridWalkInit(&tiles, GridWalkCellRect(chunk), MAP_TILE_SIZE);
    if (!GridWalkBegin(&tiles, {line.from.x, line.from.y},
                       {line.from.x + line.delta.x, line.from.y + line.delta.y}))
        return false;
    f64 entry = line.CellEntry(tiles);
    do {
        // Rounding could put the exit slightly before the entry; max keeps t from running
        // backwards.
        const f64 exit = std::max(entry, line.CellExit(tiles));
        if (FindCrossingInTile(terrain, chunk.column * MAP_CHUNK_TILES + tiles.column,
                               chunk.row * MAP_CHUNK_TILES + tiles.row, line, entry, exit, finder))
            return true;
        entry = exit;
    } while (GridWalkNext(&tiles));
    return false;
}

// Walks the chunks and goes down to tiles only where the line's altitude overlaps the chunk's
// range, which keeps long lines cheap.
static bool FindTerrainCrossing(const TerrainRecord & terrain, const Line & line, CrossingFinder * finder) {
    constexpr f64 ABOVE_TERRAIN = 1;  // any positive clearance
    GridWalk walk;
    GridWalkInit(&walk, terrain.rect, MAP_CHUNK_SIZE);
    if (!GridWalkBegin(&walk, {line.from.x, line.from.y},
                       {line.from.x + line.delta.x, line.from.y + line.delta.y}))
        return false;
    f64 entry = line.CellEntry(walk);
    do {
        const f64 exit = std::max(entry, line.CellExit(walk));
        const TrnHeightRange range = terrain.ranges[walk.row * terrain.data.Chunks().x + walk.column];
        // The line is straight, so its extreme altitudes within the chunk are at these two ends.
        const f64 z0 = line.Z(entry), z1 = line.Z(exit);
        // For a chunk from -50 at its highest to 10 at its lowest, a line from -80 to -60 passes
        // above, one from 20 to 30 lies below, and one at -30 needs its tiles.
        if (std::max(z0, z1) < range.highest)
            finder->AdvanceTo(exit, ABOVE_TERRAIN);
        else if (std::min(z0, z1) > range.lowest)
            finder->Skip(exit);
        else if (FindCrossingInTiles(terrain, walk, line, finder))
            return true;
        entry = exit;
    } while (GridWalkNext(&walk));
    return false;
}

// Finds the first hit from above on ground or water, as a fraction of the way from `from` to `to`.
// A miss leaves *fraction at 0, so the result must be checked.
bool TrnQuerySegment(const TerrainRecord * terrain, const Coord3f & from, const Coord3f & to,
                     f32 * fraction) {
    *fraction = 0;
    if (!VERIFY(terrain)) return false;
    Line line = {.from = from, .delta = MathSub3(to, from), .length = 0};
    line.length = std::hypot(f64{line.delta.x}, f64{line.delta.y});
    CrossingFinder finder;
    constexpr f64 NO_HIT = 2;  // above all fractions of the line
    f64 firstHit = FindTerrainCrossing(*terrain, line, &finder) ? finder.Crossing() : NO_HIT;

    // Only a line going down through 0 counts. From z -10 to 30 it meets the water at -10 / -40 =
    // 0.25.
    if (terrain->flags & MAP_FLAG_FLOODED && from.z <= 0 && to.z > 0) {  // the line hits the water surface
        const f64 t = from.z / (f64{from.z} - to.z);
        const Rect2f & rect = terrain->rect;
        // The water ends with the terrain. Ground that is hit earlier wins through the minimum.
        if (line.X(t) >= rect.x0 && line.X(t) < rect.x1 && line.Y(t) >= rect.y0 && line.Y(t) < rect.y1)
            firstHit = std::min(firstHit, t);
    }
    if (firstHit > 1) return false;
    *fraction = static_cast<f32>(firstHit);
    return true;
}

// *length is the limit on entry and the distance on a hit; a miss leaves it unchanged. It counts
// in multiples of direction, so it is a true distance only for a unit vector.
bool TrnQueryRay(const TerrainRecord * terrain, const Coord3f & origin, const Coord3f & direction,
                 f32 * length) {
    // A limit of 50000 is cut to 40000, and a hit at fraction 0.25 then gives 10000.
    const f32 maxDistance = std::min(*length, MAX_RAY_LENGTH);
    f32 fraction;
    if (!TrnQuerySegment(terrain, origin,
                         {origin.x + maxDistance * direction.x, origin.y + maxDistance * direction.y,
                          origin.z + maxDistance * direction.z},
                         &fraction))
        return false;
    *length = fraction * maxDistance;
    return true;
}
