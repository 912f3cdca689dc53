// grhandle.h - handle types of the renderer. The header of each module describes the objects.
#pragma once
#include "base/rtl/handle.h"

HANDLE_TYPE(HGrDevice);
HANDLE_TYPE(HGrFont);
HANDLE_TYPE(HGrLight);
HANDLE_TYPE(HGrLightZone);
HANDLE_TYPE(HGrMaterial);
HANDLE_TYPE(HGrMaterialProgram);
HANDLE_TYPE(HGrModel);
HANDLE_TYPE(HGrPerfGraph);
HANDLE_TYPE(HGrTexture);
HANDLE_TYPE(HGrTextureSheet);

// The kinds of geometry that change every frame derive from it, so that models accept them, too.
HANDLE_TYPE(HGrGeoset);
#define GR_GEOMETRY_HANDLE(name)                                                                             \
    struct name##Rec : HGrGeosetRec {                                                                        \
        static constexpr const char * TYPE_NAME = #name;                                                     \
    };                                                                                                       \
    using name = name##Rec *
GR_GEOMETRY_HANDLE(HGrDynaset);
GR_GEOMETRY_HANDLE(HGrCloth);
GR_GEOMETRY_HANDLE(HGrCloud);
GR_GEOMETRY_HANDLE(HGrLightning);
GR_GEOMETRY_HANDLE(HGrStreak);

struct HGrTextureCubeRec : HGrTextureRec {  // functions that take a texture also accept a cube texture
    static constexpr const char * TYPE_NAME = "HGrTextureCube";
};
using HGrTextureCube = HGrTextureCubeRec *;
