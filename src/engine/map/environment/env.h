// env.h - sky, light, fog and wind of a map.
//
// A map has one weather for all of it, and regions with their own; around the camera they blend. The environment
// gives the result to the device, to the water and to post-processing.
#pragma once
#include "engine/map/environment/water.h"
#include "engine/map/mapint.h"

Environment * EnvCreateDefault(const Rect2f & mapRect);
Environment * EnvLoad(const Rect2f & mapRect, MsReader data, const MapFileNames & names,
                      TerrainRecord * terrain,
                      MapWater * water);  // null: damaged
void EnvDestroy(Environment * environment);

void EnvUpdate(Environment * environment, MapWater * water, f32 seconds, const Coord3f & focus,
               const Coord3f & direction);
void EnvRender(Environment * environment, const Coord3f & eye, TArray<HGrModel> * models);

void EnvFade(Environment * environment, u32 fromTag, u32 toTag, f32 seconds);
void EnvFireworksStart(Environment * environment, const MapFireworks & show);
void EnvFireworksStop(Environment * environment);

// What holds where the camera is.
MapEnvLight EnvGetLight(const Environment * environment, MapLightKind kind);
Coord3f EnvGetSunDirection(const Environment * environment);
u32 EnvGetFogColor(const Environment * environment);  // ARGB
f32 EnvGetFarDistance(const Environment * environment);
f32 EnvGetWindStrength(const Environment * environment);  // 0 to 1
f32 EnvGetWaterHeight(const Environment * environment);   // above the zero plane: upward
u32 EnvGetWaterTechnique(const Environment * environment);
u32 EnvGetWaterFlags(const Environment * environment);  // what is mirrored: 1 models, 2 things, 4 ground
u32 EnvGetWaterState(const Environment * environment);  // 0: nothing is mirrored

constexpr u32 ENV_LIGHT_ZONES = 3;
void EnvSelectLightZone(Environment * environment, u32 zone);  // what is made and drawn next
void EnvSetDistanceScale(f32 scale);                           // of fog and sight, on all maps
