// partition.h - finds what is near: a grid of cells laid over the map.
//
// Lights, environment zones, props and agents stand in partitions of their own. An object carries a
// PartitionEntry as a member and is entered by the square around a circle; each cell knows the entries that
// reach into it. Moving an object within its cells costs a comparison.
//
//     struct Lamp { PartitionEntry entry; ... };
//     PartitionUpdateCircle(&partition, &lamp.entry, {x, y}, range);
//     PartitionQueryCells(partition, PartitionGetCellRect(partition, rect), [](PartitionEntry * entry) {
//         Lamp * lamp = PartitionOwner(entry, &Lamp::entry); ...
//     });
//
// What the camera may see is found by the map's visibility grids: one bit a cell, for the view itself and for
// its reflection in the water, in a window around the eye.
//
// An entry that dies leaves its partition, and a partition that dies lets its entries go. No locks: each
// partition belongs to one thread.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/list.h"
#include "base/rtl/rtlmath.h"

constexpr f32 PARTITION_TILE_SIZE = 96;  // world units

constexpr u32 PARTITION_VIEW_NORMAL = 0x1;
constexpr u32 PARTITION_VIEW_REFLECTION = 0x2;
constexpr u32 PARTITION_VIEWS = 2;

struct Partition;
struct PartitionTag;

struct PartitionRect {  // cells; the last ones outside. Rows count from y1 down, as those of maps do.
    u32 x0 = 0;
    u32 y0 = 0;
    u32 x1 = 0;
    u32 y1 = 0;
    bool operator==(const PartitionRect &) const = default;
};

struct PartitionEntry {
    PartitionEntry() = default;
    ~PartitionEntry();
    PartitionEntry(const PartitionEntry &) = delete;

    Partition * partition = nullptr;
    PartitionRect cells;
    PartitionTag * tags = nullptr;   // one a cell
    u32 seen[PARTITION_VIEWS] = {};  // the last query that found it in each view
};

struct PartitionTag {
    PartitionTag * nextOfEntry;
    PartitionTag * nextInCell;
    PartitionTag ** atCell;  // what points to this tag
    PartitionEntry * entry;
};

struct PartitionVisibleCell {
    u32 cell;
    u32 views;
};

struct Partition {
    Partition() = default;
    ~Partition();
    Partition(const Partition &) = delete;

    Rect2f rect = {};
    f32 cellSize = 0;
    u32 columns = 0;
    u32 rows = 0;
    u32 level = 0;                 // of the visibility grids with cells of this size
    TArray<PartitionTag *> cells;  // first tag of each, row by row
    MemPool tags;

    TArray<PartitionVisibleCell> visible;  // by the last query
    u32 query = 0;
};

// tilesPerCell: a power of two from 2 to 63. At most 255 cells a side. What was entered before is let go.
bool PartitionCreate(Partition * partition, const Rect2f & rect, u32 tilesPerCell);
void PartitionClear(Partition * partition);  // lets all entries go
void PartitionReset(Partition * partition);  // ... and frees everything

void PartitionUpdateCircle(Partition * partition, PartitionEntry * entry, const Coord2f & center, f32 radius);
void PartitionAdd(Partition * partition, PartitionEntry * entry, const Rect2f & rect);  // or moves
void PartitionRemove(Partition * partition, PartitionEntry * entry);  // harmless when it is not there

PartitionRect PartitionGetCellRect(const Partition & partition, const Rect2f & rect);  // empty when outside

// Every entry that reaches into the cells, once. The visitor may change or remove the entry it is given.
template <class F>
void PartitionQueryCells(const Partition & partition, const PartitionRect & cells, const F & visit) {
    for (u32 y = cells.y0; y < cells.y1; ++y) {
        for (u32 x = cells.x0; x < cells.x1; ++x) {
            for (PartitionTag * tag = partition.cells[y * partition.columns + x]; tag;) {
                PartitionEntry * entry = tag->entry;
                tag = tag->nextInCell;
                // The first of the visited cells that the entry reaches stands for all of them.
                if (x == std::max(cells.x0, entry->cells.x0) && y == std::max(cells.y0, entry->cells.y0))
                    visit(entry);
            }
        }
    }
}

// What the map takes for visible, a bit a cell, in a window of blocks of 32 tiles.
struct PartitionGrids {
    const u32 * views[PARTITION_VIEWS];  // those of the partition's level
    Coord2i firstBlock;                  // of the window, counted from the partition's corner (x0, y1)
};

// The cells that hold something and that either grid marks visible, at most radius cells from the eye.
void PartitionFindVisibleCells(Partition * partition, const Coord2f & eye, u32 radius,
                               const PartitionGrids & grids);

// Every entry of those cells with the views that it is found in, once a view: an entry may come again when a
// later cell shows it in the other one.
template <class F>
void PartitionQueryVisibleCells(Partition * partition, const Coord2f & eye, u32 radius,
                                const PartitionGrids & grids, const F & visit) {
    PartitionFindVisibleCells(partition, eye, radius, grids);
    ++partition->query;
    for (const PartitionVisibleCell & each : partition->visible) {
        for (PartitionTag * tag = partition->cells[each.cell]; tag;) {
            PartitionEntry * entry = tag->entry;
            tag = tag->nextInCell;
            u32 views = 0;
            for (u32 i = 0; i < PARTITION_VIEWS; ++i) {
                if (!(each.views & 1u << i) || entry->seen[i] == partition->query) continue;
                entry->seen[i] = partition->query;
                views |= 1u << i;
            }
            if (views) visit(entry, views);
        }
    }
}

template <class T>
inline T * PartitionOwner(PartitionEntry * entry, PartitionEntry T::* member) {
    return reinterpret_cast<T *>(reinterpret_cast<uptr>(entry) - MemberOffset(member));
}
