// Finds the outlines of the ground that is reachable on foot from the start points of a map.
//
// Each tile has two triangles, split from its upper right to its lower left corner. A flood fill marks the triangles
// that can be reached over walkable slopes. The borders of the marked area are traced, and simplified in a way that
// never adds unreachable ground.
#include "base/rtl/random.h"
#include "engine/map/path/build/pathbuild.h"
#include "engine/services/gridwalk.h"
#include <cmath>

namespace {
constexpr u8 TRIANGLE_BLOCKED = 0x1;
constexpr u8 TRIANGLE_STEEP = 0x2;    // entered only from triangles with a similar slope
constexpr u8 TRIANGLE_FLOODED = 0x4;  // reachable from a start point
// Crossed by a portal line, or near a start point: no outline may exclude it.
constexpr u8 TRIANGLE_PROTECTED = 0x10;
constexpr u8 TRIANGLE_NEAR_PROTECTED = 0x20;  // within 2 tiles of a protected cell

struct SlopeLimits {  // radians
    f32 steep;
    f32 blocked;
    f32 maxDifference;  // between neighbouring triangles, if the next one is steep
};
constexpr f32 DEGREE = 3.14159265f / 180;
constexpr SlopeLimits SLOPE_LIMITS[] = {{30 * DEGREE, 35 * DEGREE, 15 * DEGREE},
                                        {40 * DEGREE, 45 * DEGREE, 10 * DEGREE}};
constexpr u32 STEEP_MATERIAL_LEVEL = 2;  // maps from this level on use the second limits
constexpr f32 WADING_DEPTH = 40;

// Directions along the grid. Each even direction is followed by its opposite.
enum Direction : u8 {
    DIR_EAST,
    DIR_WEST,
    DIR_NORTH,
    DIR_SOUTH,
    DIR_NORTH_EAST,
    DIR_SOUTH_WEST,
    DIRECTIONS,
};
struct GridOffset {
    i32 x;
    i32 y;
};
constexpr GridOffset OFFSETS[DIRECTIONS] = {{1, 0}, {-1, 0}, {0, -1}, {0, 1}, {1, -1}, {-1, 1}};
// Directions in which an outline can continue, from the sharpest right turn.
constexpr Direction TURNS[DIRECTIONS][DIRECTIONS - 1] = {
    {DIR_SOUTH_WEST, DIR_SOUTH, DIR_EAST, DIR_NORTH_EAST, DIR_NORTH},
    {DIR_NORTH_EAST, DIR_NORTH, DIR_WEST, DIR_SOUTH_WEST, DIR_SOUTH},
    {DIR_EAST, DIR_NORTH_EAST, DIR_NORTH, DIR_WEST, DIR_SOUTH_WEST},
    {DIR_WEST, DIR_SOUTH_WEST, DIR_SOUTH, DIR_EAST, DIR_NORTH_EAST},
    {DIR_SOUTH, DIR_EAST, DIR_NORTH_EAST, DIR_NORTH, DIR_WEST},
    {DIR_NORTH, DIR_WEST, DIR_SOUTH_WEST, DIR_SOUTH, DIR_EAST},
};
// The triangle to the right of an edge, relative to the cell at its start.
struct TriangleOffset {
    i32 x;
    i32 y;
    u32 half;
};
constexpr TriangleOffset RIGHT_TRIANGLES[DIRECTIONS] = {{0, 0, 0},  {-1, -1, 1}, {0, -1, 0},
                                                        {-1, 0, 1}, {0, -1, 1},  {-1, 0, 0}};

struct Corner {  // of an outline
    Coord2d pos;
    u8 flags;
};

class Flood {
public:
    Flood(const PathFloodInput & input, TArray<PathSegment> * segments);
    void BuildSegments();

private:
    struct Triangle {
        f32 slope;
        u8 flags;
    };

    Triangle & TriangleAt(u32 x, u32 y, u32 half) { return m_triangles[(y * m_columns + x) * 2 + half]; }
    void ClassifyTriangles();
    u8 ClassifySlope(const Coord3f (&corners)[3], f32 * slope) const;
    void BlockBorderTriangles();
    void ProtectCell(u32 x, u32 y);
    void ProtectCells();
    u32 FindTriangle(const Coord2f & start) const;
    bool FloodFrom(u32 seed);
    u8 GetTriangleFlags(u32 x, u32 y, const TriangleOffset & offset);
    u8 GetLeftTriangleFlags(u32 x, u32 y, u32 direction);
    void CollectOutlineEdges();
    void TraceOutlines();
    void TraceOutline(u32 x, u32 y, Direction direction);
    void SimplifyOutline();
    bool CanReplaceByLine(u32 from, u32 to);
    bool CrossesProtectedCells(const Coord2d & from, const Coord2d & to);
    bool CutsOffProtectedPoint(const Coord2d & corner, const Coord2d & from, const Coord2d & to);
    void BluntSharpCorners();
    void AddOutlineSegments();

    const PathFloodInput & m_input;
    TArray<PathSegment> * m_segments;
    u32 m_columns;  // including a border of one cell around the map
    u32 m_rows;
    Coord2f m_corner;  // upper left corner of the grid
    TArray<Triangle> m_triangles;
    TArray<u32> m_queue;
    TArray<u8> m_outlineEdges;  // bits per vertex: directions of outlines that start there
    TArray<Corner> m_outline;
    TArray<Corner> m_simplifiedOutline;
};
}  // namespace

Flood::Flood(const PathFloodInput & input, TArray<PathSegment> * segments)
    : m_input(input), m_segments(segments), m_columns(input.tiles.x + 2), m_rows(input.tiles.y + 2),
      m_corner{input.rect.x0 - MAP_TILE_SIZE, input.rect.y1 + MAP_TILE_SIZE} {
    m_triangles.SetCountZero(m_columns * m_rows * 2);
}

// --- Walkable ground --------------------------------------------------------------------------------

u8 Flood::ClassifySlope(const Coord3f (&corners)[3], f32 * slope) const {
    const Plane3f plane = MathPlaneFromPoints(corners[0], corners[1], corners[2]);
    *slope = std::acos(std::clamp(-plane.c, -1.0f, 1.0f));
    if (m_input.flags & MAP_FLAG_FLOODED && corners[0].z >= 0) return 0;  // under water, slopes do not matter
    const SlopeLimits & limits =
        SLOPE_LIMITS[(m_input.flags >> MAP_MATERIAL_LEVEL_SHIFT) >= STEEP_MATERIAL_LEVEL ? 1 : 0];
    const bool isDeep = std::min({corners[0].z, corners[1].z, corners[2].z}) > WADING_DEPTH;
    if (isDeep || *slope > limits.blocked) return TRIANGLE_BLOCKED;
    return *slope > limits.steep ? TRIANGLE_STEEP : 0;
}

void Flood::ClassifyTriangles() {
    const auto corner = [&](u32 x, u32 y) {
        return Coord3f{MAP_TILE_SIZE * static_cast<f32>(x), -MAP_TILE_SIZE * static_cast<f32>(y),
                       m_input.heights[y * m_input.tiles.x + x]};
    };
    constexpr u32 UPPER = 0, LOWER = 1;
    // The last row and column lack height samples, and copy their neighbours.
    const u32 lastX = m_input.tiles.x - 1, lastY = m_input.tiles.y - 1;
    for (u32 y = 0; y < lastY; ++y) {
        for (u32 x = 0; x < lastX; ++x) {
            const Coord3f right = corner(x + 1, y), below = corner(x, y + 1);
            Triangle &upper = TriangleAt(x + 1, y + 1, UPPER), &lower = TriangleAt(x + 1, y + 1, LOWER);
            upper.flags = ClassifySlope({corner(x, y), right, below}, &upper.slope);
            lower.flags = ClassifySlope({right, corner(x + 1, y + 1), below}, &lower.slope);
        }
    }
    for (u32 half = 0; half < 2; ++half) {
        for (u32 y = 0; y < lastY; ++y) TriangleAt(lastX + 1, y + 1, half) = TriangleAt(lastX, y + 1, half);
        for (u32 x = 0; x <= lastX; ++x) TriangleAt(x + 1, lastY + 1, half) = TriangleAt(x + 1, lastY, half);
    }
}

void Flood::BlockBorderTriangles() {
    constexpr Triangle WALL = {90 * DEGREE, TRIANGLE_BLOCKED};
    for (u32 half = 0; half < 2; ++half) {
        for (u32 y = 0; y < m_rows; ++y) TriangleAt(0, y, half) = TriangleAt(m_columns - 1, y, half) = WALL;
        for (u32 x = 0; x < m_columns; ++x) TriangleAt(x, 0, half) = TriangleAt(x, m_rows - 1, half) = WALL;
    }
}

void Flood::ProtectCell(u32 x, u32 y) {
    constexpr u32 RADIUS = 2;
    for (u32 row = y - std::min(y, RADIUS); row <= std::min(y + RADIUS, m_rows - 1); ++row)
        for (u32 column = x - std::min(x, RADIUS); column <= std::min(x + RADIUS, m_columns - 1); ++column)
            for (u32 half = 0; half < 2; ++half)
                TriangleAt(column, row, half).flags |= TRIANGLE_NEAR_PROTECTED;
    for (u32 half = 0; half < 2; ++half)
        TriangleAt(x, y, half).flags = TRIANGLE_PROTECTED | TRIANGLE_NEAR_PROTECTED;
}

static u32 ToCell(f32 distance, u32 count) {
    return std::min(MathFloorToUnsigned(distance / MAP_TILE_SIZE), count - 1);
}

void Flood::ProtectCells() {
    GridWalk walk;
    const f32 width = MAP_TILE_SIZE * static_cast<f32>(m_columns),
              height = MAP_TILE_SIZE * static_cast<f32>(m_rows);
    const Rect2f rect = {m_corner.x, m_corner.y - height, m_corner.x + width, m_corner.y};
    GridWalkInit(&walk, rect, MAP_TILE_SIZE);
    for (u32 i = 0; i + 1 < m_input.portalLines.Count(); i += 2) {
        if (!GridWalkBegin(&walk, m_input.portalLines[i], m_input.portalLines[i + 1])) continue;
        do ProtectCell(std::min(walk.column, m_columns - 1), std::min(walk.row, m_rows - 1));
        while (GridWalkNext(&walk));
    }
    // A start point on the border of a cell also protects the neighbouring cell. Otherwise it could end up on an
    // outline.
    constexpr f32 MARGIN = 4;
    for (const Coord2f & start : m_input.starts)
        for (const f32 x : {start.x - MARGIN, start.x + MARGIN})
            for (const f32 y : {start.y - MARGIN, start.y + MARGIN})
                ProtectCell(ToCell(x - m_corner.x, m_columns), ToCell(m_corner.y - y, m_rows));
}

// --- Flood fill -------------------------------------------------------------------------------------

u32 Flood::FindTriangle(const Coord2f & start) const {
    const f32 x = start.x - m_corner.x, y = m_corner.y - start.y;
    const u32 column = ToCell(x, m_columns), row = ToCell(y, m_rows);
    const f32 xInCell = x / MAP_TILE_SIZE - static_cast<f32>(column),
              yInCell = y / MAP_TILE_SIZE - static_cast<f32>(row);
    return (row * m_columns + column) * 2 + (xInCell + yInCell > 1);
}

// Returns false if the triangle is blocked or already filled.
bool Flood::FloodFrom(u32 seed) {
    if (m_triangles[seed].flags & (TRIANGLE_BLOCKED | TRIANGLE_FLOODED)) return false;
    const f32 maxDifference =
        SLOPE_LIMITS[(m_input.flags >> MAP_MATERIAL_LEVEL_SHIFT) >= STEEP_MATERIAL_LEVEL ? 1 : 0]
            .maxDifference;
    m_queue.Clear();
    m_queue.Add(seed);
    for (u32 queueIndex = 0; queueIndex < m_queue.Count(); ++queueIndex) {
        const u32 current = m_queue[queueIndex];
        Triangle & triangle = m_triangles[current];
        if (triangle.flags & TRIANGLE_FLOODED) continue;
        triangle.flags |= TRIANGLE_FLOODED;
        const bool isLower = current & 1;
        const u32 trianglesPerRow = 2 * m_columns;
        // Across the side of the cell, its diagonal, and its upper or lower edge.
        for (const u32 neighbour :
             {isLower ? current + 1 : current - 1, current ^ 1,
              isLower ? current - 1 + trianglesPerRow : current + 1 - trianglesPerRow}) {
            const Triangle & neighbourTriangle = m_triangles[neighbour];
            if (neighbourTriangle.flags & (TRIANGLE_BLOCKED | TRIANGLE_FLOODED)) continue;
            if (neighbourTriangle.flags & TRIANGLE_STEEP &&
                std::abs(neighbourTriangle.slope - triangle.slope) >= maxDifference)
                continue;
            m_queue.Add(neighbour);
        }
    }
    return true;
}

// --- Outlines ---------------------------------------------------------------------------------------

u8 Flood::GetTriangleFlags(u32 x, u32 y, const TriangleOffset & offset) {
    return TriangleAt(x + static_cast<u32>(offset.x), y + static_cast<u32>(offset.y), offset.half).flags;
}
// Left of an edge is the triangle to the right of the opposite edge, which starts at its end.
u8 Flood::GetLeftTriangleFlags(u32 x, u32 y, u32 direction) {
    const TriangleOffset & opposite = RIGHT_TRIANGLES[direction ^ 1];
    return GetTriangleFlags(
        x, y, {OFFSETS[direction].x + opposite.x, OFFSETS[direction].y + opposite.y, opposite.half});
}

// Outlines have the reachable area on their right.
void Flood::CollectOutlineEdges() {
    m_outlineEdges.Clear();
    m_outlineEdges.SetCountZero(m_columns * m_rows);
    for (u32 y = 1; y < m_rows; ++y)
        for (u32 x = 1; x < m_columns; ++x)
            for (u32 direction = 0; direction < DIRECTIONS; ++direction)
                if (GetTriangleFlags(x, y, RIGHT_TRIANGLES[direction]) & TRIANGLE_FLOODED &&
                    !(GetLeftTriangleFlags(x, y, direction) & TRIANGLE_FLOODED))
                    m_outlineEdges[y * m_columns + x] |= static_cast<u8>(1u << direction);
}

void Flood::TraceOutlines() {
    for (u32 y = 1; y < m_rows; ++y)
        for (u32 x = 1; x < m_columns; ++x)
            while (const u32 edges = m_outlineEdges[y * m_columns + x])
                TraceOutline(x, y, static_cast<Direction>(MathLowBitPos(edges)));
}

// Two outlines may touch in a vertex. Taking the sharpest right turn keeps them separate.
void Flood::TraceOutline(u32 x, u32 y, Direction direction) {
    m_outline.Clear();
    while (m_outlineEdges[y * m_columns + x] & 1u << direction) {
        m_outline.Add({{f64{m_corner.x} + f64{MAP_TILE_SIZE} * x, f64{m_corner.y} - f64{MAP_TILE_SIZE} * y},
                       GetTriangleFlags(x, y, RIGHT_TRIANGLES[direction])});
        m_outlineEdges[y * m_columns + x] &= static_cast<u8>(~(1u << direction));
        x += static_cast<u32>(OFFSETS[direction].x);
        y += static_cast<u32>(OFFSETS[direction].y);
        direction = *std::find_if(TURNS[direction], TURNS[direction] + (DIRECTIONS - 2), [&](Direction next) {
            return !(GetLeftTriangleFlags(x, y, next) & TRIANGLE_FLOODED);
        });
    }
    m_outline.Add(Corner(m_outline[0]));
    SimplifyOutline();
    BluntSharpCorners();
    AddOutlineSegments();
}

bool Flood::CrossesProtectedCells(const Coord2d & from, const Coord2d & to) {
    GridWalk walk;
    const f32 width = MAP_TILE_SIZE * static_cast<f32>(m_columns),
              height = MAP_TILE_SIZE * static_cast<f32>(m_rows);
    GridWalkInit(&walk, {m_corner.x, m_corner.y - height, m_corner.x + width, m_corner.y}, MAP_TILE_SIZE);
    if (!GridWalkBegin(&walk, {static_cast<f32>(from.x), static_cast<f32>(from.y)},
                       {static_cast<f32>(to.x), static_cast<f32>(to.y)}))
        return false;
    do {
        if (walk.column >= m_columns || walk.row >= m_rows) continue;
        for (u32 half = 0; half < 2; ++half)
            if (TriangleAt(walk.column, walk.row, half).flags & TRIANGLE_PROTECTED) return true;
    } while (GridWalkNext(&walk));
    return false;
}

// Whether a straight line can replace the corners between two others: it may cut off a little reachable
// ground, but must not add any.
bool Flood::CanReplaceByLine(u32 from, u32 to) {
    constexpr f64 MAX_DISTANCE = 136, MAX_DISTANCE_SUM = 300;
    const Coord2d start = m_outline[from].pos, delta = m_outline[to].pos - start;
    const f64 lengthSq = Dot(delta, delta);
    f64 distanceSum = 0;
    bool isNearProtected = false;
    for (u32 i = from + 1; i < to; ++i) {
        const Coord2d offset = m_outline[i].pos - start;
        if (Cross(delta, offset) < 0) return false;
        const f64 t = lengthSq ? std::clamp(Dot(offset, delta) / lengthSq, 0.0, 1.0) : 0;
        const Coord2d deviation = offset - delta * t;
        const f64 distanceSq = Dot(deviation, deviation);
        if (distanceSq > MAX_DISTANCE * MAX_DISTANCE) return false;
        if (distanceSq > 0 && m_outline[i].flags & TRIANGLE_PROTECTED)
            return false;  // the line would exclude a start point
        distanceSum += std::sqrt(distanceSq);
        if (distanceSum > MAX_DISTANCE_SUM) return false;
        isNearProtected |= (m_outline[i].flags & TRIANGLE_NEAR_PROTECTED) != 0;
    }
    return !isNearProtected || !CrossesProtectedCells(start, m_outline[to].pos);
}

void Flood::SimplifyOutline() {
    constexpr u32 MAX_MISSES = 7;
    m_simplifiedOutline.Clear();
    m_simplifiedOutline.Add(m_outline[0]);
    for (u32 anchor = 0; anchor + 1 < m_outline.Count();) {
        u32 best = anchor + 1;
        for (u32 next = anchor + 2, misses = 0; next < m_outline.Count() && misses < MAX_MISSES; ++next) {
            const bool canReplace = CanReplaceByLine(anchor, next);
            misses = canReplace ? 0 : misses + 1;
            if (canReplace) best = next;
        }
        anchor = best;
        const u32 count = m_simplifiedOutline.Count();
        if (count >= 2 && Cross(m_simplifiedOutline[count - 1].pos - m_simplifiedOutline[count - 2].pos,
                                m_outline[anchor].pos - m_simplifiedOutline[count - 2].pos) == 0)
            m_simplifiedOutline.Pop();
        m_simplifiedOutline.Add(m_outline[anchor]);
    }
}

// Whether a start point or portal line would be excluded, if the outline is moved from a corner to the line from-to.
bool Flood::CutsOffProtectedPoint(const Coord2d & corner, const Coord2d & from, const Coord2d & to) {
    const Coord2d corners[] = {corner, from, to};
    const f64 area = Cross(from - corner, to - corner);
    const auto isWithin = [&](const Coord2f & point) {
        for (u32 i = 0; i < 3; ++i) {
            const Coord2d &a = corners[i], &b = corners[(i + 1) % 3];
            if (Cross(b - a, Coord2d{point.x, point.y} - a) * area < 0) return false;
        }
        return true;
    };
    return CrossesProtectedCells(from, to) ||
           std::any_of(m_input.starts.begin(), m_input.starts.end(), isWithin) ||
           std::any_of(m_input.portalLines.begin(), m_input.portalLines.end(), isWithin);
}

// Sharp corners, in which agents would get stuck, are cut off on their shorter side.
void Flood::BluntSharpCorners() {
    constexpr f64 SHARP_COS_SQ = 0.75, SHORT_EDGE_SHARP_COS_SQ = 0.49999997, SHORT_EDGE = 136;
    m_simplifiedOutline.Pop();  // repeats the first one
    const u32 count = m_simplifiedOutline.Count();
    if (count < 3) return;
    for (u32 i = 0; i < count; ++i) {
        if (m_simplifiedOutline[i].flags & TRIANGLE_NEAR_PROTECTED) continue;
        const Coord2d corner = m_simplifiedOutline[i].pos;
        const Coord2d a = m_simplifiedOutline[(i + count - 1) % count].pos - corner,
                      b = m_simplifiedOutline[(i + 1) % count].pos - corner;
        const f64 dot = Dot(a, b), aSq = Dot(a, a), bSq = Dot(b, b), cosSq = dot * dot / (aSq * bSq);
        const bool isShort = std::min(aSq, bSq) <= SHORT_EDGE * SHORT_EDGE;
        if (!(dot > 0 && (cosSq > SHARP_COS_SQ || (isShort && cosSq > SHORT_EDGE_SHARP_COS_SQ)))) continue;
        const Coord2d newCorner = aSq <= bSq ? corner + b * (dot / bSq) : corner + a * (dot / aSq);
        if (CutsOffProtectedPoint(corner, corner + (aSq <= bSq ? a : b), newCorner)) continue;
        m_simplifiedOutline[i].pos = {std::round(newCorner.x), std::round(newCorner.y)};
    }
}

void Flood::AddOutlineSegments() {
    u32 count = 0;
    for (const Corner & corner : m_simplifiedOutline)
        if (!count || !(m_simplifiedOutline[count - 1].pos == corner.pos))
            m_simplifiedOutline[count++] = corner;
    while (count > 1 && m_simplifiedOutline[count - 1].pos == m_simplifiedOutline[0].pos) --count;
    if (count < 3) return;
    for (u32 i = 0; i < count; ++i)
        m_segments->Add(PathMakeSegment(m_simplifiedOutline[i].pos, m_simplifiedOutline[(i + 1) % count].pos,
                                        PATH_ABSENT));
}

// ----------------------------------------------------------------------------------------------------

void Flood::BuildSegments() {
    ClassifyTriangles();
    ProtectCells();
    BlockBorderTriangles();
    for (const Coord2f & start : m_input.starts) {
        if (!FloodFrom(FindTriangle(start))) continue;
        CollectOutlineEdges();
        TraceOutlines();
    }
    // Shuffle the segments, so that the search tree stays balanced.
    RandomStream random;
    constexpr u32 SEED = 0;  // the same result each time
    RandomStreamInit(&random, SEED);
    for (u32 i = m_segments->Count(); i--;)
        std::swap((*m_segments)[i], (*m_segments)[RandomStreamNext(&random) % m_segments->Count()]);
}

void PathFloodGround(const PathFloodInput & input, TArray<PathSegment> * segments) {
    if (input.tiles.x < 2 || input.tiles.y < 2 ||
        !VERIFY(input.heights.Count() >= input.tiles.x * input.tiles.y))
        return;
    Flood(input, segments).BuildSegments();
}
