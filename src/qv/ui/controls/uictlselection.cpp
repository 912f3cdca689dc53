#include "qv/ui/controls/uictlselection.h"
#include "base/archive/filepath.h"
#include "base/rtl/handle.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/math/grfvf.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/uiart.h"
#include <cmath>

// --- the model: a band along the sides of the unit square, drawn twice

namespace {

struct Vertex {
    static constexpr GrFvf FVF = GR_FVF_POSITION | GR_FVF_TEXCOORDS(1);
    f32 x, y, z;
    f32 u, v;
};
static_assert(sizeof(Vertex) == GrFvfGetStride(Vertex::FVF));

}  // namespace

static constexpr u32 CORNERS = 5;  // the first one again at the end, with the picture's other edge

static HGrGeoset BuildBand(f32 thickness, f32 vOuter, f32 vInner) {
    static constexpr u16 INDICES[] = {0, 1, 6, 0, 6, 5, 6, 1, 2, 6, 2, 7, 8, 7, 2, 8, 2, 3, 4, 9, 8, 4, 8, 3};
    static constexpr f32 AROUND[CORNERS][2] = {{0, 1}, {1, 1}, {1, 0}, {0, 0}, {0, 1}};
    Vertex vertices[2 * CORNERS];
    for (u32 i = 0; i < CORNERS; ++i) {
        const f32 x = AROUND[i][0], y = AROUND[i][1], u = static_cast<f32>(i) / (CORNERS - 1);
        const auto inward = [=](f32 at) { return at == 0 ? thickness : 1 - thickness; };
        vertices[i] = {x, y, 0, u, vOuter};
        vertices[CORNERS + i] = {inward(x), inward(y), 0, u, vInner};
    }
    return GrGeosetCreate({ArrayLength(vertices), Vertex::FVF, vertices, ArrayLength(INDICES), INDICES}, 0);
}

static HGrMaterial BuildMaterial(HGrTexture texture, bool runs) {
    constexpr u32 FLAGS = GR_MATERIAL_NO_DEPTH_TEST | GR_MATERIAL_NO_DEPTH_WRITE |
                          GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_FOG;
    constexpr u32 SORT = 15;  // over everything else of the frame
    const GrTexOp texOp = GR_TEXOP_ADD_BY_ALPHA;
    const u32 texFlags = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_CONSTANT_COLOR | GR_TEXFLAG_CONSTANT_ALPHA |
                         GR_TEXFLAG_CLAMP_V | (runs ? GR_TEXFLAG_TRANSFORM : 0);
    const i32 texTransform = 0;
    return GrMaterialCreate(1, &texture, &texOp, &texFlags, nullptr, runs ? &texTransform : nullptr, FLAGS,
                            SORT);
}

static HGrModel BuildModel(f32 thickness) {
    const HGrTexture texture =
        GrTextureCreateFromFile(FilePath(SKIN_ANIMATED_OUTLINE.file), GR_TEXTURE_NO_MIPS);
    const HGrMaterial materials[] = {BuildMaterial(texture, false), BuildMaterial(texture, true)};
    const HGrGeoset bands[] = {BuildBand(thickness, 0.5f, 1), BuildBand(thickness, 0, 0.5f)};
    const HGrModel model = GrModelCreate(ArrayLength(bands), bands, materials);
    for (const HGrGeoset band : bands) HandleCloseSafe(band);
    for (const HGrMaterial material : materials) HandleCloseSafe(material);
    HandleClose(texture);
    return model;
}

// --- the frame

namespace {

class CSelection final : public UiCtlInstance {
public:
    ~CSelection() override { HandleCloseSafe(m_model); }

private:
    void OnCreate(FrameParam) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnTimer(const FrameMsgTimer & timer) override;
    void Turn();

    static constexpr f32 PERIOD = 1.0f / 60;

    HGrModel m_model = nullptr;
    f32 m_speed = 0;  // times around a second
    f32 m_phase = 0;
};

}  // namespace

void UiCtlAnimSelectionProc(const FrameMsg & msg) { UiCtlInstanceProc<CSelection>(msg); }

void CSelection::OnCreate(FrameParam) {
    constexpr f32 TEXELS = 77;  // of the frames that the two widths are meant for
    const bool isLarge = FrameTestStyles(Id(), UI_SELECTION_LARGE);
    m_speed = isLarge ? 0.2f : 0.5f;
    m_model = BuildModel((isLarge ? 4 : 10) / TEXELS);
    Turn();
    FrameSetTimer(Id(), 0, PERIOD);
}

void CSelection::OnDraw(const FrameMsgDraw & draw) {
    if (!m_model || !draw.Has(FRAME_LAYER_TOP) || MathRectIsEmpty(draw.client)) return;
    FrameModelStretch(m_model, draw.client);
    FrameContentAddModels(Id(), 1, &m_model, FRAME_LAYER_TOP);
}

void CSelection::OnTimer(const FrameMsgTimer & timer) {
    FrameSetTimer(Id(), 0, PERIOD);
    const f32 phase = m_phase + m_speed * timer.seconds;
    m_phase = phase - std::floor(phase);
    Turn();
}

void CSelection::Turn() {
    if (!m_model) return;
    const GrTransformScope<GR_TRANSFORM_TEXTURE> scope;
    GrTransformTranslate(GR_TRANSFORM_TEXTURE, {-m_phase, 0, 0});
    GrModelSetTexTransform(m_model, 0);
}
