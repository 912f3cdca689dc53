#include "engine/services/partition.h"
#include <bit>
#include <cmath>

static constexpr u32 MAX_SIDE = 255;

// The window of the map's visibility grids: whole blocks, twelve before the one that the eye is in.
static constexpr u32 BLOCK_TILES = 32;
static constexpr u32 WINDOW_BLOCKS = 25;
static constexpr i32 BLOCKS_BEFORE_EYE = 12;

PartitionEntry::~PartitionEntry() {
    if (partition) PartitionRemove(partition, this);
}

Partition::~Partition() { PartitionReset(this); }

bool PartitionCreate(Partition * partition, const Rect2f & rect, u32 tilesPerCell) {
    PartitionReset(partition);
    if (!VERIFY(tilesPerCell >= 2 && tilesPerCell < 64 && MathIsPow2(tilesPerCell)) ||
        !VERIFY(!MathRectIsEmpty(rect)))
        return false;
    const f32 cellSize = static_cast<f32>(tilesPerCell) * PARTITION_TILE;
    const f32 columns = std::ceil((rect.x1 - rect.x0) / cellSize);
    const f32 rows = std::ceil((rect.y1 - rect.y0) / cellSize);
    if (!VERIFY(columns <= MAX_SIDE && rows <= MAX_SIDE)) return false;
    partition->rect = rect;
    partition->cellSize = cellSize;
    partition->columns = static_cast<u32>(columns);
    partition->rows = static_cast<u32>(rows);
    partition->level = static_cast<u32>(std::bit_width(tilesPerCell)) - 2;
    partition->cells.SetCountZero(partition->columns * partition->rows);
    return true;
}

static void RemoveTags(Partition * partition, PartitionEntry * entry) {
    for (PartitionTag * tag = entry->tags; tag;) {
        PartitionTag * next = tag->nextOfEntry;
        *tag->atCell = tag->nextInCell;
        if (tag->nextInCell) tag->nextInCell->atCell = tag->atCell;
        MemPoolFree(&partition->tags, tag);
        tag = next;
    }
    entry->tags = nullptr;
    entry->cells = {};
    for (u32 & seen : entry->seen) seen = 0;
}

void PartitionRemove(Partition * partition, PartitionEntry * entry) {
    if (!entry->partition || !VERIFY(entry->partition == partition)) return;
    RemoveTags(partition, entry);
    entry->partition = nullptr;
}

void PartitionClear(Partition * partition) {
    for (PartitionTag *& first : partition->cells) {
        while (first) PartitionRemove(partition, first->entry);
    }
}

void PartitionReset(Partition * partition) {
    PartitionClear(partition);
    MemPoolFreeAll(&partition->tags);
    partition->cells = {};
    partition->columns = partition->rows = 0;
}

PartitionRect PartitionGetCellRect(const Partition & partition, const Rect2f & rect) {
    const Rect2f & all = partition.rect;
    // Written so that a coordinate that is no number lies outside.
    const bool isInside = rect.x0 < all.x1 && rect.x1 >= all.x0 && rect.y0 < all.y1 && rect.y1 >= all.y0;
    if (!partition.columns || !isInside || !MathRectIsValid(rect)) return {};
    const auto cell = [&](f32 distance, u32 count) {
        return static_cast<u32>(std::clamp(distance / partition.cellSize, 0.0f, static_cast<f32>(count - 1)));
    };
    return {cell(rect.x0 - all.x0, partition.columns), cell(all.y1 - rect.y1, partition.rows),
            cell(rect.x1 - all.x0, partition.columns) + 1, cell(all.y1 - rect.y0, partition.rows) + 1};
}

static void AddTag(Partition * partition, PartitionEntry * entry, PartitionTag ** first) {
    auto * tag = static_cast<PartitionTag *>(MemPoolAlloc(&partition->tags, sizeof(PartitionTag)));
    *tag = {entry->tags, *first, first, entry};
    if (*first) (*first)->atCell = &tag->nextInCell;
    *first = tag;
    entry->tags = tag;
}

void PartitionAdd(Partition * partition, PartitionEntry * entry, const Rect2f & rect) {
    if (!VERIFY(partition->columns)) return;
    const PartitionRect cells = PartitionGetCellRect(*partition, rect);
    if (entry->partition == partition && entry->cells == cells) return;
    if (entry->partition) PartitionRemove(entry->partition, entry);
    if (cells == PartitionRect{}) return;  // outside: found by nobody
    entry->partition = partition;
    entry->cells = cells;
    for (u32 y = cells.y0; y < cells.y1; ++y) {
        for (u32 x = cells.x0; x < cells.x1; ++x)
            AddTag(partition, entry, &partition->cells[y * partition->columns + x]);
    }
}

void PartitionUpdateCircle(Partition * partition, PartitionEntry * entry, const Coord2f & center,
                           f32 radius) {
    PartitionAdd(partition, entry,
                 {center.x - radius, center.y - radius, center.x + radius, center.y + radius});
}

// One axis of the query: the cells near the eye, and where in the window of the grids the first cell of all lies.
struct VisibleSpan {
    u32 first, term;
    i32 window;
};

static VisibleSpan SpanAroundEye(f32 distance, f32 length, u32 cells, u32 tilesPerCell, u32 radius) {
    // Written so that a distance that is no number becomes 0.
    const u32 tile = static_cast<u32>(std::min(std::max(0.0f, distance), length - 1) / PARTITION_TILE);
    const u32 cell = tile / tilesPerCell;
    const u32 cellsPerBlock = BLOCK_TILES / tilesPerCell;
    const i32 window =
        (BLOCKS_BEFORE_EYE - static_cast<i32>(tile / BLOCK_TILES)) * static_cast<i32>(cellsPerBlock);
    // What lies outside the window is not seen.
    const i32 term =
        std::min<i32>(static_cast<i32>(cells), static_cast<i32>(WINDOW_BLOCKS * cellsPerBlock) - window);
    return {std::max<u32>(cell - std::min(cell, radius), static_cast<u32>(std::max(0, -window))),
            static_cast<u32>(std::min<u64>(u64{cell} + radius, static_cast<u64>(term))), window};
}

void PartitionFindVisibleCells(Partition * partition, const Coord2f & eye, u32 radius, const u32 * normal,
                               const u32 * reflection) {
    partition->visible.SetCount(0);
    if (!VERIFY(partition->columns)) return;
    const Rect2f & all = partition->rect;
    const u32 tiles = 2u << partition->level;
    const VisibleSpan xs = SpanAroundEye(eye.x - all.x0, all.x1 - all.x0, partition->columns, tiles, radius);
    const VisibleSpan ys = SpanAroundEye(all.y1 - eye.y, all.y1 - all.y0, partition->rows, tiles, radius);
    const u32 rowWords = (WINDOW_BLOCKS * BLOCK_TILES / tiles + 31) / 32;
    for (u32 y = ys.first; y < ys.term; ++y) {
        const u32 row = static_cast<u32>(static_cast<i32>(y) + ys.window) * rowWords;
        for (u32 x = xs.first; x < xs.term; ++x) {
            const u32 column = static_cast<u32>(static_cast<i32>(x) + xs.window);
            const u32 word = row + column / 32;
            const u32 views = (normal[word] >> column % 32 & 1) * PARTITION_VIEW_NORMAL |
                              (reflection[word] >> column % 32 & 1) * PARTITION_VIEW_REFLECTION;
            const u32 cell = y * partition->columns + x;
            if (views && partition->cells[cell]) partition->visible.Add({cell, views});
        }
    }
}
