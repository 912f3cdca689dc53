// grshader.h - how a material turns textures into pixels, pass by pass, without naming a device.
//
// A material shader is a list of passes; each is a short chain of texture stages, and its result meets the
// frame buffer by the operation in the pass's terminator. The device back end asks for one pass at a time.
// There are four kinds: from layers, which the stage packer fits into passes; from passes written out; from
// programs; and from a material file (grmatfile.h). The flags, found out once, tell the renderer whether
// the shader is translucent, whether the order of drawing shows, whether it takes lights.
//
// Shaders are interned: equal ones are one object, which draws that share it follow each other.
#pragma once
#include "engine/gr/core/grshared.h"
#include "engine/gr/mat/grmatconst.h"
#include "engine/gr/mat/grstage.h"

constexpr u32 GR_MAX_TEX_ARRAYS = 8;        // coordinate sets of a vertex
constexpr u32 GR_MAX_TEX_TRANSFORMS = 256;  // of a model: devices name them by a byte

class GrMaterialShader : public GrIdObject {
public:
    static constexpr DdiIdType ID_TYPE = DDI_ID_SHADER;

    // Only these bits are given; the others follow from the content.
    static constexpr u32 CREATION_FLAGS = 0x3381B9FE;

    virtual bool GetPassStages(u32 pass, u32 * stageCount, GrStageDef * out, bool * lastPass) const = 0;
    virtual u32 GetTextureUseMask(u32 level) const { return ~0u; }  // of the collage, at a shader level
    virtual bool IsBinary() const { return false; }  // brings compiled techniques for the back end

    u32 Flags() const { return m_flags; }
    u32 TexArrayRange() const { return m_texArrayRange; }          // coordinate sets used
    u32 TexTransformRange() const { return m_texTransformRange; }  // texture transforms used

protected:
    explicit GrMaterialShader(u32 flags) : m_flags(flags) {}

    // Widen the ranges, no further than vertices and devices go: the numbers may come from a model's file.
    void UseTexArray(i32 texArray);
    void UseTexTransform(i32 texTransform);

    u32 m_flags;

private:
    u32 m_texArrayRange = 0;
    u32 m_texTransformRange = 0;
};

struct GrLayerDefs {  // missing arrays: no flags, coordinate set 0, transform 0
    u32 count;
    const GrTexOp * texOp;
    const u32 * texFlags;
    const i32 * texArray;
    const i32 * texTransform;
};
GrRef<GrMaterialShader> GrShaderCreateLayered(const GrLayerDefs & layers, u32 creationFlags);

struct GrMultipassDefs {
    u32 passCount;
    const GrTexOp * bufferOp;  // one a pass
    const u32 * stageCount;    // one a pass
    u32 stageTotalCount;
    const u32 * texArg;  // from here on one a stage: GR_STAGE_...
    const i32 * slot;    // -1: without a texture
    const GrTexOp * texColorOp;
    const GrTexOp * texAlphaOp;
    const u32 * texFlags;  // may be null, like the next two
    const i32 * texArray;
    const i32 * texTransform;
};
GrRef<GrMaterialShader> GrShaderCreateMultipass(const GrMultipassDefs & defs, u32 creationFlags);

struct GrProgramDefs {
    u32 passCount;
    GrMaterialProgram * const * pixelProgram;
    GrMaterialProgram * const * vertexProgram;  // may be null, and so may each
    const u32 * textureCount;                   // one a pass
    const u32 * texFlags;                       // one a texture; may be null, like the next two
    const i32 * texArray;
    const i32 * texTransform;
    const GrTexOp * frameBlend;  // one a pass: how it meets the frame buffer
};
GrRef<GrMaterialShader> GrShaderCreateProgram(const GrProgramDefs & defs, u32 flags);

// Packed records know their layers; this gives them operands and coordinates.
void GrShaderCompleteStages(u32 count, GrStageDef * stages, const i32 * texArray, const i32 * texTransform);

bool DdiShaderGetPass(u32 shader, u32 pass, u32 * stageCount, GrStageDef * stages, u32 * flags,
                      bool * lastPass);
bool DdiShaderIsBinary(u32 shader);
