#include "sandbox/builder/model/skin.h"
#include <algorithm>
#include <map>
#include <numeric>

namespace {

struct Chart {  // a piece of the surface that lies flat in the picture
    std::vector<u32> triangles;
    Coord3f u;  // units of the model to units of the picture, before the scale
    Coord3f v;
    Coord2f min;
    Coord2f size;
    f32 detail;
    Coord2f place;  // texels
};

constexpr f32 MARGIN = 2;  // texels around each chart

}  // namespace

static std::vector<Chart> CutCharts(const TriangleMesh & surface, const MeshParams & plan) {
    constexpr Coord3f AXES[6] = {{0, 1, 0}, {0, -1, 0}, {1, 0, 0}, {-1, 0, 0}, {0, 0, -1}, {0, 0, 1}};
    const auto & triangles = surface.triangles;
    const auto key = [](u32 a, u32 b) { return std::pair(std::min(a, b), std::max(a, b)); };

    std::map<std::pair<u32, u32>, std::vector<u32>> edges;
    std::vector<Coord3f> normals;
    std::vector<u32> axis;
    std::vector<bool> isSliver;  // its normal says little
    for (u32 i = 0; i < triangles.size(); ++i) {
        const auto & t = triangles[i];
        const auto & p = surface.points;
        const Coord3f across = Cross(p[t[2]] - p[t[0]], p[t[1]] - p[t[0]]);
        const f32 longest =
            std::max({Length(p[t[1]] - p[t[0]]), Length(p[t[2]] - p[t[1]]), Length(p[t[0]] - p[t[2]])});
        isSliver.push_back(Length(across) < 0.1f * longest * longest);
        normals.push_back(Normalize(across));
        u32 best = 0;
        f32 most = -9;
        for (u32 k = 0; k < 6; ++k)
            if (const f32 along = MathDot3(normals[i], AXES[k]) * (k < 2 ? 1.35f : 1); along > most)
                most = along, best = k;
        axis.push_back(best);
        for (u32 k = 0; k < 3; ++k) edges[key(t[k], t[(k + 1) % 3])].push_back(i);
    }
    const auto neighbours = [&](u32 i) {
        std::vector<u32> found;
        for (u32 k = 0; k < 3; ++k)
            for (const u32 other : edges[key(triangles[i][k], triangles[i][(k + 1) % 3])])
                if (other != i) found.push_back(other);
        return found;
    };
    for (u32 pass = 0; pass < 4; ++pass)  // lonely triangles join those around them
        for (u32 i = 0; i < triangles.size(); ++i) {
            u32 votes[6] = {};
            for (const u32 other : neighbours(i)) ++votes[axis[other]];
            const u32 most = static_cast<u32>(std::max_element(votes, votes + 6) - votes);
            if (votes[most] >= 2 && (isSliver[i] || MathDot3(normals[i], AXES[most]) > 0.3f)) axis[i] = most;
        }

    std::vector<Chart> charts;
    std::vector<bool> isTaken(triangles.size());
    for (u32 first = 0; first < triangles.size(); ++first) {
        if (isTaken[first]) continue;
        Chart chart = {};
        std::vector<u32> open = {first};
        isTaken[first] = true;
        while (!open.empty()) {
            const u32 i = open.back();
            open.pop_back();
            chart.triangles.push_back(i);
            for (const u32 other : neighbours(i))
                if (!isTaken[other] && axis[other] == axis[first])
                    isTaken[other] = true, open.push_back(other);
        }
        // Seen along its axis, then turned to take the least room.
        const Coord3f out = AXES[axis[first]];
        const Coord3f down = std::fabs(out.z) > 0.5f ? Coord3f{0, -1, 0} : Coord3f{0, 0, 1};
        const Coord3f right = Cross(out, down);
        f32 least = 1e30f, area = 0;
        for (u32 step = 0; step < 12; ++step) {
            const f32 angle = static_cast<f32>(step) * 0.1308997f;
            const Coord3f u = right * std::cos(angle) + down * std::sin(angle);
            const Coord3f v = down * std::cos(angle) - right * std::sin(angle);
            Coord2f min = {1e9f, 1e9f}, max = {-1e9f, -1e9f};
            for (const u32 i : chart.triangles)
                for (const u32 corner : triangles[i]) {
                    const f32 x = MathDot3(surface.points[corner], u),
                              y = MathDot3(surface.points[corner], v);
                    min = {std::min(min.x, x), std::min(min.y, y)};
                    max = {std::max(max.x, x), std::max(max.y, y)};
                }
            const f32 room = (max.x - min.x) * (max.y - min.y) * (step ? 1.1f : 1);  // upright unless it pays
            if (room >= least) continue;
            least = room;
            chart.u = u, chart.v = v, chart.min = min, chart.size = {max.x - min.x, max.y - min.y};
        }
        for (const u32 i : chart.triangles) {
            const auto & t = triangles[i];
            const auto & p = surface.points;
            const f32 size = Length(Cross(p[t[1]] - p[t[0]], p[t[2]] - p[t[0]])) + 1e-6f;
            area += size;
            chart.detail +=
                size * (plan.texelDensity ? plan.texelDensity((p[t[0]] + p[t[1]] + p[t[2]]) * (1.0f / 3)) : 1);
        }
        chart.detail /= area;
        charts.push_back(std::move(chart));
    }
    return charts;
}

// The highest first, each where it comes to lie lowest. False when they do not fit at this scale.
static bool Pack(std::vector<Chart> * charts, const MeshParams & plan, f32 scale) {
    std::vector<u32> order(charts->size());
    std::iota(order.begin(), order.end(), 0u);
    const auto height = [&](u32 i) { return (*charts)[i].size.y * (*charts)[i].detail; };
    std::sort(order.begin(), order.end(),
              [&](u32 a, u32 b) { return height(a) != height(b) ? height(a) > height(b) : a < b; });
    std::vector<u32> filled(plan.width);  // rows taken in each column
    for (const u32 i : order) {
        Chart & chart = (*charts)[i];
        const auto texels = [&](f32 size) {
            return static_cast<u32>(std::ceil(size * chart.detail * scale + 2 * MARGIN));
        };
        const u32 w = texels(chart.size.x), h = texels(chart.size.y);
        u32 bestX = 0, bestY = plan.height;
        for (u32 x = 0; x + w <= plan.width; ++x) {
            const u32 y = *std::max_element(filled.begin() + x, filled.begin() + x + w);
            if (y < bestY) bestX = x, bestY = y;
        }
        if (bestY + h > plan.height) return false;
        std::fill(filled.begin() + bestX, filled.begin() + bestX + w, bestY + h);
        chart.place = {static_cast<f32>(bestX) + MARGIN, static_cast<f32>(bestY) + MARGIN};
    }
    return true;
}

static u32 Pixel(const Color & paint) {
    const auto byte = [](f32 value) { return static_cast<u32>(Clamp(value) * 255 + 0.5f); };
    return byte(paint.a) << 24 | byte(paint.r) << 16 | byte(paint.g) << 8 | byte(paint.b);
}

// Asks the painter for each texel that a triangle covers, and for some beyond its edge.
class Easel {
public:
    Easel(const MeshParams & plan, Mesh * skin)
        : m_plan(plan), m_under(skin->baseImage), m_over(skin->overlayImage), m_outside(plan.width * plan.height, 9) {
        for (Image * picture : {&m_under, &m_over}) {
            picture->width = plan.width, picture->height = plan.height;
            picture->argb.assign(usize{plan.width} * plan.height, 0);
        }
    }

    void Triangle(const MeshVertex (&corners)[3]) {
        Coord2f p[3];
        Coord2f min = {1e9f, 1e9f}, max = {};
        for (u32 i = 0; i < 3; ++i) {
            p[i] = {corners[i].uv.x * static_cast<f32>(m_plan.width),
                    corners[i].uv.y * static_cast<f32>(m_plan.height)};
            min = {std::min(min.x, p[i].x), std::min(min.y, p[i].y)};
            max = {std::max(max.x, p[i].x), std::max(max.y, p[i].y)};
        }
        const f32 area = (p[1].x - p[0].x) * (p[2].y - p[0].y) - (p[2].x - p[0].x) * (p[1].y - p[0].y);
        if (std::fabs(area) < 1e-6f) return;
        const auto low = [](f32 v) { return static_cast<i32>(std::max(v - MARGIN, 0.0f)); };
        const auto high = [](f32 v, u32 end) {
            return std::min(static_cast<i32>(v + MARGIN), static_cast<i32>(end) - 1);
        };
        for (i32 y = low(min.y); y <= high(max.y, m_plan.height); ++y)
            for (i32 x = low(min.x); x <= high(max.x, m_plan.width); ++x) {
                const Coord2f at = {static_cast<f32>(x) + 0.5f, static_cast<f32>(y) + 0.5f};
                f32 share[3], outside = 0;
                for (u32 i = 0; i < 3; ++i) {
                    const Coord2f &a = p[(i + 1) % 3], &b = p[(i + 2) % 3];
                    const f32 cross = (a.x - at.x) * (b.y - at.y) - (b.x - at.x) * (a.y - at.y);
                    share[i] = cross / area;
                    const f32 edge = std::sqrt((b.x - a.x) * (b.x - a.x) + (b.y - a.y) * (b.y - a.y));
                    outside = std::max(outside, -share[i] * std::fabs(area) / std::max(edge, 1e-6f));
                }
                const u32 texel = static_cast<u32>(y) * m_plan.width + static_cast<u32>(x);
                if (outside > MARGIN || outside >= m_outside[texel]) continue;
                m_outside[texel] = outside;
                f32 total = 0;
                for (f32 & part : share) total += part = std::max(part, 0.0f);
                for (f32 & part : share) part /= total;
                Coord3f place = {}, normal = {};
                for (u32 i = 0; i < 3; ++i)
                    place = place + corners[i].position * share[i], normal = normal + corners[i].normal * share[i];
                const LayerColors coat = At(place, Normalize(normal));
                m_under.argb[texel] = Pixel(coat.base);
                m_over.argb[texel] = Pixel(coat.overlay);
            }
    }

    void Finish() {  // fills the rest with the mean, for the smaller levels
        for (Image * picture : {&m_under, &m_over}) {
            u64 sum[4] = {}, count = 0;
            for (const u32 pixel : picture->argb) {
                if (!(pixel >> 24)) continue;
                ++count;
                for (u32 i = 0; i < 3; ++i) sum[i] += pixel >> 8 * i & 0xFF;
            }
            if (!count) {
                *picture = {};
                continue;
            }
            u32 mean = picture == &m_under ? 0xFF000000 : 0;
            for (u32 i = 0; i < 3; ++i) mean |= static_cast<u32>(sum[i] / count) << 8 * i;
            for (usize i = 0; i < picture->argb.size(); ++i)
                if (m_outside[i] > MARGIN)
                    picture->argb[i] = mean;
                else if (!(picture->argb[i] >> 24))  // a hole
                    picture->argb[i] = mean & 0xFFFFFF;
        }
    }

private:
    LayerColors At(Coord3f place, const Coord3f & coarse) const {
        static const Coord3f LIGHT = Normalize({0.25f, 0.55f, -0.8f});
        const SdfModel & solid = *m_plan.model;
        place = place - solid.Normal(place) * Clamp(solid.Distance(place), -0.6f, 0.6f);
        const Coord3f normal = solid.Normal(place);
        const f32 relief = 1 + 0.6f * (MathDot3(normal, LIGHT) - MathDot3(coarse, LIGHT));
        return m_plan.painter(
            {place, normal, solid.AmbientOcclusion(place, normal, m_plan.occlusionRange), Clamp(relief, 0.5f, 1.5f)});
    }

    const MeshParams & m_plan;
    Image & m_under;
    Image & m_over;
    std::vector<f32> m_outside;  // how many texels beyond its triangle each one lies
};

// The shares of the bones in quarters, the largest first.
static void SetBones(const MeshParams & plan, MeshVertex * vertex) {
    std::fill(vertex->bones, vertex->bones + 4, u8{0});
    if (!plan.boneModel) return;
    f32 weights[32];
    plan.boneModel->ComputeBoneWeights(vertex->position, plan.jointSoftness, weights);
    const bool isMiddle = plan.isMirrored && vertex->position.x == 0;  // both halves must say the same here
    for (u8 * bone = vertex->bones; bone < vertex->bones + 4; ++bone) {
        const bool isTwin = isMiddle && (bone - vertex->bones) % 2;
        *bone = isTwin ? plan.mirrorBones[bone[-1]]
                       : static_cast<u8>(std::max_element(weights, weights + 32) - weights);
        weights[*bone] -= 0.25f;
    }
    std::sort(vertex->bones, vertex->bones + 4);
}

Mesh MeshMake(const TriangleMesh & surface, const MeshParams & plan) {
    std::vector<Chart> charts = CutCharts(surface, plan);
    f32 low = 0, high = 200;
    for (u32 i = 0; i < 24; ++i) (Pack(&charts, plan, (low + high) / 2) ? low : high) = (low + high) / 2;
    Pack(&charts, plan, low);

    Mesh skin;
    Easel easel(plan, &skin);
    for (const Chart & chart : charts) {
        std::map<u32, std::vector<u32>> made;  // vertices of each point, by their normals
        for (const u32 triangle : chart.triangles) {
            const auto & t = surface.triangles[triangle];
            const Coord3f middle =
                (surface.points[t[0]] + surface.points[t[1]] + surface.points[t[2]]) * (1.0f / 3);
            MeshVertex corners[3];
            for (u32 i = 0; i < 3; ++i) {
                const Coord3f & at = surface.points[t[i]];
                Coord3f normal = plan.model->Normal(at, plan.normalStep);
                const Coord3f beside = plan.model->Normal(Mix(at, middle, 0.3f), plan.normalStep * 0.3f);
                if (MathDot3(normal, beside) < plan.creaseCosine) normal = beside;  // a sharp edge
                if (plan.isMirrored && at.x == 0) normal = Normalize({0, normal.y, normal.z});
                const f32 scale = low * chart.detail;
                MeshVertex & vertex = corners[i];
                vertex = {at,
                          normal,
                          {(chart.place.x + (MathDot3(at, chart.u) - chart.min.x) * scale) /
                               static_cast<f32>(plan.width),
                           (chart.place.y + (MathDot3(at, chart.v) - chart.min.y) * scale) /
                               static_cast<f32>(plan.height)},
                          {MathDot3(at, chart.u), MathDot3(at, chart.v)},
                          {}};
                auto & same = made[t[i]];
                const auto found = std::find_if(same.begin(), same.end(), [&](u32 v) {
                    return MathDot3(skin.vertices[v].normal, normal) > 0.97f;
                });
                if (found != same.end()) {
                    skin.indices.push_back(static_cast<u16>(*found));
                    continue;
                }
                SetBones(plan, &vertex);
                same.push_back(static_cast<u32>(skin.vertices.size()));
                skin.indices.push_back(static_cast<u16>(skin.vertices.size()));
                skin.vertices.push_back(vertex);
            }
            easel.Triangle(corners);
        }
    }
    easel.Finish();

    if (plan.isMirrored) {
        const u32 vertices = static_cast<u32>(skin.vertices.size()),
                  indices = static_cast<u32>(skin.indices.size());
        for (u32 i = 0; i < vertices; ++i) {
            MeshVertex vertex = skin.vertices[i];
            vertex.position.x = -vertex.position.x;
            vertex.normal.x = -vertex.normal.x;
            for (u8 & bone : vertex.bones) bone = plan.mirrorBones ? plan.mirrorBones[bone] : bone;
            std::sort(vertex.bones, vertex.bones + 4);
            skin.vertices.push_back(vertex);
        }
        for (u32 i = 0; i < indices; i += 3)
            for (const u32 k : {0u, 2u, 1u})
                skin.indices.push_back(static_cast<u16>(skin.indices[i + k] + vertices));
    }
    return skin;
}

Mesh MeshGrid(u32 columns, u32 rows, const std::function<Coord3f(f32, f32)> & place) {
    constexpr f32 STEP = 1.0f / 512;
    Mesh skin;
    for (u32 i = 0; i < (columns + 1) * (rows + 1); ++i) {
        const f32 u = static_cast<f32>(i % (columns + 1)) / static_cast<f32>(columns);
        const f32 v = static_cast<f32>(i / (columns + 1)) / static_cast<f32>(rows);
        const Coord3f at = place(u, v),
                      right = place(std::min(u + STEP, 1.0f), v) - place(std::max(u - STEP, 0.0f), v);
        const Coord3f down = place(u, std::min(v + STEP, 1.0f)) - place(u, std::max(v - STEP, 0.0f));
        skin.vertices.push_back({at, Normalize(Cross(right, down)), {u, v}, {at.x, at.y}, {}});
    }
    for (u32 row = 0; row < rows; ++row)
        for (u32 column = 0; column < columns; ++column) {
            const u32 a = row * (columns + 1) + column, c = a + columns + 1;
            for (const u32 corner : {a, a + 1, c, a + 1, c + 1, c})
                skin.indices.push_back(static_cast<u16>(corner));
        }
    return skin;
}

void MeshAppend(Mesh * skin, const Mesh & other) {
    const u32 first = static_cast<u32>(skin->vertices.size());
    skin->vertices.insert(skin->vertices.end(), other.vertices.begin(), other.vertices.end());
    for (const u16 index : other.indices) skin->indices.push_back(static_cast<u16>(index + first));
}

void MeshAppendWithTextures(Mesh * skin, const Mesh & other) {
    const Image left = skin->baseImage, &right = other.baseImage;
    const u32 width = left.width + right.width;
    skin->baseImage = {width, left.height, {}};
    for (u32 y = 0; y < left.height; ++y) {
        const auto add = [&](const Image & from) {
            const auto row = from.argb.begin() + y * from.width;
            skin->baseImage.argb.insert(skin->baseImage.argb.end(), row, row + from.width);
        };
        add(left), add(right);
    }
    const f32 share = static_cast<f32>(left.width) / static_cast<f32>(width);
    const usize first = skin->vertices.size();
    MeshAppend(skin, other);
    for (usize i = 0; i < skin->vertices.size(); ++i) {
        f32 & u = skin->vertices[i].uv.x;
        u = i < first ? u * share : share + u * (1 - share);
    }
}

void MeshTransform(Mesh * skin, const Coord3f & offset, f32 turn, f32 size, u8 bone) {
    const f32 c = std::cos(turn * 0.017453293f), s = std::sin(turn * 0.017453293f);
    for (MeshVertex & v : skin->vertices) {
        v.position = Coord3f{c * v.position.x + s * v.position.y, c * v.position.y - s * v.position.x, v.position.z} * size + offset;
        v.normal = {c * v.normal.x + s * v.normal.y, c * v.normal.y - s * v.normal.x, v.normal.z};
        std::fill(v.bones, v.bones + 4, bone);
    }
}
