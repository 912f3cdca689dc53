#include "engine/map/path/build/pathtrapezoids.h"
#include <cmath>
#include <limits>

constexpr f64 ENDLESS = std::numeric_limits<f64>::infinity();

PathTrapezoids::PathTrapezoids() {
    PathBuildTrapezoid all = {};
    all.high = {ENDLESS, ENDLESS};
    all.low = {-ENDLESS, -ENDLESS};
    for (u32 * each : {all.walls, all.above, all.below}) each[0] = each[1] = PATH_ABSENT;
    AddTrapezoid(all);
}

// With a leaf of its own.
u32 PathTrapezoids::AddTrapezoid(const PathBuildTrapezoid & trapezoid) {
    const u32 index = trapezoids.Add(trapezoid);
    trapezoids[index].leaf = nodes.Add({PATH_NODE_LEAF, {}, {}, {PATH_ABSENT, PATH_ABSENT}, index});
    Measure(&trapezoids[index]);
    return index;
}

u32 PathTrapezoids::GetPortal(const PathBuildTrapezoid & trapezoid, PathBuildSide side) const {
    const u32 wall = trapezoid.walls[side];
    return wall == PATH_ABSENT || trapezoid.isPortalShut[side] ? PATH_ABSENT : pieces[wall].portal;
}

// --- Where things lie -------------------------------------------------------------------------------

static f64 XAt(const PathSegment & piece, f64 y) {
    if (y == piece.start.y) return piece.start.x;
    if (y == piece.end.y) return piece.end.x;
    return piece.start.x + (y - piece.start.y) / piece.vector.y * piece.vector.x;
}
static bool IsLevel(const PathSegment & piece) { return std::abs(piece.vector.y) <= PATH_TOLERANCE; }
static bool IsSameHeight(f64 a, f64 b) { return std::abs(a - b) <= PATH_TOLERANCE; }

f64 PathTrapezoids::WallX(u32 wall, PathBuildSide side, const Coord2d & point) const {
    if (wall == PATH_ABSENT) return side == SIDE_LEFT ? -ENDLESS : ENDLESS;
    return IsLevel(pieces[wall]) ? point.x : XAt(pieces[wall], point.y);
}

void PathTrapezoids::Measure(PathBuildTrapezoid * t) const {
    for (const PathBuildSide side : {SIDE_LEFT, SIDE_RIGHT}) {
        t->topX[side] = WallX(t->walls[side], side, t->high);
        t->bottomX[side] = WallX(t->walls[side], side, t->low);
    }
}

u32 PathTrapezoids::Find(const Coord2d & point) const {
    for (u32 at = 0; at != PATH_ABSENT;) {
        const PathBuildNode & node = nodes[at];
        if (node.kind == PATH_NODE_LEAF) return node.trapezoid;
        bool isFirst;
        if (node.kind == PATH_NODE_LINE)
            isFirst = Cross(point - node.start, node.end - node.start) >= 0;
        else
            isFirst = node.start.y < point.y || (node.start.y == point.y && node.start.x <= point.x);
        at = node.children[isFirst ? 0 : 1];
    }
    return PATH_ABSENT;
}

// The ties at one height look at different ends below; outlines on the ground's lattice have many, and come out right.
bool PathTrapezoids::CrossesBottom(const PathSegment & s, const PathBuildTrapezoid & t) const {
    if (IsLevel(s)) return false;
    if (IsSameHeight(s.start.y, t.low.y) ? s.start.x <= t.low.x : s.start.y < t.low.y) return false;
    if (IsSameHeight(s.end.y, t.low.y) ? s.end.x >= t.low.x : s.end.y > t.low.y) return false;
    const f64 x = XAt(s, t.low.y);
    return x >= t.bottomX[SIDE_LEFT] - PATH_TOLERANCE && x <= t.bottomX[SIDE_RIGHT] + PATH_TOLERANCE;
}

bool PathTrapezoids::CrossesTop(const PathSegment & s, const PathBuildTrapezoid & t) const {
    if (IsLevel(s)) return false;
    if (IsSameHeight(s.end.y, t.high.y) ? s.end.x >= t.high.x : s.start.y < t.high.y) return false;
    if (IsSameHeight(s.start.y, t.high.y) ? s.end.x <= t.high.x : s.end.y > t.high.y) return false;
    const f64 x = XAt(s, t.high.y);
    return x >= t.topX[SIDE_LEFT] - PATH_TOLERANCE && x <= t.topX[SIDE_RIGHT] + PATH_TOLERANCE;
}

bool PathTrapezoids::HoldsStart(const PathSegment & s, const PathBuildTrapezoid & t) const {
    const Coord2d & a = s.start;
    if (!(a.y < t.high.y)) return false;
    if (IsSameHeight(a.y, t.low.y) ? a.x < t.low.x : a.y < t.low.y) return false;
    const auto side = [&](u32 wall) {
        return Cross(a - pieces[wall].start, pieces[wall].vector);
    };  // above 0: left
    return (t.walls[SIDE_LEFT] == PATH_ABSENT || side(t.walls[SIDE_LEFT]) <= 0) &&
           (t.walls[SIDE_RIGHT] == PATH_ABSENT || side(t.walls[SIDE_RIGHT]) >= 0);
}

// --- Cutting ----------------------------------------------------------------------------------------

// In the links of a trapezoid, one or two others take a place; either may be absent.
void PathTrapezoids::Replace(u32 (PathBuildTrapezoid::*links)[2], u32 trapezoid, u32 previous, u32 first,
                             u32 second) {
    u32(&present)[2] = trapezoids[trapezoid].*links;
    u32 result[4];
    u32 count = 0;
    for (const u32 each : present) {
        if (each == PATH_ABSENT) continue;
        if (each != previous) {
            result[count++] = each;
            continue;
        }
        if (first != PATH_ABSENT) result[count++] = first;
        if (second != PATH_ABSENT) result[count++] = second;
    }
    m_isBroken |= count > 2;
    for (u32 i = 0; i < 2; ++i) present[i] = i < count ? result[i] : PATH_ABSENT;
}

void PathTrapezoids::Split(u32 trapezoid, const Coord2d & point, u32 * upper, u32 * lower) {
    const PathBuildTrapezoid previous = trapezoids[trapezoid];
    PathBuildTrapezoid high = previous, low = previous;
    high.low = low.high = point;
    *upper = AddTrapezoid(high);
    *lower = AddTrapezoid(low);
    for (u32 i = 0; i < 2; ++i) {
        trapezoids[*upper].below[i] = i ? PATH_ABSENT : *lower;
        trapezoids[*lower].above[i] = i ? PATH_ABSENT : *upper;
        if (previous.above[i] != PATH_ABSENT)
            Replace(&PathBuildTrapezoid::below, previous.above[i], trapezoid, *upper, PATH_ABSENT);
        if (previous.below[i] != PATH_ABSENT)
            Replace(&PathBuildTrapezoid::above, previous.below[i], trapezoid, *lower, PATH_ABSENT);
    }
    nodes[previous.leaf] = {
        PATH_NODE_POINT, point, point, {trapezoids[*upper].leaf, trapezoids[*lower].leaf}, PATH_ABSENT};
    trapezoids[trapezoid].isDead = true;
}

// The next trapezoid on the way to a piece's end.
u32 PathTrapezoids::Step(const PathSegment & piece, u32 from, bool isUpward) const {
    const u32(&links)[2] = isUpward ? trapezoids[from].above : trapezoids[from].below;
    const auto isNear = [&](u32 t) {
        return isUpward ? CrossesBottom(piece, trapezoids[t]) : CrossesTop(piece, trapezoids[t]);
    };
    const auto isFar = [&](u32 t) {
        return isUpward ? CrossesTop(piece, trapezoids[t]) : CrossesBottom(piece, trapezoids[t]);
    };
    const auto holds = [&](u32 t) { return HoldsStart(piece, trapezoids[t]); };
    for (const u32 each : links)
        if (each != PATH_ABSENT && isNear(each)) return each;
    for (const u32 each : links)
        if (each != PATH_ABSENT && isFar(each)) return each;
    for (const u32 each : links)
        if (each != PATH_ABSENT && holds(each)) return each;
    return PATH_ABSENT;
}

constexpr f64 FROM_END = 0.1;  // of the piece: there it surely lies within a trapezoid that it cuts

u32 PathTrapezoids::FindUpperEnd(const PathSegment & piece) const {
    const Coord2d & a = piece.start;
    u32 at = Find(a + piece.vector * FROM_END);
    for (u32 next; (next = Step(piece, at, true)) != PATH_ABSENT; at = next) {
        const Coord2d & low = trapezoids[next].low;
        if (!(IsSameHeight(low.y, a.y) ? low.x < a.x : low.y <= a.y)) break;
    }
    return at;
}

u32 PathTrapezoids::FindLowerEnd(const PathSegment & piece) const {
    const Coord2d & b = piece.end;
    u32 at = Find(b - piece.vector * FROM_END);
    for (u32 next; (next = Step(piece, at, false)) != PATH_ABSENT; at = next) {
        const Coord2d & high = trapezoids[next].high;
        if (!(IsSameHeight(high.y, b.y) ? high.x > b.x : high.y >= b.y)) break;
    }
    return at;
}

bool PathTrapezoids::CollectRun(const PathSegment & piece, u32 lowest) {
    m_run.Clear();
    for (u32 at = lowest;;) {
        if (at == PATH_ABSENT || m_run.Count() > trapezoids.Count()) return false;
        m_run.Add({at, {PATH_ABSENT, PATH_ABSENT}});
        const PathBuildTrapezoid & t = trapezoids[at];
        if (IsSameHeight(t.high.y, piece.start.y) && t.high.x >= piece.start.x) return true;
        const bool isFirst = t.above[1] == PATH_ABSENT ||
                             (t.above[0] != PATH_ABSENT && CrossesBottom(piece, trapezoids[t.above[0]]));
        at = t.above[isFirst ? 0 : 1];
    }
}

void PathTrapezoids::CutRun(u32 wall) {
    for (Run & run : m_run) {
        for (const PathBuildSide side : {SIDE_LEFT, SIDE_RIGHT}) {
            PathBuildTrapezoid part = trapezoids[run.previous];
            part.walls[side == SIDE_LEFT ? SIDE_RIGHT : SIDE_LEFT] = wall;
            for (u32 i = 0; i < 2; ++i) part.above[i] = part.below[i] = PATH_ABSENT;
            run.parts[side] = AddTrapezoid(part);
        }
    }
}

// Where the run ends, its parts share the neighbours. One that ends in a point there has none.
void PathTrapezoids::LinkEnd(const Run & run, bool isTop) {
    const auto links = isTop ? &PathBuildTrapezoid::above : &PathBuildTrapezoid::below;
    const auto back = isTop ? &PathBuildTrapezoid::below : &PathBuildTrapezoid::above;
    const u32 beyond[2] = {(trapezoids[run.previous].*links)[0], (trapezoids[run.previous].*links)[1]};
    bool isWide[SIDES];
    for (const PathBuildSide side : {SIDE_LEFT, SIDE_RIGHT}) {
        const PathBuildTrapezoid & part = trapezoids[run.parts[side]];
        const auto & x = isTop ? part.topX : part.bottomX;
        isWide[side] = !(x[SIDE_RIGHT] - x[SIDE_LEFT] <= PATH_TOLERANCE);
    }
    u32 touching[2][SIDES];  // of each neighbour: the parts that it touches
    for (u32 i = 0; i < 2; ++i)
        for (const PathBuildSide side : {SIDE_LEFT, SIDE_RIGHT})
            touching[i][side] = isWide[side] ? run.parts[side] : PATH_ABSENT;
    if (isWide[SIDE_LEFT] && isWide[SIDE_RIGHT] && beyond[1] != PATH_ABSENT) {
        touching[0][SIDE_RIGHT] = PATH_ABSENT;
        touching[1][SIDE_LEFT] = PATH_ABSENT;
    }
    for (u32 i = 0; i < 2; ++i) {
        if (beyond[i] == PATH_ABSENT) continue;
        Replace(back, beyond[i], run.previous, touching[i][SIDE_LEFT], touching[i][SIDE_RIGHT]);
        for (const u32 part : touching[i]) {
            if (part == PATH_ABSENT) continue;
            u32(&own)[2] = trapezoids[part].*links;
            own[own[0] == PATH_ABSENT ? 0 : 1] = beyond[i];
        }
    }
}

// Parts of one side follow each other. What else lies beyond a border falls to the side that it is on.
void PathTrapezoids::LinkRun() {
    const auto link = [&](const Run & from, const Run & to, u32(PathBuildTrapezoid::* links)[2],
                          u32(PathBuildTrapezoid::* back)[2]) {
        const u32 previous[2] = {(trapezoids[from.previous].*links)[0],
                                 (trapezoids[from.previous].*links)[1]};
        for (const PathBuildSide side : {SIDE_LEFT, SIDE_RIGHT})
            (trapezoids[from.parts[side]].*links)[0] = to.parts[side];
        if (previous[1] == PATH_ABSENT) return;
        const PathBuildSide side =
            previous[1] == to.previous ? SIDE_LEFT : SIDE_RIGHT;  // of the other neighbour
        const u32 other = previous[side == SIDE_LEFT ? 0 : 1];
        u32(&own)[2] = trapezoids[from.parts[side]].*links;
        own[0] = side == SIDE_LEFT ? other : to.parts[side];
        own[1] = side == SIDE_LEFT ? to.parts[side] : other;
        Replace(back, other, from.previous, from.parts[side], PATH_ABSENT);
    };
    for (u32 i = 0; i + 1 < m_run.Count(); ++i) {
        link(m_run[i], m_run[i + 1], &PathBuildTrapezoid::above, &PathBuildTrapezoid::below);
        link(m_run[i + 1], m_run[i], &PathBuildTrapezoid::below, &PathBuildTrapezoid::above);
    }
    LinkEnd(m_run[0], false);
    LinkEnd(m_run.Top(), true);
}

// Two parts between the same walls become one, when nothing else lies between them.
bool PathTrapezoids::Join(u32 lower, u32 upper) {
    PathBuildTrapezoid & low = trapezoids[lower];
    const PathBuildTrapezoid & high = trapezoids[upper];
    for (u32 i = 0; i < SIDES; ++i)
        if (low.walls[i] != high.walls[i]) return false;
    if (low.above[0] != upper || low.above[1] != PATH_ABSENT) return false;
    if (high.below[0] != lower || high.below[1] != PATH_ABSENT) return false;
    low.high = high.high;
    for (u32 i = 0; i < 2; ++i) {
        low.topX[i] = high.topX[i];
        low.above[i] = high.above[i];
        if (high.above[i] != PATH_ABSENT)
            Replace(&PathBuildTrapezoid::below, high.above[i], upper, lower, PATH_ABSENT);
    }
    trapezoids[upper].isDead = true;
    return true;
}

void PathTrapezoids::GrowTree(const PathSegment & line) {
    for (u32 i = 0; i < m_run.Count(); ++i) {
        Run & run = m_run[i];
        if (i)
            for (u32 side = 0; side < SIDES; ++side)
                if (Join(m_run[i - 1].parts[side], run.parts[side]))
                    run.parts[side] = m_run[i - 1].parts[side];
        nodes[trapezoids[run.previous].leaf] = {
            PATH_NODE_LINE,
            line.start,
            line.end,
            {trapezoids[run.parts[SIDE_LEFT]].leaf, trapezoids[run.parts[SIDE_RIGHT]].leaf},
            PATH_ABSENT};
        trapezoids[run.previous].isDead = true;
    }
}

bool PathTrapezoids::Insert(const PathSegment & piece, const PathSegment & line) {
    u32 upper, lower;
    const u32 top = FindUpperEnd(piece);
    if (trapezoids[top].high != piece.start) Split(top, piece.start, &upper, &lower);
    u32 lowest = FindLowerEnd(piece);
    if (trapezoids[lowest].low != piece.end) {
        Split(lowest, piece.end, &upper, &lower);
        lowest = upper;
    }
    if (!CollectRun(piece, lowest)) return false;
    CutRun(pieces.Add(piece));
    LinkRun();
    GrowTree(line);
    return !m_isBroken;
}
