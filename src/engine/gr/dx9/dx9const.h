// dx9const.h - constant registers of vertex and pixel programs.
//
// Programs refer to scene constants by name ("grView"). A draw loads those that its programs read. A copy of the
// registers is kept here, to skip values that have not changed. Bones, from register SHADER_MAX_VS_CONST on, change
// with every draw and are always sent.
#pragma once
#include "engine/gr/dx9/dx9shadergen.h"

struct DxDeviceContext;

const u32 DX_PS_CONSTANTS = 8;  // pixel registers that are cached

struct DxConstantCache {
    f32 vertex[SHADER_MAX_VS_CONST][4];
    f32 pixel[DX_PS_CONSTANTS][4];
};

u32 ShaderConstantIndex(const char * name);  // EDxConstant; DX_CONSTS: not a scene constant

void SetVsConstant(DxDeviceContext * context, u32 reg, const f32 value[4]);
void SetVsConstants(DxDeviceContext * context, u32 firstRegister, const f32 * values, u32 registerCount);
void SetPsConstant(DxDeviceContext * context, u32 reg, const f32 value[4]);
void DxConstantsReset(DxDeviceContext * context);  // sends all cached values
