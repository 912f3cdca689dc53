#include "sandbox/builder/model/mesh.h"
#include <algorithm>
#include <map>
#include <numeric>

namespace {

struct Chart {  // a piece of the surface that is projected into the texture without distortion
    std::vector<u32> triangles;
    Coord3f u;  // axes of the texture in model space
    Coord3f v;
    Coord2f min;
    Coord2f size;
    f32 detail;      // relative resolution
    Coord2f offset;  // position in the texture, texels
};

constexpr f32 MARGIN = 2;  // texels around each chart, against bleeding
constexpr f32 FAR_FROM_TRIANGLES = 9;

// Divides a surface into charts: connected triangles that face the same axis.
class ChartBuilder {
public:
    ChartBuilder(const TriangleMesh & mesh, const MeshParams & params)
        : m_points(mesh.points), m_triangles(mesh.triangles), m_params(params),
          m_isAssigned(mesh.triangles.size()) {
        for (u32 i = 0; i < m_triangles.size(); ++i) AddTriangle(i);
        JoinIsolatedTriangles();
    }

    std::vector<Chart> Build() {
        std::vector<Chart> charts;
        for (u32 first = 0; first < m_triangles.size(); ++first) {
            if (m_isAssigned[first]) continue;
            Chart chart = {};
            CollectTriangles(first, &chart);
            Project(AXES[m_axes[first]], &chart);
            ComputeDetail(&chart);
            charts.push_back(std::move(chart));
        }
        return charts;
    }

private:
    static constexpr Coord3f AXES[6] = {{0, 1, 0}, {0, -1, 0}, {1, 0, 0}, {-1, 0, 0}, {0, 0, -1}, {0, 0, 1}};

    static std::pair<u32, u32> EdgeKey(u32 a, u32 b) { return {std::min(a, b), std::max(a, b)}; }

    void AddTriangle(u32 i) {
        const auto & t = m_triangles[i];
        const auto & p = m_points;
        const Coord3f cross = Cross(p[t[2]] - p[t[0]], p[t[1]] - p[t[0]]);
        const f32 longestEdge =
            std::max({Length(p[t[1]] - p[t[0]]), Length(p[t[2]] - p[t[1]]), Length(p[t[0]] - p[t[2]])});
        m_isSliver.push_back(Length(cross) < 0.1f * longestEdge * longestEdge);
        m_normals.push_back(Normalize(cross));
        u32 bestAxis = 0;
        f32 bestAlignment = -9;
        for (u32 k = 0; k < 6; ++k)
            if (const f32 alignment = MathDot3(m_normals[i], AXES[k]) * (k < 2 ? 1.35f : 1);
                alignment > bestAlignment)
                bestAlignment = alignment, bestAxis = k;
        m_axes.push_back(bestAxis);
        for (u32 k = 0; k < 3; ++k) m_edges[EdgeKey(t[k], t[(k + 1) % 3])].push_back(i);
    }

    std::vector<u32> FindNeighbours(u32 i) {
        std::vector<u32> found;
        for (u32 k = 0; k < 3; ++k)
            for (const u32 other : m_edges[EdgeKey(m_triangles[i][k], m_triangles[i][(k + 1) % 3])])
                if (other != i) found.push_back(other);
        return found;
    }

    void JoinIsolatedTriangles() {  // with the chart of their neighbours
        for (u32 pass = 0; pass < 4; ++pass)
            for (u32 i = 0; i < m_triangles.size(); ++i) {
                u32 votes[6] = {};
                for (const u32 other : FindNeighbours(i)) ++votes[m_axes[other]];
                const u32 majorityAxis = static_cast<u32>(std::max_element(votes, votes + 6) - votes);
                if (votes[majorityAxis] >= 2 &&
                    (m_isSliver[i] || MathDot3(m_normals[i], AXES[majorityAxis]) > 0.3f))
                    m_axes[i] = majorityAxis;
            }
    }

    bool IsSeam(u32 i, u32 other) const {
        return !m_isSliver[i] && !m_isSliver[other] &&
               MathDot3(m_normals[i], m_normals[other]) < m_params.seamCosine;
    }

    void CollectTriangles(u32 first, Chart * chart) {
        std::vector<u32> pending = {first};
        m_isAssigned[first] = true;
        while (!pending.empty()) {
            const u32 i = pending.back();
            pending.pop_back();
            chart->triangles.push_back(i);
            for (const u32 other : FindNeighbours(i))
                if (!m_isAssigned[other] && m_axes[other] == m_axes[first] && !IsSeam(i, other))
                    m_isAssigned[other] = true, pending.push_back(other);
        }
    }

    // Projects the chart along its axis, and rotates it to use the smallest rectangle.
    void Project(const Coord3f & axis, Chart * chart) const {
        const Coord3f down = std::fabs(axis.z) > 0.5f ? Coord3f{0, -1, 0} : Coord3f{0, 0, 1};
        const Coord3f right = Cross(axis, down);
        f32 smallestArea = 1e30f;
        for (u32 step = 0; step < 12; ++step) {
            const f32 angle = static_cast<f32>(step) * 0.1308997f;
            const Coord3f u = right * std::cos(angle) + down * std::sin(angle);
            const Coord3f v = down * std::cos(angle) - right * std::sin(angle);
            Coord2f min = {1e9f, 1e9f}, max = {-1e9f, -1e9f};
            for (const u32 i : chart->triangles)
                for (const u32 corner : m_triangles[i]) {
                    const f32 x = MathDot3(m_points[corner], u), y = MathDot3(m_points[corner], v);
                    min = {std::min(min.x, x), std::min(min.y, y)};
                    max = {std::max(max.x, x), std::max(max.y, y)};
                }
            // prefers an upright chart
            const f32 area = (max.x - min.x) * (max.y - min.y) * (step ? 1.1f : 1);
            if (area >= smallestArea) continue;
            smallestArea = area;
            chart->u = u, chart->v = v, chart->min = min, chart->size = {max.x - min.x, max.y - min.y};
        }
    }

    void ComputeDetail(Chart * chart) const {  // the mean of its triangles
        f32 totalArea = 0;
        for (const u32 i : chart->triangles) {
            const auto & t = m_triangles[i];
            const auto & p = m_points;
            const f32 size = Length(Cross(p[t[1]] - p[t[0]], p[t[2]] - p[t[0]])) + 1e-6f;
            totalArea += size;
            chart->detail += size * (m_params.texelDensity
                                         ? m_params.texelDensity((p[t[0]] + p[t[1]] + p[t[2]]) * (1.0f / 3))
                                         : 1);
        }
        chart->detail /= totalArea;
    }

    const std::vector<Coord3f> & m_points;
    const std::vector<std::array<u32, 3>> & m_triangles;
    const MeshParams & m_params;
    std::map<std::pair<u32, u32>, std::vector<u32>> m_edges;  // the triangles of each edge
    std::vector<Coord3f> m_normals;
    std::vector<u32> m_axes;       // of each triangle, in AXES
    std::vector<bool> m_isSliver;  // its normal is unreliable
    std::vector<bool> m_isAssigned;
};

}  // namespace

// Places the highest charts first, each as far up as possible. Returns false if they do not fit at this scale.
static bool PackCharts(std::vector<Chart> * charts, const MeshParams & params, f32 scale) {
    std::vector<u32> order(charts->size());
    std::iota(order.begin(), order.end(), 0u);
    const auto height = [&](u32 i) { return (*charts)[i].size.y * (*charts)[i].detail; };
    std::sort(order.begin(), order.end(),
              [&](u32 a, u32 b) { return height(a) != height(b) ? height(a) > height(b) : a < b; });
    std::vector<u32> usedRows(params.width);  // used rows of each column
    for (const u32 i : order) {
        Chart & chart = (*charts)[i];
        const auto texels = [&](f32 size) {
            return static_cast<u32>(std::ceil(size * chart.detail * scale + 2 * MARGIN));
        };
        const u32 chartWidth = texels(chart.size.x), chartHeight = texels(chart.size.y);
        u32 bestX = 0, bestY = params.height;
        for (u32 x = 0; x + chartWidth <= params.width; ++x) {
            const u32 y = *std::max_element(usedRows.begin() + x, usedRows.begin() + x + chartWidth);
            if (y < bestY) bestX = x, bestY = y;
        }
        if (bestY + chartHeight > params.height) return false;
        std::fill(usedRows.begin() + bestX, usedRows.begin() + bestX + chartWidth, bestY + chartHeight);
        chart.offset = {static_cast<f32>(bestX) + MARGIN, static_cast<f32>(bestY) + MARGIN};
    }
    return true;
}

static u32 ToArgb(const Color & color) {
    const auto byte = [](f32 value) { return static_cast<u32>(Clamp(value) * 255 + 0.5f); };
    return byte(color.a) << 24 | byte(color.r) << 16 | byte(color.g) << 8 | byte(color.b);
}

// Calls the painter for each texel covered by a triangle, and for a margin around it.
class TexturePainter {
public:
    TexturePainter(const MeshParams & params, Mesh * mesh)
        : m_params(params), m_baseImage(mesh->baseImage), m_overlayImage(mesh->overlayImage),
          m_distances(params.width * params.height, FAR_FROM_TRIANGLES) {
        for (Image * image : {&m_baseImage, &m_overlayImage}) {
            image->width = params.width, image->height = params.height;
            image->argb.assign(usize{params.width} * params.height, 0);
        }
    }

    void PaintTriangle(const MeshVertex (&corners)[3]) {
        Coord2f p[3];
        Coord2f min = {1e9f, 1e9f}, max = {};
        for (u32 i = 0; i < 3; ++i) {
            p[i] = {corners[i].uv.x * static_cast<f32>(m_params.width),
                    corners[i].uv.y * static_cast<f32>(m_params.height)};
            min = {std::min(min.x, p[i].x), std::min(min.y, p[i].y)};
            max = {std::max(max.x, p[i].x), std::max(max.y, p[i].y)};
        }
        const f32 area = (p[1].x - p[0].x) * (p[2].y - p[0].y) - (p[2].x - p[0].x) * (p[1].y - p[0].y);
        if (std::fabs(area) < 1e-6f) return;
        const auto low = [](f32 v) { return static_cast<i32>(std::max(v - MARGIN, 0.0f)); };
        const auto high = [](f32 v, u32 end) {
            return std::min(static_cast<i32>(v + MARGIN), static_cast<i32>(end) - 1);
        };
        for (i32 y = low(min.y); y <= high(max.y, m_params.height); ++y)
            for (i32 x = low(min.x); x <= high(max.x, m_params.width); ++x) {
                const Coord2f texelCentre = {static_cast<f32>(x) + 0.5f, static_cast<f32>(y) + 0.5f};
                f32 weights[3], distance = 0;
                for (u32 i = 0; i < 3; ++i) {
                    const Coord2f &a = p[(i + 1) % 3], &b = p[(i + 2) % 3];
                    const f32 cross = (a.x - texelCentre.x) * (b.y - texelCentre.y) -
                                      (b.x - texelCentre.x) * (a.y - texelCentre.y);
                    weights[i] = cross / area;
                    const f32 edge = std::sqrt((b.x - a.x) * (b.x - a.x) + (b.y - a.y) * (b.y - a.y));
                    distance = std::max(distance, -weights[i] * std::fabs(area) / std::max(edge, 1e-6f));
                }
                const u32 texel = static_cast<u32>(y) * m_params.width + static_cast<u32>(x);
                if (distance > MARGIN || distance >= m_distances[texel]) continue;
                m_distances[texel] = distance;
                f32 total = 0;
                for (f32 & weight : weights) total += weight = std::max(weight, 0.0f);
                for (f32 & weight : weights) weight /= total;
                Coord3f position = {}, normal = {};
                for (u32 i = 0; i < 3; ++i)
                    position = position + corners[i].position * weights[i],
                    normal = normal + corners[i].normal * weights[i];
                const LayerColors colors = PaintPoint(position, Normalize(normal));
                m_baseImage.argb[texel] = ToArgb(colors.base);
                m_overlayImage.argb[texel] = ToArgb(colors.overlay);
            }
    }

    // Fills unused texels with the mean colour and the lowest alpha, for the mipmaps. Opaque ones would show triangles at
    // the ends of hair.
    void FillUnusedTexels() {
        for (Image * image : {&m_baseImage, &m_overlayImage}) {
            u64 sum[4] = {}, count = 0;
            u32 lowestAlpha = 0xFF;
            for (const u32 pixel : image->argb) {
                if (!(pixel >> 24)) continue;
                ++count;
                lowestAlpha = std::min(lowestAlpha, pixel >> 24);
                for (u32 i = 0; i < 3; ++i) sum[i] += pixel >> 8 * i & 0xFF;
            }
            if (!count) {
                *image = {};
                continue;
            }
            u32 mean = image == &m_baseImage ? lowestAlpha << 24 : 0;
            for (u32 i = 0; i < 3; ++i) mean |= static_cast<u32>(sum[i] / count) << 8 * i;
            for (usize i = 0; i < image->argb.size(); ++i)
                if (m_distances[i] > MARGIN)
                    image->argb[i] = mean;
                else if (!(image->argb[i] >> 24))  // transparent
                    image->argb[i] = mean & 0xFFFFFF;
        }
    }

private:
    LayerColors PaintPoint(Coord3f position, const Coord3f & meshNormal) const {
        static const Coord3f LIGHT = Normalize({0.25f, 0.55f, -0.8f});
        const SdfModel & model = *m_params.model;
        position = position - model.Normal(position) * Clamp(model.Distance(position), -0.6f, 0.6f);
        const Coord3f normal = model.Normal(position);
        const f32 relief = 1 + 0.6f * (MathDot3(normal, LIGHT) - MathDot3(meshNormal, LIGHT));
        return m_params.painter({position, normal,
                                 model.AmbientOcclusion(position, normal, m_params.occlusionRange),
                                 Clamp(relief, 0.5f, 1.5f)});
    }

    const MeshParams & m_params;
    Image & m_baseImage;
    Image & m_overlayImage;
    std::vector<f32> m_distances;  // distance of each texel from its triangle, texels
};

// Stores the four strongest bones, with repetitions for higher weights.
static void SetBones(const MeshParams & params, MeshVertex * vertex) {
    std::fill(vertex->bones, vertex->bones + 4, u8{0});
    if (!params.boneModel) return;
    f32 weights[32];
    params.boneModel->ComputeBoneWeights(vertex->position, params.jointSoftness, weights);
    // Four bones, which may repeat, have a quarter of the weight each. Both mirrored halves need the same weights.
    const bool isOnMirrorPlane = params.isMirrored && vertex->position.x == 0;
    for (u8 * bone = vertex->bones; bone < vertex->bones + 4; ++bone) {
        const bool needsOppositeBone = isOnMirrorPlane && (bone - vertex->bones) % 2;
        *bone = needsOppositeBone ? params.mirrorBones[bone[-1]]
                                  : static_cast<u8>(std::max_element(weights, weights + 32) - weights);
        weights[*bone] -= 0.25f;
    }
    std::sort(vertex->bones, vertex->bones + 4);
}

// Returns the number of texels per unit.
static f32 PackChartsAsLargeAsPossible(std::vector<Chart> * charts, const MeshParams & params) {
    f32 fittingScale = 0, excessiveScale = 200;
    for (u32 i = 0; i < 24; ++i)
        (PackCharts(charts, params, (fittingScale + excessiveScale) / 2) ? fittingScale : excessiveScale) =
            (fittingScale + excessiveScale) / 2;
    PackCharts(charts, params, fittingScale);
    return fittingScale;
}

// The normal of a triangle's corner: at sharp edges, that of the triangle's own side
static Coord3f ComputeCornerNormal(const MeshParams & params, const Coord3f & position,
                                   const Coord3f & centre) {
    Coord3f normal = params.model->Normal(position, params.normalStep);
    const Coord3f innerNormal = params.model->Normal(Mix(position, centre, 0.3f), params.normalStep * 0.3f);
    if (MathDot3(normal, innerNormal) < params.creaseCosine) normal = innerNormal;
    if (params.isMirrored && position.x == 0) normal = Normalize({0, normal.y, normal.z});
    return normal;
}

static void AddMirroredHalf(const MeshParams & params, Mesh * mesh) {
    const u32 vertices = static_cast<u32>(mesh->vertices.size()),
              indices = static_cast<u32>(mesh->indices.size());
    for (u32 i = 0; i < vertices; ++i) {
        MeshVertex vertex = mesh->vertices[i];
        vertex.position.x = -vertex.position.x;
        vertex.normal.x = -vertex.normal.x;
        for (u8 & bone : vertex.bones) bone = params.mirrorBones ? params.mirrorBones[bone] : bone;
        std::sort(vertex.bones, vertex.bones + 4);
        mesh->vertices.push_back(vertex);
    }
    for (u32 i = 0; i < indices; i += 3)
        for (const u32 k : {0u, 2u, 1u})
            mesh->indices.push_back(static_cast<u16>(mesh->indices[i + k] + vertices));
}

Mesh MeshMake(const TriangleMesh & triangleMesh, const MeshParams & params) {
    std::vector<Chart> charts = ChartBuilder(triangleMesh, params).Build();
    const f32 texelsPerUnit = PackChartsAsLargeAsPossible(&charts, params);
    Mesh mesh;
    TexturePainter texturePainter(params, &mesh);
    for (const Chart & chart : charts) {
        const f32 scale = texelsPerUnit * chart.detail;
        std::map<u32, std::vector<u32>> verticesOfPoint;  // vertices of each point, one per normal
        for (const u32 triangle : chart.triangles) {
            const auto & t = triangleMesh.triangles[triangle];
            const Coord3f centre =
                (triangleMesh.points[t[0]] + triangleMesh.points[t[1]] + triangleMesh.points[t[2]]) *
                (1.0f / 3);
            MeshVertex corners[3];
            for (u32 i = 0; i < 3; ++i) {
                const Coord3f & position = triangleMesh.points[t[i]];
                const Coord3f normal = ComputeCornerNormal(params, position, centre);
                const Coord2f tilingUv = {MathDot3(position, chart.u), MathDot3(position, chart.v)};
                MeshVertex & vertex = corners[i];
                vertex = {
                    position,
                    normal,
                    {(chart.offset.x + (tilingUv.x - chart.min.x) * scale) / static_cast<f32>(params.width),
                     (chart.offset.y + (tilingUv.y - chart.min.y) * scale) / static_cast<f32>(params.height)},
                    tilingUv,
                    {}};
                auto & candidates = verticesOfPoint[t[i]];
                const auto found = std::find_if(candidates.begin(), candidates.end(), [&](u32 v) {
                    return MathDot3(mesh.vertices[v].normal, normal) > 0.97f;
                });
                if (found != candidates.end()) {
                    mesh.indices.push_back(static_cast<u16>(*found));
                    continue;
                }
                SetBones(params, &vertex);
                candidates.push_back(static_cast<u32>(mesh.vertices.size()));
                mesh.indices.push_back(static_cast<u16>(mesh.vertices.size()));
                mesh.vertices.push_back(vertex);
            }
            texturePainter.PaintTriangle(corners);
        }
    }
    texturePainter.FillUnusedTexels();
    if (params.isMirrored) AddMirroredHalf(params, &mesh);
    return mesh;
}

Mesh MeshGrid(u32 columns, u32 rows, const std::function<Coord3f(f32, f32)> & positionAt) {
    constexpr f32 STEP = 1.0f / 512;
    Mesh mesh;
    for (u32 i = 0; i < (columns + 1) * (rows + 1); ++i) {
        const f32 u = static_cast<f32>(i % (columns + 1)) / static_cast<f32>(columns);
        const f32 v = static_cast<f32>(i / (columns + 1)) / static_cast<f32>(rows);
        const Coord3f position = positionAt(u, v), right = positionAt(std::min(u + STEP, 1.0f), v) -
                                                           positionAt(std::max(u - STEP, 0.0f), v);
        const Coord3f down =
            positionAt(u, std::min(v + STEP, 1.0f)) - positionAt(u, std::max(v - STEP, 0.0f));
        mesh.vertices.push_back(
            {position, Normalize(Cross(right, down)), {u, v}, {position.x, position.y}, {}});
    }
    for (u32 row = 0; row < rows; ++row)
        for (u32 column = 0; column < columns; ++column) {
            const u32 topLeft = row * (columns + 1) + column, bottomLeft = topLeft + columns + 1;
            for (const u32 corner :
                 {topLeft, topLeft + 1, bottomLeft, topLeft + 1, bottomLeft + 1, bottomLeft})
                mesh.indices.push_back(static_cast<u16>(corner));
        }
    return mesh;
}

void MeshAppend(Mesh * mesh, const Mesh & other) {
    const u32 firstVertex = static_cast<u32>(mesh->vertices.size());
    mesh->vertices.insert(mesh->vertices.end(), other.vertices.begin(), other.vertices.end());
    for (const u16 index : other.indices) mesh->indices.push_back(static_cast<u16>(index + firstVertex));
}

void MeshTransform(Mesh * mesh, const Coord3f & offset, f32 degrees, f32 scale, u8 bone) {
    const f32 cosine = std::cos(degrees * RADIANS_PER_DEGREE), sine = std::sin(degrees * RADIANS_PER_DEGREE);
    for (MeshVertex & v : mesh->vertices) {
        v.position = Coord3f{cosine * v.position.x + sine * v.position.y,
                             cosine * v.position.y - sine * v.position.x, v.position.z} *
                         scale +
                     offset;
        v.normal = {cosine * v.normal.x + sine * v.normal.y, cosine * v.normal.y - sine * v.normal.x,
                    v.normal.z};
        std::fill(v.bones, v.bones + 4, bone);
    }
}
