// Along a direction: straight from trapezoid to trapezoid, and where a wall stops that, along the wall.
//
// The four sides of a trapezoid are seen in order: top, right, bottom, left, each with the free area to its right. Who
// slides forward along a side comes to its end, and looks for the next piece of wall there, through neighbours and open
// portals. Where that piece turns away he walks straight again; where it turns against him he stands.
#include "base/rtl/log.h"
#include "engine/map/path/pathint.h"
#include <cmath>
#include <limits>

namespace {
enum Side : u32 {
    SIDE_TOP,
    SIDE_RIGHT,
    SIDE_BOTTOM,
    SIDE_LEFT,
    SIDES,
};
constexpr bool IsLevel(u32 side) { return side == SIDE_TOP || side == SIDE_BOTTOM; }
constexpr u32 Opposite(u32 side) { return (side + 2) % SIDES; }

struct Line {
    Coord2f a;
    Coord2f b;
    Coord2f vector;
};
struct Piece {  // of a wall
    Coord2f a;  // the free area lies to the right of a -> b
    Coord2f b;
    u32 side;
    u32 trapezoid;
};
enum Outcome {
    OUTCOME_FAILED,
    OUTCOME_ENDED,  // nothing is left to walk
    OUTCOME_WALL,
    OUTCOME_FREE,
};

constexpr f32 NEAR = 0.01f;
constexpr u32 MAX_ROUNDS = 500;  // of anything; a damaged map may lead in circles
constexpr f32 MAP_MARGIN = 1024;

class PathWalker {
public:
    PathWalker(PathState * path, const Coord2f & direction, f32 distance, u32 maxCount, MapPos * points)
        : m_path(*path), m_direction(direction), m_left(distance), m_max(maxCount), m_points(points) {}
    u32 Run(const Coord2f & start, u32 trapezoid, bool stops);

private:
    const PathTrapezoid & Here() const { return m_path.trapezoids[m_trapezoid]; }
    Line SideOf(const PathTrapezoid & t, u32 side) const;
    void Enter(u32 trapezoid, u32 entrySide);

    Outcome Straight();
    bool FindExit(u32 * side, f32 * distance) const;
    u32 ChooseAtCorner(u32 count, const u32 * sides) const;
    void MoveToExit(u32 side, f32 distance);
    u32 FindBehindLevel(u32 trapezoid, u32 side, bool isRightward, bool isSliding, Piece * wall) const;
    u32 FindBehindPortal(u32 side) const;

    Outcome Slide();
    bool MoveAlong(const Piece & piece);
    bool FindNextPiece(const Piece & piece, Piece * next) const;
    u32 SlideThroughPortal(u32 trapezoid, u32 side) const;

    void Write();

    PathState & m_path;
    Coord2f m_direction;
    f32 m_left;  // to walk
    u32 m_max;
    MapPos * m_points;
    u32 m_count = 0;

    Coord2f m_at = {};
    u32 m_trapezoid = PATH_NONE;
    u32 m_entrySide = SIDES;  // of the present trapezoid; SIDES: one began within it
    Piece m_wall = {};
    bool m_isBackward = false;  // along the wall, from b to a
};
}  // namespace

static f32 Dot(const Coord2f & a, const Coord2f & b) { return a.x * b.x + a.y * b.y; }
static f32 Cross(const Coord2f & a, const Coord2f & b) { return a.x * b.y - a.y * b.x; }
static Coord2f Sub(const Coord2f & a, const Coord2f & b) { return {a.x - b.x, a.y - b.y}; }
static f32 Length(const Coord2f & v) { return std::sqrt(Dot(v, v)); }
static bool IsNear(const Coord2f & a, const Coord2f & b) {
    return std::abs(a.x - b.x) <= NEAR && std::abs(a.y - b.y) <= NEAR;
}
static f32 Clamp(f32 value, f32 low, f32 high) { return MathMin(MathMax(value, low), high); }

Line PathWalker::SideOf(const PathTrapezoid & t, u32 side) const {
    const Coord2f corners[SIDES] = {
        {t.topLeft, t.top}, {t.topRight, t.top}, {t.bottomRight, t.bottom}, {t.bottomLeft, t.bottom}};
    const Coord2f &a = corners[side], &b = corners[(side + 1) % SIDES];
    return {a, b, Sub(b, a)};
}

void PathWalker::Enter(u32 trapezoid, u32 entrySide) {
    m_trapezoid = trapezoid;
    m_entrySide = entrySide;
}

void PathWalker::Write() {
    const MapPos pos = PathMakePos(m_path, m_at, m_trapezoid);
    if (m_count && m_points[m_count - 1].x == pos.x && m_points[m_count - 1].y == pos.y) {
        if (m_points[m_count - 1].plane != pos.plane) m_points[m_count - 1] = pos;
    } else if (m_count < m_max) {
        m_points[m_count++] = pos;
    }
}

// --- Straight on ------------------------------------------------------------------------------------

// Where several sides are met at once, in a corner: the one along which the direction leads best.
u32 PathWalker::ChooseAtCorner(u32 count, const u32 * sides) const {
    const PathTrapezoid & t = Here();
    const bool isBottom = std::abs(m_at.y - t.bottom) <= std::abs(m_at.y - t.top);
    const f32 left = isBottom ? t.bottomLeft : t.topLeft, right = isBottom ? t.bottomRight : t.topRight;
    const Coord2f corner = {std::abs(m_at.x - left) < std::abs(m_at.x - right) ? left : right,
                            isBottom ? t.bottom : t.top};
    const bool isFlat = t.top == t.bottom;
    u32 best = sides[0];
    f32 bestScore = -std::numeric_limits<f32>::infinity();
    for (u32 i = 0; i < count; ++i) {
        if (isFlat && !IsLevel(sides[i])) continue;
        const Line line = SideOf(t, sides[i]);
        const f32 along = Dot(m_direction, line.vector) / Length(line.vector);
        const f32 score = IsNear(line.a, corner) ? along : -along;
        if (!(score > bestScore)) continue;
        best = sides[i];
        bestScore = score;
    }
    return best;
}

bool PathWalker::FindExit(u32 * exit, f32 * distance) const {
    constexpr f32 BESIDE = 0.001f;  // of a short side's length
    constexpr f32 ENDLESS = std::numeric_limits<f32>::infinity();
    const u32 candidates[] = {m_direction.y > 0 ? SIDE_TOP : SIDE_BOTTOM, SIDE_LEFT, SIDE_RIGHT};
    f32 times[SIDES];
    u32 tied[SIDES], tiedCount = 0, nearest = SIDES;
    f32 best = -ENDLESS, leastMiss = ENDLESS;
    for (const u32 side : candidates) {
        if (m_entrySide != SIDES && side == m_entrySide) continue;
        const Line line = SideOf(Here(), side);
        f32 along;
        if (!MathLineIntersect(line.a, line.vector, m_at, m_direction, &along, &times[side])) continue;
        const f32 beside = std::min(BESIDE, NEAR / std::max(Length(line.vector), NEAR));
        const f32 miss = along < -beside ? -along : along > 1 + beside ? along - 1 : 0;
        if (miss) {
            if (miss < leastMiss) {
                leastMiss = miss;
                nearest = side;
            }
            continue;
        }
        if (times[side] < best - NEAR) continue;
        if (times[side] > best + NEAR) {
            tiedCount = 0;
            best = times[side];
        }
        tied[tiedCount++] = side;
    }
    *exit = tiedCount > 1 ? ChooseAtCorner(tiedCount, tied) : tiedCount ? tied[0] : nearest;
    if (*exit == SIDES) return false;
    *distance = times[*exit];
    return true;
}

void PathWalker::MoveToExit(u32 side, f32 distance) {
    const PathTrapezoid & t = Here();
    Coord2f exit = {m_at.x + m_direction.x * distance, m_at.y + m_direction.y * distance};
    bool isClamped;
    if (IsLevel(side)) {
        const bool isTop = side == SIDE_TOP;
        const f32 x = Clamp(exit.x, isTop ? t.topLeft : t.bottomLeft, isTop ? t.topRight : t.bottomRight);
        isClamped = x != exit.x;
        exit = {x, isTop ? t.top : t.bottom};
    } else {
        const bool isLeft = side == SIDE_LEFT;
        isClamped = !(exit.y >= t.bottom && exit.y <= t.top);
        if (exit.y > t.top) exit = {isLeft ? t.topLeft : t.topRight, t.top};
        if (exit.y < t.bottom) exit = {isLeft ? t.bottomLeft : t.bottomRight, t.bottom};
    }
    const f32 length = isClamped ? Length(Sub(exit, m_at)) : MathMax(distance, 0);
    if (m_left >= length) {
        m_at = exit;
        m_left -= length;
    } else {
        m_at = {m_at.x + m_direction.x * m_left, m_at.y + m_direction.y * m_left};
        m_left = 0;
    }
}

// Who stands on a level side looks over it: into a neighbour, or at a piece of wall. Where one ends and the other begins,
// what lies ahead counts; but who walks straight slips past a wall's end.
u32 PathWalker::FindBehindLevel(u32 trapezoid, u32 side, bool isRightward, bool isSliding,
                                Piece * wall) const {
    const PathTrapezoid & t = m_path.trapezoids[trapezoid];
    const bool isTop = side == SIDE_TOP;
    const f32 y = isTop ? t.top : t.bottom;
    const f32 ends[2] = {isTop ? t.topLeft : t.bottomLeft, isTop ? t.topRight : t.bottomRight};
    struct Part {
        f32 left;
        f32 right;
        u32 neighbour;
    } parts[5];
    u32 count = 0;
    f32 reached = ends[0];
    for (const u32 neighbour : isTop ? t.above : t.below) {
        if (neighbour == PATH_NONE) continue;
        const PathTrapezoid & next = m_path.trapezoids[neighbour];
        const f32 left = MathMax(reached, isTop ? next.bottomLeft : next.topLeft);
        const f32 right = MathMin(ends[1], isTop ? next.bottomRight : next.topRight);
        if (left > reached + NEAR) parts[count++] = {reached, left, PATH_NONE};
        if (right < left) continue;
        parts[count++] = {left, right, neighbour};
        reached = right;
    }
    if (!count || ends[1] > reached + NEAR) parts[count++] = {reached, ends[1], PATH_NONE};

    u32 at = isRightward ? 0 : count - 1;
    if (isRightward) {
        while (at + 1 < count && m_at.x >= parts[at].right) ++at;
    } else {
        while (at && m_at.x <= parts[at].left) --at;
    }
    if (!isSliding && parts[at].neighbour == PATH_NONE) {
        if (at && m_at.x <= parts[at].left)
            --at;
        else if (at + 1 < count && m_at.x >= parts[at].right)
            ++at;
    }
    const Part & part = parts[at];
    if (part.neighbour == PATH_NONE) {
        const Coord2f left = {part.left, y}, right = {part.right, y};
        *wall = {isTop ? left : right, isTop ? right : left, side, trapezoid};
    }
    return part.neighbour;
}

// The trapezoid behind a wall where one stands at it; PATH_NONE: there is no open portal.
u32 PathWalker::FindBehindPortal(u32 side) const {
    const u32 portal = Here().portals[side == SIDE_LEFT ? PATH_LEFT : PATH_RIGHT];
    if (portal == PATH_NONE || !PathCanPass(m_path, portal)) return PATH_NONE;
    const PathPortal & pair = m_path.portals[m_path.portals[portal].pair];
    for (u32 i = 0; i < pair.trapezoidCount; ++i) {
        const u32 trapezoid = m_path.portalTrapezoids[pair.firstTrapezoid + i];
        const Line wall = SideOf(m_path.trapezoids[trapezoid], Opposite(side));
        const f32 lengthSq = Dot(wall.vector, wall.vector);
        const f32 along = lengthSq ? Dot(Sub(m_at, wall.a), wall.vector) / lengthSq : 0;
        if (along >= -NEAR && along <= 1 + NEAR) return trapezoid;
    }
    return PATH_NONE;
}

Outcome PathWalker::Straight() {
    for (u32 i = 0; i <= MAX_ROUNDS; ++i) {
        u32 side;
        f32 distance;
        if (!FindExit(&side, &distance)) return OUTCOME_FAILED;
        MoveToExit(side, distance);
        if (m_left == 0) {
            const Rect2f & rect = m_path.params.rect;
            if (m_at.x > rect.x0 - MAP_MARGIN && m_at.x < rect.x1 + MAP_MARGIN &&
                m_at.y > rect.y0 - MAP_MARGIN && m_at.y < rect.y1 + MAP_MARGIN)
                Write();
            return OUTCOME_ENDED;
        }
        Piece wall;
        const u32 next = IsLevel(side) ? FindBehindLevel(m_trapezoid, side, m_direction.x > 0, false, &wall)
                                       : FindBehindPortal(side);
        if (next == PATH_NONE) {
            if (!IsLevel(side)) {
                const Line line = SideOf(Here(), side);
                wall = {line.a, line.b, side, m_trapezoid};
            }
            m_wall = wall;
            m_isBackward = !(Dot(Sub(wall.b, wall.a), m_direction) > 0);
            Write();
            return OUTCOME_WALL;
        }
        Enter(next, Opposite(side));
        if (!IsLevel(side)) Write();
    }
    return OUTCOME_FAILED;
}

// --- Along walls ------------------------------------------------------------------------------------

// To the end of a piece; false when nothing is left to walk.
bool PathWalker::MoveAlong(const Piece & piece) {
    const Coord2f end = m_isBackward ? piece.a : piece.b;
    Coord2f way = Sub(end, m_at);
    if (IsLevel(piece.side)) way.y = 0;
    const f32 length = Length(way);
    if (length > m_left) {
        m_at = {m_at.x + way.x / length * m_left, m_at.y + way.y / length * m_left};
        m_left = 0;
        return false;
    }
    m_at = {end.x, IsLevel(piece.side) ? m_at.y : end.y};
    m_left -= length;
    return m_left > 0;
}

// A portal at a wall's end: who slides along goes on behind it.
u32 PathWalker::SlideThroughPortal(u32 trapezoid, u32 side) const {
    const u32 portal = m_path.trapezoids[trapezoid].portals[side == SIDE_LEFT ? PATH_LEFT : PATH_RIGHT];
    if (portal == PATH_NONE || !PathCanPass(m_path, portal)) return PATH_NONE;
    const bool isDownward = (side == SIDE_LEFT) == m_isBackward;
    const PathPortal & pair = m_path.portals[m_path.portals[portal].pair];
    u32 level = PATH_NONE;
    for (u32 i = 0; i < pair.trapezoidCount; ++i) {
        const u32 next = m_path.portalTrapezoids[pair.firstTrapezoid + i];
        const f32 bottom = m_path.trapezoids[next].bottom;
        if (bottom < m_at.y || (isDownward && bottom == m_at.y)) return next;
        if (bottom == m_at.y && level == PATH_NONE) level = next;
    }
    return level;
}

// The piece of wall that begins where one stands, at the end of another one.
bool PathWalker::FindNextPiece(const Piece & piece, Piece * next) const {
    constexpr u32 MAX_SIDES = 21;
    constexpr u32 NEXT_FORWARD[SIDES] = {SIDE_LEFT, SIDE_TOP, SIDE_RIGHT, SIDE_BOTTOM};
    constexpr u32 NEXT_BACKWARD[SIDES] = {SIDE_RIGHT, SIDE_BOTTOM, SIDE_LEFT, SIDE_TOP};
    const u32(&order)[SIDES] = m_isBackward ? NEXT_BACKWARD : NEXT_FORWARD;

    u32 trapezoid = piece.trapezoid;
    const PathTrapezoid & t = m_path.trapezoids[trapezoid];
    u32 side = (piece.side + (m_isBackward ? SIDES - 1 : 1)) % SIDES;
    if (side == SIDE_TOP && t.above[0] == PATH_NONE && !(t.topRight > t.topLeft)) side = Opposite(piece.side);
    if (side == SIDE_BOTTOM && t.below[0] == PATH_NONE && !(t.bottomRight > t.bottomLeft))
        side = Opposite(piece.side);

    for (u32 i = 0; i < MAX_SIDES; ++i) {
        u32 beyond;
        if (IsLevel(side)) {
            beyond = FindBehindLevel(trapezoid, side, (side == SIDE_TOP) != m_isBackward, true, next);
            if (beyond == PATH_NONE) return true;
            side = order[side];
        } else {
            const Line line = SideOf(m_path.trapezoids[trapezoid], side);
            if (!IsNear(line.a, m_at) && !IsNear(line.b, m_at)) {
                side = order[side];
                continue;
            }
            beyond = SlideThroughPortal(trapezoid, side);
            if (beyond == PATH_NONE) {
                *next = {line.a, line.b, side, trapezoid};
                return true;
            }
        }
        trapezoid = beyond;
    }
    return false;
}

Outcome PathWalker::Slide() {
    Piece piece = m_wall;
    Coord2f previous = Sub(piece.b, piece.a);
    for (u32 i = 0; i < MAX_ROUNDS; ++i) {
        if (!MoveAlong(piece)) {
            m_left = 0;
            Write();
            return OUTCOME_ENDED;
        }
        Piece next;
        if (!FindNextPiece(piece, &next)) return OUTCOME_FAILED;
        const Coord2f way = Sub(next.b, next.a);
        const f32 length = Length(way);
        if (length >= NEAR) {
            const f32 turn = Cross(way, m_direction) / length, along = Dot(way, m_direction) / length;
            const bool isAgainst = (m_isBackward ? -along : along) < 0;
            const bool isElsewhere = m_path.trapezoids[next.trapezoid].plane != Here().plane;
            if (turn < 0 || isAgainst || isElsewhere) {
                Enter(next.trapezoid, SIDES);
                Write();
                if (turn >= 0 && isAgainst) m_left = 0;
                return m_left ? OUTCOME_FREE : OUTCOME_ENDED;
            }
            if (Cross(way, previous) != 0) {
                m_trapezoid = next.trapezoid;
                Write();
            }
            previous = way;
        }
        piece = next;
    }
    return OUTCOME_FAILED;
}

// ----------------------------------------------------------------------------------------------------

u32 PathWalker::Run(const Coord2f & start, u32 trapezoid, bool stops) {
    m_at = start;
    Enter(trapezoid, SIDES);
    Outcome outcome = Straight();
    for (u32 i = 0; !stops && outcome == OUTCOME_WALL && m_left > 0; ++i) {
        const u32 before = m_trapezoid;
        outcome = i < MAX_ROUNDS ? Slide() : OUTCOME_FAILED;
        if (outcome != OUTCOME_FREE) break;
        outcome = Straight();
        if (m_trapezoid == before) break;
    }
    return outcome == OUTCOME_FAILED ? 0 : m_count;
}

// Never along an axis: no side of a trapezoid is parallel to the way then.
static Coord2f OffAxis(const Coord2f & d) {
    constexpr f32 LEAST = 0.001f, REST = 0.999999f;
    if (std::abs(d.y) < LEAST) return {d.x > 0 ? REST : -REST, LEAST};
    if (std::abs(d.x) < LEAST) return {LEAST, d.y > 0 ? REST : -REST};
    return d;
}

void PathWalk(PathState * path, const MapPos & from, const Coord2f & unitDirection, f32 distance, bool stops,
              u32 maxCount, u32 * count, MapPos * points) {
    *count = 0;
    Coord2f start;
    const u32 trapezoid = PathLocate(path, from, &start);
    if (trapezoid == PATH_NONE || !(distance >= 0) || !std::isfinite(unitDirection.x + unitDirection.y))
        return;
    *count =
        PathWalker(path, OffAxis(unitDirection), distance, maxCount, points).Run(start, trapezoid, stops);
    if (*count || MapIsPlayback()) return;
    static bool s_isReported = false;
    if (!std::exchange(s_isReported, true))
        LogMsg(LOG_NOTICE, "PathDir: map=%d (0x%x,0x%x,%d) (0x%08x,0x%08x)", MapGetId(),
               std::bit_cast<u32>(from.x), std::bit_cast<u32>(from.y), from.plane,
               std::bit_cast<u32>(unitDirection.x), std::bit_cast<u32>(unitDirection.y));
}
