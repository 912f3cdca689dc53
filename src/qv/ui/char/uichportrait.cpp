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
    constexpr u32 CAPS_RENDER_TARGETS = 0x80000;
    return (GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CAPS) & CAPS_RENDER_TARGETS) != 0;
}

// Without blending, because the texture's alpha channel is undefined.
HGrMaterial UiCharPortraitCreateMaterial(HGrTexture texture) {
    return FrameMaterialCreate(texture, GR_TEXOP_LOAD, GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V);
}

HGrMaterial UiCharPortraitLoadStillImage(u32 fileId) {
    const HandleOwner<HGrTexture> texture =
        GrTextureCreateFromFile(FilePath(fileId), GR_TEXTURE_NO_DETAIL_REDUCTION);
    return UiCharPortraitCreateMaterial(texture);
}

HGrModel UiCharPortraitCreateBackground(u32 file) {
    const HandleOwner<HGrMaterial> material = UiCharPortraitLoadStillImage(file);
    return FrameModelCreateQuad({-1, -1, 1, 1}, {}, material);
}

bool UiCharPortrait::Create(Coord2u dims) {
    m_dims = dims;
    m_texture = GrTextureCreateRenderTarget(dims);
    m_samples = GrTextureCreateRenderTarget({2 * dims.x, 2 * dims.y});
    // Empty frames test whether the device can render into the textures.
    bool isSuccess = true;
    for (const HGrTexture texture : {HGrTexture{m_texture}, HGrTexture{m_samples}}) {
        GrDeviceSetRenderTarget(GR_DEFAULT_DEVICE, texture);
        isSuccess = GrDeviceEndSubFrame(GR_DEFAULT_DEVICE) && isSuccess;
    }
    m_material = UiCharPortraitCreateMaterial(m_texture);
    const HandleOwner<HGrMaterial> samplesMaterial = UiCharPortraitCreateMaterial(m_samples);
    m_samplesQuad = FrameModelCreateQuad({-1, -1, 1, 1}, {}, samplesMaterial);
    UiCharPortraitsEndRendering();
    return isSuccess;
}

void UiCharPortrait::Draw(const UiCharPreviewModel & charModel, HGrModel background,
                          const UiCharPortraitView & view) const {
    constexpr Coord3f UP = {0, 0, -1};
    constexpr f32 DEPTH = 1000;
    static constexpr GrTransform TRANSFORMS[] = {GR_TRANSFORM_CAMERA, GR_TRANSFORM_VIEW, GR_TRANSFORM_MODEL};
    const f32 halfWidth = std::tan(view.halfAngle) * DEPTH;
    const f32 halfHeight = halfWidth * static_cast<f32>(m_dims.y) / static_cast<f32>(m_dims.x);
    Coord3f origin = view.defaultPosition;
    charModel.GetAttachPoint(view.attachKey, &origin, nullptr);
    const auto toWorld = [&](const Coord3f & offset) {
        return Coord3f{origin.x + offset.x, origin.y + offset.y, origin.z + offset.z};
    };

    const auto drawQuad = [](HGrModel quad) {  // covers the render target
        for (const GrTransform transform : TRANSFORMS) GrTransformIdentity(transform);
        GrTransformOrtho(GR_TRANSFORM_CAMERA, {-1, -1, 1, 1}, 1);
        GrModelSetTransform(quad);
        GrModelCaptureTransform(quad);
        GrDeviceDrawModels(GR_DEFAULT_DEVICE, 1, &quad);
        GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
    };

    GrDeviceSetRenderTarget(GR_DEFAULT_DEVICE, m_samples);
    for (const GrTransform transform : TRANSFORMS) GrTransformPush(transform);
    GrDeviceClear(GR_DEFAULT_DEVICE, DDI_CLEAR_DEPTH);
    if (background) drawQuad(background);
    for (const GrTransform transform : TRANSFORMS) GrTransformIdentity(transform);
    GrTransformMapRect(GR_TRANSFORM_CAMERA, {-halfWidth, -halfHeight, halfWidth, halfHeight}, DEPTH);
    GrTransformLookAt(GR_TRANSFORM_VIEW, toWorld(view.eye), toWorld(view.target), UP);
    const TArray<HGrModel> & models = charModel.Renderables();
    GrModelsCaptureTransform(models.Count(), models.Data());
    GrDeviceDrawModels(GR_DEFAULT_DEVICE, models.Count(), models.Data());
    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
    GrDeviceSetRenderTarget(GR_DEFAULT_DEVICE, m_texture);
    drawQuad(m_samplesQuad);
    for (const GrTransform transform : TRANSFORMS) GrTransformPop(transform);
}

void UiCharPortraitsEndRendering() {
    GrDeviceSetRenderTarget(GR_DEFAULT_DEVICE, nullptr);
    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
}
