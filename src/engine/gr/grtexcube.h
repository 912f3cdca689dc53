// grtexcube.h - cube textures: six faces, for what surfaces reflect. They are never modified.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"
#include "engine/gr/img/img.h"

// With GR_TEXTURE_TRANSFER_OWNERSHIP the texture takes the cube block in place of copying it.
HGrTextureCube GrTextureCubeCreate(ImgCubeBits faces, u32 format, Coord2u dims, u32 levels, u32 flags);
HGrTextureCube GrTextureCubeCreateFromFile(const char16_t * filename, u32 flags);
void           GrTextureCubeProcessFrame();  // for the device, after the 2-D textures
