// mdlmat.h - from the materials of a model file to those of the renderer.
//
// The same request twice gives the same material, so instances that look alike are drawn together.
#pragma once
#include "engine/model/mdlfile.h"

enum MdlLook : u32 {
    MDL_LOOK_SOLID,  // as the file says
    MDL_LOOK_FADED,  // by the alpha of the drawn part
    MDL_LOOK_DEPTH,  // nothing but its depth: drawn before FADED, it keeps what lies inside from showing through
    MDL_LOOK_DUST,  // on particles and ribbons, whose vertices have colours
};

constexpr u32 MDL_MAX_LAYERS = 4;

struct MdlSurface {
    const MdlMaterial * material;
    const MdlLayer * layers;
    HGrTexture textures[MDL_MAX_LAYERS];  // none is null
    i32 transforms[MDL_MAX_LAYERS];       // of the model, or -1
    bool isTinted;                        // by the colour of the drawn part
    bool moves;                           // by bones: somebody, no thing
};
HGrMaterial MdlMaterialCreate(const MdlSurface & surface, MdlLook look);
HGrMaterial MdlMaterialCreateGlow();  // adds the colour of the drawn part where something was drawn

// Solid things need DEPTH; what one sees through anyway does not.
inline bool MdlIsSolid(const MdlMaterial & material) {
    return material.blend == GR_TEXOP_LOAD || material.blend == GR_TEXOP_LOAD_IF_ALPHA;
}

// Changes nothing where a layer lacks its texture. A new handle.
HGrTexture MdlTextureCreateNeutral(const MdlLayer & layer);
