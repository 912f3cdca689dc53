// pathint.h - the planes of a map in memory, shared by the files of this folder.
//
// The free area of a plane is cut into trapezoids. Top and bottom lie level, and one walks over them into the
// neighbours; left and right are walls. A wall may be a portal instead: it then has a pair on another plane, and who
// walks through it comes out there. A tree of lines and points tells in which trapezoid a place lies.
//
//     pathload    reads all this from a prepared map
//     pathlocate  which trapezoid holds a place
//     pathfind    the shortest way: a search over trapezoids, then a string pulled tight
//     pathwalk    along a direction, also sliding along walls
//     pathobstacle  round things that are no walls
//     build/      makes the planes out of outlines, while a map is prepared
//
// Trapezoids, portals and nodes of all planes lie in one array each, and refer to each other by index: a search
// touches little memory, and what a file says was checked when it was loaded.
#pragma once
#include "base/rtl/priq.h"
#include "engine/map/path/path.h"
#include "engine/map/path/pathobstacle.h"

constexpr u32 PATH_NONE = ~0u;

enum PathWall : u32 {
    PATH_LEFT,
    PATH_RIGHT,
    PATH_WALLS,
};

struct PathTrapezoid {
    f32 top;  // y; not below the bottom
    f32 topLeft;
    f32 topRight;
    f32 bottom;
    f32 bottomLeft;
    f32 bottomRight;
    u32 above[2];             // neighbours over the top, the left one first
    u32 below[2];             // ... and over the bottom
    u32 portals[PATH_WALLS];  // PATH_NONE: a wall
    u32 plane;
};

constexpr u8 PATH_PORTAL_CLOSED = 0x4;  // to who searches a way

struct PathPortal {
    u32 pair;  // on the other side; PATH_NONE: there is nothing
    u32 farPlane;
    u32 firstTrapezoid;  // of PathState::portalTrapezoids: those of this plane that touch it, from the top
    u32 trapezoidCount;
    u8 flags;
};

constexpr u32 PATH_LEAF = 0x80000000;  // of a child: the rest is a trapezoid

struct PathNode {
    Coord2f point;
    // Of the line through the point; zero: what lies above the point, or level with it to the right.
    Coord2f vector;
    u32 children[2];  // line: left and right of it; point: above and below. PATH_NONE: outside
    u32 seen;         // the last search that came here
};

struct PathPlane {
    u32 root;
    u32 prop;   // PROP_NONE: the ground
    u32 layer;  // of the prop, from 0
    u32 trapezoidEnd;
    u32 trapezoidCount;
    bool isOff;  // its portals are shut
};
struct PathPropPlane {
    u32 key;  // prop << 16 | layer
    u32 plane;
};

struct PathStep {  // how the present search came to a trapezoid
    PriQLink link;
    u32 query;  // the search that it belongs to
    f32 cost;   // so far
    Coord2f entry;
    u32 from;
    u32 to;  // on the way that was found
    bool isClosed;
};

struct PathState {
    MapParams params = {};
    TArray<PathPlane> planes;
    TArray<PathPropPlane> propPlanes;  // by key
    TArray<PathTrapezoid> trapezoids;
    TArray<PathPortal> portals;
    TArray<u32> portalTrapezoids;
    TArray<PathNode> nodes;
    PathObstacleGrid obstacles;
    bool isUpToDate = true;
    HGrModel debugModel = {};

    // Scratch of the queries
    u32 query = 0;
    TArray<PathStep> steps;  // one a trapezoid
    PriQ<PathStep, &PathStep::link, PriQMinFloat> open;
    TArray<u32> stack;
    TArray<u8> tileMap;
};

inline MapPos PathMakePos(const PathState & path, const Coord2f & point, u32 trapezoid) {
    return {point.x, point.y, path.trapezoids[trapezoid].plane};
}
inline bool PathCanPass(const PathState & path, u32 portal) {  // to the plane behind it
    return path.portals[portal].pair != PATH_NONE && !path.planes[path.portals[portal].farPlane].isOff;
}

// --- pathlocate ---

constexpr f32 PATH_NEAR = 50;  // how far beside the free area one may stand

bool PathContains(const PathTrapezoid & trapezoid, const Coord2f & point);  // walls do, top and bottom don't
f32 PathDistanceSq(const PathTrapezoid & trapezoid, const Coord2f & point);
// All three give a trapezoid of the position's plane, or PATH_NONE.
u32 PathFindExact(PathState * path, const MapPos & pos);
u32 PathFindNear(PathState * path, const MapPos & pos);  // or the nearest one
// The same, and the nearest place in it.
u32 PathLocate(PathState * path, const MapPos & pos, Coord2f * inside);

// --- pathfind, pathwalk ---

void PathFind(PathState * path, const MapPos & from, const MapPos & to, f32 limit, u32 maxCount, u32 * count,
              MapPos * points);
void PathWalk(PathState * path, const MapPos & from, const Coord2f & unitDirection, f32 distance, bool stops,
              u32 maxCount, u32 * count, MapPos * points);
