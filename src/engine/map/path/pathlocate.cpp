// Finds the trapezoid that contains a position.
#include "base/rtl/log.h"
#include "engine/map/path/pathint.h"
#include <cmath>
#include <limits>

// Each visit pops one node and pushes at most two, so a loop among the nodes would otherwise keep
// the stack filled forever.
constexpr u32 MAX_VISITS = 49999;  // prevents endless loops in damaged trees

// The top and bottom edges themselves count as outside, the left and right edges as inside, so a
// trapezoid without height contains nothing. Example: with top 10, bottom 0, left 0 and right 8,
// the point (3, 5) gives 30 for the left edge and -50 for the right one, so it is inside.
bool PathContains(const PathTrapezoid & trapezoid, const Coord2f & point) {
    if (!(point.y > trapezoid.bottom && point.y < trapezoid.top)) return false;
    const f32 deltaY = trapezoid.bottom - trapezoid.top, y = point.y - trapezoid.top;
    // Cross products with the left and the right edge: is the point between them?
    return y * (trapezoid.bottomLeft - trapezoid.topLeft) - (point.x - trapezoid.topLeft) * deltaY >= 0 &&
           y * (trapezoid.bottomRight - trapezoid.topRight) - (point.x - trapezoid.topRight) * deltaY <= 0;
}

// Projects the point onto a-b and limits the fraction t to 0..1, so that beyond an end the
// distance to that end counts. An edge without length is treated as the point a, which avoids a
// division by zero.
static f32 DistanceSqToEdge(const Coord2f & point, const Coord2f & a, const Coord2f & b) {
    const Coord2f edge = {b.x - a.x, b.y - a.y};
    const f32 lengthSq = edge.x * edge.x + edge.y * edge.y;
    f32 x = point.x - a.x, y = point.y - a.y;
    if (lengthSq > 0) {
        const f32 t = std::clamp((x * edge.x + y * edge.y) / lengthSq, 0.0f, 1.0f);
        x -= edge.x * t;
        y -= edge.y * t;
    }
    return x * x + y * y;
}

f32 PathDistanceSq(const PathTrapezoid & trapezoid, const Coord2f & point) {
    if (PathContains(trapezoid, point)) return 0;
    const Coord2f corners[] = {{trapezoid.topLeft, trapezoid.top},
                               {trapezoid.topRight, trapezoid.top},
                               {trapezoid.bottomRight, trapezoid.bottom},
                               {trapezoid.bottomLeft, trapezoid.bottom}};
    f32 minDistanceSq = std::numeric_limits<f32>::infinity();
    for (u32 i = 0; i < 4; ++i)
        minDistanceSq = std::min(minDistanceSq, DistanceSqToEdge(point, corners[i], corners[(i + 1) % 4]));
    return minDistanceSq;
}

// Both searches keep their pending nodes in path->stack, so they cannot overlap on the same
// PathState. Clearing it drops what an earlier search left behind when it returned at its first
// match.
static bool BeginSearch(PathState * path, const MapPos & pos) {
    path->stack.Clear();
    if (pos.plane >= path->planes.Count() || !std::isfinite(pos.x) || !std::isfinite(pos.y)) return false;
    path->stack.Add(path->planes[pos.plane].rootNode);
    return true;
}

static bool IsLine(const PathTreeNode & node) { return node.vector.x || node.vector.y; }

// The result is the distance multiplied by the length of the vector. PathFindTrapezoid needs just
// its sign; PathFindNearestTrapezoid normalizes it first.
static f32 GetLineSide(const PathTreeNode & line, const MapPos & pos) {  // negative: to the left of the line
    return (pos.y - line.point.y) * line.vector.x - (pos.x - line.point.x) * line.vector.y;
}

u32 PathFindTrapezoid(PathState * path, const MapPos & pos) {
    if (!BeginSearch(path, pos)) return PATH_NONE;
    TArray<u32> & stack = path->stack;
    for (u32 visits = 0; !stack.IsEmpty(); ++visits) {
        if (visits == MAX_VISITS) {
            LogMsg(LOG_NOTICE, "Path: FindTrapezoid loop count exceeded");
            break;
        }
        const u32 index = stack.Pop();
        if (index == PATH_NONE) continue;
        if (index & PATH_LEAF) return index & ~PATH_LEAF;
        const PathTreeNode & node = path->nodes[index];
        f32 side;  // negative: first child; 0: both
        if (IsLine(node))
            side = GetLineSide(node, pos);
        else
            side = pos.y != node.point.y ? node.point.y - pos.y : node.point.x - pos.x;
        // Without a line, height decides and x breaks ties: for a node at (4, 10), a position at y
        // = 15 gives -5 and one at (6, 10) gives -2, so both go to the first child. On zero both
        // children are pushed, and the last one pushed is popped first.
        if (side >= 0) stack.Add(node.children[1]);
        if (side <= 0) stack.Add(node.children[0]);
        // For a position on the line, visit the right side first.
        if (side == 0 && IsLine(node)) std::swap(stack[stack.Count() - 1], stack[stack.Count() - 2]);
    }
    return PATH_NONE;
}

// Follows both branches of a split that is within PATH_SNAP_DISTANCE and measures the leaves it
// reaches. As bestDistance starts at the squared limit and is compared with <, a trapezoid exactly
// at the limit is not found, and of two equally near ones the first visited wins.
u32 PathFindNearestTrapezoid(PathState * path, const MapPos & pos) {
    if (!BeginSearch(path, pos)) return PATH_NONE;
    TArray<u32> & stack = path->stack;
    const u32 searchId = ++path->lastSearchId;
    u32 best = PATH_NONE;
    f32 bestDistance = PATH_SNAP_DISTANCE * PATH_SNAP_DISTANCE;
    for (u32 visits = 0; !stack.IsEmpty(); ++visits) {
        if (visits == MAX_VISITS) {
            LogMsg(LOG_NOTICE, "Path: FindBufferTrapezoid loop count exceeded");
            break;
        }
        const u32 index = stack.Pop();
        if (index == PATH_NONE) continue;
        if (index & PATH_LEAF) {
            const u32 trapezoid = index & ~PATH_LEAF;
            const f32 distance = PathDistanceSq(path->trapezoids[trapezoid], {pos.x, pos.y});
            if (distance == 0) return trapezoid;
            if (distance < bestDistance) {
                best = trapezoid;
                bestDistance = distance;
            }
            continue;
        }
        PathTreeNode & node = path->nodes[index];
        // A node can be reached through several parents. The stored id shows that this search has
        // already expanded it, and a new id per search saves resetting the nodes.
        if (std::exchange(node.lastSearchId, searchId) == searchId) continue;
        f32 side;  // distance on the second child's side
        if (IsLine(node))
            side = GetLineSide(node, pos) *
                   MathFastRecipSqrt(node.vector.x * node.vector.x + node.vector.y * node.vector.y);
        else
            side = node.point.y - pos.y;
        if (IsLine(node)) {
            if (side <= PATH_SNAP_DISTANCE) stack.Add(node.children[0]);
            if (side >= -PATH_SNAP_DISTANCE) stack.Add(node.children[1]);
        } else {
            if (side >= -PATH_SNAP_DISTANCE) stack.Add(node.children[1]);
            if (side <= PATH_SNAP_DISTANCE) stack.Add(node.children[0]);
        }
    }
    return best;
}

static Coord2f GetClosestOnWall(const Coord2f & point, const Coord2f & top, const Coord2f & bottom) {
    if (top == bottom) return top;
    f32 t;
    MathDistSqPointSegment2T(point, top, bottom, &t);
    // Rounding in the interpolation could put y slightly outside the trapezoid, so it is clamped.
    // This needs bottom.y <= top.y.
    return {top.x + (bottom.x - top.x) * t, std::clamp(top.y + (bottom.y - top.y) * t, bottom.y, top.y)};
}

static Coord2f GetNearestPointInside(const PathTrapezoid & trapezoid, const Coord2f & point) {
    constexpr f32 MARGIN = 0.01f;
    // Points on the side walls are moved inwards by 0.01. On an edge narrower than 0.02 the two
    // margins would cross, so it gets none.
    const f32 topMargin = trapezoid.topRight - trapezoid.topLeft < 2 * MARGIN ? 0 : MARGIN;
    const f32 bottomMargin = trapezoid.bottomRight - trapezoid.bottomLeft < 2 * MARGIN ? 0 : MARGIN;
    const Coord2f candidates[] = {
        {std::clamp(point.x, trapezoid.topLeft, trapezoid.topRight), trapezoid.top},
        {std::clamp(point.x, trapezoid.bottomLeft, trapezoid.bottomRight), trapezoid.bottom},
        GetClosestOnWall(point, {trapezoid.topRight - topMargin, trapezoid.top},
                         {trapezoid.bottomRight - bottomMargin, trapezoid.bottom}),
        GetClosestOnWall(point, {trapezoid.topLeft + topMargin, trapezoid.top},
                         {trapezoid.bottomLeft + bottomMargin, trapezoid.bottom}),
    };
    Coord2f nearest = point;
    f32 minDistanceSq = std::numeric_limits<f32>::infinity();
    for (const Coord2f & candidate : candidates) {
        const f32 x = candidate.x - point.x, y = candidate.y - point.y, distanceSq = x * x + y * y;
        if (!(distanceSq < minDistanceSq)) continue;
        nearest = candidate;
        minDistanceSq = distanceSq;
    }
    return nearest;
}

// *nearestPoint keeps the given position unless the fallback search finds a trapezoid; then it
// moves to the border of that trapezoid.
u32 PathLocate(PathState * path, const MapPos & pos, Coord2f * nearestPoint) {
    *nearestPoint = {pos.x, pos.y};
    const u32 containingTrapezoid = PathFindTrapezoid(path, pos);
    if (containingTrapezoid != PATH_NONE) return containingTrapezoid;
    const u32 nearestTrapezoid = PathFindNearestTrapezoid(path, pos);
    if (nearestTrapezoid != PATH_NONE)
        *nearestPoint = GetNearestPointInside(path->trapezoids[nearestTrapezoid], *nearestPoint);
    return nearestTrapezoid;
}
