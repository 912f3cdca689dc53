// dx9adapter.h - graphics adapters and their capabilities.
//
// Direct3D is initialised for the first device, and released with the last one. Each adapter is then described once
// by its capabilities, video memory, and compatibility flags for GPUs and drivers with known faults (dx9chips.cpp).
// All other files of the back end only use this description.
#pragma once
#include "engine/gr/ddi.h"
#include "host/device/device.h"

enum EDxCompat : u32 {
    DX_COMPAT_NO_CLIP_PLANES = 0x1,  // the projection's near plane replaces the clip plane
    DX_COMPAT_OWN_CURSOR = 0x2,
    DX_COMPAT_TARGETS_LIKE_BACK_BUFFER = 0x4,
    DX_COMPAT_NO_HAZE = 0x8,
    DX_COMPAT_NO_ANISOTROPY = 0x10,
    DX_COMPAT_DISABLE_HARDWARE_VERTEX_PROCESSING = 0x40,
    DX_COMPAT_PLAIN_LOCKS = 0x100,
    DX_COMPAT_NO_MULTISAMPLE = 0x200,
    DX_COMPAT_NO_BUMP_ENV = 0x400,
    DX_COMPAT_NO_PIXEL_SHADERS = 0x800,
    DX_COMPAT_NO_RENDER_TARGETS = 0x1000,
    DX_COMPAT_NO_RESET = 0x2000,
    DX_COMPAT_WINDOWED_DEPTH_16 = 0x4000,
    DX_COMPAT_NO_32_BIT_TEXTURES = 0x8000,
    DX_COMPAT_NO_VERTEX_SHADERS = 0x10000,
    DX_COMPAT_SOFTWARE_SKINNING = 0x20000,
    DX_COMPAT_NO_WINDOWED = 0x40000,
    DX_COMPAT_CLEAR_COLOR = 0x80000,
    DX_COMPAT_NO_DXT1_ALPHA = 0x200000,
    DX_COMPAT_OLD_DRIVER = 0x400000,
    DX_COMPAT_TARGETS_NEED_DEPTH = 0x800000,
    DX_COMPAT_ASSUME_VERTEX_SHADERS = 0x4000000,
    DX_COMPAT_16_MB = 0x8000000,
    DX_COMPAT_64_MB = 0x10000000,
};

constexpr u32 DxAnisotropy(u32 caps) {  // highest supported level of anisotropic filtering
    return caps & GR_CAP_ANISOTROPY_16 ? 16 : caps & GR_CAP_ANISOTROPY_8 ? 8 : 4;
}

const u32 DX_MULTISAMPLE_LEVELS = 5;  // 0: off, then 2, 3, 4 and 8 samples

struct DxDeviceDesc {
    u32 adapter;
    u32 compatFlags;
    u32 deviceType;
    u32 caps;  // bits of GR_METRIC_CAPS, without GR_CAP_STENCIL
    u32 deviceId;
    u32 vendorId;
    u32 clipPlanes;
    u32 vertexConstants;  // registers; 0: no vertex shaders
    u32 vertexInstructions;
    bool nonMaskable;                   // antialiasing is selected by quality instead of samples
    u8 quality[DX_MULTISAMPLE_LEVELS];  // quality by multisample level, if nonMaskable
    u32 vertexClass;                    // speed class of the GPU, 0 to 2, for vertices and for pixels
    u32 pixelClass;
    u32 pixelShaderVersion;
    u32 vertexShaderVersion;
    u32 textureStages;
    u32 videoMemory;  // bytes
    u32 maxTextureWidth;
    u32 maxTextureHeight;
    char16_t vendorName[32];
};

// Initialises Direct3D and describes the adapters. Each success needs a DxReleaseDirect3D.
bool DxAcquireDirect3D();
void DxReleaseDirect3D();
IDirect3D9 * DxGetDirect3D();  // initialises if needed, without adding a reference; null: no Direct3D
bool DxAdapterGetDesc(u32 index, DxDeviceDesc * desc);

// Properties of a GPU model and its driver, from the tables in dx9chips.cpp.
struct DxChip {
    u32 compatFlags;
    u32 vertexClass;
    u32 pixelClass;
    bool hasExtraQualityLevel;  // non-maskable antialiasing has one more usable level
    const char16_t * vendorName;
};
DxChip DxChipFind(u32 vendorId, u32 deviceId, u64 driverVersion);
constexpr u64 DxDriverVersion(u64 a, u64 b, u64 c, u64 d) { return a << 48 | b << 32 | c << 16 | d; }
