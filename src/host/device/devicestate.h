// devicestate.h - all states of a device, with the defaults set by creation and Reset.
#pragma once
#include "host/device/device.h"

constexpr u32 DEVICE_STAGES = 8;
constexpr u32 DEVICE_SAMPLERS = 8;
constexpr u32 DEVICE_VERTEX_CONSTANTS = 256;
constexpr u32 DEVICE_PIXEL_CONSTANTS = 32;
// Integer and boolean constants of vertex shaders, for flow control.
constexpr u32 DEVICE_FLOW_CONSTANTS = 16;

struct DeviceState {
    u32 renderStates[D3DRS_COUNT];
    u32 samplerStates[DEVICE_SAMPLERS][D3DSAMP_COUNT];
    u32 stageStates[DEVICE_STAGES][D3DTSS_COUNT];
    D3DVIEWPORT9 viewport;
    f32 vertexConstants[DEVICE_VERTEX_CONSTANTS][4];
    i32 vertexIntConstants[DEVICE_FLOW_CONSTANTS][4];
    i32 vertexBoolConstants[DEVICE_FLOW_CONSTANTS];
    f32 pixelConstants[DEVICE_PIXEL_CONSTANTS][4];
};

void DeviceStateReset(DeviceState * state, bool hasDepthBuffer);  // does not change the viewport
