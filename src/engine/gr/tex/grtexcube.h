// grtexcube.h - cube textures: six square faces, for what surfaces reflect.
//
// They are never modified. Files are shared and read over frames like those of 2-D textures (grtexfile.h). A
// handle is given in any case, and stands wherever that of a 2-D texture does; what could not be made is
// drawn transparent.
//
// One thread, the one that builds frames.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"
#include "engine/gr/img/img.h"

// With GR_TEXTURE_TRANSFER_OWNERSHIP the texture takes the cube block in place of copying it.
HGrTextureCube GrTextureCubeCreate(ImgCubeBits faces, GrFormat format, Coord2u dims, u32 levels, u32 flags);
HGrTextureCube GrTextureCubeCreateFromFile(const char16_t * filename, u32 flags);
void GrTextureCubeProcessFrame();  // for the device, after the 2-D textures
