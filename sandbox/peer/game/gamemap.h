// gamemap.h - where the sandbox's maps begin, how they lead into each other, and where one can walk on them.
//
// The paths are those that clients have. They come from maps that were prepared beside the sandbox's archive; without
// them, or on a map that has no file, everything is a plain without walls.
#pragma once
#include "engine/map/map.h"
#include "host/types.h"
#include <deque>
#include <string>
#include <vector>

struct MapRecord;

struct GamePortal {  // who comes close travels
    Coord2f point;
    f32 radius;  // 0: nobody can walk there
    u32 map;
};
struct GameMap {
    u32 map = 0;
    u32 file = 0;  // in the archive; 0: the client stands on nothing
    Coord2f spawn = {};
    f32 facing = 0;
    std::vector<GamePortal> portals;
};
const GameMap & GameGetMap(u32 map);

// Where somebody appears: before the portal to the map that he walked here from, with his back to it; who came by none
// (0), in the middle of things.
struct GameSpawn {
    Coord2f point;
    f32 facing;
};
GameSpawn GameGetSpawn(u32 map, u32 gate);

// The portal to take first on the shortest way to a map that is wanted, and that map; null: no way leads to any.
struct GameRoute {
    const GamePortal * portal = nullptr;
    u32 map = 0;
};
GameRoute GameFindRoute(u32 from, bool (*isWanted)(u32 map));

void GameSetMapFolder(const std::string & folder);  // with the prepared maps
std::vector<u32> GameMapFiles(u32 map);             // all that a client needs to load it

// Into the present property context, for the calls of engine/map that ask where one can walk.
MapRecord * GameMapLoad(u32 map);
void GameMapFree(MapRecord * map);

// In a map's context: the points that lead there, at least one. The second goes as far as the way's length, along walls.
std::deque<MapPos> GameFindPath(const MapPos & from, const MapPos & to);
std::deque<MapPos> GameFindSlidingPath(const MapPos & from, const Coord2f & way);
void GameSetFloor(const Coord2f & point, bool isOpen);  // of a thing: whether one can step onto it
MapPos GameSnapToFloor(const MapPos & point);           // on one that is there, if its own is not
bool GameIsWalkable(const MapPos & point);
f32 GameGetMapGroundZ(const Coord2f & point);  // its z
