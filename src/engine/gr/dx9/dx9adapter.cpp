#include "engine/gr/dx9/dx9adapter.h"
#include "base/rtl/array.h"
#include "base/rtl/str.h"

static struct {
    IDirect3D9 * direct3D = nullptr;
    u32 refCount = 0;
    TArray<DxDeviceDesc> descs;
} s_shared;

const u32 MAX_VIDEO_MEMORY_MB = 4095;  // the byte count has 32 bits

static u32 GetVideoMemoryBytes(u32 compatFlags) {
    if (compatFlags & DX_COMPAT_16_MB) return 16u << 20;
    if (compatFlags & DX_COMPAT_64_MB) return 64u << 20;
    return std::min(HostVideoMemoryMegabytes(), MAX_VIDEO_MEMORY_MB) << 20;
}

static u32 GetTextureCaps(const D3DCAPS9 & caps, u32 compatFlags) {
    u32 flags = 0;
    const u32 filters = caps.TextureFilterCaps;
    if (filters & D3DPTFILTERCAPS_MINFANISOTROPIC && !(compatFlags & DX_COMPAT_NO_ANISOTROPY)) {
        if (caps.MaxAnisotropy >= 4) flags |= GR_CAP_ANISOTROPY_4;
        if (caps.MaxAnisotropy >= 8) flags |= GR_CAP_ANISOTROPY_8;
        if (caps.MaxAnisotropy >= 16) flags |= GR_CAP_ANISOTROPY_16;
    }
    if (filters & D3DPTFILTERCAPS_MIPFLINEAR) flags |= GR_CAP_MIP_LINEAR;
    if (caps.CubeTextureFilterCaps & D3DPTFILTERCAPS_MIPFPOINT) flags |= GR_CAP_CUBE_MIPS;
    const u32 sizeCaps = caps.TextureCaps & (D3DPTEXTURECAPS_POW2 | D3DPTEXTURECAPS_NONPOW2CONDITIONAL);
    if (sizeCaps != D3DPTEXTURECAPS_POW2) flags |= GR_CAP_ANY_TEXTURE_SIZE;
    return flags;
}

// Vertex shaders are only used together with pixel shaders.
static u32 GetShaderCaps(DxDeviceDesc * desc) {
    u32 flags = 0;
    if (desc->compatFlags & DX_COMPAT_ASSUME_VERTEX_SHADERS) {
        VERIFY(desc->compatFlags & DX_COMPAT_DISABLE_HARDWARE_VERTEX_PROCESSING);
        desc->vertexShaderVersion = D3DVS_VERSION(1, 1);
        flags |= GR_CAP_HARDWARE_TRANSFORM;
    }
    if (desc->pixelShaderVersion >= D3DPS_VERSION(1, 1)) flags |= GR_CAP_PIXEL_SHADER_1_1;
    if (desc->pixelShaderVersion >= D3DPS_VERSION(1, 4)) flags |= GR_CAP_PIXEL_SHADER_1_4;
    if (desc->pixelShaderVersion >= D3DPS_VERSION(2, 0)) flags |= GR_CAP_PIXEL_SHADER_2_0;
    const bool hasVertexShaders =
        desc->vertexShaderVersion >= D3DVS_VERSION(1, 1) && flags & GR_CAP_PIXEL_SHADER_1_1;
    if (hasVertexShaders && !(desc->compatFlags & DX_COMPAT_NO_VERTEX_SHADERS))
        flags |= GR_CAP_VERTEX_SHADER_1_1 | GR_CAP_VERTEX_SHADERS;
    if (desc->compatFlags & DX_COMPAT_NO_PIXEL_SHADERS) flags &= ~GR_CAP_PIXEL_SHADER_1_1;
    return flags;
}

// Prefers antialiasing by samples; otherwise uses the adapter's quality levels.
static u32 GetMultisampleCaps(IDirect3D9 * direct3D, DxDeviceDesc * desc, bool hasExtraQualityLevel) {
    if (desc->compatFlags & DX_COMPAT_NO_MULTISAMPLE) return 0;
    auto checkSampleType = [&](u32 type, u32 * quality) {
        return SUCCEEDED(direct3D->CheckDeviceMultiSampleType(desc->adapter, desc->deviceType,
                                                              D3DFMT_X8R8G8B8, false, type, quality));
    };
    static const u32 SAMPLE_TYPES[] = {D3DMULTISAMPLE_2_SAMPLES, D3DMULTISAMPLE_3_SAMPLES,
                                       D3DMULTISAMPLE_4_SAMPLES, D3DMULTISAMPLE_8_SAMPLES};
    u32 flags = 0;
    for (u32 i = 0; i < ArrayLength(SAMPLE_TYPES); i++)
        if (checkSampleType(SAMPLE_TYPES[i], nullptr)) flags |= GR_CAP_MULTISAMPLE_1 << i;
    if (flags & (GR_CAP_MULTISAMPLE_1 | GR_CAP_MULTISAMPLE_2 | GR_CAP_MULTISAMPLE_3)) return flags;

    u32 quality = 0;
    if (!checkSampleType(D3DMULTISAMPLE_NONMASKABLE, &quality)) return flags;
    // The driver's quality for each level of antialiasing.
    static const u8 QUALITY_LEVELS[2][DX_MULTISAMPLE_LEVELS] = {{0, 0, 0, 1, 1}, {0, 0, 1, 2, 2}};
    desc->nonMaskable = true;
    MemCopy(desc->quality, QUALITY_LEVELS[hasExtraQualityLevel], sizeof(desc->quality));
    flags |= GR_CAP_MULTISAMPLE_1;
    if (hasExtraQualityLevel) {
        if (quality >= 1) flags |= GR_CAP_MULTISAMPLE_2;
        if (quality >= 2) flags |= GR_CAP_MULTISAMPLE_3;
    } else if (quality >= 1) {
        flags |= GR_CAP_MULTISAMPLE_3;
    }
    return flags;
}

static void AddAdapterDesc(IDirect3D9 * direct3D, u32 adapter) {
    D3DCAPS9 caps = {};
    if (FAILED(direct3D->GetDeviceCaps(adapter, D3DDEVTYPE_HAL, &caps))) return;
    if (!(caps.DevCaps & D3DDEVCAPS_HWRASTERIZATION)) return;
    D3DADAPTER_IDENTIFIER9 identifier = {};
    direct3D->GetAdapterIdentifier(adapter, &identifier);
    const DxChip chip = DxChipFind(identifier.VendorId, identifier.DeviceId, identifier.DriverVersion);

    DxDeviceDesc desc = {};
    desc.adapter = adapter;
    desc.deviceType = D3DDEVTYPE_HAL;
    desc.deviceId = identifier.DeviceId;
    desc.vendorId = identifier.VendorId;
    desc.compatFlags = chip.compatFlags | DX_COMPAT_NO_CLIP_PLANES;
    desc.clipPlanes = caps.MaxUserClipPlanes;
    desc.vertexClass = chip.vertexClass;
    desc.pixelClass = chip.pixelClass;
    desc.pixelShaderVersion = caps.PixelShaderVersion;
    desc.vertexShaderVersion = caps.VertexShaderVersion;
    desc.textureStages = std::min(caps.MaxTextureBlendStages, caps.MaxSimultaneousTextures);
    desc.videoMemory = GetVideoMemoryBytes(desc.compatFlags);
    desc.maxTextureWidth = caps.MaxTextureWidth;
    desc.maxTextureHeight = caps.MaxTextureHeight;
    StrCopy(desc.vendorName, chip.vendorName, ArrayLength(desc.vendorName));

    desc.caps = GR_CAP_ALWAYS | GR_CAP_HARDWARE_CURSOR | GR_CAP_HARDWARE_RASTER;
    if (caps.DevCaps & D3DDEVCAPS_HWTRANSFORMANDLIGHT) desc.caps |= GR_CAP_HARDWARE_TRANSFORM;
    if (caps.Caps2 & D3DCAPS2_FULLSCREENGAMMA) desc.caps |= GR_CAP_GAMMA;
    desc.caps |= GetTextureCaps(caps, desc.compatFlags);
    desc.caps |= GetShaderCaps(&desc);
    desc.caps |= GetMultisampleCaps(direct3D, &desc, chip.hasExtraQualityLevel);
    if (desc.caps & GR_CAP_VERTEX_SHADER_1_1) {
        desc.vertexConstants = std::clamp(caps.MaxVertexShaderConst, 96u, 256u);
        desc.vertexInstructions = 128;
    }
    s_shared.descs.Add(desc);
}

IDirect3D9 * DxGetDirect3D() {
    if (s_shared.direct3D) return s_shared.direct3D;
    s_shared.direct3D = Direct3DCreate9(D3D_SDK_VERSION);
    if (!s_shared.direct3D) return nullptr;
    s_shared.descs.Clear();
    const u32 adapterCount = s_shared.direct3D->GetAdapterCount();
    for (u32 i = 0; i < adapterCount; i++) AddAdapterDesc(s_shared.direct3D, i);
    return s_shared.direct3D;
}

bool DxAcquireDirect3D() {
    if (!DxGetDirect3D()) return false;
    s_shared.refCount++;
    return true;
}

void DxReleaseDirect3D() {
    if (!VERIFY(s_shared.refCount) || --s_shared.refCount) return;
    s_shared.descs.SetCapacity(0);
    s_shared.direct3D->Release();
    s_shared.direct3D = nullptr;
}

bool DxAdapterGetDesc(u32 index, DxDeviceDesc * desc) {
    if (index >= s_shared.descs.Count()) return false;
    *desc = s_shared.descs[index];
    return true;
}
