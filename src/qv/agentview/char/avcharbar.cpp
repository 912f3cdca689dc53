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
struct Vertex {  // x: towards the camera, y: to the right, z: up
    Coord3f position;
    Coord2f uv;
};
}  // namespace
constexpr GrFvf FVF = GR_FVF_POSITION | GR_FVF_TEXCOORDS(1);

static HGrMaterial s_barMaterial;
static HGrModel s_pointer;
static f32 s_bobPhase;

// --- Shared resources ---------------------------------------------------------------------------------

static HGrMaterial CreateMaterial(u32 fileId) {
    const FilePath path(fileId);
    const HandleOwner<HGrTexture> texture =
        GrTextureCreateFromFile(path, GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS);
    return GrMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA,
                            GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_CONSTANT_COLOR | GR_TEXFLAG_CLAMP_U |
                                GR_TEXFLAG_CLAMP_V,
                            GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_NO_FOG);
}

// Vertices of each quad: upper left, upper right, lower left, lower right.
static void WriteQuads(HGrDynaset vertexSet, u32 quadCount, const Vertex * vertices) {
    std::memcpy(GrDynasetLockVertices(vertexSet, quadCount * 4), vertices, quadCount * 4 * sizeof(Vertex));
    Coord3f maxCorner = {};
    for (u32 i = 0; i < quadCount * 4; ++i)
        maxCorner = {0, std::max(maxCorner.y, vertices[i].position.y),
                     std::max(maxCorner.z, vertices[i].position.z)};
    GrDynasetUnlockVertices(vertexSet, maxCorner * -1.0f, maxCorner);
    u16 * nextIndex = GrDynasetLockIndices(vertexSet, quadCount * 6);
    for (u32 i = 0; i < quadCount; ++i)
        for (const u32 corner : {0, 2, 1, 1, 2, 3}) *nextIndex++ = static_cast<u16>(i * 4 + corner);
    GrDynasetUnlockIndices(vertexSet);
}

void AvCharBarStartup() {
    constexpr u32 FILE_BAR = 95099, FILE_POINTER = 104587;
    constexpr f32 HALF_SIZE = 6;
    constexpr Vertex QUAD[] = {{{0, -HALF_SIZE, HALF_SIZE}, {0, 0}},
                               {{0, HALF_SIZE, HALF_SIZE}, {1, 0}},
                               {{0, -HALF_SIZE, -HALF_SIZE}, {0, 1}},
                               {{0, HALF_SIZE, -HALF_SIZE}, {1, 1}}};
    const HandleOwner<HGrMaterial> material = CreateMaterial(FILE_POINTER);
    const HandleOwner<HGrDynaset> vertexSet = GrDynasetCreate(FVF);
    WriteQuads(vertexSet, 1, QUAD);
    s_barMaterial = CreateMaterial(FILE_BAR);
    s_pointer = GrModelCreate(vertexSet, material);
    s_bobPhase = 0;
}

void AvCharBarShutdown() {
    HandleCloseSafe(std::exchange(s_barMaterial, nullptr));
    HandleCloseSafe(std::exchange(s_pointer, nullptr));
}

void AvCharBarUpdate(f32 seconds) {
    constexpr f32 RADIANS_PER_SECOND = 8;
    s_bobPhase = std::fmod(s_bobPhase + RADIANS_PER_SECOND * seconds, 2 * std::numbers::pi_v<f32>);
}

// --- Bar ----------------------------------------------------------------------------------------------

CAvCharBar::~CAvCharBar() {
    HandleCloseSafe(m_vertexSet);
    HandleCloseSafe(m_bar);
    HandleCloseSafe(m_pointer);
}

void CAvCharBar::Create(u32 color) {
    if (!s_barMaterial) return;
    m_vertexSet = GrDynasetCreate(FVF);
    m_bar = GrModelCreate(m_vertexSet, s_barMaterial);
    m_pointer = GrModelClone(s_pointer);
    UpdateVertices();
    SetColor(color);
}

void CAvCharBar::SetColor(u32 color) {
    if (!m_bar) return;
    GrModelSetSubmodelColor(m_bar, 0, color);
    GrModelSetSubmodelColor(m_pointer, 0, color);
}

void CAvCharBar::SetFraction(f32 fraction) {
    constexpr f32 MIN_CHANGE = 0.005f;
    if (std::fabs(fraction - m_fraction) < MIN_CHANGE && (fraction > 0 || m_fraction == 0)) return;
    m_fraction = fraction;
    if (m_vertexSet) UpdateVertices();
}

// Four quads: left cap, middle, right cap, and the empty part. The texture has a row for each state.
void CAvCharBar::UpdateVertices() {
    constexpr f32 WIDTH = 27, HALF_HEIGHT = 1.5f, CAP_FRACTION = 1 / 63.0f, TEXTURE_WIDTH = 256,
                  TEXTURE_HEIGHT = 128, ROW_HEIGHT = 32, PADDING = 2;
    constexpr u32 ROW_EMPTY = 3;
    const f32 fraction = m_fraction, capWidth = std::min(CAP_FRACTION, fraction / 2);
    const struct {
        f32 start;
        f32 width;
        u32 row;  // of the texture; 0: not selected, 1: selected
    } parts[] = {{0, capWidth, m_isSelected},
                 {capWidth, fraction - 2 * capWidth, m_isSelected},
                 {fraction - capWidth, capWidth, m_isSelected},
                 {fraction, 1 - fraction, ROW_EMPTY}};
    Vertex vertices[ArrayLength(parts) * 4];
    Vertex * out = vertices;
    for (const auto & part : parts)
        for (const f32 z : {HALF_HEIGHT, -HALF_HEIGHT})
            for (const f32 x : {part.start, part.start + part.width}) {
                const f32 bottom = z < 0 ? ROW_HEIGHT - 2 * PADDING : 0;
                *out++ = {{0, (x - 0.5f) * WIDTH, z},
                          {(x * (TEXTURE_WIDTH - 2 * PADDING) + PADDING) / TEXTURE_WIDTH,
                           (static_cast<f32>(part.row) * ROW_HEIGHT + PADDING + bottom) / TEXTURE_HEIGHT}};
            }
    WriteQuads(m_vertexSet, ArrayLength(parts), vertices);
}

static void PlaceFacingCamera(HGrModel model, const Coord3f & position, f32 scale) {
    const Coord2f & cameraDirection = AvGetCameraDir2d();
    const f32 rows[3][4] = {{-cameraDirection.x, cameraDirection.y, 0, position.x},
                            {-cameraDirection.y, -cameraDirection.x, 0, position.y},
                            {0, 0, -1, position.z}};
    const GrTransformScope<GR_TRANSFORM_MODEL> scope;
    GrTransformMultiply(GR_TRANSFORM_MODEL, rows);
    GrTransformScaleUniform(GR_TRANSFORM_MODEL, scale);
    GrModelSetTransform(model);
}

void CAvCharBar::Draw(const Coord3f & head, TArray<HGrModel> * renderables, bool isSelected, bool isTarget) {
    constexpr f32 ABOVE_HEAD = 16, SELECTED_SCALE = 2.25f, POINTER_ABOVE_HEAD = 29, BOB_HEIGHT = 2.5f,
                  POINTER_SCALE = 1.5f, FULL_SIZE_DISTANCE = 300;
    if (!m_bar) return;
    // Smaller close to the camera, where it would hide the fight.
    const f32 scale = std::min(AvCameraDistance(head) / FULL_SIZE_DISTANCE, 1.0f);
    if (std::exchange(m_isSelected, isSelected) != isSelected) UpdateVertices();
    PlaceFacingCamera(m_bar, {head.x, head.y, head.z - ABOVE_HEAD},
                      scale * (isSelected ? SELECTED_SCALE : 1));
    renderables->Add(m_bar);
    if (!isTarget) return;
    PlaceFacingCamera(m_pointer,
                      {head.x, head.y, head.z - POINTER_ABOVE_HEAD + BOB_HEIGHT * std::sin(s_bobPhase)},
                      scale * POINTER_SCALE);
    renderables->Add(m_pointer);
}
