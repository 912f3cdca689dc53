// pathpoint.h - outlines of obstacles and of walkable surfaces.
//
// Props and drawn polygons provide these outlines to the computation of path planes. An outline is a loop of points,
// whose last point repeats the first. Loops on plane 0 are obstacles on the ground. A loop on another plane encloses
// a walkable surface, such as the deck of a bridge; its portal edges are the ways onto it.
#pragma once
#include "host/types.h"

constexpr u32 PATH_POINT_START = 0x1;  // not part of an outline: a position from which the plane is reachable
constexpr u32 PATH_POINT_LOOP_END = 0x2;  // last point of a loop
constexpr u32 PATH_POINT_PORTAL = 0x4;    // the edge to the next point is a portal
// Directions in which a portal can be crossed. Stored, but ignored by queries.
constexpr u32 PATH_POINT_ONE_WAY = 0x8;
constexpr u32 PATH_POINT_ONE_WAY_REVERSE = 0x10;

struct PathPoint {  // layout of the file
    f32 x;
    f32 y;
    f32 z;
    u32 plane;  // index in the map; 0: the ground
    u32 flags;
    u16 portal;    // number in the map; both sides of a portal have the same
    u16 farPlane;  // plane on the other side of the portal
};
static_assert(sizeof(PathPoint) == 24);
