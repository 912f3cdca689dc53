// Layers that have not moved in yet: nothing stands on a map or grows there, and it is always noon. Who builds a layer
// takes its calls out of here.
#include "engine/map/environment/env.h"
#include "engine/map/shore/shore.h"
#include "engine/map/zones/zones.h"

// --- Sky and light ----------------------------------------------------------------------------------

struct Environment {};
Environment * EnvCreateDefault(const Rect2f &) { return new Environment; }
Environment * EnvLoad(const Rect2f &, MsReader, const MapNames &, TerrainRecord *, MapWater *) {
    return new Environment;
}
void        EnvDestroy(Environment * environment) { delete environment; }
void        EnvUpdate(Environment *, MapWater *, f32, const Coord3f &, const Coord3f &) {}
void        EnvRender(Environment *, const Coord3f &, TArray<HGrModel> *) {}
void        EnvFade(Environment *, u32, u32, f32) {}
void        EnvFireworksStart(Environment *, const MapFireworks &) {}
void        EnvFireworksStop(Environment *) {}
MapEnvLight EnvGetLight(const Environment *, MapLightKind) {
    return {0xFFB8C8FF, 0.4f, 0xFFFFF0D8, 0.8f, 0.785f};
}
Coord3f EnvGetSunDirection(const Environment *) { return {0.7071f, 0, 0.7071f}; }
u32     EnvGetFogColor(const Environment *) { return 0xFF9DB8D8; }
f32     EnvGetFarDistance(const Environment *) { return 18000; }
f32     EnvGetWindStrength(const Environment *) { return 0.3f; }
f32     EnvGetWaterHeight(const Environment *) { return 0; }
u32     EnvGetWaterTechnique(const Environment *) { return 0; }
u32     EnvGetWaterFlags(const Environment *) { return 0; }
u32     EnvGetWaterState(const Environment *) { return 0; }
void    EnvSelectLightZone(Environment *, u32) {}
void    EnvSetDistanceScale(f32) {}

struct MapWater {};
MapWater * MapWaterCreateDefault() { return new MapWater; }
MapWater * MapWaterLoad(MsReader, const MapNames &) { return new MapWater; }
void       MapWaterDestroy(MapWater * water) { delete water; }
f32        MapWaterGetSurface(const MapWater *) { return 0; }
void       MapWaterAddModel(MapWater *, TArray<HGrModel> *) {}
void       MapWaterRenderReflection(MapWater *, const TArray<HGrModel> &) {}

struct ShoreLayer {};
ShoreLayer * ShoreCreate(const Rect2f &) { return new ShoreLayer; }
ShoreLayer * ShoreImport(const Rect2f &, MsReader, const MapNames &) { return new ShoreLayer; }
void         ShoreDestroy(ShoreLayer * shore) { delete shore; }
void         ShoreUpdate(ShoreLayer *, f32, f32, const Coord3f &) {}
void         ShoreSetLight(ShoreLayer *, const Coord3f &, const MapEnvLight &) {}
void         ShoreRender(ShoreLayer *, TArray<HGrModel> *) {}

// --- What grows there -------------------------------------------------------------------------------

struct ZonesLayer {};
ZonesLayer * ZonesCreate(const Rect2f &, u32) { return new ZonesLayer; }
ZonesLayer * ZonesCreateFromData(const Rect2f &, u32, MsReader, const MapNames &) { return new ZonesLayer; }
void         ZonesDestroy(ZonesLayer * zones) { delete zones; }
bool         ZonesBloat(const Rect2f &, u32, MsReader, TArray<u8> *) { return true; }
void         ZonesSetTerrain(ZonesLayer *, TerrainRecord *) {}
void         ZonesSetEnvironment(ZonesLayer *, Environment *) {}
void         ZonesSetViewFade(ZonesLayer *, bool) {}
void         ZonesSetDetail(u32) {}
void         ZonesUpdate(ZonesLayer *, const Coord3f &, const Coord3f &) {}
void         ZonesRender(ZonesLayer *, MapView, f32, f32, u32, TArray<HGrModel> *) {}
void         ZonesGetPlacements(ZonesLayer *, u32, bool, TArray<ZonePlacement> *) {}
