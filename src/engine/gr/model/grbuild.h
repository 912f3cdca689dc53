// grbuild.h - simple shapes, and textures and materials of one colour.
//
// Vertices have a position, a normal and one texture set. With GR_BUILD_UV_COVER, the texture covers the shape once;
// otherwise the coordinates run from -1 to 1 around its centre. Invalid parameters return null.
#pragma once
#include "base/rtl/rtlmath.h"
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

enum GrBuildUv : u32 {
    GR_BUILD_UV_CENTERED,
    GR_BUILD_UV_COVER,
};

HGrGeoset GrBuildBoxGeoset(const Coord3f & min, const Coord3f & max);
HGrGeoset GrBuildCylinderGeoset(const Coord2f & center, f32 radius, f32 z0, f32 z1, u32 segments);
HGrGeoset GrBuildQuadGeoset(const Rect2f & rect, f32 z, GrBuildUv uv);

HGrModel GrBuildDisc(const Coord3f & center, f32 radius, u32 segments, GrBuildUv uv, HGrMaterial material);
HGrModel GrBuildCylinder(const Coord2f & center, f32 radius, f32 z0, f32 z1, u32 segments,
                         HGrMaterial material);
HGrModel GrBuildQuad(const Rect2f & rect, f32 z, GrBuildUv uv, HGrMaterial material);

// Textures of 4 x 4 pixels, and materials, of one ARGB colour.
HGrTexture GrTextureCreateSolid(u32 color);
HGrTexture GrTextureCreateSolidEx(u32 color, u32 textureFlags);
HGrTextureCube GrTextureCubeCreateSolid(u32 color, u32 textureFlags = 0);
HGrMaterial GrMaterialCreateSolid(u32 color, u32 materialFlags = 0, u32 textureFlags = 0);
