/*
 * Carries out the frame commands on a Direct3D device: scenes, clears, render targets, viewport,
 * clip planes and the present. DeviceClear opens a scene on demand and DeviceEndFrame closes it.
 * The context connects the steps: devRenderTarget and depthDisabled decide how later clears and
 * viewports behave, and devLost makes the next DeviceBeginScene try a restore. Driver errors only
 * set resetPending, which DeviceEndFrame turns into a window message.
 */
#include "base/os/input/osinput.h"
#include "base/os/system/exetime.h"
#include "base/rtl/log.h"
#include "engine/gr/dx9/dx9context.h"
#include "host/system/thread.h"
#include <cmath>

//===== Scenes =====

// Tries to restore a lost device, but only once per frame: restored in the middle, a frame would be incomplete.
static bool TryRestoreDevice(DxDeviceContext * context) {
    // The exchange records the attempt even if it fails, so a second call returns here until
    // DeviceEndFrame has advanced the counter.
    if (std::exchange(context->lastAttemptFrame, context->frame) == context->frame) return false;
    return DeviceApplyParameters(context, DDI_DIRTY_MODE) == DDI_OK;
}

// May be called repeatedly, as an open scene is kept. A lost device is tested first, because
// inScene can still be set from before the loss.
DdiResult DeviceBeginScene(DxDeviceContext * context) {
    if (!VERIFY(context->device)) return DDI_NO_DEVICE;
    if (context->devLost && !TryRestoreDevice(context)) return DDI_DEVICE_LOST;
    if (context->inScene) return DDI_OK;
    if (FAILED(context->device->BeginScene())) return DDI_DEVICE_LOST;
    context->inScene = true;
    return DDI_OK;
}

void DeviceEndScene(DxDeviceContext * context) {
    if (!context->inScene) return;
    const HRESULT result = context->device->EndScene();
    context->inScene = FAILED(result);  // a reset requires that it has ended, so the next frame tries again
    DxCheck(result);
}

DdiResult DeviceClear(DxDeviceContext * context, const DdiCmdClear & command) {
    const DdiResult result = DeviceBeginScene(context);
    if (result != DDI_OK) return result;
    const bool mustClearColor =
        context->devRenderTarget == DDI_INVALID_ID && context->desc.compatFlags & DX_COMPAT_CLEAR_COLOR;
    u32 flags = 0;
    if (command.flags & DDI_CLEAR_COLOR || mustClearColor) flags |= D3DCLEAR_TARGET;
    // Direct3D rejects the complete Clear call if it names a depth or stencil buffer that is not
    // there. Such bits are left out, so that the colour is still cleared.
    if (context->depthDisabled) {
        VERIFY(!(command.flags & (DDI_CLEAR_DEPTH | DDI_CLEAR_STENCIL)));
    } else {
        if (command.flags & DDI_CLEAR_DEPTH) flags |= D3DCLEAR_ZBUFFER;
        if (command.flags & DDI_CLEAR_STENCIL && context->hasStencilBuffer) flags |= D3DCLEAR_STENCIL;
    }
    if (flags) DxCheck(context->device->Clear(flags, command.color, 1.0f, 0));
    return DDI_OK;
}

//===== Render targets =====

bool DeviceAcquireBackBuffer(DxDeviceContext * context) {
    // Each pointer is fetched only while null, so after a partial failure the next call gets just
    // the missing surface. DeviceReleaseBackBuffer must give the references back, or the device
    // cannot be reset.
    if (!context->backBuffer && !DxCheck(context->device->GetBackBuffer(&context->backBuffer))) return false;
    if (!context->backBufferDepth &&
        !DxCheck(context->device->GetDepthStencilSurface(&context->backBufferDepth)))
        return false;
    return DxCheck(context->backBuffer->GetDesc(&context->backBufferDesc));
}

void DeviceReleaseBackBuffer(DxDeviceContext * context) {
    DxRelease(&context->backBuffer);
    DxRelease(&context->backBufferDepth);
}

// All textures that are larger than the back buffer share one depth buffer, which only grows.
static DdiResult GrowTargetDepthSurface(DxDeviceContext * context, u32 width, u32 height) {
    if (context->targetDepth && width <= context->targetDepthWidth && height <= context->targetDepthHeight)
        return DDI_OK;
    // Takes the larger value per side: with 1024 x 512 present, a request for 512 x 1024 creates
    // 1024 x 1024, which serves both.
    width = std::max(width, context->targetDepthWidth);
    height = std::max(height, context->targetDepthHeight);
    // The old surface goes first, so that both need not fit in video memory at once. If the
    // creation fails, the sizes stay 0 and the next request tries again.
    DxRelease(&context->targetDepth);
    context->targetDepthWidth = context->targetDepthHeight = 0;
    context->device->EvictManagedResources();
    const HRESULT result = context->device->CreateDepthStencilSurface(
        width, height, context->depthFormat, D3DMULTISAMPLE_NONE, 0, &context->targetDepth);
    if (!DxCheck(result)) return DDI_NO_SURFACE;
    context->targetDepthWidth = width;
    context->targetDepthHeight = height;
    return DDI_OK;
}

static DdiResult ChooseDepthSurface(DxDeviceContext * context, const DxSurface & target, bool needsDepth,
                                    IDirect3DSurface9 ** depth) {
    *depth = nullptr;
    if (!needsDepth && !(context->desc.compatFlags & DX_COMPAT_TARGETS_NEED_DEPTH)) return DDI_OK;
    const D3DSURFACE_DESC & backBuffer = context->backBufferDesc;
    *depth = context->backBufferDepth;
    // A depth buffer must be at least as large as its target and have the same multisampling.
    // Target textures have none, so a multisampled back buffer cannot lend its depth buffer,
    // whatever the sizes.
    if (target.width <= backBuffer.Width && target.height <= backBuffer.Height && !context->multiSampleType)
        return DDI_OK;
    const DdiResult result = GrowTargetDepthSurface(context, target.width, target.height);
    *depth = context->targetDepth;
    return result;
}

static DdiResult SetTargetSurfaces(DxDeviceContext * context, IDirect3DSurface9 * target,
                                   IDirect3DSurface9 * depth) {
    const HRESULT result = context->device->SetRenderTarget(target);
    // This error calls for a reset, which must wait for the end of the frame.
    if (result == D3DERR_DRIVERINTERNALERROR) {
        context->resetPending = true;
        return DDI_DRIVER_ERROR;
    }
    if (!DxCheck(result)) return DDI_NOT_POSSIBLE;
    DxCheck(context->device->SetDepthStencilSurface(depth));
    return DDI_OK;
}

static DdiResult SetTextureTarget(DxDeviceContext * context, const DdiCmdRenderTarget & command) {
    DxSurface target;
    DdiResult result = TextureGetSurface(context, command.texture, DX_DRAW_INTO, &target);
    if (result != DDI_OK) return result;
    IDirect3DSurface9 * depth = nullptr;
    result = ChooseDepthSurface(context, target, command.useDepthBuffer, &depth);
    if (result == DDI_OK) result = SetTargetSurfaces(context, target.surface, depth);
    // TextureGetSurface handed over a reference. The device holds its own while the surface is
    // bound, so this one is released on success and failure alike.
    target.surface->Release();
    if (result != DDI_OK) return result;
    context->devRenderTarget = command.texture;
    // Follows the command, not the surface: if DX_COMPAT_TARGETS_NEED_DEPTH attached a depth
    // buffer unasked, DeviceClear still treats the target as having none.
    context->depthDisabled = !command.useDepthBuffer;
    return DDI_OK;
}

DdiResult DeviceSetRenderTarget(DxDeviceContext * context, const DdiCmdRenderTarget & command) {
    if (!VERIFY(context->device)) return DDI_NO_DEVICE;
    if (context->devLost) return DDI_DEVICE_LOST;
    if (!DeviceAcquireBackBuffer(context)) return DDI_NO_SURFACE;
    if (command.texture != DDI_INVALID_ID) return SetTextureTarget(context, command);
    const DdiResult result = SetTargetSurfaces(context, context->backBuffer, context->backBufferDepth);
    // Must be set before DeviceApplyViewport, which takes the size from it. The viewport is
    // applied again because Direct3D extends it to the whole surface when the target changes.
    context->devRenderTarget = DDI_INVALID_ID;
    context->depthDisabled = false;
    DeviceApplyViewport(context);
    return result;
}

//===== Viewport and clip planes =====

DdiResult DeviceSetViewport(DxDeviceContext * context, const DdiCmdViewport & command) {
    context->viewport = command.rect;
    if (command.inFrame) DeviceApplyViewport(context);
    return DDI_OK;
}

void DeviceApplyViewport(DxDeviceContext * context) {
    if (!context->device || context->devLost) return;
    u32 width = 0, height = 0;
    if (context->devRenderTarget != DDI_INVALID_ID) {
        TextureGetSize(context, context->devRenderTarget, &width, &height);
    } else if (DeviceAcquireBackBuffer(context)) {
        width = context->backBufferDesc.Width;
        height = context->backBufferDesc.Height;
    }
    // Edges are rounded, not sizes, so adjoining viewports share an edge: at width 1025, a
    // fraction of 0.5 is pixel 512 for both. NaN passes through the clamp and is replaced by 0.
    auto toPixels = [](f32 fraction, u32 size) {  // clamped to the render target
        const f32 pixels = std::clamp(fraction, 0.0f, 1.0f) * static_cast<f32>(size);
        return static_cast<u32>(std::lrint(std::isnan(pixels) ? 0 : pixels));
    };
    const Rect2f & view = context->viewport;
    const u32 left = toPixels(view.x0, width), right = toPixels(view.x1, width);
    // The rectangle's y axis points up, but pixels count from the top: y0 = 0.25 and y1 = 1 at
    // height 800 give top 0 and bottom 600.
    const u32 top = toPixels(1 - view.y1, height), bottom = toPixels(1 - view.y0, height);
    // Without this test, the unsigned differences below would wrap to huge sizes.
    if (right < left || bottom < top) {
        LogMsg(LOG_ERROR, "rt 0x%x, width %u, height %u, bb width %u, bb height %u", context->devRenderTarget,
               width, height, context->backBufferDesc.Width, context->backBufferDesc.Height);
        return;
    }
    const D3DVIEWPORT9 viewport = {left, top, right - left, bottom - top, 0, 1};
    DxCheck(context->device->SetViewport(&viewport));
}

DdiResult DeviceSetClipPlanes(DxDeviceContext * context, const DdiCmdClipPlanes & command) {
    if (!VERIFY(context->device)) return DDI_NO_DEVICE;
    // The planes follow the command in memory, so their count must fit its size; 64 bits keep the
    // product from wrapping. If it does not fit, the old planes stay.
    if (!VERIFY(sizeof(command) + u64{command.count} * sizeof(GrFloat4) <= command.size)) return DDI_OK;
    context->clipPlanes.Clear();
    context->clipPlanes.AddArray(command.Planes(), command.count);
    // Forces an update of the projection, because a clip plane may be its near plane.
    context->selectedState.transformId = DDI_INVALID_ID;
    if (!command.inFrame || context->devLost) return DDI_OK;
    return DeviceApplyClipPlanes(context, DDI_INVALID_ID, nullptr) ? DDI_OK : DDI_NOT_POSSIBLE;
}

bool DeviceApplyClipPlanes(DxDeviceContext * context, u32 transformId, const GrMatrix4x4 * matrix) {
    if (!VERIFY(transformId == DDI_INVALID_ID || matrix)) return false;
    context->clipTransformId = transformId;
    if (context->desc.compatFlags & DX_COMPAT_NO_CLIP_PLANES) return true;
    bool succeeded = true;
    u32 index = 0;
    for (const GrFloat4 & plane : context->clipPlanes) {
        GrFloat4 transformed = plane;
        for (u32 j = 0; matrix && j < 4; j++) {
            // Multiplies the plane as a row vector. The sum reads `plane`, because `transformed`
            // is being overwritten; without a matrix, the copy stays as it is.
            transformed.v[j] = 0;
            for (u32 i = 0; i < 4; i++) transformed.v[j] += plane.v[i] * matrix->m[i][j];
        }
        succeeded &= SUCCEEDED(context->device->SetClipPlane(index++, transformed.v));
    }
    // One bit per plane: 3 planes give (1 << 3) - 1 = 7, and no planes give 0, which disables them
    // all. This runs even if setting a plane failed.
    return SUCCEEDED(context->device->SetRenderState(D3DRS_CLIPPLANEENABLE, (1u << index) - 1)) && succeeded;
}

//===== End of frame =====

static u64 MeasureSurfaceMemory(DxDeviceContext * context) {
    const D3DDISPLAYMODE & mode = context->deviceMode;
    if (!DeviceAcquireBackBuffer(context)) return 0;
    // The front buffer has the size of the back buffer, but the format of the screen.
    u64 surfaceBytes = u64{context->backBufferDesc.Width} * context->backBufferDesc.Height *
                       (TextureBitsPerPixel(mode.Format) > 16 ? 4 : 2);
    for (IDirect3DSurface9 * surface :
         {context->backBuffer, context->backBufferDepth, context->targetDepth}) {
        D3DSURFACE_DESC desc = {};
        if (surface && DxCheck(surface->GetDesc(&desc))) surfaceBytes += TextureSurfaceBytes(desc);
    }
    g_ddi.perfAddCounter(GR_COUNTER_VIDMEM_RESOURCES, context->textures.frameBytes);
    g_ddi.perfAddCounter(GR_COUNTER_VIDMEM_TOTAL,
                         static_cast<u32>(surfaceBytes + context->textures.frameBytes));
    return surfaceBytes;
}

static void LimitFrameRate(DxDeviceContext * context) {
    const u64 ticksPerMs = 10000;
    const u64 elapsedMs = (ExeTimeGetUtc() - context->lastPresentTime) / ticksPerMs;
    // With a minimum of 16 ms and 9.7 ms elapsed, the division gives 9 and the thread sleeps 7 ms,
    // so rounding errs towards the longer frame.
    if (elapsedMs < context->minFrameIntervalMs)
        HostSleep(context->minFrameIntervalMs - static_cast<u32>(elapsedMs));
    context->lastPresentTime = ExeTimeGetUtc();
}

static void PresentFrame(DxDeviceContext * context) {
    // A lost device is not presented, but the limit below still applies, so the loop does not run
    // at full speed meanwhile.
    const HRESULT result = context->devLost ? D3DERR_DEVICELOST : context->device->Present();
    if (result == D3DERR_DEVICELOST) context->devLost = true;
    if (result == D3DERR_DRIVERINTERNALERROR) context->resetPending = true;
    if (context->minFrameIntervalMs) LimitFrameRate(context);
}

DdiResult DeviceEndFrame(DxDeviceContext * context, const DdiCmdEndFrame & command) {
    if (!VERIFY(context->device)) return DDI_NO_DEVICE;
    if (!context->devWindow) return DDI_OK;
    // The order matters: the scene must end before the present, the measurement fetches the back
    // buffer and so precedes its release, and PerfDraw has to draw before the present to be
    // visible in this frame.
    DeviceEndScene(context);
    const u64 surfaceBytes = context->devLost ? 0 : MeasureSurfaceMemory(context);
    DeviceReleaseBackBuffer(context);
    if (!context->devLost && context->perfDisplay) PerfDraw(context);
    if (!command.wasReset) PresentFrame(context);

    BufferEndFrame(context);
    TextureEndFrame(context, surfaceBytes);
    context->textures.frameBytes = 0;
    if (!++context->frame) context->frame = 1;
    OsInputCompact(context->devWindow);
    if (std::exchange(context->resetPending, false))
        OsInputPost({context->devWindow, OS_MSG_DEVICE_RESET_REQUESTED, 0, 0});
    return DDI_OK;
}
