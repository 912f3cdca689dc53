// grshader.h - material shaders: the passes of a material, in a form that is independent of the device.
//
// A pass is a short list of texture stages. The operation in its terminator blends the result with the frame buffer.
// The device back end queries one pass at a time. There are four kinds of shaders: from layers, which the stage
// packer distributes to passes; from explicit passes; from GPU programs; and from a material file (grmatfile.h). The
// flags are computed once. They tell whether the shader is translucent, depends on the draw order, or needs lights.
//
// Equal shaders share one object (see GrInterned), and draws with the same shader are batched.
#pragma once
#include "engine/gr/core/grshared.h"
#include "engine/gr/mat/grmatconst.h"
#include "engine/gr/mat/grstage.h"

constexpr u32 GR_MAX_TEX_ARRAYS = 8;        // coordinate sets of a vertex
constexpr u32 GR_MAX_TEX_TRANSFORMS = 256;  // of a model: the back end has one byte for the index

class GrMaterialShader : public GrIdObject {
public:
    static constexpr DdiIdType ID_TYPE = DDI_ID_SHADER;

    // The only shader flags that creators set. The others follow from the layers or passes.
    static constexpr u32 CREATION_FLAGS = 0x3381B9FE;

    virtual bool GetPassStages(u32 pass, u32 * stageCount, GrStageDef * stages, bool * isLastPass) const = 0;
    virtual u32 GetTextureUseMask(u32 level) const { return ~0u; }  // bit i: the level uses texture i
    virtual bool IsBinary() const { return false; }  // has compiled techniques for the back end

    u32 Flags() const { return m_flags; }
    u32 TexArrayRange() const { return m_texArrayRange; }          // coordinate sets used
    u32 TexTransformRange() const { return m_texTransformRange; }  // texture transforms used

protected:
    explicit GrMaterialShader(u32 flags) : m_flags(flags) {}

    // Extend the ranges to include an index. Clamped to the limits, because indices may come from a model file.
    void ExtendTexArrayRange(i32 texArray);
    void ExtendTexTransformRange(i32 texTransform);

    u32 m_flags;

private:
    u32 m_texArrayRange = 0;
    u32 m_texTransformRange = 0;
};

struct GrLayerDefs {  // defaults for null arrays: no flags, coordinate set 0, transform 0
    u32 count;
    const GrTexOp * texOp;
    const u32 * texFlags;
    const i32 * texArray;
    const i32 * texTransform;
};
GrRef<GrMaterialShader> GrShaderCreateLayered(const GrLayerDefs & layers, u32 creationFlags);

struct GrMultipassDefs {
    u32 passCount;
    const GrTexOp * bufferOp;  // per pass; blends it with the frame buffer
    const u32 * stageCount;    // per pass
    u32 stageTotalCount;
    const u32 * texArg;  // GR_STAGE_...; this and the following arrays have an entry per stage
    const i32 * slot;    // index of the texture, or GR_STAGE_NO_TEXTURE
    const GrTexOp * texColorOp;
    const GrTexOp * texAlphaOp;
    const u32 * texFlags;  // the last three arrays may be null
    const i32 * texArray;
    const i32 * texTransform;
};
GrRef<GrMaterialShader> GrShaderCreateMultipass(const GrMultipassDefs & defs, u32 creationFlags);

struct GrProgramDefs {
    u32 passCount;
    GrMaterialProgram * const * pixelProgram;   // per pass
    GrMaterialProgram * const * vertexProgram;  // per pass; the array and its entries may be null
    const u32 * textureCount;                   // per pass
    const u32 * texFlags;                       // per texture, like the next two; all three may be null
    const i32 * texArray;
    const i32 * texTransform;
    const GrTexOp * frameBlend;  // per pass; blends it with the frame buffer
};
GrRef<GrMaterialShader> GrShaderCreateProgram(const GrProgramDefs & defs, u32 flags);

// Sets the operands and coordinates of packed stages from their layers.
void GrShaderCompleteStages(u32 count, GrStageDef * stages, const i32 * texArray, const i32 * texTransform);

bool DdiShaderGetPass(u32 shader, u32 pass, u32 * stageCount, GrStageDef * stages, u32 * flags,
                      bool * isLastPass);
bool DdiShaderIsBinary(u32 shader);
