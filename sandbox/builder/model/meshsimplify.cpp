// Simplifies a textured mesh. Vertices collapse onto their neighbours and take their texture coordinates, so the texture
// stays valid. A vertex on a seam of the texture exists once per side, and moves along the seam only.
#include "sandbox/builder/model/mesh.h"
#include "sandbox/builder/model/quadric.h"
#include <algorithm>
#include <map>
#include <queue>
#include <set>
#include <tuple>

namespace {

using Triangle = std::array<u32, 3>;  // indices of its vertices

class Simplifier {
public:
    Simplifier(const Mesh & mesh, f32 maxError) : m_vertices(mesh.vertices), m_maxError(maxError) {
        std::map<std::tuple<f32, f32, f32>, u32> points;
        for (const MeshVertex & v : m_vertices)
            m_pointOfVertex.push_back(
                points
                    .try_emplace({v.position.x, v.position.y, v.position.z}, static_cast<u32>(points.size()))
                    .first->second);
        m_positions.resize(points.size()), m_quadrics.resize(points.size()),
            m_trianglesOfPoint.resize(points.size());
        m_revisions.resize(points.size());
        for (usize i = 0; i < m_vertices.size(); ++i)
            m_positions[m_pointOfVertex[i]] = m_vertices[i].position;
        for (usize i = 0; i < mesh.indices.size(); i += 3) {
            const Triangle triangle = {mesh.indices[i], mesh.indices[i + 1], mesh.indices[i + 2]};
            if (PointAt(triangle, 0) == PointAt(triangle, 1) ||
                PointAt(triangle, 1) == PointAt(triangle, 2) || PointAt(triangle, 2) == PointAt(triangle, 0))
                continue;
            for (u32 k = 0; k < 3; ++k)
                m_trianglesOfPoint[PointAt(triangle, k)].push_back(static_cast<u32>(m_triangles.size()));
            m_triangles.push_back(triangle);
        }
        BuildQuadrics();
        for (u32 from = 0; from < m_positions.size(); ++from)
            for (const u32 to : GetNeighbours(from)) QueueCollapse(from, to);
    }

    void CollapseEdges() {
        while (!m_collapses.empty()) {
            const Collapse collapse = m_collapses.top();
            m_collapses.pop();
            if (collapse.revisions != m_revisions[collapse.from] + m_revisions[collapse.to])
                continue;  // outdated: one of the points has changed
            std::map<u32, u32> replacements;
            if (CanCollapse(collapse, &replacements)) ApplyCollapse(collapse, replacements);
        }
        std::erase_if(m_triangles, [](const Triangle & triangle) { return triangle[0] == triangle[1]; });
    }

    const std::vector<Triangle> & Triangles() const { return m_triangles; }

private:
    struct Collapse {
        f64 cost;
        u32 from, to, revisions;
        bool operator<(const Collapse & other) const {
            return std::tie(cost, from, to) > std::tie(other.cost, other.from, other.to);
        }
    };

    u32 PointAt(const Triangle & triangle, u32 corner) const { return m_pointOfVertex[triangle[corner % 3]]; }
    u32 FindCorner(const Triangle & triangle, u32 point) const {
        u32 corner = 0;
        while (corner < 3 && PointAt(triangle, corner) != point) ++corner;
        return corner;  // 3 if the triangle does not contain the point
    }
    std::set<u32> GetNeighbours(u32 point) const {
        std::set<u32> neighbours;
        for (const u32 triangleIndex : m_trianglesOfPoint[point])
            for (u32 k = 0; k < 3; ++k) neighbours.insert(PointAt(m_triangles[triangleIndex], k));
        neighbours.erase(point);
        return neighbours;
    }
    u32 CountSharedTriangles(u32 a, u32 b) const {  // 2 inside the surface, 1 at an open border
        return static_cast<u32>(
            std::count_if(m_trianglesOfPoint[a].begin(), m_trianglesOfPoint[a].end(),
                          [&](u32 triangleIndex) { return FindCorner(m_triangles[triangleIndex], b) < 3; }));
    }

    void BuildQuadrics() {  // planes of the surrounding triangles, and of open borders
        constexpr f64 BORDER_WEIGHT = 10;
        for (const Triangle & triangle : m_triangles) {
            const Coord3f corner = m_positions[PointAt(triangle, 0)];
            const Coord3f cross =
                Cross(m_positions[PointAt(triangle, 1)] - corner, m_positions[PointAt(triangle, 2)] - corner);
            const Coord3f normal = Normalize(cross);
            for (u32 k = 0; k < 3; ++k) {
                const u32 a = PointAt(triangle, k), b = PointAt(triangle, k + 1);
                m_quadrics[a].Add(normal, MathDot3(normal, corner), Length(cross));
                if (CountSharedTriangles(a, b) != 1) continue;
                const Coord3f edge = m_positions[b] - m_positions[a], out = Normalize(Cross(edge, normal));
                for (const u32 end : {a, b})
                    m_quadrics[end].Add(out, MathDot3(out, m_positions[a]),
                                        BORDER_WEIGHT * MathDot3(edge, edge));
            }
        }
    }

    void QueueCollapse(u32 from, u32 to) {
        constexpr f64 LENGTH_COST = 1e-4;  // prefers short edges on flat faces
        Quadric sum = m_quadrics[from];
        sum.Add(m_quadrics[to]);
        const f64 error = sum.Error(m_positions[to]), weight = sum.xx + sum.yy + sum.zz;
        if (error > m_maxError * m_maxError * weight) return;
        const Coord3f offset = m_positions[to] - m_positions[from];
        m_collapses.push(
            {error + LENGTH_COST * MathDot3(offset, offset), from, to, m_revisions[from] + m_revisions[to]});
    }

    // replacements: the vertex that replaces each vertex of the removed point
    bool CanCollapse(const Collapse & collapse, std::map<u32, u32> * replacements) const {
        constexpr f32 MIN_NORMAL_COSINE = 0.3f;  // between the triangleIndex's old and new normal
        for (const u32 triangleIndex : m_trianglesOfPoint[collapse.from]) {
            const Triangle & triangle = m_triangles[triangleIndex];
            const u32 to = FindCorner(triangle, collapse.to);
            if (to < 3)
                replacements->try_emplace(triangle[FindCorner(triangle, collapse.from)], triangle[to]);
        }
        bool isBorder = false;
        for (const u32 triangleIndex : m_trianglesOfPoint[collapse.from]) {
            const Triangle & triangle = m_triangles[triangleIndex];
            const u32 from = FindCorner(triangle, collapse.from);
            if (!replacements->contains(triangle[from])) return false;
            isBorder |= CountSharedTriangles(collapse.from, PointAt(triangle, from + 1)) == 1 ||
                        CountSharedTriangles(collapse.from, PointAt(triangle, from + 2)) == 1;
            if (FindCorner(triangle, collapse.to) < 3) continue;  // this triangleIndex is removed
            const Coord3f p = m_positions[PointAt(triangle, from + 1)],
                          q = m_positions[PointAt(triangle, from + 2)];
            const Coord3f oldNormal = Cross(p - m_positions[collapse.from], q - m_positions[collapse.from]),
                          newNormal = Cross(p - m_positions[collapse.to], q - m_positions[collapse.to]);
            if (MathDot3(oldNormal, newNormal) <= MIN_NORMAL_COSINE * Length(oldNormal) * Length(newNormal))
                return false;
        }
        const u32 sharedTriangles = CountSharedTriangles(collapse.from, collapse.to);
        if (isBorder && sharedTriangles != 1) return false;
        const std::set<u32> a = GetNeighbours(collapse.from), b = GetNeighbours(collapse.to);
        const auto isShared = [&](u32 point) { return b.contains(point); };
        // otherwise the mesh would be pinched
        return std::count_if(a.begin(), a.end(), isShared) == sharedTriangles;
    }

    void ApplyCollapse(const Collapse & collapse, const std::map<u32, u32> & replacements) {
        for (const u32 triangleIndex : m_trianglesOfPoint[collapse.from]) {
            Triangle & triangle = m_triangles[triangleIndex];
            if (FindCorner(triangle, collapse.to) < 3) {  // it contains both points, so it vanishes
                for (u32 k = 0; k < 3; ++k)
                    if (PointAt(triangle, k) != collapse.from)
                        std::erase(m_trianglesOfPoint[PointAt(triangle, k)], triangleIndex);
                triangle = {0, 0, 0};
            } else {
                triangle[FindCorner(triangle, collapse.from)] =
                    replacements.at(triangle[FindCorner(triangle, collapse.from)]);
                m_trianglesOfPoint[collapse.to].push_back(triangleIndex);
            }
        }
        m_trianglesOfPoint[collapse.from].clear();
        m_quadrics[collapse.to].Add(m_quadrics[collapse.from]);
        ++m_revisions[collapse.from], ++m_revisions[collapse.to];
        for (const u32 neighbour : GetNeighbours(collapse.to))
            QueueCollapse(neighbour, collapse.to), QueueCollapse(collapse.to, neighbour);
    }

    const std::vector<MeshVertex> & m_vertices;
    const f32 m_maxError;
    std::vector<u32> m_pointOfVertex;  // several vertices may share a point
    std::vector<Coord3f> m_positions;
    std::vector<Quadric> m_quadrics;
    std::vector<std::vector<u32>> m_trianglesOfPoint;
    std::vector<u32> m_revisions;
    std::vector<Triangle> m_triangles;
    std::priority_queue<Collapse> m_collapses;
};

}  // namespace

Mesh MeshSimplify(const Mesh & mesh, f32 maxError) {
    Simplifier simplifier(mesh, maxError);
    simplifier.CollapseEdges();
    Mesh simplified;
    std::map<u32, u16> newIndices;
    for (const Triangle & triangle : simplifier.Triangles())
        for (const u32 vertex : triangle) {
            const auto [newIndex, isNew] =
                newIndices.try_emplace(vertex, static_cast<u16>(simplified.vertices.size()));
            if (isNew) simplified.vertices.push_back(mesh.vertices[vertex]);
            simplified.indices.push_back(newIndex->second);
        }
    return simplified;
}
