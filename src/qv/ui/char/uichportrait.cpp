#include "qv/ui/char/uichportrait.h"
#include "base/archive/filepath.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/ddi.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "qv/ui/uiart.h"
#include <cmath>

bool UiCharPortraitsSupported() {
    constexpr u32 HAS_TARGETS = 0x80000;
    return (GrDeviceGetMetric(nullptr, GR_METRIC_CAPS) & HAS_TARGETS) != 0;
}

// The texture covers what lies below: its alpha says nothing.
HGrMaterial UiCharPortraitMaterial(HGrTexture texture) {
    return FrameMaterialCreate(texture, GR_TEXOP_LOAD, GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V);
}

HGrMaterial UiCharPortraitLoad(u32 file) {
    const HandleOwner<HGrTexture> texture =
        GrTextureCreateFromFile(FilePath(file), GR_TEXTURE_NO_DETAIL_REDUCTION);
    return UiCharPortraitMaterial(texture);
}

HGrModel UiCharPortraitCreateBackground(u32 file) {
    const HandleOwner<HGrMaterial> material = UiCharPortraitLoad(file);
    return FrameModelQuad({-1, -1, 1, 1}, {}, material);
}

bool UiCharPortrait::Make(Coord2u dims) {
    m_dims = dims;
    m_texture = GrTextureCreateRenderTarget(dims, false);
    GrDeviceSetRenderTarget(nullptr, m_texture, true);
    const bool isDone = GrDeviceEndSubFrame(nullptr);
    m_material = UiCharPortraitMaterial(m_texture);
    UiCharPortraitsEnd();
    return isDone;
}

// The ground first, then who stands before it.
void UiCharPortrait::Draw(const UiCharPreviewModel & figure, HGrModel ground,
                          const UiCharPortraitView & view) const {
    constexpr Coord3f UP = {0, 0, -1};
    constexpr f32 DEPTH = 1000;
    const f32 half = std::tan(view.halfAngle) * DEPTH;
    const f32 high = half * static_cast<f32>(m_dims.y) / static_cast<f32>(m_dims.x);
    Coord3f at = view.usual;
    figure.GetAttachPoint(view.key, &at, nullptr);
    const auto from = [&](const Coord3f & way) { return Coord3f{at.x + way.x, at.y + way.y, at.z + way.z}; };

    GrDeviceSetRenderTarget(nullptr, m_texture, true);
    for (const GrTransform transform : {GR_TRANSFORM_CAMERA, GR_TRANSFORM_VIEW, GR_TRANSFORM_MODEL}) {
        GrTransformPush(transform);
        GrTransformIdentity(transform);
    }
    GrDeviceClear(nullptr, DDI_CLEAR_DEPTH, 0);
    if (ground) {
        GrTransformOrtho(GR_TRANSFORM_CAMERA, {-1, -1, 1, 1}, 1);
        GrModelSetTransform(ground, 0);
        GrModelCaptureTransform(ground);
        GrDeviceDrawModels(nullptr, 1, &ground, 0);
        GrDeviceEndSubFrame(nullptr);
    }
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformMapRect(GR_TRANSFORM_CAMERA, {-half, -high, half, high}, DEPTH);
    GrTransformLookAt(GR_TRANSFORM_VIEW, from(view.eye), from(view.target), UP);
    const TArray<HGrModel> & models = figure.Renderables();
    GrModelsCaptureTransform(models.Count(), models.Data());
    GrDeviceDrawModels(nullptr, models.Count(), models.Data(), 0);
    GrDeviceEndSubFrame(nullptr);
    for (const GrTransform transform : {GR_TRANSFORM_CAMERA, GR_TRANSFORM_VIEW, GR_TRANSFORM_MODEL})
        GrTransformPop(transform);
}

void UiCharPortraitsEnd() {
    GrDeviceSetRenderTarget(nullptr, nullptr, true);
    GrDeviceEndSubFrame(nullptr);
}
