// map.h - the game world: terrain, props, vegetation, water and sky of the current map.
//
// Each thread has at most one current map. MapCreate loads it from the archive; all other functions use it. The game
// view updates and renders it every frame, agents and the camera query altitudes, paths and lines of sight, and
// cinematics change its props.
//
//     MapCreate(path);
//     ...                                                    // each frame:
//     MapUpdate(seconds, eye, target, up, &direction);
//     MapRenderReflection(seconds);
//     MapRender(seconds, &models, nullptr, &isCleared, &clearColor);
//
// Coordinates: x is right, y forward, z down. Higher points have a smaller z, and the up vector is (0, 0, -1).
// The terrain consists of tiles of 96 units; 32 x 32 tiles are a chunk. Columns count from x0 to the right,
// rows from y1 downward.
//
// Invalid positions are allowed: queries outside the map or with NaN find nothing. All functions must be called on
// the thread that created the map.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/tilegrid.h"
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

constexpr f32 MAP_TILE_SIZE = 96;
constexpr u32 MAP_CHUNK_TILES = 32;
constexpr f32 MAP_CHUNK_SIZE = MAP_TILE_SIZE * MAP_CHUNK_TILES;

// A position where an agent can stand: on the ground (plane 0), or on a walkable surface of a prop.
struct MapPos {
    f32 x = 0;
    f32 y = 0;
    u32 plane = 0;
};

// --- The current map --------------------------------------------------------------------------------

using MapProgressProc = void (*)(uptr user, f32 fraction);  // fraction: 0 to 1

// Replaces the current map. If the file is damaged, logs an error and creates an empty map. Returns
// false only if file is null.
bool MapCreate(const char16_t * file, MapProgressProc progress = nullptr, uptr user = 0);
void MapDestroy();  // fades out all sounds
bool MapIsCreated();
void MapSetId(u32 id);  // id in the game
u32 MapGetId();

// Downloaded files of maps and terrain textures must be converted ("bloated") once. These functions append the
// converted data to output. MapBloatFile also stores it in a second stream of the map's file. MapCreate calls it
// automatically if that stream is missing, or if a model on the map has changed since.
constexpr u32 MAP_STREAM_BLOATED = 1;  // stream of a map file with the converted data
bool MapBloatFile(u32 fileId, u32 bytes, const void * data, TArray<u8> * output, MapProgressProc progress,
                  uptr user);
bool MapBloatTerrainTexture(u32 bytes, const void * data, TArray<u8> * output);

// --- Frame ------------------------------------------------------------------------------------------

void MapUpdate(f32 seconds, const Coord3f & eye, const Coord3f & target, const Coord3f & up,
               Coord3f * direction);
// Appends the models to draw; the map keeps their ownership. extraModels may be null, and receives those that show
// the scene behind them. isCleared is true if the frame must be cleared to clearColor, since water is visible.
void MapRender(f32 seconds, TArray<HGrModel> * models, TArray<HGrModel> * extraModels, bool * isCleared,
               u32 * clearColor);
// Call it before MapRender.
void MapRenderReflection(f32 seconds, u32 extraCount = 0, const HGrModel * extraModels = nullptr);
// Renders the map from another camera, into a texture, or into the current frame if texture is null.
void MapRenderView(const Coord3f & eye, const Coord3f & target, const Coord3f & up, HGrTexture texture);

// --- Settings ---------------------------------------------------------------------------------------

enum MapPref : u32 {
    MAP_PREF_VIS_DEBUG,    // 1: shows the visibility grid
    MAP_PREF_REFLECTIONS,  // 0 to 3
    MAP_PREF_TEX_QUALITY,  // 0 to 4, for the terrain
    MAP_PREF_HIGH_DETAIL,  // 1: disables the reduction of detail in the distance
};
constexpr u32 MAP_PREF_REFLECTIONS_TERM = 4;
constexpr u32 MAP_PREF_TEX_QUALITY_TERM = 5;

void MapSetPref(MapPref pref, u32 value);
u32 MapGetPref(MapPref pref);
void MapApplyTerrainPrefs();  // applies changes to the current map

enum MapTerrainBudget : u32 {  // work per frame
    MAP_BUDGET_NORMAL,
    MAP_BUDGET_INCREASED,  // for cinematics and the free camera
    MAP_BUDGET_UNLIMITED,
    MAP_TERRAIN_BUDGETS,
};
void MapSetTerrainBudget(MapTerrainBudget budget);
void MapSetTerrainUpdating(bool isOn);
void MapCinematicBegin();
void MapCinematicEnd();

// Debugging.
void MapVisToggleVisData();
void MapToggleTerrainDebug();
void MapTogglePathDebugTexture();
void MapTogglePathModel(u32 color);
void MapCyclePropVisMode();
void MapReportOcclusionPlanes();

// --- Altitude and surface ---------------------------------------------------------------------------

Rect2f MapGetRect();

// Returns the highest point within a radius, of the ground or of the position's plane. Positions
// outside the map are clamped.
bool MapQueryAltitude(const MapPos & pos, f32 radius, f32 * altitude, Coord3f * normal = nullptr);
f32 MapGetAltitude(const MapPos & pos, f32 radius = 0);                 // 0 if there is no ground
f32 MapQueryTerrainAltitude(const Coord2f & point, f32 radius = 0);     // ignores props
bool MapQueryNormal(const MapPos & pos, f32 radius, Coord3f * normal);  // false: *normal is unchanged

// Surface for footsteps: 0 unknown, 12 wood, 28 stone, 40 metal, others are from the terrain's tile types.
u32 MapQuerySurface(const MapPos & pos);

f32 MapGetWaterHeight();     // z of the surface
u32 MapGetWaterTechnique();  // 0 to 3

// --- Paths ------------------------------------------------------------------------------------------
//
// Returned points are in walking order, without the start. The arrays must have maxCount elements.

void MapQueryPath(const MapPos & from, const MapPos & to, f32 limit, u32 maxCount, u32 * count,
                  MapPos * points);
enum MapWallMode : bool {
    MAP_SLIDE_ALONG_WALLS,
    MAP_STOP_AT_WALL
};
// Moves along a direction, up to its length.
void MapQueryPathDir(const MapPos & from, const Coord2f & direction, MapWallMode wallMode, u32 maxCount,
                     u32 * count, MapPos * points);
// Returns the walking distance, at most limit + 1. isStraight: the direct distance instead.
f32 MapQueryPathLength(const MapPos & a, const MapPos & b, f32 limit, bool isStraight = false);
bool MapIsOnPath(const MapPos & pos);      // whether an agent can stand exactly there
bool MapIsInPathArea(const MapPos & pos);  // whether a walkable position is near
// Returns the seconds until a moving circle hits a tree or rock within the search rectangle; infinity: never.
f32 MapQueryPathObstacle(const MapPos & from, const Coord2f & velocity, f32 radius, const Rect2f & search,
                         Coord2f * centre, f32 * obstacleRadius);

// --- Line of sight ----------------------------------------------------------------------------------

// Types of obstacles to test.
constexpr u32 MAP_OBSTACLE_SIGHT = 0x4;       // blocks sight
constexpr u32 MAP_OBSTACLE_PROJECTILE = 0x8;  // blocks projectiles
constexpr u32 MAP_OBSTACLE_TERRAIN = 0x10;

// Returns true if an obstacle is hit; *fraction is the position of the first hit on the line.
bool MapQueryLineOfSight(const Coord3f & from, const Coord3f & to, u32 mask, f32 * fraction, f32 radius = 0);
// Returns the first hit within 25000 units, on the terrain or a walkable surface of a prop.
bool MapQueryRayHit(const Coord3f & origin, const Coord3f & direction, Coord3f * point, u32 * plane);
bool MapQueryPropRay(const Coord3f & origin, const Coord3f & direction, f32 * length, u32 * prop);
bool MapQueryTerrainRay(const Coord3f & origin, const Coord3f & direction, f32 * length);
// Returns the profile of the visible terrain along a line, including both ends. False: the line is outside the
// terrain.
bool MapQueryTerrainLine(const Coord2f & from, const Coord2f & to, TArray<Coord3f> * points);

// --- Terrain grid -----------------------------------------------------------------------------------

enum MapElement : u32 {
    MAP_ELEMENT_CHUNK,
    MAP_ELEMENT_TILE,
};
Coord2f MapGetElementSize(MapElement element);

GrRectu MapGetTerrainVertexRect();  // all vertices
// Returns the vertices within a rectangle in world coordinates. Its edges are extended to multiples of alignment, a
// power of two. Returns false if there are none. centre and size may be null.
bool MapQueryTerrainVertexRect(const Rect2f & rect, u32 alignment, GrRectu * vertices, Coord2u * centre,
                               Coord2u * size);
TTileGridIter<const f32> MapQueryTerrainGrid(const GrRectu & vertices);    // heights
TTileGridIter<const u8> MapQueryTerrainTileIds(const GrRectu & vertices);  // tile types
const u16 * MapGetTerrainTileColors(u32 * count);                          // 5:6:5, per tile type
const u32 * MapGetTerrainTileKinds(u32 * count);                           // TRN_KIND_..., per tile type

// The visibility grid: one bit per cell, in a window around the camera.
enum MapView : u32 {
    MAP_VIEW_NORMAL,
    MAP_VIEW_REFLECTION,
    MAP_VIEWS,
};
const u32 * MapVisGetBits(MapView view, u32 level, const u32 ** end = nullptr);
Coord2i MapVisGetFirstChunk();  // at the window's upper left corner; can be outside the map

// --- Props ------------------------------------------------------------------------------------------
//
// prop is the id of a prop that the game can change. Unknown ids are ignored.

void MapSetPropAnimation(u32 prop, u32 sequence, u32 flags);
void MapSetPropColor(u32 prop, const struct GrColorAdjustment & color);
using MapTeamColorProc = void (*)(HGrTexture texture, u32 team, bool isSecond);
// Team 0 restores the original colours.
void MapSetPropTeamColor(u32 prop, u32 team, MapTeamColorProc painter);
void MapPropRestoreBlit(u32 prop, u32 blit);                       // MODEL_BLIT_...
void MapSetPropPlaneEnabled(u32 prop, u32 layer, bool isEnabled);  // whether agents can enter it
void MapSetSightState(u32 prop, u32 state);                        // 1 closed, 2 open
// index: from MapQueryPropRay. Returns null if the model is not loaded.
const char16_t * MapGetPropFileName(u32 index);

// --- Environment ------------------------------------------------------------------------------------

struct MapEnvLight {
    u32 ambientColor;  // ARGB
    f32 ambientIntensity;
    u32 sunColor;
    f32 sunIntensity;
    f32 sunAngle;  // radians above the horizon; the light falls toward +x
};
enum MapLightKind : u32 {
    MAP_LIGHT_LOCAL,   // at the camera's target
    MAP_LIGHT_GLOBAL,  // outside of regions with their own light
};
MapEnvLight MapGetEnvLight(MapLightKind kind);
// For lights and models created from now on; 0: sun, 1: with fill light.
void MapSelectEnvLightZone(u32 zone);
void MapEnvFade(u32 fromTag, u32 toTag, f32 seconds);  // changes the environment settings

struct MapFireworks {
    const char16_t * textures[4];  // per particle type
    const char16_t * sound;
    u32 palette;
    const char16_t * skyTexture;
};
void MapFireworksStart(const MapFireworks & show);  // also changes the sky to night
void MapFireworksStop();

HGrTexture MapCubeMapFind(const Coord3f & point);  // nearest cube map; owned by the map
HGrTexture MapCubeMapGet(u32 selector);            // returns a new handle, or null

// --- Start positions --------------------------------------------------------------------------------

constexpr u32 MAP_MISSION_START_TYPES = 3;

struct MapStartPoint {
    f32 x;
    f32 y;
    f32 facing;  // radians
    u32 tag;
};
u32 MapMissionGetStartCount(u32 type);
const MapStartPoint * MapMissionGetStart(u32 type, u32 index);      // null: invalid index
void MapMissionGetCamera(Coord3f * position, Coord3f * direction);  // camera for the loading screen

// --- Overlays ---------------------------------------------------------------------------------------
//
// Decals on the ground, such as selection rings, shadows and marked areas. An overlay is projected onto the terrain,
// or onto the plane of its position, until its last handle is closed. Its texture layers can pulse and spin.

HANDLE_TYPE(HMapOverlay);

constexpr u32 MAP_OVERLAY_PULSES_ALPHA = 0x1;
constexpr u32 MAP_OVERLAY_TINTED = 0x2;  // multiplied by the overlay's colour
constexpr u32 MAP_OVERLAY_PULSES_SIZE = 0x4;
constexpr u32 MAP_OVERLAY_DARKENS = 0x8;
constexpr u32 MAP_OVERLAY_SPINS = 0x10;

// Depths are 0 to 1, phases in seconds, frequencies per second, the spin rate in radians per second.
enum MapOverlayParamKind : u32 {
    MAP_OVERLAY_ALPHA_DEPTH,
    MAP_OVERLAY_ALPHA_PHASE,
    MAP_OVERLAY_ALPHA_FREQUENCY,
    MAP_OVERLAY_SIZE_DEPTH,
    MAP_OVERLAY_SIZE_PHASE,
    MAP_OVERLAY_SIZE_FREQUENCY,
    MAP_OVERLAY_SPIN_RATE,
    MAP_OVERLAY_PARAMS,
};
struct MapOverlayParam {
    u32 layer;
    MapOverlayParamKind kind;
    f32 value;
};

// flags: MAP_OVERLAY_..., per layer; may be null.
HMapOverlay MapOverlayCreate(f32 radius, u32 layerCount, const HGrTexture * textures, const u32 * flags);
HMapOverlay MapOverlayCreateRect(const Rect2f & rect, u32 layerCount, const HGrTexture * textures,
                                 const u32 * flags);
void MapOverlaySetPosition(HMapOverlay overlay, const MapPos & pos, const Coord2f & direction);
void MapOverlaySetRadius(HMapOverlay overlay, f32 radius);
void MapOverlaySetRect(HMapOverlay overlay, const Rect2f & rect);  // relative to its position
void MapOverlaySetScale(HMapOverlay overlay, f32 scale);  // of the textures; greater than 0, at most 1
void MapOverlaySetColor(HMapOverlay overlay, u32 color);  // ARGB
void MapOverlaySetAlpha(HMapOverlay overlay, u32 alpha);
void MapOverlaySetParams(HMapOverlay overlay, u32 count, const MapOverlayParam * params);
void MapOverlaySetLayerTexture(HMapOverlay overlay, u32 layer, HGrTexture texture);
HGrTexture MapOverlayGetLayerTexture(HMapOverlay overlay, u32 layer);  // returns a new handle
void MapOverlayShow(HMapOverlay overlay);
void MapOverlayHide(HMapOverlay overlay);
