/*
 * Draws a textured border over a frame and lets one of its two layers run around the edge. The
 * model is built once, when the instance is created, as two borders in the same place on a unit
 * square, and is stretched to the client rectangle when the frame is drawn. A timer advances a
 * phase from 0 to 1, which reaches the model as a shift of the texture, so the animation never
 * touches the vertices. The instance owns the model and closes it when destroyed.
 */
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

// --- the model: a border around the unit square, drawn twice

namespace {

// The vertices are handed over raw together with FVF, so the order of the members must follow it.
// The assertion below compares only sizes and would not notice two swapped members.
struct Vertex {
    static constexpr GrFvf FVF = GR_FVF_POSITION | GR_FVF_TEXCOORDS(1);
    f32 x, y, z;
    f32 u, v;
};
static_assert(sizeof(Vertex) == GrFvfGetStride(Vertex::FVF));

}  // namespace

static constexpr u32 CORNER_COUNT = 5;  // the first corner is repeated with the texture's other edge

static HGrGeoset BuildBorder(f32 thickness, f32 vOuter, f32 vInner) {
    // Triangles between the outer vertices, 0 to 4, and the inner ones, 5 to 9.
    static constexpr u16 INDICES[] = {0, 1, 6, 0, 6, 5, 6, 1, 2, 6, 2, 7, 8, 7, 2, 8, 2, 3, 4, 9, 8, 4, 8, 3};
    // The last corner is the first one again, with the other end of the texture.
    static constexpr f32 POSITIONS[CORNER_COUNT][2] = {{0, 1}, {1, 1}, {1, 0}, {0, 0}, {0, 1}};
    Vertex vertices[2 * CORNER_COUNT];
    for (u32 i = 0; i < CORNER_COUNT; ++i) {
        // u is 0, 0.25, 0.5, 0.75 and 1 at the five corners. If the last side went back to vertex
        // 0 instead, the texture would run backwards from 0.75 to 0 on it.
        const f32 x = POSITIONS[i][0], y = POSITIONS[i][1], u = static_cast<f32>(i) / (CORNER_COUNT - 1);
        // Moves a coordinate inwards from its edge: with a thickness of 0.13, the corner (0, 1)
        // gets the inner vertex (0.13, 0.87).
        const auto toInnerEdge = [=](f32 edge) { return edge == 0 ? thickness : 1 - thickness; };
        vertices[i] = {x, y, 0, u, vOuter};
        vertices[CORNER_COUNT + i] = {toInnerEdge(x), toInnerEdge(y), 0, u, vInner};
    }
    return GrGeosetCreate({ArrayLength(vertices), Vertex::FVF, vertices, ArrayLength(INDICES), INDICES});
}

enum BorderKind {
    STATIC_BORDER,
    ANIMATED_BORDER
};
// Only the animated material gets a texture transform, so the other border stands still although
// both share a texture. Only V is clamped: the shift takes U out of the range 0 to 1, where the
// texture has to repeat.
static HGrMaterial CreateMaterial(HGrTexture texture, BorderKind kind) {
    constexpr u32 FLAGS = GR_MATERIAL_NO_DEPTH_TEST | GR_MATERIAL_NO_DEPTH_WRITE |
                          GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_FOG;
    constexpr u32 SORT_ON_TOP = 15;
    const GrTexOp texOp = GR_TEXOP_ADD_BY_ALPHA;
    const u32 texFlags = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_CONSTANT_COLOR | GR_TEXFLAG_CONSTANT_ALPHA |
                         GR_TEXFLAG_CLAMP_V | (kind == ANIMATED_BORDER ? GR_TEXFLAG_TRANSFORM : 0);
    const i32 texTransform = 0;
    return GrMaterialCreate(1, &texture, &texOp, &texFlags, GR_SAME_TEX_COORDS,
                            kind == ANIMATED_BORDER ? &texTransform : nullptr, FLAGS, SORT_ON_TOP);
}

static HGrModel BuildOutlineModel(f32 thickness) {
    const HGrTexture texture =
        GrTextureCreateFromFile(FilePath(SKIN_ANIMATED_OUTLINE.file), GR_TEXTURE_NO_MIPS);
    const HGrMaterial materials[] = {CreateMaterial(texture, STATIC_BORDER),
                                     CreateMaterial(texture, ANIMATED_BORDER)};
    // The upper half of the texture is the animated border, the lower half the static one.
    constexpr f32 STATIC_V = 0.5f;
    // Borders and materials are paired by index, so both arrays must keep the static one first.
    // Otherwise the wrong half of the texture would move.
    const HGrGeoset borders[] = {BuildBorder(thickness, STATIC_V, 1), BuildBorder(thickness, 0, STATIC_V)};
    const HGrModel model = GrModelCreate(ArrayLength(borders), borders, materials);
    // Only the model handle leaves this function, and the caller has to close it.
    for (const HGrGeoset border : borders) HandleCloseSafe(border);
    for (const HGrMaterial material : materials) HandleCloseSafe(material);
    HandleClose(texture);
    return model;
}

// --- frame

namespace {

class CAnimatedOutline final : public UiCtlInstance {
public:
    ~CAnimatedOutline() override { HandleCloseSafe(m_model); }

private:
    void OnCreate(FrameParam) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnTimer(const FrameMsgTimer & timer) override;
    void UpdateTexTransform();

    static constexpr u32 TIMER_TICK = 0;
    static constexpr f32 TICK_SECONDS = 1.0f / 60;

    HGrModel m_model = nullptr;
    f32 m_roundsPerSecond = 0;
    f32 m_phase = 0;  // position of the texture, 0 to 1
};

}  // namespace

void UiCtlAnimSelectionProc(const FrameMsg & msg) { UiCtlInstanceProc<CAnimatedOutline>(msg); }

void CAnimatedOutline::OnCreate(FrameParam) {
    constexpr f32 REFERENCE_SIZE = 77;  // the thickness below is for frames of this size
    const bool isLarge = FrameTestStyles(Id(), UI_SELECTION_LARGE);
    // A round takes 5 seconds on a large frame and 2 seconds on others. The style is read only
    // here, so a later change of it has no effect.
    m_roundsPerSecond = isLarge ? 0.2f : 0.5f;
    // The thickness is a fraction of the frame, 10 / 77 or about 0.13, and is stretched with it: a
    // frame 154 wide gets a border of 20 at its left and right.
    m_model = BuildOutlineModel((isLarge ? 4 : 10) / REFERENCE_SIZE);
    UpdateTexTransform();
    FrameSetTimer(Id(), TIMER_TICK, TICK_SECONDS);
}

void CAnimatedOutline::OnDraw(const FrameMsgDraw & draw) {
    if (!m_model || !draw.Has(FRAME_LAYER_TOP) || MathRectIsEmpty(draw.clientRect)) return;
    FrameModelStretch(m_model, draw.clientRect);
    FrameContentAddModels(Id(), 1, &m_model, FRAME_LAYER_TOP);
}

void CAnimatedOutline::OnTimer(const FrameMsgTimer & timer) {
    // The timer is set again at each tick to keep the animation going.
    FrameSetTimer(Id(), TIMER_TICK, TICK_SECONDS);
    const f32 phase = m_phase + m_roundsPerSecond * timer.seconds;
    // Keeps only the fraction, even after a long pause: a phase of 0.98 plus 0.5 rounds per second
    // for 0.1 seconds is 1.03 and becomes 0.03.
    m_phase = phase - std::floor(phase);
    UpdateTexTransform();
}

void CAnimatedOutline::UpdateTexTransform() {
    if (!m_model) return;
    // This must be a named object, declared before the translation: a temporary would end at its
    // own semicolon, before the model takes the transform.
    const GrTransformScope<GR_TRANSFORM_TEXTURE> scope;
    // The minus sign makes the image travel towards higher u, in the order of the corners in
    // POSITIONS.
    GrTransformTranslate(GR_TRANSFORM_TEXTURE, {-m_phase, 0, 0});
    GrModelSetTexTransform(m_model);
}
