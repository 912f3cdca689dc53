// terrain.h - the ground of a map, as the map sees it.
//
// A grid of heights, 96 units apart, with a type of ground at each corner: grass, rock, paving, which blend into each
// other. The ground is cut into chunks of 32 x 32 tiles. Those around the camera have a mesh and textures; they are
// made piece by piece, within a budget a frame, and what belongs together appears together, so that no crack shows.
//
// Queries read the full grid, also where nothing is drawn. Those on the mesh answer for what one sees; rings and
// marks lie on that.
//
// Heights are z, which counts down: what lies highest has the smallest one. Each tile has two triangles, cut from its
// upper right corner (greater x and y) to its lower left one. One thread a terrain.
#pragma once
#include "engine/map/mapint.h"

constexpr u32 TRN_MAX_SIDE = 4096;  // tiles
constexpr u32 TRN_MAX_TYPES = 63;   // of ground

// What a type of ground is, for feet and plants.
constexpr u32 TRN_KIND_BARE = 0x2;           // nothing grows there
constexpr u32 TRN_KIND_SURFACE_MASK = 0x3C;  // what one hears and leaves behind: MapQuerySurface
constexpr u32 TRN_KIND_PLANTED = 0x40;       // where some plants grow that grow nowhere else

// --- Making -----------------------------------------------------------------------------------------

enum TrnPurpose : u32 {
    TRN_FOR_VIEW,
    TRN_FOR_BLOAT,  // heights and types alone: no textures, no device
};
// Flat land of the size of the map, rounded up to whole chunks.
TerrainRecord * TrnCreateEmpty(const Rect2f & mapRect, u32 mapFlags);
TerrainRecord * TrnCreateFromData(const Rect2f & mapRect, u32 mapFlags, MsReader data,
                                  const MapFileNames & names, MapProgress * progress,
                                  TrnPurpose purpose);  // null: damaged
void TrnDestroy(TerrainRecord * terrain);
bool TrnBloat(const Rect2f & mapRect, MsReader data, MapProgress * progress, TArray<u8> * output);
// A texture file of one type of ground; see MapBloatTerrainTexture.
bool TrnBloatTileFile(u32 bytes, const void * data, TArray<u8> * output);

// --- A frame ----------------------------------------------------------------------------------------

// runs: work is done; else the camera is only followed. True: the mesh changed, and what lies on it must follow.
bool TrnUpdate(TerrainRecord * terrain, const Coord3f & eye, bool runs);
void TrnRender(TerrainRecord * terrain, MapView view, TArray<HGrModel> * models);  // appends

void TrnSetBudget(u32 level);  // below MAP_TERRAIN_BUDGETS
void TrnSetUpdatesEnabled(TerrainRecord * terrain, bool isEnabled);

// --- Looks ------------------------------------------------------------------------------------------

void TrnPrefSet(MapPref pref, u32 value);  // of all terrains; their texture quality alone
u32 TrnPrefGet(MapPref pref);
void TrnApplyPrefs(TerrainRecord * terrain);
void TrnSetDetailFactor(u32 factor);  // how much farther the ground reaches; 0 means 1
void TrnSetLodDistance(TerrainRecord * terrain, f32 factor);  // how much farther it is fine; null: later ones
void TrnToggleDebugDisplay(TerrainRecord * terrain);

void TrnTexSetLightConstants(const MapEnvLight & light, const Coord3f & sunDirection);
// One picture stretched over the whole map, in the place of the light.
void TrnTexSetOverlay(TerrainRecord * terrain, HGrTexture texture);
enum TrnDisplay : u32 {
    TRN_DISPLAY_NORMAL,
    TRN_DISPLAY_OVERLAY,
};
void TrnTexSetDisplayMode(TerrainRecord * terrain, TrnDisplay mode);
const u16 * TrnTexGetTileColors(const TerrainRecord * terrain, u32 * count);  // 5:6:5, one a type

// A chunk's light: its alpha is the darkness. A new handle, or null. The chunk is that of a tile; the texture's side is
// 256 >> level.
HGrTexture TrnGetChunkTexture(const TerrainRecord * terrain, Coord2u tile, u32 * level);
bool TrnQueryTexelOpaque(const TerrainRecord * terrain, const Coord2f & point);  // in full shadow

// --- The grid ---------------------------------------------------------------------------------------
//
// Corner (x, y) lies at (mapRect.x0 + 96 x, mapRect.y1 - 96 y). There is one more a side than there are tiles.

Coord2u TrnGetDims(const TerrainRecord * terrain);        // tiles
GrRectu TrnGetVertexRect(const TerrainRecord * terrain);  // all corners
bool TrnQueryVertexRect(const TerrainRecord * terrain, const Rect2f & rect, u32 alignment, GrRectu * vertices,
                        Coord2u * centre, Coord2u * size);
bool TrnWorldToVertex(const TerrainRecord * terrain, const Coord2f & point, Coord2u * vertex);  // the nearest
TTileGridIter<const f32> TrnHeights(const TerrainRecord * terrain, const GrRectu & vertices);
TTileGridIter<const u8> TrnTileIds(const TerrainRecord * terrain, const GrRectu & vertices);
void TrnCopyHeights(const TerrainRecord * terrain, TArray<f32> * heights);  // one a tile, row by row
u32 TrnTileKindAt(const TerrainRecord * terrain, Coord2u vertex);           // TRN_KIND_...
const u32 * TrnGetTileKinds(const TerrainRecord * terrain, u32 * count);

// --- Queries ----------------------------------------------------------------------------------------

// The highest point within a circle of at least 1 unit, and the mean normal. Either may be null; false sets them to 0.
bool TrnQueryAltitude(const TerrainRecord * terrain, const Circle2f & circle, f32 * altitude,
                      Coord3f * normal);
bool TrnQueryMeshAltitude(const TerrainRecord * terrain, const Circle2f & circle, f32 * altitude);
Coord3f TrnQueryNormal(const TerrainRecord * terrain, const Circle2f & circle);  // smooth
Coord3f TrnQueryPointNormal(const TerrainRecord * terrain, const Coord2f & point);

// The first place where a line meets the ground from above.
bool TrnQuerySegment(const TerrainRecord * terrain, const Coord3f & from, const Coord3f & to, f32 * fraction);
bool TrnQueryRay(const TerrainRecord * terrain, const Coord3f & origin, const Coord3f & direction,
                 f32 * length);

// What lies under an area, as triangles of the mesh. When they are others than the key stands for, *geoset is closed
// and made anew; null without triangles. True when it changed.
bool TrnQueryGeometryCircle(const TerrainRecord * terrain, const Circle2f & circle, HGrGeoset * geoset,
                            u32 * key);
bool TrnQueryGeometryQuad(const TerrainRecord * terrain, const Coord2f (&corners)[4], HGrGeoset * geoset,
                          u32 * key);
// The profile of the mesh under a line, see MapQueryTerrainLine. The array is empty before.
bool TrnQueryLine(const TerrainRecord * terrain, const Coord2f & from, const Coord2f & to,
                  TArray<Coord3f> * points);
