// grmodel.h - models: the objects that the renderer draws.
//
// A model is a list of submodels: geometry with a material, a colour and a visibility flag. Its transforms, one per
// bone, are copied from the transform stacks; a vertex group can follow up to four of them. Before a model is drawn,
// it must be bound to a camera by GrModelCaptureTransform. It is then drawn as seen from the camera's position at
// that time.
//
// Between GrDeviceDrawModels and the end of the sub-frame, the model is queued. Its transforms and colours can still
// change, and the device uses their last state. Its geometry, materials, light zone and camera cannot.
//
// Only for the rendering thread. Array parameters must not be null unless stated otherwise.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

// visible, colors (ARGB): if null, all submodels are visible and white.
HGrModel GrModelCreate(u32 count, const HGrGeoset * geosets, const HGrMaterial * materials,
                       const bool * visible = nullptr, const u32 * colors = nullptr);
inline HGrModel GrModelCreate(HGrGeoset geoset, HGrMaterial material) {
    return GrModelCreate(1, &geoset, &material);
}

// Combines many small geometry sets into one model, which needs only one draw call.
struct GrModelPart {
    HGrGeoset geoset;  // geometry with a single group
    f32 world[3][4];
    Coord3f textureU;  // factors of u and v, and the offset
    Coord3f textureV;
};
// How to fill texture sets that a part does not have: four bits per set, starting with the lowest.
enum : u32 {
    GR_COMBINE_TEXCOORDS_KEEP,
    GR_COMBINE_TEXCOORDS_POSITION,  // x and y of the part's position, for all of its vertices
    GR_COMBINE_TEXCOORDS_ZERO,
    GR_COMBINE_TEXCOORDS_HEIGHT,  // height of each vertex above the part's position
};
HGrModel GrModelCreateCombined(u32 count, const GrModelPart * parts, HGrMaterial material, u32 texSetModes);

HGrModel GrModelClone(HGrModel model);  // the copy shares geometry and materials

// Copy the current model and texture transforms into the model.
void GrModelSetTransform(HGrModel model, u32 index = 0);
void GrModelLoadTransform(HGrModel model, u32 index);  // sets the current model transform from the model
void GrModelResetTransform(HGrModel model, u32 index = 0);
void GrModelSetTexTransform(HGrModel model, u32 index = 0);
void GrModelSetTexTransform2(HGrModel model, u32 index = 0);  // sets a texture transform of the bump maps
void GrModelCaptureTransform(HGrModel model);                 // captures the current camera and view
void GrModelsCaptureTransform(u32 count, const HGrModel * models);

void GrModelSetColor(HGrModel model, u32 color);  // ARGB
void GrModelSetAlpha(HGrModel model, u8 alpha);
void GrModelSetVisible(HGrModel model, bool visible);
void GrModelSetSubmodelColor(HGrModel model, u32 submodel, u32 color);
void GrModelSetSubmodelVisible(HGrModel model, u32 submodel, bool visible);
void GrModelSetMaterial(HGrModel model, HGrMaterial material);
void GrModelSetSubmodelMaterial(HGrModel model, u32 submodel, HGrMaterial material);
void GrModelSetSubmodelGeoset(HGrModel model, u32 submodel, HGrGeoset geoset);
void GrModelSetGeosets(HGrModel model, u32 count, const HGrGeoset * geosets);
void GrModelSetSubmodelConstant(HGrModel model, u32 submodel, u32 constant, const GrFloat4 & value);

// A null zone stands for the current one.
void GrModelSetLightZone(u32 count, const HGrModel * models, HGrLightZone zone);
void GrModelsSetCurrentLightZone(u32 count, const HGrModel * models);
void GrModelSetTag(HGrModel model, u32 tag);            // names the model in error messages
void GrModelSetRenderGroup(HGrModel model, u32 group);  // groups are taken modulo 32

// Marks models as owned by a cache. Destroying such a model is reported as an error.
void GrModelsAddCached(u32 count, const HGrModel * models);
void GrModelsReleaseCached(u32 count, const HGrModel * models);

// Finds the first triangle along a ray (slope 0) or in a cone. Returns true if *distance was reduced.
constexpr u32 GR_INTERSECT_OPAQUE_ONLY = 1;  // ignores translucent submodels
bool GrModelIntersectRay(HGrModel model, const Coord3f & origin, const Coord3f & unitDirection, f32 slope,
                         f32 * distance, u32 flags = 0);
inline bool GrModelIntersectRay(HGrModel model, const Coord3f & origin, const Coord3f & unitDirection,
                                f32 * distance) {
    return GrModelIntersectRay(model, origin, unitDirection, 0, distance);
}

// Horizontal radius of models around a centre, and their minimum and maximum z.
struct GrModelsExtent {
    f32 radius;
    f32 zMin;
    f32 zMax;
};
GrModelsExtent GrModelsGetExtent(u32 count, const HGrModel * models, const Coord2f & center);
