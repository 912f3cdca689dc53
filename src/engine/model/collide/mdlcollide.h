// mdlcollide.h - collision data of models, for the map.
//
// While a map is prepared, it reads the outlines, shapes and solids of model files. During the game, it queries the
// floors of placed models: bridges, stairs, platforms.
//
// Floors are numbered from 1; 0 is the terrain below the model.
#pragma once
#include "base/archive/file.h"
#include "engine/gr/model/grgeo.h"
#include "engine/model/mdlfile.h"
#include "engine/model/model.h"

// --- Files -------------------------------------------------------------------------------------------

// Opens a file's collision data for ModelReadCollisionData and ModelReadSolids. The caller closes it. Returns null on
// failure, which is logged; status: the reason.
HFile ModelOpenCollision(const char16_t * file, u32 * status = nullptr);

struct ModelCollision {
    u32 flags = 0;  // MDL_FLAG_...
    TArray<MdlOutlinePoint> outline;
    TArray<MdlRadius> radii;
    TArray<MdlShape> shapes;
};
bool ModelReadCollisionData(HFile file, ModelCollision * collision);  // appends to the arrays

// Convex solids that block sight and projectiles. Appends flags and a number of planes for each solid.
constexpr u32 MODEL_SOLID_WHEN_CLOSED = 0x1;  // only solid while the object is in its first state
constexpr u32 MODEL_SOLID_WHEN_OPEN = 0x2;    // only solid while the object is in its second state
constexpr u32 MODEL_SOLID_BLOCKS_SIGHT = 0x4;
constexpr u32 MODEL_SOLID_BLOCKS_SHOTS = 0x8;
bool ModelReadSolids(HFile file, TArray<u32> * flags, TArray<u32> * planeCounts, TArray<GrPlane> * planes);

// Of a tree, up to its lowest leaves. Not scaled. 0: not a tree, or not loaded yet.
f32 ModelGetTrunkHeight(HModel model);

// --- Floors of a placed model ------------------------------------------------------------------------

// Finds the nearest floor along a unit direction, for a ray or a cylinder. Returns true if *distance was reduced.
bool ModelIntersectLayers(HModel model, const Coord3f & origin, const Coord3f & direction, f32 radius,
                          f32 * distance, u32 * layer);
// Height of a floor at a point, which may be above or below it. Gaps are bridged if there is floor within the radius,
// so that nobody falls between two planks.
bool ModelQueryAltitude(HModel model, const Coord3f & point, u32 layer, f32 radius, f32 * altitude);
// Collects the triangles of a floor below a circle, in world space, for decals such as rings and shadows. If
// their hash differs from *geosetHash, both outputs are replaced (*geoset is null if there are no triangles), and the
// result is true.
bool ModelQueryGeometryCircle(HModel model, const Coord3f & point, u32 layer, f32 radius, HGrGeoset * geoset,
                              u32 * geosetHash);

// --- Ground cover ------------------------------------------------------------------------------------

struct ModelGroundCover {
    HGrGeoset geoset;  // new handle; null if the file cannot be used
    u32 texture;       // index in `textures`
    u32 flags;         // MDL_FLAG_...
};
// Appends one entry per file, and the distinct textures that they use. The caller closes all handles. Unusable files
// get null handles.
void ModelLoadGroundCover(u32 count, const char16_t * const * files, TArray<ModelGroundCover> * covers,
                          TArray<HGrTexture> * textures);
