#include "engine/gr/dx9/dx9const.h"
#include "engine/gr/dx9/dx9context.h"
#include <string_view>

struct ConstantName {
    std::string_view name;
    u32 index;
};

// Scene constants. Those of the second table are arrays of eight with the index in the name, such as "grTexTrans3".
static constexpr ConstantName CONSTANT_NAMES[] = {
    {"grProjection", DX_CONST_PROJECTION},      {"grView", DX_CONST_VIEW},
    {"grViewProj", DX_CONST_VIEW_PROJ},         {"grWorld", DX_CONST_WORLD},
    {"grWorldView", DX_CONST_WORLD_VIEW},       {"grWorldViewProj", DX_CONST_WORLD_VIEW_PROJ},
    {"grLightAmbient", DX_CONST_LIGHT_AMBIENT}, {"grCameraPosition", DX_CONST_CAMERA_POSITION},
    {"grModelColor", DX_CONST_MODEL_COLOR},     {"grTime", DX_CONST_TIME},
    {"grHazeColor", DX_CONST_HAZE_COLOR},       {"grHazeHeight", DX_CONST_HAZE_HEIGHT},
    {"grHazeParams", DX_CONST_HAZE_PARAMS},     {"grBones", DX_CONST_BONES},
};
static constexpr ConstantName INDEXED_CONSTANT_NAMES[] = {
    {"grLightDirDiffuse", DX_CONST_LIGHT_DIR_DIFFUSE},
    {"grLightDirDir", DX_CONST_LIGHT_DIR_DIR},
    {"grLightPtDiffuse", DX_CONST_LIGHT_PT_DIFFUSE},
    {"grLightPtPos", DX_CONST_LIGHT_PT_POS},
    {"grTexTrans", DX_CONST_TEX_TRANS},
};

// Linear search: only called when a shader is created.
u32 ShaderConstantIndex(const char * name) {
    const std::string_view text(name);
    for (const ConstantName & row : CONSTANT_NAMES)
        if (text == row.name) return row.index;
    for (const ConstantName & row : INDEXED_CONSTANT_NAMES) {
        if (text.size() != row.name.size() + 1 || !text.starts_with(row.name)) continue;
        if (text.back() >= '0' && text.back() <= '7') return row.index + static_cast<u32>(text.back() - '0');
    }
    return DX_CONSTS;  // not a built-in constant
}

void SetVsConstant(DxDeviceContext * context, u32 reg, const f32 value[4]) {
    SetVsConstants(context, reg, value, 1);
}

// Copies the values to the cache. False: they have not changed.
static bool CacheConstantsIfChanged(f32 (*cache)[4], const f32 * values, u32 count) {
    __m128i differs = _mm_setzero_si128();
    for (u32 i = 0; i < count; i++) {
        __m128i * cached = reinterpret_cast<__m128i *>(cache[i]);
        const __m128i value = _mm_loadu_si128(reinterpret_cast<const __m128i *>(values) + i);
        differs = _mm_or_si128(differs, _mm_xor_si128(_mm_loadu_si128(cached), value));
        _mm_storeu_si128(cached, value);
    }
    return !_mm_testz_si128(differs, differs);
}

void SetVsConstants(DxDeviceContext * context, u32 firstRegister, const f32 * values, u32 registerCount) {
    if (firstRegister < SHADER_MAX_VS_CONST) {
        const u32 cachedCount = std::min(registerCount, SHADER_MAX_VS_CONST - firstRegister);
        if (!CacheConstantsIfChanged(&context->constants.vertex[firstRegister], values, cachedCount) &&
            cachedCount == registerCount)
            return;
    }
    DxCheck(context->device->SetVertexShaderConstantF(firstRegister, values, registerCount));
}

void SetPsConstant(DxDeviceContext * context, u32 registerIndex, const f32 value[4]) {
    if (registerIndex < DX_PS_CONSTANTS) {
        if (!CacheConstantsIfChanged(&context->constants.pixel[registerIndex], value, 1)) return;
    }
    DxCheck(context->device->SetPixelShaderConstantF(registerIndex, value, 1));
}

void DxConstantsReset(DxDeviceContext * context) {
    DxCheck(context->device->SetPixelShaderConstantF(0, context->constants.pixel[0], DX_PS_CONSTANTS));
    DxCheck(context->device->SetVertexShaderConstantF(0, context->constants.vertex[0], SHADER_MAX_VS_CONST));
}
