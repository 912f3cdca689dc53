// path.h - where agents can walk, and how they get there.
//
// The ground is plane 0. Each walkable surface on a prop, such as a bridge, is a further plane, connected by portals.
// PathBloat computes the planes once, when a map is converted, from terrain, props, zones and drawn outlines. The
// game uses the wrappers in map.h, which describe the queries.
//
// Needs no graphics device. A PathState is used by one thread.
#pragma once
#include "engine/map/mapint.h"
#include "engine/map/path/pathpoint.h"

// Creates a state without planes, for maps without path data.
PathState * PathCreate(const MapParams & params);
PathState * PathLoad(const MapParams & params, MsReader data, MapProgress * progress);  // null: damaged
void PathDestroy(PathState * path);
bool PathBloat(const MapBloatState & state, MsReader data, MapProgress * progress, TArray<u8> * output);
bool PathIsUpToDate(const PathState * path);  // false: the props have changed since the planes were computed

// --- Planes on props --------------------------------------------------------------------------------

u32 PathFindPropMap(const PathState * path, u32 prop, u32 layer);  // returns a plane; 0: none
// Returns false for the ground, and for unknown planes.
bool PathGetProp(const PathState * path, u32 plane, u32 * prop, u32 * layer);
void PathSetPlaneEnabled(PathState * path, u32 plane, bool isEnabled);  // opens or closes its portals

// --- Queries ----------------------------------------------------------------------------------------

void PathQueryPath(PathState * path, const MapPos & from, const MapPos & to, f32 maxLength, u32 maxCount,
                   u32 * count, MapPos * points);
void PathQueryDir(PathState * path, const MapPos & from, const Coord2f & unitDirection, f32 distance,
                  MapWallMode wallMode, u32 maxCount, u32 * count, MapPos * points);
bool PathIsPositionOpen(PathState * path, const MapPos & pos);
bool PathIsPositionNear(PathState * path, const MapPos & pos);
f32 PathQueryObstacle(const PathState * path, const MapPos & from, const Coord2f & velocity, f32 radius,
                      const Rect2f & searchRect, Coord2f * centre, f32 * obstacleRadius);

// --- Debugging --------------------------------------------------------------------------------------

// Returns one byte per tile: 1 if any part of it is walkable.
const u8 * PathQueryTileMap(PathState * path, Coord2u * dims);
void PathToggleDebugModel(PathState * path, u32 color);
void PathAddDebugModel(PathState * path, TArray<HGrModel> * models);
