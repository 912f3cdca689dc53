// map.h - the world: one current map a thread, its ground and what stands on it.
//
// A map is one file of the archive. MapCreate makes it the thread's current map; every other call here is about
// that one. The game view moves and draws it once a frame, agents and the camera ask it where the ground is, how
// to walk and what they see, and scenes change what stands in it.
//
//     MapCreate(path, nullptr, 0);
//     ...                                                    // each frame:
//     MapUpdate(seconds, eye, target, up, &direction);
//     MapRenderReflection(seconds, 0, nullptr);
//     MapRender(seconds, &models, nullptr, &isCleared, &clearColor);
//
// Space: x is right, y forward, z down. What is higher has the smaller z; the up vector is (0, 0, -1). The ground
// is made of tiles of 96 units, 32 x 32 of them a chunk, counted from the map's corner (x0, y1): rows run down.
//
// No position is a fault of the caller: what lies outside the map, or is no number, finds nothing. Everything runs on
// the thread that made the map.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/tilegrid.h"
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

constexpr f32 MAP_TILE_SIZE = 96;
constexpr u32 MAP_CHUNK_TILES = 32;
constexpr f32 MAP_CHUNK_SIZE = MAP_TILE_SIZE * MAP_CHUNK_TILES;

// A place where one stands: on the ground (plane 0), or on the walkable top of a thing.
struct MapPos {
    f32 x = 0;
    f32 y = 0;
    u32 plane = 0;
};

// --- The current map --------------------------------------------------------------------------------

using MapProgressProc = void (*)(uptr user, f32 fraction);  // from 0 to 1

// Loads a map in the place of the present one. A damaged file leads to an empty map, which the log tells: false only
// without a name.
bool MapCreate(const char16_t * file, MapProgressProc progress, uptr user);
void MapDestroy();  // its sounds fade out
bool MapIsCreated();
void MapSetId(u32 id);  // the game's number for it
u32 MapGetId();

// What a client has downloaded is prepared once: the files of maps and those of the ground's textures. The
// prepared bytes are appended to an array; those of a map are also stored beside the file. MapCreate does it where it has
// not been done, or where a model on the map has changed since.
constexpr u32 MAP_STREAM_PREPARED = 1;  // of a map's file
bool MapBloatFile(u32 fileId, u32 bytes, const void * data, TArray<u8> * output, MapProgressProc progress,
                  uptr user);
bool MapBloatTerrainTexture(u32 bytes, const void * data, TArray<u8> * output);

// --- A frame ----------------------------------------------------------------------------------------

void MapUpdate(f32 seconds, const Coord3f & eye, const Coord3f & target, const Coord3f & up,
               Coord3f * direction);
// Appends what is to be drawn; the handles stay the map's own. Some things also go to the second list, which may be
// null. Clearing is asked for while water is in view: with the colour of the fog.
void MapRender(f32 seconds, TArray<HGrModel> * models, TArray<HGrModel> * extraModels, bool * isCleared,
               u32 * clearColor);
void MapRenderReflection(f32 seconds, u32 extraCount, const HGrModel * extraModels);  // before MapRender
// Draws the map as another camera sees it, into a texture, or for null into the picture.
void MapRenderView(const Coord3f & eye, const Coord3f & target, const Coord3f & up, HGrTexture texture);

// --- Settings ---------------------------------------------------------------------------------------

enum MapPref : u32 {
    MAP_PREF_VIS_DEBUG,    // 1 shows what the map takes for visible
    MAP_PREF_REFLECTIONS,  // 0 to 3
    MAP_PREF_TEX_QUALITY,  // 0 to 4, of the ground
    MAP_PREF_HIGH_DETAIL,  // 1: everything looks as it does from near
};
constexpr u32 MAP_PREF_REFLECTIONS_TERM = 4;
constexpr u32 MAP_PREF_TEX_QUALITY_TERM = 5;

void MapSetPref(MapPref pref, u32 value);
u32 MapGetPref(MapPref pref);
void MapApplyTerrainPrefs();  // to the map that is there already

constexpr u32 MAP_TERRAIN_BUDGETS = 3;
void MapSetTerrainBudget(u32 level);  // work on the ground in a frame; 0 while one plays
void MapSetTerrainUpdating(bool isOn);
void MapCinematicBegin();
void MapCinematicEnd();

// For who looks for faults.
void MapVisToggleVisData();
void MapToggleTerrainDebug();
void MapTogglePathDebugTexture();
void MapTogglePathModel(u32 color);
void MapCyclePropVisMode();
void MapReportOcclusionPlanes();

// --- Where the ground is ----------------------------------------------------------------------------

Rect2f MapGetRect();

// The highest point within a radius, of the ground or of the position's plane. Outside the map, its edge counts.
bool MapQueryAltitude(const MapPos & pos, f32 radius, f32 * altitude, Coord3f * normal = nullptr);
f32 MapGetAltitude(const MapPos & pos, f32 radius = 0);                 // 0: there is none
f32 MapQueryTerrainAltitude(const Coord2f & point, f32 radius = 0);     // of the ground alone
bool MapQueryNormal(const MapPos & pos, f32 radius, Coord3f * normal);  // false leaves it as it was

// What one hears and leaves behind when walking there: 0 unknown, 12 wood, 28 stone, 40 metal, else a kind of ground.
u32 MapQuerySurface(const MapPos & pos);

f32 MapGetWaterHeight();     // z of the surface
u32 MapGetWaterTechnique();  // 0 to 3

// --- Walking ----------------------------------------------------------------------------------------
//
// Points of a path come in the order of walking, without the start. The arrays have room for maxCount.

void MapQueryPath(const MapPos & from, const MapPos & to, f32 limit, u32 maxCount, u32 * count,
                  MapPos * points);
// Along a direction as far as its length goes. stops: at the first wall, else it slides along.
void MapQueryPathDir(const MapPos & from, const Coord2f & direction, bool stops, u32 maxCount, u32 * count,
                     MapPos * points);
// The way from one to the other, at most limit + 1. isStraight: as the crow flies.
f32 MapQueryPathLength(const MapPos & a, const MapPos & b, f32 limit, bool isStraight);
bool MapIsOnPath(const MapPos & pos);      // one can stand exactly there
bool MapIsInPathArea(const MapPos & pos);  // ... or near it
// Seconds until a circle that moves with a velocity meets a tree or a rock within the rectangle; infinity: never.
f32 MapQueryPathObstacle(const MapPos & from, const Coord2f & velocity, f32 radius, const Rect2f & search,
                         Coord2f * centre, f32 * obstacleRadius);

// --- Looking ----------------------------------------------------------------------------------------

// What may be in the way; one bit each.
constexpr u32 MAP_OBSTACLE_SIGHT = 0x4;     // what hides things
constexpr u32 MAP_OBSTACLE_SHOT = 0x8;      // what stops arrows
constexpr u32 MAP_OBSTACLE_TERRAIN = 0x10;  // the ground

// True: something is in the way, first at this fraction of the line.
bool MapQueryLineOfSight(const Coord3f & from, const Coord3f & to, u32 mask, f32 * fraction, f32 radius = 0);
// What a ray meets within 25000 units: things one can walk on, and the ground.
bool MapQueryRayHit(const Coord3f & origin, const Coord3f & direction, Coord3f * point, u32 * plane);
bool MapQueryPropRay(const Coord3f & origin, const Coord3f & direction, f32 * length, u32 * prop);
bool MapQueryTerrainRay(const Coord3f & origin, const Coord3f & direction, f32 * length);
// The profile of the ground as it is drawn under a line: at least its two ends. False: the line misses the ground.
bool MapQueryTerrainLine(const Coord2f & from, const Coord2f & to, TArray<Coord3f> * points);

// --- The ground's grid ------------------------------------------------------------------------------

enum MapElement : u32 {
    MAP_ELEMENT_CHUNK,
    MAP_ELEMENT_TILE,
};
Coord2f MapGetElementSize(MapElement element);

GrRectu MapGetTerrainVertexRect();  // all corners of tiles
// The corners that cover a rectangle of the world, their edges moved out to multiples of a power of two. False: none.
// centre and size may be null.
bool MapQueryTerrainVertexRect(const Rect2f & rect, u32 alignment, GrRectu * vertices, Coord2u * centre,
                               Coord2u * size);
TTileGridIter<const f32> MapQueryTerrainGrid(const GrRectu & vertices);    // heights
TTileGridIter<const u8> MapQueryTerrainTileIds(const GrRectu & vertices);  // types of ground
const u16 * MapGetTerrainTileColors(u32 * count);                          // 5:6:5, one a type
const u32 * MapGetTerrainTileKinds(u32 * count);                           // TRN_KIND_..., one a type

// What the map takes for visible: a bit a cell, in a window around the camera.
enum MapView : u32 {
    MAP_VIEW_NORMAL,
    MAP_VIEW_REFLECTION,
    MAP_VIEWS,
};
const u32 * MapVisGetBits(MapView view, u32 level, const u32 ** end = nullptr);
Coord2i MapVisGetFirstChunk();  // in the window's top left corner; it may lie outside the map

// --- What stands in it ------------------------------------------------------------------------------
//
// Things that scenes change have an id. An unknown one is ignored.

void MapSetPropAnimation(u32 prop, u32 sequence, u32 flags);
void MapSetPropColor(u32 prop, const struct GrColorAdjustment & color);
using MapTeamColorProc = void (*)(HGrTexture texture, u32 team, bool isSecond);
void MapSetPropTeamColor(u32 prop, u32 team, MapTeamColorProc painter);  // team 0: its own colours again
void MapPropRestoreBlit(u32 prop, u32 blit);                             // MODEL_BLIT_...
void MapSetPropPlaneEnabled(u32 prop, u32 layer, bool isEnabled);        // whether one can step onto it
void MapSetSightState(u32 prop, u32 state);                              // 1 closed, 2 open
const char16_t * MapGetPropFileName(u32 index);  // as MapQueryPropRay counts; null: not loaded

// --- Light and weather ------------------------------------------------------------------------------

struct MapEnvLight {
    u32 ambientColor;  // ARGB
    f32 ambientIntensity;
    u32 sunColor;
    f32 sunIntensity;
    f32 sunAngle;  // radians above the horizon; the light falls toward +x
};
enum MapLightKind : u32 {
    MAP_LIGHT_LOCAL,   // where the camera looks
    MAP_LIGHT_GLOBAL,  // everywhere else
};
MapEnvLight MapGetEnvLight(MapLightKind kind);
void MapSelectEnvLightZone(u32 zone);                  // what is drawn next; 0 the sun, 1 fill light
void MapEnvFade(u32 fromTag, u32 toTag, f32 seconds);  // one kind of weather turns into another

struct MapFireworks {
    const char16_t * textures[4];  // one a kind of spark
    const char16_t * sound;
    u32 palette;
    const char16_t * skyTexture;
};
void MapFireworksStart(const MapFireworks & show);  // it becomes night
void MapFireworksStop();

HGrTexture MapCubeMapFind(const Coord3f & point);  // what is mirrored there; stays the map's own
HGrTexture MapCubeMapGet(u32 selector);            // a new handle; null: there is none

// --- Where one begins -------------------------------------------------------------------------------

constexpr u32 MAP_MISSION_START_TYPES = 3;

struct MapStart {
    f32 x;
    f32 y;
    f32 facing;  // radians
    u32 tag;
};
u32 MapMissionGetStartCount(u32 type);
const MapStart * MapMissionGetStart(u32 type, u32 index);           // null: there is none
void MapMissionGetCamera(Coord3f * position, Coord3f * direction);  // what the loading screen shows

// --- Pictures on the ground -------------------------------------------------------------------------
//
// Rings of who is selected, shadows, marked areas. An overlay lies on the ground, or on the plane of its position,
// until its last handle closes. It is made of layers of texture that may pulse and spin.

HANDLE_TYPE(HMapOverlay);

constexpr u32 MAP_OVERLAY_PULSES_ALPHA = 0x1;
constexpr u32 MAP_OVERLAY_TINTED = 0x2;  // takes the overlay's colour
constexpr u32 MAP_OVERLAY_PULSES_SIZE = 0x4;
constexpr u32 MAP_OVERLAY_DARKENS = 0x8;
constexpr u32 MAP_OVERLAY_SPINS = 0x10;

enum MapOverlayParamKind : u32 {  // seconds, times a second, radians a second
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

// flags: MAP_OVERLAY_..., one a layer; null: none.
HMapOverlay MapOverlayCreate(f32 radius, u32 layerCount, const HGrTexture * textures, const u32 * flags);
HMapOverlay MapOverlayCreateRect(const Rect2f & rect, u32 layerCount, const HGrTexture * textures,
                                 const u32 * flags);
void MapOverlaySetPosition(HMapOverlay overlay, const MapPos & pos, const Coord2f & direction);
void MapOverlaySetRadius(HMapOverlay overlay, f32 radius);
void MapOverlaySetRect(HMapOverlay overlay, const Rect2f & rect);  // around its position
void MapOverlaySetScale(HMapOverlay overlay, f32 scale);           // of the textures; at most 1
void MapOverlaySetColor(HMapOverlay overlay, u32 color);           // ARGB
void MapOverlaySetAlpha(HMapOverlay overlay, u32 alpha);
void MapOverlaySetParams(HMapOverlay overlay, u32 count, const MapOverlayParam * params);
void MapOverlaySetLayerTexture(HMapOverlay overlay, u32 layer, HGrTexture texture);
HGrTexture MapOverlayGetLayerTexture(HMapOverlay overlay, u32 layer);  // a new handle
void MapOverlayShow(HMapOverlay overlay);
void MapOverlayHide(HMapOverlay overlay);
