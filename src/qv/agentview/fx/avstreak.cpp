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
struct Vertex {
    Coord3f at;
    u32 color;  // the alpha alone
    Coord2f art;
};
}  // namespace
struct Edge {  // from the hilt to the point, or across a missile
    Coord3f a;
    Coord3f b;
};
struct Node {  // a quad between two edges, and how strong they still are
    Edge older;
    Edge newer;
    f32 olderAlpha[2];
    f32 newerAlpha[2];
    f32 number;
};

class CStreak {
public:
    CStreak(const ConstStreak & look, HModel model, f32 seconds, const Edge & edge);
    bool Update(f32 seconds);  // false: it is over

    HGrModel Drawn() const { return m_drawn; }

    TLink link;

private:
    bool Grow(u32 target);
    void Write();

    const ConstStreak & m_look;
    HandleOwner<HModel> m_model;
    HandleOwner<HGrDynaset> m_vertices;
    HandleOwner<HGrModel> m_drawn;
    f32 m_nodesPerSecond;
    f32 m_age = 0;
    u32 m_made = 0;
    Edge m_previous;
    Edge m_current;
    TArray<Node> m_nodes;  // the newest last
};

static TList<CStreak, &CStreak::link> s_streaks;
static u32 s_count;
static void End(CStreak * streak) {
    --s_count;
    delete streak;
}

static bool ReadEdge(HModel model, Edge * edge) {
    Coord3f points[2];
    if (!AvGetActionPoints(model, AV_ATTACH_STREAK, ArrayLength(points), points)) return false;
    *edge = {points[0], points[1]};
    return std::isfinite(points[1].x);
}

static HGrMaterial MakeMaterial(const ConstStreak & look) {
    constexpr u32 PLAIN = 0xFFC04040;
    HandleOwner<HGrTexture> texture;
    if (look.file) {
        const FilePath path(look.file);
        texture = GrTextureCreateFromFile(path, GR_TEXTURE_ENABLE_MODIFICATION);
    } else {
        constexpr Coord2u SIDE = {4, 4};
        const ImgBits image = GrImageAlloc(GR_FORMAT_ARGB8888, SIDE, 1, nullptr);
        std::fill_n(reinterpret_cast<u32 *>(image[0]), SIDE.x * SIDE.y, PLAIN);
        texture = GrTextureCreate(image, GR_FORMAT_ARGB8888, SIDE, 1,
                                  GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_ENABLE_MODIFICATION |
                                      GR_TEXTURE_FORCE_MIP_LEVELS);
    }
    GrTextureAdjustColor(texture, ConstColorGetDyeShift(look.hue, look.saturation, look.value));
    return GrMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_VERTEX_ALPHA,
                            GR_MATERIAL_NEEDS_TEXTURES | GR_MATERIAL_NO_DEPTH_WRITE |
                                GR_MATERIAL_DISABLE_CULLING);
}

CStreak::CStreak(const ConstStreak & look, HModel model, f32 seconds, const Edge & edge)
    : m_look(look), m_model(HandleDuplicate(model)),
      m_vertices(GrDynasetCreate(GR_FVF_POSITION | GR_FVF_DIFFUSE | GR_FVF_TEXCOORDS(1), 0)),
      m_nodesPerSecond(static_cast<f32>(look.nodes) / seconds), m_previous(edge), m_current(edge) {
    constexpr u32 RENDER_GROUP = 2;
    const HandleOwner<HGrMaterial> material = MakeMaterial(look);
    m_drawn = GrModelCreate(m_vertices, material);
    GrModelResetTransform(m_drawn, 0);
    GrModelSetRenderGroup(m_drawn, RENDER_GROUP);
}

// Between the last two places of a point and the new one, in a curve that goes through all of them.
static Coord3f Curve(const Coord3f & p0, const Coord3f & p1, const Coord3f & p2, f32 t) {
    const f32 t2 = t * t, t3 = t2 * t;
    return p0 * (-t3 / 4 + 3 * t2 / 4 - t / 2) + p1 * (1 + t3 / 2 - 3 * t2 / 2) +
           p2 * (-t3 / 4 + 3 * t2 / 4 + t / 2);
}

bool CStreak::Grow(u32 target) {
    Edge now;
    if (!ReadEdge(m_model, &now)) return false;
    const f32 alpha = m_look.alpha;
    const Node first = {{}, m_current, {}, {alpha, alpha}, 0};
    const u32 count = target - m_made;
    for (u32 i = 1; i <= count; ++i, ++m_made) {
        const f32 t = static_cast<f32>(i) / static_cast<f32>(count);
        const Node before = m_nodes.IsEmpty() ? first : m_nodes.Top();
        Node node = {before.newer,
                     now,
                     {before.newerAlpha[0], before.newerAlpha[1]},
                     {alpha, alpha},
                     static_cast<f32>(m_made)};
        if (i < count) {
            node.newer = {Curve(m_previous.a, m_current.a, now.a, t),
                          Curve(m_previous.b, m_current.b, now.b, t)};
            for (u32 side = 0; side < 2; ++side)
                node.newerAlpha[side] = node.olderAlpha[side] + t * (alpha - node.olderAlpha[side]);
        }
        m_nodes.Add(node);
    }
    m_previous = m_current;
    m_current = now;
    return true;
}

void CStreak::Write() {
    constexpr f32 ART_STEP = 0.1f;
    constexpr u32 CORNERS = 6;
    const u32 count = m_nodes.Count();
    auto * out = static_cast<Vertex *>(GrDynasetLockVertices(m_vertices, count * CORNERS));
    Coord3f min = m_current.a, max = m_current.a;
    for (const Node & node : m_nodes) {
        const f32 u = node.number * ART_STEP;
        const auto corner = [](const Coord3f & at, f32 alpha, f32 x, f32 y) {
            return Vertex{at, static_cast<u32>(alpha) << 24 | 0xFFFFFF, {x, y}};
        };
        const Vertex olderB = corner(node.older.b, node.olderAlpha[1], u, 0),
                     olderA = corner(node.older.a, node.olderAlpha[0], u, 1),
                     newerA = corner(node.newer.a, node.newerAlpha[0], u + ART_STEP, 1),
                     newerB = corner(node.newer.b, node.newerAlpha[1], u + ART_STEP, 0);
        for (const Vertex & vertex : {olderB, olderA, newerA, olderB, newerA, newerB}) {
            *out++ = vertex;
            min = {std::min(min.x, vertex.at.x), std::min(min.y, vertex.at.y), std::min(min.z, vertex.at.z)};
            max = {std::max(max.x, vertex.at.x), std::max(max.y, vertex.at.y), std::max(max.z, vertex.at.z)};
        }
    }
    GrDynasetUnlockVertices(m_vertices, min, max);
    u16 * indices = GrDynasetLockIndices(m_vertices, count * CORNERS);
    for (u32 i = 0; i < count * CORNERS; ++i) indices[i] = static_cast<u16>(i);
    GrDynasetUnlockIndices(m_vertices);
}

bool CStreak::Update(f32 seconds) {
    const f32 step = seconds * m_look.alpha / m_look.fadeSeconds;
    for (Node & node : m_nodes)
        for (f32 * alphas : {node.olderAlpha, node.newerAlpha})
            for (u32 side = 0; side < 2; ++side) alphas[side] = std::max(alphas[side] - step, 0.0f);
    u32 faded = 0;  // the oldest go first
    while (faded < m_nodes.Count() && !m_nodes[faded].newerAlpha[0] && !m_nodes[faded].newerAlpha[1]) ++faded;
    m_nodes.Delete(0, faded);

    m_age += seconds;
    const u32 target = static_cast<u32>(std::min(m_age * m_nodesPerSecond, static_cast<f32>(m_look.nodes)));
    if (m_made < target && !Grow(target)) return false;
    GrModelSetVisible(m_drawn, !m_nodes.IsEmpty());
    if (m_nodes.IsEmpty()) return m_made < m_look.nodes;
    Write();
    return true;
}

// --- All of them --------------------------------------------------------------------------------------

void AvStreakCreate(u32 streakClass, HModel model, f32 seconds) {
    constexpr f32 LONGEST = 60;
    constexpr u32 MOST = 256;  // they end with the pictures: in a window that is minimised they would pile up
    Edge edge;
    if (s_count >= MOST || !VERIFY(streakClass < STREAK_CLASSES && seconds < LONGEST) || !model ||
        !(seconds > 0))
        return;
    const ConstStreak & look = ConstStreakGet(streakClass);
    if (!look.nodes || !ReadEdge(model, &edge)) return;
    s_streaks.LinkTail(new CStreak(look, model, seconds, edge));
    ++s_count;
}

void AvStreakAnimateAll(f32 seconds, TArray<HGrModel> * renderables) {
    for (CStreak * streak : s_streaks) {
        if (streak->Update(seconds))
            renderables->Add(streak->Drawn());
        else
            End(streak);
    }
}

void AvStreakShutdown() {
    while (CStreak * streak = s_streaks.Head()) End(streak);
}
