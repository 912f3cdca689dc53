// gamemap.h - the game server's maps: arrival points, portals, and paths.
//
// The paths are the same as in the clients. They come from files that were prepared together with the data archive.
// Without them, and for maps without a file, the map is a plain without walls.
#pragma once
#include "engine/map/map.h"
#include "host/types.h"
#include <deque>
#include <string>
#include <vector>

struct GamePlayer;
struct MapRecord;

struct GamePortal {     // players who come close travel to another map
    Coord2f point;      // the centre of a line from west to east
    f32 halfWidth = 0;  // of this line
    f32 radius;         // around the line; 0: cannot be entered by walking
    u32 map;            // the default of GameGetPortalDestination
};
struct GameMap {
    u32 map = 0;
    u32 file = 0;  // in the data archive; 0: no map file
    Coord2f spawn = {};
    f32 facing = 0;
    std::vector<GamePortal> portals;
};
const GameMap & GameGetMap(u32 map);
bool GameIsInPortal(const GamePortal & portal, const Coord2f & position);
constexpr u32 HOLLOW_QUAY = 5, AMBER_STAIR = 40, CURLEW_SOUND = 51, HERON_WEIR = 21, TIDETURN_YARD = 25,
              HIGH_TARN = 44;
constexpr u32 GAME_BREAKWATER_OUTPOST = 22, GAME_REEDGATE_CAMP = 60, GAME_REEDGATE_MISSION = 6;
// The town where characters of this chapter begin. Chapters without a town of their own share Hollow Quay.
u32 GameGetFirstTown(u32 chapter);

// Players who came through a portal arrive in front of that portal, and face away from it. Others (0) arrive at the
// centre of the town.
struct GameSpawn {
    Coord2f point;
    f32 facing;
};
constexpr u32 GAME_NO_PORTAL = 0;
GameSpawn GameGetSpawn(u32 map, u32 arrivalPortalMap);

// Several towns can lead to the same explorable area. Its portal leads back to the town that the player came from.
u32 GameGetPortalDestination(const GamePlayer & player, const GamePortal & portal);

void GameSetMapFolder(const std::string & folder);  // of the prepared maps
std::vector<u32> GameGetMapFiles(u32 map);          // all files that a client needs for the map

// Loads the map into the current property context, which all calls below require.
MapRecord * GameLoadMap(u32 map);
void GameFreeMap(MapRecord * map);

// Both return at least one waypoint. A sliding path follows walls, and is as long as `delta`.
std::deque<MapPos> GameFindPath(const MapPos & from, const MapPos & to);
std::deque<MapPos> GameFindSlidingPath(const MapPos & from, const Coord2f & delta);
// Opens or closes a way, such as a gate: enables or disables all planes at the point except the ground.
void GameSetPlanesEnabled(const Coord2f & point, bool isEnabled);
// Moves the point to an existing plane, if its own does not exist there.
MapPos GameSnapToPlane(const MapPos & point);
bool GameIsWalkable(const MapPos & point);
f32 GameGetMapGroundZ(const Coord2f & point);
