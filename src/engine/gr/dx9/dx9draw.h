// dx9draw.h - draw batches: a list of the core's model parts becomes draws of the device.
//
// The records of a batch are first made into a chain of draws whose buffers are ready. Draws that may
// change places are put together by vertex format. The chain is then walked in runs of one material: a
// material with several passes draws its whole run with the first, then the whole run with the next.
//
// DxSelected remembers what the device holds, from batch to batch, so that a draw sends only what
// differs. Whoever sets one of these things past it says so (DrawForgetVertexFormat).
#pragma once
#include "engine/gr/ddi.h"
#include "engine/gr/dx9/dx9matrix.h"
#include "host/device/device.h"

struct DxDeviceContext;

const u32 DX_MAX_LIGHTS = 8;  // of one kind, for one draw

struct DxLight {  // a slot, as programs read it
    GrLightType type;
    f32 place[4];  // direction; position and range / 32
    f32 color[4];  // of omni lights with the range
    f32 ambient[4];
};

struct DxSelected {
    // states
    u32 colorWriteMask;
    u32 textureFactor;
    f32 depthBias;
    u32 zFunc;
    u32 zWrite;
    u32 zEnable;
    u32 fogFlags;  // GR_MATERIAL_NO_FOG and GR_MATERIAL_NO_MULTISAMPLE, as the device has them

    // programs and buffers
    u32 vertexFormat;
    IDirect3DPixelShader9 * pixelShader;
    IDirect3DVertexShader9 * vertexShader;
    IDirect3DVertexBuffer9 * vertexBuffer;
    u32 vertexStride;
    IDirect3DIndexBuffer9 * indexBuffer;

    // the transform state, and what follows from it
    u32 transformId;
    f32 cameraPosition[4];
    DxMatrix view;
    DxMatrix projection;
    DxMatrix viewProj;
};

DdiResult DrawBatchExecute(DxDeviceContext * context, const DdiCmdBatch & batch);
void DrawUnbind(DxDeviceContext * context);                  // behind the last batch of a row
void DrawSelectedReset(DxDeviceContext * context);           // the device has its default state
void DrawPlainState(DxDeviceContext * context);              // all colours, no depth, no fog
void DrawForgetVertexFormat(DxDeviceContext * context);      // somebody else has set it
bool DxSetVertexFormat(DxDeviceContext * context, u32 fvf);  // false: the device still has another
