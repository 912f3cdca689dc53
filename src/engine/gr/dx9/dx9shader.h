// dx9shader.h - how a material is drawn: its passes.
//
// The core's material shader is turned into passes once, on first use, and stays until the core frees
// it or its quality setting changes. Two kinds: stage shaders use the device's texture stages and a
// generated vertex program (dx9stage.cpp); precompiled shaders bring programs of their own in the
// material's file (dx9precompiled.cpp). A file that cannot be used falls back to the stages.
//
// A draw goes through ShaderBeginPass, which sets states, samplers and pixel program for all draws
// that follow, and ShaderApplyForDraw, which finds the vertex program for one of them.
#pragma once
#include "engine/gr/ddi.h"
#include "engine/gr/dx9/dx9cache.h"

struct DxDeviceContext;

const u32 SHADER_MAX_PASSES = 8;

enum EDxPass : u32 {  // flags of a pass; files use the same numbers
    DX_PASS_CULL_CCW = 0x1,
    DX_PASS_CULL_CW = 0x2,
    DX_PASS_NO_COLOR = 0x4,
    DX_PASS_ALPHA_ONLY = 0x8,
    DX_PASS_DEPTH_LESS_EQUAL = 0x10,  // also as a later pass
    DX_PASS_NO_DEPTH_TEST = 0x20,
    DX_PASS_NO_DEPTH_WRITE = 0x40,
    DX_PASS_FOG_BLACK = 0x80,
    DX_PASS_FOG_GREY = 0x100,
    DX_PASS_FOG_WHITE = 0x200,
    DX_PASS_PERTURBATION = 0x400,  // stages shift their coordinates by matrices of the model
    DX_PASS_TEX_TRANSFORMS = 0x800,
};

const u32 DX_TEX_TRANSFORM_PERTURBS = 0x100;  // in a transform word, beside the transform's index

struct DxPass {
    u32 flags = 0;
    u32 features = 0;  // EVsFeature
    u32 vertexProgram = DX_NO_PROGRAM;
    u32 samplerCount = 0;
    u32 coordCount = 0;
    u32 layers[SHADER_MAX_STAGES];                     // textures of the collage, or -1
    u32 coords[SHADER_MAX_STAGES];                     // EVsTexWord
    u32 coordsId = 0;                                  // of these, in the cache
    u32 transforms[SHADER_MAX_STAGES];                 // texture transforms of the model, or -1
    const DxConstantTable * pixelConstants = nullptr;  // of the pixel program, once the pass has begun
};

class DxShader {
public:
    virtual ~DxShader() = default;
    virtual bool IsValid() = 0;                // the device can draw all of it
    virtual void SetPassStates(u32 pass) = 0;  // pass: below PassCount
    u32 PassCount() const { return m_passCount; }
    const DxPass * Pass(u32 pass) const { return &m_passes[pass]; }

protected:
    DxShader(DxDeviceContext * context, u32 shaderId) : m_context(context), m_shaderId(shaderId) {}

    DxDeviceContext * m_context;
    const u32 m_shaderId;
    u32 m_passCount = 0;
    DxPass m_passes[SHADER_MAX_PASSES];
};

DxShader * DxStageShaderCreate(DxDeviceContext * context, u32 shaderId);
DxShader * DxPrecompiledShaderCreate(DxDeviceContext * context, u32 shaderId);  // null: use the stages

struct DxShaders {
    TArray<DxShader *> shaderArray;  // by the core's id
    DxShaderCache * cache = nullptr;
};

DxShader * ShaderGet(DxDeviceContext * context, u32 shaderId);  // makes it on first use
DdiResult ShaderValidate(DxDeviceContext * context, u32 shaderId);
void ShaderFree(DxDeviceContext * context, u32 shaderId);
void ShaderDestroyAll(DxDeviceContext * context);
void ShaderStateReset(DxDeviceContext * context);  // after the device was made or reset

// The pass that now holds on the device; null: the material has no such pass.
const DxPass * ShaderBeginPass(DxDeviceContext * context, u32 shaderId, u32 pass, bool * lastPass);

// Binds the vertex program and the vertex format of one draw.
// Gives the program, whose constants the caller loads; null: the draw cannot be made.
struct DxDrawInputs {
    u32 drawFlags;
    u32 format;
    u32 dirLights;
    u32 omniLights;
};
const DxVertexShader * ShaderApplyForDraw(DxDeviceContext * context, const DxPass & pass,
                                          const DxDrawInputs & draw);

void DxSetPixelShader(DxDeviceContext * context, IDirect3DPixelShader9 * shader);
void DxSetVertexShader(DxDeviceContext * context, IDirect3DVertexShader9 * shader);
