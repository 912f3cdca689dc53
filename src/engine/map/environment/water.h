// water.h - the water of a map: one surface around the camera, with what it mirrors.
#pragma once
#include "engine/map/mapint.h"

struct MapWaterLook {  // what the weather says of it
    f32 height;
    f32 farDistance;
    f32 waveHeight;
    f32 patternScale;
    f32 perturbStrength;
    f32 patternSpeed;
    f32 perturbScale;
    f32 perturbSpeed;
    f32 fresnel;
    f32 specular;
    f32 highlightSize;
    Coord2f wind;         // of length 1
    u32 absorptionColor;  // ARGB
    u32 surfaceColor;
};

MapWater * MapWaterCreateDefault();
MapWater * MapWaterLoad(MsReader data, const MapFileNames & names);  // null: damaged
void MapWaterDestroy(MapWater * water);

void MapWaterSetReflectQuality(MapWater * water, u32 quality);  // 0 or 1
void MapWaterSetPatternTexture(MapWater * water, const char16_t * name);
void MapWaterSetPerturbTexture(MapWater * water, const char16_t * name);

// Gives the state that EnvGetWaterState tells.
u32 MapWaterUpdate(MapWater * water, f32 seconds, const Coord3f & focus, const Coord3f & sunDirection,
                   u32 sunColor, const MapWaterLook & look);
f32 MapWaterGetSurface(const MapWater * water);  // z; below all ground where there is no water
bool MapWaterIsVisible(
    const MapWater * water);  // false: all of it lay behind something when it was last drawn
// Its disc lies around the eye: the current view is that of the sky, which has the eye at x 0 and y 0.
void MapWaterAddModel(MapWater * water, const Coord3f & eye, TArray<HGrModel> * models);
void MapWaterRenderReflection(MapWater * water, const TArray<HGrModel> & models);
