#include "engine/services/partition.h"
#include <cmath>

static constexpr u32 MAX_SIDE = 255;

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
    if (!partition.columns || !isInside) return {};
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

void PartitionUpdateRect(Partition * partition, PartitionEntry * entry, const Rect2f & rect) {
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
    PartitionUpdateRect(partition, entry,
                        {center.x - radius, center.y - radius, center.x + radius, center.y + radius});
}
