// dx9context.h - the back end's state of one device.
//
// A context exists from DDI_CMD_CREATE_DEVICE to DDI_CMD_DESTROY_DEVICE, even while the Direct3D device is lost. Only
// for the thread that executes commands, which also owns the window.
#pragma once
#include "base/rtl/owner.h"
#include "engine/gr/dx9/dx9adapter.h"
#include "engine/gr/dx9/dx9buffer.h"
#include "engine/gr/dx9/dx9const.h"
#include "engine/gr/dx9/dx9device.h"
#include "engine/gr/dx9/dx9draw.h"
#include "engine/gr/dx9/dx9perf.h"
#include "engine/gr/dx9/dx9shader.h"
#include "engine/gr/dx9/dx9state.h"
#include "engine/gr/dx9/dx9texture.h"
#include "engine/gr/dx9/dx9window.h"

struct DxFog {
    bool isEnabled;
    u32 color;  // ARGB
    f32 colorFloat[4];
    f32 distanceParams[4];  // start, end, 1 / (end - start), end / (end - start)
    bool isHeightFogEnabled;
    f32 heightParams[4];  // low, 1 / (2 (high - low)), 1 / (high - low), high / (high - low)
};

struct DxDeclaration {
    u32 fvf;
    IDirect3DVertexDeclaration9 * declaration;
};

struct DxDeviceContext {
    u32 deviceId = 0;
    DxDeviceDesc desc = {};
    IDirect3DDevice9 * device = nullptr;
    bool hasDirect3D = false;  // DxAcquireDirect3D has succeeded
    bool devLost = false;
    bool resetPending = false;  // driver error: the end of the frame will request a reset
    bool inScene = false;
    bool drawInBatch = false;
    bool isDrawStateBound = false;  // the last batch's buffers, textures and shaders are still bound
    bool hasStencilBuffer = false;
    bool usesSoftwareProcessing = false;  // vertices are transformed on the CPU
    bool isTrilinear = false;
    u32 frame = 1;             // never 0
    u32 lastAttemptFrame = 0;  // frame of the last attempt to restore a lost device
    u32 maxBones = 0;
    u32 shaderLevel = 3;  // quality setting, 0 to 3
    u32 videoMemory = 0;

    // Scene
    DxFog fog = {};
    DxLight lights[GR_LIGHT_SLOTS] = {};
    TArray<GrFloat4> clipPlanes;
    u32 clipTransformId = DDI_INVALID_ID;  // transform state for which the device's clip planes were computed

    // Device state and resources
    DxStates states = {};
    DxConstantCache constants = {};
    DxSelectedState selectedState = {};
    DxShaders shaders;
    DxTextures textures;
    DxBuffers buffers;
    TArray<DxDeclaration> declarations;
    DxPerfDisplay * perfDisplay = nullptr;

    // Render targets
    u32 devRenderTarget = DDI_INVALID_ID;      // texture id; DDI_INVALID_ID: the back buffer
    Rect2f viewport = {0, 0, 1, 1};            // of the target, y upwards
    bool depthDisabled = false;                // the render target has no depth buffer
    IDirect3DSurface9 * backBuffer = nullptr;  // both are only referenced during a frame
    IDirect3DSurface9 * backBufferDepth = nullptr;
    D3DSURFACE_DESC backBufferDesc = {};
    IDirect3DSurface9 * targetDepth = nullptr;  // depth buffer for textures larger than the back buffer
    u32 targetDepthWidth = 0;
    u32 targetDepthHeight = 0;
    IDirect3DSurface9 * captureSurface = nullptr;  // in system memory, for screenshots
    D3DSURFACE_DESC captureDesc = {};
    D3DFORMAT depthFormat = D3DFMT_UNKNOWN;
    u32 multiSampleType = 0;
    u32 multiSampleQuality = 0;

    // Window
    HWindow devWindow = nullptr;
    GrMode devMode = GR_MODE_HIDDEN;
    u32 deferredDirtyFlags = 0;  // DDI_DIRTY_... to apply when the window is no longer minimised or updating
    D3DDISPLAYMODE desktopMode = {};
    D3DDISPLAYMODE deviceMode = {};
    HostRect workArea = {};
    HostRect windowRect = {};    // target client area
    HostRect reportedRect = {};  // client area according to the last WM_MOVE and WM_SIZE
    u32 monitor = 0;
    HCursor cursor = nullptr;
    u32 cursorTexture = DDI_INVALID_ID;
    Coord2i cursorHotspot = {};
    u64 lastPresentTime = 0;     // time of the last frame, in 100 ns
    u32 minFrameIntervalMs = 0;  // ms
};

extern DdiCallbackTable g_ddi;  // callbacks of the core, from the last DdiCmdCreateDevice

// Returns whether the call succeeded. Failures are logged with the caller's source location.
bool DxReportFailure(HRESULT result, const char * file, u32 line);
inline bool DxCheck(HRESULT result, const char * file = __builtin_FILE(), u32 line = __builtin_LINE()) {
    return SUCCEEDED(result) || DxReportFailure(result, file, line);
}

// Returns the array element for an object of the core. Grows the array if needed. Null: invalid id.
const u32 DX_MAX_IDS = 1 << 22;
template <class T>
inline T * DxGetSlot(TArray<T> * array, u32 id) {
    if (!VERIFY(id < DX_MAX_IDS)) return nullptr;
    if (id >= array->Count()) array->SetCountZero(id + 1);
    return &(*array)[id];
}

// Whether a record has a valid size. remainingBytes: of the buffer.
inline bool DdiIsRecordValid(const GrCommand * record, u32 remainingBytes) {
    return remainingBytes >= sizeof(GrCommand) && record->size >= sizeof(GrCommand) &&
           record->size <= remainingBytes && record->size % 8 == 0;
}

// Casts a record to command C. Null: it is too short.
template <class C>
inline const C * DdiRecordAs(const GrCommand * record) {
    return VERIFY(record->size >= sizeof(C)) ? static_cast<const C *>(record) : nullptr;
}

template <class T>
inline void DxRelease(T ** object) {
    if (*object) (*object)->Release();
    *object = nullptr;
}

inline void DxReleaseObject(IDirect3DObject9 * object) { object->Release(); }
template <class T>
using DxOwner = Owner<T, DxReleaseObject>;
