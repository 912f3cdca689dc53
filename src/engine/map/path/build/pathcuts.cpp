#include "engine/map/path/build/pathcuts.h"
#include <cmath>

// Ranges that touch become one.
void PathCutter::AddRange(f64 low, f64 high) {
    u32 at = 0;
    while (at < m_covered.Count() && m_covered[at].high < low) ++at;
    u32 end = at;
    for (; end < m_covered.Count() && m_covered[end].low <= high; ++end) {
        low = std::min(low, m_covered[end].low);
        high = std::max(high, m_covered[end].high);
    }
    m_covered.Delete(at, end - at);
    m_covered.Insert(at, {low, high});
}

bool PathCutter::Meet(const PathSegment & segment, const Node & node, TArray<PathCut> * cuts) {
    const Coord2d & w = segment.vector;
    const f64 across = Cross(w, node.vector);
    if (across == 0) {
        if ((node.end.x - segment.start.x) * w.y != w.x * (node.end.y - segment.start.y)) return false;
        const bool isLevel = std::abs(w.x) > std::abs(w.y);
        const auto along = [&](const Coord2d & point) {
            return isLevel ? (point.x - segment.start.x) / w.x : (point.y - segment.start.y) / w.y;
        };
        const f64 a = along(node.start), b = along(node.end), low = std::min(a, b), high = std::max(a, b);
        if (a > 0 && a < 1) cuts->Add({a, node.start, false});
        if (b > 0 && b < 1) cuts->Add({b, node.end, false});
        if (high > 0 && low < 1) AddRange(low, high);
        return false;
    }
    const Coord2d gap = segment.start - node.start;
    const f64 t = (gap.y * node.vector.x - gap.x * node.vector.y) / across;
    if (!(t > 0 && t < 1)) return false;
    const f64 onNode = (w.x * gap.y - w.y * gap.x) / across;
    if (!(onNode >= 0 && onNode <= 1)) return true;
    Coord2d point = segment.start + w * t;
    if (node.vector.y == 0) point.y = node.start.y;
    cuts->Add({t, onNode == 0 ? node.start : onNode == 1 ? node.end : point, false});
    return true;
}

void PathCutter::FindCuts(const PathSegment & segment, TArray<PathCut> * cuts) {
    m_covered.Clear();
    m_slots.Clear();
    m_stack.Clear();
    m_stack.Add(0);
    while (!m_stack.IsEmpty()) {
        const u32 at = m_stack.Pop();
        const Node & node = m_nodes[at];
        bool isReached[2] = {true, true};
        if (!Meet(segment, node, cuts)) {
            const f64 start = Cross(segment.start - node.start, node.vector);
            const f64 end = Cross(segment.end - node.start, node.vector);
            isReached[0] = !(start > 0 && end > 0);
            isReached[1] = !(start < 0 && end < 0);
        }
        for (u32 side = 0; side < 2; ++side) {
            if (!isReached[side]) continue;
            if (node.children[side] != PATH_ABSENT)
                m_stack.Add(node.children[side]);
            else
                m_slots.Add(at * 2 + side);
        }
    }
}

bool PathCutter::Insert(const PathSegment & segment, PathSegment * trimmed, TArray<PathCut> * cuts) {
    cuts->Clear();
    cuts->Add({0, segment.start, false});
    cuts->Add({1, segment.end, false});
    if (!m_nodes.IsEmpty()) FindCuts(segment, cuts);
    std::sort(cuts->begin(), cuts->end(), [](const PathCut & a, const PathCut & b) { return a.t < b.t; });

    // Of each place one, and none within what is covered.
    u32 kept = 0, range = 0;
    for (u32 i = 0; i < cuts->Count(); ++i) {
        const f64 t = (*cuts)[i].t;
        if (kept && (*cuts)[kept - 1].t == t) continue;
        while (range < m_covered.Count() && m_covered[range].high <= t) ++range;
        const bool isInRange = range < m_covered.Count() && m_covered[range].low <= t;
        if (isInRange && m_covered[range].low < t) continue;
        (*cuts)[kept++] = {t, (*cuts)[i].point, isInRange};
    }
    cuts->SetCount(kept);
    if (kept < 2 ||
        std::all_of(cuts->begin(), cuts->end() - 1, [](const PathCut & each) { return each.isCovered; }))
        return false;

    *trimmed = segment;
    trimmed->start = (*cuts)[0].point;
    trimmed->end = cuts->Top().point;
    trimmed->vector = trimmed->end - trimmed->start;
    const Node node = {trimmed->start, trimmed->end, trimmed->vector, {PATH_ABSENT, PATH_ABSENT}};
    if (m_nodes.IsEmpty()) m_nodes.Add(node);
    for (const u32 slot : m_slots) m_nodes[slot / 2].children[slot % 2] = m_nodes.Add(node);
    return true;
}
