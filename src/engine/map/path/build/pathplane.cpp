// Removes the unreachable parts of a plane, finds the trapezoids at each portal, and writes the result.
#include "base/rtl/log.h"
#include "engine/map/path/build/pathcuts.h"
#include "engine/map/path/build/pathtrapezoids.h"
#include <cmath>
#include <vector>

namespace {
// FindPortals leaves the trapezoids of a portal on at most one side, since SplitPortal moves the
// right side of a two-sided portal into an entry of its own.
struct Portal {
    PathPortalDef def;
    TArray<u32> trapezoids[SIDES];  // on its left and on its right
    u32 firstTrapezoid = 0;         // index in PlaneBuilder::m_portalTrapezoids
    u32 trapezoidCount = 0;
};

// Builds one plane and is used once, as FindPortals and Write append to members without clearing
// them. The order is InsertSegments, RemoveUnusedTrapezoids, FindPortals, Write: the later steps
// skip what pruning marked as removed, and Write needs the portals that FindPortals stored per
// edge.
class PlaneBuilder {
public:
    PlaneBuilder(const PathPlaneInput & input, PathPortalSpans * spans) : m_input(input), m_spans(spans) {}
    bool InsertSegments(MapProgress * progress);
    void RemoveUnusedTrapezoids();
    bool FindPortals();
    bool Write(TArray<u8> * output);

private:
    using Trapezoid = PathBuildTrapezoid;
    using Node = PathBuildNode;

    // Pruning
    bool IsFlat(u32 index) const;
    u32 FindNonFlatLeaf(u32 trapezoid, u32 (Trapezoid::*links)[2]) const;
    bool RemoveFlatTrapezoids();
    void RemoveTrapezoid(u32 index);
    void RemoveUnreachable();

    // Portals
    void ClipPortalToOtherSide(u32 trapezoid, PathBuildSide side);
    void SplitPortal(u32 portal);
    void AssignPortalTrapezoids(u32 portal);

    // Writing
    void IndexNodesAndVertices();
    u32 GetVertexIndex(const Coord2d & point) const;
    u32 GetNodeReference(u32 node) const {
        return node == PATH_ABSENT ? PATH_ABSENT : m_nodeReferences[node];
    }
    void WriteVertices(TArray<u8> * output) const;
    bool WriteTrapezoid(u32 index, TArray<u8> * output) const;
    void WriteNodes(PathNodeKind kind, TArray<u8> * output) const;
    void WritePortals(TArray<u8> * output) const;

    const PathPlaneInput & m_input;
    PathPortalSpans * m_spans;
    PathTrapezoids m_trapezoidMap;
    std::vector<Portal> m_portals;
    // Indexed by trapezoid * SIDES + side. Entries of removed trapezoids aren't filled in.
    TArray<u32> m_edgePortals;  // two per trapezoid: left and right
    TArray<u32> m_portalTrapezoids;

    TArray<u64> m_vertexKeys;        // keys, sorted
    TArray<u32> m_trapezoidIndices;  // file index per trapezoid
    TArray<u32> m_nodeReferences;    // file reference per node
    TArray<u32> m_nodesByKind[PATH_NODE_KINDS];
};
}  // namespace

// Inserts the pieces between successive cuts of each segment, so 4 cuts give at most 3 pieces and
// fewer than 2 cuts give none. Stops at the first piece that the map rejects.
bool PlaneBuilder::InsertSegments(MapProgress * progress) {
    PathCutter cutter;
    PathSegment line;
    TArray<PathCut> cuts;
    for (u32 i = 0; i < m_input.segments.Count(); ++i) {
        const PathSegment & segment = m_input.segments[i];
        if (cutter.InsertSegment(segment, &line, &cuts)) {
            for (u32 cutIndex = 0; cutIndex + 1 < cuts.Count(); ++cutIndex) {
                const Coord2d a = cuts[cutIndex].point, b = cuts[cutIndex + 1].point;
                if (cuts[cutIndex].isCovered || a == b) continue;
                if (!m_trapezoidMap.InsertSegment({a, b, b - a, segment.portal}, line)) {
                    LogMsg(LOG_ERROR, "Failure: Path map is broken at (%f, %f)", a.x, a.y);
                    return false;
                }
            }
        }
        progress->Set(static_cast<f32>(i + 1) / static_cast<f32>(m_input.segments.Count()));
    }
    return true;
}

// --- Reachable area ---------------------------------------------------------------------------------

// Segment ends at the same height create trapezoids without any height.
bool PlaneBuilder::IsFlat(u32 index) const {
    const Trapezoid & trapezoid = m_trapezoidMap.trapezoids[index];
    // With at most one neighbour above and below, those two can be linked directly when this
    // trapezoid goes. One at a portal stays, since the portal would lose that edge.
    return trapezoid.high.y == trapezoid.low.y && trapezoid.above[1] == PATH_ABSENT &&
           trapezoid.below[1] == PATH_ABSENT &&
           m_trapezoidMap.GetPortal(trapezoid, SIDE_LEFT) == PATH_ABSENT &&
           m_trapezoidMap.GetPortal(trapezoid, SIDE_RIGHT) == PATH_ABSENT;
}

// Follows the first link past a run of flat trapezoids, which have no second one in that
// direction. Returns a leaf node, not a trapezoid, or PATH_ABSENT if the run ends without a
// neighbour.
u32 PlaneBuilder::FindNonFlatLeaf(u32 trapezoid, u32 (Trapezoid::*links)[2]) const {
    while (trapezoid != PATH_ABSENT && IsFlat(trapezoid))
        trapezoid = (m_trapezoidMap.trapezoids[trapezoid].*links)[0];
    return trapezoid == PATH_ABSENT ? PATH_ABSENT : m_trapezoidMap.trapezoids[trapezoid].leaf;
}

// Links the neighbours above and below a flat trapezoid with each other. The entry itself stays in
// the array, so that the indices of the others remain valid.
void PlaneBuilder::RemoveTrapezoid(u32 index) {
    Trapezoid & trapezoid = m_trapezoidMap.trapezoids[index];
    const auto relink = [&](u32 neighbour, u32(Trapezoid::* links)[2], u32 replacement) {
        if (neighbour == PATH_ABSENT) return;
        u32(&neighbourLinks)[2] = m_trapezoidMap.trapezoids[neighbour].*links;
        for (u32 & link : neighbourLinks)
            if (link == index) link = replacement;
        // Keeps a single neighbour in slot 0, as IsFlat and RemoveTrapezoid expect. {7, 7} becomes
        // {7, none} if the replacement was already linked, and {none, 7} becomes {7, none} if
        // there was no replacement.
        if (neighbourLinks[0] == neighbourLinks[1] || neighbourLinks[0] == PATH_ABSENT)
            neighbourLinks[0] = std::exchange(neighbourLinks[1], PATH_ABSENT);
    };
    relink(trapezoid.above[0], &Trapezoid::below, trapezoid.below[0]);
    relink(trapezoid.below[0], &Trapezoid::above, trapezoid.above[0]);
    trapezoid.isRemoved = true;
}

// First redirects the nodes whose leaf is flat, then unlinks the trapezoids. The links have to
// stay intact during the first loop, because FindNonFlatLeaf walks through them.
bool PlaneBuilder::RemoveFlatTrapezoids() {
    TArray<u32> removed;
    for (Node & node : m_trapezoidMap.nodes) {
        if (node.kind == PATH_NODE_LEAF) continue;
        for (u32 i = 0; i < 2; ++i) {
            const u32 child = node.children[i];
            if (child == PATH_ABSENT || m_trapezoidMap.nodes[child].kind != PATH_NODE_LEAF) continue;
            const u32 trapezoid = m_trapezoidMap.nodes[child].trapezoid;
            if (!IsFlat(trapezoid)) continue;
            removed.Add(trapezoid);
            // Below a line, the flat side is dropped. Below a point, child 0 is the part above it,
            // so if that is flat the search goes downward, and for child 1 upward. Both children
            // may then share one leaf.
            node.children[i] = node.kind == PATH_NODE_LINE
                                   ? PATH_ABSENT
                                   : FindNonFlatLeaf(trapezoid, i ? &Trapezoid::above : &Trapezoid::below);
        }
    }
    // Nodes can share a leaf, so a trapezoid may be listed more than once.
    for (const u32 trapezoid : removed)
        if (!m_trapezoidMap.trapezoids[trapezoid].isRemoved) RemoveTrapezoid(trapezoid);
    return !removed.IsEmpty();
}

// The tree is updated in a single backward pass, since children other than leaves follow their parents in the array.
void PlaneBuilder::RemoveUnreachable() {
    TArray<u8> isReached;
    TArray<u32> stack;
    isReached.SetCountZero(m_trapezoidMap.trapezoids.Count());
    const auto visit = [&](u32 trapezoid) {
        if (trapezoid != PATH_ABSENT && !std::exchange(isReached[trapezoid], 1)) stack.Add(trapezoid);
    };
    for (const Coord2d & start : m_input.starts) {
        // Also tries slightly above and below, in case a trapezoid without height was removed there.
        constexpr f64 OFFSET = 0.1;
        // Flat removal can leave a lookup without a result. A start at y = 5 is tried at 5, 5.1
        // and 4.9, and the first hit is used. A start without any hit is skipped.
        for (const f64 offsetY : {0.0, OFFSET, -OFFSET}) {
            const u32 trapezoid = m_trapezoidMap.FindTrapezoid({start.x, start.y + offsetY});
            visit(trapezoid);
            if (trapezoid != PATH_ABSENT) break;
        }
    }
    while (!stack.IsEmpty()) {
        const Trapezoid & t = m_trapezoidMap.trapezoids[stack.Pop()];
        for (u32 i = 0; i < 2; ++i) {
            visit(t.above[i]);
            visit(t.below[i]);
        }
    }
    for (u32 i = 0; i < m_trapezoidMap.trapezoids.Count(); ++i)
        m_trapezoidMap.trapezoids[i].isRemoved |= !isReached[i];

    TArray<u8> isEmptySubtree;
    isEmptySubtree.SetCountZero(m_trapezoidMap.nodes.Count());
    // Leaves are settled before the backward pass, because RemoveFlatTrapezoids can point a node
    // at a leaf that is stored before it.
    for (const Node & node : m_trapezoidMap.nodes)
        if (node.kind == PATH_NODE_LEAF)
            isEmptySubtree[static_cast<u32>(&node - m_trapezoidMap.nodes.Data())] =
                !isReached[node.trapezoid];
    for (u32 i = m_trapezoidMap.nodes.Count(); i--;) {
        Node & node = m_trapezoidMap.nodes[i];
        if (node.kind == PATH_NODE_LEAF) continue;
        for (u32 & child : node.children)
            if (child != PATH_ABSENT && isEmptySubtree[child]) child = PATH_ABSENT;
        // A node that lost both children is dropped by its parent in turn. The root has no parent,
        // so Write tests it separately.
        isEmptySubtree[i] = node.children[0] == PATH_ABSENT && node.children[1] == PATH_ABSENT;
    }
}

void PlaneBuilder::RemoveUnusedTrapezoids() {
    // Removing one trapezoid can leave a neighbour with a single link, which can make that one
    // flat too. The passes therefore repeat until one finds nothing.
    while (RemoveFlatTrapezoids()) {
    }
    RemoveUnreachable();
}

// --- Portals ----------------------------------------------------------------------------------------

// The other side of the portal may be shorter. The part that exceeds it becomes a wall.
void PlaneBuilder::ClipPortalToOtherSide(u32 trapezoid, PathBuildSide side) {
    // Relies on the span that the far plane recorded in AssignPortalTrapezoids. If there is none
    // yet, the portal stays whole here.
    const u32 index = m_trapezoidMap.GetPortal(m_trapezoidMap.trapezoids[trapezoid], side);
    if (index == PATH_ABSENT) return;
    const PathPortalDef & def = m_input.portals[index];
    // The far plane stored its span under its own number, hence farPlane in the key. sharedId has
    // to fit into 16 bits, or it would run into the plane number.
    const u32 key = def.farPlane << 16 | def.sharedId;
    const auto otherSide = std::find_if(m_spans->begin(), m_spans->end(),
                                        [&](const PathPortalSpan & span) { return span.key == key; });
    if (otherSide == m_spans->end()) return;

    // A copy, since SplitAtPoint adds to the array and both tests below need the bounds from
    // before the first split.
    const Trapezoid original = m_trapezoidMap.trapezoids[trapezoid];
    if (std::min(original.high.y, otherSide->top.y) < std::max(original.low.y, otherSide->bottom.y)) {
        m_trapezoidMap.trapezoids[trapezoid].isPortalClosed[side] = true;
        return;
    }
    u32 upper, lower;
    // Example: with a trapezoid from y = 0 to 10 and a far side from 4 to 8, the first split
    // closes 8 to 10 and goes on with 0 to 8. The second closes 0 to 4, which leaves the portal
    // open from 4 to 8.
    if (otherSide->top.y < original.high.y) {
        m_trapezoidMap.SplitAtPoint(trapezoid, otherSide->top, &upper, &lower);
        m_trapezoidMap.trapezoids[upper].isPortalClosed[side] = true;
        trapezoid = lower;
    }
    if (otherSide->bottom.y > original.low.y) {
        m_trapezoidMap.SplitAtPoint(trapezoid, otherSide->bottom, &upper, &lower);
        m_trapezoidMap.trapezoids[lower].isPortalClosed[side] = true;
    }
}

// A portal within one plane is split into two, one per side. The one-way flags define which of them can be crossed.
void PlaneBuilder::SplitPortal(u32 portal) {
    // The old entry keeps the trapezoids on the left, and a new one at the end takes those on the
    // right. With 3 portals, the right side of portal 0 becomes portal 3, and the left edges of
    // its trapezoids change from 0 to 3.
    const u32 flags = m_portals[portal].def.flags, oneWaySide = flags & PATH_ONE_WAY_MASK;
    Portal rightPortal;
    rightPortal.def = m_portals[portal].def;
    rightPortal.trapezoids[SIDE_RIGHT].Swap(m_portals[portal].trapezoids[SIDE_RIGHT]);
    for (const u32 trapezoid : rightPortal.trapezoids[SIDE_RIGHT])
        m_edgePortals[trapezoid * SIDES + SIDE_LEFT] = static_cast<u32>(m_portals.size());
    constexpr u32 CLOSED = 0x4;
    // The entry with the left trapezoids serves crossings from the left, so a portal that is
    // one-way from the left closes the other entry, and vice versa.
    if (oneWaySide == PATH_ONE_WAY_FROM_LEFT) rightPortal.def.flags = CLOSED;
    if (oneWaySide == PATH_ONE_WAY_FROM_RIGHT) m_portals[portal].def.flags = CLOSED;
    m_portals.push_back(std::move(rightPortal));
}

// Expects trapezoids on at most one side, so a two-sided portal has to go through SplitPortal
// first. With none at all, the count stays 0 and no span is recorded.
void PlaneBuilder::AssignPortalTrapezoids(u32 index) {
    Portal & portal = m_portals[index];
    const PathBuildSide side = portal.trapezoids[SIDE_LEFT].IsEmpty() ? SIDE_RIGHT : SIDE_LEFT;
    TArray<u32> & trapezoids = portal.trapezoids[side];
    if (trapezoids.IsEmpty()) return;
    const auto & allTrapezoids = m_trapezoidMap.trapezoids;
    std::sort(trapezoids.begin(), trapezoids.end(),
              [&](u32 a, u32 b) { return IsAbove(allTrapezoids[a].high, allTrapezoids[b].high); });
    // Only a contiguous row of trapezoids belongs to the portal.
    portal.trapezoidCount = 1;
    // Sorted from top to bottom, trapezoids from 10 to 6, 6 to 2 and 1 to 0 give a count of 2 if
    // the gap from 2 to 1 exceeds PATH_TOLERANCE.
    while (portal.trapezoidCount < trapezoids.Count() &&
           std::abs(allTrapezoids[trapezoids[portal.trapezoidCount]].high.y -
                    allTrapezoids[trapezoids[portal.trapezoidCount - 1]].low.y) <= PATH_TOLERANCE)
        ++portal.trapezoidCount;
    portal.firstTrapezoid = m_portalTrapezoids.Count();
    m_portalTrapezoids.AddArray(trapezoids.Data(), portal.trapezoidCount);

    if (portal.def.farPlane == m_input.plane) return;
    // Edge of the trapezoids at the portal.
    const PathBuildSide wall = side == SIDE_LEFT ? SIDE_RIGHT : SIDE_LEFT;
    const Trapezoid &top = allTrapezoids[trapezoids[0]],
                    &bottom = allTrapezoids[trapezoids[portal.trapezoidCount - 1]];
    // Lets planes that are built later with the same list clip their side of the portal to this
    // one. Trapezoids on the left touch the portal with their right wall, which is why the corners
    // come from the opposite side.
    m_spans->Add({m_input.plane << 16 | portal.def.sharedId,
                  {top.topX[wall], top.high.y},
                  {bottom.bottomX[wall], bottom.low.y}});
}

bool PlaneBuilder::FindPortals() {
    // Keeps the order of the input, so the portal numbers stored in the wall pieces index
    // m_portals directly. Sides that are split off go behind them.
    for (const PathPortalDef & def : m_input.portals) m_portals.emplace_back().def = def;
    // ClipPortalToOtherSide can add trapezoids.
    for (u32 i = 0; m_input.plane && i < m_trapezoidMap.trapezoids.Count(); ++i)
        for (const PathBuildSide side : {SIDE_LEFT, SIDE_RIGHT})
            if (!m_trapezoidMap.trapezoids[i].isRemoved) ClipPortalToOtherSide(i, side);
    // Sized once the number of trapezoids is final. The loop above reads the count on each turn
    // and so visits the parts that it adds. A split original is marked as removed, which leaves
    // its other side to those parts.
    m_edgePortals.SetCount(m_trapezoidMap.trapezoids.Count() * SIDES);
    for (u32 i = 0; i < m_trapezoidMap.trapezoids.Count(); ++i) {
        if (m_trapezoidMap.trapezoids[i].isRemoved) continue;
        for (const PathBuildSide side : {SIDE_LEFT, SIDE_RIGHT}) {
            // A portal at the left edge of a trapezoid has that trapezoid on its right, so the
            // side is swapped for the portal's list but not for m_edgePortals.
            const u32 portal = m_trapezoidMap.GetPortal(m_trapezoidMap.trapezoids[i], side);
            m_edgePortals[i * SIDES + side] = portal;
            if (portal != PATH_ABSENT)
                m_portals[portal].trapezoids[side == SIDE_LEFT ? SIDE_RIGHT : SIDE_LEFT].Add(i);
        }
    }
    // The size is read on each turn, so the entries appended by SplitPortal get their trapezoids
    // assigned too. Their left side is empty, so they aren't split again.
    for (u32 i = 0; i < m_portals.size(); ++i) {
        const Portal & portal = m_portals[i];
        if (!portal.trapezoids[SIDE_LEFT].IsEmpty() && !portal.trapezoids[SIDE_RIGHT].IsEmpty()) {
            if (portal.def.farPlane != m_input.plane) {
                const Trapezoid & t = m_trapezoidMap.trapezoids[portal.trapezoids[SIDE_RIGHT][0]];
                LogMsg(LOG_ERROR, "Failure: Dual-sided portal singleton at (%f, %f)", t.topX[SIDE_LEFT],
                       t.high.y);
                return false;
            }
            // Adds to m_portals, which can move its elements, so the reference above must not be
            // used after this call.
            SplitPortal(i);
        }
        AssignPortalTrapezoids(i);
    }
    return true;
}

// --- File format ------------------------------------------------------------------------------------

// Vertices are merged on a grid of PATH_TOLERANCE.
static u64 MakeVertexKey(const Coord2d & point) {
    // Truncates toward zero: 2.2 and 2.9 grid steps both give 2. Going through i32 lets negative
    // values survive: -1 is stored as 0xFFFFFFFF, and WriteVertices turns it back into -1. The
    // quotient has to fit into an i32.
    const auto toGrid = [](f64 value) { return static_cast<u32>(static_cast<i32>(value / PATH_TOLERANCE)); };
    return u64{toGrid(point.x)} << 32 | toGrid(point.y);
}

// The key has to be in the list, as a missing one would yield the index of the next larger key.
// That holds for the nodes that IndexNodesAndVertices visited.
u32 PlaneBuilder::GetVertexIndex(const Coord2d & point) const {
    const u64 key = MakeVertexKey(point);
    return static_cast<u32>(std::lower_bound(m_vertexKeys.begin(), m_vertexKeys.end(), key) -
                            m_vertexKeys.begin());
}

// Assigns the references in depth-first order. The root becomes the first node of its kind.
void PlaneBuilder::IndexNodesAndVertices() {
    constexpr u32 FIRST_REFERENCES[PATH_NODE_KINDS] = {0, PATH_FILE_FIRST_POINT, PATH_FILE_FIRST_LEAF};
    m_nodeReferences.SetCount(m_trapezoidMap.nodes.Count());
    std::fill(m_nodeReferences.begin(), m_nodeReferences.end(), PATH_ABSENT);
    TArray<u32> stack;
    stack.Add(0);
    while (!stack.IsEmpty()) {
        const u32 index = stack.Pop();
        // A node can have several parents, through merged trapezoids or redirected leaves, but is
        // numbered once. Nodes that are cut off from the root keep PATH_ABSENT and aren't written.
        if (m_nodeReferences[index] != PATH_ABSENT) continue;
        const Node & node = m_trapezoidMap.nodes[index];
        m_nodeReferences[index] = FIRST_REFERENCES[node.kind] + m_nodesByKind[node.kind].Add(index);
        if (node.kind == PATH_NODE_LEAF) continue;
        m_vertexKeys.Add(MakeVertexKey(node.start));
        if (node.kind == PATH_NODE_LINE) m_vertexKeys.Add(MakeVertexKey(node.end));
        for (const u32 child : node.children)
            if (child != PATH_ABSENT) stack.Add(child);
    }
    std::sort(m_vertexKeys.begin(), m_vertexKeys.end());
    m_vertexKeys.SetCount(
        static_cast<u32>(std::unique(m_vertexKeys.begin(), m_vertexKeys.end()) - m_vertexKeys.begin()));
}

void PlaneBuilder::WriteVertices(TArray<u8> * output) const {
    const auto fromGrid = [](u64 gridValue) {
        return static_cast<f32>(static_cast<i32>(static_cast<u32>(gridValue)) * PATH_TOLERANCE);
    };
    for (const u64 key : m_vertexKeys) MsWrite(output, Coord2f{fromGrid(key >> 32), fromGrid(key)});
}

// Returns false at the first infinite or NaN bound, for example when the reached area isn't
// enclosed by walls. The record is then incomplete.
bool PlaneBuilder::WriteTrapezoid(u32 index, TArray<u8> * output) const {
    const Trapezoid & trapezoid = m_trapezoidMap.trapezoids[index];
    for (const auto & links : {trapezoid.above, trapezoid.below})
        for (u32 i = 0; i < 2; ++i)
            MsWrite(output, links[i] == PATH_ABSENT ? PATH_ABSENT : m_trapezoidIndices[links[i]]);
    // The cast turns PATH_ABSENT into 0xFFFF, which equals PATH_FILE_NO_PORTAL. Write therefore
    // requires fewer portals than that.
    for (const u32 side : {SIDE_LEFT, SIDE_RIGHT})
        MsWrite(output, static_cast<u16>(m_edgePortals[index * SIDES + side]));
    const f32 high = static_cast<f32>(trapezoid.high.y), low = static_cast<f32>(trapezoid.low.y);
    const f32 topLeft = static_cast<f32>(trapezoid.topX[SIDE_LEFT]),
              topRight = static_cast<f32>(trapezoid.topX[SIDE_RIGHT]);
    const f32 bottomLeft = static_cast<f32>(trapezoid.bottomX[SIDE_LEFT]),
              bottomRight = static_cast<f32>(trapezoid.bottomX[SIDE_RIGHT]);
    // The corners are computed per wall, so rounding can swap them at a narrow end. The maximum
    // keeps the right corner from falling left of the left one.
    for (const f32 value : {MathMax(high, low), low, topLeft, MathMax(topRight, topLeft), bottomLeft,
                            MathMax(bottomRight, bottomLeft)}) {
        if (!std::isfinite(value)) return false;
        MsWrite(output, value);
    }
    return true;
}

void PlaneBuilder::WriteNodes(PathNodeKind kind, TArray<u8> * output) const {
    for (const u32 index : m_nodesByKind[kind]) {
        const Node & node = m_trapezoidMap.nodes[index];
        MsWrite(output, GetVertexIndex(node.start));
        if (kind == PATH_NODE_LINE) MsWrite(output, GetVertexIndex(node.end));
        for (const u32 child : node.children) MsWrite(output, GetNodeReference(child));
    }
}

void PlaneBuilder::WritePortals(TArray<u8> * output) const {
    for (const Portal & portal : m_portals) {
        for (const u32 value :
             {portal.trapezoidCount, portal.firstTrapezoid, portal.def.farPlane, portal.def.sharedId})
            MsWrite(output, static_cast<u16>(value));
        MsWrite(output, static_cast<u8>(portal.def.flags));
    }
}

// Can fail after chunks were added, so the output is incomplete if this returns false.
bool PlaneBuilder::Write(TArray<u8> * output) {
    // Pruning has cut both branches of the root. If no piece was inserted, the root is still a
    // leaf, and the infinite bounds of its trapezoid make WriteTrapezoid fail as soon as there is
    // a start.
    if (m_trapezoidMap.nodes[0].kind != PATH_NODE_LEAF &&
        m_trapezoidMap.nodes[0].children[0] == PATH_ABSENT &&
        m_trapezoidMap.nodes[0].children[1] == PATH_ABSENT) {
        LogMsg(LOG_ERROR, "Failure: No start point reaches the path map");
        return false;
    }
    IndexNodesAndVertices();
    TArray<u32> remainingTrapezoids;
    m_trapezoidIndices.SetCount(m_trapezoidMap.trapezoids.Count());
    // Closes the gaps: if trapezoids 0, 2 and 5 remain, they get the file indices 0, 1 and 2.
    for (u32 i = 0; i < m_trapezoidMap.trapezoids.Count(); ++i)
        if (!m_trapezoidMap.trapezoids[i].isRemoved) m_trapezoidIndices[i] = remainingTrapezoids.Add(i);

    const auto writeChunk = [&](PathPlaneChunk tag, auto && write) {
        const u32 chunkBegin = MsChunkWriteBegin(output, tag);
        write();
        MsChunkWriteEnd(output, chunkBegin);
    };
    writeChunk(PATH_PLANE_COUNTS, [&] {
        for (const u32 count : {m_input.starts.Count(), m_vertexKeys.Count(), remainingTrapezoids.Count(),
                                m_nodesByKind[PATH_NODE_LINE].Count(), m_nodesByKind[PATH_NODE_POINT].Count(),
                                m_nodesByKind[PATH_NODE_LEAF].Count(), static_cast<u32>(m_portals.size()),
                                m_portalTrapezoids.Count()})
            MsWrite(output, count);
    });
    writeChunk(PATH_PLANE_STARTS, [&] {
        for (const Coord2d & start : m_input.starts)
            MsWrite(output, Coord2f{static_cast<f32>(start.x), static_cast<f32>(start.y)});
    });
    writeChunk(PATH_PLANE_VERTICES, [&] { WriteVertices(output); });
    bool isFinite = true;
    writeChunk(PATH_PLANE_TRAPEZOIDS, [&] {
        for (const u32 trapezoid : remainingTrapezoids)
            isFinite = isFinite && WriteTrapezoid(trapezoid, output);
    });
    if (!isFinite) {
        LogMsg(LOG_ERROR, "Failure: Infinite trapezoid bounds");
        return false;
    }
    // The kind is enough to find the root, which has position 0 among the nodes of its kind.
    writeChunk(PATH_PLANE_ROOT, [&] { MsWrite(output, static_cast<u8>(m_trapezoidMap.nodes[0].kind)); });
    writeChunk(PATH_PLANE_LINES, [&] { WriteNodes(PATH_NODE_LINE, output); });
    writeChunk(PATH_PLANE_POINTS, [&] { WriteNodes(PATH_NODE_POINT, output); });
    writeChunk(PATH_PLANE_LEAVES, [&] {
        for (const u32 index : m_nodesByKind[PATH_NODE_LEAF])
            MsWrite(output, m_trapezoidIndices[m_trapezoidMap.nodes[index].trapezoid]);
    });
    writeChunk(PATH_PLANE_PORTAL_TRAPEZOIDS, [&] {
        for (const u32 index : m_portalTrapezoids) MsWrite(output, m_trapezoidIndices[index]);
    });
    writeChunk(PATH_PLANE_PORTALS, [&] { WritePortals(output); });
    // Portal indices and the ranges in WritePortals take 16 bits, with 0xFFFF reserved for no
    // portal: 65534 portals pass, 65535 fail.
    return m_portals.size() < PATH_FILE_NO_PORTAL && m_portalTrapezoids.Count() <= 0xFFFF;
}

// The spans are shared between planes. This one clips its portals to those already in the list and
// adds its own, so the order in which planes are built affects which side is clipped.
bool PathBuildPlane(const PathPlaneInput & input, PathPortalSpans * spans, MapProgress * progress,
                    TArray<u8> * output) {
    PlaneBuilder builder(input, spans);
    {
        MapProgressScope scope(progress, 0.8f);
        if (!builder.InsertSegments(progress)) return false;
    }
    builder.RemoveUnusedTrapezoids();
    return builder.FindPortals() && builder.Write(output);
}
