#include "qv/agentview/char/avcharbar.h"
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/model/grdyn.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "qv/agentview/avview.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <utility>

namespace {
struct Vertex {  // x looks at the camera, y to the right, z up
    Coord3f at;
    Coord2f art;
};
}  // namespace
constexpr GrFvf FVF = GR_FVF_POSITION | GR_FVF_TEXCOORDS(1);

static HGrMaterial s_barMaterial;
static HGrModel s_pointer;
static f32 s_bob;

// --- What all share -----------------------------------------------------------------------------------

static HGrMaterial MakeMaterial(u32 fileId) {
    const FilePath path(fileId);
    const HandleOwner<HGrTexture> texture =
        GrTextureCreateFromFile(path, GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS);
    return GrMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA,
                            GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_CONSTANT_COLOR | GR_TEXFLAG_CLAMP_U |
                                GR_TEXFLAG_CLAMP_V,
                            GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_NO_FOG);
}

static void WriteQuads(HGrDynaset set, u32 count,
                       const Vertex * vertices) {  // upper left, upper right, lower ones
    std::memcpy(GrDynasetLockVertices(set, count * 4), vertices, count * 4 * sizeof(Vertex));
    Coord3f max = {};
    for (u32 i = 0; i < count * 4; ++i)
        max = {0, std::max(max.y, vertices[i].at.y), std::max(max.z, vertices[i].at.z)};
    GrDynasetUnlockVertices(set, max * -1.0f, max);
    u16 * index = GrDynasetLockIndices(set, count * 6);
    for (u32 i = 0; i < count; ++i)
        for (const u32 corner : {0, 2, 1, 1, 2, 3}) *index++ = static_cast<u16>(i * 4 + corner);
    GrDynasetUnlockIndices(set);
}

void AvCharBarStartup() {
    constexpr u32 FILE_BAR = 95099, FILE_POINTER = 104587;
    constexpr f32 HALF = 6;
    constexpr Vertex QUAD[] = {{{0, -HALF, HALF}, {0, 0}},
                               {{0, HALF, HALF}, {1, 0}},
                               {{0, -HALF, -HALF}, {0, 1}},
                               {{0, HALF, -HALF}, {1, 1}}};
    const HandleOwner<HGrMaterial> material = MakeMaterial(FILE_POINTER);
    const HandleOwner<HGrDynaset> set = GrDynasetCreate(FVF, 0);
    WriteQuads(set, 1, QUAD);
    s_barMaterial = MakeMaterial(FILE_BAR);
    s_pointer = GrModelCreate(set, material);
    s_bob = 0;
}

void AvCharBarShutdown() {
    HandleCloseSafe(std::exchange(s_barMaterial, nullptr));
    HandleCloseSafe(std::exchange(s_pointer, nullptr));
}

void AvCharBarUpdate(f32 seconds) {
    constexpr f32 RATE = 8;
    s_bob = std::fmod(s_bob + RATE * seconds, 2 * std::numbers::pi_v<f32>);
}

// --- One ----------------------------------------------------------------------------------------------

CAvCharBar::~CAvCharBar() {
    HandleCloseSafe(m_set);
    HandleCloseSafe(m_bar);
    HandleCloseSafe(m_pointer);
}

void CAvCharBar::Create(u32 color) {
    if (!s_barMaterial) return;
    m_set = GrDynasetCreate(FVF, 0);
    m_bar = GrModelCreate(m_set, s_barMaterial);
    m_pointer = GrModelClone(s_pointer);
    Fill();
    SetColor(color);
}

void CAvCharBar::SetColor(u32 color) {
    if (!m_bar) return;
    GrModelSetSubmodelColor(m_bar, 0, color);
    GrModelSetSubmodelColor(m_pointer, 0, color);
}

void CAvCharBar::SetFraction(f32 fraction) {
    constexpr f32 SMALL = 0.005f;
    if (std::fabs(fraction - m_fraction) < SMALL && (fraction > 0 || m_fraction == 0)) return;
    m_fraction = fraction;
    if (m_set) Fill();
}

// Two caps, what is between them, and the empty rest; the art has a row for each state.
void CAvCharBar::Fill() {
    constexpr f32 WIDE = 27, HALF_HIGH = 1.5f, CAP = 1 / 63.0f, ART_WIDE = 256, ART_HIGH = 128, ROW = 32,
                  EDGE = 2;
    constexpr u32 ROW_EMPTY = 3;
    const f32 f = m_fraction, cap = std::min(CAP, f / 2);
    const struct {
        f32 start;
        f32 width;
        u32 row;
    } parts[] = {{0, cap, m_isSelected},
                 {cap, f - 2 * cap, m_isSelected},
                 {f - cap, cap, m_isSelected},
                 {f, 1 - f, ROW_EMPTY}};
    Vertex vertices[ArrayLength(parts) * 4];
    Vertex * out = vertices;
    for (const auto & part : parts)
        for (const f32 z : {HALF_HIGH, -HALF_HIGH})
            for (const f32 at : {part.start, part.start + part.width}) {
                const f32 bottom = z < 0 ? ROW - 2 * EDGE : 0;
                *out++ = {{0, (at - 0.5f) * WIDE, z},
                          {(at * (ART_WIDE - 2 * EDGE) + EDGE) / ART_WIDE,
                           (static_cast<f32>(part.row) * ROW + EDGE + bottom) / ART_HIGH}};
            }
    WriteQuads(m_set, ArrayLength(parts), vertices);
}

static void Place(HGrModel model, const Coord3f & at, f32 scale) {
    const Coord2f & ahead = AvGetCameraDir2d();
    const f32 rows[3][4] = {{-ahead.x, ahead.y, 0, at.x}, {-ahead.y, -ahead.x, 0, at.y}, {0, 0, -1, at.z}};
    const GrTransformScope<GR_TRANSFORM_MODEL> scope;
    GrTransformMultiply(GR_TRANSFORM_MODEL, rows);
    GrTransformScaleUniform(GR_TRANSFORM_MODEL, scale);
    GrModelSetTransform(model, 0);
}

void CAvCharBar::Draw(const Coord3f & head, bool isSelected, bool isTarget, TArray<HGrModel> * shapes) {
    constexpr f32 ABOVE_HEAD = 16, SELECTED_SCALE = 2.25f, POINTER_ABOVE = 29, BOB = 2.5f,
                  POINTER_SCALE = 1.5f, NEAR = 300;
    if (!m_bar) return;
    // Right before the eye it would hide the fight.
    const f32 scale = std::min(AvCameraDistance(head) / NEAR, 1.0f);
    if (std::exchange(m_isSelected, isSelected) != isSelected) Fill();
    Place(m_bar, {head.x, head.y, head.z - ABOVE_HEAD}, scale * (isSelected ? SELECTED_SCALE : 1));
    shapes->Add(m_bar);
    if (!isTarget) return;
    Place(m_pointer, {head.x, head.y, head.z - POINTER_ABOVE + BOB * std::sin(s_bob)}, scale * POINTER_SCALE);
    shapes->Add(m_pointer);
}
