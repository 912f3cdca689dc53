/*
 * Draws fading ribbons behind two points of an animated model, such as the ends of a blade.
 * AvStreakCreate reads the first edge and puts a CStreak on the list; AvStreakAnimateAll then
 * advances each streak by the frame time and collects the render models of those that go on.
 * Within an update, old nodes fade and are dropped, new ones are added along a curve, and the
 * whole geometry is uploaded again. Streaks must be removed through DestroyStreak, which keeps the
 * count in step with the list.
 */
#include "qv/agentview/fx/avstreak.h"
#include "base/archive/filepath.h"
#include "base/rtl/list.h"
#include "base/rtl/owner.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/model/grdyn.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "qv/agentview/avview.h"
#include "qv/const/constcolor.h"
#include "qv/const/consteffect.h"
#include <algorithm>
#include <cmath>

namespace {
// The order of the fields must match the vertex format given to GrDynasetCreate: position, diffuse
// colour, one pair of texture coordinates.
struct Vertex {
    Coord3f position;
    u32 color;  // white, with the streak's alpha
    Coord2f uv;
};
}  // namespace
struct Edge {  // from the hilt to the tip of a blade, or across a projectile
    Coord3f a;
    Coord3f b;
};
struct Node {  // a quad between the edges of two moments; the alpha of their ends falls from frame to frame
    Edge olderEdge;
    Edge newerEdge;
    f32 olderAlpha[2];
    f32 newerAlpha[2];
    // Number of the node since the start of the streak, not its place in the array, so the texture
    // stays put when older nodes are deleted.
    f32 index;
};

class CStreak {
public:
    CStreak(const ConstStreak & params, HModel model, f32 seconds, const Edge & edge);
    bool Update(f32 seconds);  // false: it has ended

    HGrModel RenderModel() const { return m_renderModel; }

    TLink link;

private:
    bool AddNodes(u32 targetCount);
    void UploadVertices();

    // Only a reference, so the parameters must outlive the streak.
    const ConstStreak & m_params;
    HandleOwner<HModel> m_model;
    HandleOwner<HGrDynaset> m_vertices;
    HandleOwner<HGrModel> m_renderModel;
    f32 m_nodesPerSecond;
    f32 m_age = 0;
    // Includes nodes that have been deleted, so it never falls and tells when the streak is
    // complete.
    u32 m_createdNodes = 0;
    // The edges at the last two moments when nodes were added, which give the curve its direction.
    Edge m_previousEdge;
    Edge m_currentEdge;
    TArray<Node> m_nodes;  // the newest last
};

static TList<CStreak, &CStreak::link> s_streaks;
static u32 s_streakCount;
static void DestroyStreak(CStreak * streak) {
    --s_streakCount;
    delete streak;
}

static bool ReadEdge(HModel model, Edge * edge) {
    Coord3f points[2];
    if (!AvGetActionPoints(model, AV_ATTACH_STREAK, ArrayLength(points), points)) return false;
    *edge = {points[0], points[1]};
    // Edge has been written even if this is false, so callers must use it only on success.
    return std::isfinite(points[1].x);
}

static HGrMaterial CreateMaterial(const ConstStreak & params) {
    constexpr u32 DEFAULT_COLOR = 0xFFC04040;
    HandleOwner<HGrTexture> texture;
    if (params.file) {
        const FilePath path(params.file);
        texture = GrTextureCreateFromFile(path, GR_TEXTURE_ENABLE_MODIFICATION);
    } else {
        constexpr Coord2u SIZE = {4, 4};
        const ImgBits image = GrImageAlloc(GR_FORMAT_ARGB8888, SIZE, 1);
        // Writes all 16 pixels in one run from the first row, which relies on the rows being
        // contiguous.
        std::fill_n(reinterpret_cast<u32 *>(image[0]), SIZE.x * SIZE.y, DEFAULT_COLOR);
        texture = GrTextureCreate(image, GR_FORMAT_ARGB8888, SIZE, 1,
                                  GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_ENABLE_MODIFICATION |
                                      GR_TEXTURE_FORCE_MIP_LEVELS);
    }
    // Both kinds of texture are dyed here, which is why both are created with modification
    // enabled.
    GrTextureAdjustColor(texture, ConstColorGetDyeShift(params.hue, params.saturation, params.value));
    // The fading reaches the screen through the vertex alpha. Culling is off because the ribbon
    // twists and may show either side.
    return GrMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_VERTEX_ALPHA,
                            GR_MATERIAL_NEEDS_TEXTURES | GR_MATERIAL_NO_DEPTH_WRITE |
                                GR_MATERIAL_DISABLE_CULLING);
}

// Seconds must be positive, as it is a divisor: 30 nodes in 0.5 seconds make 60 per second. Both
// edges start equal, since there is no earlier movement to bend the first curve.
CStreak::CStreak(const ConstStreak & params, HModel model, f32 seconds, const Edge & edge)
    : m_params(params), m_model(HandleDuplicate(model)),
      m_vertices(GrDynasetCreate(GR_FVF_POSITION | GR_FVF_DIFFUSE | GR_FVF_TEXCOORDS(1))),
      m_nodesPerSecond(static_cast<f32>(params.nodes) / seconds), m_previousEdge(edge), m_currentEdge(edge) {
    constexpr u32 RENDER_GROUP = 2;
    const HandleOwner<HGrMaterial> material = CreateMaterial(params);
    m_renderModel = GrModelCreate(m_vertices, material);
    GrModelResetTransform(m_renderModel);
    GrModelSetRenderGroup(m_renderModel, RENDER_GROUP);
}

// Interpolates from p1 (t = 0) to p2 (t = 1), on a curve that also passes through p0.
static Coord3f InterpolateCurve(const Coord3f & p0, const Coord3f & p1, const Coord3f & p2, f32 t) {
    // The weights add up to 1 for any t; at 0.5 they are -0.09375, 0.6875 and 0.40625. At p1 the
    // curve runs parallel to the line from p0 to p2, which avoids a kink there.
    const f32 t2 = t * t, t3 = t2 * t;  // the curve leads from p1 (t: 0) to p2 (t: 1)
    return p0 * (-t3 / 4 + 3 * t2 / 4 - t / 2) + p1 * (1 + t3 / 2 - 3 * t2 / 2) +
           p2 * (-t3 / 4 + 3 * t2 / 4 + t / 2);
}

bool CStreak::AddNodes(u32 targetCount) {
    Edge newEdge;
    // Without an edge there is nothing to follow, and the caller ends the streak at once,
    // including its visible nodes.
    if (!ReadEdge(m_model, &newEdge)) return false;
    const f32 alpha = m_params.alpha;
    // Stands in for the previous node at the beginning, and also when all earlier nodes have faded
    // away.
    const Node startNode = {.olderEdge = {},
                            .newerEdge = m_currentEdge,
                            .olderAlpha = {},
                            .newerAlpha = {alpha, alpha},
                            .index = 0};
    // The caller ensures that this is at least 1. A slow frame adds several nodes: from 3 to 7
    // makes four, at t = 0.25, 0.5, 0.75 and 1.
    const u32 count = targetCount - m_createdNodes;
    for (u32 i = 1; i <= count; ++i, ++m_createdNodes) {
        const f32 t = static_cast<f32>(i) / static_cast<f32>(count);
        const Node previousNode = m_nodes.IsEmpty() ? startNode : m_nodes.Top();
        Node node = {.olderEdge = previousNode.newerEdge,
                     .newerEdge = newEdge,
                     .olderAlpha = {previousNode.newerAlpha[0], previousNode.newerAlpha[1]},
                     .newerAlpha = {alpha, alpha},
                     .index = static_cast<f32>(m_createdNodes)};
        // The last node keeps the measured edge and full alpha; those before it are interpolated.
        if (i < count) {
            node.newerEdge = {InterpolateCurve(m_previousEdge.a, m_currentEdge.a, newEdge.a, t),
                              InterpolateCurve(m_previousEdge.b, m_currentEdge.b, newEdge.b, t)};
            // Each step starts from the alpha of the node before. With a full alpha of 200 and an
            // older one of 160, four nodes end at 170, 185, 196.25 and 200, so the brightness
            // doesn't jump at the joint.
            for (u32 side = 0; side < 2; ++side)
                node.newerAlpha[side] = node.olderAlpha[side] + t * (alpha - node.olderAlpha[side]);
        }
        m_nodes.Add(node);
    }
    m_previousEdge = m_currentEdge;
    m_currentEdge = newEdge;
    return true;
}

void CStreak::UploadVertices() {
    constexpr f32 U_PER_NODE = 0.1f;
    constexpr u32 VERTICES_PER_NODE = 6;
    const u32 count = m_nodes.Count();
    auto * out = static_cast<Vertex *>(GrDynasetLockVertices(m_vertices, count * VERTICES_PER_NODE));
    // The current edge is the end of the newest node, so it is a valid start for the bounds. This
    // needs at least one node, which Update ensures.
    Coord3f min = m_currentEdge.a, max = m_currentEdge.a;
    for (const Node & node : m_nodes) {
        const f32 u = node.index * U_PER_NODE;
        const auto corner = [](const Coord3f & position, f32 alpha, f32 x, f32 y) {
            // Alpha must stay within 0 to 255, since the shift would cut off higher bits.
            // Fractions are dropped: 196.25 becomes 0xC4FFFFFF.
            return Vertex{position, static_cast<u32>(alpha) << 24 | 0xFFFFFF, {x, y}};
        };
        const Vertex olderB = corner(node.olderEdge.b, node.olderAlpha[1], u, 0),
                     olderA = corner(node.olderEdge.a, node.olderAlpha[0], u, 1),
                     newerA = corner(node.newerEdge.a, node.newerAlpha[0], u + U_PER_NODE, 1),
                     newerB = corner(node.newerEdge.b, node.newerAlpha[1], u + U_PER_NODE, 0);
        // Two triangles that share the diagonal from olderB to newerA.
        for (const Vertex & vertex : {olderB, olderA, newerA, olderB, newerA, newerB}) {
            *out++ = vertex;
            min = {std::min(min.x, vertex.position.x), std::min(min.y, vertex.position.y),
                   std::min(min.z, vertex.position.z)};
            max = {std::max(max.x, vertex.position.x), std::max(max.y, vertex.position.y),
                   std::max(max.z, vertex.position.z)};
        }
    }
    GrDynasetUnlockVertices(m_vertices, min, max);
    u16 * indices = GrDynasetLockIndices(m_vertices, count * VERTICES_PER_NODE);
    // Corners are not shared, so each vertex is its own index. With 16 bits, this holds for up to
    // 10922 nodes.
    for (u32 i = 0; i < count * VERTICES_PER_NODE; ++i) indices[i] = static_cast<u16>(i);
    GrDynasetUnlockIndices(m_vertices);
}

bool CStreak::Update(f32 seconds) {
    // Full alpha is gone after fadeSeconds: at 200 and 0.5 seconds, a frame of 0.1 seconds takes
    // 40. Fading comes before AddNodes, so that new nodes are first drawn undimmed.
    const f32 alphaStep = seconds * m_params.alpha / m_params.fadeSeconds;
    for (Node & node : m_nodes)
        for (f32 * alphas : {node.olderAlpha, node.newerAlpha})
            for (u32 side = 0; side < 2; ++side) alphas[side] = std::max(alphas[side] - alphaStep, 0.0f);
    u32 fadedCount = 0;  // the oldest nodes fade first
    // Only the newer end counts, because a node whose older end has vanished may still be visible
    // at the other. The comparison with zero is exact, as the alpha was clamped to it.
    while (fadedCount < m_nodes.Count() && !m_nodes[fadedCount].newerAlpha[0] &&
           !m_nodes[fadedCount].newerAlpha[1])
        ++fadedCount;
    m_nodes.Delete(0, fadedCount);

    m_age += seconds;
    // At 60 nodes per second, an age of 0.05 seconds calls for 3. Once the cap is reached, no more
    // nodes are added and the rest only fades.
    const u32 targetCount =
        static_cast<u32>(std::min(m_age * m_nodesPerSecond, static_cast<f32>(m_params.nodes)));
    if (m_createdNodes < targetCount && !AddNodes(targetCount)) return false;
    GrModelSetVisible(m_renderModel, !m_nodes.IsEmpty());
    // An empty streak lives on while nodes are still due, for instance in the frames before its
    // first one.
    if (m_nodes.IsEmpty()) return m_createdNodes < m_params.nodes;  // false: the streak has ended
    UploadVertices();
    return true;
}

// --- Interface ----------------------------------------------------------------------------------------

void AvStreakCreate(u32 streakClass, HModel model, f32 seconds) {
    constexpr f32 MAX_SECONDS = 60;
    constexpr u32 MAX_STREAKS = 256;  // a minimised window draws no frames, so its streaks never end
    Edge edge;
    // Seconds above zero is required by the division in the constructor.
    if (s_streakCount >= MAX_STREAKS || !VERIFY(streakClass < STREAK_CLASSES && seconds < MAX_SECONDS) ||
        !model || !(seconds > 0))
        return;
    const ConstStreak & params = ConstStreakGet(streakClass);
    // Classes without nodes have no streak. The first edge must be readable now, because the first
    // quad starts there.
    if (!params.nodes || !ReadEdge(model, &edge)) return;
    s_streaks.LinkTail(new CStreak(params, model, seconds, edge));
    ++s_streakCount;
}

void AvStreakAnimateAll(f32 seconds, TArray<HGrModel> * renderables) {
    for (CStreak * streak : s_streaks) {
        if (streak->Update(seconds))
            renderables->Add(streak->RenderModel());
        else
            DestroyStreak(streak);
    }
}

// Ends only because deleting a streak also takes it off the list.
void AvStreakShutdown() {
    while (CStreak * streak = s_streaks.Head()) DestroyStreak(streak);
}
