// gridwalk.h - visits the cells of a grid that a line crosses, in their order.
//
//     GridWalk walk;
//     GridWalkInit(&walk, mapRect, 96);
//     if (GridWalkBegin(&walk, from, to)) {
//         do Visit(walk.column, walk.row);
//         while (GridWalkNext(&walk));
//     }
//
// Rows count from y1 downwards, as in maps. If a line runs exactly through the corner of four cells, one of the two
// cells that it only touches is visited, too, so that each step leads to an adjacent cell.
#pragma once
#include "base/rtl/rtlmath.h"

struct GridWalk {
    u32 column;
    u32 row;
    Coord2f point;        // point at which the line enters this cell, or starts in it
    Coord2f direction;    // unit vector; zero for a line of length 0
    f32 remainingLength;  // length of the rest of the line, starting at `point`

    // Internal state.
    Rect2f rect;
    f32 cellSize;
    u32 cellLimits[2][2];  // for columns and rows: the first one, and the end
    f64 startCell[2];      // start of the line, in cells from the corner (x0, y1), rows downwards
    f64 cellsPerUnit[2];   // cells per world unit of the line
    f64 endDistance;       // length of the line, in world units
    f64 nextDistances[2];  // distance along the line to the next column and to the next row
};

void GridWalkInit(GridWalk * walk, const Rect2f & rect, f32 cellSize);
// Both return false if the line does not cross any cell. Otherwise, `walk` is at the first one.
bool GridWalkBegin(GridWalk * walk, const Coord2f & from, const Coord2f & to);
// An infinite line, limited to the cells that overlap the clip rectangle.
bool GridWalkBeginClipped(GridWalk * walk, const Coord2f & start, const Coord2f & direction,
                          const Rect2f & clip);
bool GridWalkNext(GridWalk * walk);  // false: there are no more cells
Rect2f GridWalkCellRect(const GridWalk & walk);
