// water.h - the water of a map: a surface that follows the camera and reflects the scene.
#pragma once
#include "engine/map/mapint.h"

struct MapWaterParams {  // from the environment settings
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
    Coord2f wind;         // unit vector
    u32 absorptionColor;  // ARGB
    u32 surfaceColor;
};

MapWater * MapWaterCreateDefault();
MapWater * MapWaterLoad(MsReader data, const MapFileNames & names);  // null: damaged
void MapWaterDestroy(MapWater * water);

void MapWaterSetReflectQuality(MapWater * water, u32 quality);  // 0 or 1
void MapWaterSetPatternTexture(MapWater * water, const char16_t * name);
void MapWaterSetPerturbTexture(MapWater * water, const char16_t * name);

// Returns the state for EnvGetWaterState.
u32 MapWaterUpdate(MapWater * water, f32 seconds, const Coord3f & focus, const Coord3f & sunDirection,
                   u32 sunColor, const MapWaterParams & params);
f32 MapWaterGetSurface(const MapWater * water);  // z; below all terrain if the map has no water
bool MapWaterIsVisible(const MapWater * water);  // false: completely hidden when last drawn
// The disc is centred on the eye. Requires the sky's view transform, which has the eye at x = 0, y = 0.
void MapWaterAddModel(MapWater * water, const Coord3f & eye, TArray<HGrModel> * models);
void MapWaterRenderReflection(MapWater * water, const TArray<HGrModel> & models);
