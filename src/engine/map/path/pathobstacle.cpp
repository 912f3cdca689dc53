/*
 * Distributes round obstacles over square cells, stores and loads the result, and finds the
 * obstacle that covers a point or that a moving circle hits. Building copies an obstacle into each
 * cell near it, so that a query has to look just at the cells it passes. Cells refer to contiguous
 * ranges of the obstacle array, and rows count downwards from the upper edge of the map. The grid
 * does not store its rectangle, so queries must use the one it was built with.
 */
#include "engine/map/path/pathobstacle.h"
#include "base/rtl/hash.h"
#include "engine/map/path/pathint.h"
#include "engine/services/gridwalk.h"
#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

constexpr f32 CELL_SIZE = 1024;
// A query with a radius above this value can miss obstacles that are not listed in the cells on
// its way.
constexpr f32 MARGIN = 100;  // queries find obstacles in neighbouring cells up to this distance
constexpr f32 MAX_COORD = 1e6f;

// A partly covered cell counts as a whole one: a side of 2500 gives 3 cells. The minimum of 1
// keeps the grid from being empty on a tiny map.
static u32 GetCellCount(f32 side) { return std::max(1u, MathCeilToUnsigned(side / CELL_SIZE)); }

// Finds the cells near an obstacle. Returns false if there are none.
static bool FindCoveredCells(const PathObstacleGrid & grid, const Rect2f & rect,
                             const PathObstacle & obstacle, GrRectu * cells) {
    const f32 radius = obstacle.radius + MARGIN;
    const f32 x0 = std::max(obstacle.x - radius, rect.x0), x1 = std::min(obstacle.x + radius, rect.x1);
    const f32 y0 = std::max(obstacle.y - radius, rect.y0), y1 = std::min(obstacle.y + radius, rect.y1);
    // Must come before the conversions to unsigned, because outside the map the differences could
    // be negative.
    if (!(x0 < x1 && y0 < y1)) return false;
    // The ranges exclude their ends. With rect.x0 = 0, an obstacle at x = 1000 with radius 50
    // reaches from 850 to 1150, which gives columns 0 and 1, so x1 is 2. An obstacle that touches
    // the right or lower border of the map would get one cell too many without the std::min.
    cells->x0 = MathFloorToUnsigned((x0 - rect.x0) / CELL_SIZE);
    cells->y0 = MathFloorToUnsigned((rect.y1 - y1) / CELL_SIZE);
    cells->x1 = std::min(grid.columns, MathFloorToUnsigned((x1 - rect.x0) / CELL_SIZE) + 1);
    cells->y1 = std::min(grid.rows, MathFloorToUnsigned((rect.y1 - y0) / CELL_SIZE) + 1);
    return true;
}

bool PathObstaclesBuild(const Rect2f & mapRect, const TArray<PathObstacle> & obstacles,
                        PathObstacleGrid * grid) {
    constexpr u32 MAX_OBSTACLES = 0xFFFF, MAX_PER_CELL = 0xFF;  // limits of the file format
    struct Entry {
        u32 cell;
        u32 obstacle;
    };
    grid->columns = GetCellCount(mapRect.x1 - mapRect.x0);
    grid->rows = GetCellCount(mapRect.y1 - mapRect.y0);
    grid->cells.Clear();
    grid->cells.SetCountZero(grid->columns * grid->rows);
    TArray<Entry> entries;
    for (u32 i = 0; i < obstacles.Count(); ++i) {
        GrRectu cells;
        if (!(obstacles[i].radius > 0) || !FindCoveredCells(*grid, mapRect, obstacles[i], &cells)) continue;
        for (u32 y = cells.y0; y < cells.y1; ++y)
            for (u32 x = cells.x0; x < cells.x1; ++x) entries.Add({y * grid->columns + x, i});
    }

    // If there are too many, keep the largest ones. Ties are broken by hash, to distribute them over the map.
    const auto priority = [&](const Entry & entry) {
        // The negated radius makes the ascending sort put the largest obstacles first.
        return std::pair(-obstacles[entry.obstacle].radius, HashU32(entry.obstacle));
    };
    std::sort(entries.begin(), entries.end(),
              [&](const Entry & a, const Entry & b) { return priority(a) < priority(b); });
    u32 keptCount = 0;
    // Compacts the array in place. keptCount cannot overtake the entry being read, so no unread
    // entry is overwritten. A full cell skips its further entries while other cells still accept
    // theirs.
    for (const Entry & entry : entries) {
        u32 & count = grid->cells[entry.cell].obstacleCount;
        if (keptCount == MAX_OBSTACLES || count == MAX_PER_CELL) continue;
        ++count;
        entries[keptCount++] = entry;
    }
    const bool isComplete = keptCount == entries.Count();
    entries.SetCount(keptCount);

    // Brings the entries of each cell together, as firstObstacle and obstacleCount describe one
    // contiguous range. The index as second key makes the order reproducible.
    std::sort(entries.begin(), entries.end(), [](const Entry & a, const Entry & b) {
        return std::pair(a.cell, a.obstacle) < std::pair(b.cell, b.obstacle);
    });
    grid->obstacles.Clear();
    for (const Entry & entry : entries) grid->obstacles.Add(obstacles[entry.obstacle]);
    // Running sum of the counts: cells with 2, 0 and 3 obstacles begin at 0, 2 and 2.
    u32 next = 0;
    for (PathObstacleCell & cell : grid->cells)
        cell.firstObstacle = std::exchange(next, next + cell.obstacleCount);
    return isComplete;
}

// The order and widths must match PathObstaclesRead. The obstacle counts fit because
// PathObstaclesBuild limits them to 255 per cell and 65535 in total; columns and rows must stay
// below 65536.
bool PathObstaclesWrite(const PathObstacleGrid & grid, TArray<u8> * output) {
    MsWrite(output, static_cast<u16>(grid.columns));
    MsWrite(output, static_cast<u16>(grid.rows));
    MsWrite(output, static_cast<u16>(grid.obstacles.Count()));
    for (const PathObstacleCell & cell : grid.cells) {
        MsWrite(output, static_cast<u8>(cell.obstacleCount));
        MsWrite(output, static_cast<u16>(cell.firstObstacle));
    }
    for (const PathObstacle & obstacle : grid.obstacles) MsWrite(output, obstacle);
    return true;
}

bool PathObstaclesRead(MsReader data, PathObstacleGrid * grid) {
    constexpr u32 CELL_BYTES = 3;
    grid->columns = data.Get<u16>();
    grid->rows = data.Get<u16>();
    const u32 totalCount = data.Get<u16>();
    // 65535 * 65535 cells still fit into 32 bits, but three times as many bytes do not, hence u64.
    // Comparing with the remaining bytes first keeps a damaged header from causing a huge
    // allocation.
    const u64 cellCount = u64{grid->columns} * grid->rows;
    if (cellCount * CELL_BYTES > data.RemainingBytes()) return data.Fail();
    grid->cells.SetCount(static_cast<u32>(cellCount));
    for (PathObstacleCell & cell : grid->cells) {
        cell.obstacleCount = data.Get<u8>();
        cell.firstObstacle = data.Get<u16>();
        // The queries index grid.obstacles without a check of their own and rely on this one.
        if (cell.firstObstacle + cell.obstacleCount > totalCount) return data.Fail();
    }
    if (!data.GetArray(&grid->obstacles, totalCount)) return false;
    for (const PathObstacle & obstacle : grid->obstacles) {
        // Written so that NaN fails the comparisons and is rejected too.
        const bool isValidPosition = std::abs(obstacle.x) < MAX_COORD && std::abs(obstacle.y) < MAX_COORD;
        if (!isValidPosition || !(obstacle.radius >= 0 && obstacle.radius < MAX_COORD)) return data.Fail();
    }
    return true;
}

bool PathObstaclesContain(const PathObstacleGrid & grid, const Rect2f & mapRect, const Coord2f & point) {
    if (!(point.x > mapRect.x0 && point.x < mapRect.x1 && point.y > mapRect.y0 && point.y < mapRect.y1))
        return false;
    const u32 x = MathFloorToUnsigned((point.x - mapRect.x0) / CELL_SIZE);
    const u32 y = MathFloorToUnsigned((mapRect.y1 - point.y) / CELL_SIZE);
    if (x >= grid.columns || y >= grid.rows) return false;
    const PathObstacleCell & cell = grid.cells[y * grid.columns + x];
    for (u32 i = cell.firstObstacle; i < cell.firstObstacle + cell.obstacleCount; ++i) {
        const PathObstacle & obstacle = grid.obstacles[i];
        const f32 dx = obstacle.x - point.x, dy = obstacle.y - point.y;
        // A point exactly on the circle is not contained.
        if (obstacle.radius * obstacle.radius > dx * dx + dy * dy) return true;
    }
    return false;
}

// Seconds until the distance between two centres is `radius`; infinity: never.
static f32 GetCollisionTime(const Coord2f & relativePosition, const Coord2f & velocity, f32 radius) {
    constexpr f32 INF = std::numeric_limits<f32>::infinity();
    // Solves |position + velocity * t| = radius for the earlier t. Example: position (-10, 0),
    // velocity (2, 0) and radius 4 give -20, a gapSq of 84 and a discriminant of 400 - 4 * 84 =
    // 64, so t = (20 - 8) / 4 = 3.
    const f32 positionDotVelocity = relativePosition.x * velocity.x + relativePosition.y * velocity.y;
    const f32 gapSq =
        relativePosition.x * relativePosition.x + relativePosition.y * relativePosition.y - radius * radius;
    // Comes before the overlap test, so that an agent inside an obstacle can leave it. It also
    // catches a zero velocity, which would divide by zero below.
    if (positionDotVelocity >= 0) return INF;  // moving away
    if (gapSq < 0) return 0;                   // already overlapping
    const f32 speedSq = velocity.x * velocity.x + velocity.y * velocity.y;
    const f32 discriminant = positionDotVelocity * positionDotVelocity - speedSq * gapSq;
    return discriminant > 0 ? std::max(0.0f, (-positionDotVelocity - std::sqrt(discriminant)) / speedSq)
                            : INF;
}

f32 PathQueryObstacle(const PathState * path, const MapPos & from, const Coord2f & velocity, f32 radius,
                      const Rect2f & searchRect, Coord2f * centre, f32 * obstacleRadius) {
    constexpr f32 INF = std::numeric_limits<f32>::infinity();
    *centre = {INF, INF};
    *obstacleRadius = 0;
    const PathObstacleGrid & grid = path->obstacles;
    GridWalk walk;
    GridWalkInit(&walk, path->params.rect, CELL_SIZE);
    if (!(velocity.x || velocity.y) || !GridWalkBeginClipped(&walk, {from.x, from.y}, velocity, searchRect))
        return INF;
    do {
        // In a do-while loop, continue jumps to the condition, so the walk still advances.
        if (walk.column >= grid.columns || walk.row >= grid.rows) continue;
        const PathObstacleCell & cell = grid.cells[walk.row * grid.columns + walk.column];
        f32 minTime = INF;
        for (u32 i = cell.firstObstacle; i < cell.firstObstacle + cell.obstacleCount; ++i) {
            const PathObstacle & obstacle = grid.obstacles[i];
            const f32 time = GetCollisionTime({from.x - obstacle.x, from.y - obstacle.y}, velocity,
                                              radius + obstacle.radius);
            if (!(time < minTime)) continue;
            minTime = time;
            *centre = {obstacle.x, obstacle.y};
            *obstacleRadius = obstacle.radius;
            if (time == 0) return 0;
        }
        // Cells are visited in the order of the walk, so the first one with a hit ends it. Times
        // are compared just within that cell.
        if (minTime < INF) return minTime;
    } while (GridWalkNext(&walk));
    return INF;
}
