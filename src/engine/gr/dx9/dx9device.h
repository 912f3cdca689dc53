// dx9device.h - devices: creation, settings, resets, and frames.
//
//     created (hidden window, no device) -> first DeviceApplyParameters -> drawing
//     drawing -> lost (the desktop took over the screen, or a reset failed) -> next BeginScene -> drawing
//
// The core sends a mask of changed settings. Most of them require a reset, which changes the size and sets all states
// to their defaults. Resources in the default pool are released before a reset, and created again after it. After a
// driver error, the core is asked for a reset by a message in the input queue.
#pragma once
#include "engine/gr/ddi.h"
#include "host/device/device.h"

struct DxDeviceContext;

// Creation and settings (dx9device.cpp).
DdiResult DeviceCreate(DxDeviceContext * context, u32 adapter);  // only the window, no Direct3D device yet
void DeviceDestroy(DxDeviceContext * context);
DdiResult DeviceApplyParameters(DxDeviceContext * context, u32 dirtyFlags = 0);  // DDI_DIRTY_...
DdiResult DeviceReset(DxDeviceContext * context);
DdiResult DeviceDisableCaps(DxDeviceContext * context, const DdiCmdDisableCaps & command);
void DevicePublishCaps(DxDeviceContext * context);
bool DeviceIsUpdating();  // true: the back end itself is moving or resizing the window
// Write and read metrics of the current mode.
void DeviceSetMetric(const DxDeviceContext * context, GrMetric metric, u32 value, DdiDirtyMark mark);
u32 DeviceGetMetric(const DxDeviceContext * context, GrMetric metric, u32 fallback = 0);

// Frames (dx9frame.cpp).
DdiResult DeviceBeginScene(DxDeviceContext * context);  // tries to restore a lost device
void DeviceEndScene(DxDeviceContext * context);
DdiResult DeviceClear(DxDeviceContext * context, const DdiCmdClear & command);
DdiResult DeviceSetRenderTarget(DxDeviceContext * context, const DdiCmdRenderTarget & command);
DdiResult DeviceSetViewport(DxDeviceContext * context, const DdiCmdViewport & command);
void DeviceApplyViewport(DxDeviceContext * context);
DdiResult DeviceEndFrame(DxDeviceContext * context, const DdiCmdEndFrame & command);
DdiResult DeviceSetClipPlanes(DxDeviceContext * context, const DdiCmdClipPlanes & command);
// Sends the clip planes, transformed by `matrix` (for row vectors) unless it is null. transformId: id of the
// transform state that the matrix belongs to.
bool DeviceApplyClipPlanes(DxDeviceContext * context, u32 transformId, const GrMatrix4x4 * matrix);
bool DeviceAcquireBackBuffer(DxDeviceContext * context);  // and its depth surface; both stay referenced
void DeviceReleaseBackBuffer(DxDeviceContext * context);  // required before a reset

// Copies of the back buffer (dx9capture.cpp).
DdiResult DeviceCopyBackBuffer(DxDeviceContext * context, const DdiCmdCopyBackBuffer & command);
DdiResult DeviceCaptureFrame(DxDeviceContext * context, const DdiCmdCaptureFrame & command);
