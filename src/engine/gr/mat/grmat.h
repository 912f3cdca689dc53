// grmat.h - materials: textures, how they are combined, and how a surface is drawn with them.
//
// A material combines its textures with each other, with the vertex colours and with the frame buffer. It also
// selects the faces to draw, and the sort group: groups are drawn in order, opaque ones first. Materials are
// immutable. Equal requests return the same material, and submodels with the same material are drawn together.
//
// A material is created from layers (each blended over the previous one), from explicit passes, from GPU programs, or
// from a material file. Files are loaded in the background. Until then, nothing is drawn with the material.
//
// Only for the interactive thread. Materials reference their textures, so callers may close the handles.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"
#include <span>

// Arrays that may be null: texFlags (no flags), texArray (coordinate set 0), texTransform (transform 0, for layers
// with GR_TEXFLAG_TRANSFORM). flags: GR_MATERIAL_... sortOrder: GR_SORT_DEFAULT selects the sort group automatically.
// An invalid one, such as an opaque group for a translucent material, is reported and replaced.
constexpr std::nullptr_t GR_SAME_TEX_COORDS = nullptr, GR_SAME_TEX_TRANSFORM = nullptr;  // for all layers
HGrMaterial GrMaterialCreate(u32 layerCount, const HGrTexture * texture, const GrTexOp * texOp,
                             const u32 * texFlags, const i32 * texArray, const i32 * texTransform, u32 flags,
                             u32 sortOrder);

inline HGrMaterial GrMaterialCreate(HGrTexture texture, GrTexOp texOp, u32 texFlags, u32 flags,
                                    u32 sortOrder = GR_SORT_DEFAULT) {  // with a single layer
    return GrMaterialCreate(1, &texture, &texOp, &texFlags, GR_SAME_TEX_COORDS, GR_SAME_TEX_TRANSFORM, flags,
                            sortOrder);
}

struct GrMaterialPasses {
    u32 passCount;
    const GrTexOp * bufferOp;  // per pass; blends it with the frame buffer
    const u32 * stageCount;    // per pass
    u32 stageTotalCount;
    const u32 * texArg;          // this and the following arrays have an entry per stage
    const HGrTexture * texture;  // null entries: a stage without a texture
    const GrTexOp * texColorOp;
    const GrTexOp * texAlphaOp;
    const u32 * texFlags;
    const i32 * texArray;
    const i32 * texTransform;
};
HGrMaterial GrMaterialCreateMultipass(const GrMaterialPasses & passes, u32 flags, u32 sortOrder);

struct GrMaterialStage {  // of a material with a single pass
    u32 texArg;
    HGrTexture texture;
    GrTexOp texColorOp;
    GrTexOp texAlphaOp;
    u32 texFlags = 0;
    i32 texArray = 0;
    i32 texTransform = 0;
};
HGrMaterial GrMaterialCreateStages(std::span<const GrMaterialStage> stages, GrTexOp bufferOp, u32 flags,
                                   u32 sortOrder);

struct GrMaterialPrograms {
    u32 passCount;
    const HGrMaterialProgram * pixelProgram;   // per pass
    const HGrMaterialProgram * vertexProgram;  // per pass; the array and its entries may be null
    const u32 * textureCount;                  // per pass
    const HGrTexture * texture;                // textures of all passes in order, like the next three arrays
    const u32 * texFlags;
    const i32 * texArray;
    const i32 * texTransform;
    const GrTexOp * frameBlend;  // per pass; blends it with the frame buffer
};
HGrMaterial GrMaterialCreateFromProgram(const GrMaterialPrograms & programs, u32 flags, u32 sortOrder);

// texTransform[i]: the model's texture transform for transform i of the file.
HGrMaterial GrMaterialCreateFromFile(const char16_t * filename, u32 textureCount, const HGrTexture * texture,
                                     u32 texTransformCount, const i32 * texTransform, u32 flags);
HGrMaterial GrMaterialCreateFromData(u32 bytes, const void * data, u32 textureCount,
                                     const HGrTexture * texture, u32 texTransformCount,
                                     const i32 * texTransform, u32 flags);

// False: some required textures are still loading, or the material's file is unusable. Does not wait.
bool GrMaterialIsLoaded(HGrMaterial material);
