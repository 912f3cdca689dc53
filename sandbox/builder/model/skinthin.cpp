// Fewer triangles for a skin that is painted already. Corners go where others are, and take their place in the picture:
// nothing is painted anew. Where the picture is cut, a corner has a vertex on each side; it goes along the cut alone.
#include "sandbox/builder/model/planes.h"
#include "sandbox/builder/model/skin.h"
#include <algorithm>
#include <map>
#include <queue>
#include <set>
#include <tuple>

namespace {

using Triangle = std::array<u32, 3>;  // vertices

class Thinner {
public:
    Thinner(const Mesh & skin, f32 loss) : m_vertices(skin.vertices), m_loss(loss) {
        std::map<std::tuple<f32, f32, f32>, u32> points;
        for (const MeshVertex & v : m_vertices)
            m_pointOf.push_back(
                points.try_emplace({v.position.x, v.position.y, v.position.z}, static_cast<u32>(points.size())).first->second);
        m_places.resize(points.size()), m_planes.resize(points.size()), m_around.resize(points.size());
        m_stamps.resize(points.size());
        for (usize i = 0; i < m_vertices.size(); ++i) m_places[m_pointOf[i]] = m_vertices[i].position;
        for (usize i = 0; i < skin.indices.size(); i += 3) {
            const Triangle t = {skin.indices[i], skin.indices[i + 1], skin.indices[i + 2]};
            if (Point(t, 0) == Point(t, 1) || Point(t, 1) == Point(t, 2) || Point(t, 2) == Point(t, 0))
                continue;
            for (u32 k = 0; k < 3; ++k) m_around[Point(t, k)].push_back(static_cast<u32>(m_triangles.size()));
            m_triangles.push_back(t);
        }
        Measure();
        for (u32 from = 0; from < m_places.size(); ++from)
            for (const u32 to : Neighbours(from)) Offer(from, to);
    }

    void Run() {
        while (!m_moves.empty()) {
            const Move move = m_moves.top();
            m_moves.pop();
            if (move.stamp != m_stamps[move.from] + m_stamps[move.to]) continue;
            std::map<u32, u32> twins;
            if (MayGo(move, &twins)) Go(move, twins);
        }
        std::erase_if(m_triangles, [](const Triangle & t) { return t[0] == t[1]; });
    }

    const std::vector<Triangle> & Triangles() const { return m_triangles; }

private:
    struct Move {
        f64 cost;
        u32 from, to, stamp;
        bool operator<(const Move & other) const {
            return std::tie(cost, from, to) > std::tie(other.cost, other.from, other.to);
        }
    };

    u32 Point(const Triangle & t, u32 corner) const { return m_pointOf[t[corner % 3]]; }
    u32 CornerAt(const Triangle & t, u32 point) const {  // 3: the triangle does not touch it
        u32 corner = 0;
        while (corner < 3 && Point(t, corner) != point) ++corner;
        return corner;
    }
    std::set<u32> Neighbours(u32 point) const {
        std::set<u32> near;
        for (const u32 triangle : m_around[point])
            for (u32 k = 0; k < 3; ++k) near.insert(Point(m_triangles[triangle], k));
        near.erase(point);
        return near;
    }
    u32 CountBetween(u32 a, u32 b) const {  // 2 triangles, or 1 at an open border
        return static_cast<u32>(std::count_if(m_around[a].begin(), m_around[a].end(), [&](u32 triangle) {
            return CornerAt(m_triangles[triangle], b) < 3;
        }));
    }

    void Measure() {  // what holds each point: the faces around it, and borders
        constexpr f64 BORDER = 10;
        for (const Triangle & t : m_triangles) {
            const Coord3f corner = m_places[Point(t, 0)];
            const Coord3f across = Cross(m_places[Point(t, 1)] - corner, m_places[Point(t, 2)] - corner);
            const Coord3f normal = Normalize(across);
            for (u32 k = 0; k < 3; ++k) {
                const u32 a = Point(t, k), b = Point(t, k + 1);
                m_planes[a].Add(normal, MathDot3(normal, corner), Length(across));
                if (CountBetween(a, b) != 1) continue;
                const Coord3f edge = m_places[b] - m_places[a], out = Normalize(Cross(edge, normal));
                for (const u32 end : {a, b})
                    m_planes[end].Add(out, MathDot3(out, m_places[a]), BORDER * MathDot3(edge, edge));
            }
        }
    }

    void Offer(u32 from, u32 to) {
        constexpr f64 SHORT_FIRST = 1e-4;  // on a flat face
        Quadric sum = m_planes[from];
        sum.Add(m_planes[to]);
        const f64 error = sum.Error(m_places[to]), weight = sum.xx + sum.yy + sum.zz;
        if (error > m_loss * m_loss * weight) return;
        const Coord3f way = m_places[to] - m_places[from];
        m_moves.push({error + SHORT_FIRST * MathDot3(way, way), from, to, m_stamps[from] + m_stamps[to]});
    }

    // twins: for each vertex of the point that goes, the one whose place in the picture it takes.
    bool MayGo(const Move & move, std::map<u32, u32> * twins) const {
        constexpr f32 LEAST_ALIKE = 0.3f;  // of how a triangle faces before and after
        for (const u32 triangle : m_around[move.from]) {
            const Triangle & t = m_triangles[triangle];
            const u32 to = CornerAt(t, move.to);
            if (to < 3) twins->try_emplace(t[CornerAt(t, move.from)], t[to]);
        }
        bool isBorder = false;
        for (const u32 triangle : m_around[move.from]) {
            const Triangle & t = m_triangles[triangle];
            const u32 from = CornerAt(t, move.from);
            if (!twins->contains(t[from])) return false;
            isBorder |= CountBetween(move.from, Point(t, from + 1)) == 1 ||
                        CountBetween(move.from, Point(t, from + 2)) == 1;
            if (CornerAt(t, move.to) < 3) continue;  // it goes
            const Coord3f p = m_places[Point(t, from + 1)], q = m_places[Point(t, from + 2)];
            const Coord3f before = Cross(p - m_places[move.from], q - m_places[move.from]),
                          after = Cross(p - m_places[move.to], q - m_places[move.to]);
            if (MathDot3(before, after) <= LEAST_ALIKE * Length(before) * Length(after)) return false;
        }
        const u32 between = CountBetween(move.from, move.to);
        if (isBorder && between != 1) return false;
        const std::set<u32> a = Neighbours(move.from), b = Neighbours(move.to);
        const auto isShared = [&](u32 point) { return b.contains(point); };
        return std::count_if(a.begin(), a.end(), isShared) == between;  // else the surface would be pinched
    }

    void Go(const Move & move, const std::map<u32, u32> & twins) {
        for (const u32 triangle : m_around[move.from]) {
            Triangle & t = m_triangles[triangle];
            if (CornerAt(t, move.to) < 3) {
                for (u32 k = 0; k < 3; ++k)
                    if (Point(t, k) != move.from) std::erase(m_around[Point(t, k)], triangle);
                t = {0, 0, 0};
            } else {
                t[CornerAt(t, move.from)] = twins.at(t[CornerAt(t, move.from)]);
                m_around[move.to].push_back(triangle);
            }
        }
        m_around[move.from].clear();
        m_planes[move.to].Add(m_planes[move.from]);
        ++m_stamps[move.from], ++m_stamps[move.to];
        for (const u32 near : Neighbours(move.to)) Offer(near, move.to), Offer(move.to, near);
    }

    const std::vector<MeshVertex> & m_vertices;
    const f32 m_loss;
    std::vector<u32> m_pointOf;  // several vertices may lie at one point
    std::vector<Coord3f> m_places;
    std::vector<Quadric> m_planes;
    std::vector<std::vector<u32>> m_around;  // triangles of each point
    std::vector<u32> m_stamps;
    std::vector<Triangle> m_triangles;
    std::priority_queue<Move> m_moves;
};

}  // namespace

Mesh MeshSimplify(const Mesh & skin, f32 loss) {
    Thinner thinner(skin, loss);
    thinner.Run();
    Mesh thin;
    std::map<u32, u16> places;
    for (const Triangle & t : thinner.Triangles())
        for (const u32 vertex : t) {
            const auto [place, isNew] = places.try_emplace(vertex, static_cast<u16>(thin.vertices.size()));
            if (isNew) thin.vertices.push_back(skin.vertices[vertex]);
            thin.indices.push_back(place->second);
        }
    return thin;
}
