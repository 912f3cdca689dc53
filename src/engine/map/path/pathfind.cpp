// Finds shortest paths: A* over trapezoids, then the funnel algorithm, which pulls the path tight.
#include "base/rtl/log.h"
#include "engine/map/path/pathint.h"
#include <cmath>
#include <limits>

namespace {
struct Segment {  // common part of two trapezoids' edges
    Coord2f a;
    Coord2f b;
};
enum NeighbourPosition : bool {
    BELOW,
    ABOVE,
};
}  // namespace

static f32 Clamp(f32 value, f32 low, f32 high) { return MathMin(MathMax(value, low), high); }

// Common part of a horizontal edge, from left to right.
static Segment GetSharedEdge(const PathTrapezoid & from, const PathTrapezoid & to,
                             NeighbourPosition position) {
    if (position == ABOVE)
        return {{MathMax(from.topLeft, to.bottomLeft), from.top},
                {MathMin(from.topRight, to.bottomRight), from.top}};
    return {{MathMax(from.bottomLeft, to.topLeft), from.bottom},
            {MathMin(from.bottomRight, to.topRight), from.bottom}};
}

// Common part of two walls with a portal between them, from top to bottom.
static Segment GetSharedWall(const PathTrapezoid & from, const PathTrapezoid & to, PathWall wall) {
    const bool isLeft = wall == PATH_LEFT;
    const Coord2f fromTop = {isLeft ? from.topLeft : from.topRight, from.top};
    const Coord2f fromBottom = {isLeft ? from.bottomLeft : from.bottomRight, from.bottom};
    const Coord2f toTop = {isLeft ? to.topRight : to.topLeft, to.top};
    const Coord2f toBottom = {isLeft ? to.bottomRight : to.bottomLeft, to.bottom};
    return {to.top <= from.top ? toTop : fromTop, from.bottom <= to.bottom ? toBottom : fromBottom};
}

// --- A* ---------------------------------------------------------------------------------------------

namespace {
class PathSearch {
public:
    PathSearch(PathState * path, const Coord2f & goal, u32 goalTrapezoid, f32 maxLength)
        : m_path(*path), m_goal(goal), m_goalTrapezoid(goalTrapezoid), m_maxCost(maxLength),
          m_searchId(++path->lastSearchId) {}
    ~PathSearch() {
        while (!m_path.openNodes.IsEmpty())
            m_path.openNodes.Remove(m_path.openNodes.At(m_path.openNodes.Count() - 1));
    }

    // Returns the last trapezoid of the path, or PATH_NONE. This is normally the goal's trapezoid, else another one
    // that contains the goal. The path is stored in PathSearchNode::next.
    u32 FindGoal(const Coord2f & start, u32 startTrapezoid);

private:
    u32 GetIndex(const PathSearchNode * node) const {
        return static_cast<u32>(node - m_path.searchNodes.Data());
    }
    bool IsClosed(u32 trapezoid) const {
        const PathSearchNode & node = m_path.searchNodes[trapezoid];
        return node.searchId == m_searchId && node.isClosed;
    }
    u32 LinkNodesForward(u32 last);
    void CrossHorizontalEdge(u32 from, u32 to, NeighbourPosition neighbourPosition);
    void CrossPortal(u32 from, PathWall wall);
    f32 EstimateDistanceToGoal(const PathTrapezoid & trapezoid) const;
    void UpdateNode(u32 from, u32 to, const Coord2f & entry);

    PathState & m_path;
    Coord2f m_goal;
    u32 m_goalTrapezoid;
    f32 m_maxCost;
    u32 m_searchId;
};
}  // namespace

u32 PathSearch::FindGoal(const Coord2f & start, u32 startTrapezoid) {
    PathSearchNode & startNode = m_path.searchNodes[startTrapezoid];
    startNode = {.link = {},
                 .searchId = m_searchId,
                 .cost = 0,
                 .entry = start,
                 .previous = PATH_NONE,
                 .next = PATH_NONE,
                 .isClosed = false};
    m_path.openNodes.Insert(&startNode, 0);

    u32 nearest = PATH_NONE;
    f32 nearestDistance = std::numeric_limits<f32>::infinity();
    while (PathSearchNode * node = m_path.openNodes.PopHead()) {
        node->isClosed = true;
        const u32 current = GetIndex(node);
        if (current == m_goalTrapezoid) return LinkNodesForward(current);
        const PathTrapezoid & trapezoid = m_path.trapezoids[current];
        const f32 distance = PathDistanceSq(trapezoid, m_goal);
        if (distance < nearestDistance) {
            nearest = current;
            nearestDistance = distance;
        }
        for (const u32 above : trapezoid.above) CrossHorizontalEdge(current, above, ABOVE);
        for (const u32 below : trapezoid.below) CrossHorizontalEdge(current, below, BELOW);
        CrossPortal(current, PATH_LEFT);
        CrossPortal(current, PATH_RIGHT);
    }
    // The goal has the wrong plane, or its plane is closed.
    if (nearest != PATH_NONE && PathContains(m_path.trapezoids[nearest], m_goal))
        return LinkNodesForward(nearest);
    return PATH_NONE;
}

u32 PathSearch::LinkNodesForward(u32 last) {
    for (u32 current = last, next = PATH_NONE; current != PATH_NONE;) {
        m_path.searchNodes[current].next = next;
        next = current;
        current = m_path.searchNodes[current].previous;
    }
    return last;
}

// Entry point on an edge that the direct line to the goal does not cross: mainly the point nearest to the position.
static f32 ChooseEntryPosition(f32 nearPosition, f32 nearGoal) {
    constexpr f32 POSITION_WEIGHT = 0.9f;
    return POSITION_WEIGHT * nearPosition + (1 - POSITION_WEIGHT) * nearGoal;
}

void PathSearch::CrossHorizontalEdge(u32 from, u32 to, NeighbourPosition neighbourPosition) {
    if (to == PATH_NONE || IsClosed(to)) return;
    const Segment border = GetSharedEdge(m_path.trapezoids[from], m_path.trapezoids[to], neighbourPosition);
    const Coord2f position = m_path.searchNodes[from].entry;
    const f32 y = border.a.y, left = border.a.x, right = border.b.x;
    const f32 t = position.y == m_goal.y ? -1 : (y - position.y) * MathFastRecip(m_goal.y - position.y);
    const f32 x = t >= 0 ? Clamp(position.x + (m_goal.x - position.x) * t, left, right)
                         : ChooseEntryPosition(Clamp(position.x, left, right), Clamp(m_goal.x, left, right));
    UpdateNode(from, to, {x, y});
}

void PathSearch::CrossPortal(u32 from, PathWall wall) {
    const u32 index = m_path.trapezoids[from].portals[wall];
    if (index == PATH_NONE || m_path.portals[index].flags & PATH_PORTAL_CLOSED ||
        !PathIsPortalOpen(m_path, index))
        return;
    const PathPortal & oppositePortal = m_path.portals[m_path.portals[index].pair];
    for (u32 i = 0; i < oppositePortal.trapezoidCount; ++i) {
        const u32 to = m_path.portalTrapezoids[oppositePortal.firstTrapezoid + i];
        if (IsClosed(to)) continue;
        const Segment border = GetSharedWall(m_path.trapezoids[from], m_path.trapezoids[to], wall);
        if (border.b.y > border.a.y) continue;  // the trapezoids are at different parts of the portal
        const Coord2f position = m_path.searchNodes[from].entry;
        const Coord2f edge = {border.b.x - border.a.x, border.b.y - border.a.y};
        f32 edgeFraction, goalFraction;
        if (!MathLineIntersect(border.a, edge, position, {m_goal.x - position.x, m_goal.y - position.y},
                               &edgeFraction, &goalFraction) ||
            edgeFraction < 0) {
            const f32 lengthSq = edge.x * edge.x + edge.y * edge.y;
            const auto project = [&](const Coord2f & point) {
                const f32 along = (point.x - border.a.x) * edge.x + (point.y - border.a.y) * edge.y;
                return lengthSq ? Clamp(along * MathFastRecip(lengthSq), 0, 1) : 0;
            };
            edgeFraction = ChooseEntryPosition(project(position), project(m_goal));
        }
        edgeFraction = MathMin(edgeFraction, 1);
        UpdateNode(from, to, {border.a.x + edge.x * edgeFraction, border.a.y + edge.y * edgeFraction});
    }
}

// Lower bound for the remaining distance, from the nearer horizontal edge.
f32 PathSearch::EstimateDistanceToGoal(const PathTrapezoid & trapezoid) const {
    const auto distance = [&](f32 left, f32 right, f32 y) {
        const f32 dx = m_goal.x - Clamp(m_goal.x, left, right), dy = m_goal.y - y;
        return MathFastSqrt(dx * dx + dy * dy);
    };
    const f32 minDistance = MathMin(distance(trapezoid.bottomLeft, trapezoid.bottomRight, trapezoid.bottom),
                                    distance(trapezoid.topLeft, trapezoid.topRight, trapezoid.top));
    // Slightly prefers trapezoids at the height of the goal.
    return m_goal.y >= trapezoid.bottom && m_goal.y <= trapezoid.top ? minDistance - 0.01f : minDistance;
}

// Adds a trapezoid to the open nodes, or updates it if the new path is shorter.
void PathSearch::UpdateNode(u32 from, u32 to, const Coord2f & entry) {
    const PathSearchNode & fromNode = m_path.searchNodes[from];
    const f32 dx = entry.x - fromNode.entry.x, dy = entry.y - fromNode.entry.y;
    const f32 cost = fromNode.cost + MathFastSqrt(dx * dx + dy * dy);
    if (!(m_maxCost > cost)) return;
    const f32 estimatedCost = cost + EstimateDistanceToGoal(m_path.trapezoids[to]);
    PathSearchNode & node = m_path.searchNodes[to];
    if (node.searchId == m_searchId) {
        if (estimatedCost > m_path.openNodes.GetKey(&node)) return;
        m_path.openNodes.Remove(&node);
    }
    node = {.link = {},
            .searchId = m_searchId,
            .cost = cost,
            .entry = entry,
            .previous = from,
            .next = PATH_NONE,
            .isClosed = false};
    m_path.openNodes.Insert(&node, estimatedCost);
}

// --- Funnel algorithm -------------------------------------------------------------------------------
//
// The funnel has its apex at the last corner of the path. Its sides lead to the leftmost and rightmost points that
// are visible through all edges since then. When the sides cross, the path has a corner at the nearer side's end.

namespace {
struct PortalCrossing {  // a portal between two corners of the path
    Segment border;
    u32 trapezoid;  // trapezoid behind the portal
};
struct FunnelSide {
    Coord2f point;
    u32 trapezoid;      // trapezoid behind the edge that the point belongs to
    u32 crossingCount;  // number of m_crossings before the point
    Coord2f vector;     // relative to the apex
};

class PathFunnel {
public:
    PathFunnel(PathState * path, u32 maxCount, MapPos * points)
        : m_path(*path), m_maxCount(maxCount), m_points(points) {}
    u32 BuildPath(const Coord2f & start, u32 startTrapezoid, const Coord2f & goal, u32 goalTrapezoid);

private:
    bool FindBorder(u32 from, u32 to, Segment * border);
    void AddCorner(const FunnelSide & corner);
    void AddLineTo(const Coord2f & point, u32 trapezoid);
    void AddPoint(const Coord2f & point, u32 trapezoid);

    PathState & m_path;
    u32 m_maxCount;
    MapPos * m_points;
    u32 m_count = 0;
    Coord2f m_apex = {};
    FunnelSide m_left = {};
    FunnelSide m_right = {};
    MapPos m_last = {std::numeric_limits<f32>::infinity(), std::numeric_limits<f32>::infinity(), PATH_NONE};
    TArray<PortalCrossing> m_crossings;
};
}  // namespace

// Returns a positive number if a is to the right of b, and 0 if they are almost parallel.
static f32 CrossWithTolerance(const Coord2f & a, const Coord2f & b) {
    constexpr f32 TOLERANCE = 0.01f;
    const f32 cross = a.x * b.y - a.y * b.x;
    if (std::abs(cross) < TOLERANCE) return 0;
    if (std::abs(cross) >= 1) return cross;
    const f32 sine = cross / (std::sqrt(a.x * a.x + a.y * a.y) * std::sqrt(b.x * b.x + b.y * b.y));
    return std::abs(sine) <= TOLERANCE ? 0 : cross;
}

static bool IsPortalOfTrapezoid(const PathState & path, u32 portal, u32 trapezoid) {
    const PathPortal & entry = path.portals[portal];
    const u32 * first = path.portalTrapezoids.Data() + entry.firstTrapezoid;
    return std::find(first, first + entry.trapezoidCount, trapezoid) != first + entry.trapezoidCount;
}

// Finds the common edge of two consecutive trapezoids. From the walker's view, a is its left end and b its right end.
bool PathFunnel::FindBorder(u32 from, u32 to, Segment * border) {
    const PathTrapezoid & fromTrapezoid = m_path.trapezoids[from];
    const PathTrapezoid & toTrapezoid = m_path.trapezoids[to];
    if (fromTrapezoid.above[0] == to || fromTrapezoid.above[1] == to) {
        *border = GetSharedEdge(fromTrapezoid, toTrapezoid, ABOVE);
        return true;
    }
    if (fromTrapezoid.below[0] == to || fromTrapezoid.below[1] == to) {
        *border = GetSharedEdge(fromTrapezoid, toTrapezoid, BELOW);
        std::swap(border->a, border->b);
        return true;
    }
    for (const PathWall wall : {PATH_RIGHT, PATH_LEFT}) {
        const u32 portal = fromTrapezoid.portals[wall];
        if (portal == PATH_NONE || m_path.portals[portal].pair == PATH_NONE) continue;
        if (!IsPortalOfTrapezoid(m_path, m_path.portals[portal].pair, to)) continue;
        *border = GetSharedWall(fromTrapezoid, toTrapezoid, wall);
        m_crossings.Add({*border, to});
        if (wall == PATH_LEFT) std::swap(border->a, border->b);
        return true;
    }
    return false;
}

u32 PathFunnel::BuildPath(const Coord2f & start, u32 startTrapezoid, const Coord2f & goal,
                          u32 goalTrapezoid) {
    constexpr u32 MAX_STEPS = 20000;  // prevents endless loops on damaged maps
    m_apex = start;
    m_left = m_right = {.point = start, .trapezoid = startTrapezoid, .crossingCount = 0, .vector = {}};
    u32 trapezoid = startTrapezoid;
    for (u32 i = 0; i < MAX_STEPS; ++i) {
        const u32 next = trapezoid == goalTrapezoid ? PATH_NONE : m_path.searchNodes[trapezoid].next;
        Segment border = {goal, goal};
        if (next == PATH_NONE) {
            const Coord2f delta = {goal.x - m_apex.x, goal.y - m_apex.y};
            const bool isLeftOfFunnel = CrossWithTolerance(delta, m_left.vector) < 0;
            if (!isLeftOfFunnel && !(CrossWithTolerance(delta, m_right.vector) > 0)) {
                AddLineTo(goal, trapezoid);
                return m_count;
            }
            AddCorner(isLeftOfFunnel ? m_left : m_right);
            trapezoid = m_left.trapezoid;
            continue;
        }
        if (!FindBorder(trapezoid, next, &border)) {
            if (!MapIsPlayback()) LogMsg(LOG_NOTICE, "Next pathing trapezoid not found");
            return m_count;
        }
        FunnelSide left = m_left, right = m_right;
        const auto narrowSide = [&](FunnelSide * side, const Coord2f & point, f32 sign) {
            const Coord2f vector = {point.x - m_apex.x, point.y - m_apex.y};
            if (CrossWithTolerance(vector, side->vector) * sign >= 0)
                *side = {point, next, m_crossings.Count(), vector};
        };
        narrowSide(&left, border.a, 1);
        narrowSide(&right, border.b, -1);
        const bool isFunnelOpen =
            m_left.vector == Coord2f{0, 0} || !(CrossWithTolerance(left.vector, right.vector) > 0);
        if (isFunnelOpen) {
            m_left = left;
            m_right = right;
            trapezoid = next;
            continue;
        }
        const bool isLeftMoved = left.point != m_left.point, isRightMoved = right.point != m_right.point;
        bool isLeftCorner = !isLeftMoved;
        if (isLeftMoved && isRightMoved) {
            const auto lengthSq = [](const Coord2f & v) { return v.x * v.x + v.y * v.y; };
            isLeftCorner = lengthSq(right.vector) > lengthSq(left.vector);
        }
        AddCorner(isLeftCorner ? m_left : m_right);
        trapezoid = m_left.trapezoid;
    }
    if (!MapIsPlayback())
        LogMsg(LOG_NOTICE, "PathFind: map=%d (0x%x,0x%x,%d) (0x%08x,0x%08x,%d)", MapGetId(),
               std::bit_cast<u32>(start.x), std::bit_cast<u32>(start.y),
               m_path.trapezoids[startTrapezoid].plane, std::bit_cast<u32>(goal.x),
               std::bit_cast<u32>(goal.y), m_path.trapezoids[goalTrapezoid].plane);
    return m_count;
}

void PathFunnel::AddCorner(const FunnelSide & corner) {
    const FunnelSide apex = {
        .point = corner.point, .trapezoid = corner.trapezoid, .crossingCount = 0, .vector = {}};
    m_crossings.SetCount(corner.crossingCount);
    AddLineTo(apex.point, apex.trapezoid);
    m_left = m_right = apex;
}

// Adds the line from the apex to a point, with a point for each portal that it crosses, since the plane changes
// there.
void PathFunnel::AddLineTo(const Coord2f & point, u32 trapezoid) {
    constexpr f32 TOLERANCE = 0.01f, MAX_PARALLEL_SINE = 0.001f;
    const Coord2f delta = {point.x - m_apex.x, point.y - m_apex.y};
    for (const PortalCrossing & crossing : m_crossings) {
        const Segment & border = crossing.border;
        const Coord2f edge = {border.b.x - border.a.x, border.b.y - border.a.y};
        const f32 cross = delta.x * edge.y - delta.y * edge.x;
        const f32 lengthProduct = std::hypot(delta.x, delta.y) * std::hypot(edge.x, edge.y);
        f32 lineFraction, edgeFraction;
        // A line along a portal leaves it at its end.
        if (std::abs(cross) <= MAX_PARALLEL_SINE * lengthProduct)
            MathDistSqPointSegment2T(point, border.a, border.b, &edgeFraction);
        else
            MathLineIntersect(m_apex, delta, border.a, edge, &lineFraction, &edgeFraction);
        if (!(edgeFraction >= -TOLERANCE)) edgeFraction = 0;  // also if the edge has no length
        if (edgeFraction > 1 + TOLERANCE) edgeFraction = 1;
        AddPoint({border.a.x + edge.x * edgeFraction, border.a.y + edge.y * edgeFraction},
                 crossing.trapezoid);
    }
    m_crossings.Clear();
    AddPoint(point, trapezoid);
    m_apex = point;
}

void PathFunnel::AddPoint(const Coord2f & point, u32 trapezoid) {
    const MapPos pos = PathMakePos(m_path, point, trapezoid);
    if (pos.x == m_last.x && pos.y == m_last.y && pos.plane == m_last.plane) return;
    m_last = pos;
    if (m_count == m_maxCount) return;
    const bool isSamePosition =
        m_count && m_points[m_count - 1].x == pos.x && m_points[m_count - 1].y == pos.y;
    m_points[isSamePosition ? m_count - 1 : m_count++] = pos;
}

void PathFind(PathState * path, const MapPos & from, const MapPos & to, f32 maxLength, u32 maxCount,
              u32 * count, MapPos * points) {
    *count = 0;
    const u32 startTrapezoid = PathFindNearestTrapezoid(path, from);
    if (startTrapezoid == PATH_NONE) return;
    Coord2f goal;
    const u32 goalTrapezoid = PathLocate(path, to, &goal);
    if (goalTrapezoid == startTrapezoid) {
        points[0] = PathMakePos(*path, goal, startTrapezoid);
        *count = 1;
        return;
    }
    const Coord2f origin = {from.x, from.y};
    const u32 endTrapezoid =
        PathSearch(path, goal, goalTrapezoid, maxLength).FindGoal(origin, startTrapezoid);
    if (endTrapezoid != PATH_NONE) {
        *count = PathFunnel(path, maxCount, points).BuildPath(origin, startTrapezoid, goal, endTrapezoid);
        return;
    }
    const Coord2f delta = {goal.x - from.x, goal.y - from.y};
    const f32 lengthSq = delta.x * delta.x + delta.y * delta.y;
    if (!(lengthSq > 0 && lengthSq < std::numeric_limits<f32>::infinity())) return;
    const f32 scale = MathFastRecipSqrt(lengthSq);
    PathWalk(path, from, {delta.x * scale, delta.y * scale}, maxLength, MAP_STOP_AT_WALL, maxCount, count,
             points);
}
