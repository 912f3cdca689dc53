// pathtrapezoids.h - divides a plane into trapezoids along its outlines.
//
// The plane starts as one infinite trapezoid. An inserted segment first splits the trapezoids that contain its ends,
// at their height, then all trapezoids between them along the segment. The search tree grows along: the leaf of a
// split trapezoid becomes a line or a point. Split and merged trapezoids stay in the array, marked as removed, so
// that indices remain valid.
#pragma once
#include "engine/map/path/build/pathbuild.h"
#include "engine/map/path/build/pathformat.h"

enum PathBuildSide : u32 {
    SIDE_LEFT,
    SIDE_RIGHT,
    SIDES,
};

struct PathBuildTrapezoid {
    Coord2d high;  // points that limit it above and below
    Coord2d low;
    f64 topX[SIDES];  // infinite without a wall
    f64 bottomX[SIDES];
    u32 walls[SIDES];            // index in PathTrapezoids::pieces; PATH_ABSENT: none
    bool isPortalClosed[SIDES];  // its part of the wall is not a portal, regardless of the segment
    u32 above[2];                // the left one first
    u32 below[2];
    u32 leaf;  // index of its node
    bool isRemoved;
};

struct PathBuildNode {
    PathNodeKind kind;
    Coord2d start;  // the point, if it is a point node
    Coord2d end;
    u32 children[2];  // line: left and right; point: above and below
    u32 trapezoid;    // only for leaves
};

class PathTrapezoids {
public:
    PathTrapezoids();
    // piece: part of `line` that crosses no other segment. Returns false if the plane is inconsistent.
    bool InsertSegment(const PathSegment & piece, const PathSegment & line);
    u32 FindTrapezoid(const Coord2d & point) const;  // returns PATH_ABSENT outside the remaining area
    void SplitAtPoint(u32 trapezoid, const Coord2d & point, u32 * upper, u32 * lower);
    u32 GetPortal(const PathBuildTrapezoid & trapezoid, PathBuildSide side) const;

    TArray<PathBuildTrapezoid> trapezoids;
    TArray<PathBuildNode> nodes;  // the first one is the root
    TArray<PathSegment> pieces;

private:
    struct CutTrapezoid {  // a trapezoid that is split by the inserted piece, from the lowest up
        u32 original;
        u32 halves[SIDES];
    };

    enum Direction : bool {
        DOWNWARD,
        UPWARD,
    };

    u32 AddTrapezoid(const PathBuildTrapezoid & trapezoid);
    f64 GetWallX(u32 wall, PathBuildSide side, const Coord2d & point) const;
    void UpdateCorners(PathBuildTrapezoid * trapezoid) const;
    void ReplaceLink(u32 (PathBuildTrapezoid::*links)[2], u32 trapezoid, u32 previous, u32 first, u32 second);

    bool CrossesTop(const PathSegment & piece, const PathBuildTrapezoid & trapezoid) const;
    bool CrossesBottom(const PathSegment & piece, const PathBuildTrapezoid & trapezoid) const;
    bool ContainsStart(const PathSegment & piece, const PathBuildTrapezoid & trapezoid) const;
    u32 FindNextTrapezoid(const PathSegment & piece, u32 from, Direction direction) const;

    u32 FindTopTrapezoid(const PathSegment & piece) const;
    u32 FindBottomTrapezoid(const PathSegment & piece) const;
    bool CollectCutTrapezoids(const PathSegment & piece, u32 lowest);
    void SplitAlongWall(u32 wall);
    void LinkHalves();
    void LinkOuterNeighbours(const CutTrapezoid & run, Direction direction);
    void UpdateTree(const PathSegment & line);
    bool TryMerge(u32 lower, u32 upper);

    TArray<CutTrapezoid> m_cutTrapezoids;
    bool m_isBroken = false;
};
