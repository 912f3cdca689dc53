// grmat.h - materials: how a surface is coloured.
//
// A material is a set of textures and a way to lay them over each other, over vertex colours, and over what
// is in the picture already. It also says which faces are drawn, and in which sort group its parts are:
// groups are drawn in order, opaque ones first. Materials never change; the same request twice gives the
// same material, and what shares a material is drawn together.
//
// Ways to make one: from layers (each on the one below), from passes written out for the device, from
// programs of the graphics chip, or from an artist's material file. A file is read in the background; its
// material draws from the moment that it is there.
//
// Interactive thread only. Callers keep their texture handles and close them as they like.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"
#include <span>

// Arrays that may be null: texFlags (none), texArray (coordinate set 0), texTransform (the model's first one, for
// layers with GR_TEXFLAG_TRANSFORM). flags: GR_MATERIAL_... sortOrder: GR_SORT_DEFAULT lets the material choose;
// one that does not suit it is replaced.

HGrMaterial GrMaterialCreate(u32 layerCount, const HGrTexture * texture, const GrTexOp * texOp,
                             const u32 * texFlags, const i32 * texArray, const i32 * texTransform, u32 flags,
                             u32 sortOrder);

inline HGrMaterial GrMaterialCreate(HGrTexture texture, GrTexOp texOp, u32 texFlags, u32 flags,
                                    u32 sortOrder = GR_SORT_DEFAULT) {  // of one layer
    return GrMaterialCreate(1, &texture, &texOp, &texFlags, nullptr, nullptr, flags, sortOrder);
}

struct GrMaterialPasses {
    u32 passCount;
    const GrTexOp * bufferOp;  // one a pass: how it meets the frame buffer
    const u32 * stageCount;    // one a pass
    u32 stageTotalCount;
    const u32 * texArg;          // from here on one a stage
    const HGrTexture * texture;  // null entries: a stage without one
    const GrTexOp * texColorOp;
    const GrTexOp * texAlphaOp;
    const u32 * texFlags;
    const i32 * texArray;
    const i32 * texTransform;
};
HGrMaterial GrMaterialCreateMultipass(const GrMaterialPasses & passes, u32 flags, u32 sortOrder);

struct GrMaterialStage {  // of a single pass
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
    const HGrMaterialProgram * pixelProgram;   // one a pass, like the next two
    const HGrMaterialProgram * vertexProgram;  // may be null, and so may each
    const u32 * textureCount;
    const HGrTexture * texture;  // of all passes
    const u32 * texFlags;
    const i32 * texArray;
    const i32 * texTransform;
    const GrTexOp * frameBlend;  // one a pass
};
HGrMaterial GrMaterialCreateFromProgram(const GrMaterialPrograms & programs, u32 flags, u32 sortOrder);

// texTransform[i]: which transform of the model stands for transform i of the file.
HGrMaterial GrMaterialCreateFromFile(const char16_t * filename, u32 textureCount, const HGrTexture * texture,
                                     u32 texTransformCount, const i32 * texTransform, u32 flags);
HGrMaterial GrMaterialCreateFromData(u32 bytes, const void * data, u32 textureCount,
                                     const HGrTexture * texture, u32 texTransformCount,
                                     const i32 * texTransform, u32 flags);

// False while the material waits for textures that it needs, and for good when its file is no use. Never waits.
bool GrMaterialIsLoaded(HGrMaterial material);
