// Adapter, display modes and device capabilities: all queries that need no device.
#include "host/gl/gldevice.h"
#include "host/window/windowhost.h"
#include <algorithm>
#include <cstring>

// The engine has a table of driver faults by vendor, device and version (dx9chips.cpp). None of them applies here, so
// the vendor is unknown and the version above all others. Device 1 selects its settings for software rendering.
constexpr u32 VENDOR_NONE = 0, DEVICE_GPU = 0, DEVICE_SOFTWARE = 1;
constexpr u64 DRIVER_VERSION = u64{32} << 48;

namespace {

D3DDISPLAYMODE GetDesktopMode() {
    const HostMonitor monitor = HostMonitorPrimary();
    return {static_cast<u32>(monitor.rect.Width()), static_cast<u32>(monitor.rect.Height()),
            monitor.refreshRate, D3DFMT_X8R8G8B8};
}

std::vector<D3DDISPLAYMODE> ReadModes() {
    constexpr int PRIMARY_DISPLAY = 0;
    std::vector<D3DDISPLAYMODE> modes;
    WindowThreadRun([&] {
        for (int i = 0; i < SDL_GetNumDisplayModes(PRIMARY_DISPLAY); ++i) {
            SDL_DisplayMode mode;
            if (SDL_GetDisplayMode(PRIMARY_DISPLAY, i, &mode) || mode.w <= 0 || mode.h <= 0) continue;
            modes.push_back({static_cast<u32>(mode.w), static_cast<u32>(mode.h),
                             static_cast<u32>(mode.refresh_rate), D3DFMT_X8R8G8B8});
        }
    });
    if (modes.empty()) modes.push_back(GetDesktopMode());  // no monitor: a single mode without a size
    const auto isLess = [](const D3DDISPLAYMODE & a, const D3DDISPLAYMODE & b) {
        return std::tie(a.Width, a.Height, a.RefreshRate) < std::tie(b.Width, b.Height, b.RefreshRate);
    };
    const auto isSame = [&](const D3DDISPLAYMODE & a, const D3DDISPLAYMODE & b) {
        return !isLess(a, b) && !isLess(b, a);
    };
    std::sort(modes.begin(), modes.end(), isLess);
    modes.erase(std::unique(modes.begin(), modes.end(), isSame), modes.end());
    return modes;
}

class GlAdapter final : public IDirect3D9 {
public:
    u32 Release() override {
        delete this;
        return 0;
    }
    u32 GetAdapterCount() override { return 1; }
    HRESULT GetAdapterIdentifier(u32 adapter, D3DADAPTER_IDENTIFIER9 * identifier) override {
        *identifier = {};
        if (adapter) return D3DERR_INVALIDCALL;
        std::strncpy(identifier->Description, GlGetInfo().renderer.c_str(),
                     sizeof identifier->Description - 1);
        identifier->DriverVersion = DRIVER_VERSION;
        identifier->VendorId = VENDOR_NONE;
        identifier->DeviceId = GlGetInfo().hasGpu ? DEVICE_GPU : DEVICE_SOFTWARE;
        return D3D_OK;
    }
    u32 GetAdapterModeCount(u32 adapter, D3DFORMAT format) override {
        return !adapter && format == D3DFMT_X8R8G8B8 ? static_cast<u32>(m_modes.size()) : 0;
    }
    HRESULT EnumAdapterModes(u32 adapter, D3DFORMAT format, u32 index, D3DDISPLAYMODE * mode) override {
        *mode = {};
        if (index >= GetAdapterModeCount(adapter, format)) return D3DERR_INVALIDCALL;
        *mode = m_modes[index];
        return D3D_OK;
    }
    HRESULT GetAdapterDisplayMode(u32 adapter, D3DDISPLAYMODE * mode) override {
        *mode = GetDesktopMode();
        return adapter ? D3DERR_INVALIDCALL : D3D_OK;
    }
    HRESULT GetDeviceCaps(u32 adapter, u32 deviceType, D3DCAPS9 * caps) override;

    HRESULT CheckDeviceFormat(u32, u32, D3DFORMAT, u32 usage, u32, D3DFORMAT format) override {
        const DeviceFormat * info = DeviceFormatGet(format);
        const u32 requiredUse = usage & D3DUSAGE_RENDERTARGET ? DEVICE_USE_TARGET : DEVICE_USE_TEXTURE;
        return info && (info->useFlags & requiredUse) ? D3D_OK : D3DERR_NOTAVAILABLE;
    }
    HRESULT CheckDepthStencilMatch(u32, u32, D3DFORMAT, D3DFORMAT, D3DFORMAT depth) override {
        const DeviceFormat * info = DeviceFormatGet(depth);
        return info && (info->useFlags & DEVICE_USE_DEPTH) ? D3D_OK : D3DERR_NOTAVAILABLE;
    }
    HRESULT CheckDeviceMultiSampleType(u32, u32, D3DFORMAT, bool, u32 type, u32 * qualityLevels) override {
        // Quality level q means 2 << q samples.
        u32 levels = 0;
        for (u32 samples = 2; samples <= GlGetInfo().maxSamples; samples *= 2) ++levels;
        const bool isAvailable =
            type == D3DMULTISAMPLE_NONMASKABLE ? levels > 0 : type <= GlGetInfo().maxSamples;
        if (qualityLevels)
            *qualityLevels = !isAvailable ? 0 : type == D3DMULTISAMPLE_NONMASKABLE ? levels : 1;
        return isAvailable ? D3D_OK : D3DERR_NOTAVAILABLE;
    }
    HRESULT CreateDevice(u32 adapter, u32 deviceType, HWindow focusWindow, u32,
                         D3DPRESENT_PARAMETERS * parameters, IDirect3DDevice9 ** device) override {
        *device = nullptr;
        if (adapter || deviceType != D3DDEVTYPE_HAL) return D3DERR_INVALIDCALL;
        if (!parameters->hDeviceWindow) parameters->hDeviceWindow = focusWindow;
        return GlDevice::Create(parameters, GetDesktopMode(), device);
    }

private:
    std::vector<D3DDISPLAYMODE> m_modes = ReadModes();
};

HRESULT GlAdapter::GetDeviceCaps(u32 adapter, u32 deviceType, D3DCAPS9 * caps) {
    *caps = {};
    if (adapter || deviceType != D3DDEVTYPE_HAL) return D3DERR_NOTAVAILABLE;
    const GlInfo & info = GlGetInfo();
    caps->Caps2 = D3DCAPS2_FULLSCREENGAMMA;
    caps->DevCaps = D3DDEVCAPS_HWTRANSFORMANDLIGHT | D3DDEVCAPS_HWRASTERIZATION;
    caps->TextureFilterCaps = D3DPTFILTERCAPS_MIPFPOINT | D3DPTFILTERCAPS_MIPFLINEAR;
    if (info.maxAnisotropy > 1) caps->TextureFilterCaps |= D3DPTFILTERCAPS_MINFANISOTROPIC;
    caps->CubeTextureFilterCaps = caps->TextureFilterCaps;
    caps->MaxTextureWidth = caps->MaxTextureHeight = info.maxTextureSize;
    caps->MaxAnisotropy = static_cast<u32>(info.maxAnisotropy);
    caps->MaxTextureBlendStages = DEVICE_STAGES;
    caps->MaxSimultaneousTextures = DEVICE_SAMPLERS;
    caps->MaxVertexShaderConst = DEVICE_VERTEX_CONSTANTS;
    caps->VertexShaderVersion = D3DVS_VERSION(2, 0);
    caps->PixelShaderVersion = D3DPS_VERSION(2, 0);
    return D3D_OK;
}

}  // namespace

static Direct3DCreateProc s_createOverride;

void Direct3DSetCreateProc(Direct3DCreateProc proc) { s_createOverride = proc; }

IDirect3D9 * Direct3DCreate9(u32 sdkVersion) {
    if (s_createOverride) return s_createOverride(sdkVersion);
    return sdkVersion == D3D_SDK_VERSION && !GlGetInfo().missingFeature ? new GlAdapter : nullptr;
}

const char * HostMissingDriverFeature() { return GlGetInfo().missingFeature; }
u32 HostVideoMemoryMegabytes() { return GlGetInfo().videoMemoryMb; }
