// grgeo.h - geometry sets: static vertices and triangles.
//
// Models draw geometry sets together with a material. Vertices can belong to groups, which are stored in order; each
// group follows one to four transforms of the model. The vertices never change. The triangles can be replaced, for
// another level of detail.
//
// Also has the intersection tests for solid objects: the distance along a ray, a cone or a cylinder to the first
// triangle that faces the origin. `distance` is the maximum on input. The current model transform (grtrans.h) is
// applied. Only for the rendering thread.
#pragma once
#include "base/rtl/array.h"
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

// The set takes ownership of the caller's heap block instead of copying it.
constexpr u32 GR_GEOSET_OWN_INDICES = 1;
constexpr u32 GR_GEOSET_OWN_VERTICES = 2;

struct GrGeosetDesc {
    u32 vertexCount;
    GrFvf fvf;  // vertex format, which must include a position
    const void * vertices;
    u32 indexCount;
    const u16 * indices;
    u32 groupCount = 0;                          // 0 if there is a single group and fvf has no group indices
    const u32 * groupTransformCounts = nullptr;  // number of transforms per group; null for one each
    u32 transformIndexCount = 0;                 // size of transformIndices, at least the sum of the counts
    // Transforms that the groups follow; null if all follow the first one.
    const u32 * transformIndices = nullptr;
};

// Invalid indices, groups and transforms are logged and rejected, because they come from damaged files.
HGrGeoset GrGeosetCreate(const GrGeosetDesc & desc, u32 flags = 0);
HGrGeoset GrGeosetCreateWithIndices(HGrGeoset source, u32 indexCount, const u16 * indices, u32 flags);
// vertexCount: number of vertices that are used from now on.
void GrGeosetSetIndices(HGrGeoset geoset, u32 indexCount, const u16 * indices, u32 vertexCount, u32 flags);

// Return true if *distance was reduced. A slope or radius of 0 is a ray.
bool GrGeosetIntersectCone(HGrGeoset geoset, const Coord3f & origin, const Coord3f & direction, f32 slope,
                           f32 * distance);
bool GrGeosetIntersectCylinder(HGrGeoset geoset, const Coord3f & origin, const Coord3f & direction,
                               f32 radius, f32 * distance);
// Appends the corners of every triangle that intersects the cylinder, in model space. The cylinder is infinitely long
// in `direction`.
void GrGeosetCollectTriangles(HGrGeoset geoset, const Coord3f & origin, const Coord3f & direction, f32 radius,
                              TArray<Coord3f> * corners);
