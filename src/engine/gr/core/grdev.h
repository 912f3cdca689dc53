// grdev.h - graphics devices: each draws to a window, which may be hidden.
//
// A device owns the command queues to its back end, and the settings of its three display modes. Functions take null
// for the default device, which is the first one created.
//
// A frame begins with the first drawing function, and ends with GrDeviceEndFrame, which presents it. It consists of
// sub-frames, which also begin with the first drawing function. A sub-frame ends with GrDeviceEndSubFrame, with the
// frame, or when the back buffer becomes the render target again. Its end sends the command queues, and releases its
// models and lights. Functions that need an answer from the back end do nothing inside a sub-frame.
//
// Settings take effect when the next sub-frame begins, or with GrDeviceValidate.
//
// All calls must come from the thread that created the first device.
#pragma once
#include "engine/gr/ddi.h"
#include "engine/gr/grhandle.h"

class GrTexture;

// --- Devices --------------------------------------------------------------------------------------

enum GrInterface : u32 {
    GR_INTERFACE_BEST,  // the best one available
    GR_INTERFACE_DX9,
    GR_INTERFACE_STUB,  // no back end: every command returns DDI_NOT_POSSIBLE
    GR_INTERFACES,
};

// Copies the settings of `source`, if not null.
HGrDevice GrDeviceCreate(GrInterface interfaceId, u32 adapter = 0, HGrDevice source = nullptr);
void GrDeviceSetDefault(HGrDevice device);
constexpr HGrDevice GR_DEFAULT_DEVICE = nullptr;  // for all functions below
bool GrDeviceIsCreated();
u32 IGrDeviceGetCount();
u32 GrDeviceGetDefaultId();  // or DDI_INVALID_ID
GrInterface GrDeviceGetInterface(HGrDevice device);
u32 GrDeviceGetResetCount(HGrDevice device);  // a change means that the content of render targets is lost

// These two need no device. To list all adapters or modes, count up until the result is false.
bool GrDeviceGetAdapter(GrInterface interfaceId, u32 adapter, u32 nameChars, char16_t * name, u32 * caps,
                        u32 * videoMemory);
bool GrDeviceGetDisplayMode(GrInterface interfaceId, u32 adapter, u32 index, u32 * width, u32 * height,
                            u32 * colorBits, u32 * refreshRate);

// --- Settings -------------------------------------------------------------------------------------

u32 GrDeviceGetMetric(HGrDevice device, GrMetric metric);  // in the current mode; 0: no value
u32 GrDeviceGetParam(HGrDevice device, GrMode mode, GrMetric metric);
void GrDeviceSetParam(HGrDevice device, GrMode mode, GrMetric metric, u32 value);
GrMode GrDeviceGetMode(HGrDevice device);  // GR_MODES: not set yet
void GrDeviceSetMode(HGrDevice device, GrMode mode);
u32 GrDeviceGetShaderLevel(u32 deviceId);
bool GrDeviceValidate(HGrDevice device);  // applies changed settings; false: the device is lost
void GrDeviceDisableCaps(HGrDevice device, u32 caps);

HWindow GrDeviceGetWindow(HGrDevice device);
void GrDeviceSetTitle(HGrDevice device, const char16_t * title);
void GrDeviceSetCursor(HGrDevice device, HGrTexture texture, const Coord2u & hotspot);  // null: no cursor
bool GrDeviceImeCommand(HGrDevice device, GrImeCommand command, u32 argument1 = 0, u32 argument2 = 0);

// --- Drawing --------------------------------------------------------------------------------------

void GrDeviceClear(HGrDevice device, u32 flags, u32 color = 0);  // DDI_CLEAR_...
constexpr u32 GR_DRAW_KEEP_DEPTHS = 1;      // sorts materials by the depths of the previous call
constexpr u32 GR_DRAW_LAST_SORT_GROUP = 2;  // draws only sort group 16; without this flag, all other groups
void GrDeviceDrawModels(HGrDevice device, u32 count, const HGrModel * models, u32 flags = 0);
bool GrDeviceEndSubFrame(HGrDevice device);
void GrDeviceEndFrame(HGrDevice device);

void GrDeviceSetClipPlanes(HGrDevice device, u32 count, const GrFloat4 * planes);
void GrDeviceSetViewport(HGrDevice device, const Rect2f & viewport);  // 0 to 1, y upwards
void GrDeviceSetMaterialConstant(HGrDevice device, u32 index, const GrFloat4 & value);

// Fog and haze are on a stack: a pop restores the values at the push.
void GrDeviceSetFog(HGrDevice device, u32 color, f32 start, f32 end);  // end 0: no fog
void GrDeviceSetHaze(HGrDevice device, f32 start, f32 end);            // fog by height
void GrDevicePushFog(HGrDevice device);
void GrDevicePopFog(HGrDevice device);

// texture: created as a render target; null: the back buffer, which requires useDepthBuffer.
void GrDeviceSetRenderTarget(HGrDevice device, HGrTexture texture, bool useDepthBuffer = true);
const GrTexture * GrDeviceGetRenderTarget(HGrDevice device);  // null: the back buffer
bool GrDeviceCopyBackBuffer(HGrDevice device, HGrTexture texture);
// Copies the current frame to `bits`, an image of dims pixels. Compressed formats are not supported.
bool GrDeviceCaptureFrame(HGrDevice device, GrFormat format, const Coord2u & dims, void * bits);

void GrDevicePreloadTextures(HGrDevice device, u32 count, const HGrTexture * textures);
bool GrDeviceValidateMaterial(HGrDevice device, HGrMaterial material);  // false: the device cannot draw it
DdiResult GrDeviceReset(HGrDevice device);

// --- Debug modes ----------------------------------------------------------------------------------

enum GrDebugMode : u32 {
    GR_DEBUG_NONE,
    GR_DEBUG_PERFORMANCE,       // shows the performance graphs
    GR_DEBUG_LIGHTS_CLEARED_1,  // from here on, all geometry with normals is lit; the first two also clear to blue
    GR_DEBUG_LIGHTS_CLEARED_2,
    GR_DEBUG_LIGHTS_1,
    GR_DEBUG_LIGHTS_2,
    GR_DEBUGS,
};
void GrDeviceSetDebugMode(HGrDevice device, GrDebugMode mode);
GrDebugMode GrDeviceGetDebugMode(HGrDevice device);
