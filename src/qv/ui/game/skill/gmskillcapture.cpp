/*
 * Plays a short animation on a single model whose quads share one texture but have separate
 * transforms. OnCreate builds the model once; after that only its colour and its transforms
 * change. OnBeforeRender advances the clock and destroys the frame when the time is over, while
 * OnDraw hands the model to the face layer. Both go through UpdateRings, which derives the whole
 * state from m_elapsedSeconds and the current frame size.
 */
#include "qv/ui/game/skill/gmskillcapture.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/skill/skillart.h"
#include "qv/ui/uiart.h"
#include <algorithm>

constexpr f32 PI = 3.14159265f;

namespace {

// The first two rings show the same part of the texture and turn in opposite directions. Some
// texels lie outside the texture, such as x = -2 or 260; the clamp flags of the material make
// these repeat the border.
struct Ring {
    Rect2f texels;  // in a texture of 256 x 256, y downwards
    f32 startScale, endScale;
    // The sign gives the direction: 1 is 180 degrees, -0.6 is 108 degrees the other way.
    f32 endHalfTurns;  // rotation at the end, in half turns
};
constexpr Ring RINGS[] = {
    {{-2, 6, 102, 110}, 1, 0.75f, 1},
    {{-2, 6, 102, 110}, 1, 0.75f, -0.6f},
    {{100, 96, 260, 256}, 1.5f, 0.75f, 0.5f},
};
constexpr u32 RING_COUNT = ArrayLength(RINGS);

class CCaptureEffect final : public UiCtlInstance {
public:
    ~CCaptureEffect() noexcept override {}

private:
    void OnCreate(FrameParam) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnBeforeRender(const FrameMsgBeforeRender & render) override;
    void UpdateRings();

    HandleOwner<HGrModel> m_model;
    f32 m_elapsedSeconds = 0;
};

}  // namespace

void GmSkillCaptureProc(const FrameMsg & msg) { UiCtlInstanceProc<CCaptureEffect>(msg); }

// Three squares with a side of two units. Each has its own transform.
static HGrGeoset BuildRings() {
    struct Vertex {
        f32 x, y, z;
        u32 group;
        f32 u, v;
    };
    constexpr u32 CORNERS_PER_RING = 4;
    constexpr f32 TEXTURE_SIZE = 256;
    Vertex vertices[CORNERS_PER_RING * RING_COUNT];
    u16 indices[6 * RING_COUNT];
    u32 transforms[RING_COUNT];
    for (u32 ring = 0; ring < RING_COUNT; ++ring) {
        const Rect2f & texels = RINGS[ring].texels;
        for (u32 corner = 0; corner < CORNERS_PER_RING; ++corner) {
            // The corners run from upper left over upper right and lower right to lower left.
            const bool isRight = corner == 1 || corner == 2, isLower = corner >= 2;
            vertices[CORNERS_PER_RING * ring + corner] = {isRight ? 1.0f : -1.0f,
                                                          isLower ? -1.0f : 1.0f,
                                                          0,
                                                          ring,
                                                          (isRight ? texels.x1 : texels.x0) / TEXTURE_SIZE,
                                                          (isLower ? texels.y1 : texels.y0) / TEXTURE_SIZE};
        }
        // Two triangles that share the diagonal from corner 0 to corner 2, both with the same
        // winding. Ring 1 gets 4, 6, 5 and 4, 7, 6.
        static constexpr u16 CORNER_OF_INDEX[] = {0, 2, 1, 0, 3, 2};
        for (u32 i = 0; i < ArrayLength(CORNER_OF_INDEX); ++i)
            indices[6 * ring + i] = static_cast<u16>(CORNERS_PER_RING * ring + CORNER_OF_INDEX[i]);
        // Group and transform have the same index, which is what UpdateRings relies on when it
        // sets transform i for ring i.
        transforms[ring] = ring;
    }
    return GrGeosetCreate({.vertexCount = ArrayLength(vertices),
                           .fvf = GR_FVF_POSITION | GR_FVF_GROUP | GR_FVF_TEXCOORDS(1),
                           .vertices = vertices,
                           .indexCount = ArrayLength(indices),
                           .indices = indices,
                           .groupCount = RING_COUNT,
                           .transformIndexCount = RING_COUNT,
                           .transformIndices = transforms});
}

void CCaptureEffect::OnCreate(FrameParam) {
    const HandleOwner<HGrTexture> texture = GrTextureCreateFromFile(FilePath(SKILL_ART_CAPTURE.file));
    const HandleOwner<HGrMaterial> material = FrameMaterialCreate(
        texture, GR_TEXOP_ADD_BY_ALPHA, FRAME_TEXFLAGS_TINTED | GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V);
    const HandleOwner<HGrGeoset> rings = BuildRings();
    // If something failed to load, m_model stays null and nothing is drawn, but the clock still
    // runs and removes the frame on time.
    if (rings && material) m_model = GrModelCreate(rings, material);
    FrameSubscribe<FrameMsgBeforeRender>(Id());
    UpdateRings();
}

void CCaptureEffect::OnDraw(const FrameMsgDraw & draw) {
    const HGrModel model = m_model;
    if (!model || !draw.Has(FRAME_LAYER_FACE)) return;
    UpdateRings();
    FrameContentAddModels(Id(), 1, &model, FRAME_LAYER_FACE);
}

void CCaptureEffect::UpdateRings() {
    constexpr f32 DURATION_SECONDS = 3, FADE_FRACTION = 0.1f;
    const f32 progress = std::min(m_elapsedSeconds / DURATION_SECONDS, 1.0f);
    // Fades in over the first tenth and out over the last: at 0.15 s progress is 0.05, brightness
    // 0.5 and grey 127. In between, the clamp holds it at 1.
    const f32 brightness = std::clamp(std::min(progress, 1 - progress) / FADE_FRACTION, 0.0f, 1.0f);
    const u32 grey = static_cast<u32>(brightness * 255);
    const Coord2f size = FrameGetGeometry(Id()).size;
    if (!m_model || !(size.x > 0 && size.y > 0)) return;
    GrModelSetColor(m_model, grey * 0x01010101u);  // in all four channels
    for (u32 i = 0; i < RING_COUNT; ++i) {
        const Ring & ring = RINGS[i];
        // Halfway through, the third ring has the scale 1.5 - 0.75 * 0.5 = 1.125.
        const f32 scale = ring.startScale + (ring.endScale - ring.startScale) * progress;
        const GrTransformScope<GR_TRANSFORM_MODEL> scope;
        GrTransformTranslate(GR_TRANSFORM_MODEL, {size.x / 2, size.y / 2, 0});
        // The quads reach from -1 to 1, so half the frame size makes a ring of scale 1 fill the
        // frame exactly. At 0.75, a frame 200 wide has a ring 150 wide.
        GrTransformScale(GR_TRANSFORM_MODEL, {scale * size.x / 2, scale * size.y / 2, 1});
        GrTransformRotate(GR_TRANSFORM_MODEL, ring.endHalfTurns * PI * progress, {0, 0, -1});
        GrModelSetTransform(m_model, i);
    }
}

void CCaptureEffect::OnBeforeRender(const FrameMsgBeforeRender & render) {
    // Must equal the duration in UpdateRings: a shorter time would cut off the fade-out, a longer
    // one would keep an invisible frame alive.
    constexpr f32 DURATION_SECONDS = 3;
    m_elapsedSeconds += render.seconds;
    UpdateRings();
    // Stays the last statement, because no member may be used once the frame is being destroyed.
    if (m_elapsedSeconds > DURATION_SECONDS) FrameDestroy(Id());
}
