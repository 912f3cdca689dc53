// What of the map has not moved in yet: there is no map, and every question finds nothing. Who builds a call takes
// it out of here.
#include "engine/map/mapint.h"
#include "engine/map/props/props.h"
#include "engine/map/zones/zones.h"
#include <limits>

bool   MapCreate(const char16_t *, MapProgressProc, uptr) { return false; }
void   MapDestroy() {}
bool   MapIsCreated() { return false; }
void   MapSetId(u32) {}
u32    MapGetId() { return {}; }
bool   MapBloatFile(u32, u32, const void *, TArray<u8> *, MapProgressProc, uptr) { return false; }
bool   MapBloatTerrainTexture(u32, const void *, TArray<u8> *) { return false; }
void   MapUpdate(f32, const Coord3f &, const Coord3f &, const Coord3f &, Coord3f *) {}
void   MapRender(f32, TArray<HGrModel> *, TArray<HGrModel> *, bool *, u32 *) {}
void   MapRenderReflection(f32, u32, const HGrModel *) {}
void   MapRenderView(const Coord3f &, const Coord3f &, const Coord3f &, HGrTexture) {}
void   MapSetPref(MapPref, u32) {}
u32    MapGetPref(MapPref) { return {}; }
void   MapApplyTerrainPrefs() {}
void   MapSetTerrainBudget(u32) {}
void   MapSetTerrainUpdating(bool) {}
void   MapCinematicBegin() {}
void   MapCinematicEnd() {}
void   MapVisToggleVisData() {}
void   MapToggleTerrainDebug() {}
void   MapTogglePathDebugTexture() {}
void   MapTogglePathModel(u32) {}
void   MapCyclePropVisMode() {}
void   MapReportOcclusionPlanes() {}
Rect2f MapGetRect() { return {}; }
bool   MapQueryAltitude(const MapPos &, f32, f32 * altitude, Coord3f *) {
      *altitude = 0;
      return false;
}
f32  MapGetAltitude(const MapPos &, f32) { return {}; }
f32  MapQueryTerrainAltitude(const Coord2f &, f32) { return {}; }
bool MapQueryNormal(const MapPos &, f32, Coord3f *) { return false; }
u32  MapQuerySurface(const MapPos &) { return {}; }
f32  MapGetWaterHeight() { return {}; }
u32  MapGetWaterTechnique() { return {}; }
void MapQueryPath(const MapPos &, const MapPos &, f32, u32, u32 * count, MapPos *) { *count = 0; }
void MapQueryPathDir(const MapPos &, const Coord2f &, bool, u32, u32 * count, MapPos *) { *count = 0; }
f32  MapQueryPathLength(const MapPos &, const MapPos &, f32, bool) { return {}; }
bool MapIsOnPath(const MapPos &) { return false; }
bool MapIsInPathArea(const MapPos &) { return false; }
f32  MapQueryPathObstacle(const MapPos &, const Coord2f &, f32, const Rect2f &, Coord2f *, f32 *) {
     return std::numeric_limits<f32>::infinity();
}
bool    MapQueryLineOfSight(const Coord3f &, const Coord3f &, u32, f32 *, f32) { return false; }
bool    MapQueryRayHit(const Coord3f &, const Coord3f &, Coord3f *, u32 *) { return false; }
bool    MapQueryPropRay(const Coord3f &, const Coord3f &, f32 *, u32 *) { return false; }
bool    MapQueryTerrainRay(const Coord3f &, const Coord3f &, f32 *) { return false; }
bool    MapQueryTerrainLine(const Coord2f &, const Coord2f &, TArray<Coord3f> *) { return false; }
Coord2f MapGetElementSize(MapElement) { return {}; }
GrRectu MapGetTerrainVertexRect() { return {}; }
bool    MapQueryTerrainVertexRect(const Rect2f &, u32, GrRectu *, Coord2u *, Coord2u *) { return false; }
TTileGridIter<const f32> MapQueryTerrainGrid(const GrRectu &) {
    static const f32         s_cells[TILE_GRID_PAGE_SIDE * TILE_GRID_PAGE_SIDE] = {};
    static const f32 * const s_page = s_cells;
    return TTileGridIter<const f32>({&s_page, 1, 1}, {0, 0}, {0, 0});
}
TTileGridIter<const u8> MapQueryTerrainTileIds(const GrRectu &) {
    static const u8         s_cells[TILE_GRID_PAGE_SIDE * TILE_GRID_PAGE_SIDE] = {};
    static const u8 * const s_page = s_cells;
    return TTileGridIter<const u8>({&s_page, 1, 1}, {0, 0}, {0, 0});
}
const u16 * MapGetTerrainTileColors(u32 * count) {
    *count = 0;
    return {};
}
const u32 * MapGetTerrainTileKinds(u32 * count) {
    *count = 0;
    return {};
}
const u32 *      MapVisGetBits(MapView, u32, const u32 **) { return {}; }
void             MapSetPropAnimation(u32, u32, u32) {}
void             MapSetPropColor(u32, const struct GrColorAdjustment &) {}
void             MapSetPropTeamColor(u32, u32, MapTeamPainter) {}
void             MapPropRestoreBlit(u32, u32) {}
void             MapSetPropPlaneEnabled(u32, u32, bool) {}
void             MapSetSightState(u32, u32) {}
const char16_t * MapGetPropFileName(u32) { return {}; }
MapEnvLight      MapGetEnvLight(MapLightKind) { return {}; }
void             MapSelectEnvLightZone(u32) {}
void             MapEnvFade(u32, u32, f32) {}
void             MapFireworksStart(const MapFireworks &) {}
void             MapFireworksStop() {}
HGrTexture       MapCubeMapFind(const Coord3f &) { return {}; }
HGrTexture       MapCubeMapGet(u32) { return {}; }
u32              MapMissionGetStartCount(u32) { return {}; }
const MapStart * MapMissionGetStart(u32, u32) { return {}; }
void             MapMissionGetCamera(Coord3f *, Coord3f *) {}
HMapOverlay      MapOverlayCreate(f32, u32, const HGrTexture *, const u32 *) { return {}; }
HMapOverlay      MapOverlayCreateRect(const Rect2f &, u32, const HGrTexture *, const u32 *) { return {}; }
void             MapOverlaySetPosition(HMapOverlay, const MapPos &, const Coord2f &) {}
void             MapOverlaySetRadius(HMapOverlay, f32) {}
void             MapOverlaySetRect(HMapOverlay, const Rect2f &) {}
void             MapOverlaySetScale(HMapOverlay, f32) {}
void             MapOverlaySetColor(HMapOverlay, u32) {}
void             MapOverlaySetAlpha(HMapOverlay, u32) {}
void             MapOverlaySetParams(HMapOverlay, u32, const MapOverlayParam *) {}
void             MapOverlaySetLayerTexture(HMapOverlay, u32, HGrTexture) {}
HGrTexture       MapOverlayGetLayerTexture(HMapOverlay, u32) { return {}; }
void             MapOverlayShow(HMapOverlay) {}
void             MapOverlayHide(HMapOverlay) {}

Coord2i     MapVisGetFirstChunk() { return {}; }
void        PropsGetPathData(const PropsLayer *, TArray<PathPoint> *, TArray<Coord2f> *) {}
const u16 * PropsGetPolygonOwners(const PropsLayer *, u32 * count) {
    static const u16 s_ground = 0;
    *count = 1;
    return &s_ground;
}
void ZonesGetPlacements(ZonesLayer *, u32, bool, TArray<ZonePlacement> *) {}
