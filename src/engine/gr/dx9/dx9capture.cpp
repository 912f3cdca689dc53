// dx9capture.cpp - copies the back buffer to textures, and to memory for screenshots.
#include "base/rtl/log.h"
#include "engine/gr/dx9/dx9context.h"

// Copies without scaling, so the texture must have exactly the size of the back buffer, and no
// other render target may be set.
DdiResult DeviceCopyBackBuffer(DxDeviceContext * context, const DdiCmdCopyBackBuffer & command) {
    if (!VERIFY(context->device)) return DDI_NO_DEVICE;
    if (context->devLost) return DDI_DEVICE_LOST;
    DeviceEndScene(context);
    if (!VERIFY(context->devRenderTarget == DDI_INVALID_ID) || !DeviceAcquireBackBuffer(context))
        return DDI_NOT_POSSIBLE;
    DxSurface target;
    TextureGetSurface(context, command.texture, DX_COPY_INTO, &target);
    // Takes over the reference from TextureGetSurface, so that every return below releases it.
    const DxOwner<IDirect3DSurface9> targetSurface = target.surface;
    const D3DSURFACE_DESC & backBuffer = context->backBufferDesc;
    if (!targetSurface) return DDI_NOT_POSSIBLE;
    // Remains if the sizes differ: a 1024 x 1024 texture with a 1024 x 768 back buffer ends in
    // DDI_NOT_POSSIBLE without a copy.
    HRESULT result = D3DERR_INVALIDCALL;
    if (target.width == backBuffer.Width && target.height == backBuffer.Height) {
        result = context->device->StretchRect(context->backBuffer, targetSurface);
        if (FAILED(result) && result != D3DERR_DEVICELOST)
            LogMsg(LOG_ERROR, "Failed to copy %u to %u.\n", u32{backBuffer.Format},
                   u32{TextureDeviceFormat(target.format)});
    }
    if (result == D3DERR_DEVICELOST) return DDI_DEVICE_LOST;
    return SUCCEEDED(result) ? DDI_OK : DDI_NOT_POSSIBLE;
}

// The X and A variants of a format have the same layout, so they share a result; for X formats the
// alpha bits have no meaning.
static GrFormat ToGrFormat(D3DFORMAT format) {
    switch (format) {
    case D3DFMT_R8G8B8: return GR_FORMAT_RGB888;
    case D3DFMT_A8R8G8B8:
    case D3DFMT_X8R8G8B8: return GR_FORMAT_ARGB8888;
    case D3DFMT_R5G6B5: return GR_FORMAT_RGB565;
    case D3DFMT_X1R5G5B5:
    case D3DFMT_A1R5G5B5: return GR_FORMAT_ARGB1555;
    case D3DFMT_A4R4G4B4:
    case D3DFMT_X4R4G4B4: return GR_FORMAT_ARGB4444;
    default: VERIFY(!"No valid case for switch variable 'mode.Format'"); return GR_FORMATS;
    }
}

// Creates a surface in system memory for the back buffer's pixels, and keeps it for further screenshots.
static bool EnsureCaptureSurface(DxDeviceContext * context) {
    const D3DSURFACE_DESC & backBuffer = context->backBufferDesc;
    const D3DSURFACE_DESC & captureDesc = context->captureDesc;
    // GetRenderTargetData requires equal size and format, so a change of either, for example after
    // a change of resolution, needs a new surface.
    if (context->captureSurface && captureDesc.Width == backBuffer.Width &&
        captureDesc.Height == backBuffer.Height && captureDesc.Format == backBuffer.Format)
        return true;
    DxRelease(&context->captureSurface);
    const HRESULT result = context->device->CreateOffscreenPlainSurface(
        backBuffer.Width, backBuffer.Height, backBuffer.Format, D3DPOOL_SYSTEMMEM, &context->captureSurface);
    if (result == D3DERR_INVALIDCALL)
        LogMsg(LOG_ERROR, "(%u, %u, %u)\n", backBuffer.Width, backBuffer.Height, u32{backBuffer.Format});
    context->captureDesc = backBuffer;
    return SUCCEEDED(result);
}

// Resolves a multisampled back buffer to a new surface with one sample per pixel. Null: failed.
static DxOwner<IDirect3DSurface9> ResolveMultisampling(DxDeviceContext * context) {
    // GetRenderTargetData does not accept a multisampled source, hence this step in between.
    const D3DSURFACE_DESC & backBuffer = context->backBufferDesc;
    DxOwner<IDirect3DSurface9> resolvedSurface;
    auto create = [&] {
        return context->device->CreateRenderTarget(backBuffer.Width, backBuffer.Height, backBuffer.Format,
                                                   D3DMULTISAMPLE_NONE, 0, resolvedSurface.Out());
    };
    HRESULT result = create();
    if (FAILED(result)) {
        // Managed textures have a copy in system memory, so they can be removed from video memory
        // to make room for the second attempt.
        context->device->EvictManagedResources();
        result = create();
    }
    if (FAILED(result)) {
        LogMsgW(LOG_ERROR,
                u"Unable to create temp resolving surface for anti-aliased back buffer. (%u, %u) %u 0x%08x",
                backBuffer.Width, backBuffer.Height, u32{backBuffer.Format}, static_cast<u32>(result));
        return nullptr;
    }
    result = context->device->StretchRect(context->backBuffer, resolvedSurface);
    if (SUCCEEDED(result)) return resolvedSurface;
    LogMsgW(LOG_ERROR, u"StretchRect to resolve surface failed. (%u, %u) %u 0x%08x", backBuffer.Width,
            backBuffer.Height, u32{backBuffer.Format}, static_cast<u32>(result));
    return nullptr;
}

static DdiResult ReadBackBuffer(DxDeviceContext * context, DxSurface * out) {
    const D3DSURFACE_DESC & backBuffer = context->backBufferDesc;
    // Format and size are set before anything can fail. DeviceCaptureFrame needs them even if
    // `surface` stays null, to deliver a black image of the right size.
    out->format = ToGrFormat(backBuffer.Format);
    out->width = backBuffer.Width;
    out->height = backBuffer.Height;
    if (!EnsureCaptureSurface(context)) return DDI_OK;  // without a surface, the image is black
    DxOwner<IDirect3DSurface9> resolvedSurface;
    if (context->multiSampleType && !(resolvedSurface = ResolveMultisampling(context))) return DDI_OK;
    // Only borrowed: resolvedSurface must live until the pixels have been read.
    IDirect3DSurface9 * const source = resolvedSurface ? resolvedSurface.Get() : context->backBuffer;
    const HRESULT result = context->device->GetRenderTargetData(source, context->captureSurface);
    if (result == D3DERR_DEVICELOST) return DDI_DEVICE_LOST;
    if (result == D3DERR_NOTAVAILABLE) return DDI_NOT_POSSIBLE;
    if (FAILED(result)) return DDI_UNKNOWN_COMMAND;
    out->surface = context->captureSurface;  // still owned by the context
    return DDI_OK;
}

// Hands the pixels to command.proc during the call. They are locked only for that time, so the
// callback must not keep the pointer.
DdiResult DeviceCaptureFrame(DxDeviceContext * context, const DdiCmdCaptureFrame & command) {
    if (!VERIFY(context->device && command.proc)) return DDI_NO_DEVICE;
    if (context->devLost) return DDI_DEVICE_LOST;
    DeviceEndScene(context);
    // Drawn before the pixels are read, so the display is part of the screenshot.
    if (context->perfDisplay) PerfDraw(context);

    DxSurface source;
    DdiResult result = DDI_OK;
    // An active render target has priority over the back buffer. If there is none and the back
    // buffer can't be acquired, `source` has no size, and the function returns below without
    // calling the callback.
    if (context->devRenderTarget != DDI_INVALID_ID)
        result = TextureGetSurface(context, context->devRenderTarget, DX_READ_FROM, &source);
    else if (DeviceAcquireBackBuffer(context))
        result = ReadBackBuffer(context, &source);
    // A driver error is not only returned, it also requests a reset of the device.
    if (result == DDI_DRIVER_ERROR) context->resetPending = true;
    if (result != DDI_OK || !source.width || !source.height) return result;

    D3DLOCKED_RECT locked = {};
    const bool isLocked =
        source.surface && SUCCEEDED(source.surface->LockRect(&locked, nullptr, D3DLOCK_READONLY));
    // Also called if there is no surface or the lock failed, then with null bits and a pitch of 0.
    // The callback must accept that.
    command.proc(command.destBits, command.destFormat, command.destDims, isLocked ? locked.pBits : nullptr,
                 source.format, {source.width, source.height}, isLocked ? static_cast<u32>(locked.Pitch) : 0);
    if (isLocked) DxCheck(source.surface->UnlockRect());
    // The capture surface is kept by the context for the next screenshot. The surface of a texture
    // came with its own reference, which ends here.
    if (source.surface != context->captureSurface) DxRelease(&source.surface);
    return DDI_OK;
}
