// dx9precompiled.cpp - shaders of materials with their own GPU programs.
//
// One technique of the material file is selected by the quality setting and the device's capabilities. Its programs
// are added to the shader cache, and its samplers get anisotropic filtering if the player has enabled it.
#include "base/rtl/log.h"
#include "engine/gr/dx9/dx9binary.h"
#include "engine/gr/dx9/dx9context.h"
#include <bit>

class DxPrecompiledShader final : public DxShader {
public:
    DxPrecompiledShader(DxDeviceContext * context, u32 shaderId);
    ~DxPrecompiledShader() override;
    bool IsValid() override;
    void SetPassStates(u32 pass) override;

private:
    const Dx9sTechnique * ChooseTechnique(const Dx9sFile & file) const;
    void PreparePass(const Dx9sFile & file, const Dx9sPass & source, const DdiChunk & chunk);
    void PrepareSamplers(const Dx9sFile & file, const Dx9sPass & source, DxPass * pass);

    struct PassData {
        u32 pixelProgram;
        u32 cullMode;
        u32 renderBlockWordCount;  // size of the render-state block, which is followed by one block per sampler
        u32 stateOffset;           // position of the render-state block in m_states
    };
    PassData m_passData[SHADER_MAX_PASSES];
    TArray<u32> m_states;
};

DxShader * DxPrecompiledShaderCreate(DxDeviceContext * context, u32 shaderId) {
    DxPrecompiledShader * shader = new DxPrecompiledShader(context, shaderId);
    if (shader->PassCount()) return shader;
    delete shader;
    return nullptr;
}

DxPrecompiledShader::DxPrecompiledShader(DxDeviceContext * context, u32 shaderId)
    : DxShader(context, shaderId) {
    DdiChunk chunk = {};
    if (!g_ddi.shaderGetChunk(shaderId, DX9S_CHUNK, &chunk) || !chunk.data) return;
    Dx9sFile file;
    if (!Dx9sParse(chunk.data, chunk.bytes, &file)) {
        LogMsg(LOG_ERROR, "Invalid shader data for %u.", shaderId);
        return;
    }
    const Dx9sTechnique * technique = ChooseTechnique(file);
    if (!technique) return;
    for (const Dx9sPass & pass : technique->passes) PreparePass(file, pass, chunk);
}

DxPrecompiledShader::~DxPrecompiledShader() {
    for (u32 i = 0; i < m_passCount; i++) {
        m_context->shaders.cache->ReleaseProgram(m_passData[i].pixelProgram);
        if (m_passes[i].vertexProgram != DX_NO_PROGRAM)
            m_context->shaders.cache->ReleaseProgram(m_passes[i].vertexProgram);
    }
}

// Returns the first technique that the quality setting allows, else the last one that the device supports.
const Dx9sTechnique * DxPrecompiledShader::ChooseTechnique(const Dx9sFile & file) const {
    const DxDeviceDesc & desc = m_context->desc;
    const u32 level = m_context->shaderLevel;
    const Dx9sTechnique * candidate = nullptr;
    if (!level) return nullptr;
    for (const Dx9sTechnique & technique : file.techniques) {
        if (technique.pixelVersion > (desc.pixelShaderVersion & 0xFFFF)) continue;
        if (technique.vertexVersion > (desc.vertexShaderVersion & 0xFFFF)) continue;
        candidate = &technique;
        switch (technique.name[0]) {
        case 'h':  // high quality
            if (level > 2) return candidate;
            break;
        case 'm':  // medium quality
            if (level > 1) return candidate;
            break;
        case 'l': return candidate;  // low quality
        default: LogMsg(LOG_ERROR, "Invalid shader technique name for %u.", m_shaderId); return candidate;
        }
    }
    return candidate;
}

void DxPrecompiledShader::PreparePass(const Dx9sFile & file, const Dx9sPass & source,
                                      const DdiChunk & chunk) {
    DxShaderCache * cache = m_context->shaders.cache;
    DxPass * pass = &m_passes[m_passCount];
    PassData * passData = &m_passData[m_passCount++];
    const u32 flags = chunk.shaderFlags;
    const u32 SUPPORTED_FEATURES = VS_FEATURE_COLOR | VS_FEATURE_DUAL_LIGHTING | VS_FEATURE_FACING |
                                   VS_FEATURE_WRAPPED | VS_FEATURE_HALF_COLOR;

    passData->pixelProgram = cache->AddProgram(file.programs[source.pixelProgram]);
    pass->vertexProgram = source.vertexProgram;
    if (source.vertexProgram != DX_NO_PROGRAM)
        pass->vertexProgram = cache->AddProgram(file.programs[source.vertexProgram]);
    pass->flags = source.flags;
    pass->features = (source.features & SUPPORTED_FEATURES) |
                     (flags & GR_SHADER_COORDS_PROJECTED ? VS_FEATURE_HALF_COLOR : 0);

    pass->coordCount = source.coordCount;
    for (u32 i = 0; i < source.coordCount; i++) {
        const u32 reference = source.transforms[i];
        pass->coords[i] = source.coords[i];
        pass->transforms[i] = DDI_INVALID_ID;
        if (reference != DDI_INVALID_ID && (reference & 0xFF) < chunk.texTransformCount)
            pass->transforms[i] = static_cast<u32>(chunk.texTransforms[reference & 0xFF]) |
                                  (reference & DX_TEX_TRANSFORM_PERTURBS);
    }
    pass->coordsId = cache->InternCoords(pass->coordCount, pass->coords);

    const bool ccw = flags & GR_SHADER_CULL_CCW, cw = flags & GR_SHADER_CULL_CW,
               none = flags & GR_SHADER_CULL_NONE;
    if (ccw || (!cw && !none && source.flags & DX_PASS_CULL_CCW))
        passData->cullMode = D3DCULL_CCW;
    else if (cw || (!none && source.flags & DX_PASS_CULL_CW))
        passData->cullMode = D3DCULL_CW;
    else
        passData->cullMode = D3DCULL_NONE;

    passData->stateOffset = m_states.Count();
    passData->renderBlockWordCount = source.states.count;
    m_states.AddArray(source.states.words, source.states.count);
    PrepareSamplers(file, source, pass);
}

// False: the sampler has deliberately coarse filters. It keeps them, and so do all samplers after it.
static bool TryUseAnisotropicFilter(DxBlockWriter * block, u32 anisotropy) {
    const DxStateBank & bank = block->banks[0];
    auto isSet = [&](u32 state) { return bank.changedMask >> state & 1; };
    if (isSet(D3DSAMP_MINFILTER) && bank.values[D3DSAMP_MINFILTER] == D3DTEXF_POINT) return false;
    if (isSet(D3DSAMP_MIPFILTER) && bank.values[D3DSAMP_MIPFILTER] <= D3DTEXF_POINT) return false;
    if (isSet(D3DSAMP_MAXANISOTROPY) && bank.values[D3DSAMP_MAXANISOTROPY] > anisotropy) return false;
    block->Set(D3DSAMP_MINFILTER, D3DTEXF_ANISOTROPIC);
    block->Set(D3DSAMP_MIPFILTER, D3DTEXF_LINEAR);
    block->Set(D3DSAMP_MAXANISOTROPY, anisotropy);
    return true;
}

void DxPrecompiledShader::PrepareSamplers(const Dx9sFile & file, const Dx9sPass & source, DxPass * pass) {
    const u32 caps = DeviceGetMetric(m_context, GR_METRIC_CAPS);
    bool isAnisotropic = DeviceGetMetric(m_context, GR_METRIC_ANISOTROPIC) == 1 && caps & GR_CAP_ANISOTROPY_4;
    pass->samplerCount = source.samplerCount;
    for (u32 i = 0; i < source.samplerCount; i++) {
        const Dx9sSampler & sampler = file.samplers[source.samplers[i]];
        pass->layers[i] = sampler.layer;
        DxBlockWriter block = {DX_STATE_SAMPLER, i};
        block.banks[0].changedMask = sampler.states.words[0];
        const u32 * value = sampler.states.words + 1;
        for (u32 remainingStates = block.banks[0].changedMask; remainingStates;
             remainingStates &= remainingStates - 1)
            block.banks[0].values[std::countr_zero(remainingStates)] = *value++;
        if (isAnisotropic) isAnisotropic = TryUseAnisotropicFilter(&block, DxAnisotropy(caps));
        block.Write(&m_states);
    }
}

bool DxPrecompiledShader::IsValid() {
    for (u32 i = 0; i < m_passCount; i++) {
        if (!m_context->shaders.cache->IsProgramSupported(m_passData[i].pixelProgram)) return false;
        if (m_passes[i].vertexProgram != DX_NO_PROGRAM &&
            !m_context->shaders.cache->IsProgramSupported(m_passes[i].vertexProgram))
            return false;
    }
    return m_passCount;
}

static u32 ChooseFogColor(u32 passFlags, u32 sceneColor) {
    if (passFlags & DX_PASS_FOG_BLACK) return 0;
    if (passFlags & DX_PASS_FOG_GREY) return 0xFF7F7F7F;
    return passFlags & DX_PASS_FOG_WHITE ? 0xFFFFFFFF : sceneColor;
}

void DxPrecompiledShader::SetPassStates(u32 index) {
    const PassData & passData = m_passData[index];
    DxPass * pass = &m_passes[index];
    const u32 * block = m_states.Data() + passData.stateOffset;
    static const u32 NO_STATES[2] = {};  // a block whose masks select no states
    if (passData.renderBlockWordCount)
        ApplyRenderStates(m_context, passData.renderBlockWordCount, block);
    else
        ApplyRenderStates(m_context, 2, NO_STATES);
    SetRenderStateCached(m_context, D3DRS_CULLMODE, passData.cullMode);
    block += passData.renderBlockWordCount;

    for (u32 i = 0; i < pass->samplerCount; i++) {
        const bool isProjected =
            i < pass->coordCount && pass->coords[i] != VS_TEX_NONE && pass->coords[i] & VS_TEX_PROJECTED;
        const u32 PROJECTED_STATE[] = {1u << D3DTSS_TEXTURETRANSFORMFLAGS, D3DTTFF_PROJECTED};
        ApplyStageStates(m_context, i, isProjected ? 2 : 1, isProjected ? PROJECTED_STATE : NO_STATES);
        const u32 wordCount = 1 + std::popcount(block[0]);
        ApplySamplerStates(m_context, i, wordCount, block);
        block += wordCount;
    }
    const DxPixelShader * pixel = m_context->shaders.cache->GetPixelShader(passData.pixelProgram);
    pass->pixelConstants = &pixel->constants;
    DxSetPixelShader(m_context, pixel->shader);
    if (m_context->fog.isEnabled) DxSetFogColor(m_context, ChooseFogColor(pass->flags, m_context->fog.color));
}
