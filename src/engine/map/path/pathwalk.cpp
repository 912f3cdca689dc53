// Walks in a direction: straight ahead from trapezoid to trapezoid, then optionally along walls.
//
// The edges of a trapezoid are numbered clockwise from the top, so that the free area is to the right of each. At the
// end of a wall, the walker looks for the next one through neighbours and open portals. If that wall leads away from
// its direction, it walks straight again; if it leads against it, the walk ends.
#include "base/rtl/log.h"
#include "engine/map/path/pathint.h"
#include <cmath>
#include <limits>

namespace {
enum Edge : u32 {
    EDGE_TOP,
    EDGE_RIGHT,
    EDGE_BOTTOM,
    EDGE_LEFT,
    EDGES,
};
constexpr bool IsHorizontal(u32 edge) { return edge == EDGE_TOP || edge == EDGE_BOTTOM; }
// Not a valid index for corners or distances, so it must be tested before use.
constexpr u32 NO_EDGE = EDGES;
// Adds half a turn: left (3) becomes (3 + 2) % 4 = 1, right.
constexpr u32 GetOppositeEdge(u32 edge) { return (edge + 2) % EDGES; }

// The vector is b - a and not normalized, so a fraction from 0 to 1 along it covers the whole
// edge.
struct Line {
    Coord2f a;
    Coord2f b;
    Coord2f vector;
};
// Can be just a part of a horizontal edge, where no neighbour adjoins. The edge and trapezoid tell
// FindNextWall where to continue.
struct WallPiece {
    Coord2f a;  // the free area is to the right of a -> b
    Coord2f b;
    u32 edge;
    u32 trapezoid;
};
// WalkStraight returns OUTCOME_WALL when it is blocked, and SlideAlongWall returns OUTCOME_FREE
// when straight walking can resume. OUTCOME_FAILED discards the whole walk.
enum Outcome {
    OUTCOME_FAILED,
    OUTCOME_ENDED,  // the distance is used up
    OUTCOME_WALL,
    OUTCOME_FREE,
};

// A length in map units in most places, but FindPortalTarget uses it as a fraction of an edge.
constexpr f32 TOLERANCE = 0.01f;
constexpr u32 MAX_ITERATIONS = 500;  // limit for all loops; prevents endless loops on damaged maps
constexpr f32 MAP_MARGIN = 1024;

// Holds the state of a single walk: Walk does not reset m_count or the remaining distance, so each
// walk needs a new object. The caller owns the points array, which needs room for maxCount
// entries.
class PathWalker {
public:
    PathWalker(PathState * path, const Coord2f & direction, f32 distance, u32 maxCount, MapPos * points)
        : m_path(*path), m_direction(direction), m_remainingDistance(distance), m_maxCount(maxCount),
          m_points(points) {}
    u32 Walk(const Coord2f & start, u32 trapezoid, MapWallMode wallMode);

private:
    const PathTrapezoid & CurrentTrapezoid() const { return m_path.trapezoids[m_trapezoid]; }
    Line GetEdge(const PathTrapezoid & trapezoid, u32 edge) const;
    void EnterTrapezoid(u32 trapezoid, u32 entryEdge);

    Outcome WalkStraight();
    bool FindExit(u32 * edge, f32 * distance) const;
    u32 ChooseCornerExit(u32 count, const u32 * edges) const;
    void MoveToExit(u32 edge, f32 distance);
    enum WalkKind : bool {
        WALK_STRAIGHT,
        WALK_ALONG_WALL,
    };
    u32 FindNeighbour(u32 trapezoid, u32 edge, bool isRightward, WalkKind kind, WallPiece * wall) const;
    u32 FindPortalTarget(u32 edge) const;

    Outcome SlideAlongWall();
    bool MoveToWallEnd(const WallPiece & wall);
    bool FindNextWall(const WallPiece & wall, WallPiece * nextWall) const;
    u32 FindPortalTargetWhileSliding(u32 trapezoid, u32 edge) const;

    void AddPoint();

    PathState & m_path;
    Coord2f m_direction;
    // Exactly 0 means that the walk is over, so the code that uses up the rest assigns 0 instead
    // of subtracting.
    f32 m_remainingDistance;
    u32 m_maxCount;
    MapPos * m_points;
    u32 m_count = 0;

    Coord2f m_position = {};
    u32 m_trapezoid = PATH_NONE;
    u32 m_entryEdge = NO_EDGE;  // of the current trapezoid; NO_EDGE: the walk started inside
    WallPiece m_wall = {};
    bool m_isBackward = false;  // slides from b to a
};
}  // namespace

static f32 Dot(const Coord2f & a, const Coord2f & b) { return a.x * b.x + a.y * b.y; }
static f32 Cross(const Coord2f & a, const Coord2f & b) { return a.x * b.y - a.y * b.x; }
static Coord2f Sub(const Coord2f & a, const Coord2f & b) { return {a.x - b.x, a.y - b.y}; }
static f32 Length(const Coord2f & v) { return std::sqrt(Dot(v, v)); }
static bool IsNear(const Coord2f & a, const Coord2f & b) {
    return std::abs(a.x - b.x) <= TOLERANCE && std::abs(a.y - b.y) <= TOLERANCE;
}
static f32 Clamp(f32 value, f32 low, f32 high) { return MathMin(MathMax(value, low), high); }

Line PathWalker::GetEdge(const PathTrapezoid & trapezoid, u32 edge) const {
    const Coord2f corners[EDGES] = {{trapezoid.topLeft, trapezoid.top},
                                    {trapezoid.topRight, trapezoid.top},
                                    {trapezoid.bottomRight, trapezoid.bottom},
                                    {trapezoid.bottomLeft, trapezoid.bottom}};
    // The modulo closes the loop: the left edge runs from corner 3, bottom left, to corner 0, top
    // left.
    const Coord2f &a = corners[edge], &b = corners[(edge + 1) % EDGES];
    return {a, b, Sub(b, a)};
}

// Straight walks pass the edge they came through, so that FindExit does not leave by it again.
// After a slide there is no such edge.
void PathWalker::EnterTrapezoid(u32 trapezoid, u32 entryEdge) {
    m_trapezoid = trapezoid;
    m_entryEdge = entryEdge;
}

void PathWalker::AddPoint() {
    const MapPos pos = PathMakePos(m_path, m_position, m_trapezoid);
    // Points at the same position are merged, which also works when the array is full. The newer
    // one replaces the older if the plane differs, so that passing a portal shows the plane beyond
    // it. Further points are dropped once maxCount is reached, but the walk goes on.
    if (m_count && m_points[m_count - 1].x == pos.x && m_points[m_count - 1].y == pos.y) {
        if (m_points[m_count - 1].plane != pos.plane) m_points[m_count - 1] = pos;
    } else if (m_count < m_maxCount) {
        m_points[m_count++] = pos;
    }
}

// --- Straight ---------------------------------------------------------------------------------------

// If the walker leaves through a corner, chooses the edge that best matches the direction.
u32 PathWalker::ChooseCornerExit(u32 count, const u32 * edges) const {
    const PathTrapezoid & trapezoid = CurrentTrapezoid();
    // The position is only near the corner, so the nearest of the four is determined first, by
    // height and then by x.
    const bool isBottom = std::abs(m_position.y - trapezoid.bottom) <= std::abs(m_position.y - trapezoid.top);
    const f32 left = isBottom ? trapezoid.bottomLeft : trapezoid.topLeft,
              right = isBottom ? trapezoid.bottomRight : trapezoid.topRight;
    const Coord2f corner = {std::abs(m_position.x - left) < std::abs(m_position.x - right) ? left : right,
                            isBottom ? trapezoid.bottom : trapezoid.top};
    const bool hasNoHeight = trapezoid.top == trapezoid.bottom;
    u32 bestEdge = edges[0];
    f32 bestScore = -std::numeric_limits<f32>::infinity();
    for (u32 i = 0; i < count; ++i) {
        // Without height, the side edges say nothing about the direction, so just the horizontal
        // ones are compared.
        if (hasNoHeight && !IsHorizontal(edges[i])) continue;
        const Line edgeLine = GetEdge(trapezoid, edges[i]);
        const f32 cosine = Dot(m_direction, edgeLine.vector) / Length(edgeLine.vector);
        // The sign is flipped for edges that end at the corner, so that each is seen as leading
        // away from it. Example: at the top right corner with direction (0.8, 0.6), the top edge
        // scores -0.8 and the right edge -0.6, so the walker leaves to the right.
        const f32 score = IsNear(edgeLine.a, corner) ? cosine : -cosine;
        // Also skips an edge without length, whose cosine is NaN.
        if (!(score > bestScore)) continue;
        bestEdge = edges[i];
        bestScore = score;
    }
    return bestEdge;
}

bool PathWalker::FindExit(u32 * exit, f32 * distance) const {
    constexpr f32 MAX_OVERSHOOT = 0.001f;  // as a fraction of a short edge
    constexpr f32 INF = std::numeric_limits<f32>::infinity();
    // The horizontal edge behind the walker cannot be the exit. This relies on AvoidAxes, which
    // keeps y from being 0.
    const u32 candidates[] = {m_direction.y > 0 ? EDGE_TOP : EDGE_BOTTOM, EDGE_LEFT, EDGE_RIGHT};
    f32 distances[EDGES];
    u32 tied[EDGES], tiedCount = 0, nearest = NO_EDGE;
    f32 bestDistance = -INF, minOvershoot = INF;
    // A line crosses a trapezoid where it enters and, farther along, where it leaves, so the edge
    // with the greatest distance is the exit. Edges within TOLERANCE of it are tied, which happens
    // at corners. If rounding makes the line miss all candidates, the one missed by the least is
    // used.
    for (const u32 edge : candidates) {
        if (m_entryEdge != NO_EDGE && edge == m_entryEdge) continue;
        const Line line = GetEdge(CurrentTrapezoid(), edge);
        f32 along;
        if (!MathLineIntersect(line.a, line.vector, m_position, m_direction, &along, &distances[edge]))
            continue;
        // Converts 0.01 units into a fraction of the edge: 0.0001 for a length of 100. For a
        // length of 2 it would be 0.005, so the limit of 0.001 applies.
        const f32 maxOvershoot =
            std::min(MAX_OVERSHOOT, TOLERANCE / std::max(Length(line.vector), TOLERANCE));
        // How far the intersection lies beyond an end of the edge, as a fraction: 1.2 gives 0.2,
        // and values within the tolerance give 0.
        const f32 overshoot = along < -maxOvershoot ? -along : along > 1 + maxOvershoot ? along - 1 : 0;
        if (overshoot) {
            if (overshoot < minOvershoot) {
                minOvershoot = overshoot;
                nearest = edge;
            }
            continue;
        }
        if (distances[edge] < bestDistance - TOLERANCE) continue;
        if (distances[edge] > bestDistance + TOLERANCE) {
            tiedCount = 0;
            bestDistance = distances[edge];
        }
        tied[tiedCount++] = edge;
    }
    *exit = tiedCount > 1 ? ChooseCornerExit(tiedCount, tied) : tiedCount ? tied[0] : nearest;
    if (*exit == NO_EDGE) return false;
    *distance = distances[*exit];
    return true;
}

void PathWalker::MoveToExit(u32 edge, f32 distance) {
    const PathTrapezoid & trapezoid = CurrentTrapezoid();
    Coord2f exit = {m_position.x + m_direction.x * distance, m_position.y + m_direction.y * distance};
    bool isClamped;
    // The exit is placed exactly on the edge. Otherwise rounding errors would add up from
    // trapezoid to trapezoid, and FindPortalTargetWhileSliding, which compares heights for
    // equality, could miss a match.
    if (IsHorizontal(edge)) {
        const bool isTop = edge == EDGE_TOP;
        const f32 x = Clamp(exit.x, isTop ? trapezoid.topLeft : trapezoid.bottomLeft,
                            isTop ? trapezoid.topRight : trapezoid.bottomRight);
        isClamped = x != exit.x;
        exit = {x, isTop ? trapezoid.top : trapezoid.bottom};
    } else {
        const bool isLeft = edge == EDGE_LEFT;
        isClamped = !(exit.y >= trapezoid.bottom && exit.y <= trapezoid.top);
        if (exit.y > trapezoid.top) exit = {isLeft ? trapezoid.topLeft : trapezoid.topRight, trapezoid.top};
        if (exit.y < trapezoid.bottom)
            exit = {isLeft ? trapezoid.bottomLeft : trapezoid.bottomRight, trapezoid.bottom};
    }
    // After clamping, the exit is no longer at the computed distance, so the length is measured
    // again. A slightly negative distance, from a start on the edge, must not give distance back.
    const f32 length = isClamped ? Length(Sub(exit, m_position)) : MathMax(distance, 0);
    // If the distance just suffices, the walker stands on the edge with 0 left, and WalkStraight
    // ends before looking for a neighbour.
    if (m_remainingDistance >= length) {
        m_position = exit;
        m_remainingDistance -= length;
    } else {
        m_position = {m_position.x + m_direction.x * m_remainingDistance,
                      m_position.y + m_direction.y * m_remainingDistance};
        m_remainingDistance = 0;
    }
}

// Finds the neighbour across a horizontal edge, at the walker's position. If there is a wall instead, stores it
// in *wall and returns PATH_NONE. At the border between two parts, the one ahead counts, but straight walks
// pass the end of a wall.
u32 PathWalker::FindNeighbour(u32 trapezoid, u32 edge, bool isRightward, WalkKind kind,
                              WallPiece * wall) const {
    const PathTrapezoid & t = m_path.trapezoids[trapezoid];
    const bool isTop = edge == EDGE_TOP;
    const f32 y = isTop ? t.top : t.bottom;
    const f32 ends[2] = {isTop ? t.topLeft : t.bottomLeft, isTop ? t.topRight : t.bottomRight};
    struct EdgePart {
        f32 left;
        f32 right;
        u32 neighbour;
    } parts[5];
    // Splits the edge from left to right into neighbours and the walls between them. Two
    // neighbours with a gap before, between and after them make the five parts. Example: on an
    // edge from 0 to 10, neighbours at 0..4 and 6..10 give 0..4, a wall at 4..6, and 6..10. This
    // needs neighbours in order from left to right, as coveredTo moves just forward.
    u32 count = 0;
    f32 coveredTo = ends[0];
    for (const u32 neighbour : isTop ? t.above : t.below) {
        if (neighbour == PATH_NONE) continue;
        const PathTrapezoid & next = m_path.trapezoids[neighbour];
        const f32 left = MathMax(coveredTo, isTop ? next.bottomLeft : next.topLeft);
        const f32 right = MathMin(ends[1], isTop ? next.bottomRight : next.topRight);
        if (left > coveredTo + TOLERANCE) parts[count++] = {coveredTo, left, PATH_NONE};
        if (right < left) continue;
        parts[count++] = {left, right, neighbour};
        coveredTo = right;
    }
    if (!count || ends[1] > coveredTo + TOLERANCE) parts[count++] = {coveredTo, ends[1], PATH_NONE};

    // At x = 4 in that example, a walker going right reaches the wall at 4..6, because a border
    // belongs to the part ahead. When sliding, this is the wall to follow. A straight walk steps
    // back to 0..4, so that it does not get caught at the corner.
    u32 index = isRightward ? 0 : count - 1;
    if (isRightward) {
        while (index + 1 < count && m_position.x >= parts[index].right) ++index;
    } else {
        while (index && m_position.x <= parts[index].left) --index;
    }
    if (kind == WALK_STRAIGHT && parts[index].neighbour == PATH_NONE) {
        if (index && m_position.x <= parts[index].left)
            --index;
        else if (index + 1 < count && m_position.x >= parts[index].right)
            ++index;
    }
    const EdgePart & part = parts[index];
    if (part.neighbour == PATH_NONE) {
        // The bottom edge runs from right to left, which keeps the free area to the right of a ->
        // b.
        const Coord2f left = {part.left, y}, right = {part.right, y};
        *wall = {isTop ? left : right, isTop ? right : left, edge, trapezoid};
    }
    return part.neighbour;
}

// Returns the trapezoid behind a portal at the walker's position. PATH_NONE: the edge is a wall, or the portal is
// closed.
u32 PathWalker::FindPortalTarget(u32 edge) const {
    const u32 portal = CurrentTrapezoid().portals[edge == EDGE_LEFT ? PATH_LEFT : PATH_RIGHT];
    if (portal == PATH_NONE || !PathIsPortalOpen(m_path, portal)) return PATH_NONE;
    // Each side of a portal has its own list of trapezoids, so the search uses the list of the
    // paired portal.
    const PathPortal & oppositePortal = m_path.portals[m_path.portals[portal].pair];
    for (u32 i = 0; i < oppositePortal.trapezoidCount; ++i) {
        const u32 trapezoid = m_path.portalTrapezoids[oppositePortal.firstTrapezoid + i];
        const Line wall = GetEdge(m_path.trapezoids[trapezoid], GetOppositeEdge(edge));
        const f32 lengthSq = Dot(wall.vector, wall.vector);
        // Position along the facing edge as a fraction from 0 to 1. An edge without length gives 0
        // and is accepted.
        const f32 t = lengthSq ? Dot(Sub(m_position, wall.a), wall.vector) / lengthSq : 0;
        if (t >= -TOLERANCE && t <= 1 + TOLERANCE) return trapezoid;
    }
    return PATH_NONE;
}

Outcome PathWalker::WalkStraight() {
    for (u32 i = 0; i <= MAX_ITERATIONS; ++i) {
        u32 edge;
        f32 distance;
        if (!FindExit(&edge, &distance)) return OUTCOME_FAILED;
        MoveToExit(edge, distance);
        if (m_remainingDistance == 0) {
            // An endpoint far outside the map is not reported, but the walk still counts as ended.
            const Rect2f & rect = m_path.params.rect;
            if (m_position.x > rect.x0 - MAP_MARGIN && m_position.x < rect.x1 + MAP_MARGIN &&
                m_position.y > rect.y0 - MAP_MARGIN && m_position.y < rect.y1 + MAP_MARGIN)
                AddPoint();
            return OUTCOME_ENDED;
        }
        WallPiece wall;
        const u32 next = IsHorizontal(edge)
                             ? FindNeighbour(m_trapezoid, edge, m_direction.x > 0, WALK_STRAIGHT, &wall)
                             : FindPortalTarget(edge);
        if (next == PATH_NONE) {
            // For a horizontal edge, FindNeighbour has already stored the blocking part. A side
            // edge blocks over its full length.
            if (!IsHorizontal(edge)) {
                const Line line = GetEdge(CurrentTrapezoid(), edge);
                wall = {line.a, line.b, edge, m_trapezoid};
            }
            m_wall = wall;
            // Slides towards the end of the wall that lies ahead; a wall exactly across the
            // direction is followed backward.
            m_isBackward = !(Dot(Sub(wall.b, wall.a), m_direction) > 0);
            AddPoint();
            return OUTCOME_WALL;
        }
        EnterTrapezoid(next, GetOppositeEdge(edge));
        // The plane can change behind a portal. At an unchanged position, AddPoint then updates
        // the last point instead of adding one.
        if (!IsHorizontal(edge)) AddPoint();
    }
    return OUTCOME_FAILED;
}

// --- Along walls ------------------------------------------------------------------------------------

// Returns false once the distance is used up.
bool PathWalker::MoveToWallEnd(const WallPiece & wall) {
    const Coord2f end = m_isBackward ? wall.a : wall.b;
    Coord2f delta = Sub(end, m_position);
    // On a horizontal wall the walker keeps its own height, so a tiny difference must not cost
    // distance.
    if (IsHorizontal(wall.edge)) delta.y = 0;
    const f32 length = Length(delta);
    if (length > m_remainingDistance) {
        // Here length exceeds the remaining distance and so is greater than 0, which makes the
        // division valid.
        m_position = {m_position.x + delta.x / length * m_remainingDistance,
                      m_position.y + delta.y / length * m_remainingDistance};
        m_remainingDistance = 0;
        return false;
    }
    m_position = {end.x, IsHorizontal(wall.edge) ? m_position.y : end.y};
    m_remainingDistance -= length;
    return m_remainingDistance > 0;
}

// Returns the trapezoid behind a portal at the end of a wall, in which sliding continues.
u32 PathWalker::FindPortalTargetWhileSliding(u32 trapezoid, u32 edge) const {
    const u32 portal = m_path.trapezoids[trapezoid].portals[edge == EDGE_LEFT ? PATH_LEFT : PATH_RIGHT];
    if (portal == PATH_NONE || !PathIsPortalOpen(m_path, portal)) return PATH_NONE;
    // The right edge runs downwards from a to b and the left edge upwards, so following the left
    // one backward also leads down.
    const bool isDownward = (edge == EDGE_LEFT) == m_isBackward;
    const PathPortal & oppositePortal = m_path.portals[m_path.portals[portal].pair];
    u32 sameHeightTrapezoid = PATH_NONE;
    for (u32 i = 0; i < oppositePortal.trapezoidCount; ++i) {
        const u32 candidate = m_path.portalTrapezoids[oppositePortal.firstTrapezoid + i];
        const f32 bottom = m_path.trapezoids[candidate].bottom;
        // With the walker at y = 50, a trapezoid with bottom 20 is taken at once. One with bottom
        // 50 is taken at once when going down; otherwise it is remembered and used if no lower one
        // follows.
        if (bottom < m_position.y || (isDownward && bottom == m_position.y)) return candidate;
        if (bottom == m_position.y && sameHeightTrapezoid == PATH_NONE) sameHeightTrapezoid = candidate;
    }
    return sameHeightTrapezoid;
}

// Finds the wall that begins at the end of the previous one.
bool PathWalker::FindNextWall(const WallPiece & wall, WallPiece * nextWall) const {
    constexpr u32 MAX_EDGES = 21;
    // The edge to try after crossing one, or after finding that a side edge is not at the walker's
    // position. Example: going forward up a left edge and across the top, the walk tries the left
    // edge of the trapezoid above, and then its bottom.
    constexpr u32 NEXT_FORWARD[EDGES] = {EDGE_LEFT, EDGE_TOP, EDGE_RIGHT, EDGE_BOTTOM};
    constexpr u32 NEXT_BACKWARD[EDGES] = {EDGE_RIGHT, EDGE_BOTTOM, EDGE_LEFT, EDGE_TOP};
    const u32(&order)[EDGES] = m_isBackward ? NEXT_BACKWARD : NEXT_FORWARD;

    u32 trapezoid = wall.trapezoid;
    const PathTrapezoid & t = m_path.trapezoids[trapezoid];
    // Begins with the next edge clockwise, or counterclockwise when sliding backward: after the
    // left edge (3), that is the top (0) or the bottom (2).
    u32 edge = (wall.edge + (m_isBackward ? EDGES - 1 : 1)) % EDGES;
    // If the trapezoid ends in a point and nothing adjoins there, the horizontal edge has no
    // length, and the wall continues directly on the other side.
    if (edge == EDGE_TOP && t.above[0] == PATH_NONE && !(t.topRight > t.topLeft))
        edge = GetOppositeEdge(wall.edge);
    if (edge == EDGE_BOTTOM && t.below[0] == PATH_NONE && !(t.bottomRight > t.bottomLeft))
        edge = GetOppositeEdge(wall.edge);

    for (u32 i = 0; i < MAX_EDGES; ++i) {
        u32 neighbour;
        if (IsHorizontal(edge)) {
            // Going forward, the top edge leads right and the bottom edge left; sliding backward
            // reverses both.
            neighbour =
                FindNeighbour(trapezoid, edge, (edge == EDGE_TOP) != m_isBackward, WALK_ALONG_WALL, nextWall);
            if (neighbour == PATH_NONE) return true;
            edge = order[edge];
        } else {
            const Line line = GetEdge(m_path.trapezoids[trapezoid], edge);
            // The walker stands at the end of the previous wall. A side edge that does not begin
            // or end there cannot be its continuation.
            if (!IsNear(line.a, m_position) && !IsNear(line.b, m_position)) {
                edge = order[edge];
                continue;
            }
            // An open portal is passed like a neighbour, but the edge number is kept. The next
            // round tests this edge in the trapezoid behind the portal.
            neighbour = FindPortalTargetWhileSliding(trapezoid, edge);
            if (neighbour == PATH_NONE) {
                *nextWall = {line.a, line.b, edge, trapezoid};
                return true;
            }
        }
        trapezoid = neighbour;
    }
    return false;
}

Outcome PathWalker::SlideAlongWall() {
    WallPiece wall = m_wall;
    Coord2f wallVector = Sub(wall.b, wall.a);
    for (u32 i = 0; i < MAX_ITERATIONS; ++i) {
        if (!MoveToWallEnd(wall)) {
            m_remainingDistance = 0;
            AddPoint();
            return OUTCOME_ENDED;
        }
        WallPiece nextWall;
        if (!FindNextWall(wall, &nextWall)) return OUTCOME_FAILED;
        const Coord2f nextVector = Sub(nextWall.b, nextWall.a);
        const f32 length = Length(nextVector);
        // Pieces shorter than 0.01 have no reliable direction. They are followed without deciding
        // about a turn, and wallVector keeps the last useful one.
        if (length >= TOLERANCE) {
            // A negative turn means that the direction points into the free area: a wall along (1,
            // 0) and the direction (0, -1) give -1. Progress is measured from a to b, so it
            // changes its sign when sliding backward.
            const f32 turn = Cross(nextVector, m_direction) / length,
                      progress = Dot(nextVector, m_direction) / length;
            const bool isOpposed = (m_isBackward ? -progress : progress) < 0;
            const bool isOnOtherPlane =
                m_path.trapezoids[nextWall.trapezoid].plane != CurrentTrapezoid().plane;
            if (turn < 0 || isOpposed || isOnOtherPlane) {
                EnterTrapezoid(nextWall.trapezoid, NO_EDGE);
                AddPoint();
                // The next wall blocks the direction and leads against it, so the walker is stuck
                // in a corner. Example: going forward, a wall along (1, 0) and the direction
                // (-0.6, 0.8) give a turn of 0.8 and a progress of -0.6.
                if (turn >= 0 && isOpposed) m_remainingDistance = 0;
                return m_remainingDistance ? OUTCOME_FREE : OUTCOME_ENDED;
            }
            // Pieces in a straight line add no point. m_trapezoid then stays behind as well, but
            // on the same plane, as another plane ends the slide above.
            if (Cross(nextVector, wallVector) != 0) {
                m_trapezoid = nextWall.trapezoid;
                AddPoint();
            }
            wallVector = nextVector;
        }
        wall = nextWall;
    }
    return OUTCOME_FAILED;
}

u32 PathWalker::Walk(const Coord2f & start, u32 trapezoid, MapWallMode wallMode) {
    m_position = start;
    EnterTrapezoid(trapezoid, NO_EDGE);
    Outcome outcome = WalkStraight();
    for (u32 i = 0; wallMode == MAP_SLIDE_ALONG_WALLS && outcome == OUTCOME_WALL && m_remainingDistance > 0;
         ++i) {
        const u32 previousTrapezoid = m_trapezoid;
        outcome = i < MAX_ITERATIONS ? SlideAlongWall() : OUTCOME_FAILED;
        if (outcome != OUTCOME_FREE) break;
        outcome = WalkStraight();
        // If the straight walk ends in the trapezoid in which the slide began, the walker could
        // alternate between the two forever.
        if (m_trapezoid == previousTrapezoid) break;
    }
    // A failed walk reports no points, even if some were already stored in the array.
    return outcome == OUTCOME_FAILED ? 0 : m_count;
}

// Directions are never parallel to an axis, so that they always intersect horizontal edges.
static Coord2f AvoidAxes(const Coord2f & direction) {
    // The result keeps a length of nearly 1, because the walk treats factors of the direction as
    // distances: (1, 0) becomes (0.999999, 0.001).
    constexpr f32 MIN_COMPONENT = 0.001f, MAX_COMPONENT = 0.999999f;
    if (std::abs(direction.y) < MIN_COMPONENT)
        return {direction.x > 0 ? MAX_COMPONENT : -MAX_COMPONENT, MIN_COMPONENT};
    if (std::abs(direction.x) < MIN_COMPONENT)
        return {MIN_COMPONENT, direction.y > 0 ? MAX_COMPONENT : -MAX_COMPONENT};
    return direction;
}

void PathWalk(PathState * path, const MapPos & from, const Coord2f & unitDirection, f32 distance,
              MapWallMode wallMode, u32 maxCount, u32 * count, MapPos * points) {
    *count = 0;
    Coord2f start;
    const u32 trapezoid = PathLocate(path, from, &start);
    // The negated comparison also rejects a NaN distance, and the sum is not finite if either
    // component is not. A distance of 0 is valid and yields the start point.
    if (trapezoid == PATH_NONE || !(distance >= 0) || !std::isfinite(unitDirection.x + unitDirection.y))
        return;
    *count = PathWalker(path, AvoidAxes(unitDirection), distance, maxCount, points)
                 .Walk(start, trapezoid, wallMode);
    if (*count || MapIsPlayback()) return;
    // Reported once per program run, as failures could repeat constantly. The bits of the floats
    // are logged because rounded decimals might not reproduce the failure.
    static bool s_isReported = false;
    if (!std::exchange(s_isReported, true))
        LogMsg(LOG_NOTICE, "PathDir: map=%d (0x%x,0x%x,%d) (0x%08x,0x%08x)", MapGetId(),
               std::bit_cast<u32>(from.x), std::bit_cast<u32>(from.y), from.plane,
               std::bit_cast<u32>(unitDirection.x), std::bit_cast<u32>(unitDirection.y));
}
