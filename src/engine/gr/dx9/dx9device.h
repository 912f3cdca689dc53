// dx9device.h - the life of a device, and its frames.
//
//     created (hidden window, no device) -> first DeviceApplyParameters -> drawing
//     drawing -> lost (the desktop took the screen, or a reset failed) -> the next BeginScene -> drawing
//
// The core's settings arrive as a mask of what has changed; most changes end in a reset, which gives the
// device its new size and every state its default. Whatever must not be held over a reset is released
// before it and made again after it. An error inside the driver asks the core for a reset, by a message
// that travels with the player's input.
#pragma once
#include "engine/gr/ddi.h"
#include "host/device/device.h"

struct DxDeviceContext;

// Life (dx9device.cpp).
DdiResult DeviceCreate(DxDeviceContext * context, u32 adapter);  // window and description; no device yet
void DeviceDestroy(DxDeviceContext * context);
DdiResult DeviceApplyParameters(DxDeviceContext * context, u32 dirty);  // DDI_DIRTY_...
DdiResult DeviceReset(DxDeviceContext * context);
DdiResult DeviceDisableCaps(DxDeviceContext * context, const DdiCmdDisableCaps & command);
void DevicePublishCaps(DxDeviceContext * context);
bool DeviceIsUpdating();  // moves and sizes of the window are the back end's own doing
// Of the current mode.
void DeviceSetMetric(const DxDeviceContext * context, GrMetric metric, u32 value, bool byPlayer);
u32 DeviceGetMetric(const DxDeviceContext * context, GrMetric metric, u32 fallback = 0);

// Frames (dx9frame.cpp).
DdiResult DeviceBeginScene(DxDeviceContext * context);  // tries to bring a lost device back
void DeviceEndScene(DxDeviceContext * context);
DdiResult DeviceClear(DxDeviceContext * context, const DdiCmdClear & command);
DdiResult DeviceSetRenderTarget(DxDeviceContext * context, const DdiCmdRenderTarget & command);
DdiResult DeviceSetViewport(DxDeviceContext * context, const DdiCmdViewport & command);
void DeviceApplyViewport(DxDeviceContext * context);
DdiResult DeviceEndFrame(DxDeviceContext * context, const DdiCmdEndFrame & command);
DdiResult DeviceSetClipPlanes(DxDeviceContext * context, const DdiCmdClipPlanes & command);
// Sends the planes, moved by the matrix (rows for row vectors) when there is one; state: whose matrix.
bool DeviceApplyClipPlanes(DxDeviceContext * context, u32 state, const GrMatrix4x4 * matrix);
bool DeviceHoldBackBuffer(DxDeviceContext * context);     // and its depth surface
void DeviceReleaseBackBuffer(DxDeviceContext * context);  // a reset must find nothing held

// Pictures out of the back buffer (dx9capture.cpp).
DdiResult DeviceCopyBackBuffer(DxDeviceContext * context, const DdiCmdCopyBackBuffer & command);
DdiResult DeviceCaptureFrame(DxDeviceContext * context, const DdiCmdCaptureFrame & command);
