// dx9const.h - constants of vertex and pixel programs.
//
// Programs name scene values ("grView"); a draw loads those that its programs read. The registers are
// remembered here, and what a register already holds is not sent again. The bones, from
// SHADER_MAX_VS_CONST on, change with every draw and always go to the device.
#pragma once
#include "engine/gr/dx9/dx9shadergen.h"

struct DxDeviceContext;

const u32 DX_PS_CONSTANTS = 8;  // pixel registers that are remembered

struct DxConstantShadow {
    f32 vertex[SHADER_MAX_VS_CONST][4];
    f32 pixel[DX_PS_CONSTANTS][4];
};

u32 ShaderConstantIndex(const char * name);  // EDxConstant; DX_CONSTS for any other name

void SetVsConstant(DxDeviceContext * context, u32 first, const f32 value[4]);
void SetVsConstants(DxDeviceContext * context, u32 first, const f32 * values, u32 count);  // of 4 floats
void SetPsConstant(DxDeviceContext * context, u32 first, const f32 value[4]);
void DxConstantsReset(DxDeviceContext * context);  // sends what is remembered
