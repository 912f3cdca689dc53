// dx9shader.h - the back end's form of material shaders: a list of passes.
//
// Shaders are compiled on first use, and kept until the core frees them or the quality setting changes. Stage shaders
// use the device's texture stages and a generated vertex program (dx9stage.cpp). Precompiled shaders have their own
// programs in the material file (dx9precompiled.cpp). If these cannot be used, a stage shader replaces them.
//
// ShaderBeginPass sets states, samplers and the pixel program for several draws. ShaderApplyForDraw then selects the
// vertex program for each of them.
#pragma once
#include "engine/gr/ddi.h"
#include "engine/gr/dx9/dx9cache.h"

struct DxDeviceContext;

const u32 SHADER_MAX_PASSES = 8;

enum EDxPass : u32 {  // flags of a pass; also stored in files
    DX_PASS_CULL_CCW = 0x1,
    DX_PASS_CULL_CW = 0x2,
    DX_PASS_NO_COLOR = 0x4,
    DX_PASS_ALPHA_ONLY = 0x8,
    DX_PASS_DEPTH_LESS_EQUAL = 0x10,  // instead of "equal", the default for later passes
    DX_PASS_NO_DEPTH_TEST = 0x20,
    DX_PASS_NO_DEPTH_WRITE = 0x40,
    DX_PASS_FOG_BLACK = 0x80,
    DX_PASS_FOG_GREY = 0x100,
    DX_PASS_FOG_WHITE = 0x200,
    DX_PASS_PERTURBATION = 0x400,  // has bump-map stages with matrices from the model
    DX_PASS_TEX_TRANSFORMS = 0x800,
};

const u32 DX_TEX_TRANSFORM_PERTURBS = 0x100;  // flag in a transform word: matrix for a bump-map stage

struct DxPass {
    u32 flags = 0;
    u32 features = 0;  // EVsFeature
    u32 vertexProgram = DX_NO_PROGRAM;
    u32 samplerCount = 0;
    u32 coordCount = 0;
    u32 layers[SHADER_MAX_STAGES];                     // indices of textures in the collage; -1: none
    u32 coords[SHADER_MAX_STAGES];                     // EVsTexWord
    u32 coordsId = 0;                                  // id of `coords` in the cache
    u32 transforms[SHADER_MAX_STAGES];                 // indices of the model's texture transforms; -1: none
    const DxConstantTable * pixelConstants = nullptr;  // of the pixel program; valid during the pass
};

class DxShader {
public:
    virtual ~DxShader() = default;
    virtual bool IsValid() = 0;  // whether the device supports all passes
    virtual void SetPassStates(u32 passIndex) = 0;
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
DxShader * DxPrecompiledShaderCreate(DxDeviceContext * context, u32 shaderId);  // null: unusable

struct DxShaders {
    TArray<DxShader *> shaderArray;  // by id
    DxShaderCache * cache = nullptr;
};

DxShader * ShaderGet(DxDeviceContext * context, u32 shaderId);  // creates it on first use
DdiResult ShaderValidate(DxDeviceContext * context, u32 shaderId);
void ShaderFree(DxDeviceContext * context, u32 shaderId);
void ShaderDestroyAll(DxDeviceContext * context);
void ShaderStateReset(DxDeviceContext * context);  // call after the device was created or reset

// Sets the states of a pass. Null: the shader has no such pass.
const DxPass * ShaderBeginPass(DxDeviceContext * context, u32 shaderId, u32 passIndex, bool * isLastPass);

// Sets the vertex program and vertex format for a draw. The caller must load the program's constants.
// Null: the device does not support the draw.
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
