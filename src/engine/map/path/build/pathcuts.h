// pathcuts.h - where a new outline crosses those before it, and where it lies on one of them.
//
// A tree of lines: each divides the area that it lies in. A new segment goes down into the areas that it reaches, so
// it meets only those near it. It is stored whole in each of them.
#pragma once
#include "engine/map/path/build/pathbuild.h"

struct PathCut {
    f64 t;  // along the segment
    // The same for all that meet there, and exactly on a level line: no one slips through between.
    Coord2d point;
    bool isCovered;  // from here to the next cut an earlier one lies there already
};

class PathCutter {
public:
    // Gives the cuts in order, from the first place that is new to the last, and what lies between them. False:
    // nothing of the segment is new.
    bool Insert(const PathSegment & segment, PathSegment * trimmed, TArray<PathCut> * cuts);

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
    // True: both sides matter.
    bool Meet(const PathSegment & segment, const Node & node, TArray<PathCut> * cuts);
    void AddRange(f64 low, f64 high);

    TArray<Node> m_nodes;
    TArray<Range> m_covered;  // of the present segment; apart, in order
    TArray<u32> m_slots;      // node * 2 + side: empty places that it reached
    TArray<u32> m_stack;
};
