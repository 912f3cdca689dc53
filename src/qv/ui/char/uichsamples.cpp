#include "qv/ui/char/uichsamples.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/ddi.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include <bit>
#include <cmath>

bool UiCharSamples::SetSize(Coord2u pixels) {
    if (pixels.x == m_size.x && pixels.y == m_size.y) return m_isUsable;
    m_size = pixels;
    const Coord2u dims = {std::bit_ceil(2 * pixels.x), std::bit_ceil(2 * pixels.y)};
    if (dims.x != m_textureDims.x || dims.y != m_textureDims.y)
        m_isUsable = GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CAPS) & GR_CAP_RENDER_TARGETS &&
                     CreateTexture(dims);
    m_usedFraction = {2 * static_cast<f32>(pixels.x) / static_cast<f32>(dims.x),
                      2 * static_cast<f32>(pixels.y) / static_cast<f32>(dims.y)};
    m_quad = FrameModelCreateQuad({-1, -1, 1, 1}, {{0, 0}, m_usedFraction}, m_material);
    return m_isUsable;
}

bool UiCharSamples::CreateTexture(Coord2u dims) {
    const bool isOpaque = m_surroundings == OPAQUE;
    m_textureDims = dims;
    m_texture = GrTextureCreateRenderTarget(dims, !isOpaque);
    m_material =
        FrameMaterialCreate(m_texture, isOpaque ? GR_TEXOP_LOAD : GR_TEXOP_BLEND_PREMULTIPLIED,
                            GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V | (isOpaque ? 0 : FRAME_TEXFLAGS_TINTED));
    // An empty frame tests whether the device can render into the texture.
    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
    GrDeviceSetRenderTarget(GR_DEFAULT_DEVICE, m_texture);
    const bool isSuccess = GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
    GrDeviceSetRenderTarget(GR_DEFAULT_DEVICE, nullptr);
    return isSuccess;
}

void UiCharSamples::Begin() const {
    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);  // of what was drawn to the screen before
    GrDeviceSetRenderTarget(GR_DEFAULT_DEVICE, m_texture);
    GrDeviceSetViewport(GR_DEFAULT_DEVICE, {0, 1 - m_usedFraction.y, m_usedFraction.x, 1});
    GrDeviceClear(GR_DEFAULT_DEVICE, DDI_CLEAR_DEPTH | (m_surroundings == OPAQUE ? 0 : DDI_CLEAR_COLOR));
}

void UiCharSamples::DrawTo(HGrTexture target, const Rect2f & viewport, f32 opacity) const {
    GrDeviceSetRenderTarget(GR_DEFAULT_DEVICE, target);
    GrDeviceSetViewport(GR_DEFAULT_DEVICE, viewport);
    // All four channels, because the image's colours are multiplied by its alpha.
    GrModelSetColor(m_quad, static_cast<u32>(std::lround(opacity * 255)) * 0x01010101u);
    UiCharDrawQuad(m_quad);
}

void UiCharDrawQuad(HGrModel quad) {
    const GrSceneScope scope;
    GrTransformOrtho(GR_TRANSFORM_CAMERA, {-1, -1, 1, 1}, 1);
    GrModelSetTransform(quad);
    GrModelCaptureTransform(quad);
    GrDeviceDrawModels(GR_DEFAULT_DEVICE, 1, &quad);
    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
}
