// grtex2d.h - 2-D textures: creation, modification, and access to their pixels.
//
// Textures created with GR_TEXTURE_ENABLE_MODIFICATION can be modified. A modification is applied immediately if the
// textures involved are loaded and have no queued ones. Otherwise it is queued. Queues are processed each frame
// within a budget, or immediately when the pixels are needed. Textures from the same file share their pixels until
// one is modified.
//
// Devices are notified of changed pixels, and copy them through callbacks. If a texture from a file is neither
// modified nor copied from, its pixels are freed once a device has them, and loaded again when needed.
//
// Only for the rendering thread.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"
#include "engine/gr/img/imgblt.h"

// --- Creation. These functions always return a handle; after an error, the texture is transparent -----

// With GR_TEXTURE_TRANSFER_OWNERSHIP, the texture takes over the image block instead of copying it.
HGrTexture GrTextureCreate(ImgBits bits, GrFormat format, Coord2u dims, u32 levels, u32 flags);
// Creates a modifiable texture. levels: others than the default need GR_TEXTURE_FORCE_MIP_LEVELS.
constexpr u32 GR_DEFAULT_LEVELS = 0;  // the complete mip chain, or one level with GR_TEXTURE_NO_MIPS
HGrTexture GrTextureCreateBlank(GrFormat format, Coord2u dims, u32 levels, u32 flags);
HGrTexture GrTextureCreateFromFile(const char16_t * filename, u32 flags = 0);
HGrTexture GrTextureCreateRenderTarget(Coord2u dims, bool withAlpha = false);
HGrTexture GrTextureCreateRenderTargetFormat(Coord2u dims, GrFormat format, bool preload);
// Creates a render target that is only worth updating while it is visible. GrTextureIsVisible returns false if the
// surfaces last drawn with it were hidden, and always true on devices without occlusion queries.
HGrTexture GrTextureCreateOcclusionQueryTarget(Coord2u dims);
bool GrTextureIsVisible(HGrTexture texture);
void GrTextureSetRenderTargetDims(HGrTexture texture, Coord2u dims, GrFormat format);
HGrTexture GrTextureDuplicate(HGrTexture texture);
// isDownloading: whether any content is being downloaded to the archive. While it is not, files that the archive
// lacks are reported as missing.
void GrTextureRegisterDownloads(bool (*isDownloading)());

// --- Modification -------------------------------------------------------------------------------------

struct GrColorAdjustment {  // the defaults have no effect
    f32 brightness = 0;
    f32 contrast = 1;
    f32 hue = 0;  // radians
    f32 saturation = 1;
    f32 value = 1;
};

void GrTextureAdjustColor(HGrTexture texture, const GrColorAdjustment & adjustment);
void GrTextureBlt(HGrTexture dest, Coord2u destPos, HGrTexture source, u32 bltFlags = 0);
void GrTextureBltRect(HGrTexture dest, Coord2u destPos, HGrTexture source, const GrRectu & sourceRect,
                      u32 sourceLevel, u32 bltFlags);
void GrTextureRemoveLevel(HGrTexture texture, bool notifiesDevices);  // removes the largest mip level
void GrTextureUnpack(HGrTexture texture, u32 isLowerMask);            // unpacks alpha (see ImgUnpack)
void GrTextureLimitModifications(bool isLimited);  // per frame; unlimited in character creation

// --- Queries ------------------------------------------------------------------------------------------

// Completes loading if the file has been read. False: still loading, or unusable.
bool GrTextureHasImage(HGrTexture texture);
u32 GrTextureSampleAlpha(HGrTexture texture, Coord2f uv, u32 level);  // 0..255; waits for the pixels
bool GrTextureSave(HGrTexture texture, const char16_t * filename);
