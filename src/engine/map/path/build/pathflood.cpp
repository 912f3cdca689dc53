// The outline of the ground that one reaches on foot from the start points of a map.
//
// Each tile has two triangles, cut from its upper right corner to its lower left one. Water floods them from the start
// points, so to speak, but runs only where a person could walk. What stays dry is a wall, and its border is drawn with
// few lines that never reach into it.
#include "base/rtl/random.h"
#include "engine/map/path/build/pathbuild.h"
#include "engine/services/gridwalk.h"
#include <cmath>

namespace {
constexpr u8 CELL_BLOCKED = 0x1;
constexpr u8 CELL_STEEP = 0x2;  // entered only from what is about as steep
constexpr u8 CELL_FLOODED = 0x4;
constexpr u8 CELL_KEPT = 0x10;     // on a line that no outline may cut short
constexpr u8 CELL_AT_KEPT = 0x20;  // near one

struct SlopeLimits {  // radians
    f32 steep;
    f32 blocked;
    f32 step;
};
constexpr f32 DEGREE = 3.14159265f / 180;
constexpr SlopeLimits LIMITS[] = {{30 * DEGREE, 35 * DEGREE, 15 * DEGREE},
                                  {40 * DEGREE, 45 * DEGREE, 10 * DEGREE}};
constexpr u32 STEEP_LEVEL = 2;  // from this level of a map on, the second ones hold
constexpr f32 WADING_DEPTH = 40;

// Ways from a corner of the grid to another; kind and way back are neighbours.
enum Way : u8 {
    WAY_EAST,
    WAY_WEST,
    WAY_NORTH,
    WAY_SOUTH,
    WAY_NORTH_EAST,
    WAY_SOUTH_WEST,
    WAYS,
};
struct Step {
    i32 x;
    i32 y;
};
constexpr Step STEPS[WAYS] = {{1, 0}, {-1, 0}, {0, -1}, {0, 1}, {1, -1}, {-1, 1}};
// Where an outline may go on, from the sharpest turn to the right.
constexpr Way TURNS[WAYS][WAYS - 1] = {
    {WAY_SOUTH_WEST, WAY_SOUTH, WAY_EAST, WAY_NORTH_EAST, WAY_NORTH},
    {WAY_NORTH_EAST, WAY_NORTH, WAY_WEST, WAY_SOUTH_WEST, WAY_SOUTH},
    {WAY_EAST, WAY_NORTH_EAST, WAY_NORTH, WAY_WEST, WAY_SOUTH_WEST},
    {WAY_WEST, WAY_SOUTH_WEST, WAY_SOUTH, WAY_EAST, WAY_NORTH_EAST},
    {WAY_SOUTH, WAY_EAST, WAY_NORTH_EAST, WAY_NORTH, WAY_WEST},
    {WAY_NORTH, WAY_WEST, WAY_SOUTH_WEST, WAY_SOUTH, WAY_EAST},
};
// The triangle to the right of a way, from the cell at its start.
struct Beside {
    i32 x;
    i32 y;
    u32 half;
};
constexpr Beside RIGHT[WAYS] = {{0, 0, 0}, {-1, -1, 1}, {0, -1, 0}, {-1, 0, 1}, {0, -1, 1}, {-1, 0, 0}};

struct Corner {  // of an outline
    Coord2d pos;
    u8 flags;
};

class Flood {
public:
    Flood(const PathFloodInput & input, TArray<PathSegment> * segments);
    void Run();

private:
    struct Triangle {
        f32 slope;
        u8 flags;
    };

    Triangle & At(u32 x, u32 y, u32 half) { return m_triangles[(y * m_columns + x) * 2 + half]; }
    void Classify();
    u8 Judge(const Coord3f (&corners)[3], f32 * slope) const;
    void CloseBorder();
    void Keep(u32 x, u32 y);
    void KeepLines();
    u32 Seed(const Coord2f & start) const;
    bool Fill(u32 seed);
    u8 FlagsBeside(u32 x, u32 y, const Beside & side);
    u8 FlagsLeft(u32 x, u32 y, u32 way);
    void CollectEdges();
    void TraceAll();
    void Trace(u32 x, u32 y, Way way);
    void Simplify();
    bool IsShortcut(u32 from, u32 to);
    bool CrossesKept(const Coord2d & from, const Coord2d & to);
    bool CutsOffKept(const Coord2d & corner, const Coord2d & from, const Coord2d & to);
    void Ease();
    void AddLoop();

    const PathFloodInput & m_input;
    TArray<PathSegment> * m_segments;
    u32 m_columns;  // with a ring around the map
    u32 m_rows;
    Coord2f m_corner;  // upper left
    TArray<Triangle> m_triangles;
    TArray<u32> m_queue;
    TArray<u8> m_edges;  // of each corner: ways of outlines that begin there
    TArray<Corner> m_loop;
    TArray<Corner> m_simple;
};
}  // namespace

Flood::Flood(const PathFloodInput & input, TArray<PathSegment> * segments)
    : m_input(input), m_segments(segments), m_columns(input.tiles.x + 2), m_rows(input.tiles.y + 2),
      m_corner{input.rect.x0 - MAP_TILE_SIZE, input.rect.y1 + MAP_TILE_SIZE} {
    m_triangles.SetCountZero(m_columns * m_rows * 2);
}

// --- What one can walk on ---------------------------------------------------------------------------

u8 Flood::Judge(const Coord3f (&corners)[3], f32 * slope) const {
    const Plane3f plane = MathPlaneFromPoints(corners[0], corners[1], corners[2]);
    *slope = std::acos(std::clamp(-plane.c, -1.0f, 1.0f));
    if (m_input.flags & MAP_FLAG_FLOODED && corners[0].z >= 0) return 0;
    const SlopeLimits & limits = LIMITS[(m_input.flags >> MAP_MATERIAL_LEVEL_SHIFT) >= STEEP_LEVEL ? 1 : 0];
    const bool isDeep = std::min({corners[0].z, corners[1].z, corners[2].z}) > WADING_DEPTH;
    if (isDeep || *slope > limits.blocked) return CELL_BLOCKED;
    return *slope > limits.steep ? CELL_STEEP : 0;
}

void Flood::Classify() {
    const auto corner = [&](u32 x, u32 y) {
        return Coord3f{MAP_TILE_SIZE * static_cast<f32>(x), -MAP_TILE_SIZE * static_cast<f32>(y),
                       m_input.heights[y * m_input.tiles.x + x]};
    };
    // The last tiles have no corners behind them, and are as their neighbours.
    const u32 lastX = m_input.tiles.x - 1, lastY = m_input.tiles.y - 1;
    for (u32 y = 0; y < lastY; ++y) {
        for (u32 x = 0; x < lastX; ++x) {
            const Coord3f right = corner(x + 1, y), below = corner(x, y + 1);
            Triangle &upper = At(x + 1, y + 1, 0), &lower = At(x + 1, y + 1, 1);
            upper.flags = Judge({corner(x, y), right, below}, &upper.slope);
            lower.flags = Judge({right, corner(x + 1, y + 1), below}, &lower.slope);
        }
    }
    for (u32 half = 0; half < 2; ++half) {
        for (u32 y = 0; y < lastY; ++y) At(lastX + 1, y + 1, half) = At(lastX, y + 1, half);
        for (u32 x = 0; x <= lastX; ++x) At(x + 1, lastY + 1, half) = At(x + 1, lastY, half);
    }
}

void Flood::CloseBorder() {
    constexpr Triangle WALL = {90 * DEGREE, CELL_BLOCKED};
    for (u32 half = 0; half < 2; ++half) {
        for (u32 y = 0; y < m_rows; ++y) At(0, y, half) = At(m_columns - 1, y, half) = WALL;
        for (u32 x = 0; x < m_columns; ++x) At(x, 0, half) = At(x, m_rows - 1, half) = WALL;
    }
}

void Flood::Keep(u32 x, u32 y) {
    constexpr u32 REACH = 2;
    for (u32 row = y - std::min(y, REACH); row <= std::min(y + REACH, m_rows - 1); ++row)
        for (u32 column = x - std::min(x, REACH); column <= std::min(x + REACH, m_columns - 1); ++column)
            for (u32 half = 0; half < 2; ++half) At(column, row, half).flags |= CELL_AT_KEPT;
    for (u32 half = 0; half < 2; ++half) At(x, y, half).flags = CELL_KEPT | CELL_AT_KEPT;
}

static u32 CellOf(f32 distance, u32 count) {
    return std::min(MathFloorToUnsigned(distance / MAP_TILE_SIZE), count - 1);
}

void Flood::KeepLines() {
    GridWalk walk;
    const f32 width = MAP_TILE_SIZE * static_cast<f32>(m_columns),
              height = MAP_TILE_SIZE * static_cast<f32>(m_rows);
    const Rect2f rect = {m_corner.x, m_corner.y - height, m_corner.x + width, m_corner.y};
    GridWalkInit(&walk, rect, MAP_TILE_SIZE);
    for (u32 i = 0; i + 1 < m_input.cuts.Count(); i += 2) {
        if (!GridWalkBegin(&walk, m_input.cuts[i], m_input.cuts[i + 1])) continue;
        do Keep(std::min(walk.column, m_columns - 1), std::min(walk.row, m_rows - 1));
        while (GridWalkNext(&walk));
    }
    // A start point on the border of its cell needs the next one too, or it would lie on an outline.
    constexpr f32 BESIDE = 4;
    for (const Coord2f & start : m_input.starts)
        for (const f32 x : {start.x - BESIDE, start.x + BESIDE})
            for (const f32 y : {start.y - BESIDE, start.y + BESIDE})
                Keep(CellOf(x - m_corner.x, m_columns), CellOf(m_corner.y - y, m_rows));
}

// --- The flood --------------------------------------------------------------------------------------

u32 Flood::Seed(const Coord2f & start) const {
    const f32 x = start.x - m_corner.x, y = m_corner.y - start.y;
    const u32 column = CellOf(x, m_columns), row = CellOf(y, m_rows);
    const f32 inX = x / MAP_TILE_SIZE - static_cast<f32>(column),
              inY = y / MAP_TILE_SIZE - static_cast<f32>(row);
    return (row * m_columns + column) * 2 + (inX + inY > 1);
}

// False: nothing that was not there yet.
bool Flood::Fill(u32 seed) {
    if (m_triangles[seed].flags & (CELL_BLOCKED | CELL_FLOODED)) return false;
    const f32 step = LIMITS[(m_input.flags >> MAP_MATERIAL_LEVEL_SHIFT) >= STEEP_LEVEL ? 1 : 0].step;
    m_queue.Clear();
    m_queue.Add(seed);
    for (u32 head = 0; head < m_queue.Count(); ++head) {
        const u32 at = m_queue[head];
        Triangle & here = m_triangles[at];
        if (here.flags & CELL_FLOODED) continue;
        here.flags |= CELL_FLOODED;
        const bool isLower = at & 1;
        const u32 row = 2 * m_columns;
        for (const u32 next : {isLower ? at + 1 : at - 1, at ^ 1, isLower ? at - 1 + row : at + 1 - row}) {
            const Triangle & there = m_triangles[next];
            if (there.flags & (CELL_BLOCKED | CELL_FLOODED)) continue;
            if (there.flags & CELL_STEEP && std::abs(there.slope - here.slope) >= step) continue;
            m_queue.Add(next);
        }
    }
    return true;
}

// --- Outlines ---------------------------------------------------------------------------------------

u8 Flood::FlagsBeside(u32 x, u32 y, const Beside & side) {
    return At(x + static_cast<u32>(side.x), y + static_cast<u32>(side.y), side.half).flags;
}
// To the left of a way lies what is to the right of the way back, which begins at its end.
u8 Flood::FlagsLeft(u32 x, u32 y, u32 way) {
    const Beside & back = RIGHT[way ^ 1];
    return FlagsBeside(x, y, {STEPS[way].x + back.x, STEPS[way].y + back.y, back.half});
}

// The flooded side lies to the right.
void Flood::CollectEdges() {
    m_edges.Clear();
    m_edges.SetCountZero(m_columns * m_rows);
    for (u32 y = 1; y < m_rows; ++y)
        for (u32 x = 1; x < m_columns; ++x)
            for (u32 way = 0; way < WAYS; ++way)
                if (FlagsBeside(x, y, RIGHT[way]) & CELL_FLOODED && !(FlagsLeft(x, y, way) & CELL_FLOODED))
                    m_edges[y * m_columns + x] |= static_cast<u8>(1u << way);
}

void Flood::TraceAll() {
    for (u32 y = 1; y < m_rows; ++y)
        for (u32 x = 1; x < m_columns; ++x)
            while (const u32 edges = m_edges[y * m_columns + x])
                Trace(x, y, static_cast<Way>(MathLowBitPos(edges)));
}

// Two outlines may meet in a corner: the sharpest turn to the right stays on the same one.
void Flood::Trace(u32 x, u32 y, Way way) {
    m_loop.Clear();
    while (m_edges[y * m_columns + x] & 1u << way) {
        m_loop.Add({{f64{m_corner.x} + f64{MAP_TILE_SIZE} * x, f64{m_corner.y} - f64{MAP_TILE_SIZE} * y},
                    FlagsBeside(x, y, RIGHT[way])});
        m_edges[y * m_columns + x] &= static_cast<u8>(~(1u << way));
        x += static_cast<u32>(STEPS[way].x);
        y += static_cast<u32>(STEPS[way].y);
        way = *std::find_if(TURNS[way], TURNS[way] + (WAYS - 2),
                            [&](Way each) { return !(FlagsLeft(x, y, each) & CELL_FLOODED); });
    }
    m_loop.Add(Corner(m_loop[0]));
    Simplify();
    Ease();
    AddLoop();
}

bool Flood::CrossesKept(const Coord2d & from, const Coord2d & to) {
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
            if (At(walk.column, walk.row, half).flags & CELL_KEPT) return true;
    } while (GridWalkNext(&walk));
    return false;
}

// Whether a line may stand for all corners between: it cuts off a little of the free area, and nothing else.
bool Flood::IsShortcut(u32 from, u32 to) {
    constexpr f64 FARTHEST = 136, FARTHEST_SUM = 300;
    const Coord2d a = m_loop[from].pos, way = m_loop[to].pos - a;
    const f64 lengthSq = Dot(way, way);
    f64 sum = 0;
    bool isAtKept = false;
    for (u32 i = from + 1; i < to; ++i) {
        const Coord2d gap = m_loop[i].pos - a;
        if (Cross(way, gap) < 0) return false;
        const f64 t = lengthSq ? std::clamp(Dot(gap, way) / lengthSq, 0.0, 1.0) : 0;
        const Coord2d off = gap - way * t;
        const f64 distanceSq = Dot(off, off);
        if (distanceSq > FARTHEST * FARTHEST) return false;
        if (distanceSq > 0 && m_loop[i].flags & CELL_KEPT)
            return false;  // or a start point would lie outside
        sum += std::sqrt(distanceSq);
        if (sum > FARTHEST_SUM) return false;
        isAtKept |= (m_loop[i].flags & CELL_AT_KEPT) != 0;
    }
    return !isAtKept || !CrossesKept(a, m_loop[to].pos);
}

void Flood::Simplify() {
    constexpr u32 MAX_MISSES = 7;
    m_simple.Clear();
    m_simple.Add(m_loop[0]);
    for (u32 anchor = 0; anchor + 1 < m_loop.Count();) {
        u32 best = anchor + 1;
        for (u32 next = anchor + 2, misses = 0; next < m_loop.Count() && misses < MAX_MISSES; ++next) {
            const bool isGood = IsShortcut(anchor, next);
            misses = isGood ? 0 : misses + 1;
            if (isGood) best = next;
        }
        anchor = best;
        const u32 count = m_simple.Count();
        if (count >= 2 && Cross(m_simple[count - 1].pos - m_simple[count - 2].pos,
                                m_loop[anchor].pos - m_simple[count - 2].pos) == 0)
            m_simple.Pop();
        m_simple.Add(m_loop[anchor]);
    }
}

// Whether something that is kept lies in the triangle between a corner and the line that would stand for it.
bool Flood::CutsOffKept(const Coord2d & corner, const Coord2d & from, const Coord2d & to) {
    const Coord2d corners[] = {corner, from, to};
    const f64 area = Cross(from - corner, to - corner);
    const auto isWithin = [&](const Coord2f & point) {
        for (u32 i = 0; i < 3; ++i) {
            const Coord2d &a = corners[i], &b = corners[(i + 1) % 3];
            if (Cross(b - a, Coord2d{point.x, point.y} - a) * area < 0) return false;
        }
        return true;
    };
    return CrossesKept(from, to) || std::any_of(m_input.starts.begin(), m_input.starts.end(), isWithin) ||
           std::any_of(m_input.cuts.begin(), m_input.cuts.end(), isWithin);
}

// Sharp corners, in which one would get stuck, are cut off at their shorter side.
void Flood::Ease() {
    constexpr f64 SHARP = 0.75, SHARP_SHORT = 0.49999997, SHORT = 136;
    m_simple.Pop();  // the first one again
    const u32 count = m_simple.Count();
    if (count < 3) return;
    for (u32 i = 0; i < count; ++i) {
        if (m_simple[i].flags & CELL_AT_KEPT) continue;
        const Coord2d v = m_simple[i].pos;
        const Coord2d a = m_simple[(i + count - 1) % count].pos - v, b = m_simple[(i + 1) % count].pos - v;
        const f64 dot = Dot(a, b), aSq = Dot(a, a), bSq = Dot(b, b), cosSq = dot * dot / (aSq * bSq);
        const bool isShort = std::min(aSq, bSq) <= SHORT * SHORT;
        if (!(dot > 0 && (cosSq > SHARP || (isShort && cosSq > SHARP_SHORT)))) continue;
        const Coord2d eased = aSq <= bSq ? v + b * (dot / bSq) : v + a * (dot / aSq);
        if (CutsOffKept(v, v + (aSq <= bSq ? a : b), eased)) continue;
        m_simple[i].pos = {std::round(eased.x), std::round(eased.y)};
    }
}

void Flood::AddLoop() {
    u32 count = 0;
    for (const Corner & each : m_simple)
        if (!count || !(m_simple[count - 1].pos == each.pos)) m_simple[count++] = each;
    while (count > 1 && m_simple[count - 1].pos == m_simple[0].pos) --count;
    if (count < 3) return;
    for (u32 i = 0; i < count; ++i)
        m_segments->Add(PathMakeSegment(m_simple[i].pos, m_simple[(i + 1) % count].pos, PATH_ABSENT));
}

// ----------------------------------------------------------------------------------------------------

void Flood::Run() {
    Classify();
    KeepLines();
    CloseBorder();
    for (const Coord2f & start : m_input.starts) {
        if (!Fill(Seed(start))) continue;
        CollectEdges();
        TraceAll();
    }
    // In no order, so that the tree of the plane grows level.
    RandomStream random;
    RandomStreamInit(&random, 0);
    for (u32 i = m_segments->Count(); i--;)
        std::swap((*m_segments)[i], (*m_segments)[RandomStreamNext(&random) % m_segments->Count()]);
}

void PathFloodGround(const PathFloodInput & input, TArray<PathSegment> * segments) {
    if (input.tiles.x < 2 || input.tiles.y < 2 ||
        !VERIFY(input.heights.Count() >= input.tiles.x * input.tiles.y))
        return;
    Flood(input, segments).Run();
}
