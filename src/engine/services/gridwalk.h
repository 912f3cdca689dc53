// gridwalk.h - which cells of a grid a line crosses, in the order in which it does.
//
//     GridWalk walk;
//     GridWalkInit(&walk, mapRect, 96);
//     if (GridWalkBegin(&walk, from, to)) {
//         do Visit(walk.column, walk.row);
//         while (GridWalkNext(&walk));
//     }
//
// Rows count from y1 down, as those of maps do. Where a line runs through the corner of four cells, one of the two
// that it only touches is visited too, so that each step leads to a neighbour.
#pragma once
#include "base/rtl/rtlmath.h"

struct GridWalk {
    u32 column;
    u32 row;
    Coord2f point;      // where the line enters this cell, or begins in it
    Coord2f direction;  // of length 1; zero for a line without a length
    f32 length;         // of what is left of the line, from the point on

    // For the walker
    Rect2f rect;
    f32 cellSize;
    u32 limits[2][2];  // columns and rows that it may visit; the last ones outside
    f64 start[2];      // the line in cells from the corner (x0, y1), rows down
    f64 step[2];       // ... for a unit of its length
    f64 end;           // units
    f64 next[2];       // units to the next column and the next row
};

void GridWalkInit(GridWalk * walk, const Rect2f & rect, f32 cellSize);
// Both give false when the line meets no cell; else the walk stands on the first one.
bool GridWalkBegin(GridWalk * walk, const Coord2f & from, const Coord2f & to);
// An endless line, on the cells that reach into the clip rectangle.
bool GridWalkBeginClipped(GridWalk * walk, const Coord2f & start, const Coord2f & direction,
                          const Rect2f & clip);
bool GridWalkNext(GridWalk * walk);  // false: that was the last one
Rect2f GridWalkCellRect(const GridWalk & walk);
