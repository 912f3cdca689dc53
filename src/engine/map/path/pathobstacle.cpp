#include "engine/map/path/pathobstacle.h"
#include "base/rtl/hash.h"
#include "engine/map/path/pathint.h"
#include "engine/services/gridwalk.h"
#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

constexpr f32 CELL = 1024;
constexpr f32 MARGIN = 100;  // who comes this near a cell finds what stands in the next one
constexpr f32 FARTHEST = 1e6f;

static u32 CellCount(f32 side) { return std::max(1u, MathCeilToUnsigned(side / CELL)); }

// The cells that a square around an obstacle reaches; false: none.
static bool FindCells(const PathObstacleGrid & grid, const Rect2f & rect, const PathObstacle & obstacle,
                      GrRectu * cells) {
    const f32 reach = obstacle.radius + MARGIN;
    const f32 x0 = std::max(obstacle.x - reach, rect.x0), x1 = std::min(obstacle.x + reach, rect.x1);
    const f32 y0 = std::max(obstacle.y - reach, rect.y0), y1 = std::min(obstacle.y + reach, rect.y1);
    if (!(x0 < x1 && y0 < y1)) return false;
    cells->x0 = MathFloorToUnsigned((x0 - rect.x0) / CELL);
    cells->y0 = MathFloorToUnsigned((rect.y1 - y1) / CELL);
    cells->x1 = std::min(grid.columns, MathFloorToUnsigned((x1 - rect.x0) / CELL) + 1);
    cells->y1 = std::min(grid.rows, MathFloorToUnsigned((rect.y1 - y0) / CELL) + 1);
    return true;
}

bool PathObstaclesBuild(const Rect2f & mapRect, const TArray<PathObstacle> & obstacles,
                        PathObstacleGrid * grid) {
    constexpr u32 MOST = 0xFFFF, MOST_IN_CELL = 0xFF;  // in the file
    struct Entry {
        u32 cell;
        u32 obstacle;
    };
    grid->columns = CellCount(mapRect.x1 - mapRect.x0);
    grid->rows = CellCount(mapRect.y1 - mapRect.y0);
    grid->cells.Clear();
    grid->cells.SetCountZero(grid->columns * grid->rows);
    TArray<Entry> entries;
    for (u32 i = 0; i < obstacles.Count(); ++i) {
        GrRectu cells;
        if (!(obstacles[i].radius > 0) || !FindCells(*grid, mapRect, obstacles[i], &cells)) continue;
        for (u32 y = cells.y0; y < cells.y1; ++y)
            for (u32 x = cells.x0; x < cells.x1; ++x) entries.Add({y * grid->columns + x, i});
    }

    // The thickest get their places first, and equal ones by chance: else one end of the map would have none.
    const auto order = [&](const Entry & entry) {
        return std::pair(-obstacles[entry.obstacle].radius, HashU32(entry.obstacle));
    };
    std::sort(entries.begin(), entries.end(),
              [&](const Entry & a, const Entry & b) { return order(a) < order(b); });
    u32 kept = 0;
    for (const Entry & entry : entries) {
        u32 & count = grid->cells[entry.cell].count;
        if (kept == MOST || count == MOST_IN_CELL) continue;
        ++count;
        entries[kept++] = entry;
    }
    const bool isWhole = kept == entries.Count();
    entries.SetCount(kept);

    std::sort(entries.begin(), entries.end(), [](const Entry & a, const Entry & b) {
        return std::pair(a.cell, a.obstacle) < std::pair(b.cell, b.obstacle);
    });
    grid->obstacles.Clear();
    for (const Entry & entry : entries) grid->obstacles.Add(obstacles[entry.obstacle]);
    u32 first = 0;
    for (PathObstacleCell & cell : grid->cells) cell.first = std::exchange(first, first + cell.count);
    return isWhole;
}

bool PathObstaclesWrite(const PathObstacleGrid & grid, TArray<u8> * output) {
    MsWrite(output, static_cast<u16>(grid.columns));
    MsWrite(output, static_cast<u16>(grid.rows));
    MsWrite(output, static_cast<u16>(grid.obstacles.Count()));
    for (const PathObstacleCell & cell : grid.cells) {
        MsWrite(output, static_cast<u8>(cell.count));
        MsWrite(output, static_cast<u16>(cell.first));
    }
    for (const PathObstacle & each : grid.obstacles) MsWrite(output, each);
    return true;
}

bool PathObstaclesRead(MsReader data, PathObstacleGrid * grid) {
    constexpr u32 CELL_BYTES = 3;
    grid->columns = data.Get<u16>();
    grid->rows = data.Get<u16>();
    const u32 count = data.Get<u16>();
    const u64 cellCount = u64{grid->columns} * grid->rows;
    if (cellCount * CELL_BYTES > data.Left()) return data.Fail();
    grid->cells.SetCount(static_cast<u32>(cellCount));
    for (PathObstacleCell & cell : grid->cells) {
        cell.count = data.Get<u8>();
        cell.first = data.Get<u16>();
        if (cell.first + cell.count > count) return data.Fail();
    }
    if (!data.GetArray(&grid->obstacles, count)) return false;
    for (const PathObstacle & each : grid->obstacles) {
        const bool isSane = std::abs(each.x) < FARTHEST && std::abs(each.y) < FARTHEST;
        if (!isSane || !(each.radius >= 0 && each.radius < FARTHEST)) return data.Fail();
    }
    return true;
}

bool PathObstaclesContain(const PathObstacleGrid & grid, const Rect2f & mapRect, const Coord2f & point) {
    if (!(point.x > mapRect.x0 && point.x < mapRect.x1 && point.y > mapRect.y0 && point.y < mapRect.y1))
        return false;
    const u32 x = MathFloorToUnsigned((point.x - mapRect.x0) / CELL);
    const u32 y = MathFloorToUnsigned((mapRect.y1 - point.y) / CELL);
    if (x >= grid.columns || y >= grid.rows) return false;
    const PathObstacleCell & cell = grid.cells[y * grid.columns + x];
    for (u32 i = cell.first; i < cell.first + cell.count; ++i) {
        const PathObstacle & each = grid.obstacles[i];
        const f32 dx = each.x - point.x, dy = each.y - point.y;
        if (each.radius * each.radius > dx * dx + dy * dy) return true;
    }
    return false;
}

// Seconds until two circles touch that are `reach` apart at the centres then; infinity: never.
static f32 TimeToTouch(const Coord2f & fromCentre, const Coord2f & velocity, f32 reach) {
    constexpr f32 NEVER = std::numeric_limits<f32>::infinity();
    const f32 along = fromCentre.x * velocity.x + fromCentre.y * velocity.y;
    const f32 rest = fromCentre.x * fromCentre.x + fromCentre.y * fromCentre.y - reach * reach;
    if (along >= 0) return NEVER;
    if (rest < 0) return 0;
    const f32 speedSq = velocity.x * velocity.x + velocity.y * velocity.y;
    const f32 inner = along * along - speedSq * rest;
    return inner > 0 ? std::max(0.0f, (-along - std::sqrt(inner)) / speedSq) : NEVER;
}

f32 PathQueryObstacle(const PathState * path, const MapPos & from, const Coord2f & velocity, f32 radius,
                      const Rect2f & search, Coord2f * centre, f32 * obstacleRadius) {
    constexpr f32 NEVER = std::numeric_limits<f32>::infinity();
    *centre = {NEVER, NEVER};
    *obstacleRadius = 0;
    const PathObstacleGrid & grid = path->obstacles;
    GridWalk walk;
    GridWalkInit(&walk, path->params.rect, CELL);
    if (!(velocity.x || velocity.y) || !GridWalkBeginClipped(&walk, {from.x, from.y}, velocity, search))
        return NEVER;
    do {
        if (walk.column >= grid.columns || walk.row >= grid.rows) continue;
        const PathObstacleCell & cell = grid.cells[walk.row * grid.columns + walk.column];
        f32 least = NEVER;
        for (u32 i = cell.first; i < cell.first + cell.count; ++i) {
            const PathObstacle & each = grid.obstacles[i];
            const f32 time = TimeToTouch({from.x - each.x, from.y - each.y}, velocity, radius + each.radius);
            if (!(time < least)) continue;
            least = time;
            *centre = {each.x, each.y};
            *obstacleRadius = each.radius;
            if (time == 0) return 0;
        }
        if (least < NEVER) return least;
    } while (GridWalkNext(&walk));
    return NEVER;
}
