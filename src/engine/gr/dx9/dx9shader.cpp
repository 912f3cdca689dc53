/*
 * Creates material shaders on demand, applies their passes, and picks a vertex program for each
 * draw. ShaderBeginPass goes through ShaderGet, so a shader needs no separate load step. The pass
 * that it returns is handed to ShaderApplyForDraw, which combines it with the draw's inputs into a
 * key for the shader cache. ShaderStateReset must run before that, since it creates the cache.
 * Both program setters compare with selectedState to leave out redundant device calls.
 */
#include "engine/gr/dx9/dx9shader.h"
#include "engine/gr/dx9/dx9context.h"

DxShader * ShaderGet(DxDeviceContext * context, u32 shaderId) {
    DxShader ** slot = DxGetSlot(&context->shaders.shaderArray, shaderId);
    if (!slot) return nullptr;
    if (*slot) return *slot;
    DxShader * shader = nullptr;
    if (g_ddi.shaderIsBinary(shaderId)) shader = DxPrecompiledShaderCreate(context, shaderId);
    // Also reached for a binary id whose precompiled shader could not be created.
    if (!shader) shader = DxStageShaderCreate(context, shaderId);
    context->shaders.shaderArray[shaderId] = shader;
    g_ddi.idMarkResident(context->deviceId, DDI_ID_SHADER, shaderId);
    return shader;
}

DdiResult ShaderValidate(DxDeviceContext * context, u32 shaderId) {
    DxShader * shader = ShaderGet(context, shaderId);
    return shader && shader->IsValid() ? DDI_OK : DDI_NOT_POSSIBLE;
}

void ShaderFree(DxDeviceContext * context, u32 shaderId) {
    TArray<DxShader *> & shaders = context->shaders.shaderArray;
    // The slot becomes null, so the next ShaderGet for this id creates the shader anew. Ids beyond
    // the array have nothing to free.
    if (shaderId < shaders.Count()) delete std::exchange(shaders[shaderId], nullptr);
}

void ShaderDestroyAll(DxDeviceContext * context) {
    for (DxShader *& shader : context->shaders.shaderArray) delete std::exchange(shader, nullptr);
    // selectedState must not keep a pointer to a deleted program. A new program at the same
    // address would compare as equal, and the setter would skip the device call.
    DxSetVertexShader(context, nullptr);
    DxSetPixelShader(context, nullptr);
    delete std::exchange(context->shaders.cache, nullptr);
}

void ShaderStateReset(DxDeviceContext * context) {
    if (!context->shaders.cache) context->shaders.cache = new DxShaderCache(context->device);
    DxStatesReset(context);
    DxConstantsReset(context);
}

const DxPass * ShaderBeginPass(DxDeviceContext * context, u32 shaderId, u32 passIndex, bool * isLastPass) {
    DxShader * shader = ShaderGet(context, shaderId);
    if (!shader || passIndex >= shader->PassCount()) return nullptr;
    *isLastPass = passIndex + 1 == shader->PassCount();
    shader->SetPassStates(passIndex);
    return shader->Pass(passIndex);
}

static u32 ChooseHazeMode(const DxDeviceContext * context, u32 drawFlags) {
    if (!context->fog.isEnabled || drawFlags & GR_MATERIAL_NO_FOG) return VS_HAZE_NONE;
    return context->fog.isHeightFogEnabled ? VS_HAZE_HEIGHT : VS_HAZE_DISTANCE;
}

// The key has three bits for the number of directional and of omni lights.
static DxVertexKey MakeVertexKey(const DxDeviceContext * context, const DxPass & pass,
                                 const DxDrawInputs & draw) {
    DxVertexKey key;
    // A pass with its own program is keyed by that program alone. Draws that differ only in
    // lights, haze or format then share one cache entry.
    if (pass.vertexProgram != DX_NO_PROGRAM) {
        key.vertexProgram = pass.vertexProgram;
        return key;
    }
    constexpr u32 MAX_LIGHTS = 7;
    const u32 wrappedFeature = draw.drawFlags & GR_MATERIAL_WRAPPED_LIGHT ? VS_FEATURE_WRAPPED : 0;
    // Larger counts would spill into the neighbouring bits: 8 directional lights alone would read
    // as 0 directional lights and 1 omni light.
    key.keyWord = VsKeyWord(std::min(draw.dirLights, MAX_LIGHTS), std::min(draw.omniLights, MAX_LIGHTS),
                            ChooseHazeMode(context, draw.drawFlags), pass.features | wrappedFeature);
    key.format = draw.format;
    key.coords = pass.coordsId;
    return key;
}

const DxVertexShader * ShaderApplyForDraw(DxDeviceContext * context, const DxPass & pass,
                                          const DxDrawInputs & draw) {
    const DxVertexShader * shader =
        context->shaders.cache->GetVertexShader(MakeVertexKey(context, pass, draw), context->maxBones);
    DxSetVertexShader(context, shader->shader);
    if (!shader->shader) return nullptr;
    if (context->selectedState.vertexFormat != draw.format && !DxSetVertexFormat(context, draw.format))
        return nullptr;
    return shader;
}

void DxSetPixelShader(DxDeviceContext * context, IDirect3DPixelShader9 * shader) {
    if (context->selectedState.pixelShader == shader) return;
    context->selectedState.pixelShader = shader;
    DxCheck(context->device->SetPixelShader(shader));
}

void DxSetVertexShader(DxDeviceContext * context, IDirect3DVertexShader9 * shader) {
    if (context->selectedState.vertexShader == shader) return;
    context->selectedState.vertexShader = shader;
    DxCheck(context->device->SetVertexShader(shader));
}
