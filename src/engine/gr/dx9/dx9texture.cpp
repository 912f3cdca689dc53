#include "engine/gr/dx9/dx9texture.h"
#include "base/rtl/log.h"
#include "engine/gr/dx9/dx9context.h"
#include <bit>
#include <limits>
#include <tuple>

// Texture flags that only the back end uses.
const u32 TEXTURE_FLAG_ONE_LESS = 0x8;  // skips one level less than the quality setting requires
const u32 TEXTURE_FLAG_ALPHA = 0x80;

//===== Formats =====

static const struct {
    D3DFORMAT format;
    bool alpha;
} FORMATS[GR_FORMATS] = {
    {D3DFMT_A8R8G8B8, true},   // ARGB8888
    {D3DFMT_X8R8G8B8, false},  // XRGB8888
    {D3DFMT_A4R4G4B4, true},   // ARGB4444
    {D3DFMT_A1R5G5B5, true},   // ARGB1555
    {D3DFMT_R8G8B8, false},    // RGB888
    {D3DFMT_R5G6B5, false},    // RGB565
    {D3DFMT_X1R5G5B5, false},  // RGB555
    {D3DFMT_R32F, false},      // R32F
    {D3DFMT_A8L8, true},       // AL88
    {D3DFMT_A4L4, true},       // AL44
    {D3DFMT_UNKNOWN, false},   // AL8
    {D3DFMT_L8, false},        // L8
    {D3DFMT_A8, true},         // A8
    {D3DFMT_UNKNOWN, true},    // P8
    {D3DFMT_V8U8, false},      // VU88
    {D3DFMT_DXT1, true},       // DXT1
    {D3DFMT_DXT2, true},       // DXT2
    {D3DFMT_DXT3, true},       // DXT3
    {D3DFMT_DXT4, true},       // DXT4
    {D3DFMT_DXT5, true},       // DXT5
    {D3DFMT_UNKNOWN, true},    // DXTA
    {D3DFMT_DXT5, false},      // DXTL
    {D3DFMT_DXT5, false},      // DXTN
};

const u32 FORMATS_32_BIT = 1u << GR_FORMAT_ARGB8888 | 1u << GR_FORMAT_XRGB8888 | 1u << GR_FORMAT_RGB888;

D3DFORMAT TextureDeviceFormat(GrFormat grFormat) {
    return grFormat < GR_FORMATS ? FORMATS[grFormat].format : D3DFMT_UNKNOWN;
}

u32 TextureBitsPerPixel(D3DFORMAT format) {
    switch (format) {
    case D3DFMT_A8R8G8B8:
    case D3DFMT_X8R8G8B8: return 32;
    case D3DFMT_R8G8B8: return 24;
    case D3DFMT_R5G6B5:
    case D3DFMT_X1R5G5B5:
    case D3DFMT_A1R5G5B5:
    case D3DFMT_A4R4G4B4:
    case D3DFMT_X4R4G4B4:
    case D3DFMT_V8U8: return 16;
    case D3DFMT_A8:
    case D3DFMT_DXT2:
    case D3DFMT_DXT3:
    case D3DFMT_DXT4:
    case D3DFMT_DXT5: return 8;
    case D3DFMT_DXT1: return 4;
    default: return 0;
    }
}

u32 TextureSurfaceBytes(const D3DSURFACE_DESC & desc) {
    return static_cast<u32>(u64{TextureBitsPerPixel(desc.Format)} * desc.Width * desc.Height / 8);
}

static bool HasFormat(u32 formats, u32 format) { return format < GR_FORMATS && formats >> format & 1; }

// Other errors than "not available" mean a problem with the device. They are logged, and the format is not used.
static bool CheckAvailable(HRESULT result) {
    if (result != D3DERR_NOTAVAILABLE) DxCheck(result);
    return SUCCEEDED(result);
}

static void DetectSupportedFormats(DxDeviceContext * context) {
    IDirect3D9 * direct3D = DxGetDirect3D();
    const DxDeviceDesc & desc = context->desc;
    D3DDISPLAYMODE mode = {};
    DxCheck(direct3D->GetAdapterDisplayMode(desc.adapter, &mode));
    DxTextures * textures = &context->textures;
    textures->supportedFormats = textures->texSupportedRenderTargets = 0;
    context->desc.caps &= ~(GR_CAP_RENDER_TARGETS | GR_CAP_ALPHA_TARGETS);

    for (u32 i = 0; i < GR_FORMATS; i++) {
        const D3DFORMAT format = FORMATS[i].format;
        if (format == D3DFMT_UNKNOWN) continue;
        if (desc.compatFlags & DX_COMPAT_NO_32_BIT_TEXTURES && HasFormat(FORMATS_32_BIT, i)) continue;
        if (CheckAvailable(direct3D->CheckDeviceFormat(desc.adapter, desc.deviceType, mode.Format, 0,
                                                       D3DRTYPE_TEXTURE, format)))
            textures->supportedFormats |= 1u << i;
        if (desc.compatFlags & DX_COMPAT_NO_RENDER_TARGETS) continue;
        if (!CheckAvailable(direct3D->CheckDeviceFormat(desc.adapter, desc.deviceType, mode.Format,
                                                        D3DUSAGE_RENDERTARGET, D3DRTYPE_TEXTURE, format)))
            continue;
        if (!CheckAvailable(direct3D->CheckDepthStencilMatch(desc.adapter, desc.deviceType, mode.Format,
                                                             format, context->depthFormat)))
            continue;
        textures->texSupportedRenderTargets |= 1u << i;
        context->desc.caps |= GR_CAP_RENDER_TARGETS | (FORMATS[i].alpha ? u32{GR_CAP_ALPHA_TARGETS} : 0);
    }
}

//===== Creation of a texture =====

static bool IsRenderTarget(const DxTexture * texture) { return texture->flags & DDI_TEXTURE_RENDER_TARGET; }

static bool IsUsableFormat(const DxDeviceContext * context, const DxTexture * texture, GrFormat format,
                           u32 bits) {
    const u32 compat = context->desc.compatFlags;
    if (format == GR_FORMAT_DXT1 && texture->flags & TEXTURE_FLAG_ALPHA && compat & DX_COMPAT_NO_DXT1_ALPHA)
        return false;
    if (!IsRenderTarget(texture)) return HasFormat(context->textures.supportedFormats, format);
    const bool is16BitBackBuffer = TextureBitsPerPixel(context->deviceMode.Format) == 16;
    if (bits == 16 && compat & DX_COMPAT_TARGETS_LIKE_BACK_BUFFER && !is16BitBackBuffer) return false;
    return HasFormat(context->textures.texSupportedRenderTargets, format);
}

// Selects the first candidate format that the device supports. Render targets without one use the last candidate.
static void ChooseTextureFormat(const DxDeviceContext * context, DxTexture * texture) {
    texture->format = GR_FORMATS;
    for (u32 i = 0; g_ddi.textureGetFormat(texture->id, i, &texture->format, &texture->bitsPerPixel); i++)
        if (IsUsableFormat(context, texture, texture->format, texture->bitsPerPixel)) return;
    if (!IsRenderTarget(texture)) {
        if (!HasFormat(context->textures.supportedFormats, texture->format)) texture->format = GR_FORMATS;
        return;
    }
    LogMsg(LOG_ERROR, "Format %u, BB format %u, Tex formats 0x%x, Rt formats 0x%x, devCaps 0x%x",
           texture->format, context->deviceMode.Format, context->textures.supportedFormats,
           context->textures.texSupportedRenderTargets, context->desc.caps);
}

static HRESULT CreateOnDevice(DxDeviceContext * context, DxTexture * texture, u32 levels, D3DFORMAT format) {
    const u32 usage = IsRenderTarget(texture) ? D3DUSAGE_RENDERTARGET : 0;
    if (texture->type == DDI_TEXTURE_CUBE) {
        IDirect3DCubeTexture9 * cube = nullptr;
        const HRESULT result =
            context->device->CreateCubeTexture(texture->width, levels, usage, format, texture->pool, &cube);
        texture->deviceTexture = cube;
        return result;
    }
    IDirect3DTexture9 * texture2d = nullptr;
    const HRESULT result = context->device->CreateTexture(texture->width, texture->height, levels, usage,
                                                          format, texture->pool, &texture2d);
    texture->deviceTexture = texture2d;
    return result;
}

static void CreateTextureOrPlaceholder(DxDeviceContext * context, DxTexture * texture) {
    const D3DFORMAT format = TextureDeviceFormat(texture->format);
    if (format == D3DFMT_UNKNOWN) {  // creates a small placeholder, so that the material can be drawn
        const u32 width = std::exchange(texture->width, 4), height = std::exchange(texture->height, 4);
        texture->flags &= ~DDI_TEXTURE_RENDER_TARGET;
        texture->pool = D3DPOOL_MANAGED;
        DxCheck(CreateOnDevice(context, texture, 1, D3DFMT_A4R4G4B4));
        texture->width = width;
        texture->height = height;
        return;
    }
    texture->pool = IsRenderTarget(texture) ? D3DPOOL_DEFAULT : D3DPOOL_MANAGED;
    HRESULT result = CreateOnDevice(context, texture, texture->levels, format);
    if (FAILED(result) && IsRenderTarget(texture)) {
        context->device->EvictManagedResources();
        if (!context->drawInBatch) BufferDestroyAll(context);
        result = CreateOnDevice(context, texture, texture->levels, format);
    }
    DxCheck(result);
}

static IDirect3DTexture9 * As2d(const DxTexture * texture) {
    return static_cast<IDirect3DTexture9 *>(texture->deviceTexture);
}

static bool UploadLevel(const DxTexture * texture, u32 face, u32 level) {
    D3DLOCKED_RECT locked = {};
    if (texture->type == DDI_TEXTURE_CUBE) {
        IDirect3DCubeTexture9 * cube = static_cast<IDirect3DCubeTexture9 *>(texture->deviceTexture);
        if (FAILED(cube->LockRect(face, level, &locked, nullptr, 0))) return false;
        g_ddi.textureCubeBlt(texture->id, face, locked.pBits, texture->format, static_cast<u32>(locked.Pitch),
                             level);
        return DxCheck(cube->UnlockRect(face, level));
    }
    if (FAILED(As2d(texture)->LockRect(level, &locked, nullptr, 0))) return false;
    g_ddi.textureBlt(texture->id, locked.pBits, texture->format, static_cast<u32>(locked.Pitch), level);
    return DxCheck(As2d(texture)->UnlockRect(level));
}

// The core may only discard the pixels after all levels have been copied.
static bool UploadAllLevels(const DxTexture * texture) {
    for (u32 face = 0; face < (texture->type == DDI_TEXTURE_CUBE ? 6 : 1); face++)
        for (u32 level = 0; level < texture->levels; level++)
            if (!UploadLevel(texture, face, level)) return false;
    if (texture->flags & DDI_TEXTURE_TRANSFER_DEVICE) g_ddi.textureDiscardBits(texture->id);
    return true;
}

static u32 EstimateBytes(const DxTexture * texture) {
    const u32 skippedLevels = texture->levels > 1 ? texture->skippedLevels : 0;
    const u64 bytes = u64{std::max(texture->width >> skippedLevels, 1u)} *
                      std::max(texture->height >> skippedLevels, 1u) * texture->bitsPerPixel / 8;
    return static_cast<u32>(texture->levels > 1 ? bytes * 4 / 3 : bytes);
}

//===== Skipped mip levels =====

static u32 GetMinSkippedLevels(const DxDeviceContext * context, const DxTexture * texture) {
    const u32 mipBias = context->textures.mipBias;
    return mipBias && texture->flags & TEXTURE_FLAG_ONE_LESS ? mipBias - 1 : mipBias;
}

static bool CanSkipLevels(const DxTexture * texture) {
    return texture->deviceTexture && texture->pool == D3DPOOL_MANAGED &&
           !(texture->flags & GR_TEXTURE_NO_DETAIL_REDUCTION) && (texture->width > 4 || texture->height > 4);
}

static void SetSkippedLevels(DxDeviceContext * context, DxTexture * texture, u32 skippedLevels) {
    if (!CanSkipLevels(texture)) return;
    skippedLevels = std::min(skippedLevels, texture->levels - 1);
    if (skippedLevels == texture->skippedLevels) return;
    const u32 mipBias = context->textures.mipBias;
    context->textures.reducedCount += (skippedLevels > mipBias) - (texture->skippedLevels > mipBias);
    texture->skippedLevels = skippedLevels;
    texture->deviceTexture->SetLOD(skippedLevels);
    texture->bytes = EstimateBytes(texture);
}

void TextureSetMipBias(DxDeviceContext * context, u32 mipBias) {
    DxTextures * textures = &context->textures;
    if (textures->mipBias == mipBias) return;
    textures->mipBias = mipBias;
    for (DxTexture * texture : textures->texArray)
        if (texture) SetSkippedLevels(context, texture, GetMinSkippedLevels(context, texture));
    textures->reducedCount = 0;
}

//===== Textures by id =====

static void ReadDescription(const DxDeviceContext * context, DxTexture * texture) {
    Coord2u dims = {};
    texture->type = g_ddi.textureGetType(texture->id);
    g_ddi.textureGetDescription(texture->id, &dims, &texture->levels, &texture->flags);
    texture->width = std::max(dims.x, 1u);
    texture->height = std::max(dims.y, 1u);
    texture->levels = std::max(texture->levels, 1u);
    if (texture->type == DDI_TEXTURE_CUBE && !(context->desc.caps & GR_CAP_CUBE_MIPS)) texture->levels = 1;
}

static void ReleaseDeviceObjects(DxTexture * texture) {
    DxRelease(&texture->deviceTexture);
    DxRelease(&texture->stagingTexture);
    DxRelease(&texture->occlusionQuery);
    texture->isQueryPending = false;
}

// Creates the device's texture, and copies all pixels.
static void BuildTexture(DxDeviceContext * context, DxTexture * texture) {
    ReleaseDeviceObjects(texture);
    ReadDescription(context, texture);
    ChooseTextureFormat(context, texture);
    CreateTextureOrPlaceholder(context, texture);
    texture->lastAttemptFrame = context->frame;
    texture->skippedLevels = 0;
    texture->bytes = EstimateBytes(texture);
    texture->isReady = texture->deviceTexture;
    if (!texture->deviceTexture || TextureDeviceFormat(texture->format) == D3DFMT_UNKNOWN) return;
    if (texture->flags & DDI_TEXTURE_OCCLUSION_QUERY)
        context->device->CreateQuery(D3DQUERYTYPE_OCCLUSION, &texture->occlusionQuery);
    if (texture->flags & GR_TEXTURE_PRELOAD) texture->deviceTexture->SetPriority(1);
    SetSkippedLevels(context, texture, GetMinSkippedLevels(context, texture));
    if (!IsRenderTarget(texture)) texture->isReady = UploadAllLevels(texture);
    if (texture->flags & GR_TEXTURE_PRELOAD) texture->deviceTexture->PreLoad();
}

static void RebuildTexture(DxDeviceContext * context, DxTexture * texture) {
    context->textures.reducedCount -= texture->skippedLevels > context->textures.mipBias;
    BuildTexture(context, texture);
}

// After a failure, creation is tried again once per frame.
DxTexture * TextureGetOrCreate(DxDeviceContext * context, u32 id) {
    DxTexture ** slot = DxGetSlot(&context->textures.texArray, id);
    if (!slot) return nullptr;
    DxTexture * texture = *slot;
    if (texture) {
        if (!texture->isReady && texture->lastAttemptFrame != context->frame)
            RebuildTexture(context, texture);
        return texture;
    }
    if (!g_ddi.textureIsValid(id)) return nullptr;
    texture = *slot = new DxTexture{};
    texture->id = id;
    texture->priority = std::numeric_limits<f32>::infinity();
    BuildTexture(context, texture);
    g_ddi.idMarkResident(context->deviceId, DDI_ID_TEXTURE, id);
    return texture;
}

void TextureGetSize(DxDeviceContext * context, u32 id, u32 * width, u32 * height) {
    const TArray<DxTexture *> & textures = context->textures.texArray;
    const DxTexture * texture = id < textures.Count() ? textures[id] : nullptr;
    *width = texture ? texture->width : 0;
    *height = texture ? texture->height : 0;
}

static void UnbindTexture(DxDeviceContext * context, u32 sampler) {
    context->textures.boundIds[sampler] = DDI_INVALID_ID;
    DxCheck(context->device->SetTexture(sampler, nullptr));
}

void TextureDestroy(DxDeviceContext * context, u32 id) {
    DxTextures * textures = &context->textures;
    if (id >= textures->texArray.Count() || !textures->texArray[id]) return;
    VERIFY(id != context->devRenderTarget);
    for (u32 i = 0; i < textures->boundCount; i++)
        if (textures->boundIds[i] == id) UnbindTexture(context, i);  // another texture may reuse the id
    DxTexture * texture = std::exchange(textures->texArray[id], nullptr);
    textures->reducedCount -= texture->skippedLevels > textures->mipBias;
    ReleaseDeviceObjects(texture);
    delete texture;
}

void TextureDestroyAll(DxDeviceContext * context) {
    for (u32 id = 0; id < context->textures.texArray.Count(); id++) TextureDestroy(context, id);
}

void TextureRelease(DxDeviceContext * context) {
    if (context->device) TextureUnbindAll(context);
    for (DxTexture * texture : context->textures.texArray)
        if (texture && texture->pool == D3DPOOL_DEFAULT)
            ReleaseDeviceObjects(texture);
        else if (texture)
            DxRelease(&texture->stagingTexture);
}

// Creates render targets first, then preloaded textures, the largest first, while there is enough video memory.
void TextureRecreateLost(DxDeviceContext * context) {
    DetectSupportedFormats(context);
    TArray<DxTexture *> lostTextures;
    for (DxTexture * texture : context->textures.texArray)
        if (texture && !texture->deviceTexture) lostTextures.Add(texture);
    auto getSortKey = [](const DxTexture * t) {
        return std::tuple(!IsRenderTarget(t), !(t->flags & GR_TEXTURE_PRELOAD), ~t->bytes, t->id);
    };
    std::sort(lostTextures.begin(), lostTextures.end(),
              [&](const DxTexture * a, const DxTexture * b) { return getSortKey(a) < getSortKey(b); });
    for (DxTexture * texture : lostTextures) RebuildTexture(context, texture);
}

//===== Surfaces =====

static DdiResult ReadRenderTarget(DxDeviceContext * context, DxTexture * texture, DxSurface * out) {
    IDirect3DSurface9 * source = nullptr;
    if (!texture->stagingTexture &&
        FAILED(context->device->CreateTexture(texture->width, texture->height, 1, 0,
                                              TextureDeviceFormat(texture->format), D3DPOOL_SYSTEMMEM,
                                              &texture->stagingTexture)))
        return DDI_NO_SURFACE;
    if (!DxCheck(As2d(texture)->GetSurfaceLevel(0, &source))) return DDI_NO_SURFACE;
    HRESULT result = texture->stagingTexture->GetSurfaceLevel(0, &out->surface);
    if (SUCCEEDED(result)) result = context->device->GetRenderTargetData(source, out->surface);
    source->Release();
    if (SUCCEEDED(result)) return DDI_OK;
    DxRelease(&out->surface);
    switch (result) {
    case D3DERR_DRIVERINTERNALERROR: return DDI_DRIVER_ERROR;
    case D3DERR_DEVICELOST: return DDI_DEVICE_LOST;
    case D3DERR_NOTAVAILABLE: return DDI_NOT_POSSIBLE;
    default: DxCheck(result); return DDI_UNKNOWN_COMMAND;
    }
}

DdiResult TextureGetSurface(DxDeviceContext * context, u32 id, DxSurfaceUse use, DxSurface * surface) {
    DxTexture * texture = TextureGetOrCreate(context, id);
    if (!texture || (use != DX_COPY_INTO && !IsRenderTarget(texture))) return DDI_NOT_POSSIBLE;
    if (!VERIFY(texture->type == DDI_TEXTURE_2D)) return DDI_NOT_POSSIBLE;
    if (!texture->deviceTexture) return DDI_NO_SURFACE;
    surface->format = texture->format;
    surface->width = texture->width;
    surface->height = texture->height;
    if (use == DX_READ_FROM) return ReadRenderTarget(context, texture, surface);
    return DxCheck(As2d(texture)->GetSurfaceLevel(0, &surface->surface)) ? DDI_OK : DDI_NO_SURFACE;
}

//===== Binding =====

static void MarkTextureUsed(DxDeviceContext * context, DxTexture * texture, f32 priority) {
    if (texture->lastUsedFrame == context->frame) {
        texture->priority = std::min(texture->priority, priority);
        return;
    }
    texture->lastUsedFrame = context->frame;
    texture->priority = priority;
    u32 & frameBytes = context->textures.frameBytes;
    frameBytes += std::min(texture->bytes, ~frameBytes);  // saturates instead of overflowing
}

void TextureBind(DxDeviceContext * context, u32 count, const u32 * ids, f32 priority) {
    DxTextures * textures = &context->textures;
    if (!VERIFY(count <= SHADER_MAX_STAGES)) return;
    for (u32 i = 0; i < std::max(count, textures->boundCount); i++) {
        const u32 id = i < count ? ids[i] : DDI_INVALID_ID;
        if (i >= textures->boundCount) textures->boundIds[i] = DDI_INVALID_ID;
        if (id == textures->boundIds[i]) continue;
        DxTexture * texture = id == DDI_INVALID_ID ? nullptr : TextureGetOrCreate(context, id);
        if (texture) MarkTextureUsed(context, texture, priority);
        textures->boundIds[i] = id;
        DxCheck(context->device->SetTexture(i, texture ? texture->deviceTexture : nullptr));
    }
    textures->boundCount = count;
}

void TextureUnbindAll(DxDeviceContext * context) { TextureBind(context, 0, nullptr, 0); }

DxTexture * TextureFindWithQuery(DxDeviceContext * context) {
    const DxTextures & textures = context->textures;
    for (u32 i = 0; i < textures.boundCount; i++) {
        DxTexture * texture =
            textures.boundIds[i] == DDI_INVALID_ID ? nullptr : textures.texArray[textures.boundIds[i]];
        if (texture && texture->occlusionQuery) return texture;
    }
    return nullptr;
}

bool TextureBeginQuery(DxTexture * texture) {
    constexpr u32 MIN_VISIBLE_PIXELS = 1000;  // nothing can be recognised in smaller areas
    u32 pixels = 0;
    if (texture->isQueryPending) {
        if (texture->occlusionQuery->GetData(&pixels) == S_FALSE) return false;
        g_ddi.textureNoteVisible(texture->id, pixels > MIN_VISIBLE_PIXELS);
    }
    texture->isQueryPending = SUCCEEDED(texture->occlusionQuery->Issue(D3DISSUE_BEGIN));
    return texture->isQueryPending;
}

void TextureMarkUsed(DxDeviceContext * context, const DdiCmdTexturesUsed & command) {
    for (u32 i = 0; i < command.wordCount; i++) {
        for (u32 word = command.Words()[i]; word; word &= word - 1) {
            DxTexture * texture = TextureGetOrCreate(context, i * 32 + std::countr_zero(word));
            if (texture) MarkTextureUsed(context, texture, std::numeric_limits<f32>::infinity());
        }
    }
}

void TextureUpdateRect(DxDeviceContext * context, u32 id, const GrRectu & rect) {
    DxTexture * texture = TextureGetOrCreate(context, id);
    if (!texture || !texture->deviceTexture || texture->type != DDI_TEXTURE_2D || IsRenderTarget(texture))
        return;
    if (TextureDeviceFormat(texture->format) == D3DFMT_UNKNOWN) return;
    const GrRectu area = {rect.x0, rect.y0, std::min(rect.x1, texture->width),
                          std::min(rect.y1, texture->height)};
    if (area.x0 >= area.x1 || area.y0 >= area.y1) return;

    const u32 maxLevels = 32;
    void * bits[maxLevels];
    u32 pitches[maxLevels];
    u32 lockedLevels = 0;
    for (; lockedLevels < std::min(texture->levels, maxLevels); lockedLevels++) {
        D3DLOCKED_RECT lock = {};
        if (!DxCheck(As2d(texture)->LockRect(lockedLevels, &lock, nullptr, D3DLOCK_NO_DIRTY_UPDATE))) break;
        bits[lockedLevels] = lock.pBits;
        pitches[lockedLevels] = static_cast<u32>(lock.Pitch);
    }
    if (lockedLevels)
        g_ddi.textureBltRect(id, bits, texture->format, {area.x0, area.y0}, {texture->width, texture->height},
                             pitches, area, lockedLevels);
    for (u32 level = 0; level < lockedLevels; level++) DxCheck(As2d(texture)->UnlockRect(level));
    if (lockedLevels < texture->levels) texture->isReady = false;  // the next frame creates the texture again
    const u32 block = 4;                                           // compressed formats need complete blocks
    const HostRect dirty = {
        static_cast<i32>(area.x0 & ~(block - 1)), static_cast<i32>(area.y0 & ~(block - 1)),
        static_cast<i32>(std::min((area.x1 + block - 1) & ~(block - 1), texture->width)),
        static_cast<i32>(std::min((area.y1 + block - 1) & ~(block - 1), texture->height))};
    DxCheck(As2d(texture)->AddDirtyRect(&dirty));
}

//===== Video memory budget =====

const u32 MAX_REDUCED_PER_FRAME = 4;
const u32 RESTORE_DELAY_FRAMES = 600;
const u32 HEADROOM_BYTES = 1 << 20;

static bool CanChangeDetail(const DxDeviceContext * context, const DxTexture * texture) {
    return texture && texture->lastUsedFrame == context->frame && CanSkipLevels(texture) &&
           !(texture->flags & GR_TEXTURE_NO_MIPS);
}

// Skips a level of up to MAX_REDUCED_PER_FRAME textures: those with the fewest skipped levels, the farthest first.
static void ReduceDetail(DxDeviceContext * context, u64 totalBytes) {
    TArray<DxTexture *> candidates;
    for (DxTexture * texture : context->textures.texArray)
        if (CanChangeDetail(context, texture) && texture->skippedLevels + 1 < texture->levels)
            candidates.Add(texture);
    const u32 count = std::min(MAX_REDUCED_PER_FRAME, candidates.Count());
    std::partial_sort(candidates.begin(), candidates.begin() + count, candidates.end(),
                      [](const DxTexture * a, const DxTexture * b) {
                          return std::tuple(a->skippedLevels, -a->priority, a->id) <
                                 std::tuple(b->skippedLevels, -b->priority, b->id);
                      });
    for (u32 i = 0; i < count && totalBytes > context->videoMemory; i++) {
        const u32 oldBytes = candidates[i]->bytes;
        SetSkippedLevels(context, candidates[i], candidates[i]->skippedLevels + 1);
        totalBytes -= oldBytes - candidates[i]->bytes;
    }
}

static void RestoreDetail(DxDeviceContext * context, u64 totalBytes) {
    TArray<DxTexture *> candidates;
    for (DxTexture * texture : context->textures.texArray)
        if (CanChangeDetail(context, texture) && texture->skippedLevels > context->textures.mipBias)
            candidates.Add(texture);
    std::sort(candidates.begin(), candidates.end(), [](const DxTexture * a, const DxTexture * b) {
        return std::tuple(b->skippedLevels, a->priority, a->id) <
               std::tuple(a->skippedLevels, b->priority, b->id);
    });
    for (DxTexture * texture : candidates) {
        const u32 oldBytes = texture->bytes, skippedLevels = texture->skippedLevels;
        texture->skippedLevels--;
        const u32 newBytes = EstimateBytes(texture);
        texture->skippedLevels = skippedLevels;
        if (totalBytes - oldBytes + newBytes + HEADROOM_BYTES >= context->videoMemory) continue;
        SetSkippedLevels(context, texture, skippedLevels - 1);
        return;
    }
}

void TextureEndFrame(DxDeviceContext * context, u64 surfaceBytes) {
    DxTextures * textures = &context->textures;
    const u64 budgetBytes = context->videoMemory;
    const u64 totalBytes = surfaceBytes + textures->frameBytes;
    if (!budgetBytes || surfaceBytes >= budgetBytes / 8 * 7) return;
    if (totalBytes > budgetBytes) {
        textures->reducedFrame = context->frame;
        ReduceDetail(context, totalBytes);
    } else if (textures->reducedCount && context->frame - textures->reducedFrame > RESTORE_DELAY_FRAMES &&
               totalBytes + HEADROOM_BYTES < budgetBytes) {
        RestoreDetail(context, totalBytes);
    }
}
