// Layers that have not moved in yet: nothing stands on a map or grows there, and it is always noon. Who builds a layer
// takes its calls out of here.
#include "engine/map/environment/env.h"
#include "engine/map/props/props.h"
#include "engine/map/shore/shore.h"
#include "engine/map/sight/sight.h"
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

// --- What stands there ------------------------------------------------------------------------------

struct PropsLayer {};
PropsLayer *     PropsCreate(const Rect2f &) { return new PropsLayer; }
PropsLayer *     PropsImport(const Rect2f &, MsReader, const MapNames &, bool) { return new PropsLayer; }
void             PropsDestroy(PropsLayer * props) { delete props; }
bool             PropsBloat(MsReader, const MapNames &, MapProgress *, TArray<u8> *, bool *) { return true; }
void             PropsUpdate(PropsLayer *, const Coord3f &, const Coord3f &, f32) {}
void             PropsAnimate(PropsLayer *, MapView, f32, u32, TArray<HGrModel> *, TArray<HGrModel> *) {}
void             PropsEnableFading(PropsLayer *, bool) {}
void             PropsSetLodFactor(u32) {}
u32              PropsFindById(const PropsLayer *, u32) { return PROP_NONE; }
u32              PropsGetCount(const PropsLayer *) { return 0; }
const char16_t * PropsGetModelName(const PropsLayer *, u32) { return nullptr; }
HModel           PropsGetModel(const PropsLayer *, u32) { return nullptr; }
void             PropsRestoreBlit(PropsLayer *, u32, u32) {}
void             PropsPlayAnim(PropsLayer *, u32, u32, u32) {}
void             PropsSetColor(PropsLayer *, u32, const GrColorAdjustment &) {}
void             PropsSetTeamColor(PropsLayer *, u32, u32, MapTeamPainter) {}
void             PropsCycleVisMode(PropsLayer *) {}
bool PropsQueryAltitude(const PropsLayer *, u32, u32, const Coord3f &, f32, f32 *) { return false; }
bool PropsIntersectBounds(const PropsLayer *, u32, const Coord3f &, const Coord3f &, f32 *) { return false; }
bool PropsIntersectModels(const PropsLayer *, u32, const Coord3f &, const Coord3f &, f32 *) { return false; }
bool PropsPickLayer(const PropsLayer *, const Coord3f &, const Coord3f &, f32 *, u32 *, u32 *) {
    return false;
}
void        PropsGetPlacements(const PropsLayer *, TArray<PropPlacement> *) {}
void        PropsGetPathData(const PropsLayer *, TArray<PathPoint> *, TArray<Coord2f> *) {}
const u16 * PropsGetPolygonOwners(const PropsLayer *, u32 * count) {
    static const u16 s_ground = 0;
    *count = 1;
    return &s_ground;
}

struct StSight {};
StSight * SightCreate() { return new StSight; }
StSight * SightLoad(MsReader) { return new StSight; }
void      SightDestroy(StSight * sight) { delete sight; }
bool      SightBloat(const MapBloatState &, MsReader, TArray<u8> *, bool *) { return true; }
bool      SightQueryLine(const StSight *, const Coord3f &, const Coord3f &, u32, f32 *, f32) { return false; }
void      SightSetPlacementState(StSight *, u32, u32) {}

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
