// pathpoint.h - outlines of what one cannot walk through, and of what one can walk on.
//
// Things and drawn polygons of a map give their outlines to whoever prepares its paths. An outline is a loop of points
// whose last one repeats the first. Loops of plane 0 are walls on the ground; those of another plane go round an area
// that one walks on, such as the deck of a bridge, and some of their edges are portals: the ways onto it.
#pragma once
#include "host/types.h"

constexpr u32 PATH_POINT_START = 0x1;     // no outline: a point from which its plane is reached
constexpr u32 PATH_POINT_LOOP_END = 0x2;  // the last one of a loop
constexpr u32 PATH_POINT_PORTAL = 0x4;    // the edge from here to the next point
// Of a portal's edge, carried along; nobody asks for them while one walks.
constexpr u32 PATH_POINT_ONE_WAY = 0x8;
constexpr u32 PATH_POINT_ONE_WAY_REVERSE = 0x10;

struct PathPoint {  // stored as it is
    f32 x;
    f32 y;
    f32 z;
    u32 plane;  // of the whole map; 0: the ground
    u32 flags;
    u16 portal;    // of the whole map, the same on both sides
    u16 farPlane;  // behind the portal
};
static_assert(sizeof(PathPoint) == 24);
