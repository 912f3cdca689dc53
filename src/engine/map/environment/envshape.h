// envshape.h - ring-shaped meshes around the camera, for sky, clouds and water.
#pragma once
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/environment/envint.h"
#include <cmath>

// Radius of the sky: a box of this size around the eye has its corners on the far plane.
constexpr f32 ENV_FAR = 33941;
constexpr u32 ENV_RING_VERTICES = 24;  // the last vertex has the position of the first

struct EnvVertex {
    Coord3f position;
    u32 color;
    Coord2f texture;
};
constexpr GrFvf ENV_VERTEX_FVF = GR_FVF_POSITION | GR_FVF_DIFFUSE | GR_FVF_TEXCOORDS(1);

inline Coord2f EnvRingDirection(u32 index) {  // on the unit circle
    const f32 angle = 6.2831853f * static_cast<f32>(index) / (ENV_RING_VERTICES - 1);
    return {std::cos(angle), std::sin(angle)};
}

// Adds the triangles between two consecutive rings of vertices.
inline void EnvAddRingTriangles(TArray<u16> * indices, u32 firstVertex) {
    for (u32 i = firstVertex; i + 1 < firstVertex + ENV_RING_VERTICES; ++i)
        for (const u32 index :
             {i, i + 1 + ENV_RING_VERTICES, i + 1, i, i + ENV_RING_VERTICES, i + 1 + ENV_RING_VERTICES})
            indices->Add(static_cast<u16>(index));
}

inline void EnvSetModelTransform(HGrModel model, const Coord3f & position, f32 scale = 1) {
    GrTransformPush(GR_TRANSFORM_MODEL);
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    GrTransformTranslate(GR_TRANSFORM_MODEL, position);
    if (scale != 1) GrTransformScaleUniform(GR_TRANSFORM_MODEL, scale);
    GrModelSetTransform(model);
    GrTransformPop(GR_TRANSFORM_MODEL);
}
