// grdev.h - the device: the window or hidden surface that everything is drawn to.
//
// A device owns the command queues of its back end, the settings of its three display modes, and the state
// that decides when commands travel. Where an operation takes a device, null means the default one: the
// first that was made.
//
// A frame opens with the first drawing and closes at GrDeviceEndFrame, which shows it. Within it, sub-frames
// open with the first drawing and close at GrDeviceEndSubFrame, when the target changes back, or with the
// frame; then the queues are sent, and models and lights of the sub-frame are let go. An operation that
// needs an answer of the back end has no place inside a sub-frame: there it does nothing.
//
// Settings take effect when the next sub-frame opens, or at GrDeviceValidate.
//
// All calls come from one thread, the one that made the first device.
#pragma once
#include "engine/gr/ddi.h"
#include "engine/gr/grhandle.h"

class GrTexture;

// --- Devices --------------------------------------------------------------------------------------

enum GrInterface : u32 {
    GR_INTERFACE_BEST,  // of those that the machine has
    GR_INTERFACE_DX9,
    GR_INTERFACE_STUB,  // stands for a back end that this machine lacks: everything is "not possible"
    GR_INTERFACES,
};

// Settings come from the source, when there is one.
HGrDevice GrDeviceCreate(GrInterface interfaceId, u32 adapter, HGrDevice source);
void GrDeviceSetDefault(HGrDevice device);
bool GrDeviceIsCreated();
u32 IGrDeviceGetCount();
u32 GrDeviceGetDefaultId();  // or DDI_INVALID_ID
GrInterface GrDeviceGetInterface(HGrDevice device);
u32 GrDeviceGetResetCount(HGrDevice device);  // what the device held is lost when it moves

// Without a device. Names and numbers of what the machine has, until one of them gives false.
bool GrDeviceGetAdapter(GrInterface interfaceId, u32 adapter, u32 nameChars, char16_t * name, u32 * caps,
                        u32 * videoMemory);
bool GrDeviceGetDisplayMode(GrInterface interfaceId, u32 adapter, u32 index, u32 * width, u32 * height,
                            u32 * colorBits, u32 * refreshRate);

// --- Settings -------------------------------------------------------------------------------------

u32 GrDeviceGetMetric(HGrDevice device, GrMetric metric);  // of the current mode; 0 when it has no value
u32 GrDeviceGetParam(HGrDevice device, GrMode mode, GrMetric metric);
void GrDeviceSetParam(HGrDevice device, GrMode mode, GrMetric metric, u32 value);
GrMode GrDeviceGetMode(HGrDevice device);  // GR_MODES: none yet
void GrDeviceSetMode(HGrDevice device, GrMode mode);
u32 GrDeviceGetShaderLevel(u32 device);   // by id
bool GrDeviceValidate(HGrDevice device);  // applies what is pending
void GrDeviceDisableCaps(HGrDevice device, u32 caps);

HWindow GrDeviceGetWindow(HGrDevice device);
void GrDeviceSetTitle(HGrDevice device, const char16_t * title);
void GrDeviceSetCursor(HGrDevice device, HGrTexture texture, const Coord2u & hotspot);  // null: none
bool GrDeviceImeCommand(HGrDevice device, GrImeCommand command, u32 argument1, u32 argument2);

// --- Drawing --------------------------------------------------------------------------------------

void GrDeviceClear(HGrDevice device, u32 flags, u32 color);  // DDI_CLEAR_...
constexpr u32 GR_DRAW_KEEP_DEPTHS = 1;                       // orders materials as in the call before
constexpr u32 GR_DRAW_LAST_SORT_GROUP = 2;                   // sort group 16 alone; without it, all others
void GrDeviceDrawModels(HGrDevice device, u32 count, const HGrModel * models, u32 flags);
bool GrDeviceEndSubFrame(HGrDevice device);
void GrDeviceEndFrame(HGrDevice device);

void GrDeviceSetClipPlanes(HGrDevice device, u32 count, const GrFloat4 * planes);
void GrDeviceSetViewport(HGrDevice device, const Rect2f & viewport);  // 0 to 1, y upwards
void GrDeviceSetMaterialConstant(HGrDevice device, u32 index, const GrFloat4 & value);

// Fog and haze live on a stack; a pop brings back what held at the push.
void GrDeviceSetFog(HGrDevice device, u32 color, f32 start, f32 end);  // none with an end of 0
void GrDeviceSetHaze(HGrDevice device, f32 start, f32 end);            // fog by height
void GrDevicePushFog(HGrDevice device);
void GrDevicePopFog(HGrDevice device);

// A texture made as a render target, or null for the back buffer, which needs its depth buffer.
void GrDeviceSetRenderTarget(HGrDevice device, HGrTexture texture, bool useDepthBuffer);
const GrTexture * GrDeviceGetRenderTarget(HGrDevice device);  // null: the back buffer
bool GrDeviceCopyBackBuffer(HGrDevice device, HGrTexture texture);
// No block format.
bool GrDeviceCaptureFrame(HGrDevice device, GrFormat format, const Coord2u & dims, void * bits);

void GrDevicePreloadTextures(HGrDevice device, u32 count, const HGrTexture * textures);
bool GrDeviceValidateMaterial(HGrDevice device, HGrMaterial material);  // can the device draw it?
DdiResult GrDeviceReset(HGrDevice device);

// --- Debug modes ----------------------------------------------------------------------------------

enum GrDebugMode : u32 {
    GR_DEBUG_NONE,
    GR_DEBUG_PERFORMANCE,       // the back end shows its graphs
    GR_DEBUG_LIGHTS_CLEARED_1,  // from here on everything with normals is lit; these two also clear to blue
    GR_DEBUG_LIGHTS_CLEARED_2,
    GR_DEBUG_LIGHTS_1,
    GR_DEBUG_LIGHTS_2,
    GR_DEBUGS,
};
void GrDeviceSetDebugMode(HGrDevice device, GrDebugMode mode);
GrDebugMode GrDeviceGetDebugMode(HGrDevice device);
