// dx9draw.h - executes draw batches.
//
// The draws of a batch first become a linked list, and their buffers are prepared. Draws that may be reordered are
// grouped by vertex format. Then the list is drawn in runs with the same shader. If a shader has several passes, each
// pass draws the complete run before the next pass begins.
//
// DxSelectedState is a cache of the device's state, so that draws only send differences. Code that sets such a state
// directly must invalidate the cache (DrawForgetVertexFormat).
#pragma once
#include "engine/gr/ddi.h"
#include "engine/gr/dx9/dx9matrix.h"
#include "host/device/device.h"

struct DxDeviceContext;

const u32 DX_MAX_LIGHTS = 8;  // per draw, for directional and for omni lights

struct DxLight {  // a light slot, in the layout of the shader constants
    GrLightType type;
    f32 positionOrDirection[4];  // omni lights: w = range / 32
    f32 color[4];                // omni lights: w = range
    f32 ambient[4];
};

struct DxSelectedState {
    // Render states
    u32 colorWriteMask;
    u32 textureFactor;
    f32 depthBias;
    u32 zFunc;
    u32 zWrite;
    u32 zEnable;
    u32 fogFlags;  // GR_MATERIAL_NO_FOG and GR_MATERIAL_NO_MULTISAMPLE

    // Programs and buffers
    u32 vertexFormat;
    IDirect3DPixelShader9 * pixelShader;
    IDirect3DVertexShader9 * vertexShader;
    IDirect3DVertexBuffer9 * vertexBuffer;
    u32 vertexStride;
    IDirect3DIndexBuffer9 * indexBuffer;

    // Transform state, and its matrices
    u32 transformId;
    f32 cameraPosition[4];
    DxMatrix view;
    DxMatrix projection;
    DxMatrix viewProj;
};

DdiResult DrawBatchExecute(DxDeviceContext * context, const DdiCmdBatch & batch);
void DrawUnbind(DxDeviceContext * context);                  // call after the last of several batches
void DrawSelectedReset(DxDeviceContext * context);           // call when the device has its default states
void DrawSetPlainStates(DxDeviceContext * context);          // writes all colours, no depth, no fog
void DrawForgetVertexFormat(DxDeviceContext * context);      // call after setting it directly
bool DxSetVertexFormat(DxDeviceContext * context, u32 fvf);  // false: failed
