// trngrid.h - one value per vertex of the terrain grid, in pages of 32 x 32 as in the map file.
//
// A grid has one more row and column of vertices than of tiles. Files do not store these;
// FillLastRowAndColumn copies them from their neighbours.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/tilegrid.h"
#include "engine/gr/grtypes.h"

template <class T>
class TrnGrid {
public:
    static constexpr u32 SIDE = TILE_GRID_PAGE_SIDE;

    void Create(Coord2u tiles) {  // sides are multiples of SIDE; values are zero
        m_tiles = tiles;
        m_pagesPerRow = tiles.x / SIDE + 1;
        const u32 pageCount = m_pagesPerRow * (tiles.y / SIDE + 1);
        m_values.SetCountZero(pageCount * SIDE * SIDE);
        m_pages.SetCount(pageCount);
        for (u32 i = 0; i < pageCount; ++i) m_pages[i] = m_values.Data() + i * SIDE * SIDE;
    }
    void FillLastRowAndColumn() {
        for (u32 y = 0; y < m_tiles.y; ++y) At(m_tiles.x, y) = At(m_tiles.x - 1, y);
        for (u32 x = 0; x <= m_tiles.x; ++x) At(x, m_tiles.y) = At(x, m_tiles.y - 1);
    }

    Coord2u Tiles() const { return m_tiles; }
    bool IsEmpty() const { return m_pages.IsEmpty(); }
    T * ChunkValues(u32 x, u32 y) { return m_values.Data() + (y * m_pagesPerRow + x) * SIDE * SIDE; }
    const T * ChunkValues(u32 x, u32 y) const {
        return m_values.Data() + (y * m_pagesPerRow + x) * SIDE * SIDE;
    }
    T & At(u32 x, u32 y) { return ChunkValues(x / SIDE, y / SIDE)[y % SIDE * SIDE + x % SIDE]; }
    const T & At(u32 x, u32 y) const { return ChunkValues(x / SIDE, y / SIDE)[y % SIDE * SIDE + x % SIDE]; }

    // rect must be within the grid.
    TTileGridIter<const T> Iterate(const GrRectu & rect) const {
        const TTileGrid<const T> grid = {m_pages.Data(), m_pagesPerRow, m_pages.Count()};
        return TTileGridIter<const T>(grid, {rect.x0, rect.y0}, {rect.x1, rect.y1});
    }

private:
    Coord2u m_tiles = {};
    u32 m_pagesPerRow = 0;
    TArray<T> m_values;
    TArray<T *> m_pages;
};
