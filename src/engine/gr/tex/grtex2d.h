// grtex2d.h - 2-D textures: how they are made, changed and read.
//
// A texture made with GR_TEXTURE_ENABLE_MODIFICATION can be changed afterwards. A change happens at once
// when nothing stands in its way; otherwise it waits in line behind every earlier change of the textures
// that it touches, and the lines move on frame by frame, within a budget, or at once when somebody needs
// the pixels. Textures of one file share their pixels until one of them is changed.
//
// Pixels never travel in commands: devices are told what changed and read it through the callbacks. Of files that are
// neither changed nor copied from, the device's copy is the only one; the file is read again when needed.
//
// One thread, the one that builds frames.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"
#include "engine/gr/img/imgblt.h"

// --- Making. A handle is given in any case; what could not be made is drawn transparent ---------------

// With GR_TEXTURE_TRANSFER_OWNERSHIP the texture takes the image block in place of copying it.
HGrTexture GrTextureCreate(ImgBits bits, GrFormat format, Coord2u dims, u32 levels, u32 flags);
HGrTexture GrTextureCreateBlank(GrFormat format, Coord2u dims, u32 levels, u32 flags);  // can be modified
HGrTexture GrTextureCreateFromFile(const char16_t * filename, u32 flags);
HGrTexture GrTextureCreateRenderTarget(Coord2u dims, bool withAlpha);
HGrTexture GrTextureCreateRenderTargetFormat(Coord2u dims, GrFormat format, bool preload);
// One for a picture that is worth drawing only while it is seen. False: when something was last drawn with it, nothing
// of that could be seen. Devices that draw faster than they answer say always true.
HGrTexture GrTextureCreateOcclusionQueryTarget(Coord2u dims);
bool GrTextureIsVisible(HGrTexture texture);
void GrTextureSetRenderTargetDims(HGrTexture texture, Coord2u dims, GrFormat format);
HGrTexture GrTextureDuplicate(HGrTexture texture);
// Who fetches content for the archive. While nothing is on its way, what the archive lacks counts as missing.
void GrTextureRegisterDownloads(bool (*isDownloading)());

// --- Changing -----------------------------------------------------------------------------------------

struct GrColorAdjustment {  // the defaults change nothing
    f32 brightness = 0;
    f32 contrast = 1;
    f32 hue = 0;  // radians
    f32 saturation = 1;
    f32 value = 1;
};

void GrTextureAdjustColor(HGrTexture texture, const GrColorAdjustment & adjustment);
void GrTextureBlt(HGrTexture dest, Coord2u destPos, HGrTexture source, u32 bltFlags);
void GrTextureBltRect(HGrTexture dest, Coord2u destPos, HGrTexture source, const GrRectu & sourceRect,
                      u32 sourceLevel, u32 bltFlags);
void GrTextureRemoveLevel(HGrTexture texture, bool notify);  // the largest one
void GrTextureUnpack(HGrTexture texture, u32 key);           // spreads packed alpha (see ImgUnpack)
void GrTextureSetModificationBudget(bool isLimited);         // a frame's; off while a character is made

// --- Reading ------------------------------------------------------------------------------------------

// Finishes a read; false: it has still to come, or cannot be shown.
bool GrTextureHasImage(HGrTexture texture);
u32 GrTextureSampleAlpha(HGrTexture texture, Coord2f uv, u32 level);  // 0..255; waits for the pixels
bool GrTextureSave(HGrTexture texture, const char16_t * filename);
