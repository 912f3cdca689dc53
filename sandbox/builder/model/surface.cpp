#include "sandbox/builder/model/surface.h"
#include "sandbox/builder/model/planes.h"
#include <algorithm>
#include <queue>
#include <unordered_map>

// --- from a solid: one point in each cell that the skin passes, as near as possible to all planes that touch
// the skin where it leaves the cell

static TriangleMesh MakeClosed(const SdfModel & solid, const MeshBounds & inner, f32 cell) {
    const Coord3f room = Coord3f{1, 1, 1} * (2 * cell);  // the skin never meets the edge of what is looked at
    const MeshBounds box = {inner.min - room, inner.max + room};
    const auto cells = [&](f32 from, f32 to) { return static_cast<i32>(std::ceil((to - from) / cell)) + 1; };
    const i32 nx = cells(box.min.x, box.max.x), ny = cells(box.min.y, box.max.y),
              nz = cells(box.min.z, box.max.z);
    const auto corner = [&](i32 x, i32 y, i32 z) {
        return box.min + Coord3f{static_cast<f32>(x), static_cast<f32>(y), static_cast<f32>(z)} * cell;
    };
    const auto index = [&](i32 x, i32 y, i32 z) { return (static_cast<usize>(z) * ny + y) * nx + x; };

    std::vector<f32> values(static_cast<usize>(nx) * ny * nz);
    for (i32 z = 0; z < nz; ++z)
        for (i32 y = 0; y < ny; ++y)
            for (i32 x = 0; x < nx; ++x) values[index(x, y, z)] = solid.Distance(corner(x, y, z));

    // Where the skin crosses an edge, the planes of the four cells around it get their share.
    constexpr u32 NONE = ~0u;
    std::vector<u32> pointOf(values.size(), NONE);
    std::vector<Quadric> planes;
    std::vector<Coord3f> sums;
    std::vector<u32> counts;
    std::vector<std::array<u32, 4>> quads;
    const auto touch = [&](i32 x, i32 y, i32 z, const Coord3f & at, const Coord3f & normal) {
        u32 & point = pointOf[index(x, y, z)];
        if (point == NONE) {
            point = static_cast<u32>(planes.size());
            planes.emplace_back(), sums.emplace_back(), counts.push_back(0);
        }
        planes[point].Add(normal, MathDot3(normal, at), 1);
        sums[point] = sums[point] + at;
        ++counts[point];
        return point;
    };
    constexpr i32 AXES[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    for (i32 z = 1; z + 1 < nz; ++z)
        for (i32 y = 1; y + 1 < ny; ++y)
            for (i32 x = 1; x + 1 < nx; ++x)
                for (u32 axis = 0; axis < 3; ++axis) {
                    const i32 * a = AXES[axis];
                    const i32 * b = AXES[(axis + 1) % 3];
                    const i32 * c = AXES[(axis + 2) % 3];
                    const f32 v0 = values[index(x, y, z)], v1 = values[index(x + a[0], y + a[1], z + a[2])];
                    if ((v0 < 0) == (v1 < 0)) continue;
                    const Coord3f p0 = corner(x, y, z), p1 = corner(x + a[0], y + a[1], z + a[2]);
                    f32 t0 = 0, t1 = 1, w0 = v0, w1 = v1, t = 0.5f;
                    for (u32 step = 0; step < 4; ++step) {
                        t = Clamp(t0 + (t1 - t0) * w0 / (w0 - w1), t0 + (t1 - t0) * 0.05f,
                                  t1 - (t1 - t0) * 0.05f);
                        const f32 w = solid.Distance(Mix(p0, p1, t));
                        ((w < 0) == (v0 < 0) ? t0 : t1) = t;
                        ((w < 0) == (v0 < 0) ? w0 : w1) = w;
                    }
                    const Coord3f at = Mix(p0, p1, t), normal = solid.Normal(at, cell * 0.02f);
                    std::array<u32, 4> quad = {
                        touch(x - b[0] - c[0], y - b[1] - c[1], z - b[2] - c[2], at, normal),
                        touch(x - c[0], y - c[1], z - c[2], at, normal), touch(x, y, z, at, normal),
                        touch(x - b[0], y - b[1], z - b[2], at, normal)};
                    if (v0 >= 0) std::reverse(quad.begin(), quad.end());
                    quads.push_back(quad);
                }

    TriangleMesh surface;
    surface.points.resize(planes.size());
    for (i32 z = 0; z < nz; ++z)
        for (i32 y = 0; y < ny; ++y)
            for (i32 x = 0; x < nx; ++x) {
                const u32 point = pointOf[index(x, y, z)];
                if (point == NONE) continue;
                const Coord3f mean = sums[point] * (1 / static_cast<f32>(counts[point]));
                Quadric all = planes[point];
                all.AddPoint(mean, 0.03);
                Coord3f at = mean;
                all.Solve(&at);
                const Coord3f low = corner(x, y, z), high = corner(x + 1, y + 1, z + 1);
                surface.points[point] = {Clamp(at.x, low.x, high.x), Clamp(at.y, low.y, high.y),
                                         Clamp(at.z, low.z, high.z)};
            }
    for (const auto & q : quads) {
        const auto side = [&](u32 a, u32 b) { return Length(surface.points[q[a]] - surface.points[q[b]]); };
        if (side(0, 2) <= side(1, 3)) {
            surface.triangles.push_back({q[0], q[1], q[2]});
            surface.triangles.push_back({q[0], q[2], q[3]});
        } else {
            surface.triangles.push_back({q[0], q[1], q[3]});
            surface.triangles.push_back({q[1], q[2], q[3]});
        }
    }
    return surface;
}

static void DropLoosePoints(TriangleMesh * surface);

TriangleMesh TriangleMeshMake(const SdfModel & solid, const MeshBounds & box, f32 cell,
                              const std::vector<MeshClipPlane> & borders) {
    if (borders.empty()) return MakeClosed(solid, box, cell);
    SdfModel inner = solid;
    for (const MeshClipPlane & border : borders)
        inner.Subtract(SdfIntersect(SdfPlane(border.point, border.normal * -1.0f),
                               SdfInfiniteCylinder(border.point, border.normal, border.radius)));
    TriangleMesh surface = MakeClosed(inner, box, cell);
    const f32 near = cell * 0.25f;
    u32 bit = 1;
    std::vector<u32> on(surface.points.size());  // the borders that each point lies on
    for (const MeshClipPlane & border : borders) {
        for (usize i = 0; i < on.size(); ++i) {
            const Coord3f from = surface.points[i] - border.point;
            const f32 beyond = MathDot3(from, border.normal);
            if (std::fabs(beyond) > near || Length(from - border.normal * beyond) > border.radius) continue;
            on[i] |= bit;
            surface.points[i] = surface.points[i] - border.normal * beyond;
            if (std::fabs(surface.points[i].x) < 1e-4f) surface.points[i].x = 0;
        }
        bit <<= 1;
    }
    std::erase_if(surface.triangles, [&](const auto & t) { return (on[t[0]] & on[t[1]] & on[t[2]]) != 0; });
    DropLoosePoints(&surface);
    return surface;
}

static void DropLoosePoints(TriangleMesh * surface) {
    constexpr u32 NONE = ~0u;
    std::vector<u32> place(surface->points.size(), NONE);
    std::vector<Coord3f> points;
    for (auto & triangle : surface->triangles)
        for (u32 & corner : triangle) {
            if (place[corner] == NONE) {
                place[corner] = static_cast<u32>(points.size());
                points.push_back(surface->points[corner]);
            }
            corner = place[corner];
        }
    surface->points = std::move(points);
}

void TriangleMeshRemoveHidden(TriangleMesh * surface, const std::function<bool(const Coord3f &)> & isHidden) {
    std::erase_if(surface->triangles, [&](const auto & t) {
        const auto & p = surface->points;
        return isHidden((p[t[0]] + p[t[1]] + p[t[2]]) * (1.0f / 3));
    });
    DropLoosePoints(surface);
}

// --- thinning: the edge whose loss shows least goes first

namespace {

class Thinner {
public:
    Thinner(TriangleMesh * surface, const std::function<f32(const Coord3f &)> & weight)
        : m_points(surface->points), m_triangles(surface->triangles), m_around(surface->points.size()),
          m_planes(surface->points.size()), m_isBorder(surface->points.size()),
          m_stamp(surface->points.size()) {
        std::unordered_map<u64, u32> uses;
        for (u32 i = 0; i < m_triangles.size(); ++i)
            for (u32 k = 0; k < 3; ++k) {
                m_around[m_triangles[i][k]].push_back(i);
                ++uses[Key(m_triangles[i][k], m_triangles[i][(k + 1) % 3])];
            }
        for (const auto & t : m_triangles) {
            const Coord3f across = Cross(m_points[t[1]] - m_points[t[0]], m_points[t[2]] - m_points[t[0]]);
            const f32 area = Length(across);
            const Coord3f normal = Normalize(across);
            const f64 share = area * weight(m_points[t[0]]);
            for (const u32 corner : t) m_planes[corner].Add(normal, MathDot3(normal, m_points[t[0]]), share);
            for (u32 k = 0; k < 3; ++k) {
                const u32 a = t[k], b = t[(k + 1) % 3];
                if (uses[Key(a, b)] != 1) continue;
                m_isBorder[a] = m_isBorder[b] = true;
                const Coord3f edge = m_points[b] - m_points[a], out = Normalize(Cross(edge, normal));
                const f64 hold = 10 * MathDot3(edge, edge) * weight(m_points[a]);
                for (const u32 corner : {a, b}) m_planes[corner].Add(out, MathDot3(out, m_points[a]), hold);
            }
        }
        for (usize i = 0; i < m_points.size(); ++i)
            m_planes[i].AddPoint(m_points[i], 1e-4 * weight(m_points[i]));
        for (const auto & [key, count] : uses)
            Offer(static_cast<u32>(key >> 32), static_cast<u32>(key), count == 1);
    }

    void Run(u32 target) {
        usize left = m_triangles.size();
        while (left > target && !m_edges.empty()) {
            const Edge edge = m_edges.top();
            m_edges.pop();
            if (edge.stamp != m_stamp[edge.a] + m_stamp[edge.b] || m_around[edge.a].empty() ||
                m_around[edge.b].empty())
                continue;
            if (MayJoin(edge)) left -= Join(edge);
        }
        std::erase_if(m_triangles, [](const auto & t) { return t[0] == t[1]; });
    }

private:
    struct Edge {
        f64 cost;
        u32 a, b;
        u32 stamp;
        bool isBorder;
        Coord3f at;
        bool operator<(const Edge & other) const {
            if (cost != other.cost) return cost > other.cost;
            return a != other.a ? a > other.a : b > other.b;
        }
    };

    static u64 Key(u32 a, u32 b) { return static_cast<u64>(std::min(a, b)) << 32 | std::max(a, b); }

    void Offer(u32 a, u32 b, bool isBorder) {
        if (m_isBorder[a] && m_isBorder[b] && !isBorder) return;  // would pinch the surface
        Quadric sum = m_planes[a];
        sum.Add(m_planes[b]);
        Coord3f at = Mix(m_points[a], m_points[b], 0.5f);
        if (m_isBorder[a] != m_isBorder[b]) {
            at = m_points[m_isBorder[a] ? a : b];
        } else if (Coord3f best;
                   sum.Solve(&best) && Length(best - at) < 2 * Length(m_points[a] - m_points[b])) {
            at = best;
        }
        if (m_isBorder[a] && m_isBorder[b] && m_points[a].x == 0 && m_points[b].x == 0) at.x = 0;
        m_edges.push({sum.Error(at), a, b, m_stamp[a] + m_stamp[b], isBorder, at});
    }

    bool MayJoin(const Edge & edge) const {
        std::vector<u32> near[2];
        const u32 ends[2] = {edge.a, edge.b};
        for (u32 i = 0; i < 2; ++i) {
            for (const u32 triangle : m_around[ends[i]]) {
                const auto & t = m_triangles[triangle];
                u32 k = 0;
                while (t[k] != ends[i]) ++k;
                const u32 next = t[(k + 1) % 3], last = t[(k + 2) % 3];
                near[i].push_back(next), near[i].push_back(last);
                if (next == ends[1 - i] || last == ends[1 - i]) continue;  // it goes
                const Coord3f &p = m_points[next], &q = m_points[last];
                const Coord3f before = Cross(p - m_points[ends[i]], q - m_points[ends[i]]);
                const Coord3f after = Cross(p - edge.at, q - edge.at);
                const f32 size = Length(after),
                          longest = std::max({Length(p - edge.at), Length(q - edge.at), Length(p - q)});
                const f32 alike = MathDot3(before, after) / (Length(before) * size + 1e-12f);
                // On a flat face a splinter does no harm.
                const f32 thinnest = alike > 0.9995f ? 0.004f : 0.06f;
                if (alike < 0.3f || size < thinnest * longest * longest) return false;
            }
            std::sort(near[i].begin(), near[i].end());
            near[i].erase(std::unique(near[i].begin(), near[i].end()), near[i].end());
        }
        std::vector<u32> both;
        std::set_intersection(near[0].begin(), near[0].end(), near[1].begin(), near[1].end(),
                              std::back_inserter(both));
        return both.size() == (edge.isBorder ? 1u : 2u);
    }

    u32 Join(const Edge & edge) {  // b into a
        u32 gone = 0;
        m_points[edge.a] = edge.at;
        m_planes[edge.a].Add(m_planes[edge.b]);
        m_isBorder[edge.a] = m_isBorder[edge.a] || m_isBorder[edge.b];
        for (const u32 triangle : m_around[edge.b]) {
            auto & t = m_triangles[triangle];
            if (std::find(t.begin(), t.end(), edge.a) != t.end()) {
                for (const u32 corner : t)
                    if (corner != edge.b) std::erase(m_around[corner], triangle);
                t = {0, 0, 0};
                ++gone;
            } else {
                std::replace(t.begin(), t.end(), edge.b, edge.a);
                m_around[edge.a].push_back(triangle);
            }
        }
        m_around[edge.b].clear();
        ++m_stamp[edge.a];
        std::vector<u32> near;
        for (const u32 triangle : m_around[edge.a])
            for (const u32 corner : m_triangles[triangle])
                if (corner != edge.a) near.push_back(corner);
        std::sort(near.begin(), near.end());
        for (usize i = 0; i < near.size();) {
            usize same = i;
            while (same < near.size() && near[same] == near[i]) ++same;
            Offer(edge.a, near[i], same - i == 1);
            i = same;
        }
        return gone;
    }

    std::vector<Coord3f> & m_points;
    std::vector<std::array<u32, 3>> & m_triangles;
    std::vector<std::vector<u32>> m_around;  // triangles of each point
    std::vector<Quadric> m_planes;
    std::vector<bool> m_isBorder;
    std::vector<u32> m_stamp;
    std::priority_queue<Edge> m_edges;
};

}  // namespace

void TriangleMeshSimplify(TriangleMesh * surface, u32 triangles,
                          const std::function<f32(const Coord3f &)> & weight) {
    Thinner(surface, weight).Run(triangles);
    DropLoosePoints(surface);
}
