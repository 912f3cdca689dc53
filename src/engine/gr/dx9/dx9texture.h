// dx9texture.h - the core's textures on the device.
//
// The core owns a texture's pixels; the device gets a copy on first use, in the first format of the
// core's list that it knows. Render targets have no pixels in the core, and are made again after a
// reset. What a frame uses is counted, and when it is more than the video memory, up to four textures a
// frame lose their finest level; they get it back one by one after ten calm seconds.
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
    GrFormat format;  // GR_FORMATS when nothing fits
    u32 bitsPerPixel;
    u32 width;
    u32 height;
    u32 levels;
    u32 skip;       // finest levels that are not used
    u32 bytes;      // of the levels in use
    u32 usedFrame;  // 0: never
    u32 triedFrame;
    bool ready;    // the device has it, with all pixels
    f32 priority;  // the nearest depth at which this frame draws it
    D3DPOOL pool;
    IDirect3DBaseTexture9 * texture;  // null: the device has refused it
    IDirect3DTexture9 * staging;      // system memory, for what lies in the default pool
    IDirect3DQuery9 * query;          // whether it is seen; null: nobody asks, or the device does not tell
    bool isRequested;
};

struct DxTextures {
    TArray<DxTexture *> texArray;       // by the core's id
    u32 formats = 0;                    // GR formats for textures, a bit each
    u32 texSupportedRenderTargets = 0;  // ... and for render targets
    u32 bias = 0;                       // finest levels that the player does without
    u32 reducedCount = 0;               // textures that go without more than that
    u32 reducedFrame = 0;               // when the last one was reduced
    u32 frameBytes = 0;                 // used in this frame
    u32 boundCount = 0;
    u32 bound[SHADER_MAX_STAGES];  // ids; DDI_INVALID_ID: none
};

DxTexture * TextureGet(DxDeviceContext * context, u32 id);  // makes it on first use
// 0 when there is none yet.
void TextureGetSize(DxDeviceContext * context, u32 id, u32 * width, u32 * height);
void TextureDestroy(DxDeviceContext * context, u32 id);
void TextureDestroyAll(DxDeviceContext * context);

void TextureBind(DxDeviceContext * context, u32 count, const u32 * ids, f32 priority);
// The core hears whether a watched texture was seen where it was drawn with.
DxTexture * TextureFindWatched(DxDeviceContext * context);  // of those that are bound
bool TextureBeginQuestion(DxTexture * texture);  // false: there is none, or its answer has still to come
void TextureUnbindAll(DxDeviceContext * context);
void TextureMarkUsed(DxDeviceContext * context, const DdiCmdTexturesUsed & command);
void TextureUpdateRect(DxDeviceContext * context, u32 id, const GrRectu & rect);

// A texture's finest level as a surface, which the caller releases; for reading, a copy in system memory.
struct DxSurface {
    IDirect3DSurface9 * surface = nullptr;
    GrFormat format = GR_FORMATS;
    u32 width = 0;
    u32 height = 0;
};
DdiResult TextureGetSurface(DxDeviceContext * context, u32 id, bool toRead, bool mustBeTarget,
                            DxSurface * surface);

void TextureRelease(DxDeviceContext * context);   // before a reset: what lies in the default pool
void TextureRecreate(DxDeviceContext * context);  // after it
void TextureEndFrame(DxDeviceContext * context, u64 otherBytes);  // video memory that is not textures
void TextureSetBias(DxDeviceContext * context, u32 bias);

D3DFORMAT TextureDeviceFormat(GrFormat grFormat);  // D3DFMT_UNKNOWN: none
u32 TextureBitsPerPixel(D3DFORMAT format);
u32 TextureSurfaceBytes(const D3DSURFACE_DESC & desc);
