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

bool UiCharPortrait::Create(Coord2u dims, UiCharSamples * samples) {
    if (!samples->SetSize(dims)) return false;
    m_dims = dims;
    m_samples = samples;
    m_texture = GrTextureCreateRenderTarget(dims);
    // An empty frame tests whether the device can render into the texture.
    GrDeviceSetRenderTarget(GR_DEFAULT_DEVICE, m_texture);
    const bool isSuccess = GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
    m_material = UiCharPortraitCreateMaterial(m_texture);
    UiCharPortraitsEndRendering();
    return isSuccess;
}

void UiCharPortrait::Draw(const UiCharPreviewModel & charModel, HGrModel background,
                          const UiCharPortraitView & view) const {
    constexpr Coord3f UP = {0, 0, -1};
    constexpr f32 DEPTH = 1000;
    const f32 halfWidth = std::tan(view.halfAngle) * DEPTH;
    const f32 halfHeight = halfWidth * static_cast<f32>(m_dims.y) / static_cast<f32>(m_dims.x);
    Coord3f origin = view.defaultPosition;
    charModel.GetAttachPoint(view.attachKey, &origin, nullptr);
    const auto toWorld = [&](const Coord3f & offset) {
        return Coord3f{origin.x + offset.x, origin.y + offset.y, origin.z + offset.z};
    };

    m_samples->Begin();
    if (background) UiCharDrawQuad(background);
    const GrSceneScope scope;
    GrTransformMapRect(GR_TRANSFORM_CAMERA, {-halfWidth, -halfHeight, halfWidth, halfHeight}, DEPTH);
    GrTransformLookAt(GR_TRANSFORM_VIEW, toWorld(view.eye), toWorld(view.target), UP);
    const TArray<HGrModel> & models = charModel.Renderables();
    GrModelsCaptureTransform(models.Count(), models.Data());
    GrDeviceDrawModels(GR_DEFAULT_DEVICE, models.Count(), models.Data());
    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
    m_samples->DrawTo(m_texture);
}

void UiCharPortraitsEndRendering() {
    GrDeviceSetRenderTarget(GR_DEFAULT_DEVICE, nullptr);
    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
}
