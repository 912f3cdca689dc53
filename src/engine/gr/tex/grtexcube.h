// grtexcube.h - cube textures: six square faces, for reflections.
//
// They cannot be modified. Files are shared and loaded in the background, like those of 2-D textures (grtexfile.h).
// The functions always return a handle, also valid as an HGrTexture. After an error, the texture is transparent.
//
// Only for the rendering thread.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"
#include "engine/gr/img/img.h"

// With GR_TEXTURE_TRANSFER_OWNERSHIP, the texture takes over the cube block instead of copying it.
HGrTextureCube GrTextureCubeCreate(ImgCubeBits faces, GrFormat format, Coord2u dims, u32 levels,
                                   u32 flags = 0);
HGrTextureCube GrTextureCubeCreateFromFile(const char16_t * filename, u32 flags = 0);
void GrTextureCubeProcessFrame();  // called by the device once per frame, after the 2-D textures
