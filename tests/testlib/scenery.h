// scenery.h - textures and transforms for rendering tests.
#pragma once
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"

inline HGrTexture MakeCheckerTexture(u32 a, u32 b, u32 size = 64) {
    ImgBits image = ImgAlloc(GR_FORMAT_ARGB8888, {size, size}, 1, nullptr);
    u32 * pixel = reinterpret_cast<u32 *>(image[0]);
    for (u32 y = 0; y < size; ++y) {
        for (u32 x = 0; x < size; ++x) *pixel++ = (x / 8 + y / 8) % 2 ? a : b;
    }
    return GrTextureCreate(image, GR_FORMAT_ARGB8888, {size, size}, 1, GR_TEXTURE_TRANSFER_OWNERSHIP);
}

inline void PlaceModel(HGrModel model, const Coord3f & position, f32 scale) {
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    GrTransformTranslate(GR_TRANSFORM_MODEL, position);
    GrTransformScaleUniform(GR_TRANSFORM_MODEL, scale);
    GrModelSetTransform(model);
    GrModelCaptureTransform(model);
}
