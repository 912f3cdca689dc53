// mdlcollide.h - what of a model one walks on and runs into.
//
// The map asks two things. While it is prepared, for the outlines, shapes and solids of a model's file. While
// one plays, for the floors of a model that stands in the world: bridges, stairs, platforms.
//
// Floors are numbered from 1: 0 is the ground beneath the model.
#pragma once
#include "base/archive/file.h"
#include "engine/gr/model/grgeo.h"
#include "engine/model/mdlfile.h"
#include "engine/model/model.h"

// --- Files -------------------------------------------------------------------------------------------

// Its collision data, for the next two; the caller closes it. Null is logged; status: why.
HFile ModelOpenCollision(const char16_t * file, u32 * status = nullptr);

struct ModelCollision {
    u32 flags = 0;  // MDL_FLAG_...
    TArray<MdlOutlinePoint> outline;
    TArray<MdlRadius> radii;
    TArray<MdlShape> shapes;
};
bool ModelReadCollisionData(HFile file, ModelCollision * collision);  // appends

// Convex solids that hide things and stop shots. Appends a word of flags and a number of planes a solid.
constexpr u32 MODEL_SOLID_WHEN_CLOSED = 0x1;   // only while the thing is in its first state
constexpr u32 MODEL_SOLID_WHEN_OPEN = 0x2;     // ... or in its second
constexpr u32 MODEL_SOLID_BLOCKS_SIGHT = 0x4;  // stops who looks
constexpr u32 MODEL_SOLID_BLOCKS_SHOTS = 0x8;  // stops what flies
bool ModelReadSolids(HFile file, TArray<u32> * flags, TArray<u32> * planeCounts, TArray<GrPlane> * planes);

// --- Floors of a placed model ------------------------------------------------------------------------

// The nearest floor along a unit direction, for a ray or a round beam. True when *distance became less.
bool ModelIntersectLayers(HModel model, const Coord3f & origin, const Coord3f & direction, f32 radius,
                          f32 * distance, u32 * layer);
// How high the floor lies under a point, wherever the point itself is. Where there is a gap, what lies within the
// radius counts: nobody falls between two planks.
bool ModelQueryAltitude(HModel model, const Coord3f & point, u32 layer, f32 radius, f32 * height);
// The triangles of a floor under a circle, in the world: what a ring or a shadow on it is laid over. When they are
// others than the key stands for, *geoset is closed and made anew; null without triangles. True when it changed.
bool ModelQueryGeometryCircle(HModel model, const Coord3f & point, u32 layer, f32 radius, HGrGeoset * geoset,
                              u32 * key);

// --- Ground cover ------------------------------------------------------------------------------------

struct ModelGroundCover {
    HGrGeoset geoset;  // a new handle; null when the file is no use
    u32 texture;       // its place in the list
    u32 flags;         // MDL_FLAG_...
};
// One a file, appended, and the different textures that they use: new handles too, null for a file that is no use.
void ModelLoadGroundCover(u32 count, const char16_t * const * files, TArray<ModelGroundCover> * covers,
                          TArray<HGrTexture> * textures);
