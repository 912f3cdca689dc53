/*
 * Stores entries in one linked list per cell, so that a query only looks at the cells it needs.
 * PartitionAdd converts a rectangle to a range of cells and creates a link for each of them. Each
 * link is in two lists, that of its cell and that of its entry, so an entry can be removed without
 * searching. PartitionCreate must succeed first; until then, there are 0 columns and the other
 * functions add and find nothing. PartitionFindVisibleCells prepares the list of cells for the
 * query template in the header.
 */
#include "engine/services/partition.h"
#include <bit>
#include <cmath>

static constexpr u32 MAX_SIDE = 255;

// Size of the map's visibility grids.
static constexpr u32 BLOCK_TILES = 32;
static constexpr u32 WINDOW_BLOCKS = 25;

// Without this, the cells would keep links to a destroyed entry.
PartitionEntry::~PartitionEntry() {
    if (partition) PartitionRemove(partition, this);
}

Partition::~Partition() { PartitionReset(this); }

bool PartitionCreate(Partition * partition, const Rect2f & rect, u32 tilesPerCell) {
    // Comes before the checks, so a failed call leaves an empty partition with 0 columns.
    PartitionReset(partition);
    if (!VERIFY(tilesPerCell >= 2 && tilesPerCell < 64 && MathIsPow2(tilesPerCell)) ||
        !VERIFY(!MathRectIsEmpty(rect)))
        return false;
    const f32 cellSize = static_cast<f32>(tilesPerCell) * PARTITION_TILE_SIZE;
    const f32 columns = std::ceil((rect.x1 - rect.x0) / cellSize);
    const f32 rows = std::ceil((rect.y1 - rect.y0) / cellSize);
    // Compared as floats, so that an infinite or NaN size is rejected before the conversion to
    // integers.
    if (!VERIFY(columns <= MAX_SIDE && rows <= MAX_SIDE)) return false;
    partition->rect = rect;
    partition->cellSize = cellSize;
    partition->columns = static_cast<u32>(columns);
    partition->rows = static_cast<u32>(rows);
    // 2 tiles give level 0, 16 give 3 and 32 give 4. PartitionFindVisibleCells reverses this with
    // a shift.
    partition->gridLevel = static_cast<u32>(std::bit_width(tilesPerCell)) - 2;
    partition->cells.SetCountZero(partition->columns * partition->rows);
    return true;
}

static void RemoveLinks(Partition * partition, PartitionEntry * entry) {
    for (PartitionLink * link = entry->links; link;) {
        PartitionLink * next = link->nextOfEntry;
        *link->pointerToThis = link->nextInCell;
        // The next link must now refer to the place that pointed to the removed one, be it the
        // cell or another link.
        if (link->nextInCell) link->nextInCell->pointerToThis = link->pointerToThis;
        MemPoolFree(&partition->linkPool, link);
        link = next;
    }
    entry->links = nullptr;
    entry->cells = {};
    // These numbers come from this partition's counter. Another partition could reach the same
    // number and would then skip the entry.
    for (u32 & query : entry->lastQueries) query = 0;
}

void PartitionRemove(Partition * partition, PartitionEntry * entry) {
    if (!entry->partition || !VERIFY(entry->partition == partition)) return;
    RemoveLinks(partition, entry);
    entry->partition = nullptr;
}

void PartitionClear(Partition * partition) {
    // `first` is the cell's own pointer. Removing the entry unlinks it from all its cells,
    // including this one, so `first` advances by itself.
    for (PartitionLink *& first : partition->cells) {
        while (first) PartitionRemove(partition, first->entry);
    }
}

void PartitionReset(Partition * partition) {
    // Must come before the pool is freed, because removing an entry still reads its links.
    PartitionClear(partition);
    MemPoolFreeAll(&partition->linkPool);
    partition->cells = {};
    partition->columns = partition->rows = 0;
}

PartitionRect PartitionGetCellRect(const Partition & partition, const Rect2f & rect) {
    const Rect2f & bounds = partition.rect;
    // NaN counts as outside.
    const bool isInside =
        rect.x0 < bounds.x1 && rect.x1 >= bounds.x0 && rect.y0 < bounds.y1 && rect.y1 >= bounds.y0;
    if (!partition.columns || !isInside || !MathRectIsValid(rect)) return {};
    // Clamping assigns parts outside the grid to the border cells. With cells of 192 and 5
    // columns, x from 100 to 400 gives 0 and 2, so the range is 0 to 3 with its exclusive end.
    const auto toCell = [&](f32 distance, u32 count) {
        return static_cast<u32>(std::clamp(distance / partition.cellSize, 0.0f, static_cast<f32>(count - 1)));
    };
    return {toCell(rect.x0 - bounds.x0, partition.columns), toCell(bounds.y1 - rect.y1, partition.rows),
            toCell(rect.x1 - bounds.x0, partition.columns) + 1,
            toCell(bounds.y1 - rect.y0, partition.rows) + 1};
}

// Links store the address of the cell's pointer, so the cell array must not be reallocated while
// it has links.
static void AddLink(Partition * partition, PartitionEntry * entry, PartitionLink ** firstInCell) {
    auto * link = static_cast<PartitionLink *>(MemPoolAlloc(&partition->linkPool, sizeof(PartitionLink)));
    *link = {entry->links, *firstInCell, firstInCell, entry};
    // The former first link now follows the new one. If it still referred to the cell, removing it
    // later would overwrite the start of the list.
    if (*firstInCell) (*firstInCell)->pointerToThis = &link->nextInCell;
    *firstInCell = link;
    entry->links = link;
}

void PartitionAdd(Partition * partition, PartitionEntry * entry, const Rect2f & rect) {
    if (!VERIFY(partition->columns)) return;
    const PartitionRect cells = PartitionGetCellRect(*partition, rect);
    // The partition is compared as well, since the same cell numbers mean another place in another
    // partition.
    if (entry->partition == partition && entry->cells == cells) return;
    if (entry->partition) PartitionRemove(entry->partition, entry);
    if (cells == PartitionRect{}) return;  // outside: no query finds it
    entry->partition = partition;
    entry->cells = cells;
    for (u32 y = cells.y0; y < cells.y1; ++y) {
        for (u32 x = cells.x0; x < cells.x1; ++x)
            AddLink(partition, entry, &partition->cells[y * partition->columns + x]);
    }
}

void PartitionUpdateCircle(Partition * partition, PartitionEntry * entry, const Coord2f & center,
                           f32 radius) {
    PartitionAdd(partition, entry,
                 {center.x - radius, center.y - radius, center.x + radius, center.y + radius});
}

// One axis of a query: the cells near the camera that are within the window, and the first cell of the window.
struct VisibleRange {
    // `end` is exclusive. If it is not above `first`, the range is empty.
    i32 first, end;
    i32 windowStart;
};

static VisibleRange FindVisibleRange(f32 eyeOffset, f32 gridLength, u32 cells, u32 cellsPerBlock,
                                     i32 firstBlock, u32 radius) {
    // NaN becomes 0.
    const f32 eyeTile = std::min(std::max(0.0f, eyeOffset), gridLength - 1) / PARTITION_TILE_SIZE;
    // With 16 tiles per cell, a block has 2 cells, so tile 100 is in cell 100 * 2 / 32 = 6. An eye
    // outside the map counts as being in the border cell.
    const i64 eyeCell = static_cast<u32>(eyeTile) * cellsPerBlock / BLOCK_TILES;
    // Signed 64-bit values let the window and the radius reach below 0 before the range is
    // limited. For cell 6, radius 10, 50 cells and a window from -20 to 30, the range is 0 to 16.
    const i64 windowStart = i64{firstBlock} * cellsPerBlock;
    return {static_cast<i32>(std::max({eyeCell - radius, windowStart, i64{0}})),
            static_cast<i32>(
                std::min({eyeCell + radius, windowStart + WINDOW_BLOCKS * cellsPerBlock, i64{cells}})),
            static_cast<i32>(windowStart)};
}

void PartitionFindVisibleCells(Partition * partition, const Coord2f & eye, u32 radius,
                               const PartitionGrids & grids) {
    partition->visibleCells.SetCount(0);
    if (!VERIFY(partition->columns)) return;
    const Rect2f & bounds = partition->rect;
    const u32 tilesPerCell = 2u << partition->gridLevel, cellsPerBlock = BLOCK_TILES / tilesPerCell;
    const VisibleRange columnRange =
        FindVisibleRange(eye.x - bounds.x0, bounds.x1 - bounds.x0, partition->columns, cellsPerBlock,
                         grids.firstBlock.x, radius);
    const VisibleRange rowRange = FindVisibleRange(bounds.y1 - eye.y, bounds.y1 - bounds.y0, partition->rows,
                                                   cellsPerBlock, grids.firstBlock.y, radius);
    // Each row of the grid starts with a new word: 50 cells take 2 words, 400 cells take 13.
    const u32 rowWords = (WINDOW_BLOCKS * cellsPerBlock + 31) / 32;
    for (i32 y = rowRange.first; y < rowRange.end; ++y) {
        const u32 rowStartWord = static_cast<u32>(y - rowRange.windowStart) * rowWords;
        for (i32 x = columnRange.first; x < columnRange.end; ++x) {
            // Bits count from the start of the window, not of the map: column 37 of the window is
            // bit 5 of the row's second word.
            const u32 column = static_cast<u32>(x - columnRange.windowStart),
                      word = rowStartWord + column / 32;
            u32 views = 0;
            // Bit i of the result is the cell's bit in grid i, which matches the PARTITION_VIEW
            // masks.
            for (u32 i = 0; i < PARTITION_VIEWS; ++i) views |= (grids.views[i][word] >> column % 32 & 1) << i;
            const u32 cell = static_cast<u32>(y) * partition->columns + static_cast<u32>(x);
            // Cells without entries are left out here, so the query does not have to go through
            // them.
            if (views && partition->cells[cell]) partition->visibleCells.Add({cell, views});
        }
    }
}
