// tilegrid.h - iterates over a rectangle of a large grid that is stored in square pages.
//
// Terrain and map store heights, tiles and light in pages of 32 x 32 cells, so that neighbours in both directions are
// close in memory. Within a page, cells are stored row by row. TTileGrid refers to pages that its owner allocates.
// The iterator only increments a pointer while it stays in the same page:
//
//     TTileGridIter<f32> height(grid, from, to);
//     for (u32 cells = (to.x - from.x) * (to.y - from.y); cells; --cells, ++height)
//         lowest = MathMin(lowest, *height);
#pragma once
#include "host/types.h"
#include <algorithm>

constexpr u32 TILE_GRID_PAGE_SIDE = 32;

template <class T>
struct TTileGrid {
    T * const * pages;  // row by row; at least one page
    u32 pagesPerRow;
    u32 pageCount;
};

template <class T>
class TTileGridIter {
public:
    // Starts at `from`. `to` is exclusive, and both must be within the grid. Do not dereference the iterator if the
    // rectangle is empty.
    TTileGridIter(const TTileGrid<T> & grid, Coord2u from, Coord2u to)
        : m_grid(grid), m_beginX(from.x), m_endX(to.x) {
        ASSERT(from.x <= to.x && from.y <= to.y);
        Seek(from.x, from.y);
    }

    T & operator*() const { return *m_cell; }
    Coord2u Position() const { return {m_runEndX - static_cast<u32>(m_runEnd - m_cell), m_y}; }

    // Moves to the next cell, or from the end of a row to the start of the next one. The caller counts the rows.
    TTileGridIter & operator++() {
        if (++m_cell != m_runEnd) return *this;
        if (m_runEndX < m_endX)
            Seek(m_runEndX, m_y);
        else
            Seek(m_beginX, m_y + 1);
        return *this;
    }

    // Positions after the last page are replaced by (0, 0), because the increment after the last cell also seeks.
    void Seek(u32 x, u32 y) {
        constexpr u32 SIDE = TILE_GRID_PAGE_SIDE;
        ASSERT(x <= m_endX);
        u64 page = u64{y / SIDE} * m_grid.pagesPerRow + x / SIDE;
        if (page >= m_grid.pageCount) page = x = y = 0;
        const u32 run = std::min(SIDE - x % SIDE, m_endX - x);
        m_cell = m_grid.pages[page] + y % SIDE * SIDE + x % SIDE;
        m_runEnd = m_cell + run;
        m_runEndX = x + run;
        m_y = y;
    }

private:
    TTileGrid<T> m_grid;
    u32 m_beginX;
    u32 m_endX;
    u32 m_y;
    u32 m_runEndX;  // a run consists of the cells of one row that are in this page and in the rectangle
    T * m_runEnd;
    T * m_cell;
};
