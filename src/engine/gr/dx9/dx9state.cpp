#include "engine/gr/dx9/dx9state.h"
#include "engine/gr/dx9/dx9context.h"
#include <bit>

namespace {
struct StateDefault {
    u32 state;
    u32 value;
};
}  // namespace

static constexpr u32 FIRST_STAGE = 0;

static const StateDefault RENDER_DEFAULTS[] = {
    {D3DRS_FILLMODE, D3DFILL_SOLID},
    {D3DRS_ALPHATESTENABLE, 0},
    {D3DRS_SRCBLEND, D3DBLEND_ONE},
    {D3DRS_DESTBLEND, D3DBLEND_ZERO},
    {D3DRS_CULLMODE, D3DCULL_CCW},
    {D3DRS_ALPHAREF, 0},
    {D3DRS_ALPHAFUNC, D3DCMP_ALWAYS},
    {D3DRS_ALPHABLENDENABLE, 0},
    {D3DRS_FOGCOLOR, 0},
    {D3DRS_STENCILPASS, D3DSTENCILOP_KEEP},
    {D3DRS_STENCILFUNC, D3DCMP_ALWAYS},
};

static const StateDefault SAMPLER_DEFAULTS[] = {
    {D3DSAMP_ADDRESSU, D3DTADDRESS_WRAP}, {D3DSAMP_ADDRESSV, D3DTADDRESS_WRAP},
    {D3DSAMP_MAGFILTER, D3DTEXF_POINT},   {D3DSAMP_MINFILTER, D3DTEXF_POINT},
    {D3DSAMP_MIPFILTER, D3DTEXF_NONE},    {D3DSAMP_MIPMAPLODBIAS, 0},
    {D3DSAMP_MAXANISOTROPY, 1},
};

static const StateDefault STAGE_DEFAULTS[] = {
    // for stage 0; other stages: see DxGetStateDefault
    {D3DTSS_COLOROP, D3DTOP_MODULATE}, {D3DTSS_COLORARG1, D3DTA_TEXTURE},
    {D3DTSS_COLORARG2, D3DTA_CURRENT}, {D3DTSS_ALPHAOP, D3DTOP_SELECTARG1},
    {D3DTSS_ALPHAARG1, D3DTA_TEXTURE}, {D3DTSS_ALPHAARG2, D3DTA_CURRENT},
    {D3DTSS_BUMPENVMAT00, 0},          {D3DTSS_BUMPENVMAT01, 0},
    {D3DTSS_BUMPENVMAT10, 0},          {D3DTSS_BUMPENVMAT11, 0},
    {D3DTSS_TEXCOORDINDEX, 0},         {D3DTSS_TEXTURETRANSFORMFLAGS, D3DTTFF_DISABLE},
};

// Defaults indexed by state number, for speed.
struct DefaultTable {
    u32 values[64];
    template <usize N>
    explicit constexpr DefaultTable(const StateDefault (&rows)[N]) : values() {
        for (u32 & value : values) value = DX_NO_DEFAULT;
        for (const StateDefault & row : rows) values[row.state] = row.value;
    }
};
static const DefaultTable s_defaults[] = {DefaultTable(RENDER_DEFAULTS), DefaultTable(SAMPLER_DEFAULTS),
                                          DefaultTable(STAGE_DEFAULTS)};

u32 DxGetStateDefault(EDxStateKind kind, u32 stage, u32 state) {
    // Stages after the first are disabled, and use the set with their number.
    if (kind == DX_STATE_STAGE && stage) {
        if (state == D3DTSS_COLOROP || state == D3DTSS_ALPHAOP) return D3DTOP_DISABLE;
        if (state == D3DTSS_TEXCOORDINDEX) return stage;
    }
    return state < 64 ? s_defaults[kind].values[state] : DX_NO_DEFAULT;
}

static u32 GetMaskCount(EDxStateKind kind) { return kind == DX_STATE_RENDER ? 2 : 1; }

bool DxBlockIsValid(EDxStateKind kind, u32 wordCount, const u32 * block) {
    const u32 maskCount = GetMaskCount(kind);
    if (wordCount < maskCount) return false;
    u32 valueCount = 0;
    for (u32 i = 0; i < maskCount; i++) {
        for (u32 mask = block[i]; mask; mask &= mask - 1)
            if (DxGetStateDefault(kind, FIRST_STAGE, i * 32 + std::countr_zero(mask)) == DX_NO_DEFAULT)
                return false;
        valueCount += std::popcount(block[i]);
    }
    return wordCount == maskCount + valueCount;
}

void DxBlockWriter::Write(TArray<u32> * words) const {
    const u32 maskCount = GetMaskCount(kind);
    for (u32 i = 0; i < maskCount; i++) words->Add(banks[i].changedMask);
    for (u32 i = 0; i < maskCount; i++)
        for (u32 mask = banks[i].changedMask; mask; mask &= mask - 1)
            words->Add(banks[i].values[std::countr_zero(mask)]);
}

//===== Applying blocks =====

static void SendState(DxDeviceContext * context, EDxStateKind kind, u32 stage, u32 state, u32 value) {
    HRESULT result = D3D_OK;
    switch (kind) {
    case DX_STATE_RENDER: result = context->device->SetRenderState(state, value); break;
    case DX_STATE_SAMPLER: result = context->device->SetSamplerState(stage, state, value); break;
    case DX_STATE_STAGE: result = context->device->SetTextureStageState(stage, state, value); break;
    }
    DxCheck(result);
}

static void SetBankState(DxDeviceContext * context, EDxStateKind kind, u32 stage, DxStateBank * bank,
                         u32 bankIndex, u32 bit, u32 value) {
    if (bank->values[bit] == value) return;
    bank->values[bit] = value;
    SendState(context, kind, stage, bankIndex * 32 + bit, value);
}

static void ApplyStateBlock(DxDeviceContext * context, EDxStateKind kind, u32 stage, DxStateBank * banks,
                            u32 wordCount, const u32 * block) {
    const u32 maskCount = GetMaskCount(kind);
    context->states.appliedPassBlocks = nullptr;
    if (!VERIFY(wordCount >= maskCount)) return;
    for (u32 i = 0; i < maskCount; i++) {
        for (u32 statesToReset = banks[i].changedMask & ~block[i]; statesToReset;
             statesToReset &= statesToReset - 1) {
            const u32 bit = std::countr_zero(statesToReset);
            SetBankState(context, kind, stage, &banks[i], i, bit,
                         DxGetStateDefault(kind, stage, i * 32 + bit));
        }
    }
    const u32 * value = block + maskCount;
    const u32 * end = block + wordCount;
    for (u32 i = 0; i < maskCount; i++) {
        banks[i].changedMask = block[i];
        for (u32 statesToSet = block[i]; statesToSet; statesToSet &= statesToSet - 1) {
            if (!VERIFY(value != end)) return;
            SetBankState(context, kind, stage, &banks[i], i, std::countr_zero(statesToSet), *value++);
        }
    }
    VERIFY(value == end);
}

void ApplyRenderStates(DxDeviceContext * context, u32 wordCount, const u32 * block) {
    ApplyStateBlock(context, DX_STATE_RENDER, 0, context->states.render, wordCount, block);
}

void ApplySamplerStates(DxDeviceContext * context, u32 stage, u32 wordCount, const u32 * block) {
    if (!VERIFY(stage < SHADER_MAX_STAGES)) return;
    ApplyStateBlock(context, DX_STATE_SAMPLER, stage, &context->states.samplers[stage], wordCount, block);
}

void ApplyStageStates(DxDeviceContext * context, u32 stage, u32 wordCount, const u32 * block) {
    if (!VERIFY(stage < SHADER_MAX_STAGES)) return;
    ApplyStateBlock(context, DX_STATE_STAGE, stage, &context->states.stages[stage], wordCount, block);
}

static void SetCachedState(DxDeviceContext * context, EDxStateKind kind, u32 stage, DxStateBank * banks,
                           u32 state, u32 value) {
    context->states.appliedPassBlocks = nullptr;
    DxStateBank * bank = &banks[state / 32];
    const u32 mask = 1u << (state % 32);
    if (value == DxGetStateDefault(kind, stage, state))
        bank->changedMask &= ~mask;
    else
        bank->changedMask |= mask;
    SetBankState(context, kind, stage, bank, state / 32, state % 32, value);
}

void SetRenderStateCached(DxDeviceContext * context, u32 state, u32 value) {
    if (VERIFY(state < SHADER_RS_COUNT))
        SetCachedState(context, DX_STATE_RENDER, 0, context->states.render, state, value);
}

void SetStageStateCached(DxDeviceContext * context, u32 stage, u32 state, u32 value) {
    if (!VERIFY(stage < SHADER_MAX_STAGES && state < SHADER_TSS_COUNT)) return;
    SetCachedState(context, DX_STATE_STAGE, stage, &context->states.stages[stage], state, value);
}

void DxSetFogColor(DxDeviceContext * context, u32 argb) {
    SetBankState(context, DX_STATE_RENDER, 0, &context->states.render[D3DRS_FOGCOLOR / 32],
                 D3DRS_FOGCOLOR / 32, D3DRS_FOGCOLOR % 32, argb);
}

//===== Reset =====

template <usize N>
static void SendDefaultStates(DxDeviceContext * context, EDxStateKind kind, u32 stage, DxStateBank * banks,
                              const StateDefault (&rows)[N]) {
    for (const StateDefault & row : rows) {
        const u32 value = DxGetStateDefault(kind, stage, row.state);
        if (banks) banks[row.state / 32].values[row.state % 32] = value;
        SendState(context, kind, stage, row.state, value);
    }
}

void DxStatesReset(DxDeviceContext * context) {
    DxStates * states = &context->states;
    *states = {};
    SendDefaultStates(context, DX_STATE_RENDER, FIRST_STAGE, states->render, RENDER_DEFAULTS);
    for (u32 i = 0; i < DX_DEVICE_STAGES; i++) {
        const bool isCached = i < SHADER_MAX_STAGES;
        SendDefaultStates(context, DX_STATE_SAMPLER, i, isCached ? &states->samplers[i] : nullptr,
                          SAMPLER_DEFAULTS);
        SendDefaultStates(context, DX_STATE_STAGE, i, isCached ? &states->stages[i] : nullptr,
                          STAGE_DEFAULTS);
    }
    if (!context->hasStencilBuffer) return;
    DxCheck(context->device->SetRenderState(D3DRS_STENCILENABLE, 1));
    DxCheck(context->device->SetRenderState(D3DRS_STENCILREF, 0));
    DxCheck(context->device->SetRenderState(D3DRS_STENCILMASK, 0xFFFFFFFF));
    DxCheck(context->device->SetRenderState(D3DRS_STENCILWRITEMASK, 0xFFFFFFFF));
}

void ShaderPlainState(DxDeviceContext * context) {
    DxSetPixelShader(context, nullptr);
    DxBlockWriter renderBlock = {DX_STATE_RENDER};
    renderBlock.Set(D3DRS_SRCBLEND, D3DBLEND_SRCALPHA);
    renderBlock.Set(D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA);
    renderBlock.Set(D3DRS_ALPHABLENDENABLE, 1);
    DxBlockWriter stageBlock = {DX_STATE_STAGE};
    stageBlock.Set(D3DTSS_COLORARG2, D3DTA_DIFFUSE);
    stageBlock.Set(D3DTSS_ALPHAOP, D3DTOP_MODULATE);

    TArray<u32> blockWords;
    renderBlock.Write(&blockWords);
    ApplyRenderStates(context, blockWords.Count(), blockWords.Data());
    blockWords.Clear();
    stageBlock.Write(&blockWords);
    ApplyStageStates(context, FIRST_STAGE, blockWords.Count(), blockWords.Data());
    constexpr u32 EMPTY_BLOCK_WORDS = 1;
    const u32 emptyBlock = 0;
    ApplySamplerStates(context, FIRST_STAGE, EMPTY_BLOCK_WORDS, &emptyBlock);
    for (u32 i = 1; i < SHADER_MAX_STAGES; i++) ApplyStageStates(context, i, EMPTY_BLOCK_WORDS, &emptyBlock);
}
