// grgeo.h - geometry sets: vertices and triangles that do not change.
//
// A set is drawn by models, which pair it with a material. Its vertices may belong to groups, stored one
// group behind the other; each group is placed by one to four transforms of the model. Its vertices never
// change; its triangles may be exchanged as a whole, for more or less detail.
//
// The questions that the game asks of solid things are answered here too: how far along a ray, a widening
// cone or a round beam the first triangle lies that faces its origin. `distance` is what there is to beat.
// Placed by the current model transform (grtrans.h). One thread, the one that draws.
#pragma once
#include "base/rtl/array.h"
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

// The set takes the caller's heap block in place of copying it.
constexpr u32 GR_GEOSET_OWN_INDICES = 1;
constexpr u32 GR_GEOSET_OWN_VERTICES = 2;

struct GrGeosetDesc {
    u32 vertexCount;
    GrFvf fvf;  // with a position
    const void * vertices;
    u32 indexCount;
    const u16 * indices;
    u32 groupCount = 0;                          // 0: one, and no groups in the format
    const u32 * groupTransformCounts = nullptr;  // null: one each
    u32 transformIndexCount = 0;                 // at least the sum of the counts
    const u32 * transformIndices = nullptr;      // null: the first transform places all
};

// All three log and refuse an index, a group or a transform that lies outside: such data comes from damaged files.
HGrGeoset GrGeosetCreate(const GrGeosetDesc & desc, u32 flags);
HGrGeoset GrGeosetCreateWithIndices(HGrGeoset source, u32 indexCount, const u16 * indices, u32 flags);
// vertexCount: how many of the vertices are used from now on, for less detail.
void GrGeosetSetIndices(HGrGeoset geoset, u32 indexCount, const u16 * indices, u32 vertexCount, u32 flags);

// True when *distance became less. A slope or radius of 0 is a ray.
bool GrGeosetIntersectCone(HGrGeoset geoset, const Coord3f & origin, const Coord3f & direction, f32 slope,
                           f32 * distance);
bool GrGeosetIntersectCylinder(HGrGeoset geoset, const Coord3f & origin, const Coord3f & direction,
                               f32 radius, f32 * distance);
// Adds the corners of every triangle that the half-endless beam touches, as they are stored.
void GrGeosetCollectTriangles(HGrGeoset geoset, const Coord3f & origin, const Coord3f & direction, f32 radius,
                              TArray<Coord3f> * corners);
