// terrain.h - the terrain of a map, as its other layers use it.
//
// A height field: square tiles of 96 units, with a height and a tile type (grass, rock, paving...) per vertex. Chunks
// of 32 x 32 tiles near the camera get a mesh and textures. These are built within a budget per frame, and installed
// in batches, so that no cracks open between chunks.
//
// Most queries read the full height field, also where nothing is drawn. The mesh queries return the simplified
// surface that is drawn: overlays such as selection rings are placed on it.
//
// Heights are z, which points down: the highest point has the smallest z. Each tile has two triangles, split from its
// upper right corner (greater x and y) to its lower left one. A terrain is used by one thread.
#pragma once
#include "engine/map/mapint.h"

constexpr u32 TRN_MAX_SIDE = 4096;  // tiles
constexpr u32 TRN_MAX_TYPES = 63;   // tile types

// Properties of a tile type.
constexpr u32 TRN_KIND_BARE = 0x2;           // no plants grow there
constexpr u32 TRN_KIND_SURFACE_MASK = 0x3C;  // for footsteps: MapQuerySurface
constexpr u32 TRN_KIND_PLANTED = 0x40;       // some plants only grow there

// --- Creation ---------------------------------------------------------------------------------------

// Flat land with the map's size, rounded up to whole chunks.
TerrainRecord * TrnCreateEmpty(const Rect2f & mapRect, u32 mapFlags);
TerrainRecord * TrnCreateFromData(const Rect2f & mapRect, u32 mapFlags, MsReader data,
                                  const MapFileNames & names, MapProgress * progress,
                                  MapPurpose purpose);  // returns null if the data is damaged
void TrnDestroy(TerrainRecord * terrain);
bool TrnBloat(const Rect2f & mapRect, MsReader data, MapProgress * progress, TArray<u8> * output);
// Converts the texture file of a tile type: see MapBloatTerrainTexture.
bool TrnBloatTileFile(u32 bytes, const void * data, TArray<u8> * output);

// --- Frame ------------------------------------------------------------------------------------------

// runsTasks: false only tracks the camera. Returns true if the drawn mesh changed: overlays must then follow it.
bool TrnUpdate(TerrainRecord * terrain, const Coord3f & eye, bool runsTasks);
void TrnRender(TerrainRecord * terrain, MapView view, TArray<HGrModel> * models);  // appends

void TrnSetBudget(MapTerrainBudget budget);
void TrnSetUpdatesEnabled(TerrainRecord * terrain, bool isEnabled);

// --- Settings and textures --------------------------------------------------------------------------

void TrnPrefSet(MapPref pref, u32 value);  // for all terrains; supports only MAP_PREF_TEX_QUALITY
u32 TrnPrefGet(MapPref pref);
void TrnApplyPrefs(TerrainRecord * terrain);
void TrnSetDetailFactor(u32 factor);  // multiplies the view distance; 0 means 1
// distance: 1 is normal. A null terrain sets it for terrains created later.
void TrnSetLodDistance(TerrainRecord * terrain, f32 distance);
void TrnToggleDebugDisplay(TerrainRecord * terrain);

void TrnTexSetLightConstants(const MapEnvLight & light, const Coord3f & sunDirection);
// For display mode TRN_DISPLAY_OVERLAY: a texture stretched over the whole map.
void TrnTexSetOverlay(TerrainRecord * terrain, HGrTexture texture);
enum TrnDisplay : u32 {
    TRN_DISPLAY_NORMAL,
    TRN_DISPLAY_OVERLAY,
};
void TrnTexSetDisplayMode(TerrainRecord * terrain, TrnDisplay mode);
// Returns the average colour of each tile type, 5:6:5.
const u16 * TrnTexGetTileColors(const TerrainRecord * terrain, u32 * count);

// Returns a new handle to the light texture of a tile's chunk, or null. Its alpha is the darkness; its side is 256 >>
// level texels.
HGrTexture TrnGetChunkTexture(const TerrainRecord * terrain, Coord2u tile, u32 * level = nullptr);
// Whether the point is in full shadow.
bool TrnQueryTexelOpaque(const TerrainRecord * terrain, const Coord2f & point);

// --- Grid -------------------------------------------------------------------------------------------
//
// Vertex (x, y) is at (mapRect.x0 + 96 x, mapRect.y1 - 96 y). Rows and columns have one more vertex than tiles.

Coord2u TrnGetDims(const TerrainRecord * terrain);        // tiles
GrRectu TrnGetVertexRect(const TerrainRecord * terrain);  // all vertices
bool TrnQueryVertexRect(const TerrainRecord * terrain, const Rect2f & rect, u32 alignment, GrRectu * vertices,
                        Coord2u * centre, Coord2u * size);
// Finds the nearest vertex. False: the point is outside.
bool TrnWorldToVertex(const TerrainRecord * terrain, const Coord2f & point, Coord2u * vertex);
TTileGridIter<const f32> TrnHeights(const TerrainRecord * terrain, const GrRectu & vertices);
TTileGridIter<const u8> TrnTileIds(const TerrainRecord * terrain, const GrRectu & vertices);
void TrnCopyHeights(const TerrainRecord * terrain, TArray<f32> * heights);  // one per tile, row by row
u32 TrnTileKindAt(const TerrainRecord * terrain, Coord2u vertex);           // TRN_KIND_...
const u32 * TrnGetTileKinds(const TerrainRecord * terrain, u32 * count);

// --- Queries ----------------------------------------------------------------------------------------

// Returns the highest point within a circle of at least 1 unit radius, and the mean normal there. Either pointer may
// be null; both results are 0 on failure.
bool TrnQueryAltitude(const TerrainRecord * terrain, const Circle2f & circle, f32 * altitude,
                      Coord3f * normal);
bool TrnQueryMeshAltitude(const TerrainRecord * terrain, const Circle2f & circle, f32 * altitude);
Coord3f TrnQueryNormal(const TerrainRecord * terrain, const Circle2f & circle);  // smoothed
Coord3f TrnQueryPointNormal(const TerrainRecord * terrain, const Coord2f & point);

// Finds the first point where a line enters the terrain from above.
bool TrnQuerySegment(const TerrainRecord * terrain, const Coord3f & from, const Coord3f & to, f32 * fraction);
bool TrnQueryRay(const TerrainRecord * terrain, const Coord3f & origin, const Coord3f & direction,
                 f32 * length);

// These return the mesh triangles within an area. If they differ from those identified by *key, *geoset is closed and
// replaced (null without triangles), and the result is true.
bool TrnQueryGeometryCircle(const TerrainRecord * terrain, const Circle2f & circle, HGrGeoset * geoset,
                            u32 * geosetHash);
bool TrnQueryGeometryQuad(const TerrainRecord * terrain, const Coord2f (&corners)[4], HGrGeoset * geoset,
                          u32 * geosetHash);
// The profile of the mesh along a line: see MapQueryTerrainLine. points must be empty.
bool TrnQueryLine(const TerrainRecord * terrain, const Coord2f & from, const Coord2f & to,
                  TArray<Coord3f> * points);
