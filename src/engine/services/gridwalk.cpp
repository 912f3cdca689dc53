/*
 * Follows a line through a grid by comparing the distances to the next column border and the next
 * row border, and crossing the nearer one. The two begin functions set different cell limits and
 * lengths; BeginWalk then clips the line and finds its first cell. GridWalkNext continues from
 * that state, so GridWalkInit and a successful begin must come first. Distances are in world
 * units, positions in cells.
 */
#include "engine/services/gridwalk.h"
#include <algorithm>
#include <cmath>
#include <limits>

static constexpr f64 INF = std::numeric_limits<f64>::infinity();

void GridWalkInit(GridWalk * walk, const Rect2f & rect, f32 cellSize) {
    *walk = {};
    walk->rect = rect;
    walk->cellSize = cellSize;
}

// A partial cell counts: 250 units with cells of 96 give 2.6, so 3 cells. Empty, reversed, NaN or
// too large ranges give 0.
static u32 CountCells(f32 from, f32 to, f32 cellSize) {
    const f64 cells = std::ceil((f64{to} - from) / cellSize);
    return cells > 0 && cells < 0x7FFFFFFF ? static_cast<u32>(cells) : 0;
}

// Reduces the interval of the line to the part between two borders.
static void ClipToRange(f64 start, f64 step, f64 low, f64 high, f64 * entryDistance, f64 * exitDistance) {
    // A line parallel to the borders never crosses them. It is inside for its whole length, or an
    // exit of -INF makes the interval empty.
    if (!step) {
        if (!(start >= low && start <= high)) *exitDistance = -INF;
        return;
    }
    // For start 2.5, step -0.5 and the range 0 to 4, the distances are 5 and -3, so min and max
    // must sort them.
    const f64 lowDistance = (low - start) / step, highDistance = (high - start) / step;
    *entryDistance = std::max(*entryDistance, std::min(lowDistance, highDistance));
    *exitDistance = std::min(*exitDistance, std::max(lowDistance, highDistance));
}

static void SetPoint(GridWalk * walk, f64 distance) {
    // Computed from the start each time, so that rounding errors do not add up.
    const f32 x = static_cast<f32>(walk->startCell[0] + walk->cellsPerUnit[0] * distance);
    const f32 y = static_cast<f32>(walk->startCell[1] + walk->cellsPerUnit[1] * distance);
    walk->point = {walk->rect.x0 + x * walk->cellSize, walk->rect.y1 - y * walk->cellSize};
    walk->remainingLength = static_cast<f32>(walk->endDistance - distance);
}

// delta: from the start to the end; if `end` is INF, a direction of any length.
static bool BeginWalk(GridWalk * walk, const Coord2f & from, const Coord2f & delta, f64 end) {
    const f64 length = std::hypot(f64{delta.x}, f64{delta.y});
    if (!std::isfinite(length) || !(walk->cellSize > 0)) return false;
    const f64 unitDirection[2] = {length ? delta.x / length : 0, length ? delta.y / length : 0};
    walk->direction = {static_cast<f32>(unitDirection[0]), static_cast<f32>(unitDirection[1])};
    walk->startCell[0] = (f64{from.x} - walk->rect.x0) / walk->cellSize;
    walk->startCell[1] = (f64{walk->rect.y1} - from.y) / walk->cellSize;
    walk->cellsPerUnit[0] = unitDirection[0] / walk->cellSize;
    walk->cellsPerUnit[1] = -unitDirection[1] / walk->cellSize;
    walk->endDistance = end;

    f64 entry = 0, exit = end;
    for (u32 axis = 0; axis < 2; ++axis)
        ClipToRange(walk->startCell[axis], walk->cellsPerUnit[axis], walk->cellLimits[axis][0],
                    walk->cellLimits[axis][1], &entry, &exit);
    if (!(entry <= exit)) return false;
    u32 cell[2];
    for (u32 axis = 0; axis < 2; ++axis) {
        // A line touching the border of an empty range passes the test above, but leaves no valid
        // bounds for the clamp below.
        if (walk->cellLimits[axis][0] >= walk->cellLimits[axis][1]) return false;
        // A line that enters 4 columns at their right border gets 4 here, which the clamp turns
        // into 3.
        const f64 coord = std::floor(walk->startCell[axis] + walk->cellsPerUnit[axis] * entry);
        cell[axis] = static_cast<u32>(
            std::clamp<f64>(coord, walk->cellLimits[axis][0], walk->cellLimits[axis][1] - 1));
        // From 1.25 with 0.01 cells per unit, the border at 2 is 75 units away. With -0.01, it is
        // the border at 1, 25 units away.
        const f64 border = cell[axis] + (walk->cellsPerUnit[axis] > 0 ? 1.0 : 0.0);
        walk->nextDistances[axis] =
            walk->cellsPerUnit[axis] ? (border - walk->startCell[axis]) / walk->cellsPerUnit[axis] : INF;
    }
    walk->column = cell[0];
    walk->row = cell[1];
    SetPoint(walk, entry);
    return true;
}

bool GridWalkBegin(GridWalk * walk, const Coord2f & from, const Coord2f & to) {
    const Coord2f delta = {to.x - from.x, to.y - from.y};
    // Limits: for columns and rows, the first one and the end.
    walk->cellLimits[0][0] = walk->cellLimits[1][0] = 0;
    walk->cellLimits[0][1] = CountCells(walk->rect.x0, walk->rect.x1, walk->cellSize);
    walk->cellLimits[1][1] = CountCells(walk->rect.y0, walk->rect.y1, walk->cellSize);
    return BeginWalk(walk, from, delta, std::hypot(f64{delta.x}, f64{delta.y}));
}

bool GridWalkBeginClipped(GridWalk * walk, const Coord2f & start, const Coord2f & direction,
                          const Rect2f & clip) {
    const Rect2f & rect = walk->rect;
    // With cells of 96, a size of 960 and a clip from 100 to 300, the limits are 1 and 4. A clip
    // beyond the grid gives two equal limits, so no cells.
    const auto setLimits = [&](f32 low, f32 high, f32 size, u32(&limits)[2]) {
        limits[1] = std::min(CountCells(0, size, walk->cellSize), CountCells(0, high, walk->cellSize));
        limits[0] =
            low > 0 ? static_cast<u32>(std::min<f64>(std::floor(f64{low} / walk->cellSize), limits[1])) : 0;
    };
    setLimits(clip.x0 - rect.x0, clip.x1 - rect.x0, rect.x1 - rect.x0, walk->cellLimits[0]);
    setLimits(rect.y1 - clip.y1, rect.y1 - clip.y0, rect.y1 - rect.y0, walk->cellLimits[1]);
    return BeginWalk(walk, start, direction, INF);
}

bool GridWalkNext(GridWalk * walk) {
    // At a corner both distances are equal: the column changes first, and the next call changes
    // the row at the same point.
    const u32 axis = walk->nextDistances[0] <= walk->nextDistances[1] ? 0 : 1;
    const f64 distance = walk->nextDistances[axis];
    // INF needs its own test, because an endless line without a direction would pass the first
    // one.
    if (!(distance <= walk->endDistance) || distance == INF) return false;
    u32 & cell = axis ? walk->row : walk->column;
    const bool isIncreasing = walk->cellsPerUnit[axis] > 0;
    // Tested before the change, so that a cell at limit 0 cannot wrap around and a failed call
    // leaves the walk as it was.
    if (isIncreasing ? cell + 1 >= walk->cellLimits[axis][1] : cell <= walk->cellLimits[axis][0])
        return false;
    cell += isIncreasing ? 1 : ~0u;
    const f64 border = cell + (isIncreasing ? 1.0 : 0.0);
    walk->nextDistances[axis] = (border - walk->startCell[axis]) / walk->cellsPerUnit[axis];
    SetPoint(walk, distance);
    return true;
}

Rect2f GridWalkCellRect(const GridWalk & walk) {
    const f32 size = walk.cellSize;
    const f32 x0 = walk.rect.x0 + static_cast<f32>(walk.column) * size;
    const f32 y1 = walk.rect.y1 - static_cast<f32>(walk.row) * size;
    return {x0, y1 - size, x0 + size, y1};
}
