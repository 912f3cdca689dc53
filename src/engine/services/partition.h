// partition.h - a grid over the map, to find nearby objects.
//
// Lights, environment zones, props and agents each have their own partition. An object has a PartitionEntry as a member, and
// is added with the bounding square of a circle. Each cell lists the entries that overlap it. Moving an object within
// the same cells only costs a comparison.
//
//     struct Lamp { PartitionEntry entry; ... };
//     PartitionUpdateCircle(&partition, &lamp.entry, {x, y}, range);
//     PartitionQueryCells(partition, PartitionGetCellRect(partition, rect), [](PartitionEntry * entry) {
//         Lamp * lamp = PartitionOwner(entry, &Lamp::entry); ...
//     });
//
// For visible objects, the map provides visibility grids: one bit per cell for the camera, and one for its reflection
// in the water, in a window around the camera.
//
// A destroyed entry leaves its partition, and a destroyed partition releases its entries. A partition belongs to one
// thread, and has no locks.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/list.h"
#include "base/rtl/rtlmath.h"

constexpr f32 PARTITION_TILE_SIZE = 96;  // world units

constexpr u32 PARTITION_VIEW_NORMAL = 0x1;
constexpr u32 PARTITION_VIEW_REFLECTION = 0x2;
constexpr u32 PARTITION_VIEWS = 2;

struct Partition;
struct PartitionLink;

// A range of cells; x1 and y1 are exclusive. Rows count from the partition's y1 downwards, as in maps.
struct PartitionRect {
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
    PartitionLink * links = nullptr;        // one per cell
    u32 lastQueries[PARTITION_VIEWS] = {};  // for each view: the last query that found it
};

struct PartitionLink {
    PartitionLink * nextOfEntry;
    PartitionLink * nextInCell;
    PartitionLink ** pointerToThis;  // in the cell or in the previous link
    PartitionEntry * entry;
};

struct PartitionVisibleCell {
    u32 cell;
    u32 viewMask;
};

struct Partition {
    Partition() = default;
    ~Partition();
    Partition(const Partition &) = delete;

    Rect2f rect = {};
    f32 cellSize = 0;
    u32 columns = 0;
    u32 rows = 0;
    u32 gridLevel = 0;              // index of the visibility grids with this cell size
    TArray<PartitionLink *> cells;  // first link of each cell, row by row
    MemPool linkPool;

    TArray<PartitionVisibleCell> visibleCells;  // result of the last query
    u32 query = 0;                              // counts queries
};

// tilesPerCell: a power of two from 2 to 32. At most 255 cells per side. Removes all existing entries.
bool PartitionCreate(Partition * partition, const Rect2f & rect, u32 tilesPerCell);
void PartitionClear(Partition * partition);  // removes all entries
void PartitionReset(Partition * partition);  // also frees all memory

void PartitionUpdateCircle(Partition * partition, PartitionEntry * entry, const Coord2f & center, f32 radius);
// Also moves an entry that has been added before.
void PartitionAdd(Partition * partition, PartitionEntry * entry, const Rect2f & rect);
// Harmless if the entry has not been added.
void PartitionRemove(Partition * partition, PartitionEntry * entry);

// Returns an empty range if `rect` is outside.
PartitionRect PartitionGetCellRect(const Partition & partition, const Rect2f & rect);

// Visits each entry that overlaps the cells once. The visitor may change or remove that entry.
template <class F>
void PartitionQueryCells(const Partition & partition, const PartitionRect & cells, const F & visit) {
    for (u32 y = cells.y0; y < cells.y1; ++y) {
        for (u32 x = cells.x0; x < cells.x1; ++x) {
            for (PartitionLink * link = partition.cells[y * partition.columns + x]; link;) {
                PartitionEntry * entry = link->entry;
                link = link->nextInCell;
                // An entry in several cells is visited in the first one.
                if (x == std::max(cells.x0, entry->cells.x0) && y == std::max(cells.y0, entry->cells.y0))
                    visit(entry);
            }
        }
    }
}

// Visibility by the map: one bit per cell, in a window of blocks of 32 tiles.
struct PartitionGrids {
    const u32 * views[PARTITION_VIEWS];  // for the level of the partition
    Coord2i firstBlock;  // first block of the window, relative to the partition's corner (x0, y1)
};

// Finds the visible cells with entries, at most `radius` cells from the camera.
void PartitionFindVisibleCells(Partition * partition, const Coord2f & eye, u32 radius,
                               const PartitionGrids & grids);

// Visits each entry of these cells, with the views in which it is visible. An entry is visited again if a later cell
// is visible in the other view.
template <class F>
void PartitionQueryVisibleCells(Partition * partition, const Coord2f & eye, u32 radius,
                                const PartitionGrids & grids, const F & visit) {
    PartitionFindVisibleCells(partition, eye, radius, grids);
    ++partition->query;
    for (const PartitionVisibleCell & visible : partition->visibleCells) {
        for (PartitionLink * link = partition->cells[visible.cell]; link;) {
            PartitionEntry * entry = link->entry;
            link = link->nextInCell;
            u32 views = 0;
            for (u32 i = 0; i < PARTITION_VIEWS; ++i) {
                if (!(visible.viewMask & 1u << i) || entry->lastQueries[i] == partition->query) continue;
                entry->lastQueries[i] = partition->query;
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
