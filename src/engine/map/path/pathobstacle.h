// pathobstacle.h - round obstacles such as trees and rocks, in a coarse grid.
//
// Paths lead through them: moving agents query the next obstacle and avoid it.
#pragma once
#include "engine/map/mapint.h"

struct PathObstacle {  // layout of the file
    f32 x;
    f32 y;
    f32 radius;
};
struct PathObstacleCell {
    u32 firstObstacle;
    u32 obstacleCount;
};
struct PathObstacleGrid {
    u32 columns = 0;
    u32 rows = 0;  // row 0 is at the top
    TArray<PathObstacleCell> cells;
    TArray<PathObstacle> obstacles;  // grouped by cell; an obstacle near a border is in several cells
};

// Returns false if there are more obstacles than the file format supports. The smallest ones are missing then.
bool PathObstaclesBuild(const Rect2f & mapRect, const TArray<PathObstacle> & obstacles,
                        PathObstacleGrid * grid);
bool PathObstaclesWrite(const PathObstacleGrid & grid, TArray<u8> * output);
bool PathObstaclesRead(MsReader data, PathObstacleGrid * grid);  // false: damaged

bool PathObstaclesContain(const PathObstacleGrid & grid, const Rect2f & mapRect, const Coord2f & point);
