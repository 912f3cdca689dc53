// pathobstacle.h - round things that one walks into: trees and rocks, in cells of a coarse grid.
//
// They are no walls: ways lead through them, and who walks asks for what he is about to meet.
#pragma once
#include "engine/map/mapint.h"

struct PathObstacle {  // stored as it is
    f32 x;
    f32 y;
    f32 radius;
};
struct PathObstacleCell {
    u32 first;
    u32 count;
};
struct PathObstacleGrid {
    u32 columns = 0;
    u32 rows = 0;  // from the top
    TArray<PathObstacleCell> cells;
    TArray<PathObstacle> obstacles;  // those of a cell lie together; one may be there for several
};

// False: the file has no room for all, and the thinnest are missing.
bool PathObstaclesBuild(const Rect2f & mapRect, const TArray<PathObstacle> & obstacles,
                        PathObstacleGrid * grid);
bool PathObstaclesWrite(const PathObstacleGrid & grid, TArray<u8> * output);
bool PathObstaclesRead(MsReader data, PathObstacleGrid * grid);  // false: damaged

bool PathObstaclesContain(const PathObstacleGrid & grid, const Rect2f & mapRect, const Coord2f & point);
