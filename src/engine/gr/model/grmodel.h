// grmodel.h - models: what is drawn.
//
// A model is a list of submodels, each a piece of geometry with a material, a colour and a switch. It is
// placed by transforms, one a bone or a place, that the game copies from the transform stacks; a group of
// vertices may follow up to four of them at once. Before it is first drawn, a model must be bound to a
// camera (GrModelCaptureTransform): it is seen as the camera stood at that moment, however late the device
// draws it.
//
// From GrDeviceDrawModels to the end of the sub-frame a model waits to be drawn. It may be moved and
// coloured then, and the device sees the last state; its geometry, materials, light zone and camera stay as
// they are.
//
// One thread, the one that draws. Arrays in argument lists that may be null say so.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

// visible, colors (ARGB): null for all visible and white.
HGrModel GrModelCreate(u32 count, const HGrGeoset * geosets, const HGrMaterial * materials,
                       const bool * visible = nullptr, const u32 * colors = nullptr);
inline HGrModel GrModelCreate(HGrGeoset geoset, HGrMaterial material) {
    return GrModelCreate(1, &geoset, &material);
}

// Many small sets become one, each put in its place: one draw in place of many.
struct GrModelPart {
    HGrGeoset geoset;  // with one group
    f32 world[3][4];
    Coord3f textureU;  // factors of u and v, then the offset
    Coord3f textureV;
};
enum : u32 {  // what fills a texture set that a part lacks; four bits a set, from the lowest
    GR_COMBINE_TEXCOORDS_KEEP,
    GR_COMBINE_TEXCOORDS_POSITION,  // x and y of the part's place, for every vertex
    GR_COMBINE_TEXCOORDS_ZERO,
    GR_COMBINE_TEXCOORDS_HEIGHT,  // how high each vertex lies above the part's place
};
HGrModel GrModelCreateCombined(u32 count, const GrModelPart * parts, HGrMaterial material, u32 texSetModes);

HGrModel GrModelClone(HGrModel model);  // shares geometry and materials

// Transforms: copied from the current model and texture transforms
void GrModelSetTransform(HGrModel model, u32 index);
void GrModelLoadTransform(HGrModel model, u32 index);  // back onto the stack
void GrModelResetTransform(HGrModel model, u32 index);
void GrModelSetTexTransform(HGrModel model, u32 index);
void GrModelSetTexTransform2(HGrModel model, u32 index);  // of bump maps
void GrModelCaptureTransform(HGrModel model);             // the camera and the view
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

void GrModelSetLightZone(u32 count, const HGrModel * models, HGrLightZone zone);  // null: the current one
void GrModelsSetCurrentLightZone(u32 count, const HGrModel * models);
void GrModelSetTag(HGrModel model, u32 tag);            // names the model in reports
void GrModelSetRenderGroup(HGrModel model, u32 group);  // modulo 32

// A cache that keeps models says so: one that dies meanwhile is reported.
void GrModelsAddCached(u32 count, const HGrModel * models);
void GrModelsReleaseCached(u32 count, const HGrModel * models);

// The first triangle along a ray, or in a cone that widens by slope. True when *distance became less.
constexpr u32 GR_INTERSECT_OPAQUE_ONLY = 1;  // translucent parts let it through
bool GrModelIntersectRay(HGrModel model, const Coord3f & origin, const Coord3f & unitDirection, f32 slope,
                         f32 * distance, u32 flags);

// How far models reach from a centre on the ground, and their lowest and highest point.
struct GrModelsExtent {
    f32 radius;
    f32 zMin;
    f32 zMax;
};
GrModelsExtent GrModelsGetExtent(u32 count, const HGrModel * models, const Coord2f & center);
