/*
 * Turns a signed distance model into triangles, and thins meshes out. The distance is sampled on a
 * grid, each grid edge with a change of sign gives a quad, each cell it touches gets one fitted
 * point, and the quads are split. Clip planes are cut out of the model first, and the flat caps
 * they leave are taken off afterwards, so the mesh ends in open borders. Simplifying works on a
 * finished mesh: a queue hands out the cheapest edge, and each collapse queues the edges around
 * the merged point anew.
 */
#include "sandbox/builder/model/trianglemesh.h"
#include "sandbox/builder/model/quadric.h"
#include <algorithm>
#include <queue>
#include <unordered_map>

namespace {

// Dual contouring: one vertex per cell, fitted to the tangent planes where the surface crosses the cell's edges.
class ModelContour {
public:
    // The model is held by reference and has to outlive this object. Surface that reaches past the
    // grid gets no triangles.
    ModelContour(const SdfModel & model, const MeshBounds & bounds, f32 cellSize)
        : m_model(model), m_cellSize(cellSize) {
        // keeps the surface away from the outermost cells
        const Coord3f margin = Coord3f{1, 1, 1} * (2 * cellSize);
        m_grid = {bounds.min - margin, bounds.max + margin};
        // The extra one is for the corner at the far end: 10 units at cell size 1 grow to 14 with
        // the margin, which gives corners 0 to 14, so 15.
        const auto cells = [&](f32 from, f32 to) {
            return static_cast<i32>(std::ceil((to - from) / cellSize)) + 1;
        };
        m_countX = cells(m_grid.min.x, m_grid.max.x), m_countY = cells(m_grid.min.y, m_grid.max.y),
        m_countZ = cells(m_grid.min.z, m_grid.max.z);
        m_distances.resize(static_cast<usize>(m_countX) * m_countY * m_countZ);
        m_pointOfCell.assign(m_distances.size(), NONE);
    }

    // Call it once for each object, since it appends to the members. AddEdge needs the sampled
    // distances, FitPoints all crossings of a cell, and SplitQuads the fitted points.
    TriangleMesh MakeMesh() {
        for (i32 z = 0; z < m_countZ; ++z)
            for (i32 y = 0; y < m_countY; ++y)
                for (i32 x = 0; x < m_countX; ++x)
                    m_distances[CellIndex(x, y, z)] = m_model.Distance(Corner(x, y, z));
        // Starts at 1 because AddEdge also touches cells one step lower, and stops before the last
        // because it reads the corner one step higher.
        for (i32 z = 1; z + 1 < m_countZ; ++z)
            for (i32 y = 1; y + 1 < m_countY; ++y)
                for (i32 x = 1; x + 1 < m_countX; ++x)
                    for (u32 axis = 0; axis < 3; ++axis) AddEdge(x, y, z, axis);
        FitPoints();
        SplitQuads();
        return m_mesh;
    }

private:
    static constexpr u32 NONE = ~0u;

    Coord3f Corner(i32 x, i32 y, i32 z) const {
        return m_grid.min +
               Coord3f{static_cast<f32>(x), static_cast<f32>(y), static_cast<f32>(z)} * m_cellSize;
    }
    usize CellIndex(i32 x, i32 y, i32 z) const {
        return (static_cast<usize>(z) * m_countY + y) * m_countX + x;
    }

    // Adds a quad between the four cells around an edge of the grid if the surface crosses it.
    void AddEdge(i32 x, i32 y, i32 z, u32 axis) {
        constexpr i32 AXES[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
        const i32 * a = AXES[axis];
        const i32 * b = AXES[(axis + 1) % 3];
        const i32 * c = AXES[(axis + 2) % 3];
        const f32 v0 = m_distances[CellIndex(x, y, z)],
                  v1 = m_distances[CellIndex(x + a[0], y + a[1], z + a[2])];
        // Zero counts as positive, so a corner exactly on the surface isn't crossed twice: of
        // distances -1, 0, 1 in a row, only the first pair differs.
        if ((v0 < 0) == (v1 < 0)) return;
        const Coord3f p0 = Corner(x, y, z), p1 = Corner(x + a[0], y + a[1], z + a[2]);
        const Coord3f position = FindCrossing(p0, p1, v0, v1),
                      normal = m_model.Normal(position, m_cellSize * 0.02f);
        std::array<u32, 4> quad = {
            AddCrossing(x - b[0] - c[0], y - b[1] - c[1], z - b[2] - c[2], position, normal),
            AddCrossing(x - c[0], y - c[1], z - c[2], position, normal),
            AddCrossing(x, y, z, position, normal),
            AddCrossing(x - b[0], y - b[1], z - b[2], position, normal)};
        // The order above suits a surface that goes from negative to positive along the axis. The
        // other case is reversed, so that all quads face the same way.
        if (v0 >= 0) std::reverse(quad.begin(), quad.end());
        m_quads.push_back(quad);
    }

    // v0, v1: the model's distances at both ends, with different signs
    Coord3f FindCrossing(const Coord3f & p0, const Coord3f & p1, f32 v0, f32 v1) const {
        // The crossing stays between t0 and t1: w0 keeps the sign of v0 and w1 that of v1, so w0 -
        // w1 can't be zero.
        f32 t0 = 0, t1 = 1, w0 = v0, w1 = v1, t = 0.5f;
        for (u32 step = 0; step < 4; ++step) {
            // Takes the place where a straight line between both distances is zero: -1 and 3 give
            // 0.25 at first. Keeping 5% off the ends makes the interval shrink even when the guess
            // falls on an end.
            t = Clamp(t0 + (t1 - t0) * w0 / (w0 - w1), t0 + (t1 - t0) * 0.05f, t1 - (t1 - t0) * 0.05f);
            const f32 w = m_model.Distance(Mix(p0, p1, t));
            ((w < 0) == (v0 < 0) ? t0 : t1) = t;
            ((w < 0) == (v0 < 0) ? w0 : w1) = w;
        }
        return Mix(p0, p1, t);
    }

    // Adds the tangent plane of a crossing to a cell, and returns the cell's point.
    u32 AddCrossing(i32 x, i32 y, i32 z, const Coord3f & position, const Coord3f & normal) {
        // The index is given out at a cell's first crossing. It counts for m_quadrics,
        // m_crossingSums, m_crossingCounts and later the mesh's points, so these have to grow
        // together.
        u32 & point = m_pointOfCell[CellIndex(x, y, z)];
        if (point == NONE) {
            point = static_cast<u32>(m_quadrics.size());
            m_quadrics.emplace_back(), m_crossingSums.emplace_back(), m_crossingCounts.push_back(0);
        }
        m_quadrics[point].Add(normal, MathDot3(normal, position), 1);
        m_crossingSums[point] = m_crossingSums[point] + position;
        ++m_crossingCounts[point];
        return point;
    }

    // The best fit to a cell's tangent planes lands on a sharp edge or corner, which the mean of
    // the crossings would round off.
    void FitPoints() {
        m_mesh.points.resize(m_quadrics.size());
        for (i32 z = 0; z < m_countZ; ++z)
            for (i32 y = 0; y < m_countY; ++y)
                for (i32 x = 0; x < m_countX; ++x) {
                    const u32 point = m_pointOfCell[CellIndex(x, y, z)];
                    if (point == NONE) continue;
                    const Coord3f mean =
                        m_crossingSums[point] * (1 / static_cast<f32>(m_crossingCounts[point]));
                    Quadric quadric = m_quadrics[point];
                    // On a flat face the planes leave the position open along the face. A light
                    // pull to the mean settles it, weak beside the weight of 1 of each plane.
                    quadric.AddPoint(mean, 0.03);
                    Coord3f position = mean;
                    quadric.Solve(&position);
                    // Almost parallel planes can meet far outside. The clamp keeps each point in
                    // its own cell, so that it can't jump past its neighbours.
                    const Coord3f low = Corner(x, y, z), high = Corner(x + 1, y + 1, z + 1);
                    m_mesh.points[point] = {Clamp(position.x, low.x, high.x),
                                            Clamp(position.y, low.y, high.y),
                                            Clamp(position.z, low.z, high.z)};
                }
    }

    void SplitQuads() {  // along the shorter diagonal
        for (const auto & q : m_quads) {
            const auto side = [&](u32 a, u32 b) { return Length(m_mesh.points[q[a]] - m_mesh.points[q[b]]); };
            if (side(0, 2) <= side(1, 3)) {
                m_mesh.triangles.push_back({q[0], q[1], q[2]});
                m_mesh.triangles.push_back({q[0], q[2], q[3]});
            } else {
                m_mesh.triangles.push_back({q[0], q[1], q[3]});
                m_mesh.triangles.push_back({q[1], q[2], q[3]});
            }
        }
    }

    const SdfModel & m_model;
    const f32 m_cellSize;
    MeshBounds m_grid;
    i32 m_countX, m_countY, m_countZ;  // cells
    std::vector<f32> m_distances;      // at the first corner of each cell
    std::vector<u32> m_pointOfCell;    // NONE: the surface does not cross it
    std::vector<Quadric> m_quadrics;   // of each point
    std::vector<Coord3f> m_crossingSums;
    std::vector<u32> m_crossingCounts;
    std::vector<std::array<u32, 4>> m_quads;
    TriangleMesh m_mesh;
};

}  // namespace

static void RemoveUnusedPoints(TriangleMesh * mesh);

TriangleMesh TriangleMeshMake(const SdfModel & model, const MeshBounds & bounds, f32 cellSize,
                              const std::vector<MeshClipPlane> & clipPlanes) {
    if (clipPlanes.empty()) return ModelContour(model, bounds, cellSize).MakeMesh();
    SdfModel clipped = model;
    // Only what is beyond the plane and inside the cylinder is cut away, so a small radius leaves
    // the rest of the solid whole.
    for (const MeshClipPlane & plane : clipPlanes)
        clipped.Subtract(SdfIntersect(SdfPlane(plane.point, plane.normal * -1.0f),
                                      SdfInfiniteCylinder(plane.point, plane.normal, plane.radius)));
    TriangleMesh mesh = ModelContour(clipped, bounds, cellSize).MakeMesh();
    const f32 tolerance = cellSize * 0.25f;
    // One bit for each plane, so the mask has room for 32.
    u32 planeBit = 1;
    std::vector<u32> planesOfPoint(mesh.points.size());  // bit mask of the clip planes that each point is on
    for (const MeshClipPlane & plane : clipPlanes) {
        for (usize i = 0; i < planesOfPoint.size(); ++i) {
            const Coord3f offset = mesh.points[i] - plane.point;
            const f32 distance = MathDot3(offset, plane.normal);
            if (std::fabs(distance) > tolerance || Length(offset - plane.normal * distance) > plane.radius)
                continue;
            planesOfPoint[i] |= planeBit;
            mesh.points[i] = mesh.points[i] - plane.normal * distance;
            // QueueEdge knows the mirror plane by x being exactly 0, so remains of rounding have
            // to go.
            if (std::fabs(mesh.points[i].x) < 1e-4f) mesh.points[i].x = 0;
        }
        planeBit <<= 1;
    }
    // A triangle belongs to a cap if its corners have a plane in common: masks 1, 3, 1 share a bit
    // and it goes; 1, 3, 2 share none and it stays. Has to come before the points are renumbered,
    // because planesOfPoint goes by the old indices.
    std::erase_if(mesh.triangles, [&](const auto & t) {
        return (planesOfPoint[t[0]] & planesOfPoint[t[1]] & planesOfPoint[t[2]]) != 0;
    });
    RemoveUnusedPoints(&mesh);
    return mesh;
}

// Numbers the points anew in the order of their first use: a first triangle 5, 2, 7 becomes 0, 1,
// 2. Point indices kept elsewhere no longer fit afterwards.
static void RemoveUnusedPoints(TriangleMesh * mesh) {
    constexpr u32 NONE = ~0u;
    std::vector<u32> newIndex(mesh->points.size(), NONE);
    std::vector<Coord3f> points;
    for (auto & triangle : mesh->triangles)
        for (u32 & corner : triangle) {
            if (newIndex[corner] == NONE) {
                newIndex[corner] = static_cast<u32>(points.size());
                points.push_back(mesh->points[corner]);
            }
            corner = newIndex[corner];
        }
    mesh->points = std::move(points);
}

// Goes by the mean of the corners, so a triangle stays or goes as a whole. An edge that loses one
// of its two triangles becomes an open border.
void TriangleMeshRemoveHidden(TriangleMesh * mesh, const std::function<bool(const Coord3f &)> & isHidden) {
    std::erase_if(mesh->triangles, [&](const auto & triangle) {
        const auto & points = mesh->points;
        return isHidden((points[triangle[0]] + points[triangle[1]] + points[triangle[2]]) * (1.0f / 3));
    });
    RemoveUnusedPoints(mesh);
}

// --- simplification: collapses the edge with the smallest error first

namespace {

// Changes the mesh's own vectors in place. Each point's quadric sums up planes of the original
// mesh, and an edge costs the error of both ends' sum at the place where the merged point would
// go.
class Simplifier {
public:
    Simplifier(TriangleMesh * mesh, const std::function<f32(const Coord3f &)> & importanceAt)
        : m_points(mesh->points), m_triangles(mesh->triangles), m_trianglesOfPoint(mesh->points.size()),
          m_quadrics(mesh->points.size()), m_isBorder(mesh->points.size()), m_revisions(mesh->points.size()) {
        std::unordered_map<u64, u32> edgeUses;
        for (u32 i = 0; i < m_triangles.size(); ++i)
            for (u32 k = 0; k < 3; ++k) {
                m_trianglesOfPoint[m_triangles[i][k]].push_back(i);
                ++edgeUses[EdgeKey(m_triangles[i][k], m_triangles[i][(k + 1) % 3])];
            }
        for (const auto & triangle : m_triangles) {
            const Coord3f cross = Cross(m_points[triangle[1]] - m_points[triangle[0]],
                                        m_points[triangle[2]] - m_points[triangle[0]]);
            const f32 area = Length(cross);
            const Coord3f normal = Normalize(cross);
            const f64 weightedArea = area * importanceAt(m_points[triangle[0]]);
            for (const u32 corner : triangle)
                m_quadrics[corner].Add(normal, MathDot3(normal, m_points[triangle[0]]), weightedArea);
            for (u32 k = 0; k < 3; ++k) {
                const u32 a = triangle[k], b = triangle[(k + 1) % 3];
                if (edgeUses[EdgeKey(a, b)] != 1) continue;
                m_isBorder[a] = m_isBorder[b] = true;
                // This plane stands upright on the triangle along the border. Without it, the
                // border of a flat face could slide inwards at no cost. Squared length grows like
                // an area, so the balance with the faces is the same at any scale.
                const Coord3f edge = m_points[b] - m_points[a], out = Normalize(Cross(edge, normal));
                const f64 borderWeight = 10 * MathDot3(edge, edge) * importanceAt(m_points[a]);
                for (const u32 corner : {a, b})
                    m_quadrics[corner].Add(out, MathDot3(out, m_points[a]), borderWeight);
            }
        }
        for (usize i = 0; i < m_points.size(); ++i)
            m_quadrics[i].AddPoint(m_points[i], 1e-4 * importanceAt(m_points[i]));
        // Comes last, because QueueEdge reads the finished quadrics and border flags.
        for (const auto & [key, count] : edgeUses)
            QueueEdge(static_cast<u32>(key >> 32), static_cast<u32>(key), count == 1);
    }

    // More than maxTriangles remain if the queue runs dry. It can also end one below: an inner
    // collapse removes two, so 1001 become 999 at a limit of 1000.
    void CollapseEdges(u32 maxTriangles) {
        usize triangleCount = m_triangles.size();
        while (triangleCount > maxTriangles && !m_edges.empty()) {
            const Edge edge = m_edges.top();
            m_edges.pop();
            // Skips edges that are outdated, because a collapse has changed or removed one of their points.
            if (edge.revisions != m_revisions[edge.a] + m_revisions[edge.b] ||
                m_trianglesOfPoint[edge.a].empty() || m_trianglesOfPoint[edge.b].empty())
                continue;
            // Tested now and not when queued, because collapses nearby may have moved the
            // neighbours. A refused edge is dropped until a collapse changes one of its ends.
            if (CanCollapse(edge)) triangleCount -= Collapse(edge);
        }
        // Removed triangles stay in place until here, because m_trianglesOfPoint holds indices
        // into this vector.
        std::erase_if(m_triangles, [](const auto & t) { return t[0] == t[1]; });
    }

private:
    struct Edge {
        f64 cost;
        u32 a, b;
        // The sum for both ends when queued. Revisions only go up, so it matches later only if
        // neither end has changed.
        u32 revisions;
        bool isBorder;
        Coord3f position;
        // Reversed, because priority_queue hands out the largest first. Ties go by index, so that
        // the order of the hash map doesn't matter.
        bool operator<(const Edge & other) const {
            if (cost != other.cost) return cost > other.cost;
            return a != other.a ? a > other.a : b > other.b;
        }
    };

    // Both directions of an edge give the same key: 7, 3 and 3, 7 are both 3 << 32 | 7.
    static u64 EdgeKey(u32 a, u32 b) { return static_cast<u64>(std::min(a, b)) << 32 | std::max(a, b); }

    void QueueEdge(u32 a, u32 b, bool isBorder) {
        if (m_isBorder[a] && m_isBorder[b] && !isBorder) return;  // would pinch the mesh
        Quadric sum = m_quadrics[a];
        sum.Add(m_quadrics[b]);
        Coord3f position = Mix(m_points[a], m_points[b], 0.5f);
        // A border point stays put when an inner one is merged with it. Otherwise the best fit is
        // taken, unless it is two edge lengths or more from the middle.
        if (m_isBorder[a] != m_isBorder[b]) {
            position = m_points[m_isBorder[a] ? a : b];
        } else if (Coord3f best;
                   sum.Solve(&best) && Length(best - position) < 2 * Length(m_points[a] - m_points[b])) {
            position = best;
        }
        // Edges on the mirror plane stay there.
        if (m_isBorder[a] && m_isBorder[b] && m_points[a].x == 0 && m_points[b].x == 0) position.x = 0;
        m_edges.push({sum.Error(position), a, b, m_revisions[a] + m_revisions[b], isBorder, position});
    }

    bool CanCollapse(const Edge & edge) const {
        std::vector<u32> neighbours[2];
        const u32 ends[2] = {edge.a, edge.b};
        for (u32 i = 0; i < 2; ++i) {
            for (const u32 triangle : m_trianglesOfPoint[ends[i]]) {
                const auto & t = m_triangles[triangle];
                u32 k = 0;
                while (t[k] != ends[i]) ++k;
                const u32 next = t[(k + 1) % 3], previous = t[(k + 2) % 3];
                neighbours[i].push_back(next), neighbours[i].push_back(previous);
                if (next == ends[1 - i] || previous == ends[1 - i]) continue;  // this triangle is removed
                const Coord3f &p = m_points[next], &q = m_points[previous];
                const Coord3f oldNormal = Cross(p - m_points[ends[i]], q - m_points[ends[i]]);
                const Coord3f newNormal = Cross(p - edge.position, q - edge.position);
                const f32 doubleArea = Length(newNormal),
                          longest =
                              std::max({Length(p - edge.position), Length(q - edge.position), Length(p - q)});
                const f32 normalCosine =
                    MathDot3(oldNormal, newNormal) / (Length(oldNormal) * doubleArea + 1e-12f);
                // Slivers are harmless on flat faces.
                const f32 minThinness = normalCosine > 0.9995f ? 0.004f : 0.06f;
                // Normals may turn by about 72 degrees. doubleArea is the longest side times its
                // height, so a side of 10 needs a height of 0.6, or 0.04 on a flat face.
                if (normalCosine < 0.3f || doubleArea < minThinness * longest * longest) return false;
            }
            std::sort(neighbours[i].begin(), neighbours[i].end());
            neighbours[i].erase(std::unique(neighbours[i].begin(), neighbours[i].end()), neighbours[i].end());
        }
        std::vector<u32> shared;
        std::set_intersection(neighbours[0].begin(), neighbours[0].end(), neighbours[1].begin(),
                              neighbours[1].end(), std::back_inserter(shared));
        // The ends may share only the tips of the triangles on the edge: two inside, one at a
        // border. With more, the merge would lay separate parts of the skin onto each other.
        return shared.size() == (edge.isBorder ? 1u : 2u);
    }

    u32 Collapse(const Edge & edge) {  // merges b into a; returns the number of removed triangles
        u32 removed = 0;
        m_points[edge.a] = edge.position;
        m_quadrics[edge.a].Add(m_quadrics[edge.b]);
        m_isBorder[edge.a] = m_isBorder[edge.a] || m_isBorder[edge.b];
        for (const u32 triangle : m_trianglesOfPoint[edge.b]) {
            auto & t = m_triangles[triangle];
            if (std::find(t.begin(), t.end(), edge.a) != t.end()) {
                // edge.b is left out because its list is being walked here; it is cleared as a
                // whole below.
                for (const u32 corner : t)
                    if (corner != edge.b) std::erase(m_trianglesOfPoint[corner], triangle);
                t = {0, 0, 0};
                ++removed;
            } else {
                std::replace(t.begin(), t.end(), edge.b, edge.a);
                m_trianglesOfPoint[edge.a].push_back(triangle);
            }
        }
        m_trianglesOfPoint[edge.b].clear();
        // Before QueueEdge, so that old entries of this point become outdated and the new ones
        // count.
        ++m_revisions[edge.a];
        std::vector<u32> neighbours;
        for (const u32 triangle : m_trianglesOfPoint[edge.a])
            for (const u32 corner : m_triangles[triangle])
                if (corner != edge.a) neighbours.push_back(corner);
        std::sort(neighbours.begin(), neighbours.end());
        for (usize i = 0; i < neighbours.size();) {
            usize end = i;
            while (end < neighbours.size() && neighbours[end] == neighbours[i]) ++end;
            // A neighbour is listed once for each triangle on the edge to it: 4, 4, 9 means an
            // inner edge to 4 and a border edge to 9.
            QueueEdge(edge.a, neighbours[i], end - i == 1);
            i = end;
        }
        return removed;
    }

    std::vector<Coord3f> & m_points;
    std::vector<std::array<u32, 3>> & m_triangles;
    std::vector<std::vector<u32>> m_trianglesOfPoint;
    std::vector<Quadric> m_quadrics;
    std::vector<bool> m_isBorder;
    std::vector<u32> m_revisions;
    std::priority_queue<Edge> m_edges;
};

}  // namespace

// The importance is asked only at points of the original mesh, before the first collapse. Points
// merged away stay in the list until RemoveUnusedPoints drops them.
void TriangleMeshSimplify(TriangleMesh * mesh, u32 maxTriangles,
                          const std::function<f32(const Coord3f &)> & importanceAt) {
    Simplifier(mesh, importanceAt).CollapseEdges(maxTriangles);
    RemoveUnusedPoints(mesh);
}
