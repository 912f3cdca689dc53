// What of a cut plane is kept, which trapezoids its portals lead to, and how it is written.
#include "base/rtl/log.h"
#include "engine/map/path/build/pathcuts.h"
#include "engine/map/path/build/pathtrapezoids.h"
#include <cmath>
#include <vector>

namespace {
struct Portal {
    PathPortalDef def;
    TArray<u32> trapezoids[SIDES];  // to its left and to its right
    u32 first = 0;                  // of PlaneBuilder::m_touching, once it has only one side
    u32 count = 0;
};

class PlaneBuilder {
public:
    PlaneBuilder(const PathPlaneInput & input, PathSpans * spans) : m_input(input), m_spans(spans) {}
    bool Cut(MapProgress * progress);
    void Prune();
    bool FindPortals();
    bool Write(TArray<u8> * output);

private:
    using Trapezoid = PathBuildTrapezoid;
    using Node = PathBuildNode;

    // Pruning
    bool IsFlat(u32 trapezoid) const;
    u32 FindBeside(u32 trapezoid, u32 (Trapezoid::*links)[2]) const;
    bool RemoveFlat();
    void Remove(u32 trapezoid);
    void Flood();

    // Portals
    void FitWall(u32 trapezoid, PathBuildSide side);
    void Divide(u32 portal);
    void Settle(u32 portal);

    // Writing
    void Number();
    u32 VertexOf(const Coord2d & point) const;
    u32 NumberOf(u32 node) const { return node == PATH_ABSENT ? PATH_ABSENT : m_numbers[node]; }
    bool WriteTrapezoid(u32 trapezoid, TArray<u8> * output) const;

    const PathPlaneInput & m_input;
    PathSpans * m_spans;
    PathTrapezoids m_map;
    std::vector<Portal> m_portals;
    TArray<u32> m_wallPortals;  // of each trapezoid, left and right
    TArray<u32> m_touching;

    TArray<u64> m_vertices;  // sorted
    TArray<u32> m_indexes;   // of trapezoids in the file
    TArray<u32> m_numbers;   // of nodes
    TArray<u32> m_ordered[PATH_NODE_KINDS];
};
}  // namespace

bool PlaneBuilder::Cut(MapProgress * progress) {
    PathCutter cutter;
    PathSegment line;
    TArray<PathCut> cuts;
    for (u32 i = 0; i < m_input.segments.Count(); ++i) {
        const PathSegment & segment = m_input.segments[i];
        if (cutter.Insert(segment, &line, &cuts)) {
            for (u32 n = 0; n + 1 < cuts.Count(); ++n) {
                const Coord2d a = cuts[n].point, b = cuts[n + 1].point;
                if (cuts[n].isCovered || a == b) continue;
                if (!m_map.Insert({a, b, b - a, segment.portal}, line)) {
                    LogMsg(LOG_ERROR, "Failure: Path map is broken at (%f, %f)", a.x, a.y);
                    return false;
                }
            }
        }
        progress->Set(static_cast<f32>(i + 1) / static_cast<f32>(m_input.segments.Count()));
    }
    return true;
}

// --- What is kept -----------------------------------------------------------------------------------

// Points at the same height leave trapezoids without any.
bool PlaneBuilder::IsFlat(u32 trapezoid) const {
    const Trapezoid & t = m_map.trapezoids[trapezoid];
    return t.high.y == t.low.y && t.above[1] == PATH_ABSENT && t.below[1] == PATH_ABSENT &&
           m_map.GetPortal(t, SIDE_LEFT) == PATH_ABSENT && m_map.GetPortal(t, SIDE_RIGHT) == PATH_ABSENT;
}

u32 PlaneBuilder::FindBeside(u32 trapezoid, u32 (Trapezoid::*links)[2]) const {
    while (trapezoid != PATH_ABSENT && IsFlat(trapezoid)) trapezoid = (m_map.trapezoids[trapezoid].*links)[0];
    return trapezoid == PATH_ABSENT ? PATH_ABSENT : m_map.trapezoids[trapezoid].leaf;
}

void PlaneBuilder::Remove(u32 trapezoid) {
    Trapezoid & t = m_map.trapezoids[trapezoid];
    const auto join = [&](u32 at, u32(Trapezoid::* links)[2], u32 beyond) {
        if (at == PATH_ABSENT) return;
        u32(&own)[2] = m_map.trapezoids[at].*links;
        for (u32 & each : own)
            if (each == trapezoid) each = beyond;
        if (own[0] == own[1] || own[0] == PATH_ABSENT) own[0] = std::exchange(own[1], PATH_ABSENT);
    };
    join(t.above[0], &Trapezoid::below, t.below[0]);
    join(t.below[0], &Trapezoid::above, t.above[0]);
    t.isDead = true;
}

bool PlaneBuilder::RemoveFlat() {
    TArray<u32> removed;
    for (Node & node : m_map.nodes) {
        if (node.kind == PATH_NODE_LEAF) continue;
        for (u32 i = 0; i < 2; ++i) {
            const u32 child = node.children[i];
            if (child == PATH_ABSENT || m_map.nodes[child].kind != PATH_NODE_LEAF) continue;
            const u32 trapezoid = m_map.nodes[child].trapezoid;
            if (!IsFlat(trapezoid)) continue;
            removed.Add(trapezoid);
            node.children[i] = node.kind == PATH_NODE_LINE
                                   ? PATH_ABSENT
                                   : FindBeside(trapezoid, i ? &Trapezoid::above : &Trapezoid::below);
        }
    }
    for (const u32 each : removed)
        if (!m_map.trapezoids[each].isDead) Remove(each);
    return !removed.IsEmpty();
}

// Children lie behind their parents in the array, but for leaves: one walk from the end tells what is left.
void PlaneBuilder::Flood() {
    TArray<u8> isReached;
    TArray<u32> stack;
    isReached.SetCountZero(m_map.trapezoids.Count());
    const auto reach = [&](u32 trapezoid) {
        if (trapezoid != PATH_ABSENT && !std::exchange(isReached[trapezoid], 1)) stack.Add(trapezoid);
    };
    for (const Coord2d & start : m_input.starts) {
        constexpr f64 ASIDE = 0.1;  // of the height of some corner, where nothing is left
        for (const f64 y : {0.0, ASIDE, -ASIDE}) {
            const u32 trapezoid = m_map.Find({start.x, start.y + y});
            reach(trapezoid);
            if (trapezoid != PATH_ABSENT) break;
        }
    }
    while (!stack.IsEmpty()) {
        const Trapezoid & t = m_map.trapezoids[stack.Pop()];
        for (u32 i = 0; i < 2; ++i) {
            reach(t.above[i]);
            reach(t.below[i]);
        }
    }
    for (u32 i = 0; i < m_map.trapezoids.Count(); ++i) m_map.trapezoids[i].isDead |= !isReached[i];

    TArray<u8> isEmpty;
    isEmpty.SetCountZero(m_map.nodes.Count());
    for (const Node & node : m_map.nodes)
        if (node.kind == PATH_NODE_LEAF)
            isEmpty[static_cast<u32>(&node - m_map.nodes.Data())] = !isReached[node.trapezoid];
    for (u32 i = m_map.nodes.Count(); i--;) {
        Node & node = m_map.nodes[i];
        if (node.kind == PATH_NODE_LEAF) continue;
        for (u32 & child : node.children)
            if (child != PATH_ABSENT && isEmpty[child]) child = PATH_ABSENT;
        isEmpty[i] = node.children[0] == PATH_ABSENT && node.children[1] == PATH_ABSENT;
    }
}

void PlaneBuilder::Prune() {
    while (RemoveFlat()) {
    }
    Flood();
}

// --- Portals ----------------------------------------------------------------------------------------

// The other side of a portal may be shorter: what reaches beyond it is a wall.
void PlaneBuilder::FitWall(u32 trapezoid, PathBuildSide side) {
    const u32 index = m_map.GetPortal(m_map.trapezoids[trapezoid], side);
    if (index == PATH_ABSENT) return;
    const PathPortalDef & def = m_input.portals[index];
    const u32 key = def.farPlane << 16 | def.number;
    const auto span = std::find_if(m_spans->begin(), m_spans->end(),
                                   [&](const PathSpan & each) { return each.key == key; });
    if (span == m_spans->end()) return;

    const Trapezoid previous = m_map.trapezoids[trapezoid];
    if (std::min(previous.high.y, span->top.y) < std::max(previous.low.y, span->bottom.y)) {
        m_map.trapezoids[trapezoid].isPortalShut[side] = true;
        return;
    }
    u32 upper, lower;
    if (span->top.y < previous.high.y) {
        m_map.Split(trapezoid, span->top, &upper, &lower);
        m_map.trapezoids[upper].isPortalShut[side] = true;
        trapezoid = lower;
    }
    if (span->bottom.y > previous.low.y) {
        m_map.Split(trapezoid, span->bottom, &upper, &lower);
        m_map.trapezoids[lower].isPortalShut[side] = true;
    }
}

// A portal within one plane is two: one for each side. Marks say from which side it can be walked through.
void PlaneBuilder::Divide(u32 portal) {
    const u32 flags = m_portals[portal].def.flags, marks = flags & PATH_MARK_ONE_WAY;
    Portal copy;
    copy.def = m_portals[portal].def;
    copy.trapezoids[SIDE_RIGHT].Swap(m_portals[portal].trapezoids[SIDE_RIGHT]);
    for (const u32 each : copy.trapezoids[SIDE_RIGHT])
        m_wallPortals[each * SIDES + SIDE_LEFT] = static_cast<u32>(m_portals.size());
    constexpr u32 CLOSED = 0x4;
    if (marks == 1) copy.def.flags = CLOSED;
    if (marks == 2) m_portals[portal].def.flags = CLOSED;
    m_portals.push_back(std::move(copy));
}

void PlaneBuilder::Settle(u32 index) {
    Portal & portal = m_portals[index];
    const PathBuildSide side = portal.trapezoids[SIDE_LEFT].IsEmpty() ? SIDE_RIGHT : SIDE_LEFT;
    TArray<u32> & touching = portal.trapezoids[side];
    if (touching.IsEmpty()) return;
    const auto & all = m_map.trapezoids;
    std::sort(touching.begin(), touching.end(),
              [&](u32 a, u32 b) { return IsAbove(all[a].high, all[b].high); });
    // Only what hangs together.
    portal.count = 1;
    while (portal.count < touching.Count() &&
           std::abs(all[touching[portal.count]].high.y - all[touching[portal.count - 1]].low.y) <=
               PATH_TOLERANCE)
        ++portal.count;
    portal.first = m_touching.Count();
    m_touching.AddArray(touching.Data(), portal.count);

    if (portal.def.farPlane == m_input.plane) return;
    const PathBuildSide wall = side == SIDE_LEFT ? SIDE_RIGHT : SIDE_LEFT;  // of the trapezoids
    const Trapezoid &top = all[touching[0]], &bottom = all[touching[portal.count - 1]];
    m_spans->Add({m_input.plane << 16 | portal.def.number,
                  {top.topX[wall], top.high.y},
                  {bottom.bottomX[wall], bottom.low.y}});
}

bool PlaneBuilder::FindPortals() {
    for (const PathPortalDef & def : m_input.portals) m_portals.emplace_back().def = def;
    for (u32 i = 0; m_input.plane && i < m_map.trapezoids.Count(); ++i)  // more may come
        for (const PathBuildSide side : {SIDE_LEFT, SIDE_RIGHT})
            if (!m_map.trapezoids[i].isDead) FitWall(i, side);
    m_wallPortals.SetCount(m_map.trapezoids.Count() * SIDES);
    for (u32 i = 0; i < m_map.trapezoids.Count(); ++i) {
        if (m_map.trapezoids[i].isDead) continue;
        for (const PathBuildSide side : {SIDE_LEFT, SIDE_RIGHT}) {
            const u32 portal = m_map.GetPortal(m_map.trapezoids[i], side);
            m_wallPortals[i * SIDES + side] = portal;
            if (portal != PATH_ABSENT)
                m_portals[portal].trapezoids[side == SIDE_LEFT ? SIDE_RIGHT : SIDE_LEFT].Add(i);
        }
    }
    for (u32 i = 0; i < m_portals.size(); ++i) {
        const Portal & portal = m_portals[i];
        if (!portal.trapezoids[SIDE_LEFT].IsEmpty() && !portal.trapezoids[SIDE_RIGHT].IsEmpty()) {
            if (portal.def.farPlane != m_input.plane) {
                const Trapezoid & t = m_map.trapezoids[portal.trapezoids[SIDE_RIGHT][0]];
                LogMsg(LOG_ERROR, "Failure: Dual-sided portal singleton at (%f, %f)", t.topX[SIDE_LEFT],
                       t.high.y);
                return false;
            }
            Divide(i);
        }
        Settle(i);
    }
    return true;
}

// --- The file ---------------------------------------------------------------------------------------

// Points are told apart on a grid of a hundredth.
static u64 VertexKey(const Coord2d & point) {
    const auto snap = [](f64 value) { return static_cast<u32>(static_cast<i32>(value / PATH_TOLERANCE)); };
    return u64{snap(point.x)} << 32 | snap(point.y);
}

u32 PlaneBuilder::VertexOf(const Coord2d & point) const {
    const u64 key = VertexKey(point);
    return static_cast<u32>(std::lower_bound(m_vertices.begin(), m_vertices.end(), key) - m_vertices.begin());
}

// The root is the first one of its kind.
void PlaneBuilder::Number() {
    constexpr u32 FIRST[PATH_NODE_KINDS] = {0, PATH_FILE_FIRST_POINT, PATH_FILE_FIRST_LEAF};
    m_numbers.SetCount(m_map.nodes.Count());
    std::fill(m_numbers.begin(), m_numbers.end(), PATH_ABSENT);
    TArray<u32> stack;
    stack.Add(0);
    while (!stack.IsEmpty()) {
        const u32 at = stack.Pop();
        if (m_numbers[at] != PATH_ABSENT) continue;
        const Node & node = m_map.nodes[at];
        m_numbers[at] = FIRST[node.kind] + m_ordered[node.kind].Add(at);
        if (node.kind == PATH_NODE_LEAF) continue;
        m_vertices.Add(VertexKey(node.start));
        if (node.kind == PATH_NODE_LINE) m_vertices.Add(VertexKey(node.end));
        for (const u32 child : node.children)
            if (child != PATH_ABSENT) stack.Add(child);
    }
    std::sort(m_vertices.begin(), m_vertices.end());
    m_vertices.SetCount(
        static_cast<u32>(std::unique(m_vertices.begin(), m_vertices.end()) - m_vertices.begin()));
}

bool PlaneBuilder::WriteTrapezoid(u32 trapezoid, TArray<u8> * output) const {
    const Trapezoid & t = m_map.trapezoids[trapezoid];
    for (const auto & links : {t.above, t.below})
        for (u32 i = 0; i < 2; ++i)
            MsWrite(output, links[i] == PATH_ABSENT ? PATH_ABSENT : m_indexes[links[i]]);
    for (const u32 side : {SIDE_LEFT, SIDE_RIGHT})
        MsWrite(output, static_cast<u16>(m_wallPortals[trapezoid * SIDES + side]));
    const f32 high = static_cast<f32>(t.high.y), low = static_cast<f32>(t.low.y);
    const f32 topLeft = static_cast<f32>(t.topX[SIDE_LEFT]), topRight = static_cast<f32>(t.topX[SIDE_RIGHT]);
    const f32 bottomLeft = static_cast<f32>(t.bottomX[SIDE_LEFT]),
              bottomRight = static_cast<f32>(t.bottomX[SIDE_RIGHT]);
    for (const f32 each : {MathMax(high, low), low, topLeft, MathMax(topRight, topLeft), bottomLeft,
                           MathMax(bottomRight, bottomLeft)}) {
        if (!std::isfinite(each)) return false;
        MsWrite(output, each);
    }
    return true;
}

bool PlaneBuilder::Write(TArray<u8> * output) {
    if (m_map.nodes[0].kind != PATH_NODE_LEAF && m_map.nodes[0].children[0] == PATH_ABSENT &&
        m_map.nodes[0].children[1] == PATH_ABSENT) {
        LogMsg(LOG_ERROR, "Failure: No start point reaches the path map");
        return false;
    }
    Number();
    TArray<u32> kept;
    m_indexes.SetCount(m_map.trapezoids.Count());
    for (u32 i = 0; i < m_map.trapezoids.Count(); ++i)
        if (!m_map.trapezoids[i].isDead) m_indexes[i] = kept.Add(i);

    const auto chunk = [&](PathPlaneChunk tag, auto && write) {
        const u32 place = MsChunkWriteBegin(output, tag);
        write();
        MsChunkWriteEnd(output, place);
    };
    const auto writeNode = [&](const Node & node) {
        MsWrite(output, VertexOf(node.start));
        if (node.kind == PATH_NODE_LINE) MsWrite(output, VertexOf(node.end));
        for (const u32 child : node.children) MsWrite(output, NumberOf(child));
    };
    chunk(PATH_PLANE_COUNTS, [&] {
        for (const u32 count :
             {m_input.starts.Count(), m_vertices.Count(), kept.Count(), m_ordered[PATH_NODE_LINE].Count(),
              m_ordered[PATH_NODE_POINT].Count(), m_ordered[PATH_NODE_LEAF].Count(),
              static_cast<u32>(m_portals.size()), m_touching.Count()})
            MsWrite(output, count);
    });
    chunk(PATH_PLANE_STARTS, [&] {
        for (const Coord2d & each : m_input.starts)
            MsWrite(output, Coord2f{static_cast<f32>(each.x), static_cast<f32>(each.y)});
    });
    chunk(PATH_PLANE_VERTICES, [&] {
        const auto unsnap = [](u64 half) {
            return static_cast<f32>(static_cast<i32>(static_cast<u32>(half)) * PATH_TOLERANCE);
        };
        for (const u64 each : m_vertices) MsWrite(output, Coord2f{unsnap(each >> 32), unsnap(each)});
    });
    bool isFinite = true;
    chunk(PATH_PLANE_TRAPEZOIDS, [&] {
        for (const u32 each : kept) isFinite = isFinite && WriteTrapezoid(each, output);
    });
    if (!isFinite) {
        LogMsg(LOG_ERROR, "Failure: Infinite trapezoid bounds");
        return false;
    }
    chunk(PATH_PLANE_ROOT, [&] { MsWrite(output, static_cast<u8>(m_map.nodes[0].kind)); });
    chunk(PATH_PLANE_LINES, [&] {
        for (const u32 each : m_ordered[PATH_NODE_LINE]) writeNode(m_map.nodes[each]);
    });
    chunk(PATH_PLANE_POINTS, [&] {
        for (const u32 each : m_ordered[PATH_NODE_POINT]) writeNode(m_map.nodes[each]);
    });
    chunk(PATH_PLANE_LEAVES, [&] {
        for (const u32 each : m_ordered[PATH_NODE_LEAF])
            MsWrite(output, m_indexes[m_map.nodes[each].trapezoid]);
    });
    chunk(PATH_PLANE_PORTAL_TRAPEZOIDS, [&] {
        for (const u32 each : m_touching) MsWrite(output, m_indexes[each]);
    });
    chunk(PATH_PLANE_PORTALS, [&] {
        for (const Portal & each : m_portals) {
            for (const u32 value : {each.count, each.first, each.def.farPlane, each.def.number})
                MsWrite(output, static_cast<u16>(value));
            MsWrite(output, static_cast<u8>(each.def.flags));
        }
    });
    return m_portals.size() < PATH_FILE_NO_PORTAL && m_touching.Count() <= 0xFFFF;
}

bool PathBuildPlane(const PathPlaneInput & input, PathSpans * spans, MapProgress * progress,
                    TArray<u8> * output) {
    PlaneBuilder builder(input, spans);
    {
        MapProgressScope scope(progress, 0.8f);
        if (!builder.Cut(progress)) return false;
    }
    builder.Prune();
    return builder.FindPortals() && builder.Write(output);
}
