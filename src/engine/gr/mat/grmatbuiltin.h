// grmatbuiltin.h - materials that are compiled into the program.
//
// The build compiles each file NAME.material in a source folder (format: tools/compile/dx9mattext.h). The name must
// be unique in the program:
//
//     GR_BUILTIN_MATERIAL(water);
//     HGrMaterial material = GrMaterialCreateBuiltin(g_material_water, 2, textures);
#pragma once
#include "engine/gr/mat/grmat.h"

struct GrBuiltinMaterial {
    const void * data;
    u32 bytes;
};
#define GR_BUILTIN_MATERIAL(name) extern const GrBuiltinMaterial g_material_##name

inline HGrMaterial GrMaterialCreateBuiltin(const GrBuiltinMaterial & material, u32 textureCount,
                                           const HGrTexture * textures, u32 flags = 0) {
    return GrMaterialCreateFromData(material.bytes, material.data, textureCount, textures, 0, nullptr, flags);
}
