/*
 * Divides a plane into trapezoids by inserting wall pieces one at a time, and keeps a search tree
 * that finds the trapezoid at a point. It starts with one unbounded trapezoid. A piece first
 * splits the trapezoids at its ends; those between are then collected from bottom to top, halved
 * along the piece, linked again and merged where possible, and their leaves become inner nodes.
 * Everything refers to each other by index, so replaced trapezoids stay in the array, marked as
 * removed. Pieces run from top to bottom, and at equal height the point further right counts as
 * higher.
 */
#include "engine/map/path/build/pathtrapezoids.h"
#include <cmath>
#include <limits>

constexpr f64 INF = std::numeric_limits<f64>::infinity();

// The first leaf becomes node 0, the root. It keeps that index, because splits overwrite a leaf in
// place.
PathTrapezoids::PathTrapezoids() {
    PathBuildTrapezoid plane = {};
    plane.high = {INF, INF};
    plane.low = {-INF, -INF};
    for (u32 * links : {plane.walls, plane.above, plane.below}) links[0] = links[1] = PATH_ABSENT;
    AddTrapezoid(plane);
}

// Adds a trapezoid, and its leaf in the search tree.
u32 PathTrapezoids::AddTrapezoid(const PathBuildTrapezoid & trapezoid) {
    const u32 index = trapezoids.Add(trapezoid);
    trapezoids[index].leaf = nodes.Add({PATH_NODE_LEAF, {}, {}, {PATH_ABSENT, PATH_ABSENT}, index});
    // The corners follow from the walls and from high and low, so these have to be set before.
    // Corners copied from a split original are replaced here.
    UpdateCorners(&trapezoids[index]);
    return index;
}

u32 PathTrapezoids::GetPortal(const PathBuildTrapezoid & trapezoid, PathBuildSide side) const {
    const u32 wall = trapezoid.walls[side];
    return wall == PATH_ABSENT || trapezoid.isPortalClosed[side] ? PATH_ABSENT : pieces[wall].portal;
}

// --- Geometry ---------------------------------------------------------------------------------------

static f64 GetXAtHeight(const PathSegment & piece, f64 y) {
    // Returns the ends exactly, without rounding, which also avoids a division by zero at the
    // height of a level piece. Example: from (0, 10) to (10, 0), y = 4 gives 0 + (-6 / -10) * 10 =
    // 6.
    if (y == piece.start.y) return piece.start.x;
    if (y == piece.end.y) return piece.end.x;
    return piece.start.x + (y - piece.start.y) / piece.vector.y * piece.vector.x;
}
static bool IsHorizontal(const PathSegment & piece) { return std::abs(piece.vector.y) <= PATH_TOLERANCE; }
static bool IsSameHeight(f64 a, f64 b) { return std::abs(a - b) <= PATH_TOLERANCE; }

f64 PathTrapezoids::GetWallX(u32 wall, PathBuildSide side, const Coord2d & point) const {
    // A missing wall is infinitely far away. A horizontal wall has no single x at its height, so
    // the x of the corner point is used.
    if (wall == PATH_ABSENT) return side == SIDE_LEFT ? -INF : INF;
    return IsHorizontal(pieces[wall]) ? point.x : GetXAtHeight(pieces[wall], point.y);
}

void PathTrapezoids::UpdateCorners(PathBuildTrapezoid * trapezoid) const {
    for (const PathBuildSide side : {SIDE_LEFT, SIDE_RIGHT}) {
        trapezoid->topX[side] = GetWallX(trapezoid->walls[side], side, trapezoid->high);
        trapezoid->bottomX[side] = GetWallX(trapezoid->walls[side], side, trapezoid->low);
    }
}

u32 PathTrapezoids::FindTrapezoid(const Coord2d & point) const {
    for (u32 index = 0; index != PATH_ABSENT;) {
        const PathBuildNode & node = nodes[index];
        if (node.kind == PATH_NODE_LEAF) return node.trapezoid;
        bool usesFirstChild;
        // Child 0 is left of a line or above a point, in the order that UpdateTree and
        // SplitAtPoint store. A point on the line goes left. For a point node at (3, 5), (4, 5)
        // counts as above and (2, 5) as below.
        if (node.kind == PATH_NODE_LINE)
            usesFirstChild = Cross(point - node.start, node.end - node.start) >= 0;
        else
            usesFirstChild = node.start.y < point.y || (node.start.y == point.y && node.start.x <= point.x);
        index = node.children[usesFirstChild ? 0 : 1];
    }
    // Reached after pruning has cleared children. While pieces are inserted, each inner node still
    // has both.
    return PATH_ABSENT;
}

// The asymmetric rules for points at the same height are intentional: outlines on the terrain's grid have many of
// them, and this combination handles them correctly.
bool PathTrapezoids::CrossesBottom(const PathSegment & segment, const PathBuildTrapezoid & trapezoid) const {
    // A horizontal piece crosses neither edge by these tests, which leaves ContainsStart to choose
    // the way in FindNextTrapezoid.
    if (IsHorizontal(segment)) return false;
    if (IsSameHeight(segment.start.y, trapezoid.low.y) ? segment.start.x <= trapezoid.low.x
                                                       : segment.start.y < trapezoid.low.y)
        return false;
    if (IsSameHeight(segment.end.y, trapezoid.low.y) ? segment.end.x >= trapezoid.low.x
                                                     : segment.end.y > trapezoid.low.y)
        return false;
    // The piece reaches across the height of the edge, so what remains is whether it meets the
    // edge itself. The tolerance admits pieces through a corner.
    const f64 x = GetXAtHeight(segment, trapezoid.low.y);
    return x >= trapezoid.bottomX[SIDE_LEFT] - PATH_TOLERANCE &&
           x <= trapezoid.bottomX[SIDE_RIGHT] + PATH_TOLERANCE;
}

bool PathTrapezoids::CrossesTop(const PathSegment & segment, const PathBuildTrapezoid & trapezoid) const {
    if (IsHorizontal(segment)) return false;
    if (IsSameHeight(segment.end.y, trapezoid.high.y) ? segment.end.x >= trapezoid.high.x
                                                      : segment.start.y < trapezoid.high.y)
        return false;
    if (IsSameHeight(segment.start.y, trapezoid.high.y) ? segment.end.x <= trapezoid.high.x
                                                        : segment.end.y > trapezoid.high.y)
        return false;
    const f64 x = GetXAtHeight(segment, trapezoid.high.y);
    return x >= trapezoid.topX[SIDE_LEFT] - PATH_TOLERANCE &&
           x <= trapezoid.topX[SIDE_RIGHT] + PATH_TOLERANCE;
}

bool PathTrapezoids::ContainsStart(const PathSegment & segment, const PathBuildTrapezoid & trapezoid) const {
    const Coord2d & start = segment.start;
    // The top is excluded, so a start on the edge between two stacked trapezoids isn't in the
    // lower one. It is in the upper one unless it lies left of its low point or outside its walls.
    if (!(start.y < trapezoid.high.y)) return false;
    if (IsSameHeight(start.y, trapezoid.low.y) ? start.x < trapezoid.low.x : start.y < trapezoid.low.y)
        return false;
    // Positive: the start is left of the wall.
    const auto wallSide = [&](u32 wall) { return Cross(start - pieces[wall].start, pieces[wall].vector); };
    return (trapezoid.walls[SIDE_LEFT] == PATH_ABSENT || wallSide(trapezoid.walls[SIDE_LEFT]) <= 0) &&
           (trapezoid.walls[SIDE_RIGHT] == PATH_ABSENT || wallSide(trapezoid.walls[SIDE_RIGHT]) >= 0);
}

// --- Splitting --------------------------------------------------------------------------------------

// Replaces a neighbour of a trapezoid by one or two others. PATH_ABSENT: none.
void PathTrapezoids::ReplaceLink(u32 (PathBuildTrapezoid::*links)[2], u32 trapezoid, u32 previous, u32 first,
                                 u32 second) {
    u32(&neighbours)[2] = trapezoids[trapezoid].*links;
    u32 result[4];
    u32 count = 0;
    for (const u32 neighbour : neighbours) {
        if (neighbour == PATH_ABSENT) continue;
        if (neighbour != previous) {
            result[count++] = neighbour;
            continue;
        }
        if (first != PATH_ABSENT) result[count++] = first;
        if (second != PATH_ABSENT) result[count++] = second;
    }
    // Example: replacing 5 in {3, 5} by 8 and 9 gives three neighbours, more than a trapezoid can
    // hold. The flag isn't reset afterwards, so InsertSegment reports failure from then on.
    m_isBroken |= count > 2;
    for (u32 i = 0; i < 2; ++i) neighbours[i] = i < count ? result[i] : PATH_ABSENT;
}

void PathTrapezoids::SplitAtPoint(u32 trapezoid, const Coord2d & point, u32 * upper, u32 * lower) {
    // Copied, because AddTrapezoid extends the array it comes from. Both parts inherit the walls;
    // the upper one keeps the links above, the lower one those below.
    const PathBuildTrapezoid original = trapezoids[trapezoid];
    PathBuildTrapezoid high = original, low = original;
    high.low = low.high = point;
    *upper = AddTrapezoid(high);
    *lower = AddTrapezoid(low);
    for (u32 i = 0; i < 2; ++i) {
        trapezoids[*upper].below[i] = i ? PATH_ABSENT : *lower;
        trapezoids[*lower].above[i] = i ? PATH_ABSENT : *upper;
        if (original.above[i] != PATH_ABSENT)
            ReplaceLink(&PathBuildTrapezoid::below, original.above[i], trapezoid, *upper, PATH_ABSENT);
        if (original.below[i] != PATH_ABSENT)
            ReplaceLink(&PathBuildTrapezoid::above, original.below[i], trapezoid, *lower, PATH_ABSENT);
    }
    // Overwriting the leaf in place means that all nodes pointing to it now lead to the point
    // node, without a search for the parents.
    nodes[original.leaf] = {.kind = PATH_NODE_POINT,
                            .start = point,
                            .end = point,
                            .children = {trapezoids[*upper].leaf, trapezoids[*lower].leaf},
                            .trapezoid = PATH_ABSENT};
    trapezoids[trapezoid].isRemoved = true;
}

// Returns the next trapezoid on the way to an end of the piece.
u32 PathTrapezoids::FindNextTrapezoid(const PathSegment & piece, u32 from, Direction direction) const {
    const u32(&links)[2] = direction == UPWARD ? trapezoids[from].above : trapezoids[from].below;
    const auto crossesNearEdge = [&](u32 t) {
        return direction == UPWARD ? CrossesBottom(piece, trapezoids[t]) : CrossesTop(piece, trapezoids[t]);
    };
    const auto crossesFarEdge = [&](u32 t) {
        return direction == UPWARD ? CrossesTop(piece, trapezoids[t]) : CrossesBottom(piece, trapezoids[t]);
    };
    const auto containsStart = [&](u32 t) { return ContainsStart(piece, trapezoids[t]); };
    // The strongest match comes first: the shared edge is crossed, then the far edge, then the
    // start is inside. Each test tries both neighbours, so a weak match on the left can't win over
    // a strong one on the right.
    for (const u32 next : links)
        if (next != PATH_ABSENT && crossesNearEdge(next)) return next;
    for (const u32 next : links)
        if (next != PATH_ABSENT && crossesFarEdge(next)) return next;
    for (const u32 next : links)
        if (next != PATH_ABSENT && containsStart(next)) return next;
    return PATH_ABSENT;
}

// As a fraction of the piece: a point at this distance from its end is safely inside a trapezoid that it crosses.
constexpr f64 END_OFFSET = 0.1;

u32 PathTrapezoids::FindTopTrapezoid(const PathSegment & piece) const {
    const Coord2d & start = piece.start;
    // At the start itself, other walls may meet and make the lookup ambiguous. For a piece from y
    // = 10 to 0, the search begins at y = 9 and climbs while the next trapezoid begins at or below
    // the start.
    u32 current = FindTrapezoid(start + piece.vector * END_OFFSET);
    for (u32 next; (next = FindNextTrapezoid(piece, current, UPWARD)) != PATH_ABSENT; current = next) {
        const Coord2d & low = trapezoids[next].low;
        if (!(IsSameHeight(low.y, start.y) ? low.x < start.x : low.y <= start.y)) break;
    }
    return current;
}

u32 PathTrapezoids::FindBottomTrapezoid(const PathSegment & piece) const {
    const Coord2d & end = piece.end;
    // The same in the other direction: for that piece the search begins at y = 1 and descends
    // while the top of the next trapezoid is at or above the end.
    u32 current = FindTrapezoid(end - piece.vector * END_OFFSET);
    for (u32 next; (next = FindNextTrapezoid(piece, current, DOWNWARD)) != PATH_ABSENT; current = next) {
        const Coord2d & high = trapezoids[next].high;
        if (!(IsSameHeight(high.y, end.y) ? high.x > end.x : high.y >= end.y)) break;
    }
    return current;
}

bool PathTrapezoids::CollectCutTrapezoids(const PathSegment & piece, u32 lowest) {
    m_cutTrapezoids.Clear();
    for (u32 current = lowest;;) {
        // A missing link, or a path longer than the number of trapezoids, means that the links are
        // inconsistent. The second test also ends a cycle.
        if (current == PATH_ABSENT || m_cutTrapezoids.Count() > trapezoids.Count()) return false;
        m_cutTrapezoids.Add({current, {PATH_ABSENT, PATH_ABSENT}});
        const PathBuildTrapezoid & trapezoid = trapezoids[current];
        if (IsSameHeight(trapezoid.high.y, piece.start.y) && trapezoid.high.x >= piece.start.x) return true;
        // Of two neighbours above, the left one is taken if the piece crosses its lower edge,
        // otherwise the right one.
        const bool isLeftNext =
            trapezoid.above[1] == PATH_ABSENT ||
            (trapezoid.above[0] != PATH_ABSENT && CrossesBottom(piece, trapezoids[trapezoid.above[0]]));
        current = trapezoid.above[isLeftNext ? 0 : 1];
    }
}

void PathTrapezoids::SplitAlongWall(u32 wall) {
    // Creates all parts before any are linked and leaves the originals unchanged, because
    // LinkHalves reads the old links of an original together with the parts of the next one.
    for (CutTrapezoid & cut : m_cutTrapezoids) {
        for (const PathBuildSide side : {SIDE_LEFT, SIDE_RIGHT}) {
            PathBuildTrapezoid part = trapezoids[cut.original];
            part.walls[side == SIDE_LEFT ? SIDE_RIGHT : SIDE_LEFT] = wall;
            for (u32 i = 0; i < 2; ++i) part.above[i] = part.below[i] = PATH_ABSENT;
            cut.halves[side] = AddTrapezoid(part);
        }
    }
}

// Links the split parts at the end of the piece with the neighbours there. A part that narrows to a point has none.
void PathTrapezoids::LinkOuterNeighbours(const CutTrapezoid & cut, Direction direction) {
    const auto links = direction == UPWARD ? &PathBuildTrapezoid::above : &PathBuildTrapezoid::below;
    const auto backLinks = direction == UPWARD ? &PathBuildTrapezoid::below : &PathBuildTrapezoid::above;
    const u32 neighbours[2] = {(trapezoids[cut.original].*links)[0], (trapezoids[cut.original].*links)[1]};
    bool isWide[SIDES];
    for (const PathBuildSide side : {SIDE_LEFT, SIDE_RIGHT}) {
        const PathBuildTrapezoid & part = trapezoids[cut.halves[side]];
        const auto & cornerX = direction == UPWARD ? part.topX : part.bottomX;
        // Negated so that NaN, which INF - INF gives at unbounded corners, counts as wide.
        isWide[side] = !(cornerX[SIDE_RIGHT] - cornerX[SIDE_LEFT] <= PATH_TOLERANCE);
    }
    u32 touchingParts[2][SIDES];  // per neighbour, the parts that it touches
    for (u32 i = 0; i < 2; ++i)
        for (const PathBuildSide side : {SIDE_LEFT, SIDE_RIGHT})
            touchingParts[i][side] = isWide[side] ? cut.halves[side] : PATH_ABSENT;
    // With two neighbours and two wide parts, each neighbour touches the part on its own side. If
    // one part narrows to a point, the other touches both neighbours. A single neighbour touches
    // every wide part.
    if (isWide[SIDE_LEFT] && isWide[SIDE_RIGHT] && neighbours[1] != PATH_ABSENT) {
        touchingParts[0][SIDE_RIGHT] = PATH_ABSENT;
        touchingParts[1][SIDE_LEFT] = PATH_ABSENT;
    }
    for (u32 i = 0; i < 2; ++i) {
        if (neighbours[i] == PATH_ABSENT) continue;
        ReplaceLink(backLinks, neighbours[i], cut.original, touchingParts[i][SIDE_LEFT],
                    touchingParts[i][SIDE_RIGHT]);
        for (const u32 part : touchingParts[i]) {
            if (part == PATH_ABSENT) continue;
            u32(&partLinks)[2] = trapezoids[part].*links;
            partLinks[partLinks[0] == PATH_ABSENT ? 0 : 1] = neighbours[i];
        }
    }
}

// Links the parts on each side of the piece with each other. The other neighbour across the edge between two
// trapezoids is linked to the part on its side.
void PathTrapezoids::LinkHalves() {
    const auto link = [&](const CutTrapezoid & from, const CutTrapezoid & to,
                          u32(PathBuildTrapezoid::* links)[2], u32(PathBuildTrapezoid::* backLinks)[2]) {
        const u32 previous[2] = {(trapezoids[from.original].*links)[0],
                                 (trapezoids[from.original].*links)[1]};
        for (const PathBuildSide side : {SIDE_LEFT, SIDE_RIGHT})
            (trapezoids[from.halves[side]].*links)[0] = to.halves[side];
        if (previous[1] == PATH_ABSENT) return;
        // Side of the other neighbour.
        const PathBuildSide side = previous[1] == to.original ? SIDE_LEFT : SIDE_RIGHT;
        // Example: the trapezoid had {6, 9} above and the piece continues into 9, so 6 is on the
        // left. The left part gets {6, left part of 9}, the right part gets the right part of 9,
        // and 6 links back to the left part.
        const u32 otherNeighbour = previous[side == SIDE_LEFT ? 0 : 1];
        u32(&partLinks)[2] = trapezoids[from.halves[side]].*links;
        partLinks[0] = side == SIDE_LEFT ? otherNeighbour : to.halves[side];
        partLinks[1] = side == SIDE_LEFT ? to.halves[side] : otherNeighbour;
        ReplaceLink(backLinks, otherNeighbour, from.original, from.halves[side], PATH_ABSENT);
    };
    for (u32 i = 0; i + 1 < m_cutTrapezoids.Count(); ++i) {
        link(m_cutTrapezoids[i], m_cutTrapezoids[i + 1], &PathBuildTrapezoid::above,
             &PathBuildTrapezoid::below);
        link(m_cutTrapezoids[i + 1], m_cutTrapezoids[i], &PathBuildTrapezoid::below,
             &PathBuildTrapezoid::above);
    }
    // The list runs from bottom to top. If the piece cuts a single trapezoid, both ends belong to
    // it.
    LinkOuterNeighbours(m_cutTrapezoids[0], DOWNWARD);
    LinkOuterNeighbours(m_cutTrapezoids.Top(), UPWARD);
}

// Merges two parts between the same walls, unless something else is between them.
bool PathTrapezoids::TryMerge(u32 lower, u32 upper) {
    // The lower part takes over the top of the upper one and keeps its own index and leaf. Walls
    // are compared by index, so two pieces of one line count as different walls.
    PathBuildTrapezoid & lowerPart = trapezoids[lower];
    const PathBuildTrapezoid & upperPart = trapezoids[upper];
    for (u32 i = 0; i < SIDES; ++i)
        if (lowerPart.walls[i] != upperPart.walls[i]) return false;
    if (lowerPart.above[0] != upper || lowerPart.above[1] != PATH_ABSENT) return false;
    if (upperPart.below[0] != lower || upperPart.below[1] != PATH_ABSENT) return false;
    lowerPart.high = upperPart.high;
    for (u32 i = 0; i < 2; ++i) {
        lowerPart.topX[i] = upperPart.topX[i];
        lowerPart.above[i] = upperPart.above[i];
        if (upperPart.above[i] != PATH_ABSENT)
            ReplaceLink(&PathBuildTrapezoid::below, upperPart.above[i], upper, lower, PATH_ABSENT);
    }
    trapezoids[upper].isRemoved = true;
    return true;
}

void PathTrapezoids::UpdateTree(const PathSegment & line) {
    for (u32 i = 0; i < m_cutTrapezoids.Count(); ++i) {
        CutTrapezoid & cut = m_cutTrapezoids[i];
        // Merging has to come before the node is written, so that it points to the leaf that
        // remains. The merged part replaces the half in the list, which lets a run of three parts
        // between the same walls collapse into the lowest one.
        if (i)
            for (u32 side = 0; side < SIDES; ++side)
                if (TryMerge(m_cutTrapezoids[i - 1].halves[side], cut.halves[side]))
                    cut.halves[side] = m_cutTrapezoids[i - 1].halves[side];
        // Stores the whole line instead of the piece, so the nodes for all pieces of a line test
        // against the same two points.
        nodes[trapezoids[cut.original].leaf] = {
            .kind = PATH_NODE_LINE,
            .start = line.start,
            .end = line.end,
            .children = {trapezoids[cut.halves[SIDE_LEFT]].leaf, trapezoids[cut.halves[SIDE_RIGHT]].leaf},
            .trapezoid = PATH_ABSENT};
        trapezoids[cut.original].isRemoved = true;
    }
}

bool PathTrapezoids::InsertSegment(const PathSegment & piece, const PathSegment & line) {
    u32 upper, lower;
    // Has to run before the tree is pruned, since the lookups for both ends need a trapezoid as
    // their result.
    const u32 top = FindTopTrapezoid(piece);
    // An end that is already the corner isn't split again, as that would add a trapezoid without
    // height.
    if (trapezoids[top].high != piece.start) SplitAtPoint(top, piece.start, &upper, &lower);
    // Searched after the split at the start, which replaces the trapezoid if both ends lie in the
    // same one.
    u32 lowest = FindBottomTrapezoid(piece);
    if (trapezoids[lowest].low != piece.end) {
        SplitAtPoint(lowest, piece.end, &upper, &lower);
        lowest = upper;
    }
    if (!CollectCutTrapezoids(piece, lowest)) return false;
    SplitAlongWall(pieces.Add(piece));
    LinkHalves();
    UpdateTree(line);
    return !m_isBroken;
}
