// The shortest way: a search over trapezoids, best guess first, then a string through their borders, pulled tight.
#include "base/rtl/log.h"
#include "engine/map/path/pathint.h"
#include <cmath>
#include <limits>

namespace {
struct Stretch {  // what two trapezoids share of a border
    Coord2f a;
    Coord2f b;
};
}  // namespace

static f32 Clamp(f32 value, f32 low, f32 high) { return MathMin(MathMax(value, low), high); }

// Of a level border, from its left end to its right one.
static Stretch SharedLevel(const PathTrapezoid & from, const PathTrapezoid & to, bool isAbove) {
    if (isAbove)
        return {{MathMax(from.topLeft, to.bottomLeft), from.top},
                {MathMin(from.topRight, to.bottomRight), from.top}};
    return {{MathMax(from.bottomLeft, to.topLeft), from.bottom},
            {MathMin(from.bottomRight, to.topRight), from.bottom}};
}

// Of a portal in a wall, from its top to its bottom; the other trapezoid touches it with its opposite wall.
static Stretch SharedWall(const PathTrapezoid & from, const PathTrapezoid & to, PathWall wall) {
    const bool isLeft = wall == PATH_LEFT;
    const Coord2f ownTop = {isLeft ? from.topLeft : from.topRight, from.top};
    const Coord2f ownBottom = {isLeft ? from.bottomLeft : from.bottomRight, from.bottom};
    const Coord2f farTop = {isLeft ? to.topRight : to.topLeft, to.top};
    const Coord2f farBottom = {isLeft ? to.bottomRight : to.bottomLeft, to.bottom};
    return {to.top <= from.top ? farTop : ownTop, from.bottom <= to.bottom ? farBottom : ownBottom};
}

// --- The search -------------------------------------------------------------------------------------

namespace {
class PathSearch {
public:
    PathSearch(PathState * path, const Coord2f & goal, u32 goalTrapezoid, f32 limit)
        : m_path(*path), m_goal(goal), m_goalTrapezoid(goalTrapezoid), m_limit(limit),
          m_query(++path->query) {}
    ~PathSearch() {
        while (!m_path.open.IsEmpty()) m_path.open.Remove(m_path.open.At(m_path.open.Count() - 1));
    }

    // Leaves the way in the steps' `to`. Gives the trapezoid where it ends: the goal's, or another one that holds the
    // goal; else PATH_NONE.
    u32 Run(const Coord2f & start, u32 startTrapezoid);

private:
    u32 IndexOf(const PathStep * step) const { return static_cast<u32>(step - m_path.steps.Data()); }
    bool IsClosed(u32 trapezoid) const {
        const PathStep & step = m_path.steps[trapezoid];
        return step.query == m_query && step.isClosed;
    }
    u32 TurnAround(u32 last);
    void CrossLevel(u32 from, u32 to, bool isAbove);
    void CrossPortal(u32 from, PathWall wall);
    f32 Estimate(const PathTrapezoid & trapezoid) const;
    void Offer(u32 from, u32 to, const Coord2f & entry);

    PathState & m_path;
    Coord2f m_goal;
    u32 m_goalTrapezoid;
    f32 m_limit;
    u32 m_query;
};
}  // namespace

u32 PathSearch::Run(const Coord2f & start, u32 startTrapezoid) {
    PathStep & first = m_path.steps[startTrapezoid];
    first = {{}, m_query, 0, start, PATH_NONE, PATH_NONE, false};
    m_path.open.Insert(&first, 0);

    u32 nearest = PATH_NONE;
    f32 nearestDistance = std::numeric_limits<f32>::infinity();
    while (PathStep * step = m_path.open.PopHead()) {
        step->isClosed = true;
        const u32 at = IndexOf(step);
        if (at == m_goalTrapezoid) return TurnAround(at);
        const PathTrapezoid & trapezoid = m_path.trapezoids[at];
        const f32 distance = PathDistanceSq(trapezoid, m_goal);
        if (distance < nearestDistance) {
            nearest = at;
            nearestDistance = distance;
        }
        for (const u32 above : trapezoid.above) CrossLevel(at, above, true);
        for (const u32 below : trapezoid.below) CrossLevel(at, below, false);
        CrossPortal(at, PATH_LEFT);
        CrossPortal(at, PATH_RIGHT);
    }
    // The place was named on the wrong plane, or on one that is shut.
    if (nearest != PATH_NONE && PathContains(m_path.trapezoids[nearest], m_goal)) return TurnAround(nearest);
    return PATH_NONE;
}

u32 PathSearch::TurnAround(u32 last) {
    for (u32 at = last, next = PATH_NONE; at != PATH_NONE;) {
        m_path.steps[at].to = next;
        next = at;
        at = m_path.steps[at].from;
    }
    return last;
}

// Where one enters a border when neither the straight way to the goal nor anything else tells: nearer to where one is.
static f32 Between(f32 own, f32 goal) {
    constexpr f32 SHARE = 0.9f;
    return SHARE * own + (1 - SHARE) * goal;
}

void PathSearch::CrossLevel(u32 from, u32 to, bool isAbove) {
    if (to == PATH_NONE || IsClosed(to)) return;
    const Stretch border = SharedLevel(m_path.trapezoids[from], m_path.trapezoids[to], isAbove);
    const Coord2f entry = m_path.steps[from].entry;
    const f32 y = border.a.y, left = border.a.x, right = border.b.x;
    const f32 t = entry.y == m_goal.y ? -1 : (y - entry.y) * MathFastRecip(m_goal.y - entry.y);
    const f32 x = t >= 0 ? Clamp(entry.x + (m_goal.x - entry.x) * t, left, right)
                         : Between(Clamp(entry.x, left, right), Clamp(m_goal.x, left, right));
    Offer(from, to, {x, y});
}

void PathSearch::CrossPortal(u32 from, PathWall wall) {
    const u32 index = m_path.trapezoids[from].portals[wall];
    if (index == PATH_NONE || m_path.portals[index].flags & PATH_PORTAL_CLOSED || !PathCanPass(m_path, index))
        return;
    const PathPortal & pair = m_path.portals[m_path.portals[index].pair];
    for (u32 i = 0; i < pair.trapezoidCount; ++i) {
        const u32 to = m_path.portalTrapezoids[pair.firstTrapezoid + i];
        if (IsClosed(to)) continue;
        const Stretch border = SharedWall(m_path.trapezoids[from], m_path.trapezoids[to], wall);
        if (border.b.y > border.a.y) continue;  // they touch different parts of the portal
        const Coord2f entry = m_path.steps[from].entry;
        const Coord2f way = {border.b.x - border.a.x, border.b.y - border.a.y};
        f32 t, s;
        if (!MathLineIntersect(border.a, way, entry, {m_goal.x - entry.x, m_goal.y - entry.y}, &t, &s) ||
            t < 0) {
            const f32 lengthSq = way.x * way.x + way.y * way.y;
            const auto project = [&](const Coord2f & point) {
                const f32 along = (point.x - border.a.x) * way.x + (point.y - border.a.y) * way.y;
                return lengthSq ? Clamp(along * MathFastRecip(lengthSq), 0, 1) : 0;
            };
            t = Between(project(entry), project(m_goal));
        }
        t = MathMin(t, 1);
        Offer(from, to, {border.a.x + way.x * t, border.a.y + way.y * t});
    }
}

// What is left at least, from the nearer of its level borders.
f32 PathSearch::Estimate(const PathTrapezoid & t) const {
    const auto distance = [&](f32 left, f32 right, f32 y) {
        const f32 dx = m_goal.x - Clamp(m_goal.x, left, right), dy = m_goal.y - y;
        return MathFastSqrt(dx * dx + dy * dy);
    };
    const f32 least =
        MathMin(distance(t.bottomLeft, t.bottomRight, t.bottom), distance(t.topLeft, t.topRight, t.top));
    return m_goal.y >= t.bottom && m_goal.y <= t.top ? least - 0.01f : least;
}

void PathSearch::Offer(u32 from, u32 to, const Coord2f & entry) {
    const PathStep & previous = m_path.steps[from];
    const f32 dx = entry.x - previous.entry.x, dy = entry.y - previous.entry.y;
    const f32 cost = previous.cost + MathFastSqrt(dx * dx + dy * dy);
    if (!(m_limit > cost)) return;
    const f32 total = cost + Estimate(m_path.trapezoids[to]);
    PathStep & step = m_path.steps[to];
    if (step.query == m_query) {
        if (total > m_path.open.GetKey(&step)) return;
        m_path.open.Remove(&step);
    }
    step = {{}, m_query, cost, entry, from, PATH_NONE, false};
    m_path.open.Insert(&step, total);
}

// --- The way ----------------------------------------------------------------------------------------
//
// From the last corner (the apex) two lines run through the borders, as far left and as far right as all borders since
// then allow. When they cross, the way bends: the nearer end becomes the next corner.

namespace {
struct Crossing {  // a portal that lies between two corners
    Stretch border;
    u32 trapezoid;  // entered
};
struct FunnelSide {
    Coord2f point;
    u32 trapezoid;   // behind the border that the point ends
    u32 crossings;   // that lie before it
    Coord2f vector;  // from the apex
};

class PathFunnel {
public:
    PathFunnel(PathState * path, u32 maxCount, MapPos * points)
        : m_path(*path), m_max(maxCount), m_points(points) {}
    u32 Run(const Coord2f & start, u32 startTrapezoid, const Coord2f & goal, u32 goalTrapezoid);

private:
    bool FindBorder(u32 from, u32 to, Stretch * border);
    void Bend(const FunnelSide & corner);
    void Emit(const Coord2f & point, u32 trapezoid);
    void Write(const Coord2f & point, u32 trapezoid);

    PathState & m_path;
    u32 m_max;
    MapPos * m_points;
    u32 m_count = 0;
    Coord2f m_apex = {};
    FunnelSide m_left = {};
    FunnelSide m_right = {};
    MapPos m_last = {std::numeric_limits<f32>::infinity(), std::numeric_limits<f32>::infinity(), PATH_NONE};
    TArray<Crossing> m_crossings;
};
}  // namespace

// Which side of b a lies on: above 0 to its right. What is nearly in line counts as in line.
static f32 CrossSide(const Coord2f & a, const Coord2f & b) {
    constexpr f32 TOLERANCE = 0.01f;
    const f32 cross = a.x * b.y - a.y * b.x;
    if (std::abs(cross) < TOLERANCE) return 0;
    if (std::abs(cross) >= 1) return cross;
    const f32 unit = cross / (std::sqrt(a.x * a.x + a.y * a.y) * std::sqrt(b.x * b.x + b.y * b.y));
    return std::abs(unit) <= TOLERANCE ? 0 : cross;
}

static bool Touches(const PathState & path, u32 portal, u32 trapezoid) {
    const PathPortal & each = path.portals[portal];
    const u32 * first = path.portalTrapezoids.Data() + each.firstTrapezoid;
    return std::find(first, first + each.trapezoidCount, trapezoid) != first + each.trapezoidCount;
}

// As one sees it walking through: a is its left end, b its right one.
bool PathFunnel::FindBorder(u32 from, u32 to, Stretch * border) {
    const PathTrapezoid & here = m_path.trapezoids[from];
    const PathTrapezoid & there = m_path.trapezoids[to];
    if (here.above[0] == to || here.above[1] == to) {
        *border = SharedLevel(here, there, true);
        return true;
    }
    if (here.below[0] == to || here.below[1] == to) {
        *border = SharedLevel(here, there, false);
        std::swap(border->a, border->b);
        return true;
    }
    for (const PathWall wall : {PATH_RIGHT, PATH_LEFT}) {
        const u32 portal = here.portals[wall];
        if (portal == PATH_NONE || m_path.portals[portal].pair == PATH_NONE) continue;
        if (!Touches(m_path, m_path.portals[portal].pair, to)) continue;
        *border = SharedWall(here, there, wall);
        m_crossings.Add({*border, to});
        if (wall == PATH_LEFT) std::swap(border->a, border->b);
        return true;
    }
    return false;
}

u32 PathFunnel::Run(const Coord2f & start, u32 startTrapezoid, const Coord2f & goal, u32 goalTrapezoid) {
    constexpr u32 MAX_STEPS = 20000;  // a damaged map may lead in circles
    m_apex = start;
    m_left = m_right = {start, startTrapezoid, 0, {}};
    u32 at = startTrapezoid;
    for (u32 i = 0; i < MAX_STEPS; ++i) {
        const u32 next = at == goalTrapezoid ? PATH_NONE : m_path.steps[at].to;
        Stretch border = {goal, goal};
        if (next == PATH_NONE) {
            const Coord2f way = {goal.x - m_apex.x, goal.y - m_apex.y};
            const bool isBeyondLeft = CrossSide(way, m_left.vector) < 0;
            if (!isBeyondLeft && !(CrossSide(way, m_right.vector) > 0)) {
                Emit(goal, at);
                return m_count;
            }
            Bend(isBeyondLeft ? m_left : m_right);
            at = m_left.trapezoid;
            continue;
        }
        if (!FindBorder(at, next, &border)) {
            if (!MapIsPlayback()) LogMsg(LOG_NOTICE, "Next pathing trapezoid not found");
            return m_count;
        }
        FunnelSide left = m_left, right = m_right;
        const auto narrow = [&](FunnelSide * side, const Coord2f & point, f32 sign) {
            const Coord2f vector = {point.x - m_apex.x, point.y - m_apex.y};
            if (CrossSide(vector, side->vector) * sign >= 0)
                *side = {point, next, m_crossings.Count(), vector};
        };
        narrow(&left, border.a, 1);
        narrow(&right, border.b, -1);
        const bool isOpen = m_left.vector == Coord2f{0, 0} || !(CrossSide(left.vector, right.vector) > 0);
        if (isOpen) {
            m_left = left;
            m_right = right;
            at = next;
            continue;
        }
        const bool isLeftMoved = left.point != m_left.point, isRightMoved = right.point != m_right.point;
        bool isLeftCorner = !isLeftMoved;
        if (isLeftMoved && isRightMoved) {
            const auto lengthSq = [](const Coord2f & v) { return v.x * v.x + v.y * v.y; };
            isLeftCorner = lengthSq(right.vector) > lengthSq(left.vector);
        }
        Bend(isLeftCorner ? m_left : m_right);
        at = m_left.trapezoid;
    }
    if (!MapIsPlayback())
        LogMsg(LOG_NOTICE, "PathFind: map=%d (0x%x,0x%x,%d) (0x%08x,0x%08x,%d)", MapGetId(),
               std::bit_cast<u32>(start.x), std::bit_cast<u32>(start.y),
               m_path.trapezoids[startTrapezoid].plane, std::bit_cast<u32>(goal.x),
               std::bit_cast<u32>(goal.y), m_path.trapezoids[goalTrapezoid].plane);
    return m_count;
}

void PathFunnel::Bend(const FunnelSide & corner) {
    const FunnelSide at = {corner.point, corner.trapezoid, 0, {}};
    m_crossings.SetCount(corner.crossings);
    Emit(at.point, at.trapezoid);
    m_left = m_right = at;
}

// Where the straight line from the apex goes through portals, it changes planes.
void PathFunnel::Emit(const Coord2f & point, u32 trapezoid) {
    constexpr f32 TOLERANCE = 0.01f, IN_LINE = 0.001f;
    const Coord2f way = {point.x - m_apex.x, point.y - m_apex.y};
    for (const Crossing & crossing : m_crossings) {
        const Stretch & border = crossing.border;
        const Coord2f along = {border.b.x - border.a.x, border.b.y - border.a.y};
        const f32 cross = way.x * along.y - way.y * along.x;
        const f32 lengths = std::hypot(way.x, way.y) * std::hypot(along.x, along.y);
        f32 t, s;
        // Who walks along a border leaves it where he turns off.
        if (std::abs(cross) <= IN_LINE * lengths)
            MathDistSqPointSegment2T(point, border.a, border.b, &s);
        else
            MathLineIntersect(m_apex, way, border.a, along, &t, &s);
        if (!(s >= -TOLERANCE)) s = 0;  // also where the border is but a point
        if (s > 1 + TOLERANCE) s = 1;
        Write({border.a.x + along.x * s, border.a.y + along.y * s}, crossing.trapezoid);
    }
    m_crossings.Clear();
    Write(point, trapezoid);
    m_apex = point;
}

void PathFunnel::Write(const Coord2f & point, u32 trapezoid) {
    const MapPos pos = PathMakePos(m_path, point, trapezoid);
    if (pos.x == m_last.x && pos.y == m_last.y && pos.plane == m_last.plane) return;
    m_last = pos;
    if (m_count == m_max) return;
    const bool isSamePlace = m_count && m_points[m_count - 1].x == pos.x && m_points[m_count - 1].y == pos.y;
    m_points[isSamePlace ? m_count - 1 : m_count++] = pos;
}

void PathFind(PathState * path, const MapPos & from, const MapPos & to, f32 limit, u32 maxCount, u32 * count,
              MapPos * points) {
    *count = 0;
    const u32 start = PathFindNear(path, from);
    if (start == PATH_NONE) return;
    Coord2f goal;
    const u32 goalTrapezoid = PathLocate(path, to, &goal);
    if (goalTrapezoid == start) {
        points[0] = PathMakePos(*path, goal, start);
        *count = 1;
        return;
    }
    const Coord2f origin = {from.x, from.y};
    const u32 end = PathSearch(path, goal, goalTrapezoid, limit).Run(origin, start);
    if (end != PATH_NONE) {
        *count = PathFunnel(path, maxCount, points).Run(origin, start, goal, end);
        return;
    }
    const Coord2f way = {goal.x - from.x, goal.y - from.y};
    const f32 lengthSq = way.x * way.x + way.y * way.y;
    if (!(lengthSq > 0 && lengthSq < std::numeric_limits<f32>::infinity())) return;
    const f32 scale = MathFastRecipSqrt(lengthSq);
    PathWalk(path, from, {way.x * scale, way.y * scale}, limit, true, maxCount, count, points);
}
