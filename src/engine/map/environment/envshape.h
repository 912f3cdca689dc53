// envshape.h - round shapes around the camera, of which sky, clouds and water are made.
#pragma once
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/environment/envint.h"
#include <cmath>

constexpr f32 ENV_FAR = 33941;  // so that the corners of a box around the eye lie at the far plane
constexpr u32 ENV_SIDES = 24;   // vertices of a ring; the last one lies on the first

struct EnvVertex {
    Coord3f position;
    u32 color;
    Coord2f texture;
};
constexpr GrFvf ENV_VERTEX_FVF = GR_FVF_POSITION | GR_FVF_DIFFUSE | GR_FVF_TEXCOORDS(1);

inline Coord2f EnvSide(u32 index) {  // of a ring with radius 1
    const f32 angle = 6.2831853f * static_cast<f32>(index) / (ENV_SIDES - 1);
    return {std::cos(angle), std::sin(angle)};
}

// The triangles between the ring that begins at `first` and the next one.
inline void EnvAddBand(TArray<u16> * indices, u32 first) {
    for (u32 i = first; i + 1 < first + ENV_SIDES; ++i)
        for (const u32 index : {i, i + 1 + ENV_SIDES, i + 1, i, i + ENV_SIDES, i + 1 + ENV_SIDES})
            indices->Add(static_cast<u16>(index));
}

inline void EnvSetModelTransform(HGrModel model, const Coord3f & at, f32 scale = 1) {
    GrTransformPush(GR_TRANSFORM_MODEL);
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    GrTransformTranslate(GR_TRANSFORM_MODEL, at);
    if (scale != 1) GrTransformScaleUniform(GR_TRANSFORM_MODEL, scale);
    GrModelSetTransform(model, 0);
    GrTransformPop(GR_TRANSFORM_MODEL);
}
