// gamemap.h - where the sandbox's maps begin, and how they lead into each other.
#pragma once
#include "host/types.h"
#include <deque>
#include <span>

struct GamePortal {  // who comes close travels
    Coord2f point;
    f32     radius;
    u32     map;
};
struct GameMap {
    u32     map;
    u32     file;  // in the archive; 0: there is none yet, and the client stands on nothing
    Coord2f spawn;
    f32     facing;
    std::span<const GamePortal> portals;
};
const GameMap & GameGetMap(u32 map);

// Where somebody appears who comes from another map: before the portal that leads back there.
Coord2f GameGetSpawn(u32 map, u32 fromMap);

// The points that lead there, at least one.
std::deque<Coord2f> GameFindPath(u32 map, const Coord2f & from, const Coord2f & to);
