// mdlmat.h - creates the renderer's materials from those of a model file.
//
// Equal parameters return the same material, so that identical instances are drawn together.
#pragma once
#include "engine/model/mdlfile.h"

enum MdlMaterialMode : u32 {
    MDL_MATERIAL_SOLID,  // material as defined by the file
    MDL_MATERIAL_FADED,  // translucent, by the alpha of the submodel
    MDL_MATERIAL_DEPTH,  // only writes depth: drawn before FADED, so that the model's inside does not show through
    MDL_MATERIAL_PARTICLES,  // material of particles and ribbons, which have vertex colours
};

constexpr u32 MDL_MAX_LAYERS = 4;
constexpr i32 MDL_NO_TRANSFORM = -1;

struct MdlSurface {
    const MdlMaterial * material;
    const MdlLayer * layers;
    HGrTexture textures[MDL_MAX_LAYERS];  // textures of the layers, never null
    i32 transforms[MDL_MAX_LAYERS];       // index of the texture transform, or MDL_NO_TRANSFORM
    bool isTinted;                        // true if the submodel's colour tints the material
    bool isAnimated;                      // has several bones: a character, not a prop
};
HGrMaterial MdlMaterialCreate(const MdlSurface & surface, MdlMaterialMode mode);
// Adds the submodel's colour to the pixels that the same mesh has already drawn.
HGrMaterial MdlMaterialCreateGlow();

// Opaque, or with holes. Only such materials need MDL_MATERIAL_DEPTH.
inline bool MdlIsSolid(const MdlMaterial & material) {
    return material.blend == GR_TEXOP_LOAD || material.blend == GR_TEXOP_LOAD_IF_ALPHA;
}

// Creates a texture that has no effect in this layer, as a replacement for a missing one. The caller closes it.
HGrTexture MdlTextureCreateNeutral(const MdlLayer & layer);
