#include "engine/gr/dx9/dx9device.h"
#include "base/os/exe/error.h"
#include "base/os/input/ime.h"
#include "base/os/input/osinput.h"
#include "base/rtl/str.h"
#include "engine/gr/dx9/dx9context.h"

// Changes that require a reset. The spare bit belongs to no metric, and is only set together with all others.
const u32 DIRTY_SPARE = 0x200;
const u32 RESET_DIRTY_FLAGS = DDI_DIRTY_COLOR_DEPTH | DDI_DIRTY_RESET | DDI_DIRTY_DIALOG_BOX_MODE |
                              DDI_DIRTY_MODE | DDI_DIRTY_MULTISAMPLE | DIRTY_SPARE | DDI_DIRTY_PRESENTATION |
                              DDI_DIRTY_DIMS;
// Changes after which materials must be compiled again.
const u32 SHADER_DIRTY_FLAGS = DDI_DIRTY_SHADER_LEVEL | DDI_DIRTY_ANISOTROPIC | DDI_DIRTY_MIP_LINEAR;

static bool s_updating;  // prevents recursive updates by window messages

u32 DeviceGetMetric(const DxDeviceContext * context, GrMetric metric, u32 fallback) {
    u32 value = 0;
    return g_ddi.deviceGetMetric(context->deviceId, metric, &value) ? value : fallback;
}

bool DeviceIsUpdating() { return s_updating; }

void DeviceSetMetric(const DxDeviceContext * context, GrMetric metric, u32 value, DdiDirtyMark mark) {
    GrMode mode = GR_MODES;  // not set while the window is being created
    if (g_ddi.deviceGetMode(context->deviceId, &mode) && mode < GR_MODES)
        g_ddi.deviceSetMetric(context->deviceId, mode, metric, value, mark);
}

static void SetMetricOfAllModes(const DxDeviceContext * context, GrMetric metric, u32 value) {
    for (const GrMode mode : {GR_MODE_FULL_SCREEN, GR_MODE_HIDDEN, GR_MODE_WINDOWED})
        g_ddi.deviceSetMetric(context->deviceId, mode, metric, value, DDI_NOT_DIRTY);
}

void DevicePublishCaps(DxDeviceContext * context) {
    DeviceSetMetric(context, GR_METRIC_CAPS,
                    context->desc.caps | (context->hasStencilBuffer ? u32{GR_CAP_STENCIL} : 0),
                    DDI_NOT_DIRTY);
}

DdiResult DeviceDisableCaps(DxDeviceContext * context, const DdiCmdDisableCaps & command) {
    constexpr u32 SHADERS = GR_CAP_VERTEX_SHADERS | GR_CAP_VERTEX_SHADER_1_1 | GR_CAP_PIXEL_SHADER_1_1;
    VERIFY(command.caps & SHADERS);  // only intended for shaders, and for other caps together with them
    u32 caps = command.caps;
    if (caps & GR_CAP_VERTEX_SHADER_1_1) caps |= GR_CAP_VERTEX_SHADERS;
    context->desc.caps &= ~caps;
    DevicePublishCaps(context);
    return DDI_OK;
}

//===== Creation and reset of the Direct3D device =====

static void ReleaseResourcesForReset(DxDeviceContext * context) {
    for (DxDeclaration & declaration : context->declarations) DxRelease(&declaration.declaration);
    context->declarations.Clear();
    BufferDestroyAll(context);
    TextureRelease(context);
    DxRelease(&context->targetDepth);
    context->targetDepthWidth = context->targetDepthHeight = 0;
    DeviceReleaseBackBuffer(context);
    DxRelease(&context->captureSurface);
}

static D3DFORMAT ChooseBackBufferFormat(DxDeviceContext * context) {
    if (context->devMode != GR_MODE_FULL_SCREEN) return context->desktopMode.Format;
    const u32 desktopBits = TextureBitsPerPixel(context->desktopMode.Format) > 16 ? 32 : 16;
    const bool is32Bit = DeviceGetMetric(context, GR_METRIC_COLOR_DEPTH, desktopBits) > 16;
    DeviceSetMetric(context, GR_METRIC_COLOR_DEPTH, is32Bit ? 32 : 16, DDI_NOT_DIRTY);
    return is32Bit ? D3DFMT_X8R8G8B8 : D3DFMT_R5G6B5;
}

static void ChooseMultisampling(const DxDeviceContext * context, D3DPRESENT_PARAMETERS * parameters) {
    static const u32 TYPES[DX_MULTISAMPLE_LEVELS] = {D3DMULTISAMPLE_NONE, D3DMULTISAMPLE_2_SAMPLES,
                                                     D3DMULTISAMPLE_3_SAMPLES, D3DMULTISAMPLE_4_SAMPLES,
                                                     D3DMULTISAMPLE_8_SAMPLES};
    // The saved setting may be too high for the current adapter or driver.
    u32 level = std::min(DeviceGetMetric(context, GR_METRIC_MULTISAMPLE), DX_MULTISAMPLE_LEVELS - 1);
    while (level && !(context->desc.caps & GR_CAP_MULTISAMPLE_1 << (level - 1))) --level;
    if (!level || context->desc.compatFlags & DX_COMPAT_NO_MULTISAMPLE) return;
    parameters->MultiSampleType = context->desc.nonMaskable ? u32{D3DMULTISAMPLE_NONMASKABLE} : TYPES[level];
    if (context->desc.nonMaskable) parameters->MultiSampleQuality = context->desc.quality[level];
}

static D3DPRESENT_PARAMETERS ChoosePresentParameters(DxDeviceContext * context) {
    D3DPRESENT_PARAMETERS parameters = {};
    const bool fullScreen = context->devMode == GR_MODE_FULL_SCREEN;
    const u32 UNSET = ~0u;
    const u32 verticalSync = DeviceGetMetric(context, GR_METRIC_VERTICAL_SYNC, UNSET);
    parameters.BackBufferWidth = static_cast<u32>(std::max(context->windowRect.Width(), 1));
    parameters.BackBufferHeight = static_cast<u32>(std::max(context->windowRect.Height(), 1));
    parameters.BackBufferFormat = ChooseBackBufferFormat(context);
    ChooseMultisampling(context, &parameters);
    parameters.SwapEffect = D3DSWAPEFFECT_DISCARD;
    parameters.hDeviceWindow = context->devWindow;
    parameters.Windowed = !fullScreen;
    parameters.EnableAutoDepthStencil = true;
    parameters.FullScreen_RefreshRateInHz = fullScreen ? DeviceGetMetric(context, GR_METRIC_REFRESH_RATE) : 0;
    parameters.PresentationInterval = verticalSync == UNSET ? D3DPRESENT_INTERVAL_DEFAULT
                                      : verticalSync        ? D3DPRESENT_INTERVAL_ONE
                                                            : D3DPRESENT_INTERVAL_IMMEDIATE;
    return parameters;
}

static bool TryResetDevice(DxDeviceContext * context, D3DPRESENT_PARAMETERS parameters) {
    return context->device->TestCooperativeLevel() != D3DERR_DEVICELOST &&
           SUCCEEDED(context->device->Reset(&parameters));
}

static bool TryCreateDevice(DxDeviceContext * context, D3DPRESENT_PARAMETERS parameters) {
    const DxDeviceDesc & desc = context->desc;
    const bool prefersSoftwareProcessing = desc.compatFlags & DX_COMPAT_DISABLE_HARDWARE_VERTEX_PROCESSING ||
                                           !(desc.caps & GR_CAP_VERTEX_SHADERS);
    const u32 preferredBehaviour =
        prefersSoftwareProcessing ? D3DCREATE_SOFTWARE_VERTEXPROCESSING : D3DCREATE_HARDWARE_VERTEXPROCESSING;
    const u32 behavioursToTry[] = {D3DCREATE_PUREDEVICE | preferredBehaviour, preferredBehaviour,
                                   D3DCREATE_SOFTWARE_VERTEXPROCESSING};
    for (const u32 behaviour : behavioursToTry) {
        if (FAILED(DxGetDirect3D()->CreateDevice(desc.adapter, desc.deviceType, context->devWindow, behaviour,
                                                 &parameters, &context->device)))
            continue;
        context->usesSoftwareProcessing = behaviour & D3DCREATE_SOFTWARE_VERTEXPROCESSING;
        return true;
    }
    return false;
}

//===== After creation or reset =====

static void SetInitialStates(DxDeviceContext * context) {
    const D3DCOLORVALUE white = {1, 1, 1, 1}, none = {};
    const D3DMATERIAL9 material = {white, white, none, none, 0};
    const bool hasHardwareTransform = context->desc.caps & GR_CAP_HARDWARE_TRANSFORM;
    DxCheck(context->device->SetRenderState(D3DRS_NORMALIZENORMALS, hasHardwareTransform));
    DxCheck(context->device->SetRenderState(D3DRS_DITHERENABLE,
                                            TextureBitsPerPixel(context->deviceMode.Format) == 16));
    DxCheck(context->device->SetRenderState(D3DRS_LOCALVIEWER, 0));
    DxCheck(context->device->SetMaterial(&material));
}

static void ReportAdapterOnce(const DxDeviceContext * context) {
    static bool s_reported;
    D3DADAPTER_IDENTIFIER9 identifier = {};
    if (std::exchange(s_reported, true)) return;
    DxCheck(DxGetDirect3D()->GetAdapterIdentifier(context->desc.adapter, &identifier));
    const u64 version = identifier.DriverVersion;
    char text[1024];
    StrPrintfA(text, ArrayLength(text),
               "VendorId    = 0x%04x\r\nDeviceId    = 0x%04x\r\nVersion     = %u.%u.%04u.%04u\r\nDescription "
               "= %s\r\n"
               "Compat      = 0x%08x\r\nVidMem      = %u MB\r\n",
               identifier.VendorId, identifier.DeviceId, static_cast<u32>(version >> 48),
               static_cast<u32>(version >> 32 & 0xFFFF), static_cast<u32>(version >> 16 & 0xFFFF),
               static_cast<u32>(version & 0xFFFF), identifier.Description, context->desc.compatFlags,
               static_cast<u32>((u64{context->desc.videoMemory} + 0x80000) >> 20));
    ErrorReportSection("DirectX Device Info", text);
}

static void NotifyCore(DxDeviceContext * context, bool isNewDevice) {
    DevicePublishCaps(context);
    if (!isNewDevice) {
        OsInputPost({context->devWindow, OS_MSG_DEVICE_WAS_RESET, 0, 0});
        g_ddi.deviceNoteReset(context->deviceId);
        return;
    }
    const DxDeviceDesc & desc = context->desc;
    ReportAdapterOnce(context);
    SetMetricOfAllModes(context, GR_METRIC_VIDEO_MEMORY, desc.videoMemory);
    SetMetricOfAllModes(context, GR_METRIC_CLASS_VERTEX, desc.vertexClass);
    SetMetricOfAllModes(context, GR_METRIC_CLASS_PIXEL, desc.pixelClass);
    SetMetricOfAllModes(context, GR_METRIC_PCI_DEVICE, desc.deviceId);
    SetMetricOfAllModes(context, GR_METRIC_PCI_VENDOR, desc.vendorId);
    SetMetricOfAllModes(context, GR_METRIC_TEXTURE_MAX_CX, desc.maxTextureWidth);
    SetMetricOfAllModes(context, GR_METRIC_TEXTURE_MAX_CY, desc.maxTextureHeight);
}

static bool ResetOrCreate(DxDeviceContext * context) {
    ReleaseResourcesForReset(context);
    const bool isNewDevice = !context->device;
    D3DPRESENT_PARAMETERS parameters = ChoosePresentParameters(context);
    ImeSetSystemUi(parameters.Windowed);
    const bool isDepth16Only = parameters.Windowed && context->desc.compatFlags & DX_COMPAT_WINDOWED_DEPTH_16;
    bool succeeded = false;
    for (const D3DFORMAT depth : {D3DFMT_D24S8, D3DFMT_D16}) {
        if (depth == D3DFMT_D24S8 && isDepth16Only) continue;
        parameters.AutoDepthStencilFormat = depth;
        succeeded = isNewDevice ? TryCreateDevice(context, parameters) : TryResetDevice(context, parameters);
        if (succeeded) break;
    }
    context->devLost = !succeeded;
    if (!succeeded) return false;

    context->hasStencilBuffer = parameters.AutoDepthStencilFormat == D3DFMT_D24S8;
    context->depthFormat = parameters.AutoDepthStencilFormat;
    context->multiSampleType = parameters.MultiSampleType;
    context->multiSampleQuality = parameters.MultiSampleQuality;
    context->videoMemory = context->desc.videoMemory;
    context->resetPending = false;
    context->inScene = false;
    context->devRenderTarget = DDI_INVALID_ID;
    context->depthDisabled = false;
    DxCheck(context->device->GetDisplayMode(&context->deviceMode));
    context->deviceMode.Format = parameters.BackBufferFormat;
    SetInitialStates(context);
    DrawSelectedReset(context);
    ShaderStateReset(context);
    TextureRecreateLost(context);
    WindowSetGamma(context);
    NotifyCore(context, isNewDevice);
    return true;
}

//===== Settings =====

static void ApplyMode(DxDeviceContext * context) {
    GrMode mode = GR_MODE_HIDDEN;
    g_ddi.deviceGetMode(context->deviceId, &mode);
    if (mode == GR_MODE_WINDOWED && context->desc.compatFlags & DX_COMPAT_NO_WINDOWED)
        mode = GR_MODE_FULL_SCREEN;
    WindowAddVisibleCount((mode != GR_MODE_HIDDEN) - (context->devMode != GR_MODE_HIDDEN));
    context->devMode = mode;
    g_ddi.deviceSetMode(context->deviceId, mode, DDI_NOT_DIRTY);
}

static bool ApplyReset(DxDeviceContext * context, u32 dirtyFlags) {
    WindowSetStyle(context);
    WindowUpdateRect(context, dirtyFlags);
    if (!ResetOrCreate(context)) return false;  // keeps the requested size for the next attempt
    if (DeviceAcquireBackBuffer(context)) {
        DeviceSetMetric(context, GR_METRIC_CX, context->backBufferDesc.Width, DDI_NOT_DIRTY);
        DeviceSetMetric(context, GR_METRIC_CY, context->backBufferDesc.Height, DDI_NOT_DIRTY);
    }
    WindowMove(context, dirtyFlags);
    HostWindowShow(context->devWindow, context->devMode != GR_MODE_HIDDEN);
    return true;
}

// False: the window's size must change as well, which requires a reset.
static bool MoveWindowIfSizeUnchanged(DxDeviceContext * context, u32 dirtyFlags) {
    const HostRect previousRect = context->windowRect;
    WindowUpdateRect(context, dirtyFlags);
    const HostRect & rect = context->windowRect;
    if (rect.Width() != previousRect.Width() || rect.Height() != previousRect.Height()) return false;
    WindowMove(context, dirtyFlags);
    return true;
}

static void ApplySettingsWithoutReset(DxDeviceContext * context, u32 dirtyFlags) {
    if (!context->device || context->devLost) return;
    if (dirtyFlags & (DDI_DIRTY_CLIP_PLANES | DDI_DIRTY_MODE | DDI_DIRTY_DIMS))
        DeviceApplyClipPlanes(context, DDI_INVALID_ID, nullptr);
    if (dirtyFlags & (DDI_DIRTY_MODE | DDI_DIRTY_DIMS)) WindowBuildCursor(context);
    if (dirtyFlags & (DDI_DIRTY_GAMMA | DDI_DIRTY_MODE | DDI_DIRTY_DIMS)) WindowSetGamma(context);
    if (dirtyFlags & (DDI_DIRTY_VIEWPORT | DDI_DIRTY_MODE | DDI_DIRTY_DIMS)) DeviceApplyViewport(context);
}

// Reads the settings of the current mode. True: materials must be compiled again.
static bool ReadSettings(DxDeviceContext * context) {
    const u32 rate = DeviceGetMetric(context, GR_METRIC_FRAME_RATE_CAP);
    context->minFrameIntervalMs = rate ? 1000 / rate : 0;
    const u32 level = DeviceGetMetric(context, GR_METRIC_SHADER_LEVEL, 3);
    const bool isTrilinear =
        DeviceGetMetric(context, GR_METRIC_MIP_LINEAR) && context->desc.caps & GR_CAP_MIP_LINEAR;
    const bool needsNewShaders = level != context->shaderLevel || isTrilinear != context->isTrilinear;
    context->shaderLevel = level;
    context->isTrilinear = isTrilinear;
    return needsNewShaders;
}

static bool ApplyDirtySettings(DxDeviceContext * context, u32 dirtyFlags) {
    ApplyMode(context);
    if (context->devMode == GR_MODE_WINDOWED || dirtyFlags & (DDI_DIRTY_MODE | DDI_DIRTY_PRESENTATION))
        WindowReadDesktop(context);
    if (dirtyFlags & DDI_DIRTY_TITLE) WindowSetTitle(context);
    const bool needsNewShaders = ReadSettings(context);
    if (needsNewShaders) dirtyFlags |= DDI_DIRTY_SHADER_LEVEL;
    if (dirtyFlags & SHADER_DIRTY_FLAGS && context->device) ShaderDestroyAll(context);

    const bool onlyMoves = dirtyFlags & DDI_DIRTY_WINDOW_POSITION && !(dirtyFlags & RESET_DIRTY_FLAGS);
    if (onlyMoves && !MoveWindowIfSizeUnchanged(context, dirtyFlags)) dirtyFlags |= DDI_DIRTY_DIMS;
    const bool isMinimized = HostWindowIsMinimized(context->devWindow);
    if (isMinimized)
        context->deferredDirtyFlags |= dirtyFlags & RESET_DIRTY_FLAGS;  // applied when the window is restored
    if (dirtyFlags & RESET_DIRTY_FLAGS && !isMinimized) {
        if (!ApplyReset(context, dirtyFlags)) return false;
    } else if (dirtyFlags & SHADER_DIRTY_FLAGS && context->device && !context->devLost) {
        ShaderStateReset(context);
    }
    ApplySettingsWithoutReset(context, dirtyFlags);
    TextureSetMipBias(context, DeviceGetMetric(context, GR_METRIC_TEXTURE_DETAIL));
    return true;
}

DdiResult DeviceApplyParameters(DxDeviceContext * context, u32 dirtyFlags) {
    if (!DxGetDirect3D()) return DDI_NO_DIRECT3D;
    if (!context->devWindow) return DDI_OK;
    if (!VERIFY(!s_updating)) return DDI_NOT_APPLIED;
    DeviceEndScene(context);
    const HostRect previousRect = HostWindowGetClient(context->devWindow);
    s_updating = true;
    const bool succeeded =
        ApplyDirtySettings(context, dirtyFlags | std::exchange(context->deferredDirtyFlags, 0));
    s_updating = false;
    if (succeeded) WindowSyncSize(context, previousRect);
    return succeeded ? DDI_OK : DDI_NOT_APPLIED;
}

DdiResult DeviceReset(DxDeviceContext * context) {
    if (!VERIFY(context->device)) return DDI_NO_DEVICE;
    DeviceEndScene(context);
    if (!context->devLost && !(context->desc.compatFlags & DX_COMPAT_NO_RESET)) ResetOrCreate(context);
    return DDI_OK;
}

//===== Contexts =====

DdiResult DeviceCreate(DxDeviceContext * context, u32 adapter) {
    context->hasDirect3D = DxAcquireDirect3D();
    if (!context->hasDirect3D) return DDI_NO_DIRECT3D;
    if (!DxAdapterGetDesc(adapter, &context->desc)) return DDI_NO_DEVICE;
    if (!WindowCreate(context)) return DDI_NO_DEVICE;
    WindowAddVisibleCount(1);
    context->devMode = GR_MODE_WINDOWED;
    if (context->desc.caps & GR_CAP_VERTEX_SHADER_1_1)
        context->maxBones = (context->desc.vertexConstants - SHADER_MAX_VS_CONST) / 3;
    return DDI_OK;
}

void DeviceDestroy(DxDeviceContext * context) {
    VERIFY(!s_updating);
    s_updating = true;
    if (context->device) {
        DeviceEndScene(context);
        context->devRenderTarget = DDI_INVALID_ID;
        PerfDestroy(context);
        ShaderDestroyAll(context);
        ReleaseResourcesForReset(context);
        TextureDestroyAll(context);
        DxRelease(&context->device);
    }
    if (context->devWindow) HostWindowDestroy(context->devWindow);
    s_updating = false;
    if (context->hasDirect3D) DxReleaseDirect3D();
}
