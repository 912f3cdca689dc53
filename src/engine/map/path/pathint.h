// pathint.h - the planes of a map in memory, shared by the files of this folder.
//
// The free area of a plane is divided into trapezoids. Their top and bottom edges are horizontal, and connect them to
// neighbours. Their left and right edges are walls, or portals: a portal has a partner on another plane, where agents
// that cross it continue. A search tree of lines and points finds the trapezoid that contains a position.
//
//     pathload      loads this data from a converted map
//     pathlocate    finds the trapezoid of a position
//     pathfind      shortest paths: A* over trapezoids, then the funnel algorithm
//     pathwalk      movement in a direction, optionally sliding along walls
//     pathobstacle  round obstacles
//     build/        computes the planes from outlines, when a map is converted
//
// The trapezoids, portals and tree nodes of all planes are stored in one array each, and refer to each other by
// index. Indices from files are checked while loading, so queries can trust them.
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
    f32 top;  // y, at or above `bottom`
    f32 topLeft;
    f32 topRight;
    f32 bottom;
    f32 bottomLeft;
    f32 bottomRight;
    u32 above[2];             // neighbours across the top edge, the left one first
    u32 below[2];             // neighbours across the bottom edge
    u32 portals[PATH_WALLS];  // PATH_NONE: the edge is a wall
    u32 plane;
};

constexpr u8 PATH_PORTAL_CLOSED = 0x4;  // ignored by path searches

struct PathPortal {
    u32 pair;  // partner on the other side; PATH_NONE: leads nowhere
    u32 farPlane;
    // Index in PathState::portalTrapezoids of this plane's trapezoids at the portal, from the top.
    u32 firstTrapezoid;
    u32 trapezoidCount;
    u8 flags;
};

// Flag in PathTreeNode::children: the other bits are the index of a trapezoid.
constexpr u32 PATH_LEAF = 0x80000000;

// Node of a plane's search tree. It divides the plane by a line, or by the height of a point.
struct PathTreeNode {
    Coord2f point;
    // Direction of the line. Zero: a point, where positions at the same height are ordered by x.
    Coord2f vector;
    u32 children[2];   // line: left and right; point: above and below. PATH_NONE: not walkable
    u32 lastSearchId;  // last search that visited the node
};

struct PathPlane {
    u32 rootNode;
    u32 prop;   // PROP_NONE: the ground
    u32 layer;  // index among the prop's planes
    u32 trapezoidEnd;
    u32 trapezoidCount;
    bool isDisabled;  // all portals to it are closed
};
struct PathPropPlane {
    u32 key;  // prop << 16 | layer
    u32 plane;
};

struct PathSearchNode {  // A* state of a trapezoid
    PriQLink link;
    u32 searchId;   // valid only during this search
    f32 cost;       // length of the path to `entry`
    Coord2f entry;  // where the path enters the trapezoid
    u32 previous;
    u32 next;  // set once the path is complete
    bool isClosed;
};

struct PathState {
    MapParams params = {};
    TArray<PathPlane> planes;
    TArray<PathPropPlane> propPlanes;  // sorted by key
    TArray<PathTrapezoid> trapezoids;
    TArray<PathPortal> portals;
    TArray<u32> portalTrapezoids;
    TArray<PathTreeNode> nodes;
    PathObstacleGrid obstacles;
    bool isUpToDate = true;
    HGrModel debugModel = {};

    // Used by queries.
    u32 lastSearchId = 0;
    TArray<PathSearchNode> searchNodes;  // one per trapezoid
    // Sorted by estimated total length.
    PriQ<PathSearchNode, &PathSearchNode::link, PriQMinFloat> openNodes;
    TArray<u32> stack;
    TArray<u8> tileMap;
};

inline MapPos PathMakePos(const PathState & path, const Coord2f & point, u32 trapezoid) {
    return {point.x, point.y, path.trapezoids[trapezoid].plane};
}
// Returns false if the portal or the plane behind it is closed.
inline bool PathIsPortalOpen(const PathState & path, u32 portal) {
    return path.portals[portal].pair != PATH_NONE && !path.planes[path.portals[portal].farPlane].isDisabled;
}

// --- pathlocate ---

constexpr f32 PATH_SNAP_DISTANCE = 50;  // positions up to this far outside the free area are moved into it

// Includes left and right edges, but not top and bottom.
bool PathContains(const PathTrapezoid & trapezoid, const Coord2f & point);
f32 PathDistanceSq(const PathTrapezoid & trapezoid, const Coord2f & point);
// These return a trapezoid on the position's plane, or PATH_NONE.
u32 PathFindTrapezoid(PathState * path, const MapPos & pos);
// Returns the nearest trapezoid if none contains the position.
u32 PathFindNearestTrapezoid(PathState * path, const MapPos & pos);
// Like PathFindNearestTrapezoid. *inside is the position, moved into the trapezoid if necessary.
u32 PathLocate(PathState * path, const MapPos & pos, Coord2f * nearestPoint);

// --- pathfind, pathwalk ---

void PathFind(PathState * path, const MapPos & from, const MapPos & to, f32 maxLength, u32 maxCount,
              u32 * count, MapPos * points);
void PathWalk(PathState * path, const MapPos & from, const Coord2f & unitDirection, f32 distance,
              MapWallMode wallMode, u32 maxCount, u32 * count, MapPos * points);
