// env.h - the environment of a map: sky, light, fog, water and wind.
//
// A map has global settings, and regions with their own. The settings around the camera are blended, and passed to
// the graphics device, the water and post-processing.
#pragma once
#include "engine/map/environment/water.h"
#include "engine/map/mapint.h"

Environment * EnvCreateDefault(const Rect2f & mapRect);
Environment * EnvLoad(const Rect2f & mapRect, MsReader data, const MapFileNames & names,
                      TerrainRecord * terrain,
                      MapWater * water);  // null: damaged
void EnvDestroy(Environment * environment);

void EnvUpdate(Environment * environment, MapWater * water, f32 seconds, const Coord3f & focus,
               const Coord3f & viewDirection);
void EnvRender(Environment * environment, const Coord3f & eye, TArray<HGrModel> * models);

void EnvFade(Environment * environment, u32 fromTag, u32 toTag, f32 seconds);
void EnvFireworksStart(Environment * environment, const MapFireworks & params);
void EnvFireworksStop(Environment * environment);

// Values at the camera.
MapEnvLight EnvGetLight(const Environment * environment, MapLightKind kind);
Coord3f EnvGetSunDirection(const Environment * environment);
u32 EnvGetFogColor(const Environment * environment);  // ARGB
f32 EnvGetFarDistance(const Environment * environment);
f32 EnvGetWindStrength(const Environment * environment);  // 0 to 1
f32 EnvGetWaterHeight(const Environment * environment);   // altitude, upward from z = 0
u32 EnvGetWaterTechnique(const Environment * environment);
u32 EnvGetWaterFlags(const Environment * environment);  // reflected objects: 1 models, 2 props, 4 terrain
u32 EnvGetWaterState(const Environment * environment);  // 0: no reflections

constexpr u32 ENV_LIGHT_ZONE_FILL = 1;
constexpr u32 ENV_LIGHT_ZONES = 3;
// For lights and models created or drawn from now on.
void EnvSelectLightZone(Environment * environment, u32 zone);
void EnvSetDistanceScale(f32 scale);  // scales fog and view distance of all maps
