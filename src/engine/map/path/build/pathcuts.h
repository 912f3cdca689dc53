// pathcuts.h - finds where a new outline segment crosses earlier ones, or overlaps them.
//
// A BSP tree: each segment divides the area that contains it. A new segment descends into the areas that it touches,
// so it is only compared with segments near it. It is stored unsplit in each of them.
#pragma once
#include "engine/map/path/build/pathbuild.h"

struct PathCut {
    f64 t;  // fraction of the segment
    // Identical for all segments that meet there, and exactly on horizontal lines, so that no gaps remain.
    Coord2d point;
    // An earlier segment covers the part from here to the next cut. Set when all cuts are known.
    bool isCovered = false;
};

class PathCutter {
public:
    // Returns the cuts in order, from the start to the end of the part that is not covered, and the segment trimmed
    // to it. Returns false if the segment is completely covered.
    bool InsertSegment(const PathSegment & segment, PathSegment * trimmed, TArray<PathCut> * cuts);

private:
    struct Node {
        Coord2d start;
        Coord2d end;
        Coord2d vector;
        u32 children[2];
    };
    struct Range {
        f64 low;
        f64 high;
    };

    void FindCuts(const PathSegment & segment, TArray<PathCut> * cuts);
    // Returns true if both sides of the node are affected.
    bool AddCutsAtNode(const PathSegment & segment, const Node & node, TArray<PathCut> * cuts);
    void AddCoveredRange(f64 low, f64 high);

    TArray<Node> m_nodes;
    TArray<Range> m_coveredRanges;  // parts of the current segment; sorted, without overlaps
    TArray<u32> m_freeChildren;     // node * 2 + side, for empty children that the segment reaches
    TArray<u32> m_stack;
};
