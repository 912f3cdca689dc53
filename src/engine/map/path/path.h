// path.h - where one can walk, and how to get there.
//
// The free ground is plane 0; each walkable top of a thing is a further plane, reached through portals. The planes are
// computed once, while a map is prepared (PathBloat), from the ground, the things, the zones and the drawn outlines.
// The map's own calls (map.h) stand in front of the queries; they tell what these do.
//
// Needs no device. One thread a state.
#pragma once
#include "engine/map/mapint.h"
#include "engine/map/path/pathpoint.h"

// Without planes, for a map without data.
PathState * PathCreate(const MapParams & params);
PathState * PathLoad(const MapParams & params, MsReader data, MapProgress * progress);  // null: damaged
void PathDestroy(PathState * path);
bool PathBloat(const MapBloatState & state, MsReader data, MapProgress * progress, TArray<u8> * output);
bool PathIsUpToDate(const PathState * path);  // false: it was computed from other things than the map's

// --- Planes of things -------------------------------------------------------------------------------

u32 PathFindPropMap(const PathState * path, u32 prop, u32 layer);  // 0: it has none
// False: the ground, or unknown.
bool PathGetProp(const PathState * path, u32 plane, u32 * prop, u32 * layer);
void PathSetPlaneEnabled(PathState * path, u32 plane, bool isEnabled);  // whether its portals are open

// --- Queries ----------------------------------------------------------------------------------------

void PathQueryPath(PathState * path, const MapPos & from, const MapPos & to, f32 limit, u32 maxCount,
                   u32 * count, MapPos * points);
void PathQueryDir(PathState * path, const MapPos & from, const Coord2f & unitDirection, f32 distance,
                  bool stops, u32 maxCount, u32 * count, MapPos * points);
bool PathIsPositionOpen(PathState * path, const MapPos & pos);
bool PathIsPositionNear(PathState * path, const MapPos & pos);
f32 PathQueryObstacle(const PathState * path, const MapPos & from, const Coord2f & velocity, f32 radius,
                      const Rect2f & search, Coord2f * centre, f32 * obstacleRadius);

// --- For who looks for faults -----------------------------------------------------------------------

// One byte a tile: 1 where one can walk.
const u8 * PathQueryTileMap(PathState * path, Coord2u * dims);
void PathToggleDebugModel(PathState * path, u32 color);
void PathAddDebugModel(PathState * path, TArray<HGrModel> * models);
