#include "engine/gr/dx9/dx9texture.h"
#include "base/rtl/log.h"
#include "engine/gr/dx9/dx9context.h"
#include <bit>
#include <limits>
#include <tuple>

// Texture flags that only the back end reads.
const u32 TEXTURE_FLAG_ONE_LESS = 0x8;  // keeps one level more than the player's setting says
const u32 TEXTURE_FLAG_ALPHA = 0x80;

//===== formats =====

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

static bool Has(u32 formats, u32 format) { return format < GR_FORMATS && formats >> format & 1; }

// Other answers than yes and no say that the device is in trouble; the format counts as missing then.
static bool IsAvailable(HRESULT result) {
    if (result != D3DERR_NOTAVAILABLE) DxReport(result);
    return SUCCEEDED(result);
}

static void ReadFormats(DxDeviceContext * context) {
    IDirect3D9 * direct3D = DxBindingGet();
    const DxDeviceDesc & desc = context->desc;
    D3DDISPLAYMODE mode = {};
    DxReport(direct3D->GetAdapterDisplayMode(desc.adapter, &mode));
    DxTextures * textures = &context->textures;
    textures->formats = textures->texSupportedRenderTargets = 0;
    context->desc.caps &= ~(DX_CAP_RENDER_TARGETS | DX_CAP_ALPHA_TARGETS);

    for (u32 i = 0; i < GR_FORMATS; i++) {
        const D3DFORMAT format = FORMATS[i].format;
        if (format == D3DFMT_UNKNOWN) continue;
        if (desc.compatFlags & DX_COMPAT_NO_32_BIT_TEXTURES && Has(FORMATS_32_BIT, i)) continue;
        if (IsAvailable(direct3D->CheckDeviceFormat(desc.adapter, desc.deviceType, mode.Format, 0,
                                                    D3DRTYPE_TEXTURE, format)))
            textures->formats |= 1u << i;
        if (desc.compatFlags & DX_COMPAT_NO_RENDER_TARGETS) continue;
        if (!IsAvailable(direct3D->CheckDeviceFormat(desc.adapter, desc.deviceType, mode.Format,
                                                     D3DUSAGE_RENDERTARGET, D3DRTYPE_TEXTURE, format)))
            continue;
        if (!IsAvailable(direct3D->CheckDepthStencilMatch(desc.adapter, desc.deviceType, mode.Format, format,
                                                          context->depthFormat)))
            continue;
        textures->texSupportedRenderTargets |= 1u << i;
        context->desc.caps |= DX_CAP_RENDER_TARGETS | (FORMATS[i].alpha ? u32{DX_CAP_ALPHA_TARGETS} : 0);
    }
}

//===== one texture =====

static bool IsTarget(const DxTexture * texture) { return texture->flags & DDI_TEXTURE_RENDER_TARGET; }

static bool FormatFits(const DxDeviceContext * context, const DxTexture * texture, GrFormat format,
                       u32 bits) {
    const u32 compat = context->desc.compatFlags;
    if (format == GR_FORMAT_DXT1 && texture->flags & TEXTURE_FLAG_ALPHA && compat & DX_COMPAT_NO_DXT1_ALPHA)
        return false;
    if (!IsTarget(texture)) return Has(context->textures.formats, format);
    const bool smallBackBuffer = TextureBitsPerPixel(context->deviceMode.Format) == 16;
    if (bits == 16 && compat & DX_COMPAT_TARGETS_LIKE_BACK_BUFFER && !smallBackBuffer) return false;
    return Has(context->textures.texSupportedRenderTargets, format);
}

// The first of the core's candidates that the device knows; else the last one named.
static void ChooseFormat(const DxDeviceContext * context, DxTexture * texture) {
    texture->format = GR_FORMATS;
    for (u32 i = 0; g_ddi.textureGetFormat(texture->id, i, &texture->format, &texture->bitsPerPixel); i++)
        if (FormatFits(context, texture, texture->format, texture->bitsPerPixel)) return;
    if (!IsTarget(texture)) {
        if (!Has(context->textures.formats, texture->format)) texture->format = GR_FORMATS;
        return;
    }
    LogMsg(LOG_ERROR, "Format %u, BB format %u, Tex formats 0x%x, Rt formats 0x%x, devCaps 0x%x",
           texture->format, context->deviceMode.Format, context->textures.formats,
           context->textures.texSupportedRenderTargets, context->desc.caps);
}

static HRESULT CreateOnDevice(DxDeviceContext * context, DxTexture * texture, u32 levels, D3DFORMAT format) {
    const u32 usage = IsTarget(texture) ? D3DUSAGE_RENDERTARGET : 0;
    if (texture->type == DDI_TEXTURE_CUBE) {
        IDirect3DCubeTexture9 * cube = nullptr;
        const HRESULT result =
            context->device->CreateCubeTexture(texture->width, levels, usage, format, texture->pool, &cube);
        texture->texture = cube;
        return result;
    }
    IDirect3DTexture9 * flat = nullptr;
    const HRESULT result = context->device->CreateTexture(texture->width, texture->height, levels, usage,
                                                          format, texture->pool, &flat);
    texture->texture = flat;
    return result;
}

static void Create(DxDeviceContext * context, DxTexture * texture) {
    const D3DFORMAT format = TextureDeviceFormat(texture->format);
    if (format == D3DFMT_UNKNOWN) {  // a small stand-in, so that the material can be drawn
        const u32 width = std::exchange(texture->width, 4), height = std::exchange(texture->height, 4);
        texture->flags &= ~DDI_TEXTURE_RENDER_TARGET;
        texture->pool = D3DPOOL_MANAGED;
        DxReport(CreateOnDevice(context, texture, 1, D3DFMT_A4R4G4B4));
        texture->width = width;
        texture->height = height;
        return;
    }
    texture->pool = IsTarget(texture) ? D3DPOOL_DEFAULT : D3DPOOL_MANAGED;
    HRESULT result = CreateOnDevice(context, texture, texture->levels, format);
    if (FAILED(result) && IsTarget(texture)) {
        context->device->EvictManagedResources();
        if (!context->drawInBatch) BufferDestroyAll(context);
        result = CreateOnDevice(context, texture, texture->levels, format);
    }
    DxReport(result);
}

static IDirect3DTexture9 * Flat(const DxTexture * texture) {
    return static_cast<IDirect3DTexture9 *>(texture->texture);
}

static bool UploadLevel(const DxTexture * texture, u32 face, u32 level) {
    D3DLOCKED_RECT locked = {};
    if (texture->type == DDI_TEXTURE_CUBE) {
        IDirect3DCubeTexture9 * cube = static_cast<IDirect3DCubeTexture9 *>(texture->texture);
        if (FAILED(cube->LockRect(face, level, &locked, nullptr, 0))) return false;
        g_ddi.textureCubeBlt(texture->id, face, locked.pBits, texture->format, static_cast<u32>(locked.Pitch),
                             level);
        return DxReport(cube->UnlockRect(face, level));
    }
    if (FAILED(Flat(texture)->LockRect(level, &locked, nullptr, 0))) return false;
    g_ddi.textureBlt(texture->id, locked.pBits, texture->format, static_cast<u32>(locked.Pitch), level);
    return DxReport(Flat(texture)->UnlockRect(level));
}

// The core may forget its pixels only when the device has all of them.
static bool Upload(const DxTexture * texture) {
    for (u32 face = 0; face < (texture->type == DDI_TEXTURE_CUBE ? 6 : 1); face++)
        for (u32 level = 0; level < texture->levels; level++)
            if (!UploadLevel(texture, face, level)) return false;
    if (texture->flags & DDI_TEXTURE_TRANSFER_DEVICE) g_ddi.textureDiscardBits(texture->id);
    return true;
}

static u32 EstimateBytes(const DxTexture * texture) {
    const u32 skip = texture->levels > 1 ? texture->skip : 0;
    const u64 bytes = u64{std::max(texture->width >> skip, 1u)} * std::max(texture->height >> skip, 1u) *
                      texture->bitsPerPixel / 8;
    return static_cast<u32>(texture->levels > 1 ? bytes * 4 / 3 : bytes);
}

//===== finest levels =====

static u32 BiasOf(const DxDeviceContext * context, const DxTexture * texture) {
    const u32 bias = context->textures.bias;
    return bias && texture->flags & TEXTURE_FLAG_ONE_LESS ? bias - 1 : bias;
}

static bool CanSkip(const DxTexture * texture) {
    return texture->texture && texture->pool == D3DPOOL_MANAGED &&
           !(texture->flags & GR_TEXTURE_NO_DETAIL_REDUCTION) && (texture->width > 4 || texture->height > 4);
}

static void SetSkip(DxDeviceContext * context, DxTexture * texture, u32 skip) {
    if (!CanSkip(texture)) return;
    skip = std::min(skip, texture->levels - 1);
    if (skip == texture->skip) return;
    const u32 bias = context->textures.bias;
    context->textures.reducedCount += (skip > bias) - (texture->skip > bias);
    texture->skip = skip;
    texture->texture->SetLOD(skip);
    texture->bytes = EstimateBytes(texture);
}

void TextureSetBias(DxDeviceContext * context, u32 bias) {
    DxTextures * textures = &context->textures;
    if (textures->bias == bias) return;
    textures->bias = bias;
    for (DxTexture * texture : textures->texArray)
        if (texture) SetSkip(context, texture, BiasOf(context, texture));
    textures->reducedCount = 0;
}

//===== all of them =====

static void Describe(const DxDeviceContext * context, DxTexture * texture) {
    Coord2u dims = {};
    texture->type = g_ddi.textureGetType(texture->id);
    g_ddi.textureGetDescription(texture->id, &dims, &texture->levels, &texture->flags);
    texture->width = std::max(dims.x, 1u);
    texture->height = std::max(dims.y, 1u);
    texture->levels = std::max(texture->levels, 1u);
    if (texture->type == DDI_TEXTURE_CUBE && !(context->desc.caps & DX_CAP_CUBE_MIPS)) texture->levels = 1;
}

static void ReleaseObjects(DxTexture * texture) {
    DxRelease(&texture->texture);
    DxRelease(&texture->staging);
    DxRelease(&texture->query);
    texture->isRequested = false;
}

// Gives the record its texture on the device, with all pixels.
static void Fill(DxDeviceContext * context, DxTexture * texture) {
    ReleaseObjects(texture);
    Describe(context, texture);
    ChooseFormat(context, texture);
    Create(context, texture);
    texture->triedFrame = context->frame;
    texture->skip = 0;
    texture->bytes = EstimateBytes(texture);
    texture->ready = texture->texture;
    if (!texture->texture || TextureDeviceFormat(texture->format) == D3DFMT_UNKNOWN) return;
    if (texture->flags & DDI_TEXTURE_OCCLUSION_QUERY)
        context->device->CreateQuery(D3DQUERYTYPE_OCCLUSION, &texture->query);
    if (texture->flags & GR_TEXTURE_PRELOAD) texture->texture->SetPriority(1);
    SetSkip(context, texture, BiasOf(context, texture));
    if (!IsTarget(texture)) texture->ready = Upload(texture);
    if (texture->flags & GR_TEXTURE_PRELOAD) texture->texture->PreLoad();
}

static void Refill(DxDeviceContext * context, DxTexture * texture) {
    context->textures.reducedCount -= texture->skip > context->textures.bias;
    Fill(context, texture);
}

// What the device has refused is tried again, once a frame.
DxTexture * TextureGet(DxDeviceContext * context, u32 id) {
    DxTexture ** slot = DxSlot(&context->textures.texArray, id);
    if (!slot) return nullptr;
    DxTexture * texture = *slot;
    if (texture) {
        if (!texture->ready && texture->triedFrame != context->frame) Refill(context, texture);
        return texture;
    }
    if (!g_ddi.textureIsValid(id)) return nullptr;
    texture = *slot = new DxTexture{};
    texture->id = id;
    texture->priority = std::numeric_limits<f32>::infinity();
    Fill(context, texture);
    g_ddi.idMarkResident(context->index, DDI_ID_TEXTURE, id);
    return texture;
}

void TextureGetSize(DxDeviceContext * context, u32 id, u32 * width, u32 * height) {
    const TArray<DxTexture *> & all = context->textures.texArray;
    const DxTexture * texture = id < all.Count() ? all[id] : nullptr;
    *width = texture ? texture->width : 0;
    *height = texture ? texture->height : 0;
}

static void Unbind(DxDeviceContext * context, u32 sampler) {
    context->textures.bound[sampler] = DDI_INVALID_ID;
    DxReport(context->device->SetTexture(sampler, nullptr));
}

void TextureDestroy(DxDeviceContext * context, u32 id) {
    DxTextures * textures = &context->textures;
    if (id >= textures->texArray.Count() || !textures->texArray[id]) return;
    VERIFY(id != context->devRenderTarget);
    for (u32 i = 0; i < textures->boundCount; i++)
        if (textures->bound[i] == id) Unbind(context, i);  // the id may come back for another texture
    DxTexture * texture = std::exchange(textures->texArray[id], nullptr);
    textures->reducedCount -= texture->skip > textures->bias;
    ReleaseObjects(texture);
    delete texture;
}

void TextureDestroyAll(DxDeviceContext * context) {
    for (u32 id = 0; id < context->textures.texArray.Count(); id++) TextureDestroy(context, id);
}

void TextureRelease(DxDeviceContext * context) {
    if (context->device) TextureUnbindAll(context);
    for (DxTexture * texture : context->textures.texArray)
        if (texture && texture->pool == D3DPOOL_DEFAULT)
            ReleaseObjects(texture);
        else if (texture)
            DxRelease(&texture->staging);
}

// What takes the most room comes first, while there is room.
void TextureRecreate(DxDeviceContext * context) {
    ReadFormats(context);
    TArray<DxTexture *> lost;
    for (DxTexture * texture : context->textures.texArray)
        if (texture && !texture->texture) lost.Add(texture);
    auto rank = [](const DxTexture * t) {
        return std::tuple(!IsTarget(t), !(t->flags & GR_TEXTURE_PRELOAD), ~t->bytes, t->id);
    };
    std::sort(lost.begin(), lost.end(),
              [&](const DxTexture * a, const DxTexture * b) { return rank(a) < rank(b); });
    for (DxTexture * texture : lost) Refill(context, texture);
}

//===== surfaces =====

static DdiResult ReadTarget(DxDeviceContext * context, DxTexture * texture, DxSurface * out) {
    IDirect3DSurface9 * source = nullptr;
    if (!texture->staging && FAILED(context->device->CreateTexture(texture->width, texture->height, 1, 0,
                                                                   TextureDeviceFormat(texture->format),
                                                                   D3DPOOL_SYSTEMMEM, &texture->staging)))
        return DDI_NO_SURFACE;
    if (!DxReport(Flat(texture)->GetSurfaceLevel(0, &source))) return DDI_NO_SURFACE;
    HRESULT result = texture->staging->GetSurfaceLevel(0, &out->surface);
    if (SUCCEEDED(result)) result = context->device->GetRenderTargetData(source, out->surface);
    source->Release();
    if (SUCCEEDED(result)) return DDI_OK;
    DxRelease(&out->surface);
    switch (result) {
    case D3DERR_DRIVERINTERNALERROR: return DDI_DRIVER_ERROR;
    case D3DERR_DEVICELOST: return DDI_DEVICE_LOST;
    case D3DERR_NOTAVAILABLE: return DDI_NOT_POSSIBLE;
    default: DxReport(result); return DDI_UNKNOWN_COMMAND;
    }
}

DdiResult TextureGetSurface(DxDeviceContext * context, u32 id, bool toRead, bool mustBeTarget,
                            DxSurface * surface) {
    DxTexture * texture = TextureGet(context, id);
    if (!texture || (mustBeTarget && !IsTarget(texture))) return DDI_NOT_POSSIBLE;
    if (!VERIFY(texture->type == DDI_TEXTURE_2D)) return DDI_NOT_POSSIBLE;
    if (!texture->texture) return DDI_NO_SURFACE;
    surface->format = texture->format;
    surface->width = texture->width;
    surface->height = texture->height;
    if (toRead) return ReadTarget(context, texture, surface);
    return DxReport(Flat(texture)->GetSurfaceLevel(0, &surface->surface)) ? DDI_OK : DDI_NO_SURFACE;
}

//===== use =====

static void MarkUsed(DxDeviceContext * context, DxTexture * texture, f32 priority) {
    if (texture->usedFrame == context->frame) {
        texture->priority = std::min(texture->priority, priority);
        return;
    }
    texture->usedFrame = context->frame;
    texture->priority = priority;
    u32 & frameBytes = context->textures.frameBytes;
    frameBytes += std::min(texture->bytes, ~frameBytes);  // more than any budget stays so
}

void TextureBind(DxDeviceContext * context, u32 count, const u32 * ids, f32 priority) {
    DxTextures * textures = &context->textures;
    if (!VERIFY(count <= SHADER_MAX_STAGES)) return;
    for (u32 i = 0; i < std::max(count, textures->boundCount); i++) {
        const u32 id = i < count ? ids[i] : DDI_INVALID_ID;
        if (i >= textures->boundCount) textures->bound[i] = DDI_INVALID_ID;
        if (id == textures->bound[i]) continue;
        DxTexture * texture = id == DDI_INVALID_ID ? nullptr : TextureGet(context, id);
        if (texture) MarkUsed(context, texture, priority);
        textures->bound[i] = id;
        DxReport(context->device->SetTexture(i, texture ? texture->texture : nullptr));
    }
    textures->boundCount = count;
}

void TextureUnbindAll(DxDeviceContext * context) { TextureBind(context, 0, nullptr, 0); }

DxTexture * TextureFindWatched(DxDeviceContext * context) {
    const DxTextures & textures = context->textures;
    for (u32 i = 0; i < textures.boundCount; i++) {
        DxTexture * texture =
            textures.bound[i] == DDI_INVALID_ID ? nullptr : textures.texArray[textures.bound[i]];
        if (texture && texture->query) return texture;
    }
    return nullptr;
}

bool TextureBeginQuestion(DxTexture * texture) {
    constexpr u32 SLIVER = 1000;  // pixels, as between two hills: nobody can tell what they show
    u32 pixels = 0;
    if (texture->isRequested) {
        if (texture->query->GetData(&pixels) == S_FALSE) return false;
        g_ddi.textureNoteVisible(texture->id, pixels > SLIVER);
    }
    texture->isRequested = SUCCEEDED(texture->query->Issue(D3DISSUE_BEGIN));
    return texture->isRequested;
}

void TextureMarkUsed(DxDeviceContext * context, const DdiCmdTexturesUsed & command) {
    for (u32 i = 0; i < command.wordCount; i++) {
        for (u32 word = command.Words()[i]; word; word &= word - 1) {
            DxTexture * texture = TextureGet(context, i * 32 + std::countr_zero(word));
            if (texture) MarkUsed(context, texture, std::numeric_limits<f32>::infinity());
        }
    }
}

void TextureUpdateRect(DxDeviceContext * context, u32 id, const GrRectu & rect) {
    DxTexture * texture = TextureGet(context, id);
    if (!texture || !texture->texture || texture->type != DDI_TEXTURE_2D || IsTarget(texture)) return;
    if (TextureDeviceFormat(texture->format) == D3DFMT_UNKNOWN) return;
    const GrRectu area = {rect.x0, rect.y0, std::min(rect.x1, texture->width),
                          std::min(rect.y1, texture->height)};
    if (area.x0 >= area.x1 || area.y0 >= area.y1) return;

    const u32 maxLevels = 32;
    void * bits[maxLevels];
    u32 pitches[maxLevels];
    u32 locked = 0;
    for (; locked < std::min(texture->levels, maxLevels); locked++) {
        D3DLOCKED_RECT lock = {};
        if (!DxReport(Flat(texture)->LockRect(locked, &lock, nullptr, D3DLOCK_NO_DIRTY_UPDATE))) break;
        bits[locked] = lock.pBits;
        pitches[locked] = static_cast<u32>(lock.Pitch);
    }
    if (locked)
        g_ddi.textureBltRect(id, bits, texture->format, {area.x0, area.y0}, {texture->width, texture->height},
                             pitches, area, locked);
    for (u32 level = 0; level < locked; level++) DxReport(Flat(texture)->UnlockRect(level));
    if (locked < texture->levels) texture->ready = false;  // the next frame fills it whole
    const u32 block = 4;                                   // compressed formats know whole blocks alone
    const HostRect dirty = {
        static_cast<i32>(area.x0 & ~(block - 1)), static_cast<i32>(area.y0 & ~(block - 1)),
        static_cast<i32>(std::min((area.x1 + block - 1) & ~(block - 1), texture->width)),
        static_cast<i32>(std::min((area.y1 + block - 1) & ~(block - 1), texture->height))};
    DxReport(Flat(texture)->AddDirtyRect(&dirty));
}

//===== the budget =====

const u32 REDUCE_PER_FRAME = 4;
const u32 CALM_FRAMES = 600;
const u32 HEADROOM = 1 << 20;

static bool MayChange(const DxDeviceContext * context, const DxTexture * texture) {
    return texture && texture->usedFrame == context->frame && CanSkip(texture) &&
           !(texture->flags & GR_TEXTURE_NO_MIPS);
}

// What is farthest away and still whole loses a level first.
static void Reduce(DxDeviceContext * context, u64 total) {
    TArray<DxTexture *> candidates;
    for (DxTexture * texture : context->textures.texArray)
        if (MayChange(context, texture) && texture->skip + 1 < texture->levels) candidates.Add(texture);
    const u32 count = std::min(REDUCE_PER_FRAME, candidates.Count());
    std::partial_sort(candidates.begin(), candidates.begin() + count, candidates.end(),
                      [](const DxTexture * a, const DxTexture * b) {
                          return std::tuple(a->skip, -a->priority, a->id) <
                                 std::tuple(b->skip, -b->priority, b->id);
                      });
    for (u32 i = 0; i < count && total > context->videoMemory; i++) {
        const u32 before = candidates[i]->bytes;
        SetSkip(context, candidates[i], candidates[i]->skip + 1);
        total -= before - candidates[i]->bytes;
    }
}

static void Restore(DxDeviceContext * context, u64 total) {
    TArray<DxTexture *> candidates;
    for (DxTexture * texture : context->textures.texArray)
        if (MayChange(context, texture) && texture->skip > context->textures.bias) candidates.Add(texture);
    std::sort(candidates.begin(), candidates.end(), [](const DxTexture * a, const DxTexture * b) {
        return std::tuple(b->skip, a->priority, a->id) < std::tuple(a->skip, b->priority, b->id);
    });
    for (DxTexture * texture : candidates) {
        const u32 before = texture->bytes, skip = texture->skip;
        texture->skip--;
        const u32 after = EstimateBytes(texture);
        texture->skip = skip;
        if (total - before + after + HEADROOM >= context->videoMemory) continue;
        SetSkip(context, texture, skip - 1);
        return;
    }
}

void TextureEndFrame(DxDeviceContext * context, u64 otherBytes) {
    DxTextures * textures = &context->textures;
    const u64 budget = context->videoMemory;
    const u64 total = otherBytes + textures->frameBytes;
    if (!budget || otherBytes >= budget / 8 * 7) return;
    if (total > budget) {
        textures->reducedFrame = context->frame;
        Reduce(context, total);
    } else if (textures->reducedCount && context->frame - textures->reducedFrame > CALM_FRAMES &&
               total + HEADROOM < budget) {
        Restore(context, total);
    }
}
