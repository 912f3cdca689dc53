/*
 * Inserts outline segments one at a time into a search tree, and returns where each one meets
 * earlier ones. InsertSegment calls FindCuts, which walks the tree and lets AddCutsAtNode compare
 * the segment with one node at a time. The covered ranges and free children found on the way are
 * members that the next search clears. InsertSegment then reduces the sorted cuts and stores the
 * trimmed segment at each free child. Earlier segments are not cut again, so the result depends on
 * the order of insertion.
 */
#include "engine/map/path/build/pathcuts.h"

#include <cmath>

// Merges ranges that touch.
void PathCutter::AddCoveredRange(f64 low, f64 high) {
    // With {0, 0.2} and {0.5, 0.7} stored, adding 0.2 to 0.5 leaves the single range {0, 0.7}. A
    // range that touches none is inserted between its neighbours, which keeps the list sorted.
    u32 begin = 0;
    while (begin < m_coveredRanges.Count() && m_coveredRanges[begin].high < low) ++begin;
    u32 end = begin;
    for (; end < m_coveredRanges.Count() && m_coveredRanges[end].low <= high; ++end) {
        low = std::min(low, m_coveredRanges[end].low);
        high = std::max(high, m_coveredRanges[end].high);
    }
    m_coveredRanges.Delete(begin, end - begin);
    m_coveredRanges.Insert(begin, {low, high});
}

bool PathCutter::AddCutsAtNode(const PathSegment & segment, const Node & node, TArray<PathCut> * cuts) {
    const Coord2d & vector = segment.vector;
    const f64 cross = Cross(vector, node.vector);
    if (cross == 0) {  // parallel: the segments may overlap
        if ((node.end.x - segment.start.x) * vector.y != vector.x * (node.end.y - segment.start.y))
            return false;
        // Dividing by the larger component avoids a division by zero on vertical and horizontal
        // lines.
        const bool isMostlyHorizontal = std::abs(vector.x) > std::abs(vector.y);
        const auto getT = [&](const Coord2d & point) {
            return isMostlyHorizontal ? (point.x - segment.start.x) / vector.x
                                      : (point.y - segment.start.y) / vector.y;
        };
        const f64 startT = getT(node.start), endT = getT(node.end), low = std::min(startT, endT),
                  high = std::max(startT, endT);
        if (startT > 0 && startT < 1) cuts->Add({startT, node.start});
        if (endT > 0 && endT < 1) cuts->Add({endT, node.end});
        if (high > 0 && low < 1) AddCoveredRange(low, high);
        return false;
    }
    const Coord2d offset = segment.start - node.start;
    const f64 t = (offset.y * node.vector.x - offset.x * node.vector.y) / cross;
    if (!(t > 0 && t < 1)) return false;
    const f64 nodeT = (vector.x * offset.y - vector.y * offset.x) / cross;
    if (!(nodeT >= 0 && nodeT <= 1)) return true;  // only crosses the extension of the node's segment
    Coord2d point = segment.start + vector * t;
    // Rounding could move the point off the node, so the height of a horizontal node and the exact
    // ends of any node are reused.
    if (node.vector.y == 0) point.y = node.start.y;
    cuts->Add({t, nodeT == 0 ? node.start : nodeT == 1 ? node.end : point});
    return true;
}

void PathCutter::FindCuts(const PathSegment & segment, TArray<PathCut> * cuts) {
    m_coveredRanges.Clear();
    m_freeChildren.Clear();
    m_stack.Clear();
    m_stack.Add(0);
    while (!m_stack.IsEmpty()) {
        const u32 index = m_stack.Pop();
        const Node & node = m_nodes[index];
        bool isSideReached[2] = {true, true};
        const bool crossesNodeLine = AddCutsAtNode(segment, node, cuts);
        if (!crossesNodeLine) {
            // Positive values belong to side 1, negative ones to side 0. A segment that has an end
            // on the line, or lies along it, descends into both.
            const f64 start = Cross(segment.start - node.start, node.vector);
            const f64 end = Cross(segment.end - node.start, node.vector);
            isSideReached[0] = !(start > 0 && end > 0);
            isSideReached[1] = !(start < 0 && end < 0);
        }
        for (u32 side = 0; side < 2; ++side) {
            if (!isSideReached[side]) continue;
            if (node.children[side] != PATH_ABSENT)
                m_stack.Add(node.children[side]);
            else
                m_freeChildren.Add(index * 2 + side);
        }
    }
}

bool PathCutter::InsertSegment(const PathSegment & segment, PathSegment * trimmed, TArray<PathCut> * cuts) {
    cuts->Clear();
    cuts->Add({0, segment.start});
    cuts->Add({1, segment.end});
    if (!m_nodes.IsEmpty()) FindCuts(segment, cuts);
    std::sort(cuts->begin(), cuts->end(), [](const PathCut & a, const PathCut & b) { return a.t < b.t; });

    // Keep one cut per position, and none inside covered ranges.
    u32 keptCount = 0, range = 0;
    for (u32 i = 0; i < cuts->Count(); ++i) {
        const f64 t = (*cuts)[i].t;
        if (keptCount && (*cuts)[keptCount - 1].t == t) continue;
        while (range < m_coveredRanges.Count() && m_coveredRanges[range].high <= t) ++range;
        const bool isInRange = range < m_coveredRanges.Count() && m_coveredRanges[range].low <= t;
        // A cut at the start of a range stays and is marked as covered; those further inside are
        // dropped. With a range from -0.5 to 0.25, the cut at 0 goes, and the one at 0.25 becomes
        // the new start.
        if (isInRange && m_coveredRanges[range].low < t) continue;
        (*cuts)[keptCount++] = {t, (*cuts)[i].point, isInRange};
    }
    cuts->SetCount(keptCount);
    if (keptCount < 2 ||
        std::all_of(cuts->begin(), cuts->end() - 1, [](const PathCut & cut) { return cut.isCovered; }))
        return false;

    *trimmed = segment;
    // The t values of the cuts still refer to the segment as it was passed in, not to the trimmed
    // one.
    trimmed->start = (*cuts)[0].point;
    trimmed->end = cuts->Top().point;
    trimmed->vector = trimmed->end - trimmed->start;
    const Node node = {trimmed->start, trimmed->end, trimmed->vector, {PATH_ABSENT, PATH_ABSENT}};
    if (m_nodes.IsEmpty()) m_nodes.Add(node);
    // The right side is evaluated first, so the parent is looked up after Add may have moved the
    // nodes. Child 7 means side 1 of node 3.
    for (const u32 child : m_freeChildren) m_nodes[child / 2].children[child % 2] = m_nodes.Add(node);
    return true;
}
