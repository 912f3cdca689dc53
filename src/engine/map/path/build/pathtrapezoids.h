// pathtrapezoids.h - a plane, cut at its outlines.
//
// It begins as one endless trapezoid. Each segment that is inserted first cuts those that hold its ends, at their
// heights, then everything between, along itself. The tree that finds a place grows with it: what was a leaf becomes
// the line or the point that cut it.
//
// Trapezoids and nodes keep their index for good. Those that were cut or joined stay behind, dead.
#pragma once
#include "engine/map/path/build/pathbuild.h"
#include "engine/map/path/build/pathformat.h"

enum PathBuildSide : u32 {
    SIDE_LEFT,
    SIDE_RIGHT,
    SIDES,
};

struct PathBuildTrapezoid {
    Coord2d high;  // the points that end it above and below
    Coord2d low;
    f64 topX[SIDES];  // endless without a wall
    f64 bottomX[SIDES];
    u32 walls[SIDES];          // of the pieces; PATH_ABSENT: none
    bool isPortalShut[SIDES];  // its wall is no portal here, whatever the piece says
    u32 above[2];              // the left one first
    u32 below[2];
    u32 leaf;  // its node
    bool isDead;
};

struct PathBuildNode {
    PathNodeKind kind;
    Coord2d start;  // or the point
    Coord2d end;
    u32 children[2];  // of a line left and right; of a point above and below
    u32 trapezoid;    // of a leaf
};

class PathTrapezoids {
public:
    PathTrapezoids();
    // A part of a segment that crosses nothing, and the segment that it was cut from. False: the plane is broken.
    bool Insert(const PathSegment & piece, const PathSegment & line);
    u32 Find(const Coord2d & point) const;  // PATH_ABSENT: it was removed
    void Split(u32 trapezoid, const Coord2d & point, u32 * upper, u32 * lower);
    u32 GetPortal(const PathBuildTrapezoid & trapezoid, PathBuildSide side) const;

    TArray<PathBuildTrapezoid> trapezoids;
    TArray<PathBuildNode> nodes;  // the first one is the root
    TArray<PathSegment> pieces;

private:
    struct Run {  // what a piece cuts, from below
        u32 previous;
        u32 parts[SIDES];
    };

    u32 AddTrapezoid(const PathBuildTrapezoid & trapezoid);
    f64 WallX(u32 wall, PathBuildSide side, const Coord2d & point) const;
    void Measure(PathBuildTrapezoid * trapezoid) const;
    void Replace(u32 (PathBuildTrapezoid::*links)[2], u32 trapezoid, u32 previous, u32 first, u32 second);

    bool CrossesTop(const PathSegment & piece, const PathBuildTrapezoid & trapezoid) const;
    bool CrossesBottom(const PathSegment & piece, const PathBuildTrapezoid & trapezoid) const;
    bool HoldsStart(const PathSegment & piece, const PathBuildTrapezoid & trapezoid) const;
    u32 Step(const PathSegment & piece, u32 from, bool isUpward) const;

    u32 FindUpperEnd(const PathSegment & piece) const;
    u32 FindLowerEnd(const PathSegment & piece) const;
    bool CollectRun(const PathSegment & piece, u32 lowest);
    void CutRun(u32 wall);
    void LinkRun();
    void LinkEnd(const Run & run, bool isTop);
    void GrowTree(const PathSegment & line);
    bool Join(u32 lower, u32 upper);

    TArray<Run> m_run;
    bool m_isBroken = false;
};
