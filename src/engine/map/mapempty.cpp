// What has not moved in yet: nothing grows on a map. Who builds it takes its calls out of here.
#include "engine/map/zones/zones.h"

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
