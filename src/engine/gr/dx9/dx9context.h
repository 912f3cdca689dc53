// dx9context.h - everything that the back end knows of one device.
//
// The core files a device under its own index; all other files of this folder work on this record. It
// lives from DDI_CMD_CREATE_DEVICE to DDI_CMD_DESTROY_DEVICE, and outlives any number of lost devices.
// One thread uses it, the one that executes commands, which also owns the window.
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
    bool enabled;
    u32 color;  // ARGB
    f32 colorFloat[4];
    f32 range[4];  // start, end, 1 / (end - start), end / (end - start)
    bool heightEnabled;
    f32 height[4];  // low, 1 / (2 (high - low)), 1 / (high - low), high / (high - low)
};

struct DxDeclaration {
    u32 fvf;
    IDirect3DVertexDeclaration9 * declaration;
};

struct DxDeviceContext {
    u32 index = 0;
    DxDeviceDesc desc = {};
    IDirect3DDevice9 * device = nullptr;
    bool bound = false;  // this device holds a reference of the binding
    bool devLost = false;
    bool resetPending = false;  // the driver failed; the frame's end asks for a reset
    bool inScene = false;
    bool drawInBatch = false;
    bool drawIsBound = false;  // what the last batch drew with still is on the device
    bool stencil = false;
    bool softwareVertices = false;
    bool trilinear = false;
    u32 frame = 1;       // never 0
    u32 triedFrame = 0;  // the last one in which a lost device was asked to come back
    u32 maxBones = 0;
    u32 shaderLevel = 3;  // of quality, 0 to 3
    u32 videoMemory = 0;

    // scene
    DxFog fog = {};
    DxLight lights[GR_LIGHT_SLOTS] = {};
    TArray<GrFloat4> clipPlanes;
    u32 clipState = DDI_INVALID_ID;  // the transform state that the device's planes belong to

    // what the device holds
    DxStates states = {};
    DxConstantShadow constants = {};
    DxSelected selected = {};
    DxShaders shaders;
    DxTextures textures;
    DxBuffers buffers;
    TArray<DxDeclaration> declarations;
    DxPerfDisplay * perfDisplay = nullptr;

    // targets
    u32 devRenderTarget = DDI_INVALID_ID;      // a texture; none: the back buffer
    Rect2f viewport = {0, 0, 1, 1};            // of the target, y upwards
    bool depthDisabled = false;                // the target has no depth buffer
    IDirect3DSurface9 * backBuffer = nullptr;  // held while a frame needs them
    IDirect3DSurface9 * backBufferDepth = nullptr;
    D3DSURFACE_DESC backBufferDesc = {};
    IDirect3DSurface9 * targetDepth = nullptr;  // for textures larger than the back buffer
    u32 targetDepthWidth = 0;
    u32 targetDepthHeight = 0;
    IDirect3DSurface9 * capture = nullptr;  // system memory, kept between screenshots
    D3DSURFACE_DESC captureDesc = {};
    D3DFORMAT depthFormat = D3DFMT_UNKNOWN;
    u32 multiSampleType = 0;
    u32 multiSampleQuality = 0;

    // window
    HWindow devWindow = nullptr;
    GrMode devMode = GR_MODE_HIDDEN;
    u32 windowUpdates = 0;  // DDI_DIRTY_... that could not be applied when they came
    D3DDISPLAYMODE desktopMode = {};
    D3DDISPLAYMODE deviceMode = {};
    HostRect workArea = {};
    HostRect windowRect = {};  // of the client area
    HostRect toldRect = {};    // what the window itself last said of it
    u32 monitor = 0;
    HCursor cursor = nullptr;
    u32 cursorTexture = DDI_INVALID_ID;
    Coord2i cursorHotspot = {};
    u64 lastPresent = 0;       // 100 ns
    u32 minFrameInterval = 0;  // ms
};

extern DdiCallbackTable g_ddi;  // the core, as the last device was created with it

// True for success. A failure that nobody expects is reported with its place, and the work goes on.
bool DxReportFailure(HRESULT result, const char * file, u32 line);
inline bool DxReport(HRESULT result, const char * file = __builtin_FILE(), u32 line = __builtin_LINE()) {
    return SUCCEEDED(result) || DxReportFailure(result, file, line);
}

// The place of the core's object `id`, grown on demand.
const u32 DX_MAX_IDS = 1 << 22;
template <class T>
inline T * DxSlot(TArray<T> * array, u32 id) {
    if (!VERIFY(id < DX_MAX_IDS)) return nullptr;
    if (id >= array->Count()) array->SetCountZero(id + 1);
    return &(*array)[id];
}

// Whether a record's size can be true, with this many bytes left.
inline bool DdiRecordFits(const GrCommand * record, u32 left) {
    return left >= sizeof(GrCommand) && record->size >= sizeof(GrCommand) && record->size <= left &&
           record->size % 8 == 0;
}

// `record` as the command C, or null when it is too short for one.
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
