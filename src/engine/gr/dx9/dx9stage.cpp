// dx9stage.cpp - shaders that use the device's texture stages.
//
// The core describes a pass as a list of stages and a terminator. Each is compiled once to blocks of device states,
// which are applied when the pass begins. If the device does not support a pass, it is queried again with fewer
// stages, and the core moves the others to later passes.
#include "engine/gr/dx9/dx9context.h"
#include <bit>

struct StageOp {
    u8 d3dOp;            // D3DTEXTUREOP
    u8 swapsArgs;        // exchanges the arguments
    u8 invertsFirstArg;  // uses the complement of the first argument
};

static const StageOp TEXTURE_OPS[GR_TEXOPS] = {
    {D3DTOP_SELECTARG1, 0, 0},  // LOAD
    {D3DTOP_DISABLE, 0, 0},     // LOAD_IF_ALPHA: not supported by texture stages, as all with DISABLE
    {D3DTOP_DISABLE, 0, 0},     // LOAD_IF_NOT_ALPHA
    {D3DTOP_ADD, 0, 0},         // ADD
    {D3DTOP_DISABLE, 0, 0},     // ADD_BY_ALPHA
    {D3DTOP_MODULATEALPHA_ADDCOLOR, 0, 0},  // ADD_CURRENT_BY_ALPHA
    {D3DTOP_ADDSMOOTH, 0, 0},               // SCREEN
    {D3DTOP_BLENDTEXTUREALPHA, 0, 0},       // BLEND_ALPHA
    {D3DTOP_DISABLE, 0, 0},                 // BLEND_INV_ALPHA
    {D3DTOP_DISABLE, 0, 0},                 // BLEND_COLOR
    {D3DTOP_DISABLE, 0, 0},                 // BLEND_INV_COLOR
    {D3DTOP_BLENDTEXTUREALPHAPM, 0, 0},     // BLEND_PREMULTIPLIED
    {D3DTOP_DISABLE, 0, 0},                 // ADD_BY_INV_ALPHA
    {D3DTOP_MODULATE, 0, 0},                // MODULATE
    {D3DTOP_MODULATE2X, 0, 0},              // MODULATE_2X
    {D3DTOP_MODULATE, 0, 1},                // MODULATE_INV
    {D3DTOP_SELECTARG2, 0, 0},              // KEEP
    {D3DTOP_DISABLE, 0, 0},                 // LOAD_IF_NOT_ALPHA_REV
    {D3DTOP_DISABLE, 0, 0},                 // LOAD_IF_ALPHA_REV
    {D3DTOP_MODULATEALPHA_ADDCOLOR, 1, 0},  // ADD_CURRENT_BY_ALPHA_REV
    {D3DTOP_DISABLE, 0, 0},                 // ADD_BY_ALPHA_REV
    {D3DTOP_BLENDCURRENTALPHA, 0, 0},       // BLEND_INV_ALPHA_REV
    {D3DTOP_BLENDCURRENTALPHA, 1, 0},       // BLEND_ALPHA_REV
    {D3DTOP_BUMPENVMAP, 0, 0},              // BUMP_ENV
};

// Blends a pass with the frame buffer. For added or multiplied passes, fog must have the colour without effect.
struct BlendOp {
    u8 source;  // D3DBLEND
    u8 dest;
    bool alphaTest;
    u8 fogColor;
};
enum : u8 {
    FOG_SCENE,
    FOG_BLACK,
    FOG_GREY,
    FOG_WHITE
};

static const BlendOp BLEND_OPS[GR_TEXOPS] = {
    {D3DBLEND_ONE, D3DBLEND_ZERO, false, FOG_SCENE},
    {D3DBLEND_ONE, D3DBLEND_ZERO, true, FOG_SCENE},
    {D3DBLEND_ONE, D3DBLEND_ZERO, true, FOG_SCENE},
    {D3DBLEND_ONE, D3DBLEND_ONE, false, FOG_BLACK},
    {D3DBLEND_SRCALPHA, D3DBLEND_ONE, true, FOG_BLACK},
    {D3DBLEND_ONE, D3DBLEND_SRCALPHA, true, FOG_BLACK},
    {D3DBLEND_ONE, D3DBLEND_INVSRCCOLOR, false, FOG_BLACK},
    {D3DBLEND_SRCALPHA, D3DBLEND_INVSRCALPHA, true, FOG_SCENE},
    {D3DBLEND_INVSRCALPHA, D3DBLEND_SRCALPHA, true, FOG_SCENE},
    {D3DBLEND_SRCCOLOR, D3DBLEND_INVSRCCOLOR, false, FOG_BLACK},
    {D3DBLEND_INVSRCCOLOR, D3DBLEND_SRCCOLOR, false, FOG_WHITE},
    {D3DBLEND_ONE, D3DBLEND_INVSRCALPHA, false, FOG_BLACK},
    {D3DBLEND_INVSRCALPHA, D3DBLEND_ONE, true, FOG_BLACK},
    {D3DBLEND_DESTCOLOR, D3DBLEND_ZERO, false, FOG_WHITE},
    {D3DBLEND_DESTCOLOR, D3DBLEND_SRCCOLOR, false, FOG_GREY},
    {D3DBLEND_ZERO, D3DBLEND_INVSRCCOLOR, false, FOG_BLACK},
    {D3DBLEND_ZERO, D3DBLEND_ONE, false, FOG_SCENE},
    {D3DBLEND_ONE, D3DBLEND_ZERO, true, FOG_SCENE},
    {D3DBLEND_ONE, D3DBLEND_ZERO, true, FOG_SCENE},
    {D3DBLEND_SRCALPHA, D3DBLEND_ONE, true, FOG_BLACK},
    {D3DBLEND_ONE, D3DBLEND_SRCALPHA, true, FOG_BLACK},
    {D3DBLEND_SRCALPHA, D3DBLEND_INVSRCALPHA, true, FOG_SCENE},
    {D3DBLEND_INVSRCALPHA, D3DBLEND_SRCALPHA, true, FOG_SCENE},
    {D3DBLEND_ZERO, D3DBLEND_ZERO, false, FOG_SCENE},
};

// Coordinate words for GR_COORDS_POSITION, NORMAL and REFLECT, in view space.
const u32 IN_VIEW = VS_SPACE_VIEW << 4;
static const u32 GENERATED_COORDS[] = {IN_VIEW | VS_VECTOR_POSITION, IN_VIEW | VS_VECTOR_NORMAL,
                                       IN_VIEW | VS_VECTOR_EYE | VS_TEX_REFLECT};

// GR_STAGE_... flags of the arguments, for colour and for alpha.
struct ArgFlags {
    u32 texture, diffuse, factor, complement;  // first argument
    u32 diffuse2, factor2, complement2;        // second argument
};
static const ArgFlags COLOR_ARGS = {
    GR_STAGE_TEXTURE_COLOR,  GR_STAGE_VERTEX_COLOR,     GR_STAGE_CONSTANT_COLOR, GR_STAGE_INVERT_COLOR,
    GR_STAGE_VERTEX_COLOR_2, GR_STAGE_CONSTANT_COLOR_2, GR_STAGE_INVERT_COLOR_2};
static const ArgFlags ALPHA_ARGS = {
    GR_STAGE_TEXTURE_ALPHA,  GR_STAGE_VERTEX_ALPHA,     GR_STAGE_CONSTANT_ALPHA, GR_STAGE_INVERT_ALPHA,
    GR_STAGE_VERTEX_ALPHA_2, GR_STAGE_CONSTANT_ALPHA_2, GR_STAGE_INVERT_ALPHA_2};

class DxStageShader final : public DxShader {
public:
    DxStageShader(DxDeviceContext * context, u32 shaderId);
    ~DxStageShader() override { m_context->states.appliedPassBlocks = nullptr; }
    bool IsValid() override { return m_passCount; }
    void SetPassStates(u32 passIndex) override;

private:
    void ApplyStateBlocks(u32 pass);
    bool BuildPass(u32 pass, bool * isLastPass);
    bool CompilePass(u32 pass, const GrStageDef * stages, u32 count, u32 shaderFlags);
    void CompileCoords(DxPass * pass, u32 index, const GrStageDef & stage);
    bool CompileStage(u32 index, const GrStageDef & stage);
    void CompileSampler(u32 index, const GrStageDef & stage);
    void CompileRenderStates(const GrStageDef & terminator, u32 shaderFlags, bool hasHardAlpha);

    TArray<u32> m_states;  // state blocks of all passes
    u32 m_stateOffset[SHADER_MAX_PASSES];
    u32 m_stageCount[SHADER_MAX_PASSES] = {};  // with the terminator
    u8 m_fogColors[SHADER_MAX_PASSES];
};

DxShader * DxStageShaderCreate(DxDeviceContext * context, u32 shaderId) {
    return new DxStageShader(context, shaderId);
}

DxStageShader::DxStageShader(DxDeviceContext * context, u32 shaderId) : DxShader(context, shaderId) {
    for (u32 pass = 0; VERIFY(pass < SHADER_MAX_PASSES); pass++) {
        bool isLastPass = false;
        if (!BuildPass(pass, &isLastPass)) return;
        if (!isLastPass) continue;
        m_passCount = pass + 1;
        m_states.SetCapacity(m_states.Count());
        return;
    }
}

bool DxStageShader::BuildPass(u32 pass, bool * isLastPass) {
    const u32 deviceStageCount = m_context->desc.textureStages;
    const u32 offset = m_states.Count();
    // Tries fewer and fewer stages, until the device can draw the pass.
    for (u32 maxStageCount = std::min(deviceStageCount + 1, SHADER_MAX_STAGES); maxStageCount >= 2;
         maxStageCount = m_stageCount[pass] - 1) {
        GrStageDef stages[SHADER_MAX_STAGES];
        u32 shaderFlags = 0;
        m_stageCount[pass] = maxStageCount;
        if (!g_ddi.shaderGetPass(m_shaderId, pass, m_stageCount, stages, &shaderFlags, isLastPass))
            return false;
        if (!VERIFY(m_stageCount[pass] <= maxStageCount && m_stageCount[pass] >= 2)) return false;
        if (CompilePass(pass, stages, m_stageCount[pass], shaderFlags)) return true;
        m_states.SetCount(offset);
    }
    return false;
}

bool DxStageShader::CompilePass(u32 pass, const GrStageDef * stages, u32 stageCount, u32 shaderFlags) {
    const GrStageDef & terminator = stages[stageCount - 1];
    if (terminator.pixelProgram != DDI_INVALID_ID || terminator.vertexProgram != DDI_INVALID_ID) return false;
    if (!VERIFY(terminator.colorOp < GR_TEXOPS)) return false;
    DxPass * dxPass = &m_passes[pass];
    *dxPass = {};
    m_stateOffset[pass] = m_states.Count();
    m_fogColors[pass] = BLEND_OPS[terminator.colorOp].fogColor;

    if (pass && shaderFlags & (GR_SHADER_WIREFRAME | GR_SHADER_TRANSLUCENT))
        dxPass->flags |= DX_PASS_DEPTH_LESS_EQUAL;
    if (shaderFlags & (GR_SHADER_STENCIL_INCR | GR_SHADER_STENCIL_DECR | GR_SHADER_NO_COLOR))
        dxPass->flags |= DX_PASS_NO_COLOR;
    else if (shaderFlags & GR_SHADER_ALPHA_ONLY)
        dxPass->flags |= DX_PASS_ALPHA_ONLY;
    for (u32 i = 0; i < stageCount; i++) CompileCoords(dxPass, i, stages[i]);
    dxPass->samplerCount = dxPass->coordCount = stageCount - 1;
    dxPass->coordsId = m_context->shaders.cache->InternCoords(dxPass->coordCount, dxPass->coords);

    for (u32 i = 0; i + 1 < stageCount; i++)
        if (!CompileStage(i, stages[i])) return false;
    m_states.Add(0);  // two empty blocks disable the stage after the last one
    m_states.Add(0);
    const GrStageDef & lastStage = stages[stageCount - 2];
    CompileRenderStates(terminator, shaderFlags,
                        lastStage.alphaOp != GR_TEXOP_KEEP && lastStage.flags & GR_TEXFLAG_HARD_ALPHA);
    return true;
}

// Also called for the terminator, whose flags apply to the complete pass.
void DxStageShader::CompileCoords(DxPass * pass, u32 index, const GrStageDef & stage) {
    const bool isGenerated = stage.texArray < 0;
    if (stage.args & (GR_STAGE_VERTEX_COLOR | GR_STAGE_VERTEX_ALPHA) ||
        stage.flags & (GR_TEXFLAG_VERTEX_COLOR | GR_TEXFLAG_VERTEX_ALPHA))
        pass->features = VS_FEATURE_COLOR;
    if (stage.flags & GR_TEXFLAG_DEPTH_EQUAL) pass->flags &= ~DX_PASS_DEPTH_LESS_EQUAL;

    pass->layers[index] = static_cast<u32>(stage.slot);
    pass->transforms[index] = static_cast<u32>(stage.texTransform);
    if (stage.texTransform != GR_STAGE_NO_TRANSFORM) {
        pass->flags |= DX_PASS_TEX_TRANSFORMS;
        if (stage.flags & GR_TEXFLAG_BUMP_ENV) {
            pass->flags |= DX_PASS_PERTURBATION;
            pass->transforms[index] |= DX_TEX_TRANSFORM_PERTURBS;
        }
    }
    pass->coords[index] = VS_TEX_NONE;
    if (stage.slot == GR_STAGE_NO_TEXTURE || !VERIFY(stage.texArray >= GR_COORDS_REFLECT)) return;
    u32 texWord = isGenerated ? GENERATED_COORDS[-1 - stage.texArray] : static_cast<u32>(stage.texArray) & 7;
    if (stage.flags & GR_TEXFLAG_PROCEDURAL_3D_COORDS) texWord |= VS_TEX_PROJECTED;
    if (stage.texTransform != GR_STAGE_NO_TRANSFORM)
        texWord |= stage.flags & DDI_TEXFLAG_PROCEDURAL_3D ? VS_TEX_MATRIX_3D : VS_TEX_MATRIX_2D;
    else if (isGenerated)
        texWord |= VS_TEX_XYZ;
    pass->coords[index] = texWord;
}

static void SetArguments(DxBlockWriter * block, u32 stage, u32 firstState, const StageOp & op, u32 args,
                         const ArgFlags & flags) {
    u32 firstArg = D3DTA_CURRENT, secondArg = D3DTA_CURRENT;
    if (args & flags.texture)
        firstArg = D3DTA_TEXTURE;
    else if (args & flags.diffuse)
        firstArg = D3DTA_DIFFUSE;
    else if (args & flags.factor)
        firstArg = D3DTA_TFACTOR;
    else
        VERIFY(stage);  // the first stage has no previous result
    if (!(args & flags.complement) != !op.invertsFirstArg) firstArg |= D3DTA_COMPLEMENT;

    if (args & flags.diffuse2)
        secondArg = D3DTA_DIFFUSE;
    else if (args & flags.factor2)
        secondArg = D3DTA_TFACTOR;
    if (args & flags.complement2) secondArg |= D3DTA_COMPLEMENT;

    // The states of both arguments follow that of the operation.
    block->Set(firstState, op.d3dOp);
    block->Set(firstState + 1, op.swapsArgs ? secondArg : firstArg);
    block->Set(firstState + 2, op.swapsArgs ? firstArg : secondArg);
}

bool DxStageShader::CompileStage(u32 index, const GrStageDef & stage) {
    if (!VERIFY(stage.colorOp < GR_TEXOPS && stage.alphaOp < GR_TEXOPS)) return false;
    const StageOp & colorOp = TEXTURE_OPS[stage.colorOp];
    const StageOp & alphaOp = TEXTURE_OPS[stage.alphaOp];
    if (colorOp.d3dOp == D3DTOP_DISABLE || alphaOp.d3dOp == D3DTOP_DISABLE) return false;
    const bool usesBumpEnv = stage.colorOp == GR_TEXOP_BUMP_ENV || stage.alphaOp == GR_TEXOP_BUMP_ENV;
    if (usesBumpEnv && m_context->desc.compatFlags & DX_COMPAT_NO_BUMP_ENV) return false;

    DxBlockWriter block = {DX_STATE_STAGE, index};
    SetArguments(&block, index, D3DTSS_COLOROP, colorOp, stage.args, COLOR_ARGS);
    if (stage.alphaOp == GR_TEXOP_KEEP)
        block.Set(D3DTSS_ALPHAOP, D3DTOP_SELECTARG2);
    else
        SetArguments(&block, index, D3DTSS_ALPHAOP, alphaOp, stage.args, ALPHA_ARGS);
    if (stage.slot != GR_STAGE_NO_TEXTURE && stage.flags & GR_TEXFLAG_PROCEDURAL_3D_COORDS)
        block.Set(D3DTSS_TEXTURETRANSFORMFLAGS, D3DTTFF_PROJECTED);
    block.Write(&m_states);
    CompileSampler(index, stage);
    return true;
}

void DxStageShader::CompileSampler(u32 index, const GrStageDef & stage) {
    const u32 caps = m_context->desc.caps;
    const bool isHighQuality = DeviceGetMetric(m_context, GR_METRIC_ANISOTROPIC) == 1;
    const bool usesBumpEnv = stage.colorOp == GR_TEXOP_BUMP_ENV || stage.alphaOp == GR_TEXOP_BUMP_ENV;
    const bool isAnisotropic =
        (isHighQuality || stage.flags & GR_TEXFLAG_ANISOTROPIC) && caps & GR_CAP_ANISOTROPY_4 && !usesBumpEnv;
    const bool isMipLinear = isHighQuality || m_context->isTrilinear || stage.flags & GR_TEXFLAG_MIP_LINEAR;

    DxBlockWriter block = {DX_STATE_SAMPLER, index};
    block.Set(D3DSAMP_MAGFILTER, D3DTEXF_LINEAR);
    block.Set(D3DSAMP_MINFILTER, isAnisotropic ? D3DTEXF_ANISOTROPIC : D3DTEXF_LINEAR);
    if (isAnisotropic) block.Set(D3DSAMP_MAXANISOTROPY, DxAnisotropy(caps));
    block.Set(D3DSAMP_MIPFILTER,
              isMipLinear && !(stage.flags & GR_TEXFLAG_MIP_POINT) ? D3DTEXF_LINEAR : D3DTEXF_POINT);
    if (stage.flags & GR_TEXFLAG_MIP_BIAS_DOWN)
        block.Set(D3DSAMP_MIPMAPLODBIAS, std::bit_cast<u32>(-0.5f));
    else if (stage.flags & GR_TEXFLAG_MIP_BIAS_UP)
        block.Set(D3DSAMP_MIPMAPLODBIAS, std::bit_cast<u32>(0.5f));
    if (stage.slot != GR_STAGE_NO_TEXTURE && stage.flags & GR_TEXFLAG_CLAMP_U)
        block.Set(D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP);
    if (stage.slot != GR_STAGE_NO_TEXTURE && stage.flags & GR_TEXFLAG_CLAMP_V)
        block.Set(D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP);
    block.Write(&m_states);
}

static void SetAlphaTest(DxBlockWriter * block, u32 blend, bool hasHardAlpha) {
    const bool keepsTransparent = blend == GR_TEXOP_LOAD_IF_NOT_ALPHA || blend == GR_TEXOP_BLEND_INV_ALPHA;
    const bool isHardBlend = blend == GR_TEXOP_LOAD_IF_ALPHA || blend == GR_TEXOP_LOAD_IF_NOT_ALPHA;
    const u32 reference = hasHardAlpha ? 0xC0 : isHardBlend ? 0x80 : 1;
    block->Set(D3DRS_ALPHATESTENABLE, 1);
    if (blend == GR_TEXOP_ADD_CURRENT_BY_ALPHA) {
        block->Set(D3DRS_ALPHAFUNC, D3DCMP_GREATEREQUAL);
    } else {
        block->Set(D3DRS_ALPHAFUNC, keepsTransparent ? D3DCMP_LESSEQUAL : D3DCMP_GREATEREQUAL);
        block->Set(D3DRS_ALPHAREF, keepsTransparent ? 255 - reference : reference);
    }
}

void DxStageShader::CompileRenderStates(const GrStageDef & terminator, u32 shaderFlags, bool hasHardAlpha) {
    const BlendOp & blend = BLEND_OPS[terminator.colorOp];
    DxBlockWriter block = {DX_STATE_RENDER};
    if (terminator.colorOp) {
        block.Set(D3DRS_ALPHABLENDENABLE, 1);
        block.Set(D3DRS_SRCBLEND, blend.source);
        block.Set(D3DRS_DESTBLEND, blend.dest);
    }
    if (blend.alphaTest) SetAlphaTest(&block, terminator.colorOp, hasHardAlpha);
    block.Set(D3DRS_CULLMODE, shaderFlags & GR_SHADER_CULL_CCW  ? D3DCULL_CCW
                              : shaderFlags & GR_SHADER_CULL_CW ? D3DCULL_CW
                                                                : D3DCULL_NONE);
    if (shaderFlags & GR_SHADER_STENCIL_INCR)
        block.Set(D3DRS_STENCILPASS, D3DSTENCILOP_INCRSAT);
    else if (shaderFlags & GR_SHADER_STENCIL_DECR)
        block.Set(D3DRS_STENCILPASS, D3DSTENCILOP_DECRSAT);
    else if (shaderFlags & GR_SHADER_STENCIL_TEST)
        block.Set(D3DRS_STENCILFUNC, D3DCMP_LESS);
    else
        block.Set(D3DRS_STENCILPASS, D3DSTENCILOP_REPLACE);
    if (terminator.flags & GR_TEXFLAG_WIREFRAME) block.Set(D3DRS_FILLMODE, D3DFILL_WIREFRAME);
    block.Write(&m_states);
}

void DxStageShader::ApplyStateBlocks(u32 pass) {
    // A block begins with a mask, or two for render states, and has a word for each set bit.
    const u32 * const blocks = m_states.Data() + m_stateOffset[pass];
    const u32 * block = blocks;
    if (m_context->states.appliedPassBlocks == blocks) return;
    for (u32 i = 0; i < m_stageCount[pass]; i++) {
        const u32 stageWords = 1 + std::popcount(block[0]);
        ApplyStageStates(m_context, i, stageWords, block);
        block += stageWords;
        const u32 samplerWords = 1 + std::popcount(block[0]);
        ApplySamplerStates(m_context, i, samplerWords, block);
        block += samplerWords;
    }
    ApplyRenderStates(m_context, 2 + std::popcount(block[0]) + std::popcount(block[1]), block);
    m_context->states.appliedPassBlocks = blocks;
}

void DxStageShader::SetPassStates(u32 passIndex) {
    ApplyStateBlocks(passIndex);
    // Scene (unused), black, grey and white.
    static const u32 FOG_COLORS[] = {0, 0, 0xFF7F7F7F, 0xFFFFFFFF};
    const DxFog & fog = m_context->fog;
    if (fog.isEnabled)
        DxSetFogColor(m_context,
                      m_fogColors[passIndex] == FOG_SCENE ? fog.color : FOG_COLORS[m_fogColors[passIndex]]);
    DxSetPixelShader(m_context, nullptr);
}
