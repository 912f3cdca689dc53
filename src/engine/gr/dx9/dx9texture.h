// dx9texture.h - the device's copies of textures.
//
// A texture is copied to the device on first use, in the first of the core's candidate formats that the device
// supports. Render targets have no pixels in the core, and are created again after a reset. When the textures of a
// frame exceed the video memory, up to four per frame drop their largest mip level. The levels are restored one by
// one after ten seconds with enough memory.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/list.h"
#include "engine/gr/ddi.h"
#include "engine/gr/dx9/dx9shadergen.h"
#include "host/device/device.h"

struct DxDeviceContext;

struct DxTexture {
    u32 id;
    DdiTextureType type;
    u32 flags;        // GR_TEXTURE_...
    GrFormat format;  // GR_FORMATS: no supported one
    u32 bitsPerPixel;
    u32 width;
    u32 height;
    u32 levels;
    u32 skippedLevels;     // how many of the largest mip levels are not used
    u32 bytes;             // without skipped levels
    u32 lastUsedFrame;     // last frame in which it was used; 0: never
    u32 lastAttemptFrame;  // frame of the last attempt to create it
    bool isReady;          // created, with all pixels
    f32 priority;          // nearest depth in this frame; the farthest textures lose detail first
    D3DPOOL pool;
    IDirect3DBaseTexture9 * deviceTexture;  // null: creation failed
    IDirect3DTexture9 * stagingTexture;     // copy in system memory, to read render targets
    IDirect3DQuery9 * occlusionQuery;       // occlusion query; null: not requested or not supported
    bool isQueryPending;                    // the query was issued, and its result has not been read
};

struct DxTextures {
    TArray<DxTexture *> texArray;       // by id
    u32 supportedFormats = 0;           // bit n: GrFormat n is supported for textures
    u32 texSupportedRenderTargets = 0;  // bit n: GrFormat n is supported for render targets
    u32 mipBias = 0;                    // quality setting: how many of the largest mip levels to skip
    u32 reducedCount = 0;               // number of textures that skip more levels than `mipBias`
    u32 reducedFrame = 0;               // last frame in which textures were reduced
    u32 frameBytes = 0;                 // size of the textures used in this frame
    u32 boundCount = 0;
    u32 boundIds[SHADER_MAX_STAGES];  // ids; DDI_INVALID_ID: none
};

DxTexture * TextureGetOrCreate(DxDeviceContext * context, u32 id);  // creates it on first use
// Returns 0 for textures that have not been created yet.
void TextureGetSize(DxDeviceContext * context, u32 id, u32 * width, u32 * height);
void TextureDestroy(DxDeviceContext * context, u32 id);
void TextureDestroyAll(DxDeviceContext * context);

void TextureBind(DxDeviceContext * context, u32 count, const u32 * ids, f32 priority);
// Returns a bound texture that has an occlusion query, or null.
DxTexture * TextureFindWithQuery(DxDeviceContext * context);
// Reports the last result to the core, and begins a new query. False: the last result is still pending.
bool TextureBeginQuery(DxTexture * texture);
void TextureUnbindAll(DxDeviceContext * context);
void TextureMarkUsed(DxDeviceContext * context, const DdiCmdTexturesUsed & command);
void TextureUpdateRect(DxDeviceContext * context, u32 id, const GrRectu & rect);

// The largest mip level of a texture. The caller must release the surface.
struct DxSurface {
    IDirect3DSurface9 * surface = nullptr;
    GrFormat format = GR_FORMATS;
    u32 width = 0;
    u32 height = 0;
};
enum DxSurfaceUse {
    DX_COPY_INTO,
    DX_DRAW_INTO,  // only render targets
    DX_READ_FROM,  // only render targets; returns a copy in system memory
};
DdiResult TextureGetSurface(DxDeviceContext * context, u32 id, DxSurfaceUse use, DxSurface * surface);

void TextureRelease(DxDeviceContext * context);       // before a reset: releases the default pool
void TextureRecreateLost(DxDeviceContext * context);  // call after a reset
// surfaceBytes: video memory that is not used by textures.
void TextureEndFrame(DxDeviceContext * context, u64 surfaceBytes);
void TextureSetMipBias(DxDeviceContext * context, u32 mipBias);

D3DFORMAT TextureDeviceFormat(GrFormat grFormat);  // D3DFMT_UNKNOWN: no equivalent
u32 TextureBitsPerPixel(D3DFORMAT format);
u32 TextureSurfaceBytes(const D3DSURFACE_DESC & desc);
