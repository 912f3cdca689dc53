#include "engine/gr/dx9/dx9const.h"
#include "engine/gr/dx9/dx9context.h"
#include <string_view>

struct ConstantName {
    std::string_view name;
    u32 index;
};

// The rows of eight follow one another: "grTexTrans3" is the fourth of its row.
static constexpr ConstantName NAMES[] = {
    {"grProjection", DX_CONST_PROJECTION},      {"grView", DX_CONST_VIEW},
    {"grViewProj", DX_CONST_VIEW_PROJ},         {"grWorld", DX_CONST_WORLD},
    {"grWorldView", DX_CONST_WORLD_VIEW},       {"grWorldViewProj", DX_CONST_WORLD_VIEW_PROJ},
    {"grLightAmbient", DX_CONST_LIGHT_AMBIENT}, {"grCameraPosition", DX_CONST_CAMERA_POSITION},
    {"grModelColor", DX_CONST_MODEL_COLOR},     {"grTime", DX_CONST_TIME},
    {"grHazeColor", DX_CONST_HAZE_COLOR},       {"grHazeHeight", DX_CONST_HAZE_HEIGHT},
    {"grHazeParams", DX_CONST_HAZE_PARAMS},     {"grBones", DX_CONST_BONES},
};
static constexpr ConstantName ROWS[] = {
    {"grLightDirDiffuse", DX_CONST_LIGHT_DIR_DIFFUSE},
    {"grLightDirDir", DX_CONST_LIGHT_DIR_DIR},
    {"grLightPtDiffuse", DX_CONST_LIGHT_PT_DIFFUSE},
    {"grLightPtPos", DX_CONST_LIGHT_PT_POS},
    {"grTexTrans", DX_CONST_TEX_TRANS},
};

// Asked only while a shader is made, so that a plain search does.
u32 ShaderConstantIndex(const char * name) {
    const std::string_view text(name);
    for (const ConstantName & row : NAMES)
        if (text == row.name) return row.index;
    for (const ConstantName & row : ROWS) {
        if (text.size() != row.name.size() + 1 || !text.starts_with(row.name)) continue;
        if (text.back() >= '0' && text.back() <= '7') return row.index + static_cast<u32>(text.back() - '0');
    }
    return DX_CONSTS;
}

void SetVsConstant(DxDeviceContext * context, u32 first, const f32 value[4]) {
    SetVsConstants(context, first, value, 1);
}

// Takes the values over; false: they were there already.
static bool Remember(f32 (*shadow)[4], const f32 * values, u32 count) {
    __m128i differs = _mm_setzero_si128();
    for (u32 i = 0; i < count; i++) {
        __m128i * held = reinterpret_cast<__m128i *>(shadow[i]);
        const __m128i value = _mm_loadu_si128(reinterpret_cast<const __m128i *>(values) + i);
        differs = _mm_or_si128(differs, _mm_xor_si128(_mm_loadu_si128(held), value));
        _mm_storeu_si128(held, value);
    }
    return !_mm_testz_si128(differs, differs);
}

void SetVsConstants(DxDeviceContext * context, u32 first, const f32 * values, u32 count) {
    if (first < SHADER_MAX_VS_CONST) {
        const u32 shadowed = std::min(count, SHADER_MAX_VS_CONST - first);
        if (!Remember(&context->constants.vertex[first], values, shadowed) && shadowed == count) return;
    }
    DxReport(context->device->SetVertexShaderConstantF(first, values, count));
}

void SetPsConstant(DxDeviceContext * context, u32 first, const f32 value[4]) {
    if (first < DX_PS_CONSTANTS) {
        if (!Remember(&context->constants.pixel[first], value, 1)) return;
    }
    DxReport(context->device->SetPixelShaderConstantF(first, value, 1));
}

void DxConstantsReset(DxDeviceContext * context) {
    DxReport(context->device->SetPixelShaderConstantF(0, context->constants.pixel[0], DX_PS_CONSTANTS));
    DxReport(context->device->SetVertexShaderConstantF(0, context->constants.vertex[0], SHADER_MAX_VS_CONST));
}
